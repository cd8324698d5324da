#include "Features/Preferences/BackupRestore.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/DatabaseCopy.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Features/Preferences/ReplacedConfigurations.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"

#include <QDirIterator>
#include <QFileInfo>
#include <QMap>
#include <QRegularExpression>
#include <sys/stat.h>

namespace {

void reloadPlugins()
{
    try {
        PluginManager::shared().syncWithFilesystem();
    } catch (const std::exception& error) {
        Log::error("[CloudStorage] Plugin sync after restore failed: ", error);
    }
    // They are loaded anew, and open windows show them as they are now.
    PluginManager::postPluginChanged(PluginNotification::sync);
}

/// What was read of the old configuration.
void clearCaches()
{
    PreferencesManager::shared().clearCache();
    IconLoader::clearCache();
    PluginConfigCache::shared().invalidateAll();
    PluginConsentManager::shared().clearCache();
    // Folders keep their dates, so they would pass for those that were checked.
    PluginSignatureVerifier::shared().clearCache();
}

/// Everything that remembers the configuration looks at the new one.
void announceRestore()
{
    MainQueue::post([] { NotificationCenter::shared().post(Notifications::settingDidRestore); });
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
}

/// Shares and discs without write permission leave that to the copies. Links aren't followed.
void makeWritable(const QString& item)
{
    PluginFolder::makeWritable(item);
    QStringList files { item };
    QDirIterator entries(
        item, QDir::Files | QDir::Hidden | QDir::System, QDirIterator::Subdirectories);
    while (entries.hasNext())
        files.append(entries.next());
    for (const auto& file : files) {
        const auto attributes = Files::requiredAttributes(file);
        if (attributes.type == FileAttributes::Type::File && !(attributes.permissions & S_IWUSR))
            Files::setPermissions(file, attributes.permissions | S_IWUSR);
    }
}

/// A plugin or a kind of template tells more than each of its files.
QString nameOf(const QString& path)
{
    const auto name = path.section('/', 0, 1);
    if (name == BackupContents::databaseName())
        return localized("菜单和设置");
    return name == "Resources/templates" ? localized("新建文件的模板") : name;
}

QString listed(QStringList paths)
{
    constexpr int mostNames = 3;
    for (auto& path : paths)
        path = nameOf(path);
    paths.removeDuplicates();
    if (paths.size() > mostNames)
        paths = paths.mid(0, mostNames) + QStringList("…");
    return paths.join(localized("、"));
}

/// The titles of items that run as root, by what these do, and the variables that they get.
QMap<QStringList, QString> itemsAsRoot()
{
    QMap<QStringList, QString> titles;
    bool haveVariables = false;
    for (const auto& item : MenuManager::shared().fetchAll()) {
        if (item.execPrivilege != ExecPrivilege::root)
            continue;
        haveVariables
            |= item.actionType == ActionType::script || item.actionType == ActionType::plugin;
        QStringList work { item.title, item.actionType };
        for (const auto& part : { item.actionTarget, item.targetPath, item.scriptType,
                 item.scriptContent, item.scriptEnvPath, item.pluginId, item.pluginMenuId })
            work.append(part.value_or(QString()));
        titles.insert(work, displayTitle(item));
    }
    // They can lead to other programs.
    const auto variables = Preferences::shellEnvironment.value();
    if (haveVariables && !variables.trimmed().isEmpty())
        titles.insert({ variables }, localized("脚本环境"));
    return titles;
}

/// Finds those of these places of another computer that lie elsewhere here, such as its home folder
/// and standard folders that have their names in another language.
QRegularExpression mentionOfOtherFolders(const QStringList& places, OtherComputer there)
{
    const auto home = places.last();
    const auto isElsewhere = [&](const QString& path) { return there.pathHere(path) != path; };
    QStringList folders;
    for (const auto& place : places) {
        const auto name = place.mid(home.size());
        if (!place.startsWith(home + '/')) {
            if (isElsewhere(place))
                folders.append(QRegularExpression::escape(place));
        } else if (isElsewhere('~' + name)) {
            folders.append("(?:~|\\$HOME|\\$\\{HOME\\}|" + QRegularExpression::escape(home) + ")\"?"
                + QRegularExpression::escape(name));
        }
    }
    return QRegularExpression(
        folders.isEmpty() ? "(?!)" : "(?<!\\w)(?:" + folders.join('|') + ")(?![\\w.-])",
        QRegularExpression::UseUnicodePropertiesOption);
}

/// The titles of items whose scripts write out such folders, by these scripts.
QMap<QStringList, QString> scriptsForOtherFolders(
    const QStringList& places, const OtherComputer& there)
{
    if (places.isEmpty())
        return {};
    const auto mention = mentionOfOtherFolders(places, there);
    QMap<QStringList, QString> titles;
    for (const auto& item : MenuManager::shared().fetchAll()) {
        const auto script = item.scriptContent.value_or(QString()) + '\n'
            + item.scriptEnvPath.value_or(QString());
        if (script.contains(mention))
            titles.insert({ item.title, script }, displayTitle(item));
    }
    return titles;
}

QStringList newTitles(QMap<QStringList, QString> titles, const QMap<QStringList, QString>& known)
{
    titles.removeIf([&](const auto& item) { return known.contains(item.key()); });
    return titles.values();
}

QStringList pluginsAmong(const QStringList& paths)
{
    QStringList plugins;
    for (const auto& path : paths) {
        if (path.startsWith("Plugins/"))
            plugins.append(path.section('/', 1, 1));
    }
    return plugins;
}

/// What this computer remembers once it has this one.
LastBackup lastBackupAfter(const BackupContents& restored, bool isWhole)
{
    const auto own = LastBackup::stored().own;
    if (!isWhole)
        return { .own = own, .part = restored.identity() };
    return { .identity = restored.identity(), .madeAt = restored.date(), .own = own };
}

/// The same with one that a restore had replaced.
LastBackup lastBackupAfterReturn()
{
    const auto file
        = ConfigurationReplacement::incomingFolder() + '/' + BackupContents::databaseName();
    // A restore may have mended it. Other errors sound as if the present one were damaged.
    AppDatabase::checkFile(file);
    auto database = openCopy(file);
    // Nobody knows what it remembered when an earlier version has replaced it.
    auto last = LastBackup::in(database).value_or(LastBackup());
    last.own = LastBackup::stored().own;
    return last;
}

/// A drop zone holds several.
Value pathsHere(const Value& value, OtherComputer& there)
{
    if (const auto path = value.text())
        return there.pathHere(*path);
    auto paths = value.textList();
    if (!paths)
        return value;
    for (auto& path : *paths)
        path = there.pathHere(path);
    return *paths;
}

/// Settings of plugins in which people have picked a file or folder lead to where that lies here.
void leadSettingsHere(OtherComputer there)
{
    for (const auto& plugin : PluginManager::shared().getInstalledPlugins()) {
        const auto config = PluginConfigCache::shared().config(plugin.id);
        const auto names = config ? config->pathSettings() : QStringList();
        try {
            auto settings = plugin.settings();
            for (const auto& name : names) {
                const auto old = settings.value(name).value_or(Value());
                if (const auto moved = pathsHere(old, there); moved != old)
                    settings.setValue(moved, name);
            }
        } catch (const AppError& error) {
            Log::error("[CloudStorage] Settings of ", plugin.id, " stay as they are: ", error);
        }
    }
}

void putInPlace(
    ConfigurationReplacement& replacement, const OtherComputer& there = OtherComputer({}))
{
    try {
        // What they write when they end belongs to the old configuration.
        LuaPluginManager::shared().runWithoutPlugins([&] {
            replacement.run();
            clearCaches();
            leadSettingsHere(there);
        });
    } catch (...) {
        LuaPluginManager::shared().reloadAllPluginsAsync();
        throw;
    }
    announceRestore();
    reloadPlugins();
}

}

void collectBackup(const QString& folder, const CloudTransfer& transfer, const QString& destination)
{
    QStringList absent;
    for (const auto& item :
        BackupContents::localFolders() + QStringList { AppDatabase::defaultDatabaseURL() }) {
        const auto name = item.section('/', -1);
        const auto source = folder + '/' + name;
        // What a link leads to was never backed up. The next backup would take it to the cloud.
        if (!transfer.ensureDownloaded(source, name) || QFileInfo(source).isSymLink()) {
            absent.append(name);
            continue;
        }
        BackupContents::copyItem(source, destination + '/' + name);
        makeWritable(destination + '/' + name);
        Log::info("Downloaded ", name, " from iCloud to temp");
    }
    if (absent.contains(BackupContents::databaseName()))
        throw CloudStorageError(CloudStorageError::RestoreFailed,
            localized("云端没有可用的备份，请先在原来那台 Mac 上备份一次"));
    if (!absent.isEmpty())
        Log::info("[CloudStorage] Not present in iCloud, skipped: ", absent);
}

CloudStorage::Restored restoreBackup(const QString& collected, const QString& identity,
    CloudStorage::Missing missing, const QString& otherUser)
{
    ConfigurationReplacement replacement;
    for (const auto& name : Files::list(collected))
        Files::move(
            collected + '/' + name, ConfigurationReplacement::incomingFolder() + '/' + name);
    const BackupContents backup(ConfigurationReplacement::incomingFolder());
    if (backup.identity().isEmpty())
        throw AppError("CloudStorage", 1, localized("备份的数据库已损坏，无法使用。"));
    if (!identity.isEmpty() && backup.identity() != identity)
        throw CloudStorageError(CloudStorageError::Replaced);
    const auto missingItems = backup.missing();
    if (!missingItems.isEmpty() && missing == CloudStorage::Missing::Refused)
        throw CloudStorageError(CloudStorageError::Incomplete, listed(missingItems));
    const bool isWhole = missingItems.isEmpty();
    auto leftOutLinks = backup.removeLinksToOutside();
    backup.tidy();
    // It has made those that the sync program had left out.
    leftOutLinks += backup.removeLinksToOutside();
    if (!isWhole)
        backup.takeFromHere();
    const OtherComputer there(backup.places(), backup.maker().isSameAs(BackupMaker::own()));
    replacement.prepare(lastBackupAfter(backup, isWhole), there);
    const bool hadOtherVariables = !otherUser.isEmpty() && replacement.withdrawPermissions();
    // Those that are incomplete are signed, and on, again with the rest.
    const auto switchedOff = replacement.switchOffUnsignedSuccessors();
    if (!isWhole || !leftOutLinks.isEmpty())
        replacement.makePlacesForPlugins();
    const auto knownAsRoot = itemsAsRoot();
    const auto knownForOtherFolders = scriptsForOtherFolders(backup.places(), there);
    putInPlace(replacement, there);
    Log::info("Restore from iCloud completed successfully");
    return { .isPart = !isWhole,
        .incompletePlugins = pluginsAmong(missingItems),
        .switchedOffPlugins = switchedOff,
        .leftOutLinks = listed(leftOutLinks),
        .hadOtherVariables = hadOtherVariables,
        .newItemsAsRoot = newTitles(itemsAsRoot(), knownAsRoot),
        .newScriptsForOtherFolders
        = newTitles(scriptsForOtherFolders(backup.places(), there), knownForOtherFolders) };
}

CloudStorage::Restored bringBackReplaced(const QString& folder)
{
    ReplacedConfigurations::makeRoom(BackupContents(folder).size(), folder);
    ConfigurationReplacement replacement;
    QStringList unreadable;
    for (const auto& name : Files::list(folder)) {
        const auto place = BackupContents::placeOf(folder + '/' + name);
        for (const auto& error : Files::copyWhatIsPossible(
                 place, ConfigurationReplacement::incomingFolder() + '/' + name, {})) {
            // A script as administrator may have left it. The rest is nowhere else.
            if (error.code() != FileError::ReadNoPermission)
                throw error;
            unreadable.append(name + error.path.mid(place.size()));
        }
    }
    replacement.prepare(lastBackupAfterReturn());
    // Some may have been lost at that time. Without a folder they would be uninstalled now.
    replacement.makePlacesForPlugins();
    putInPlace(replacement);
    Log::info("Went back to the configuration before a restore");
    if (!unreadable.isEmpty())
        Log::warning("[CloudStorage] Files that can't be read stay there: ", unreadable);
    return { .unreadableFiles = listed(unreadable) };
}
