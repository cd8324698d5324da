/*
 * Decides whether a request of the file manager is carried out, and holds its folder and selection
 * meanwhile. serve() turns addresses into paths, checks the folder against the set from
 * setDirectoryURLs() and calls the request before it returns. The context is filled just for that
 * call, so the request has to take what it needs from it then.
 */
#include "Tevolta_Plugin/FileManagerHost.h"

#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/MountedVolumes.h"

#include <QStringTokenizer>

namespace {

// The added slash keeps "/mnt/a" from containing "/mnt/ab/c".
bool contains(const QString& volume, const QString& folder)
{
    return volume == "/" || folder == volume || folder.startsWith(volume + '/');
}

}

void FileManagerHost::setDirectoryURLs(const QSet<QString>& folders)
{
    m_directoryURLs = folders;
    if (directoryURLsDidChange)
        directoryURLsDidChange();
}

QStringList FileManagerHost::directoryURLs() const
{
    // A QSet has no fixed order; sorting gives equal sets equal lists.
    QStringList folders(m_directoryURLs.begin(), m_directoryURLs.end());
    folders.sort();
    return folders;
}

void FileManagerHost::serve(
    const QString& folder, const QStringList& selection, const std::function<void()>& request)
{
    MenuContext context;
    // Without a folder the check for a menu is skipped, and the selection alone is served.
    if (!folder.isEmpty()) {
        context.currentDirectory = FileAddress::localPath(folder);
        if (!context.currentDirectory || !isMonitored(*context.currentDirectory))
            return;
    }
    const auto folderPath = context.currentDirectory.value_or(QString());
    for (const auto& lines : selection) {
        for (const auto address : QStringTokenizer(lines, u'\n')) {
            const auto path = FileAddress::localPath(address, folderPath);
            if (!path)
                return;
            context.selectedItems.append(*path);
            // The file manager knows the kinds; looking at thousands of files would hold up its
            // menu.
            (address.endsWith('/') ? context.folders : context.files).append(*path);
        }
    }

    m_context = std::move(context);
    request();
    m_context = {};
}

// If "/mnt/usb" is mounted but only "/" is in m_directoryURLs, "/mnt/usb/a" gets no menu: its
// nearest volume is "/mnt/usb", although "/" contains it too.
bool FileManagerHost::isMonitored(const QString& folder) const
{
    // Every disk lies somewhere below "/", so the volume that is nearest to the folder decides.
    QString nearest = "/";
    for (const auto& volume : MountedVolumes::shared().folders()) {
        if (contains(volume, folder) && volume.size() > nearest.size())
            nearest = volume;
    }
    return m_directoryURLs.contains(nearest);
}
