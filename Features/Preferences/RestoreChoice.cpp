#include "Features/Preferences/RestoreChoice.h"

#include "Features/Preferences/CloudStorage.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/DateText.h"
#include "Platform/Base/Localized.h"

RestoreChoice RestoreChoice::present()
{
    const auto& storage = CloudStorage::shared();
    const auto backups = storage.restorableBackups();
    const auto earlier = storage.earlierBackups();
    const auto replaced = storage.replacedConfigurations();
    QList<Item> items;
    const auto add = [&](const CloudBackups::Backup& backup, const QString& text) {
        items.append({ backup.identity, text, backup.date });
    };
    const auto describe = [](const CloudBackups::Backup& backup) {
        return LastBackup::describe(backup.computer, backup.date);
    };
    QString present;
    for (const auto& backup : backups) {
        if (storage.isPresent(backup.identity))
            present = backup.identity;
        add(backup,
            backup.identity == present ? localized("%@（现有的配置）", describe(backup))
                                       : describe(backup));
    }
    for (const auto& backup : earlier)
        add(backup, localized("较早的备份，%@", describe(backup)));
    for (const auto& configuration : replaced)
        add(configuration,
            localized("这台电脑恢复之前的配置，%@", exactDateText(configuration.date)));
    std::ranges::stable_sort(
        items.begin() + backups.size(), items.end(), std::greater(), &Item::date);

    qsizetype likely = 0;
    if (!backups.isEmpty() && !replaced.isEmpty() && storage.isRestoreRegretted(backups.first()))
        likely
            = std::ranges::find(items, replaced.first().identity, &Item::identity) - items.begin();
    // That one would change nothing.
    else if (items.size() > 1 && items.first().identity == present)
        likely = 1;
    if (likely > 0)
        items.move(likely, 0);
    return { items, !backups.isEmpty() || !earlier.isEmpty() };
}
