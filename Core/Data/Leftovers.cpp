#include "Core/Data/Leftovers.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/WritableFolders.h"
#include "Platform/Base/Log.h"

#include <QDir>

void removeLeftover(const QString& path)
{
    if (!Files::isTaken(path))
        return;
    // Plugins and their data may hold protected folders.
    makeFoldersWritable(pathBytes(path).toStdString());
    try {
        Files::remove(path);
    } catch (const FileError& error) {
        Log::warning("[Leftovers] ", error);
    }
}

void removeLeftovers(const QString& folder, const QStringList& pathsInUse, const QDateTime& date)
{
    // Behind a link lies what the user keeps there, too.
    if (Files::isLink(folder))
        return;
    for (const auto& item : QDir(folder).entryInfoList(
             QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot)) {
        const auto path = folder + '/' + item.fileName();
        // What was copied or unpacked just now may carry an old date of modification.
        if (item.metadataChangeTime() < date && !pathsInUse.contains(path))
            removeLeftover(path);
    }
}
