#pragma once

#include <exception>
#include <functional>
#include <QStringList>

class HeldFolders;
class KnownItems;
class MenuActionError;
class MenuItem;

/// Has the administrator asked when the helper isn't there yet. Throws when root must not get the
/// items: something else has taken the place of one meanwhile, or a link of somebody else leads
/// there.
void requireHelperFor(const MenuItem& item, const QStringList& paths, const HeldFolders& held);
/// The same with items as they were before an earlier question.
void requireHelperFor(const MenuItem& item, const QStringList& paths, const HeldFolders& held,
    const KnownItems& known);

/// Would the operation succeed with other rights? A full or read-only disk is another matter.
bool isPermissionError(const std::exception_ptr& error);

/// Does one step for each path, as the user or as root, through the folders that are held around
/// them.
///
/// An item with the privilege "root" goes to the helper at once. Otherwise the user's own rights
/// are tried first, and what they refuse is offered to the helper in one question at the end. All
/// paths are tried unless the user calls the action off; the last failure is thrown, with the names
/// of all that failed. Never on the main thread when the item may need the helper.
void performWithRights(const MenuItem& item, const QStringList& paths, const HeldFolders& held,
    const std::function<void(const QString& path)>& asUser,
    const std::function<void(const QStringList& paths)>& asRoot,
    const std::function<void()>& beforeQuestion = {});

/// The reasons, with the names of the items that weren't finished.
MenuActionError failureOfSeveral(const QString& reasons, const QStringList& unfinished);

/// For a check that refuses all items because of one. Named alone, it would pass for the only one
/// that stays.
void requireOfAll(const QStringList& items, const std::function<void()>& check);

/// Throws what there is of two failures, both as one. What the user has declined doesn't count
/// beside another, unless it has left something to tell.
void throwFailure(const std::exception_ptr& earlier, const std::exception_ptr& later);

/// Does a helper step for each path and throws the last failure, as above. Without a helper it
/// stops at once: the password prompt would come back for every item.
void forEachAsRoot(const QStringList& paths, const std::function<void(const QString& path)>& step);
