#include "Core/PluginHost/FolderReplacement.h"

#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Outcome.h"

namespace {

void makeRoomAt(const FolderReplacement::Paths& paths)
{
    if (!Files::isTaken(paths.place))
        return;
    if (Files::isTaken(paths.backup))
        PluginFolder::remove(paths.backup);
    Files::move(paths.place, paths.backup);
}

}

FolderReplacement::FolderReplacement(const QString& newFolder, Paths paths)
    : m_paths(std::move(paths))
{
    if (newFolder == m_paths.place)
        return;
    try {
        Files::move(newFolder, m_paths.incoming);
        waitForDisk(m_paths.incoming);
    } catch (...) {
        Log::error("[PluginManager] Update failed, restoring backup");
        PluginFolder::discard(m_paths.incoming);
        // People know nothing of the hidden name.
        if (const auto error = errorAs<FileError>(std::current_exception());
            error && error->path == m_paths.incoming)
            throw FileError(FileError::Code(error->code()), error->systemError, m_paths.place);
        throw;
    }
    m_isUnderWay = true;
}

FolderReplacement::~FolderReplacement()
{
    try {
        undo();
    } catch (const AppError& error) {
        Log::error("[PluginManager] ", error, " Backup at: ", m_paths.backup);
    }
}

void FolderReplacement::makeRoom()
{
    if (m_isUnderWay)
        makeRoomAt(m_paths);
}

void FolderReplacement::finish()
{
    if (std::exchange(m_isUnderWay, false))
        finish(m_paths);
}

void FolderReplacement::undo()
{
    if (std::exchange(m_isUnderWay, false))
        undo(m_paths);
}

void FolderReplacement::finish(const Paths& paths)
{
    makeRoomAt(paths);
    // Without the name of a backup it goes for certain, be it at the next start.
    const auto old = paths.incoming + ".old";
    if (Files::isTaken(paths.backup))
        Files::move(paths.backup, old);
    Files::move(paths.incoming, paths.place);
    PluginFolder::discard(old);
}

void FolderReplacement::undo(const Paths& paths)
{
    if (!Files::isTaken(paths.place) && Files::isTaken(paths.backup))
        Files::move(paths.backup, paths.place);
    PluginFolder::discard(paths.incoming);
}
