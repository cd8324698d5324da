#include "Core/Data/DatabaseFiles.h"

#include "Platform/Base/Files/Files.h"

#include <ranges>

namespace {

/// The database itself comes first: it decides whether there is one at all.
const QStringList endings = QStringList("") + DatabaseFiles::companions;

/// Where they wait meanwhile. Users name their own copies ".old", which have to stay.
QString setAside(const QString& file) { return file + ".replaced"; }

void removeIfPresent(const QString& path)
{
    if (Files::isTaken(path))
        Files::remove(path);
}

void bringBack(const QString& file)
{
    // The database itself comes last, so that an interruption is noticed the next time.
    for (const auto& ending : endings | std::views::reverse) {
        const auto old = setAside(file) + ending;
        if (Files::isTaken(old)) {
            removeIfPresent(file + ending);
            Files::move(old, file + ending);
        }
    }
}

}

void DatabaseFiles::remove(const QString& file)
{
    for (const auto& ending : endings)
        removeIfPresent(file + ending);
}

void DatabaseFiles::replace(const QString& file, const QString& newFile)
{
    settleReplacement(file);
    try {
        for (const auto& ending : endings) {
            if (Files::isTaken(file + ending))
                Files::move(file + ending, setAside(file) + ending);
        }
        Files::move(newFile, file);
    } catch (...) {
        removeIfPresent(newFile);
        bringBack(file);
        throw;
    }
    remove(setAside(file));
}

void DatabaseFiles::settleReplacement(const QString& file)
{
    if (!Files::isMissing(file))
        remove(setAside(file));
    else if (Files::isTaken(setAside(file)))
        bringBack(file);
}
