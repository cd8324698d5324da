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
/// entered, except for the folder itself, and what the user may not read is passed over, unless
/// that is the folder itself: then a FileError is thrown. So it is after the visit when a disk has
/// failed.
void visitVisibleItems(
    const QString& folder, const std::function<VisitNext(const VisibleItem&)>& visit);
