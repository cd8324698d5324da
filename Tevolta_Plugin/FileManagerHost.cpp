#include "Tevolta_Plugin/FileManagerHost.h"

#include "Platform/Base/Files/MountedVolumes.h"
#include "Tevolta_Plugin/FileAddress.h"

namespace {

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
    QStringList folders(m_directoryURLs.begin(), m_directoryURLs.end());
    folders.sort();
    return folders;
}

void FileManagerHost::serve(
    const QString& folder, const QStringList& selection, const std::function<void()>& request)
{
    std::optional<QString> targetedURL;
    if (!folder.isEmpty()) {
        targetedURL = FileAddress::localPath(folder);
        if (!targetedURL || !isMonitored(*targetedURL))
            return;
    }
    QStringList selectedItemURLs;
    for (const auto& address : selection) {
        const auto path = FileAddress::localPath(address);
        if (!path)
            return;
        selectedItemURLs.append(*path);
    }

    m_targetedURL = targetedURL;
    m_selectedItemURLs = selectedItemURLs;
    request();
    m_targetedURL.reset();
    m_selectedItemURLs.clear();
}

MenuContext FileManagerHost::fromFinderSelection() const
{
    return MenuContext(m_targetedURL, m_selectedItemURLs);
}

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
