#include "Platform/Base/Files/OtherComputer.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Queues/Background.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

QString nameOf(const QString& path) { return path.section('/', -1); }
QString folderOf(const QString& path) { return path.section('/', 0, -2); }

bool isOnStick(const QString& path)
{
    return path.startsWith("/media/") || path.startsWith("/run/media/");
}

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
    // Earlier versions haven't noted the synced folder.
    if (places.size() == own.size() - 1)
        places.prepend(places.last());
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

    if (!isKnown(0))
        return;
    // People often choose a folder of their own in the synced one, and call it the same everywhere.
    Place synced { places.first(), own.first() };
    while (nameOf(synced.there) == nameOf(synced.here)) {
        const Place around { folderOf(synced.there), folderOf(synced.here) };
        if (around.there.isEmpty() || around.here.isEmpty() || places.contains(around.there)
            || own.contains(around.here))
            break;
        synced = around;
    }
    m_synced = synced;
}

QString OtherComputer::pathHere(const QString& path)
{
    const bool isAbbreviated = path == "~" || path.startsWith("~/");
    if (m_places.isEmpty() || (!isAbbreviated && !path.startsWith('/')))
        return path;
    const auto old = isAbbreviated ? m_home + path.sliced(1) : path;
    auto candidates = usualPaths(old);
    auto here = candidates.first();
    if (m_isThisOne)
        candidates.prepend(old);
    const bool isSynced = m_synced && m_synced->holds(old);
    if (isSynced)
        candidates.append(m_synced->pathHere(old));
    candidates.append(onOtherSystem(here));
    const auto found = std::ranges::find_if(candidates,
        [this](const QString& candidate) { return !candidate.isEmpty() && isThere(candidate); });
    if (found != candidates.end()) {
        here = *found;
    } else if (isSynced && !isOnStick(m_synced->here)) {
        // It may be synced later. But the backup may also have come by hand, while that folder is
        // synced here under its old name.
        const auto usual = usualPaths(m_synced->there).first();
        if (usual == m_synced->here || !isThere(usual))
            here = m_synced->pathHere(old);
    }
    if (here == old)
        return path;
    return isAbbreviated ? abbreviatingWithTilde(here) : here;
}

QStringList OtherComputer::usualPaths(const QString& path) const
{
    QStringList paths;
    for (const auto& place : m_places) {
        if (place.holds(path))
            paths.append(place.pathHere(path));
    }
    return paths.isEmpty() ? QStringList { path } : paths;
}

bool OtherComputer::isThere(const QString& path)
{
    constexpr auto usualWait = 20ms;
    const auto start = std::chrono::steady_clock::now();
    const auto answer
        = answerWithin(m_patience + usualWait, [path] { return Files::exists(path); });
    if (!answer)
        m_patience -= std::min(m_patience,
            std::chrono::duration_cast<std::chrono::milliseconds>(
                std::chrono::steady_clock::now() - start));
    return answer.value_or(false);
}
