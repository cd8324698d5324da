#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/PathClaim.h"
#include "Platform/Base/Files/Places.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/TargetDisk.h"
#include "Platform/Base/Files/TreeCopy.h"
#include "Platform/Base/Files/TreeRemoval.h"
#include "Platform/Base/Log.h"
#include "TevoltaHelper/Protocol/PermittedClients.h"
#include "TevoltaHelper/Service/LongWork.h"
#include "TevoltaHelper/Service/RootHelper.h"

#include <cerrno>
#include <functional>
#include <QFileInfo>
#include <sys/stat.h>
#include <vector>

namespace {

using OwnerId = RootHelperProtocol::OwnerId;
/// Copies or moves one item to a path where nothing lies yet.
using Transfer
    = std::function<void(const QString& source, const QString& destination, const CopyStep& step)>;

/// What belongs to this user already stays open to the same people.
Transfer copyFor(OwnerId user)
{
    return [user = user.value_or(geteuid())](
               const QString& source, const QString& destination, const CopyStep& step) {
        const auto from = withoutLastSlash(source);
        const auto to = withoutLastSlash(destination);
        TreeCopy::refuseWayIntoItself(from, to);
        TreeCopy::run(from, to, TreeCopy::Owner::Caller, step, nullptr, user);
    };
}

void applyOwnership(const QString& path, OwnerId uid, OwnerId gid)
{
    if (!uid && !gid)
        return;
    // A shared folder hands its group on, or those who share it couldn't work with the new item.
    const auto folder = Files::attributes(QFileInfo(path).path() + "/.");
    if (gid && folder && (folder->permissions & S_ISGID) != 0)
        gid = folder->group;
    if (const auto error = changeOwner(path, uid, gid))
        Log::info("[RootHelper] lchown failed for ", placeOf(path), ": errno=", error);
}

/// The application checks this where its user may look, and then sends ways through the folders
/// that it holds.
void refuseLinksOfOthers(const HeldFolders& held, QStringList items)
{
    items.removeIf([](const QString& item) { return item.startsWith("/proc/"); });
    held.refuseLinksOfOthers(items, [](uint owner) {
        const auto clients = PermittedClients::stored();
        return clients && clients->permits(owner);
    });
}

void transferItem(const Transfer& transfer, const QString& source, const QString& destination,
    bool modifyDate, OwnerId uid, OwnerId gid)
{
    const LongWork work(destination);
    // The application, which holds them open for the helper, may end before this does.
    const HeldFolders held({ source, destination });
    refuseLinksOfOthers(held, { source, destination });
    const auto target = held.wayTo(destination);
    leaveHiddenList(target);
    held.go([&] {
        transfer(held.wayTo(source), target, [&](qint64) { return work.goesOn(); });
        if (modifyDate)
            Files::setModified(target, QDateTime::currentDateTime());
    });
    applyOwnership(target, uid, gid);
}

void moveOnce(const QString& source, const QString& destination, const CopyStep& step)
{
    const PathClaim original(placeOf(source));
    if (!original.isGranted())
        throw FileError::fromSystem(FileError::Access::Writing, EALREADY, source);
    Files::move(source, destination, step);
}

/// How the log speaks of a batch.
struct BatchWords {
    const char* done;
    const char* infinitive;
};

void transferItems(const Transfer& transfer, const BatchWords& words, const QStringList& sources,
    const QString& folder, OwnerId uid, OwnerId gid)
{
    if (!Files::exists(folder)) {
        try {
            Files::makeFolder(folder);
        } catch (const AppError& error) {
            Log::info("[RootHelper] Failed to create destination directory: ", error);
            throw;
        }
        applyOwnership(folder, uid, gid);
    }

    const LongWork work(folder);
    // As above. Each call has another path to a folder that is held open.
    const auto items = QStringList { folder + "/." } + sources;
    const HeldFolders held(items);
    refuseLinksOfOthers(held, items);
    const auto place = behindLinks(folder);
    const TargetDisk disk(place);
    std::exception_ptr lastError;
    // What fails keeps the name it would have got from the next of the same name: the caller sees
    // by the names what isn't there.
    std::vector<std::unique_ptr<PathClaim>> unused;
    for (const auto& source : sources) {
        if (!disk.isStillThere())
            throw FileError::fromSystem(FileError::Access::Reading, ENOENT, folder);
        if (!work.goesOn())
            throw FileError::fromSystem(FileError::Access::Writing, ECANCELED, folder);
        const auto name = source.section('/', -1, -1, QString::SectionSkipEmpty);
        auto claim = PathClaim::ofFreeName(joinedPath(place, name));
        const auto original = placeOf(held.wayTo(source));
        const auto target = held.wayTo(folder + '/' + QFileInfo(claim->path()).fileName());
        leaveHiddenList(target);
        try {
            held.go([&] {
                transfer(held.wayTo(source), target, [&](qint64) { return work.goesOn(); });
            });
            applyOwnership(target, uid, gid);
            Log::info("[RootHelper] ", words.done, ": ", original, " -> ", claim->path());
        } catch (const AppError& error) {
            Log::info("[RootHelper] Failed to ", words.infinitive, " ", original, ": ", error);
            lastError = std::current_exception();
            unused.push_back(std::move(claim));
        }
    }
    if (lastError)
        std::rethrow_exception(lastError);
    Log::info("[RootHelper] ", words.done, " ", sources.size(), " items to ", place);
}

}

QStringList RootHelper::homesOfClients()
{
    QStringList homes;
    if (const auto clients = PermittedClients::stored()) {
        for (const auto user : clients->users.keys())
            homes.append(homeFolder(user));
    }
    return homes;
}

void RootHelper::refusePlaces(const QStringList& paths) const
{
    const Places places(m_homes());
    for (const auto& path : paths)
        places.refuseMove(path);
}

void RootHelper::copyItemAtPath(const QString& path, const QString& toPath, bool modifyDate,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of(
        [&] { transferItem(copyFor(ownerUID), path, toPath, modifyDate, ownerUID, ownerGID); }));
}

void RootHelper::moveItemAtPath(const QString& path, const QString& toPath, bool modifyDate,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] {
        refusePlaces({ path });
        const auto move = qOverload<const QString&, const QString&, const CopyStep&>(&Files::move);
        transferItem(move, path, toPath, modifyDate, ownerUID, ownerGID);
    }));
}

void RootHelper::createDirectoryAtPath(const QString& path, bool withIntermediateDirectories,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] {
        if (withIntermediateDirectories && Files::isFolder(path))
            return;
        leaveHiddenList(path);
        if (withIntermediateDirectories)
            Files::makeFolder(path);
        else
            Files::makeSingleFolder(path);
        applyOwnership(path, ownerUID, ownerGID);
    }));
}

void RootHelper::removeItemAtPath(const QString& path, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] {
        const LongWork work(path);
        const HeldFolders held({ path });
        refuseLinksOfOthers(held, { path });
        refusePlaces({ path });
        held.go([&] { TreeRemoval::run(held.wayTo(path), [&] { return work.goesOn(); }); });
    }));
}

void RootHelper::readDataAtPath(const QString& path, Reply<Outcome<QByteArray>> reply)
{
    reply(Outcome<QByteArray>::of([&] { return Files::contents(path); }));
}

void RootHelper::writeDataAtPath(
    const QString& path, const QByteArray& data, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] {
        // A link could lead the contents anywhere.
        FileReplacement file(path, 0644, FileReplacement::Links::Replaced);
        file.write(data.constData(), data.size());
        file.finish();
    }));
}

void RootHelper::fileExistsAtPath(const QString& path, Reply<bool> reply)
{
    reply(Files::exists(path));
}

void RootHelper::listDirectoryAtPath(const QString& path, Reply<Outcome<QStringList>> reply)
{
    reply(Outcome<QStringList>::of([&] {
        QStringList names;
        FolderReader folder(path);
        while (const auto name = folder.next())
            names.append(pathText(*name));
        return names;
    }));
}

void RootHelper::createSymbolicLinkAtPath(
    const QString& path, const QString& destinationPath, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] { Files::makeLink(path, destinationPath); }));
}

void RootHelper::readSymbolicLinkAtPath(const QString& path, Reply<Outcome<QString>> reply)
{
    reply(Outcome<QString>::of([&] { return Files::linkDestination(path); }));
}

void RootHelper::copyItemsAtPaths(const QStringList& paths, const QString& toDirectory,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] {
        transferItems(
            copyFor(ownerUID), { "Copied", "copy" }, paths, toDirectory, ownerUID, ownerGID);
    }));
}

void RootHelper::moveItemsAtPaths(const QStringList& paths, const QString& toDirectory,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] {
        refusePlaces(paths);
        transferItems(moveOnce, { "Moved", "move" }, paths, toDirectory, ownerUID, ownerGID);
    }));
}
