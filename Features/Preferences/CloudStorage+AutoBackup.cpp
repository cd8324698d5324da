#include "Features/Preferences/CloudStorage.h"

#include "Core/UI/ApplicationShell.h"
#include "Core/UI/NotificationReplies.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"

namespace {

constexpr qint64 secondsBetweenAutoBackups = 86400;
/// After three days without a daily backup something is wrong.
constexpr qint64 longestAge = 3 * secondsBetweenAutoBackups;
constexpr qint64 secondsBetweenReminders = 7 * secondsBetweenAutoBackups;
const QString autoBackupKey = QStringLiteral("TVLCloudAutoBackupEnabled");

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

void CloudStorage::noteFailure(const CloudStorageError& error)
{
    // Sync programs are at work when a computer has just started. Later it may ask a question.
    if (error.reason == CloudStorageError::Arriving)
        return;
    if (error.reason == CloudStorageError::OthersBackup || isAutoBackupLate())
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

void CloudStorage::autoBackupIfNeeded(AutoBackup when, const QStringList& replaceable)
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
            if (replaceable.isEmpty() && (keepsBackup(folder) || isContinuedElsewhere()))
                noteCheck();
            else
                makeBackup(folder, Upload::LeftToItself, progress, transfer, replaceable);
        });
}

bool CloudStorage::keepsBackup(const QString& folder)
{
    auto last = LastBackup::stored();
    if (!isPresent(last.identity))
        return false;
    const CloudBackups backups(folder);
    const auto turn = backups.takeTurn(m_times.limit);
    const auto all = backups.all();
    const auto own = ownAmong(all);
    // A sync program may bring its own folder later, or have moved it already to make place for a
    // new one of another computer.
    if (own.size() < all.size()
        || !(backups.isWhole(last.identity) || backups.isWholeInDocuments(last.identity)))
        return false;
    auto older = own;
    older.removeAll(last.identity);
    last.noteAwaited(backups.identities(), older);
    backups.keep(last.identity, withoutArriving(older, backups));
    last.noteFolder(folder, backups.identities());
    last.asksFirst = false;
    last.store();
    // The folder may not have answered when the user chose it, or went back to these menus.
    if (!lastBackupAt())
        setLastBackupAt(BackupContents(backups.documents()).date());
    return true;
}

bool CloudStorage::isContinuedElsewhere() const
{
    const auto last = LastBackup::stored();
    return isPresent(last.identity)
        && std::ranges::any_of(allBackups(), [&](const CloudBackups::Backup& backup) {
               // This computer's own one is behind when the user has gone back to earlier menus.
               return !isOwn(backup)
                   && last.isContinuedBy(
                       backup.identity, BackupContents(backup.folder).predecessors());
           });
}

void CloudStorage::noteCheck()
{
    UserDefaults::standard().setValue(obstacleKey, {});
    UserDefaults::standard().setValue(lastCheckKey, QDateTime::currentDateTime());
    Log::info("[CloudStorage] Nothing has changed since the last backup");
}
