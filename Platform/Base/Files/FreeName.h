#pragma once

#include <functional>
#include <QSet>
#include <QString>
#include <QStringList>

/// The wanted path, or one with a number ("Report 2.txt") when something lies there or the path is
/// reserved. Application and root helper choose names by this one rule. Where the number stands
/// depends on whether the item is a folder; without one, on what lies there.
QString uniqueDestinationPath(const QString& wanted,
    const std::function<bool(const QString& path)>& isReserved = {}, const QString& item = {});

/// "Report.txt" for "Report 2.txt": the name that such a number tells apart from another.
QString withoutNumber(QString name);

/// Makes something at the free path that is chosen, and answers it. When somebody else has taken
/// that meanwhile, it is chosen anew.
QString makeAtFreePath(
    const std::function<QString()>& choose, const std::function<void(const QString& path)>& make);

/// Where each source goes when all are put into the folder, in order.
QStringList plannedDestinations(const QStringList& sources, const QString& folder);

/// The base name with its extension (dot included), or with a number when the name exists.
QString generateUniqueFileName(
    const QString& baseName, const QString& extension, const QSet<QString>& existingFiles);
