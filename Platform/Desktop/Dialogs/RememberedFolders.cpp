#include "Platform/Desktop/Dialogs/RememberedFolders.h"

#include <QFileDialog>
#include <QSettings>
#include <QUrl>

namespace {

constexpr auto last = "FileDialog/lastVisited";
constexpr auto bookmarks = "FileDialog/shortcuts";
constexpr auto visited = "FileDialog/history";

QStringList addresses(const QString& key)
{
    return QSettings(QSettings::UserScope, "QtProject").value(key).toStringList();
}

void store(const QString& key, const QStringList& addresses)
{
    // The last folder is read as a text.
    QSettings(QSettings::UserScope, "QtProject")
        .setValue(key, addresses.size() == 1 ? QVariant(addresses.first()) : addresses);
}

void bringBack(const QString& key, const QStringList& hidden)
{
    if (!hidden.isEmpty())
        store(key, addresses(key) + hidden);
}

}

QStringList RememberedFolders::paths()
{
    QStringList paths;
    for (const auto& address : addresses(last) + addresses(bookmarks) + addresses(visited))
        paths.append(QUrl(address).toLocalFile());
    return paths;
}

RememberedFolders::RememberedFolders(const QStringList& inReach)
{
    for (const auto* key : { last, bookmarks, visited }) {
        QStringList shown;
        for (const auto& address : addresses(key)) {
            const auto path = QUrl(address).toLocalFile();
            if (path.isEmpty() || inReach.contains(path))
                shown.append(address);
            else
                m_hidden[key].append(address);
        }
        if (m_hidden.contains(key))
            store(key, shown);
    }
}

RememberedFolders::~RememberedFolders()
{
    for (const auto* key : { last, bookmarks, visited })
        bringBack(key, m_hidden.value(key));
}

void RememberedFolders::outlive(const QFileDialog& dialog) const
{
    QObject::connect(&dialog, &QObject::destroyed, [hidden = m_hidden] {
        for (const auto* key : { bookmarks, visited })
            bringBack(key, hidden.value(key));
    });
}
