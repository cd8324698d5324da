#include "Features/Preferences/RestoreChoice.h"

#include "Features/Preferences/CloudStorage.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/DateText.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/PlainText.h"

namespace {

RestoreChoice::Item itemOf(const CloudBackups::Backup& backup, const QString& text)
{
    const auto& other = backup.otherUser;
    return { backup.identity,
        other.isEmpty() ? text : localized("%@，来自用户「%@」", text, PlainText::isolated(other)),
        backup.date, !other.isEmpty(),
        !backup.maker.account.isEmpty() && backup.maker.account != BackupMaker::own().account };
}

QList<RestoreChoice::Item> itemsOf(const QList<CloudBackups::Backup>& replacedConfigurations)
{
    QList<RestoreChoice::Item> items;
    for (const auto& replaced : replacedConfigurations)
        items.append(itemOf(
            replaced, localized("这台电脑恢复之前的配置，%@", exactDateText(replaced.date))));
    return items;
}

}

QString RestoreChoice::proposed() const
{
    const auto& first = items.first();
    // A single one is named in the question.
    const bool isUnclear = first.isOfOther || (first.mayBeOfOther && items.size() > 1);
    return isUnclear ? QString() : first.identity;
}

RestoreChoice RestoreChoice::withoutCloud()
{
    return { .items = itemsOf(CloudStorage::shared().replacedConfigurations()),
        .hasCloudFolder = false };
}

RestoreChoice RestoreChoice::present()
{
    try {
        return withCloud();
    } catch (const std::exception& error) {
        auto choice = withoutCloud();
        if (choice.items.isEmpty())
            throw;
        choice.failure = errorText(error);
        return choice;
    }
}

RestoreChoice RestoreChoice::withCloud()
{
    const auto& storage = CloudStorage::shared();
    // The disk may have been pulled out a moment ago.
    if (!storage.isAvailable())
        return withoutCloud();
    const auto backups = storage.restorableBackups();
    auto earlier = storage.earlierBackups();
    // In a copy of the folder beside it, some still count as the last one.
    earlier.removeIf([&](const CloudBackups::Backup& backup) {
        return std::ranges::any_of(backups, [&](const CloudBackups::Backup& other) {
            return other.identity == backup.identity && other.otherUser == backup.otherUser;
        });
    });
    const auto replaced = storage.replacedConfigurations();
    QList<Item> items;
    const auto describe = [](const CloudBackups::Backup& backup) {
        return LastBackup::describe(backup.maker, backup.date);
    };
    for (const auto& backup : backups) {
        // An older one may have been put back, or have stayed in a copy of the folder.
        const auto latest = std::ranges::find_if(
            backups, [&](const auto& other) { return other.maker.isSameAs(backup.maker); });
        auto text = describe(backup);
        if (storage.isPresent(backup.identity))
            text = localized("%@（现有的配置）", text);
        else if (latest->identity != backup.identity)
            text = localized("较早的备份，%@", text);
        items.append(itemOf(backup, text));
    }
    for (const auto& backup : earlier)
        items.append(itemOf(backup, localized("较早的备份，%@", describe(backup))));
    items += itemsOf(replaced);
    if (items.isEmpty())
        storage.requireReadableBackups();
    const auto earlierItems = std::ranges::subrange(items.begin() + backups.size(), items.end());
    std::ranges::stable_sort(earlierItems, std::greater(), &Item::date);
    std::ranges::stable_sort(earlierItems, {}, &Item::mayBeOfOther);

    // Who has just backed up wants what another computer has.
    if (backups.size() > 1 && storage.isUnchangedByUser(backups.first().identity)
        && LastBackup::stored().own.contains(backups.first().identity))
        items.move(1, 0);
    // Who has restored a part was told to restore the rest later.
    const auto shown = items.begin() + backups.size();
    const auto begun
        = std::ranges::find(items.begin(), shown, LastBackup::stored().part, &Item::identity);
    if (begun != shown) {
        begun->mayBeOfOther = false;
        items.move(begun - items.begin(), 0);
    }
    // Otherwise the newest backup stays first, also when this computer has it. Nobody waits for
    // one that this computer has made itself since the restore.
    const auto own = LastBackup::stored().own;
    const auto newest = std::ranges::find_if(backups, [&](const auto& backup) {
        return backup.otherUser.isEmpty() && !own.contains(backup.identity);
    });
    if (!backups.isEmpty() && !replaced.isEmpty()
        && storage.isRestoreRegretted(newest == backups.end() ? backups.first() : *newest)) {
        const auto regretted = std::ranges::find(items, replaced.first().identity, &Item::identity);
        items.move(regretted - items.begin(), 0);
    }
    std::ranges::stable_partition(items, [](const Item& item) { return !item.isOfOther; });
    return { .items = items,
        .hasBackup = !backups.isEmpty() || !earlier.isEmpty(),
        .failure = storage.textOfHidden() };
}
