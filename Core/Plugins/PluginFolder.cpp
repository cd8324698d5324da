/*
 * Reads and deletes plugin folders, with a size limit for reading and with rights restored before
 * deleting.
 */
#include "Core/Plugins/PluginFolder.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Files/WritableFolders.h"
#include "Platform/Base/Log.h"

QByteArray PluginFolder::text(const QString& file)
{
    constexpr qint64 largestText = 10'000'000;
    return regularFileContents(file, largestText);
}

void PluginFolder::makeWritable(const QString& folder)
{
    makeFoldersWritable(pathBytes(folder).toStdString());
}

void PluginFolder::remove(const QString& folder)
{
    // Removing an entry takes write permission for the folder that holds it, so the rights must
    // come first.
    makeWritable(folder);
    Files::remove(folder);
}

void PluginFolder::discard(const QString& folder)
{
    try {
        if (Files::isTaken(folder))
            remove(folder);
    } catch (const AppError& error) {
        Log::warning("[PluginManager] ", error);
    }
}
