#include "Platform/Base/Files/StandardFolders.h"

#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/Background.h"

#include <algorithm>
#include <array>
#include <pwd.h>
#include <QDir>
#include <QStandardPaths>

using namespace std::chrono_literals;

namespace {

/// Empty when there is no such user.
QString homeOf(const QString& user)
{
    passwd record;
    passwd* found = nullptr;
    std::array<char, 16384> texts;
    getpwnam_r(user.toLocal8Bit().constData(), &record, texts.data(), texts.size(), &found);
    return found ? pathText(found->pw_dir) : QString();
}

/// Its share may have stopped answering.
bool isThere(const QString& path)
{
    return answerWithin(1s, [path] { return Files::exists(path); }).value_or(false);
}

/// People often choose a folder of their own in the synced one, and call it the same everywhere.
/// Where does what lies around it lie here? Empty for other paths.
QString movedAround(const QString& chosenThere, const QString& chosenHere, const QString& path)
{
    const auto folder = chosenThere.section('/', 0, -2);
    const bool isCalledTheSame = chosenThere.section('/', -1) == chosenHere.section('/', -1);
    return isCalledTheSame && path.startsWith(folder + '/')
        ? chosenHere.section('/', 0, -2) + path.sliced(folder.size())
        : QString();
}

/// Some systems mount sticks below "/media", others below "/run/media".
QString onOtherSystem(const QString& path)
{
    if (path.startsWith("/run/media/"))
        return path.sliced(4);
    return path.startsWith("/media/") ? "/run" + path : QString();
}

}

QString homeFolder(uint user)
{
    passwd record;
    passwd* found = nullptr;
    std::array<char, 16384> texts;
    getpwuid_r(user, &record, texts.data(), texts.size(), &found);
    return found ? pathText(found->pw_dir) : QString();
}

QString standardFolder(StandardFolder folder)
{
    switch (folder) {
    case StandardFolder::Home: return QDir::homePath();
    case StandardFolder::Desktop:
        return QStandardPaths::writableLocation(QStandardPaths::DesktopLocation);
    case StandardFolder::Documents:
        return QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    case StandardFolder::Downloads:
        return QStandardPaths::writableLocation(QStandardPaths::DownloadLocation);
    case StandardFolder::Pictures:
        return QStandardPaths::writableLocation(QStandardPaths::PicturesLocation);
    case StandardFolder::Music:
        return QStandardPaths::writableLocation(QStandardPaths::MusicLocation);
    case StandardFolder::Videos:
        return QStandardPaths::writableLocation(QStandardPaths::MoviesLocation);
    case StandardFolder::Caches:
        return QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation);
    case StandardFolder::Trash:
        return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/Trash";
    }
    Q_UNREACHABLE();
}

QStringList placesOfUser()
{
    using enum StandardFolder;
    const auto home = QDir::homePath();
    const auto cloud = CloudFolder::shared().path();
    QStringList places { cloud.isEmpty() ? home : cloud };
    for (const auto folder : { Desktop, Documents, Downloads, Pictures, Music, Videos })
        places.append(standardFolder(folder));
    const auto user = home.section('/', -1);
    return places + QStringList { "/media/" + user, "/run/media/" + user, home };
}

QString movedHere(const QString& path, const QStringList& notedPlaces)
{
    const auto own = placesOfUser();
    auto places = notedPlaces;
    // Earlier versions haven't noted the synced folder.
    if (places.size() == own.size() - 1)
        places.prepend(places.last());
    if (places.size() != own.size())
        return path;
    const bool isAbbreviated = path == "~" || path.startsWith("~/");
    const auto old = isAbbreviated ? places.last() + path.sliced(1) : path;
    const bool isStillThere = places.last() == own.last() && isThere(old);
    const auto pathIn
        = [&](qsizetype index) { return own[index] + old.sliced(places[index].size()); };
    auto place = own.size();
    for (qsizetype index = 0; index < own.size(); ++index) {
        const bool isHome = index == own.size() - 1;
        const bool isSwitchedOff = own[index] == own.last() || places[index] == places.last();
        const bool isInside = (old + '/').startsWith(places[index] + '/');
        // One may lie in another.
        if (!isInside || (!isHome && isSwitchedOff)
            || (place != own.size() && places[index].size() <= places[place].size()))
            continue;
        // The user may have chosen another one since, such as a copy of it on a stick.
        if (index == 0 && isStillThere)
            continue;
        // A standard folder may lie in the synced one there, but not here.
        if (place == 0 && !isThere(pathIn(index)) && isThere(pathIn(0)))
            continue;
        // Here the backup may have come on a stick, while that folder is synced under its old name.
        if (index > 0 || isThere(pathIn(index))
            || !isThere(movedHere(places[index], places.sliced(1))))
            place = index;
    }
    auto moved = place == own.size() ? old : pathIn(place);
    if (!isThere(moved)) {
        const QStringList others { isStillThere ? old : QString(),
            movedAround(places.first(), own.first(), old), onOtherSystem(moved) };
        const auto found = std::ranges::find_if(
            others, [](const QString& other) { return !other.isEmpty() && isThere(other); });
        moved = found == others.end() ? moved : *found;
    }
    if (place == own.size() && moved == old)
        return path;
    return isAbbreviated ? abbreviatingWithTilde(moved) : moved;
}

QStringList dataFolders()
{
    return QStandardPaths::standardLocations(QStandardPaths::GenericDataLocation);
}

QString expandingTilde(const QString& path)
{
    // Chinese input methods write it so.
    if (path == u"～" || path.startsWith(u"～/"))
        return QDir::homePath() + path.sliced(1);
    if (!path.startsWith('~'))
        return path;
    const auto slash = path.indexOf('/');
    const auto end = slash < 0 ? path.size() : slash;
    const auto home = end == 1 ? QDir::homePath() : homeOf(path.sliced(1, end - 1));
    return home.isEmpty() ? path : home + path.sliced(end);
}

QString abbreviatingWithTilde(const QString& path)
{
    const auto home = QDir::homePath();
    if (path == home || path.startsWith(home + '/'))
        return '~' + path.sliced(home.size());
    return path;
}
