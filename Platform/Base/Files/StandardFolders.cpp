#include "Platform/Base/Files/StandardFolders.h"

#include <QDir>
#include <QStandardPaths>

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
    case StandardFolder::Trash:
        return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/Trash";
    }
    Q_UNREACHABLE();
}

QStringList dataFolders()
{
    return QStandardPaths::standardLocations(QStandardPaths::GenericDataLocation);
}

QString expandingTilde(const QString& path)
{
    if (path == "~" || path.startsWith("~/"))
        return QDir::homePath() + path.sliced(1);
    return path;
}

QString abbreviatingWithTilde(const QString& path)
{
    const auto home = QDir::homePath();
    if (path == home || path.startsWith(home + '/'))
        return '~' + path.sliced(home.size());
    return path;
}
