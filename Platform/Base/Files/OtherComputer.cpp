#include "Platform/Base/Files/OtherComputer.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Queues/Background.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

/// Empty for what lies elsewhere.
QString moved(const QString& path, const QString& from, const QString& to)
{
    return (path + '/').startsWith(from + '/') ? to + path.sliced(from.size()) : QString();
}

/// The folder around the synced one, unless it is another of these places. The home folder stands
/// for one that wasn't chosen.
QString folderAround(const QStringList& places)
{
    const auto folder = places.first().section('/', 0, -2);
    const bool isChosen = places.first() != places.last();
    return isChosen && !places.contains(folder) ? folder : QString();
}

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
    : m_places(std::move(places))
    , m_isThisOne(isThisOne)
    , m_own(placesOfUser())
{
    // Earlier versions haven't noted the synced folder.
    if (m_places.size() == m_own.size() - 1)
        m_places.prepend(m_places.last());
    if (m_places.isEmpty())
        return;
    // People often choose a folder of their own in the synced one, and call it the same everywhere.
    while (m_places.first().section('/', -1) == m_own.first().section('/', -1)) {
        const auto there = folderAround(m_places);
        const auto here = folderAround(m_own);
        if (there.isEmpty() || here.isEmpty())
            break;
        m_places.first() = there;
        m_own.first() = here;
    }
}

QString OtherComputer::pathHere(const QString& path)
{
    const bool isAbbreviated = path == "~" || path.startsWith("~/");
    if (m_places.size() != m_own.size() || (!isAbbreviated && !path.startsWith('/')))
        return path;
    const auto old = isAbbreviated ? m_places.last() + path.sliced(1) : path;
    if (m_isThisOne && isThere(old))
        return path;
    const auto usual = usualPath(old);
    const auto synced = syncedPath(old);
    // Earlier versions haven't noted which computer it was. On the same one, a copy of the synced
    // folder may have been chosen since.
    const auto same = m_places.last() == m_own.last() ? old : QString();
    // Of the synced folder and a standard one, either may lie in the other.
    const bool isSynced = !synced.isEmpty() && m_places.first().size() > usual.length;
    auto candidates = isSynced ? QStringList { same, synced, usual.path }
                               : QStringList { usual.path, same, synced };
    candidates << onOtherSystem(usual.path);
    const auto found = std::ranges::find_if(candidates,
        [this](const QString& candidate) { return !candidate.isEmpty() && isThere(candidate); });

    auto here = usual.path;
    if (found != candidates.end())
        here = *found;
    // It may be synced later. But the backup may also have come on a stick, or by hand while that
    // folder is synced here under its old name.
    else if (!synced.isEmpty() && !isOnStick(m_own.first())
        && !isThere(usualPath(m_places.first()).path))
        here = synced;
    if (here == old)
        return path;
    return isAbbreviated ? abbreviatingWithTilde(here) : here;
}

/// In the innermost of the places, without the synced folder.
OtherComputer::Usual OtherComputer::usualPath(const QString& path) const
{
    Usual usual { path };
    for (qsizetype index = 1; index < m_own.size(); ++index) {
        const bool isHome = index == m_own.size() - 1;
        const bool isSwitchedOff
            = !isHome && (m_own[index] == m_own.last() || m_places[index] == m_places.last());
        const auto here = moved(path, m_places[index], m_own[index]);
        if (!here.isEmpty() && !isSwitchedOff && m_places[index].size() > usual.length)
            usual = { here, m_places[index].size() };
    }
    return usual;
}

QString OtherComputer::syncedPath(const QString& path) const
{
    // The home folder stands for one that wasn't chosen.
    const bool isKnown = m_places.first() != m_places.last() && m_own.first() != m_own.last();
    return isKnown ? moved(path, m_places.first(), m_own.first()) : QString();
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
