/*
 * Finds folders by asking QStandardPaths for the user's own and the system's user database for the
 * homes of others. The tilde functions work in opposite directions but not evenly: expanding also
 * knows other users, abbreviating only the home folder of this one.
 */
#include "Platform/Base/Files/StandardFolders.h"

#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/PathBytes.h"

#include <array>
#include <pwd.h>
#include <QDir>
#include <QStandardPaths>

namespace {

/// Empty when there is no such user.
QString homeOf(const QString& user)
{
    passwd record;
    passwd* found = nullptr;
    // The found record's texts, pw_dir among them, lie in this buffer, so the path has to be made
    // before it goes. An entry too long for it leaves found null, as an unknown user does.
    std::array<char, 16384> texts;
    getpwnam_r(user.toLocal8Bit().constData(), &record, texts.data(), texts.size(), &found);
    return found ? pathText(found->pw_dir) : QString();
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
    case StandardFolder::Templates:
        return QStandardPaths::writableLocation(QStandardPaths::TemplatesLocation);
    case StandardFolder::Public:
        return QStandardPaths::writableLocation(QStandardPaths::PublicShareLocation);
    case StandardFolder::Caches:
        return QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation);
    case StandardFolder::Trash:
        return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/Trash";
    }
    // A new kind needs a case of its own above, as getting here is undefined behaviour.
    Q_UNREACHABLE();
}

QStringList placesOfUser()
{
    using enum StandardFolder;
    const auto home = QDir::homePath();
    const auto cloud = CloudFolder::shared().path();
    // Without a synced folder the home folder comes first, and stands in the list a second time at
    // its end.
    QStringList places { cloud.isEmpty() ? home : cloud };
    for (const auto folder : { Desktop, Documents, Downloads, Pictures, Music, Videos })
        places.append(standardFolder(folder));
    // The last part of the home path serves as the user's name: /home/anna leads to /media/anna
    // and /run/media/anna.
    const auto user = home.section('/', -1);
    places += { "/media/" + user, "/run/media/" + user };
    return places + QStringList { standardFolder(Templates), standardFolder(Public), home };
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
    // The name ends before the first slash: in "~anna/Downloads" that is at 5, so 4 characters
    // from 1 on give "anna" and "/Downloads" stays. An end of 1 means a tilde alone.
    const auto end = slash < 0 ? path.size() : slash;
    const auto home = end == 1 ? QDir::homePath() : homeOf(path.sliced(1, end - 1));
    // With an unknown user the path stays as it is.
    return home.isEmpty() ? path : home + path.sliced(end);
}

QString abbreviatingWithTilde(const QString& path)
{
    const auto home = QDir::homePath();
    // The slash keeps /home/annabel from becoming "~bel" when the home folder is /home/anna.
    if (path == home || path.startsWith(home + '/'))
        return '~' + path.sliced(home.size());
    return path;
}
