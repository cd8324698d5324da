#include "Platform/Base/Files/OtherComputer.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Queues/Background.h"

#include <algorithm>
#include <QDir>

using namespace std::chrono_literals;

namespace {

QString nameOf(const QString& path) { return path.section('/', -1); }
QString folderOf(const QString& path) { return path.section('/', 0, -2); }

bool isOnStick(const QString& path)
{
    return path.startsWith("/media/") || path.startsWith("/run/media/");
}

/// Hidden files don't count: sync programs mark folders with them.
bool hasContents(const QString& folder) { return !QDir(folder).isEmpty(); }

/// Some systems mount sticks below "/media", others below "/run/media".
QString onOtherSystem(const QString& path)
{
    if (path.startsWith("/run/media/"))
        return path.sliced(4);
    return path.startsWith("/media/") ? "/run" + path : QString();
}

}

OtherComputer::OtherComputer(QStringList places, bool isThisOne)
    : m_isThisOne(isThisOne)
{
    const auto own = placesOfUser();
    // Earlier versions haven't noted the folders for templates and for others, and before that not
    // the synced one.
    if (places.size() == own.size() - 3)
        places.prepend(places.last());
    if (places.size() == own.size() - 2)
        places.insert(places.size() - 1, 2, places.last());
    if (places.size() != own.size())
        return;
    m_home = places.last();
    // It stands for folders that aren't chosen, or are switched off.
    const auto isKnown
        = [&](qsizetype index) { return places[index] != m_home && own[index] != own.last(); };
    for (qsizetype index = 1; index < own.size() - 1; ++index) {
        if (isKnown(index))
            m_places.append({ places[index], own[index] });
    }
    m_places.append({ m_home, own.last() });
    std::ranges::stable_sort(
        m_places, std::greater(), [](const Place& place) { return place.there.size(); });

    if (isKnown(0))
        findSynced({ places.first(), own.first() });
}

void OtherComputer::findSynced(Place synced)
{
    // People often choose a folder of their own in the synced one, and call it the same everywhere.
    const auto isPlace = [this](const Place& folder) {
        return std::ranges::any_of(m_places, [&](const Place& place) {
            return place.there == folder.there || place.here == folder.here;
        });
    };
    while (nameOf(synced.there) == nameOf(synced.here)) {
        const Place around { folderOf(synced.there), folderOf(synced.here) };
        if (around.there.isEmpty() || around.here.isEmpty() || isPlace(around))
            break;
        synced = around;
    }
    m_synced = synced;
    // The backup may also have come on a stick, or by hand while that folder is synced here under
    // its old name. Some sync programs make an empty one of that name.
    const auto usual = usualPaths(synced.there);
    const auto isInUse = [this](const QString& path) { return holds(hasContents, path); };
    m_isSyncedHere = !isOnStick(synced.here)
        && (usual.contains(synced.here) || std::ranges::none_of(usual, isInUse));
}

QString OtherComputer::pathHere(const QString& path)
{
    const bool isAbbreviated = path == "~" || path.startsWith("~/");
    if (m_places.isEmpty() || (!isAbbreviated && !path.startsWith('/')))
        return path;
    const auto old = isAbbreviated ? m_home + path.sliced(1) : path;
    auto candidates = usualPaths(old);
    auto likeliest = candidates.first();
    if (m_synced && m_synced->contains(old)) {
        const auto synced = m_synced->pathHere(old);
        // What isn't there yet may be synced later.
        if (m_isSyncedHere)
            likeliest = synced;
        // Standard folders may lie in it. They are ours, wherever these are.
        const auto inner = std::ranges::count_if(m_places, [&](const Place& place) {
            return place.contains(old) && m_synced->contains(place.there);
        });
        candidates.insert(m_isSyncedHere ? inner : candidates.size(), synced);
    }
    if (m_isThisOne)
        candidates.prepend(old);
    candidates.append(onOtherSystem(likeliest));
    const auto found = std::ranges::find_if(candidates, [this](const QString& candidate) {
        return !candidate.isEmpty() && holds(Files::exists, candidate);
    });
    const auto here = found == candidates.end() ? likeliest : *found;
    if (here == old)
        return path;
    return isAbbreviated ? abbreviatingWithTilde(here) : here;
}

QStringList OtherComputer::usualPaths(const QString& path) const
{
    QStringList paths;
    for (const auto& place : m_places) {
        if (place.contains(path))
            paths.append(place.pathHere(path));
    }
    return paths.isEmpty() ? QStringList { path } : paths;
}

bool OtherComputer::holds(bool (*question)(const QString& path), const QString& path)
{
    constexpr auto usualWait = 20ms;
    const auto start = std::chrono::steady_clock::now();
    const auto answer
        = answerWithin(m_patience + usualWait, [question, path] { return question(path); });
    if (!answer)
        m_patience -= std::min(m_patience,
            std::chrono::duration_cast<std::chrono::milliseconds>(
                std::chrono::steady_clock::now() - start));
    return answer.value_or(false);
}
