#include "Features/Preferences/ConfigurationReplacement.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/DatabaseCopy.h"
#include "Core/Data/DatabaseFailure.h"
#include "Core/Data/FactoryMenus.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/Preferences.h"
#include "Core/Data/Sql.h"
#include "Core/Data/StoredTexts.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/BackupRecord.h"
#include "Features/Preferences/ConfigurationDigest.h"
#include "Features/Preferences/ReplacedConfigurations.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/UniqueId.h"

#include <QDirIterator>

namespace {

QString workingFolder() { return AppPaths::container() + "/Restore"; }
/// Holds the previous configuration. As long as it exists, that one counts.
QString oldFolder() { return workingFolder() + "/old"; }
/// Holds the replaced one until it is kept.
QString newlyReplacedFolder() { return AppPaths::container() + "/Replaced.new"; }

QString place(const QString& name) { return AppPaths::container() + '/' + name; }

QStringList foldersIn(const QString& folder)
{
    auto names = Files::list(folder);
    names.removeOne(BackupContents::databaseName());
    return names;
}

QMap<QString, std::optional<QString>> settingsOfThisComputer()
{
    QMap<QString, std::optional<QString>> settings;
    for (const auto& key : preferencesOfThisComputer)
        settings[key] = PreferencesManager::shared().getString(key);
    return settings;
}

void keep(const QMap<QString, std::optional<QString>>& settings, SQLite::Database& database)
{
    for (auto setting = settings.begin(); setting != settings.end(); ++setting) {
        Sql::execute(database, "DELETE FROM preferences WHERE key = ?", setting.key());
        if (*setting)
            Sql::execute(database, "INSERT INTO preferences (key, value) VALUES (?, ?)",
                setting.key(), **setting);
    }
}

/// The rows tell where the plugins lay on the other computer, and folders are deleted by them.
void moveHere(SQLite::Database& database)
{
    for (auto& plugin : Plugin::all(database)) {
        const auto folder = plugin.installPath.section('/', -1);
        if (!AppPaths::isFolderName(plugin.id) || !AppPaths::isFolderName(folder)) {
            Log::warning("[CloudStorage] Not a plugin that can be installed: ", plugin.id);
            Plugin::remove(database, plugin.id);
            continue;
        }
        plugin.installPath = AppPaths::pluginsDirectory() + '/' + folder;
        plugin.update(database);
    }
}

/// In variables for scripts, such as `PATH="/home/anna/bin:$PATH"`, these signs part them.
QString pathsHere(const QString& variables, OtherComputer& there)
{
    static const QString signs(":=\"'\n");
    // Before a colon, other texts are servers, as in `TARGET=nas:/home/anna`.
    static const QString beginnings("/~.$");
    QString here;
    QString part;
    bool isHere = true;
    const auto partHere = [&] { return isHere ? there.pathHere(part) : part; };
    for (const auto sign : variables) {
        if (!signs.contains(sign)) {
            part += sign;
            continue;
        }
        here += partHere() + sign;
        isHere = sign != ':' || part.isEmpty() || beginnings.contains(part.front());
        part.clear();
    }
    return here + partHere();
}

/// Items lead to folders, applications and interpreters that lie elsewhere here.
void leadHere(SQLite::Database& database, OtherComputer there)
{
    for (auto& item :
        Sql::records<MenuItem>(SQLite::Statement(database, "SELECT * FROM menu_items"))) {
        const auto before = item;
        for (auto* path : { &item.targetPath, &item.actionTarget, &item.scriptType }) {
            const auto old = path->value_or(QString());
            const auto moved = there.pathHere(old);
            if (moved == old)
                continue;
            // As the menu editor stores them.
            *path = path == &item.targetPath ? abbreviatingWithTilde(moved) : moved;
        }
        if (item.scriptEnvPath)
            item.scriptEnvPath = pathsHere(*item.scriptEnvPath, there);
        if (item != before)
            item.update(database);
    }
    const auto& key = Preferences::shellEnvironment.key;
    if (const auto variables = Sql::firstValue<QString>(
            Sql::statement(database, "SELECT value FROM preferences WHERE key = ?", key)))
        Sql::execute(database, "UPDATE preferences SET value = ? WHERE key = ?",
            pathsHere(*variables, there), key);
}

/// Office programs and Emacs lay them beside documents that are open, as they were during the
/// backup. Here nobody would take them away, and the documents would stay locked.
void removeLocksOfDocuments(const QString& folder)
{
    // Those of Emacs are links that lead nowhere.
    QDirIterator locks(folder, { ".~lock.*#", "~$*", ".#*" },
        QDir::Files | QDir::Hidden | QDir::System, QDirIterator::Subdirectories);
    while (locks.hasNext()) {
        const auto lock = locks.next();
        PluginFolder::makeWritable(QFileInfo(lock).path());
        Files::remove(lock);
    }
}

qint64 highestItemNumber(SQLite::Database& database)
{
    return Sql::firstValue<qint64>(
        Sql::statement(database,
            "SELECT max(number) FROM (SELECT max(id) AS number FROM menu_items "
            "UNION SELECT seq FROM sqlite_sequence WHERE name = 'menu_items')"))
        .value_or(0);
}

/// Higher ones than any item has had here: a menu that is open meanwhile must not run another one.
void numberItemsAnew(SQLite::Database& database)
{
    const auto last = std::max(highestItemNumber(database),
        AppDatabase::shared().readOr(0, "[CloudStorage] Unknown menu items", highestItemNumber));
    database.exec("CREATE TEMP TABLE numbers (id INTEGER PRIMARY KEY, number INTEGER)");
    Sql::execute(database,
        "INSERT INTO numbers SELECT id, ? + row_number() OVER (ORDER BY id) FROM menu_items", last);
    database.exec("UPDATE menu_items SET "
                  "id = (SELECT number FROM numbers WHERE numbers.id = menu_items.id), "
                  "parent_menu_id = ifnull((SELECT number FROM numbers "
                  "WHERE numbers.id = menu_items.parent_menu_id), parent_menu_id)");
    Sql::execute(database,
        "UPDATE sqlite_sequence SET seq = ? + (SELECT count(*) FROM numbers) "
        "WHERE name = 'menu_items'",
        last);
}

/// An unsigned plugin in the place of one that is signed, or off.
bool isUnsignedSuccessor(const QString& id, const QString& folder)
{
    auto& verifier = PluginSignatureVerifier::shared();
    const auto present = Plugin::installed(id);
    return present && Files::isFolder(folder) && !verifier.verifyForLoading(folder).isValid()
        && (!present->enabled || verifier.verifyForLoading(present->installPath).isValid());
}

/// True when no file was in it.
bool removeEmptyFolder(const QString& path)
{
    const auto attributes = Files::attributes(path);
    if (!attributes || attributes->type != FileAttributes::Type::Folder)
        return false;
    for (const auto& name : Files::list(path)) {
        if (!removeEmptyFolder(path + '/' + name))
            return false;
    }
    Files::remove(path);
    return true;
}

/// Whoever asks for one of the program's folders while it is away gets an empty one.
void moveIntoPlace(const QString& folder, const QString& place)
{
    constexpr int mostAttempts = 10;
    for (int attempt = 1;; ++attempt) {
        try {
            return Files::move(folder, place);
        } catch (const FileError& error) {
            if (error.code() != FileError::WriteFileExists || attempt == mostAttempts
                || !removeEmptyFolder(place))
                throw;
        }
    }
}

/// What a restore has meant to the configuration that it has replaced.
enum class Change { None, RestOfBackup, Other };

Change changeOf(const QString& replaced, const QString& digest)
{
    auto database = openCopy(replaced + '/' + BackupContents::databaseName());
    const auto before = LastBackup::in(database).value_or(LastBackup());
    const auto now = LastBackup::stored();
    if (!before.part.isEmpty() && (before.part == now.identity || before.part == now.part)
        && before.configuration.startsWith(digestOfCopy(replaced, BackupContents::foldersOfUser())))
        return Change::RestOfBackup;
    return digest == configurationDigest(BackupContents::localFolders()) ? Change::None
                                                                         : Change::Other;
}

/// Users who have restored the same menus once more, or the rest of a backup that had come in part,
/// want back what was there before the first restore.
bool isWorthKeeping(const QString& replaced, const QString& digest)
{
    const auto change = changeOf(replaced, digest);
    if (change == Change::None) {
        // This part has replaced nothing. The rest will.
        auto last = LastBackup::stored();
        last.part.clear();
        last.store();
    }
    return change == Change::Other;
}

/// The restore has succeeded, whatever fails here.
void keepReplaced()
{
    const auto replaced = newlyReplacedFolder();
    try {
        ReplacedConfigurations::takeOver();
        if (!Files::isTaken(replaced))
            return;
        // A damaged one is like no other.
        auto digest = uniqueId();
        bool isKept = true;
        try {
            digest = digestOfCopy(replaced, BackupContents::localFolders());
            isKept = isWorthKeeping(replaced, digest);
        } catch (const std::exception& error) {
            Log::warning("[CloudStorage] The replaced configuration can't be compared: ", error);
        }
        if (isKept)
            return ReplacedConfigurations::add(replaced, digest);
        const TemporaryItem unneeded(AppPaths::tmpDirectory() + '/' + uniqueId());
        Files::move(replaced, unneeded.path);
    } catch (const std::exception& error) {
        Log::warning("[CloudStorage] The replaced configuration isn't kept: ", error);
    }
}

void bringBackOld()
{
    auto& database = AppDatabase::shared();
    if (database.isOpen())
        database.close();
    // On a full disk the old one needs its room.
    PluginFolder::discard(ConfigurationReplacement::incomingFolder());
    for (const auto& name : foldersIn(oldFolder())) {
        PluginFolder::discard(place(name));
        moveIntoPlace(oldFolder() + '/' + name, place(name));
    }
    database.replaceFile(oldFolder() + '/' + BackupContents::databaseName());
    // With this one step the configuration that is in place holds.
    const TemporaryItem released(AppPaths::tmpDirectory() + '/' + uniqueId());
    Files::move(workingFolder(), released.path);
    database.open();
    PreferencesManager::shared().postSettingDidChanged();
}

void saveOld()
{
    const auto saving = workingFolder() + "/saving";
    Files::makeSingleFolder(saving);
    copyDatabase(AppDatabase::defaultDatabaseURL(), saving + '/' + BackupContents::databaseName());
    // The others move here in the exchange. These stay in use and may change.
    const auto exchanged = foldersIn(ConfigurationReplacement::incomingFolder());
    for (const auto& folder : BackupContents::localFolders()) {
        const auto name = folder.section('/', -1);
        if (exchanged.contains(name))
            continue;
        BackupContents::copyItem(folder, saving + '/' + name);
        waitForDisk(saving + '/' + name);
    }
    Files::move(saving, oldFolder());
}

void putAside(const QString& name)
{
    const auto aside = oldFolder() + '/' + name;
    const bool isLink = Files::isLink(place(name));
    const auto destination = isLink ? Files::linkDestination(place(name)) : QString();
    if (!isLink || destination.startsWith('/'))
        return Files::move(place(name), aside);
    // From there it would lead nowhere.
    Files::makeLink(aside, place(destination));
    Files::remove(place(name));
}

void putNewInPlace()
{
    const auto incoming = ConfigurationReplacement::incomingFolder();
    for (const auto& name : foldersIn(incoming)) {
        // An undo takes away only what has an old folder.
        if (!Files::isTaken(place(name)))
            Files::makeFolder(place(name));
        putAside(name);
        moveIntoPlace(incoming + '/' + name, place(name));
        Log::info("Restored ", name, " from iCloud");
    }
    AppDatabase::shared().replaceFile(incoming + '/' + BackupContents::databaseName());
    Log::info("Restored ", BackupContents::databaseName(), " from iCloud");
}

}

ConfigurationReplacement::ConfigurationReplacement()
{
    settleInterrupted();
    Files::makeFolder(workingFolder(), 0700);
    Files::makeSingleFolder(incomingFolder());
}

ConfigurationReplacement::~ConfigurationReplacement()
{
    if (!Files::isTaken(oldFolder()))
        PluginFolder::discard(workingFolder());
}

QString ConfigurationReplacement::incomingFolder() { return workingFolder() + "/new"; }

void ConfigurationReplacement::prepare(const LastBackup& last, const OtherComputer& there) const
{
    const auto database = incomingFolder() + '/' + BackupContents::databaseName();
    AppDatabase::checkFile(database);
    BackupRecord::remove(database);
    for (const auto& name : foldersIn(incomingFolder())) {
        const auto attributes = Files::attributes(incomingFolder() + '/' + name);
        if (!attributes || attributes->type != FileAttributes::Type::Folder)
            throw AppError("CloudStorage", 1, localized("备份中的「%@」不是文件夹", name));
        // Those of plugins may be signed with the rest, which doesn't run without them.
        if (name != "Plugins")
            removeLocksOfDocuments(incomingFolder() + '/' + name);
    }
    const auto settings = settingsOfThisComputer();
    auto connection = openCopy(database);
    SQLite::Transaction transaction(connection);
    keep(settings, connection);
    last.storeIn(connection);
    moveHere(connection);
    leadHere(connection, there);
    FactoryMenus::updateStandardFolders(connection);
    numberItemsAnew(connection);
    transaction.commit();
}

bool ConfigurationReplacement::withdrawPermissions() const
{
    auto database = openCopy(incomingFolder() + '/' + BackupContents::databaseName());
    database.exec("DELETE FROM plugin_consent");
    // Items are also made of templates.
    for (const auto* table : { "menu_items", "menu_templates" })
        Sql::execute(database,
            qUtf8Printable(
                QString("UPDATE %1 SET exec_privilege = ? WHERE exec_privilege = ?").arg(table)),
            ExecPrivilege::ask, ExecPrivilege::root);
    // Its variables could lead every work as root to other programs, also that of later items.
    const auto& key = Preferences::shellEnvironment.key;
    const auto present = PreferencesManager::shared().getString(key);
    const auto variables = Sql::firstValue<QString>(
        Sql::statement(database, "SELECT value FROM preferences WHERE key = ?", key))
                               .value_or(QString());
    keep({ { key, present } }, database);
    return !variables.trimmed().isEmpty() && variables != present;
}

QStringList ConfigurationReplacement::switchOffUnsignedSuccessors() const
{
    QStringList switchedOff;
    QHash<QString, QString> ownFolders;
    const auto plugins = incomingFolder() + "/Plugins";
    auto database = openCopy(incomingFolder() + '/' + BackupContents::databaseName());
    for (const auto& plugin : Plugin::all(database)) {
        const auto folder = plugins + '/' + plugin.installPath.section('/', -1);
        ownFolders.insert(plugin.id, folder);
        if (!isUnsignedSuccessor(plugin.id, folder))
            continue;
        // As after an update: whoever let the signed one work as root has trusted its author.
        MenuManager::askBeforePluginWorksAsRoot(database, plugin.id);
        if (!plugin.enabled)
            continue;
        Log::warning("[CloudStorage] Not signed as the present one, so it is off: ", plugin.id);
        Plugin::setEnabled(database, plugin.id, false);
        switchedOff.append(plugin.id);
    }
    // Others would be installed, or take the place of a missing one. A hidden one, which an update
    // seems to have left, would come into any place.
    for (const auto& name : Files::isFolder(plugins) ? Files::list(plugins) : QStringList()) {
        Plugin other;
        other.installPath = plugins + '/' + name;
        const auto metadata = other.metadata();
        const auto own = metadata ? ownFolders.value(metadata->id) : QString();
        // People keep working copies beside the installed plugin.
        const bool isIgnored = Files::isFolder(own) && !name.startsWith('.');
        if (!metadata || own == other.installPath || isIgnored
            || !isUnsignedSuccessor(metadata->id, other.installPath))
            continue;
        Log::warning("[CloudStorage] Not signed as the present one, so it is left out: ", name);
        PluginFolder::remove(other.installPath);
    }
    return switchedOff;
}

void ConfigurationReplacement::makePlacesForPlugins() const
{
    const auto incoming = incomingFolder() + "/Plugins";
    const auto folder = Files::isFolder(incoming) ? incoming : AppPaths::pluginsDirectory();
    SQLite::Database database(
        (incomingFolder() + '/' + BackupContents::databaseName()).toStdString());
    for (const auto& plugin : Plugin::all(database)) {
        const auto place = folder + '/' + plugin.installPath.section('/', -1);
        // It may be a link to a working copy that has gone.
        if (!Files::isTaken(place))
            Files::makeFolder(place);
    }
}

void ConfigurationReplacement::run()
{
    {
        const auto pluginsStay = PluginManager::lock();
        auto& database = AppDatabase::shared();
        database.close();
        try {
            saveOld();
            putNewInPlace();
            database.openOrThrow();
            waitForDisk(AppPaths::container());
            // With this one step the new configuration holds.
            Files::move(oldFolder(), newlyReplacedFolder());
        } catch (...) {
            if (Files::isTaken(oldFolder())) {
                try {
                    bringBackOld();
                } catch (const std::exception& error) {
                    Log::error(
                        "[CloudStorage] The old configuration can't be brought back: ", error);
                    DatabaseFailure::report(error);
                }
            } else {
                database.open();
            }
            throw;
        }
    }
    keepReplaced();
}

void ConfigurationReplacement::settleInterrupted()
{
    if (!Files::isMissing(oldFolder())) {
        Log::warning("[CloudStorage] A restore was interrupted, going back");
        const auto pluginsStay = PluginManager::lock();
        bringBackOld();
    } else {
        PluginFolder::discard(workingFolder());
    }
    keepReplaced();
}
