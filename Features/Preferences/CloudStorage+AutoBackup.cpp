#include "Features/Preferences/CloudStorage.h"

#include "Core/UI/ApplicationShell.h"
#include "Core/UI/NotificationReplies.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"

#include <algorithm>

namespace {

constexpr qint64 secondsBetweenAutoBackups = 86400;
/// After three days without a daily backup something is wrong.
constexpr qint64 longestAge = 3 * secondsBetweenAutoBackups;
constexpr qint64 secondsBetweenReminders = 7 * secondsBetweenAutoBackups;
const QString autoBackupKey = QStringLiteral("TVLCloudAutoBackupEnabled");

/// Are all backups there of other accounts? Whoever has chosen the folder to restore one of them
/// doesn't want to send these people the own scripts and settings.
bool isFolderOfOthers()
{
    const auto own = BackupMaker::own().account;
    const auto isOfOther = [&](const CloudBackups::Backup& backup) {
        const auto& account = backup.maker.account;
        return !backup.otherUser.isEmpty()
            || (backup.maker.isForeign() && !account.isEmpty() && account != own);
    };
    const auto backups = CloudParts().all();
    return !backups.isEmpty() && std::ranges::all_of(backups, isOfOther);
}

}

bool CloudStorage::autoBackupEnabled() const
{
    const auto value = UserDefaults::standard().value(autoBackupKey);
    return value && value->boolean().value_or(false);
}

void CloudStorage::setAutoBackupEnabled(bool enabled)
{
    UserDefaults::standard().store(autoBackupKey, enabled);
}

std::optional<QString> CloudStorage::autoBackupObstacle() const
{
    const auto obstacle = UserDefaults::standard().value(obstacleKey);
    return obstacle ? obstacle->text() : std::nullopt;
}

bool CloudStorage::isAutoBackupLate() const
{
    const auto last = lastCheckAt();
    return !last || std::abs(last->secsTo(QDateTime::currentDateTime())) > longestAge;
}

bool CloudStorage::isAutoBackupFailing() const
{
    const bool isMissing = !isAvailable() && CloudFolder::shared().isKnown().value();
    return isAutoBackupLate() && (isMissing || UserDefaults::standard().value(lateFailureKey));
}

void CloudStorage::noteFailure(const CloudStorageError& error)
{
    if (!isAutoBackupLate())
        return;
    // After days without the computer, the folder may be mounted a little later than that starts.
    const bool isFirst = lastCheckAt() && !UserDefaults::standard().value(lateFailureKey);
    UserDefaults::standard().setValue(lateFailureKey, true);
    if (!isFirst)
        waitForUser(error.text());
}

void CloudStorage::waitForUser(const QString& obstacle)
{
    const bool isKnown = autoBackupObstacle().has_value();
    UserDefaults::standard().setValue(obstacleKey, obstacle);
    const auto tell = [obstacle] {
        UserDefaults::standard().setValue(toldKey, QDateTime::currentDateTime());
        notify(localized("自动备份需要您处理"),
            obstacle + '\n' + localized("请前往「设置 → 数据」处理。"));
    };
    if (!isKnown)
        return tell();
    const auto told = UserDefaults::standard().value(toldKey).value_or(Value()).date();
    if (told && std::abs(told->secsTo(QDateTime::currentDateTime())) < secondsBetweenReminders)
        return;
    m_queue.post([=, this] {
        if (!isPresent(LastBackup::stored().identity))
            tell();
    });
}

void CloudStorage::notify(const QString& title, const QString& text)
{
    NotificationReplies::shared().showWithClick(
        { .title = title, .body = text, .clickTitle = localized("设置") }, [] {
            if (auto* shell = ApplicationShell::current())
                shell->showDataPreferences();
        });
}

bool CloudStorage::isAutoBackupDue() const
{
    const auto last = lastCheckAt();
    // One from the future was made before the clock was set back, perhaps by years.
    return !last
        || std::abs(last->secsTo(QDateTime::currentDateTime())) >= secondsBetweenAutoBackups;
}

void CloudStorage::autoBackupIfNeeded(AutoBackup when)
{
    if (!autoBackupEnabled() || (when == AutoBackup::WhenDue && !isAutoBackupDue()))
        return;
    if (!isAvailable())
        return noteFailure(CloudStorageError(CloudStorageError::Unavailable));
    if (m_autoBackupInFlight.exchange(true))
        return;
    const Progress progress = [](const QString&) {};
    run(
        CloudStorageError::BackupFailed, progress,
        [this](const Outcome<void>& outcome) {
            m_autoBackupInFlight = false;
            try {
                outcome.value();
                Log::info("[CloudStorage] Auto backup staged");
            } catch (const CloudStorageError& error) {
                Log::error("[CloudStorage] Auto backup failed: ", error);
                noteFailure(error);
            }
        },
        [=, this](const QString& folder, const CloudTransfer& transfer) {
            if (isBackedUp())
                noteCheck();
            else if (isFolderOfOthers())
                waitForUser(localized("「%@」里只有其他账户的备份。如果您的也要备份到那里，请点"
                                      "「备份到云端」。",
                    CloudFolder::shared().path()));
            else
                makeBackup(folder, Upload::LeftToItself, progress, transfer);
        },
        [this] { requireSameDisk(); });
}

void CloudStorage::requireSameDisk() const
{
    // Without one the user has just chosen the folder.
    if (!lastBackupAt())
        return;
    const auto last = LastBackup::stored();
    const auto isKnown = [&](const CloudBackups::Backup& backup) {
        // Who has only restored so far may find that others have replaced that.
        return !backup.maker.isForeign() || last.seen.contains(backup.identity)
            || last.own.isEmpty();
    };
    if (std::ranges::none_of(look(&CloudParts::all), isKnown))
        throw CloudStorageError(CloudStorageError::BackupFailed,
            localized("「%@」里没有这台电脑的备份，那里可能连接了另一个磁盘。要备份到那里，请点"
                      "「备份到云端」。",
                CloudFolder::shared().path()));
}

bool CloudStorage::isBackedUp() const
{
    const auto last = LastBackup::stored();
    // Other computers would take what was restored in part for the whole, which lies there.
    if (!last.part.isEmpty() && !last.configuration.isEmpty() && !hasChanges())
        return CloudParts().has(last.part);
    // After a restore, other computers would still find what was here before.
    const bool isBehind = !last.own.isEmpty() && !last.own.contains(last.identity);
    return !isBehind && isPresent(last.identity) && CloudParts().isWhole(last.identity);
}

void CloudStorage::noteCheck()
{
    // The folder may not have answered when the user chose it.
    if (!lastBackupAt())
        setLastBackupAt(LastBackup::stored().madeAt);
    for (const auto& key : { obstacleKey, lateFailureKey })
        UserDefaults::standard().setValue(key, {});
    UserDefaults::standard().setValue(lastCheckKey, QDateTime::currentDateTime());
    Log::info("[CloudStorage] Nothing has changed since the last backup");
}
