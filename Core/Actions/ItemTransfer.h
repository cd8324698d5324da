#pragma once

#include "Core/Actions/ItemsInTransfer.h"
#include "Core/Actions/KnownItems.h"
#include "Core/Actions/TransferProgress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Files/PathClaim.h"
#include "Platform/Base/Files/TargetDisk.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <QMap>
#include <QStringList>
#include <vector>

class MenuActionError;
class MenuContext;
class MenuItem;

/// Copies or moves the selection into the folder of a menu item. Never on the main thread.
class ItemTransfer {
public:
    enum class Kind { Copy, Move };

    ItemTransfer(Kind kind, const MenuItem& item, const MenuContext& context);
    void run();

private:
    /// What a move has still to begin with. A second one of the same items would take some away
    /// from the first, and each would miss those of the other.
    struct Originals {
        std::mutex mutex;
        std::map<QString, PathClaim> claims;

        void letGo();
    };

    /// Only when all disks have answered: who calls a move to a dead one off wants another place.
    void claimOriginals();
    void transferAll();
    void requireDisk() const;
    bool isInTarget(const QString& source);
    /// A moved item may lie in the folder already. Throws when it would end up inside itself.
    bool isThereAlready(const QString& source);
    void transfer(const QString& source);
    /// Throws when this one can't fit. Half of a film would be copied for nothing.
    void requireSpace(const QString& source, const QString& destination) const;
    void transferTo(const QString& source, const QString& destination);
    /// Offers to copy with the administrator's rights what the user may not read in the folders.
    void copyUnreadable();
    /// Throws when folders were copied without something in them.
    void requireWholeFolders() const;
    void transferAsRoot(const QStringList& paths);
    /// What the helper does with these items, under a panel.
    void workAsRoot(
        const QStringList& paths, const std::function<void(const ProgressPanel& panel)>& work);
    void askHelperToTransfer(const QStringList& paths, const ProgressPanel& panel);
    /// Tells how far it came.
    MenuActionError cancelled() const;
    /// Many unplug a disk as soon as they read that it is finished. On a stick even an item that
    /// only went to another folder could then be in neither.
    void finishOnDisk() const;
    void showResult() const;

    const Kind m_kind;
    const MenuItem& m_item;
    const MenuContext& m_context;
    const QString m_message;
    const std::shared_ptr<Originals> m_originals = std::make_shared<Originals>();
    // Both begin before the first look at any folder: one on a network may never answer.
    std::optional<TransferProgress> m_progress;
    std::optional<ItemsInTransfer> m_inTransfer;
    /// The selection. What lies in a folder that is moved as well goes with it.
    const QStringList m_sources;
    /// A folder's list of hidden items that comes along is right about those that it names.
    const bool m_bringsHiddenList;
    QString m_folder;
    /// As it was at the beginning.
    std::optional<KnownItems> m_knownFolder;
    /// Its own and those of the sources, until all has been transferred.
    std::optional<HeldFolders> m_held;
    /// Thousands of items usually come from one folder, and a comparison takes longer than a move.
    QString m_latestSourceFolder;
    bool m_isLatestTarget = false;
    std::optional<TargetDisk> m_disk;
    bool m_isDiskFull = false;
    bool m_isLong = false;
    /// What lies in the folder by now.
    QStringList m_created;
    std::vector<FileError> m_leftOut;
    /// What the user may not read in copied folders, and where it belongs: in several places when
    /// a folder was selected together with one that holds it.
    QMultiMap<QString, QString> m_unreadable;
    /// Those of the administrator, once an item needed them: nobody is asked a second time.
    std::optional<bool> m_hasRights;
};
