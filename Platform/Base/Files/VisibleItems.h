#pragma once

#include <functional>
#include <QString>

/// An item that a search meets below its folder.
struct VisibleItem {
    QString path;
    QString name;
    /// Of a link false, wherever it leads.
    bool isFolder;
    /// 1 for what lies in the folder itself.
    int depth;
};

/// What to do after an item.
enum class VisitNext { Inside, Beside, Nothing };

/// Visits what the file manager shows below a folder, each folder before its contents. Links aren't
/// entered, except for the folder itself, and what can't be read is passed over; only when that is
/// the folder itself, a FileError is thrown.
void visitVisibleItems(
    const QString& folder, const std::function<VisitNext(const VisibleItem&)>& visit);
