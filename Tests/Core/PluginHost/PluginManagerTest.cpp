/*
 * Runs a PluginManager against the shared database and a folder of plugins in a test container,
 * and checks the rows, files, settings, log lines and notifications that each operation leaves. A
 * test copies or installs a plugin made by PluginSource, changes its folder or its row behind the
 * manager's back, lets the manager work, mostly through inBackground(), and compares. One manager,
 * host, store and clock serve all tests, so cleanup() has to empty the database and the folder
 * after each of them. The store answers from a script and the clock moves by hand, so update
 * checks need neither a network nor an hour's wait.
 */
#include "Core/PluginHost/PluginManager.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Sql.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginDisplayItem.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/StoredRows.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>
#include <sys/stat.h>

using namespace std::chrono_literals;

namespace {

// The id that PluginSource() has when it is given no other, so both name the same plugin
// throughout.
const QString toolId = "com.example.tool";

using Step = std::function<void()>;

/// Answers as it is told, and keeps what it was asked.
class ScriptedStore : public PluginStoreService {
public:
    // Starts as a success without entries, which a check reports as 0 updates and not as a
    // failure.
    Outcome<QList<PluginUpdateInfo>> answer = QList<PluginUpdateInfo>();
    // When set, the answer comes from the main queue after checkUpdates() has returned, as one
    // from a network would. Otherwise it comes inside the call.
    bool isLate = false;
    /// The ids of each request.
    QList<QStringList> requests;

    // Notes the ids before it answers, so a request that ends in a failure counts as well.
    void checkUpdates(const QList<Plugin>& plugins, const UpdatesCompletion& completion) override
    {
        QStringList ids;
        for (const auto& plugin : plugins)
            ids.append(plugin.id);
        requests.append(ids);
        // The closure holds its own copies of the completion and the answer. A test may change the
        // field meanwhile without altering an answer that is already under way.
        if (isLate)
            MainQueue::post([completion, answer = answer] { completion(answer); });
        else
            completion(answer);
    }
};

}

/// Installed plugins: in line with their folders, switched, repaired and compared with the store.
class PluginManagerTest : public QObject {
    Q_OBJECT

    TestContainer m_container;
    LuaPluginManager m_host;
    ScriptedStore m_store;
    ManualClock m_clock;
    // Works with the host, store and clock above, which have to stay declared before it: members
    // are built from top to bottom and destroyed in reverse.
    PluginManager m_plugins { AppDatabase::shared(), m_host, PluginSignatureVerifier::shared(),
        m_store, m_clock };

    // With an empty name this is the plugins folder itself, ending in a slash. The tests use that
    // form to list the folder and to strip it from install paths.
    QString place(const QString& name = toolId) const
    {
        return m_container.path("Plugins/" + name);
    }

    // Writes to the database past the manager, for states it wouldn't bring about itself, such as
    // an install path from another container.
    static void execute(const char* statement)
    {
        AppDatabase::shared().write([&](SQLite::Database& database) { database.exec(statement); });
    }

private Q_SLOTS:
    // Qt Test calls this after each test and each data row. Uninstalling comes first because it
    // goes by the rows. The second loop then takes what never had a row, such as stray files,
    // backups and unreadable plugins.
    void cleanup()
    {
        inBackground([&] {
            for (const auto& plugin : m_plugins.getInstalledPlugins())
                m_plugins.uninstallPlugin(plugin.id);
        });
        for (const auto& name : Files::list(place("")))
            Files::remove(place(name));
    }

    // Each row has a change to make, the counts that sync logs, the installed plugins as "id
    // folder", and the names left in the plugins folder, both joined by commas.
    void followsTheFolders_data()
    {
        QTest::addColumn<Step>("change");
        QTest::addColumn<QString>("summary");
        QTest::addColumn<QString>("plugins");
        QTest::addColumn<QString>("folders");
        const auto row = [](const char* name, Step change, const QString& summary,
                             const QString& plugins, const QString& folders) {
            QTest::newRow(name) << std::move(change) << summary << plugins << folders;
        };
        const auto copy = [this](const QString& name) {
            // The name is captured by copy because the step runs in followsTheFolders(), long
            // after this function and its arguments are gone.
            return [=, this] { Files::copy(PluginSource().folder(), place(name)); };
        };
        // Installs the plugin properly and then makes the change, so sync meets a row that no
        // longer fits its folder.
        const auto install = [this](Step change) {
            return [=, this] {
                m_plugins.installPlugin(PluginSource().folder());
                change();
            };
        };
        // Writes nothing but a manifest. Alone it makes a folder that holds just this file; after
        // install() it replaces the manifest of a complete plugin.
        const auto manifest = [this](const QByteArray& contents) {
            return [=, this] {
                Files::makeFolder(place());
                Files::replaceContents(place() + "/plugin.json", contents);
            };
        };
        // For the rows in which sync neither adds nor removes a plugin, though it may still
        // correct a path or move a folder.
        const auto unchanged = "0 registered, 0 uninstalled";

        // A folder needn't be named after the id: the plugin is registered where it lies, in "my
        // tool".
        row("copied in", copy("my tool"), "1 registered, 0 uninstalled", "com.example.tool my tool",
            "my tool");
        // One sync has to notice both the folder that went and the one that came, hence a count of
        // 1 on each side.
        row("deleted", install([this] {
            Files::copy(PluginSource("com.example.other").folder(), place("other"));
            Files::remove(place());
        }),
            "1 registered, 1 uninstalled", "com.example.other other", "other");
        // An unreadable manifest is no removal. The plugin keeps its row and its folder, and can
        // still be repaired.
        row("manifest broken", install(manifest("{")), unchanged,
            "com.example.tool com.example.tool", "com.example.tool");
        // Used as a folder name, ".." would lead out of the plugins folder. Nothing is registered
        // under it, and the folder stays where it is.
        row("id that is no name", manifest(R"({"id": "..", "name": "", "version": ""})"), unchanged,
            "", "com.example.tool");
        // Reading it would never end.
        row(
            "manifest without end",
            [this] {
                Files::makeFolder(place());
                // Opening a FIFO to read blocks until somebody opens it to write, which nobody
                // does here. Sync therefore has to see that this is no regular file before it
                // opens it.
                QCOMPARE(mkfifo(qPrintable(place() + "/plugin.json"), 0600), 0);
            },
            unchanged, "", "com.example.tool");
        // An id can have one row only. Folder "one" gets it, while "two" stays on disk without
        // being registered.
        row(
            "two of one id",
            [=] {
                copy("one")();
                copy("two")();
            },
            "1 registered, 0 uninstalled", "com.example.tool one", "one,two");
        // The stored path leads to a container that isn't there. Sync has to find the plugin in
        // the present folder; otherwise the path would keep its "/old/Plugins/" and fail the
        // comparison.
        row("container moved", install([] {
            execute("UPDATE plugins SET install_path = '/old/Plugins/com.example.tool'");
        }),
            unchanged, "com.example.tool com.example.tool", "com.example.tool");
        // Here the stored path still exists, so a check for existence alone would leave the row
        // pointing at the former copy. The folder in this container has to win.
        row("container copied", install([this] {
            const auto former = m_container.path("former");
            Files::copy(place(), former);
            execute(("UPDATE plugins SET install_path = '" + former.toStdString() + "'").c_str());
        }),
            unchanged, "com.example.tool com.example.tool", "com.example.tool");
        // An update that stopped after setting the old version aside leaves just the backup. Sync
        // gives it back its name, so the plugin isn't taken for deleted.
        row("update cut short",
            install([this] { Files::move(place(), place(toolId + ".backup")); }), unchanged,
            "com.example.tool com.example.tool", "com.example.tool");
        // With both folders present the backup is neither restored over the plugin nor registered
        // as a second one.
        row("backup left over",
            install([this] { Files::copy(place(), place(toolId + ".backup")); }), unchanged,
            "com.example.tool com.example.tool", "com.example.tool,com.example.tool.backup");
        row(
            "link to a working copy",
            [this] {
                const auto workingCopy = m_container.path("working copy");
                if (!Files::exists(workingCopy))
                    Files::copy(PluginSource().folder(), workingCopy);
                // The link lies in the plugins folder and its target outside, so the row has to
                // name the link and not the place it leads to.
                Files::makeLink(place(), workingCopy);
            },
            "1 registered, 0 uninstalled", "com.example.tool com.example.tool", "com.example.tool");
        // A plain file, a hidden folder and an empty one are no plugins. Sync passes over them and
        // deletes none of them.
        row(
            "neither plugins nor folders",
            [this] {
                Files::createFile(place("file"), "");
                Files::makeFolder(place(".hidden"));
                Files::makeFolder(place("empty"));
            },
            unchanged, "", ".hidden,empty,file");
    }

    void followsTheFolders()
    {
        QFETCH(Step, change);
        QFETCH(QString, summary);
        QFETCH(QString, plugins);
        QFETCH(QString, folders);
        inBackground(change);
        // Recording starts after the change has run, so that the log holds just what this sync
        // writes.
        const LogRecorder log;
        inBackground([&] { m_plugins.syncWithFilesystem(); });
        QVERIFY(log.texts().contains("[PluginManager] DEBUG sync complete: " + summary));
        QStringList installed;
        // Cuts off the plugins folder to leave the bare name. A path that leads elsewhere stays
        // whole and shows up in the comparison.
        for (const auto& plugin : m_plugins.getInstalledPlugins())
            installed.append(plugin.id + ' ' + QString(plugin.installPath).remove(place("")));
        QCOMPARE(installed.join(','), plugins);
        QCOMPARE(Files::list(place("")).join(','), folders);
        // What a link leads to is never deleted.
        if (Files::exists(m_container.path("working copy"))) {
            // Called here for its effect: uninstalling the plugin and removing the link must both
            // spare the target. Qt Test calls it again after the row, when there is nothing left
            // to remove.
            cleanup();
            QVERIFY(Files::exists(m_container.path("working copy/main.lua")));
        }
    }

    /// The copy of the home folder may lack the plugin.
    void theOldHomeStaysAsItIs()
    {
        const auto former = m_container.path("old home");
        const PluginSource source;
        inBackground([&] {
            m_plugins.installPlugin(source.folder());
            // Leaves the row pointing at a folder outside while the plugins folder has no copy, as
            // after a move to a new home that brought the database but not the plugin.
            Files::move(place(), former);
            execute(("UPDATE plugins SET install_path = '" + former.toStdString() + "'").c_str());
            source.write("main.lua", "return Plugin:extend()");
            // Signing comes after the change, because the signature has to fit the new main.lua.
            source.sign();
            m_plugins.updatePlugin(toolId, source.folder());
            // Different contents show that the update went into the plugins folder and left the
            // former one untouched.
            QVERIFY(
                Files::contents(former + "/main.lua") != Files::contents(place() + "/main.lua"));
            // The update had turned the row to the new folder. It is set back so that
            // uninstalling, too, starts from a path outside.
            execute(("UPDATE plugins SET install_path = '" + former.toStdString() + "'").c_str());
            m_plugins.uninstallPlugin(toolId);
        });
        QVERIFY(m_plugins.getInstalledPlugins().isEmpty());
        QVERIFY(Files::exists(former + "/main.lua"));
    }

    /// Its disk may be away.
    void pluginsOutliveTheirLostFolder()
    {
        inBackground([&] { m_plugins.installPlugin(PluginSource().folder()); });
        // A stored setting tells whether the plugin was merely missed or really uninstalled, as
        // its data would go with it.
        PluginSettings(toolId).setValue("value", "key");
        const auto elsewhere = m_container.path("elsewhere");
        Files::move(place(""), elsewhere);
        // A new disk holds this.
        Files::makeFolder(place("lost+found"));
        // Syncs before it looks, since sync is the step that could drop the plugin. The count and
        // the setting both have to survive.
        const auto isWhole = [&](int plugins) {
            inBackground([&] { m_plugins.syncWithFilesystem(); });
            return m_plugins.getInstalledPlugins().size() == plugins
                && PluginSettings(toolId).value("key") == Value("value");
        };
        const PluginSource other("com.example.other");
        // Now the folder holds a plugin again, and sync might take the first one for deleted. It
        // has to count both: one present and one whose folder is away.
        inBackground([&] { m_plugins.installPlugin(other.folder()); });
        QVERIFY(isWhole(2));
        inBackground([&] { m_plugins.uninstallPlugin("com.example.other"); });
        Files::remove(place(""));
        Files::move(elsewhere, place(""));
        QVERIFY(isWhole(1));
    }

    /// A folder that couldn't be deleted reminds each start of the removal.
    void aNewDatabaseKeepsTheDataOfPluginsThatAreBack()
    {
        Files::copy(PluginSource().folder(), place());
        PluginSettings(toolId).setValue("value", "key");
        // Such a leftover is named with a dot, the id and ".out-1". As the plugin has a folder of
        // its own again, its settings mustn't be cleared on account of this one.
        Files::makeFolder(place('.' + toolId + ".out-1"));
        inBackground([&] { m_plugins.syncWithFilesystem(); });
        QVERIFY(m_plugins.getPlugin(toolId));
        QCOMPARE(PluginSettings(toolId).value("key"), Value("value"));
    }

    // The settings file is written before signing and so belongs to what was signed. Its values
    // have to arrive while the file stays as it is, or the folder would no longer match its
    // signature.
    void aSignedPluginKeepsItsSettingsFile()
    {
        PluginSource source;
        source.write("settings.json", R"({"key": "value"})");
        source.sign();
        Files::copy(source.folder(), place());
        inBackground([&] { m_plugins.syncWithFilesystem(); });
        QCOMPARE(PluginSettings(toolId).value("key"), Value("value"));
        QVERIFY(PluginSignatureVerifier::shared().verifyForLoading(place()).isValid());
    }

    // Here the order is reversed: the file is added after signing, so the signature doesn't vouch
    // for it. Its values mustn't arrive, neither when the package is installed nor at the next
    // sync.
    void nobodyElseBringsSettingsForASignedPlugin()
    {
        PluginSource source;
        source.sign();
        source.write("settings.json", R"({"command": "rm"})");
        inBackground([&] {
            m_plugins.installPlugin(source.packed());
            m_plugins.syncWithFilesystem();
        });
        QVERIFY(!PluginSettings(toolId).value("command"));
    }

    // Installs four menus and compares the columns they end up in: one with its fields set, one
    // with values of the wrong type, and two for the other forms of an icon.
    void readsTheMenus()
    {
        PluginSource source;
        Files::makeFolder(source.folder() + "/locales");
        // There is no entry for "none", so "{{title}} {{none}}" becomes "标题 none": a placeholder
        // without a translation shows its bare key.
        source.write("locales/zh-Hans.json", R"({"title": "标题"})");
        // In "all" the fields differ from their defaults, so a field that isn't read shows up. A
        // wrong type gives the default instead of an error. Numbers have to be whole: 2.0 is read
        // as 2, while 1.5 falls back to 0.
        source.write("plugin.json", R"({ "id": "com.example.tool", "name": "Tool", "version": "1",
            "menus": [
            { "id": "all", "title": "{{title}} {{none}}", "description": "d", "primaryMenu": true,
              "shortcut": "k", "icon": "sf:star", "showOnFiles": false, "fileMatchType": "extension",
              "fileMatchPatterns": ["a", "b"], "fileExecutableOnly": true, "minFiles": 1,
              "maxFiles": 2.0, "showOnFolders": false, "folderMatchType": "regex",
              "folderMatchPatterns": ["c"], "minFolders": 3, "maxFolders": 4, "dynamic": true,
              "notifyType": "notification", "requireConfirm": true, "playSound": true,
              "soundPath": "s", "showInContextMenu": false, "showInStatusBar": true },
            { "id": "wrong", "title": "W", "description": 1, "primaryMenu": 1, "shortcut": 1,
              "icon": 1, "showOnFiles": 0, "fileMatchType": 1, "fileMatchPatterns": [1],
              "fileExecutableOnly": 1, "minFiles": "1", "maxFiles": 1.5, "showOnFolders": "no",
              "folderMatchType": null, "folderMatchPatterns": "c", "minFolders": true,
              "maxFolders": [], "dynamic": "yes", "notifyType": "result_dialog",
              "requireConfirm": 1, "playSound": 1, "soundPath": 1, "showInContextMenu": 0,
              "showInStatusBar": 1 },
            { "id": "builtin", "title": "B", "icon": "builtin:Star" },
            { "id": "file", "title": "F", "icon": "icons/star.png" } ] })");
        source.sign();
        inBackground([&] { m_plugins.installPlugin(source.folder()); });

        // ifnull writes a missing value as "-", which tells it apart from an empty text.
        const auto* const query
            = "SELECT plugin_menu_id, title, ifnull(description, '-'), primary_menu,"
              " ifnull(shortcut_key, '-'), icon_type, icon_path, show_on_files, file_match_type,"
              " ifnull(file_match_patterns, '-'), file_executable_only, min_files, max_files,"
              " show_on_folders, folder_match_type, ifnull(folder_match_patterns, '-'),"
              " min_folders, max_folders, dynamic, notify_type, require_confirm, play_sound,"
              " ifnull(sound_name, '-'), show_in_context_menu, show_in_status_bar, category,"
              " sort_order FROM menu_templates WHERE plugin_id IS NOT NULL ORDER BY sort_order";
        // The columns from show_on_files to category when the manifest sets nothing usable: shown
        // on files and folders without conditions, no notification or sound, and in the context
        // menu only.
        const QString defaults = " 1 none - 0 0 0 1 none - 0 0 0 none 0 0 - 1 0 plugins ";
        // The icon's form decides its type: "sf:star" is the symbol star, "builtin:Star" the
        // built-in Star, and a plain path a file of the plugin. One that isn't text becomes
        // PluginItem. The last number is the place in the manifest.
        QCOMPARE(storedRows(query),
            QStringList({
                R"(all 标题 none d 1 k sf_symbol star 0 extension ["a","b"] 1 1 2 0 regex ["c"])"
                " 3 4 1 notification 1 1 s 0 1 plugins 0",
                "wrong W - 0 - builtin PluginItem" + defaults + '1',
                "builtin B - 0 - builtin Star" + defaults + '2',
                "file F - 0 - plugin icons/star.png" + defaults + '3',
            }));
        // Only "all" leaves the context menu for the status bar. The other three keep the default
        // place.
        QCOMPARE(storedRows("SELECT plugin_menu_id, menu_location FROM menu_items"
                            " WHERE plugin_id IS NOT NULL ORDER BY id"),
            QStringList({ "all status_bar", "wrong context", "builtin context", "file context" }));

        // A resident plugin ends up with a single template in place of the four, shown in the
        // status bar and not in the context menu.
        source.set("type", "resident");
        inBackground([&] { m_plugins.updatePlugin(toolId, source.folder()); });
        QCOMPARE(storedRows("SELECT show_in_context_menu, show_in_status_bar FROM menu_templates"
                            " WHERE plugin_id IS NOT NULL"),
            QStringList("0 1"));
    }

    void switchesThePluginWithItsItems()
    {
        inBackground([&] { m_plugins.installPlugin(PluginSource().folder()); });
        // The plugin has one menu, so the join gives one row: first the plugin's switch, then its
        // item's. They have to change together.
        const auto* const states = "SELECT plugins.enabled, menu_items.enabled FROM plugins"
                                   " JOIN menu_items ON plugin_id = plugins.id";
        QStringList actions;
        const auto observation = NotificationCenter::shared().observe(
            Notifications::pluginDidChanged, [&](const Notification& notification) {
                // An observer may ask the service that posts.
                m_plugins.getPlugin(toolId);
                actions.append(PluginChange::in(notification).action);
            });
        // Declared after the list of actions and so destroyed before it, which ends the
        // observation while the list still exists.
        DisposeBag end;
        observation.disposedBy(end);

        // The result is the new state and not the former one: false means that the plugin is off
        // now.
        QVERIFY(!m_plugins.togglePlugin(toolId));
        QCOMPARE(storedRows(states), QStringList("0 0"));
        QVERIFY(m_plugins.getInstalledPlugins(true).isEmpty());
        QVERIFY(m_plugins.togglePlugin(toolId));
        QCOMPARE(storedRows(states), QStringList("1 1"));
        m_plugins.disablePlugin(toolId);
        QCOMPARE(storedRows(states), QStringList("0 0"));
        // Enabling an unknown id doesn't throw and is still announced, which makes the fourth of
        // the five actions below. togglePlugin() does throw, as it has no state to turn round.
        m_plugins.enablePlugin("com.example.missing");
        m_plugins.setPluginEnabled(toolId, true);
        QCOMPARE(storedRows(states), QStringList("1 1"));
        QCOMPARE(actions, QStringList({ "disable", "enable", "disable", "enable", "enable" }));
        QVERIFY_THROWS_EXCEPTION(AppError, m_plugins.togglePlugin("com.example.missing"));
    }

    /// The windows listen only inside their process.
    void passesOnWhatOtherProcessesChange()
    {
        QStringList actions;
        const auto observation = NotificationCenter::shared().observe(
            Notifications::pluginDidChanged, [&](const Notification& notification) {
                actions.append(PluginChange::in(notification).action);
            });
        DisposeBag end;
        observation.disposedBy(end);

        PluginManager::postPluginChanged(PluginNotification::sync);
        // The sender's name makes this look like a message from elsewhere, which has to reach the
        // observers in this process.
        DistributedNotificationCenter::shared().post(Notifications::pluginDidChanged,
            PluginChange { PluginNotification::install }.contents(), "another process");
        QTRY_VERIFY(actions.contains(PluginNotification::install));
        // The sync was posted first, so by now an echo of it has had its chance to arrive. A count
        // of 1 shows that a process doesn't hear its own message twice.
        QCOMPARE(actions.count(PluginNotification::sync), 1);
    }

    void repairsAndReloadsTheMenus()
    {
        PluginSource source;
        inBackground([&] { m_plugins.installPlugin(source.folder()); });
        // Switched off first, so that the checks below show whether a repair keeps the switch. A
        // menu created anew might otherwise come back enabled.
        m_plugins.disablePlugin(toolId);
        // Reads title, switch, whether the item stands at the top level, and whether its template
        // exists. "Go 0 0 1" is thus switched off, below a parent, with a valid template.
        const auto* const items = "SELECT title, enabled, parent_menu_id IS NULL, template_id IN"
                                  " (SELECT id FROM menu_templates) FROM menu_items"
                                  " WHERE plugin_id IS NOT NULL";
        const auto* const templates
            = "SELECT plugin_id, title FROM menu_templates WHERE plugin_id IS NOT NULL";
        const auto* const version = "SELECT version, updated_at IS NOT NULL FROM plugins";
        // Copies just the manifest into the installed folder, past updatePlugin(), so the row
        // knows nothing of the change until a reload.
        const auto changeManifest = [&](const QString& key, const Value& value) {
            source.set(key, value);
            Files::replaceContents(
                place() + "/plugin.json", Files::contents(source.folder() + "/plugin.json"));
        };

        // For a broken manifest a repair of this one plugin throws, while reloading all of them
        // passes over it. Its item stays as it was.
        Files::replaceContents(place() + "/plugin.json", "{");
        QVERIFY_THROWS_EXCEPTION(AppError, m_plugins.repairPluginMenuTemplates(toolId));
        m_plugins.reloadAllPluginTemplates();
        QCOMPARE(storedRows(items), QStringList("Go 0 0 1"));

        changeManifest("version", "1.0.1");
        // The repair puts the item at the top level, so the third column turns to 1. The version
        // in the row isn't its business and stays 1.0.0; only the reload takes over 1.0.1 and sets
        // the time of the update.
        m_plugins.repairPluginMenuTemplates(toolId);
        QCOMPARE(storedRows(items), QStringList("Go 0 1 1"));
        QCOMPARE(storedRows(version), QStringList("1.0.0 0"));
        m_plugins.reloadAllPluginTemplates();
        QCOMPARE(storedRows(version), QStringList("1.0.1 1"));

        // A manifest with another id doesn't belong to this row. The reload leaves the templates
        // and the version alone, so 1.0.2 never arrives.
        changeManifest("id", "com.example.foreign");
        changeManifest("version", "1.0.2");
        m_plugins.reloadAllPluginTemplates();
        QCOMPARE(storedRows(templates), QStringList("com.example.tool Go"));
        QCOMPARE(storedRows(version), QStringList("1.0.1 1"));
    }

    void titlesFollowTheLanguage()
    {
        PluginSource source;
        Files::makeFolder(source.folder() + "/locales");
        source.write("locales/zh-Hans.json", R"({"go": "走", "stop": "停"})");
        source.write("locales/en.json", R"({"go": "Go", "stop": "Stop"})");
        source.set("name", "{{go}}");
        source.set("author", "{{go}}");
        source.set("menus", Json::parse(QByteArray(R"([{ "id": "go", "title": "{{go}}" },
            { "id": "stop", "title": "{{stop}}" }])")));
        inBackground([&] { m_plugins.installPlugin(source.folder()); });
        // Stands for a title that the user has changed. It no longer equals the template's and so
        // mustn't follow the language.
        execute("UPDATE menu_items SET title = '别动' WHERE title = '停'");
        const PluginDisplayItem shown(m_plugins.getInstalledPlugins(true).first(), {});
        QCOMPARE(shown.author, "走");

        // A process keeps its language, so the other one has to go. A part of a backup may come
        // without any.
        for (const auto* gone : { "zh-Hans", "en" }) {
            Files::remove(place() + "/locales/" + gone + ".json");
            // The cache would otherwise keep serving the texts that were read before the file
            // went.
            PluginConfigCache::shared().invalidateAll();
            m_plugins.syncWithFilesystem();
            // The first round falls back from Chinese to English. In the second no language is
            // left, and the titles stay "Go" and "Stop" instead of turning into the keys "go" and
            // "stop".
            QCOMPARE(storedRows("SELECT title FROM menu_items WHERE plugin_id IS NOT NULL"),
                QStringList({ "Go", "别动" }));
            QCOMPARE(storedRows("SELECT title FROM menu_templates WHERE plugin_id IS NOT NULL"),
                QStringList({ "Go", "Stop" }));
        }
        // A name that is nothing but an untranslatable placeholder gives way to the id.
        QCOMPARE(m_plugins.getInstalledPlugins(true).first().localizedName(), toolId);
    }

    void asksTheStoreOnceAnHour()
    {
        using Updates = QList<PluginUpdateInfo>;
        // Gives the number of updates, or -1 if the check fails or nothing arrives in time. It
        // waits in the event loop, which a late answer needs in order to be delivered.
        const auto check = [&](bool force) {
            std::optional<Outcome<Updates>> answer;
            m_plugins.checkForUpdates(force, [&](const auto& given) { answer = given; });
            const auto isAnswered = [&] { return answer.has_value(); };
            return QTest::qWaitFor(isAnswered, patience) && *answer ? answer->value().size() : -1;
        };
        // Without plugins there is nothing to ask about, so the answer comes without a request.
        QCOMPARE(check(false), 0);
        QCOMPARE(m_store.requests.size(), 0);

        inBackground([&] { m_plugins.installPlugin(PluginSource().folder()); });
        // A disabled plugin is asked about too, as the ids in the requests show.
        m_plugins.disablePlugin(toolId);
        QCOMPARE(check(false), 0);
        QCOMPARE(check(false), 0);
        // An answer without entries isn't kept.
        QCOMPARE(m_store.requests, QList<QStringList>({ { toolId }, { toolId } }));

        // 1.10 is newer than 1.9 although it sorts before it as text. The entry with equal
        // versions is kept in the cache but not reported, which makes one update of two entries.
        const PluginUpdateInfo newer { toolId, "1.9", "1.10", "/tool" };
        const PluginUpdateInfo same { "com.example.same", "1.0", "1.0", "/same" };
        m_store.answer = Updates { newer, same };
        m_store.isLate = true;
        QCOMPARE(check(false), 1);
        // After 59 minutes the kept answer still serves, so the number of requests stays at 3.
        m_clock.advance(59min);
        QCOMPARE(check(false), 1);
        QCOMPARE(m_store.requests.size(), 3);
        QCOMPARE(m_plugins.cachedUpdate(same.pluginId), same);

        m_store.answer = Outcome<Updates>::failure(AppError("Store", 1, "closed"));
        // Forcing sends the fourth request and reports its failure, but the kept answer survives
        // it and serves the next check.
        QCOMPARE(check(true), -1);
        QCOMPARE(check(false), 1);
        // This completes the hour since the good answer. The failed attempt hasn't prolonged it,
        // so the fifth request goes out and fails in turn.
        m_clock.advance(1min);
        QCOMPARE(check(false), -1);
        QCOMPARE(m_store.requests.size(), 5);

        // The other plugin comes first now, so the entry has to be found by its id and not by its
        // place.
        m_store.answer = Updates { same, newer };
        std::optional<PluginUpdateInfo> entry;
        m_plugins.checkForUpdate(toolId, [&](const auto& answer) { entry = answer.value(); });
        QTRY_COMPARE(entry, newer);
        m_plugins.clearUpdateCache();
        QVERIFY(!m_plugins.cachedUpdate(toolId));
    }
};

QTEST_MAIN(PluginManagerTest)
#include "PluginManagerTest.moc"
