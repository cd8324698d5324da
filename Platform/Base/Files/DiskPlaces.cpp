/*
 * Keeps a list of mount folders in the user defaults, the latest last, and judges by it whether a
 * disk is absent. follow() fills the list at the start and at each later mount; the questions only
 * read it. A folder that was never remembered thus never counts as missing its disk.
 */
#include "Platform/Base/Files/DiskPlaces.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/MountedVolumes.h"
#include "Platform/Base/Files/MountTable.h"
#include "Platform/Base/Session/UserDefaults.h"

#include <algorithm>
#include <filesystem>

namespace {

const QString placesKey = QStringLiteral("TVLDiskPlaces");
/// Each stick that was ever plugged in has its own.
constexpr qsizetype mostPlaces = 200;

QStringList knownPlaces()
{
    const auto places = UserDefaults::standard().value(placesKey).value_or(Value());
    return places.textList().value_or(QStringList());
}

void remember(const QStringList& folders)
{
    auto places = knownPlaces();
    for (const auto& folder : folders) {
        // Taking a known one out first moves it to the end and avoids duplicates, so the places
        // mounted longest ago are the first to drop out.
        places.removeOne(folder);
        places.append(folder);
    }
    // Of 201 places the first goes; with 3, the minimum keeps last() within the list.
    UserDefaults::standard().setValue(placesKey, places.last(std::min(places.size(), mostPlaces)));
}

bool isMountPoint(const QString& folder)
{
    return MountTable::places(Files::contents("/proc/self/mountinfo")).contains(folder);
}

bool isEmpty(const QString& folder)
{
    std::error_code error;
    // On an error this is false, so a folder that can't be read doesn't pass for an empty one.
    return std::filesystem::is_empty(pathBytes(folder).constData(), error);
}

}

Disposable DiskPlaces::follow()
{
    auto& volumes = MountedVolumes::shared();
    remember(volumes.folders());
    return volumes.observe([](MountedVolumes::Change change, const QString& folder) {
        if (change == MountedVolumes::Change::Mounted)
            remember({ folder });
    });
}

bool DiskPlaces::isDiskMissing(const QString& folder)
{
    // The order counts: looking for contents may itself mount the disk, so the mount table is read
    // only after that.
    const auto place = behindLinks(folder);
    // Some are mounted by the first look into them.
    return knownPlaces().contains(place) && isEmpty(place) && !isMountPoint(place);
}

bool DiskPlaces::isOnMissingDisk(const QString& path)
{
    // The added slash keeps "/media/stick2/a" from counting as part of "/media/stick".
    return std::ranges::any_of(knownPlaces(), [&](const QString& place) {
        // Many desktops take the folder of a stick away with it.
        return path.startsWith(place + '/') && (!Files::exists(place) || isDiskMissing(place));
    });
}
