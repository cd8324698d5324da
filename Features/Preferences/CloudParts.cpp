#include "Features/Preferences/CloudParts.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"

#include <algorithm>
#include <QDir>
#include <QFileInfo>
#include <unistd.h>

namespace {

const QString partName = QStringLiteral("iCloud.net.brenlow.Tevolta.pro");
const QStringList partNames { partName, partName + "-*" };
constexpr QDir::Filters partKinds = QDir::Dirs | QDir::NoSymLinks;

/// Root may have copied it from the user's old computer, or a disk of that was connected.
bool isOfNobody(const QFileInfo& part) { return part.ownerId() == 0 || part.owner().isEmpty(); }

}

CloudParts::CloudParts()
    : m_cloudFolder(CloudFolder::shared().path())
{
}

QString CloudParts::cloudFolderFor(const QString& picked)
{
    const auto part = (picked + '/').indexOf('/' + partName + '/');
    return part < 0 ? picked : picked.left(part);
}

QString CloudParts::textOfOwner(const QString& folder)
{
    const QFileInfo part(folder);
    if (!part.exists() || part.ownerId() == getuid())
        return {};
    if (isOfNobody(part)) {
        return localized(
            "您无权使用文件夹「%@」中的备份。它们可能是以管理员身份复制的，或来自另一台电脑。"
            "请把这个文件夹及其全部内容的所有者改为您自己。",
            abbreviatingWithTilde(folder));
    }
    return localized("这个文件夹中的备份属于用户「%@」，其他用户不能使用。请选择另一个文件夹。"
                     "如果您需要这些备份，请让该用户把其中的「%@」复制到 U 盘。",
        part.owner(), part.fileName());
}

QString CloudParts::textOfHidden() const
{
    for (const auto& part : QDir(m_cloudFolder).entryInfoList(partNames, partKinds)) {
        if (!part.isReadable() && isOfNobody(part))
            return textOfOwner(part.filePath());
    }
    return {};
}

QString CloudParts::ofAccount() const
{
    return m_cloudFolder + '/' + partName + '-' + BackupMaker::own().account;
}

QString CloudParts::own() const
{
    // On a disk with owners, it may be that of the same name on another computer.
    if (const auto part = ofAccount(); Files::isTaken(part) && !CloudBackups(part).isClosed())
        return part;
    const auto shared = m_cloudFolder + '/' + partName;
    if (Files::isTaken(shared))
        return shared;
    // The name tells people little, so some rename it, or copy it under another name to a stick,
    // and pick that or the folder of the backup.
    for (const auto& folder : { m_cloudFolder, m_cloudFolder.section('/', 0, -2) }) {
        if (CloudBackups(folder).isInUse())
            return folder;
    }
    // The account may have another name where only its own part comes from.
    return present().value(0, shared);
}

QString CloudParts::ownForBackup() const
{
    const auto part = own();
    return CloudBackups(part).isClosed() ? ofAccount() : part;
}

QStringList CloudParts::present() const
{
    QStringList parts;
    for (const auto& name : QDir(m_cloudFolder).entryList(partNames, partKinds | QDir::Readable)) {
        const auto part = m_cloudFolder + '/' + name;
        parts.append(part);
        // Copies and unpacked archives may lie in a folder of the same name.
        for (const auto& inner : QDir(part).entryList({ partName }, partKinds | QDir::Readable))
            parts.append(part + '/' + inner);
    }
    return parts;
}

std::vector<CloudBackups> CloudParts::readable() const
{
    auto parts = present();
    // Of a single one the user reads why they can't use it.
    const auto part = own();
    if (parts.isEmpty() || QFileInfo(part).isReadable())
        parts.prepend(part);
    parts.removeDuplicates();
    return std::vector<CloudBackups>(parts.begin(), parts.end());
}

CloudParts::Backups CloudParts::look(Backups (CloudBackups::*where)() const) const
{
    try {
        Backups found;
        for (const auto& part : readable()) {
            for (const auto& backup : (part.*where)()) {
                if (std::ranges::find(found, backup.identity, &CloudBackups::Backup::identity)
                    == found.end())
                    found.append(backup);
            }
        }
        return found;
    } catch (const FileError& error) {
        const auto text = textOfOwner(own());
        if (error.code() != FileError::ReadNoPermission || text.isEmpty())
            throw;
        throw AppError("CloudStorage", 1, text);
    }
}

bool CloudParts::has(const QString& identity) const
{
    return std::ranges::any_of(
        readable(), [&](const CloudBackups& part) { return part.has(identity); });
}

bool CloudParts::isWhole(const QString& identity) const
{
    return std::ranges::any_of(readable(), [&](const CloudBackups& part) {
        // A sync program may bring its own folder later.
        return part.isWhole(identity) || part.isWholeInDocuments(identity);
    });
}

QString CloudParts::fullestFolder(CloudBackups::Backup backup) const
{
    for (const auto& part : readable())
        backup.folder = part.fullestFolder(backup);
    return backup.folder;
}
