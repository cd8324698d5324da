#include "Core/Actions/ItemTransfer.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/HelperCall.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/ResultFolder.h"
#include "Core/Actions/WorkElsewhere.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Logging/ActionLogger.h"
#include "Platform/Base/Files/DiskPlaces.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/OutermostItems.h"
#include "Platform/Base/Files/Places.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/LogoutWarning.h"
#include "Platform/Base/Session/SystemInformation.h"
#include "Platform/Desktop/Programs/FileNotes.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <QDir>
#include <QFileInfo>
#include <unistd.h>
#include <utility>

namespace {

QString messageFor(ItemTransfer::Kind kind, const MenuItem& item)
{
    const auto folderName = item.targetPath->section('/', -1, -1, QString::SectionSkipEmpty);
    return kind == ItemTransfer::Kind::Copy ? localized("正在复制到「%@」…", folderName)
                                            : localized("正在移动到「%@」…", folderName);
}

/// It is never created: its disk may just not be connected.
QString targetFolder(const MenuItem& item)
{
    const auto folder = QDir::cleanPath(expandingTilde(*item.targetPath));
    try {
        Files::requireFolder(folder);
    } catch (const FileError& error) {
        if (!isPermissionError(std::make_exception_ptr(error)))
            throw MenuActionError(MenuActionError::FolderNotFound, *item.targetPath);
    }
    if (DiskPlaces::isDiskMissing(folder)) {
        throw MenuActionError(MenuActionError::OperationFailed,
            localized("「%@」是空的，平时在那里的磁盘没有连接。如果它现在是普通文件夹，请先在里面"
                      "放一个文件。",
                *item.targetPath));
    }
    return folder;
}

/// A link contains nothing.
bool contains(const QString& item, const QString& folder)
{
    return !Files::isLink(item) && isInside(folder, item);
}

bool isSameFolder(const QString& first, const QString& second)
{
    return isInside(first, second) && isInside(second, first);
}

FileError unreadable(const QString& path)
{
    return FileError::fromSystem(FileError::Access::Reading, EACCES, path);
}

bool isOwnFolder(const QString& folder)
{
    // The folder itself, also behind a link.
    const auto attributes = Files::attributes(folder + "/.");
    return attributes && attributes->owner == getuid();
}

/// What an administrator moves elsewhere still belongs to the people who work with it. So does what
/// others keep in the user's own folders, such as the database of a service, and only changes place
/// there.
bool isTakenOver(const QStringList& paths, const QString& folder)
{
    return isOwnFolder(folder) && !std::ranges::all_of(paths, [](const QString& path) {
        return isOwnFolder(QFileInfo(path).path());
    });
}

QStringList sourcesOf(ItemTransfer::Kind kind, const MenuContext& context)
{
    // In a list with unfolded folders, "Select All" also takes what lies in these. Whoever picks
    // such files among the results of a search wants a copy of each.
    const bool goWithFolder = kind == ItemTransfer::Kind::Move || context.isDirectoryShown;
    auto sources = goWithFolder ? outermostItems(context.selectedItems) : context.selectedItems;
    // "Report 2" keeps its name before a "Report", whose own is taken, may get that.
    std::ranges::stable_partition(sources, [](const QString& source) {
        const auto name = QFileInfo(source).fileName();
        return withoutNumber(name) != name;
    });
    return sources;
}

}

ItemTransfer::ItemTransfer(Kind kind, const MenuItem& item, const MenuContext& context)
    : m_kind(kind)
    , m_item(item)
    , m_context(context)
    , m_message(messageFor(kind, item))
    , m_progress(std::in_place, displayTitle(item), m_message,
          // What hasn't begun may go elsewhere, also while a dead disk holds this one up.
          [originals = m_originals] { originals->letGo(); })
    , m_inTransfer(std::in_place, context.selectedItems)
    , m_sources(sourcesOf(kind, context))
    , m_bringsHiddenList(std::ranges::any_of(
          m_sources, [](const QString& source) { return source.endsWith("/.hidden"); }))
{
}

void ItemTransfer::run()
{
    if (m_kind == Kind::Move) {
        requireOfAll(m_context.selectedItems, [this] {
            const Places places;
            for (const auto& source : m_context.selectedItems)
                places.refuseMove(source);
        });
    }
    m_folder = targetFolder(m_item);
    m_disk.emplace(m_folder);
    m_knownFolder.emplace(QStringList { m_folder });
    m_held.emplace(QStringList { m_folder + "/." } + m_sources);
    if (m_kind == Kind::Move)
        claimOriginals();
    const auto transferred = Outcome<void>::of([this] {
        const auto tried = Outcome<void>::of([this] { transferAll(); });
        const auto complete = Outcome<void>::of([&] {
            // Who has called it off wants no more questions.
            const bool mayAsk = !m_progress && !isHelperMissing(tried.error())
                && m_hasRights.value_or(true) && m_disk->isStillThere();
            const auto fetched = Outcome<void>::of([&] {
                if (mayAsk)
                    copyUnreadable();
            });
            const auto whole = Outcome<void>::of([this] { requireWholeFolders(); });
            throwFailure(fetched.error(), whole.error());
        });
        throwFailure(tried.error(), complete.error());
    });
    // A disk whose folders are open can't be taken off.
    m_held.reset();
    // Also what was copied before a failure: people unplug the disk when they have read of it.
    const auto written = Outcome<void>::of([&] {
        // Moves have waited for each item.
        if (transferred || m_kind == Kind::Copy || m_disk->isStillThere())
            finishOnDisk();
    });
    // The disk may lack all of it, also what it seemed to have taken before.
    if (!written && m_kind == Kind::Copy)
        throw failureOfSeveral(written.errorText(), m_sources);
    throwFailure(transferred.error(), written.error());
    Log::debug("[MenuActionExecutor] ", m_kind == Kind::Copy ? "Copied " : "Moved ",
        m_sources.size(), " items to ", m_folder);
    ActionLogger::shared().logSuccess(m_item.title, m_folder, m_sources);
    tellOfResult(m_item, m_created, m_folder);
    if (m_item.revealAfterAction)
        showResult();
}

void ItemTransfer::claimOriginals()
{
    // Two that have waited for the same disk go on at the same moment.
    static std::mutex mutex;
    std::scoped_lock lock(mutex, m_originals->mutex);
    if (m_progress->isCancelled())
        return;
    for (const auto& source : m_sources)
        m_originals->claims.try_emplace(source, source);
}

void ItemTransfer::Originals::letGo()
{
    std::scoped_lock lock(mutex);
    claims.clear();
}

void ItemTransfer::transferAll()
{
    const auto beforeQuestion = [this] {
        m_isLong = m_progress->isLong();
        m_progress.reset();
        m_inTransfer.reset();
        m_originals->letGo();
    };
    const auto asUser = [this](const QString& source) {
        // Once it is done, something new may get its old name.
        std::unique_lock lock(m_originals->mutex);
        const auto original = m_originals->claims.extract(source);
        lock.unlock();
        const auto transferred = Outcome<void>::of([&] {
            if (original && !original.mapped().isGranted())
                throw FileError::fromSystem(FileError::Access::Writing, EALREADY, source);
            transfer(source);
        });
        if (isPermissionError(transferred.error()))
            m_hasRights = false;
        transferred.value();
    };
    try {
        performWithRights(
            m_item, m_sources, *m_held, asUser,
            [this](const QStringList& paths) { transferAsRoot(paths); }, beforeQuestion);
    } catch (const MenuActionError& error) {
        // Who only wants the window out of the way may not know that closing it ends the work, and
        // who declines the administrator's rights for one item, that the others are done.
        const bool isTold = m_progress ? m_progress->isCancelled() : !m_created.isEmpty();
        if (error.reason != MenuActionError::Cancelled || !isTold)
            throw;
        throw cancelled();
    }
}

MenuActionError ItemTransfer::cancelled() const
{
    return MenuActionError(MenuActionError::Cancelled,
        localized("已停止，完成了 %d / %d 项。", m_created.size(), m_sources.size()));
}

void ItemTransfer::requireDisk() const
{
    if (!m_disk->isStillThere())
        throw MenuActionError(MenuActionError::FolderNotFound, *m_item.targetPath);
}

bool ItemTransfer::isInTarget(const QString& source)
{
    const auto folder = QFileInfo(source).path();
    if (std::exchange(m_latestSourceFolder, folder) != folder)
        m_isLatestTarget = isSameFolder(folder, m_folder);
    return m_isLatestTarget;
}

bool ItemTransfer::isThereAlready(const QString& source)
{
    if (m_kind == Kind::Move && isInTarget(source)) {
        m_created.append(source);
        return true;
    }
    if (contains(source, m_folder)) {
        throw MenuActionError(MenuActionError::OperationFailed,
            localized("不能把「%@」放进它自己里面。", QFileInfo(source).fileName()));
    }
    return false;
}

void ItemTransfer::transfer(const QString& source)
{
    if (m_progress->isCancelled())
        throw MenuActionError(MenuActionError::Cancelled);
    requireDisk();
    if (isThereAlready(source))
        return;
    const auto destination
        = PathClaim::ofFreeName(m_folder + '/' + QFileInfo(source).fileName(), source);
    if (!m_bringsHiddenList)
        leaveHiddenList(destination->path());
    try {
        transferTo(source, destination->path());
    } catch (const FileError& error) {
        // Somebody else was faster with an item of this name. Without a claim, all are taken.
        if (error.systemError == EEXIST && destination->isGranted()
            && Files::isTaken(destination->path()))
            return transfer(source);
        throw;
    }
    if (m_kind == Kind::Move)
        moveFileNotes(source, destination->path());
    m_created.append(destination->path());
}

void ItemTransfer::requireSpace(const QString& source, const QString& destination) const
{
    const bool isRoomKnown = m_disk->tellsRoom();
    // Within its own disk a move takes none, nor does a copy that shares it with the original.
    const bool takesRoom = !m_disk->holds(source) || (m_kind == Kind::Copy && isRoomKnown);
    if (takesRoom && (isRoomKnown || m_isDiskFull)
        && m_progress->sizeOf(source) > qint64(SystemInformation::disk(m_folder).available))
        throw FileError::fromSystem(FileError::Access::Writing, ENOSPC, destination);
}

void ItemTransfer::transferTo(const QString& source, const QString& destination)
{
    requireSpace(source, destination);
    qint64 copied = 0;
    const auto step = [&](qint64 bytes) {
        // Who deletes the folder meanwhile needn't wait for the end of a copy into the trash.
        requireDisk();
        copied += bytes;
        return m_progress->add(bytes, m_sources);
    };
    try {
        const auto from = m_held->wayTo(source);
        const auto to = m_held->wayTo(destination);
        if (m_kind == Kind::Move)
            return m_held->go([&] { Files::move(from, to, step); });
        auto leftOut = m_held->go([&] { return Files::copyWhatIsPossible(from, to, step); });
        for (auto& error : leftOut) {
            error.path = m_held->pathOf(error.path);
            const auto place = destination + '/' + QDir(source).relativeFilePath(error.path);
            if (error.code() == FileError::ReadNoPermission)
                m_unreadable.insert(error.path, place);
            else
                m_leftOut.push_back(error);
        }
    } catch (const FileError& error) {
        // By the user, or by the end of the program.
        if (error.systemError == ECANCELED)
            throw MenuActionError(MenuActionError::Cancelled);
        if (error.code() == FileError::WriteOutOfSpace)
            m_isDiskFull = true;
        // It begins anew beside what was put there meanwhile.
        if (error.systemError == EEXIST && copied > 0)
            m_progress->add(-copied, m_sources);
        throw;
    }
}

void ItemTransfer::copyUnreadable()
{
    if (m_unreadable.isEmpty())
        return;
    const auto refuse = [](const QString& path) { throw unreadable(path); };
    const auto copyOne = [&](const QString& path, const ProgressPanel& panel) {
        if (RunningCopies::areStopped())
            throw MenuActionError(MenuActionError::Cancelled);
        for (const auto& place : m_unreadable.values(path)) {
            // In a shared folder somebody could have led it elsewhere by a link.
            const auto held = m_held->inner({ path, place });
            const auto target = held.wayTo(place);
            held.go([&] {
                askHelperUnder<&RootHelperProtocol::copyItemAtPath>(
                    panel, target, held.wayTo(path), target, false, getuid(), getgid());
            });
            m_unreadable.remove(path, place);
        }
    };
    const auto copyAsRoot = [&](const QStringList& paths) {
        workAsRoot(paths, [&](const ProgressPanel& panel) {
            // The helper gets one item after the other, so the rest ends with this program.
            const RunningCopies::Entry running;
            const auto logoutWarning = warnBeforeLogout(m_message);
            const auto copied = Outcome<void>::of(
                [&] { forEachAsRoot(paths, [&](const QString& path) { copyOne(path, panel); }); });
            if (panel.isCancelled())
                throw MenuActionError(MenuActionError::Cancelled);
            copied.value();
        });
    };
    const auto paths = m_unreadable.uniqueKeys();
    const auto copied = Outcome<void>::of([&] {
        if (m_hasRights.value_or(false))
            copyAsRoot(paths);
        else
            performWithRights(m_item, paths, *m_held, refuse, copyAsRoot);
    });
    // Who declines reads what is missing.
    if (isKnownToUser(copied.error()))
        return;
    const auto missing = std::exchange(m_unreadable, {}).uniqueKeys();
    // The failure of a single file doesn't tell yet in which folder it is missing.
    const bool isNamed = copied || errorAs<MenuActionError>(copied.error());
    if (isHelperMissing(copied.error()) || !isNamed)
        throw failureOfSeveral(copied.errorText(), missing);
    copied.value();
}

void ItemTransfer::requireWholeFolders() const
{
    auto leftOut = m_leftOut;
    for (const auto& path : m_unreadable.uniqueKeys())
        leftOut.push_back(unreadable(path));
    QStringList paths;
    // Those of one kind differ only in the item that they name.
    QMap<int, QString> reasons;
    for (const auto& error : leftOut) {
        paths.append(error.path);
        reasons.insert(error.systemError, error.text());
    }
    // The disk lists them in an order of its own.
    paths.sort();
    if (!paths.isEmpty())
        throw failureOfSeveral(reasons.values().join('\n'), paths);
}

void ItemTransfer::transferAsRoot(const QStringList& paths)
{
    m_progress.reset();
    workAsRoot(paths, [&](const ProgressPanel& panel) {
        const WorkElsewhere elsewhere(m_message);
        QStringList others;
        const auto checked = Outcome<void>::of([&] {
            forEachAsRoot(paths, [&](const QString& path) {
                if (!isThereAlready(path))
                    others.append(path);
            });
        });
        const auto transferred = Outcome<void>::of([&] {
            if (!others.isEmpty())
                askHelperToTransfer(others, panel);
        });
        throwFailure(checked.error(), transferred.error());
    });
}

void ItemTransfer::workAsRoot(
    const QStringList& paths, const std::function<void(const ProgressPanel& panel)>& work)
{
    requireHelper();
    m_hasRights = true;
    // The questions about the rights may have been open for long.
    waitForAnswer(m_item, [this] {
        requireDisk();
        m_knownFolder->requireSame();
        m_held->refuseLinksOfOthers({ m_folder + "/." });
    });
    const ProgressPanel panel(displayTitle(m_item), m_message, std::chrono::seconds(1));
    m_inTransfer.emplace(paths);
    // The helper doesn't tell how far it is.
    m_isLong = true;
    const auto wakefulness = stayAwake(m_message);
    work(panel);
}

void ItemTransfer::askHelperToTransfer(const QStringList& paths, const ProgressPanel& panel)
{
    const auto planned = plannedDestinations(paths, m_folder);
    std::ranges::for_each(planned, leaveHiddenList);
    const auto sources = m_held->waysTo(paths);
    const auto folder = m_held->wayTo(m_folder + "/.");
    const auto ask = [&] {
        if (m_kind == Kind::Copy)
            askHelperUnder<&RootHelperProtocol::copyItemsAtPaths>(
                panel, folder, sources, folder, getuid(), getgid());
        else if (isTakenOver(paths, m_folder))
            askHelperUnder<&RootHelperProtocol::moveItemsAtPaths>(
                panel, folder, sources, folder, getuid(), getgid());
        else
            askHelperUnder<&RootHelperProtocol::moveItemsAtPaths>(
                panel, folder, sources, folder, std::nullopt, std::nullopt);
    };
    const auto transferred = Outcome<void>::of([&] { m_held->go(ask); });
    QStringList unfinished;
    for (qsizetype index = 0; index < paths.size(); ++index) {
        const bool isThere = Files::isTaken(planned[index]);
        (isThere ? m_created : unfinished).append(isThere ? planned[index] : paths[index]);
        if (isThere && m_kind == Kind::Move)
            moveFileNotes(paths[index], planned[index]);
    }
    if (!transferred && panel.isCancelled())
        throw cancelled();
    // The helper tells only the last failure. What it did where the user may not look isn't known.
    const bool isKnown = Files::isTaken(m_folder + "/.") && !unfinished.isEmpty();
    if (!transferred && isKnown && paths.size() > 1 && !isHelperMissing(transferred.error()))
        throw failureOfSeveral(transferred.errorText(), unfinished);
    transferred.value();
    // It may lie in the trash by now, with what was put into it.
    requireDisk();
}

void ItemTransfer::finishOnDisk() const
{
    // The disk of the home folder stays where it is, and may be busy with the work of others.
    if (m_created.isEmpty() || m_disk->holds(QDir::homePath()))
        return;
    requireDisk();
    // The user may have called the copy off, and would wonder why it goes on.
    const auto message = localized("正在等待磁盘写完，请先不要拔出…");
    const ProgressPanel panel(displayTitle(m_item), message, std::chrono::seconds(1), {},
        ProgressPanel::Cancelling::Impossible);
    const WorkElsewhere work(message);
    // Whoever finds it asleep takes the disk off.
    const auto wakefulness = m_isLong ? stayAwake(message) : nullptr;
    waitForDisk(m_folder);
}

void ItemTransfer::showResult() const
{
    const bool isShown = m_context.isDirectoryShown && m_context.currentDirectory
        && isSameFolder(*m_context.currentDirectory, m_folder);
    if (isShown)
        selectInClickedWindow(m_created, m_context);
    else
        showInFolder(m_item, m_created, m_folder);
}
