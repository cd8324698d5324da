#include "Core/PluginHost/FolderReplacement.h"

#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"

namespace {

/// What can't be deleted stays; the next replacement tries again.
void discard(const QString& folder)
{
    try {
        if (Files::isTaken(folder))
            PluginFolder::remove(folder);
    } catch (const AppError& error) {
        Log::warning("[PluginManager] ", error);
    }
}

}

FolderReplacement::FolderReplacement(
    const QString& newFolder, const QString& place, const QString& backup)
    : m_place(place)
    , m_backup(backup)
{
    if (newFolder == place)
        return;
    if (Files::isTaken(place)) {
        if (Files::isTaken(backup))
            PluginFolder::remove(backup);
        Files::move(place, backup);
        m_hasBackup = true;
    }
    m_isMoved = true;
    try {
        Files::move(newFolder, place);
    } catch (...) {
        Log::error("[PluginManager] Update failed, restoring backup");
        undoOrLog();
        throw;
    }
}

FolderReplacement::~FolderReplacement() { undoOrLog(); }

void FolderReplacement::confirm()
{
    if (m_hasBackup)
        discard(m_backup);
    m_isMoved = false;
}

void FolderReplacement::undo()
{
    if (!std::exchange(m_isMoved, false))
        return;
    discard(m_place);
    if (m_hasBackup)
        Files::move(m_backup, m_place);
}

void FolderReplacement::undoOrLog()
{
    try {
        undo();
    } catch (const AppError& error) {
        Log::error("[PluginManager] ", error, " Backup at: ", m_backup);
    }
}
