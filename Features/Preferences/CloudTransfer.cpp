/*
 * Polls until the files of an item have reached the cloud or come from it, and throws a
 * CloudStorageError when one doesn't. Both directions split an item with filesOf, report each file
 * through m_progress and block the calling thread in waitFor. Whether anybody still waits is known
 * to the LeavableWork, which the polling doesn't ask: callers do that with requireWaiter and
 * leaveCloud.
 */
#include "Features/Preferences/CloudTransfer.h"

#include "Features/Preferences/CloudStorageError.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/LeavableWork.h"

#include <QDirIterator>
#include <thread>

namespace {

const QString placeholderSuffix = QStringLiteral(".icloud");

/// The file that a placeholder stands for; any other path as it is.
QString represented(const QString& path)
{
    const auto name = path.section('/', -1);
    // At least one character must remain between the dot and the suffix: "/a/.b.txt.icloud"
    // becomes "/a/b.txt", but "..icloud" would leave an empty name.
    if (!name.startsWith('.') || !name.endsWith(placeholderSuffix)
        || name.size() <= placeholderSuffix.size() + 1)
        return path;
    return path.chopped(name.size()) + name.mid(1).chopped(placeholderSuffix.size());
}

}

CloudTransfer::CloudTransfer(Progress progress, Times times, LeavableWork& work)
    : m_progress(std::move(progress))
    , m_times(times)
    , m_work(work)
{
}

void CloudTransfer::requireWaiter() const
{
    if (!m_work.isAwaited())
        throw CloudStorageError(CloudStorageError::NotAnswering);
}

void CloudTransfer::leaveCloud() const
{
    if (!m_work.stay())
        throw CloudStorageError(CloudStorageError::NotAnswering);
}

void CloudTransfer::waitForUpload(const QString& folder, const QStringList& names) const
{
    for (const auto& name : names) {
        const auto files = filesOf(folder + '/' + name);
        for (int index = 0; index < files.size(); ++index) {
            m_progress(localized("正在上传 %@（%d/%d）", name, index + 1, files.size()));
            const auto& file = files.at(index);
            if (!waitFor(file, [&] { return CloudFolder::shared().isUploaded(file); }))
                throw CloudStorageError(CloudStorageError::BackupFailed,
                    localized("「%@」上传超时，请检查网络后重试", name));
        }
    }
}

bool CloudTransfer::ensureDownloaded(const QString& item, const QString& label) const
{
    auto& cloud = CloudFolder::shared();
    if (!isAnnounced(item)) {
        Log::info("[CloudStorage] Not in iCloud at all: ", label);
        return false;
    }
    cloud.startDownload(item);
    // A folder can't be listed before it is here. The result may be ignored: if the item doesn't
    // come, filesOf gives the item itself, and the loop below waits for it and throws.
    waitFor(item, [&] { return Files::isTaken(item); });

    const auto files = filesOf(item);
    for (int index = 0; index < files.size(); ++index) {
        const auto& file = files.at(index);
        cloud.startDownload(file);
        m_progress(localized("正在下载 %@（%d/%d）", label, index + 1, files.size()));
        if (!waitFor(file, [&] { return cloud.isDownloaded(file); }))
            throw CloudStorageError(CloudStorageError::RestoreFailed,
                localized("「%@」下载超时，请确认 iCloud 已同步完成后重试", label));
    }
    return true;
}

QString CloudTransfer::placeholder(const QString& item)
{
    const auto name = item.section('/', -1);
    return item.chopped(name.size()) + '.' + name + placeholderSuffix;
}

QStringList CloudTransfer::filesOf(const QString& item)
{
    if (!Files::isFolder(item))
        return { item };
    QStringList files;
    QDirIterator entries(item,
        QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
        QDirIterator::Subdirectories);
    while (entries.hasNext()) {
        // Files that are still placeholders count under their real names, so that they are waited
        // for too. An empty folder gives an empty list, and nothing is waited for.
        const auto file = represented(entries.next());
        if (!Files::isFolder(file))
            files.append(file);
    }
    return files;
}

bool CloudTransfer::isAnnounced(const QString& item)
{
    return Files::isTaken(item) || Files::isTaken(placeholder(item));
}

bool CloudTransfer::waitFor(const QString& item, const std::function<bool()>& condition) const
{
    // Each call starts a new limit, so ten files at 180 seconds each can take half an hour.
    const auto deadline = std::chrono::steady_clock::now() + m_times.limit;
    while (!condition()) {
        // The condition comes first, so a file that is ready counts even after the deadline. One
        // that has vanished together with its placeholder ends the wait at once.
        if (!isAnnounced(item) || std::chrono::steady_clock::now() >= deadline)
            return false;
        std::this_thread::sleep_for(m_times.pause);
    }
    return true;
}
