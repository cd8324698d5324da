#pragma once

#include <QString>

/// Names on disks that Windows can use, too, and in many clouds, can't hold these.
inline const QString lettersForLinuxOnly = QStringLiteral("\\:*?\"<>|");

bool isNameForLinuxOnly(const QString& name);

/// The name as all of them take it. It looks the same, and only one that was written so from the
/// beginning is this one, too.
QString portableName(QString name);
