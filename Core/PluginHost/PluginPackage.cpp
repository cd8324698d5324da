/*
 * Gets a plugin's folder ready for installation. The constructor either points `m_folder` at the
 * chosen folder or unpacks an archive into a temporary one, with entry names checked before
 * unpacking and links after it. `prepareFor` must run before the folder is moved, because until
 * then it may still be the user's own. Whether `m_folder` equals `m_own.path` tells if there is a
 * copy already.
 */
#include "Core/PluginHost/PluginPackage.h"

#include "Core/Data/AppPaths.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Look/PlainText.h"

namespace {

/// Whoever goes through thousands has no files left to open, and can't even delete them.
constexpr int mostLevels = 100;

/// File managers pack a folder as a whole, and then its contents aren't at the top.
void refusePackedFolder(const QString& folder)
{
    if (Files::exists(folder + "/plugin.json"))
        return;
    // Looks one level down, and only to give a more helpful message. If no `plugin.json` is found
    // there either, this returns without an error.
    for (const auto& name : Files::list(folder)) {
        if (Files::exists(folder + '/' + name + "/plugin.json"))
            throw PluginManager::makeError(
                localized("插件在压缩包里的文件夹「%@」中。请先解压，再选择这个文件夹。",
                    PlainText::name(name)));
    }
}

[[noreturn]] void refuse(const QString& entry)
{
    Log::error("[PluginManager] Zip slip detected: ", entry, " resolves outside extract directory");
    throw PluginManager::makeError(
        localized("安装包中的「%@」指向安装包之外，因此拒绝安装。", entry));
}

}

PluginPackage::PluginPackage(const QString& path)
    : m_own(AppPaths::tmpDirectory() + '/' + uniqueId())
{
    if (!Files::exists(path))
        throw PluginManager::makeError(localized("「%@」不存在。", path));
    // Folders are asked about first, so one that is named "a.zip" is still taken as a folder. Its
    // path is stored in the form in which `prepareFor` compares it with the target.
    if (Files::isFolder(path))
        m_folder = behindLinks(path);
    else if (isArchive(path))
        unzipPlugin(path);
    else
        throw PluginManager::makeError(
            localized("这不是插件。插件是 .vkx 或 .zip 文件，或包含 plugin.json 的文件夹。"));
}

bool PluginPackage::isArchive(const QString& path)
{
    return path.endsWith(".vkx", Qt::CaseInsensitive) || path.endsWith(".zip", Qt::CaseInsensitive);
}

void PluginPackage::unzipPlugin(const QString& archive)
{
    constexpr auto format = Archive::Format::Zip;
    try {
        // All names are checked before anything is unpacked, so a refused archive leaves no files
        // behind.
        for (const auto& entry : Archive::list(archive, {}, format)) {
            const auto names = entry.split('/');
            // Compares whole parts of the path: "a/../b" is refused, while "a..b" is an ordinary
            // name.
            if (names.contains(".."))
                refuse(entry);
            if (names.size() > mostLevels)
                throw ArchiveError("Too many folders inside each other: " + entry.left(100));
        }
        m_own.make([&](const QString& folder) {
            Archive::extract(archive, folder, {}, Archive::Owners::Caller, format, limits);
        });
    } catch (const ArchiveError& error) {
        Log::error("[PluginManager] The package can't be unpacked: ", error);
        throw PluginManager::makeError(
            localized("无法解压插件包。它可能已损坏，或者过大。请重新下载，或联系插件的开发者。"));
    } catch (const FileError& error) {
        throw PluginManager::makeError(localized("无法解压插件包：%@", error.text()));
    }
    // This has to wait until the archive is unpacked, as it looks at the links on the disk.
    if (const auto links = linksToOutside(m_own.path); !links.isEmpty())
        refuse(links.first());
    refusePackedFolder(m_own.path);
    Log::info("[PluginManager] Plugin extracted to: ", m_own.path);
    m_folder = m_own.path;
}

void PluginPackage::prepareFor(const QString& target)
{
    if (m_folder == m_own.path)
        return;
    // The plugin is being installed from where it already lies. Nothing is copied, and the path is
    // kept as the caller wrote it.
    if (m_folder == behindLinks(target)) {
        m_folder = target;
        return;
    }
    m_own.make([this](const QString& folder) { Files::copy(m_folder, folder); });
    PluginFolder::makeWritable(m_own.path);
    // Such as "../shared.lua", without which the plugin wouldn't load.
    for (const auto& link : linksToOutside(m_own.path)) {
        // Refuses a link that works in the chosen folder but no longer in the copy, which lies
        // elsewhere. One that was broken from the start doesn't stop the installation.
        if (Files::exists(m_folder + '/' + link) && !Files::exists(m_own.path + '/' + link))
            refuse(link);
    }
    // Signatures are checked again only when the folder's date changes, and a copy keeps it.
    Files::setModified(m_own.path, QDateTime::currentDateTime());
    m_folder = m_own.path;
}
