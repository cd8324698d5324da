/*
 * Checks what is kept about an installed plugin: its settings and secrets, its translated
 * manifest, and whether its menu items may be used. Before each test, init writes a small unsigned
 * plugin, and tests that need a database record add one with install. Stored values are mostly
 * read back through a fresh PluginSettings, so that they come from the files. PluginConfigCache,
 * PluginSignatureVerifier and AppDatabase are shared and outlast a single test, so a manifest that
 * was already read must be invalidated before a new one shows.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/MenuTree.h"
#include "Core/Data/Sql.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginAvailabilityChecker.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/SigningKey.h"
#include "Tests/Support/TestContainer.h"

#include <cmath>
#include <QTest>

namespace {

const QString pluginId = "com.example.data";

}

/// What is kept about an installed plugin.
class PluginDataTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        Files::makeFolder(m_folder + "/locales");
        write("plugin.json", R"({"id": "com.example.data", "name": "{{name}}!", "version": "1",
            "settings": {"title": "{{name}}", "fields": [{"key": "a", "label": "{{label}}"}]},
            "menus": [{"id": "run", "title": "{{name}}"}]})");
        write("locales/zh.json", R"({"name": "数据"})");
        write("main.lua", "");
        // The tests share the cache, so a manifest read by the test before could otherwise still
        // answer here.
        PluginConfigCache::shared().invalidateAll();
    }
    // Removes what lies outside this object. A database row left behind would make the plugin
    // count as installed in the next test, while some tests expect an unknown plugin until they
    // call install.
    void cleanup()
    {
        Files::remove(m_folder);
        Files::remove(AppPaths::pluginDataDirectory(pluginId));
        AppDatabase::shared().write(
            [](SQLite::Database& database) { Sql::execute(database, "DELETE FROM plugins"); });
    }

    void storesSettings()
    {
        PluginSettings settings(pluginId);
        QVERIFY(settings.loadAll().isEmpty());
        QVERIFY(!Files::exists(m_settingsFile));
        // The value comes first, then the key. A null Value is a setting of its own, while
        // std::nullopt means that there is none, so these three calls leave two entries.
        settings.setValue(Value(), "none");
        settings.setValue(1.0, "size");
        settings.setValue(std::nullopt, "missing");
        QCOMPARE(Files::attributes(m_settingsFile)->permissions & 0777, 0600);

        PluginSettings later(pluginId);
        QCOMPARE(later.value("none"), Value());
        QCOMPARE(later.value("size"), 1.0);
        QVERIFY(!later.value("missing"));

        try {
            // JSON has no NaN, not even inside a list. The error must name the key, and the failed
            // call must leave the two earlier entries as they were.
            later.setValue(Value::list({ NAN }), "ratio");
            QFAIL("stored");
        } catch (const AppError& error) {
            QVERIFY2(error.text().contains("ratio"), qPrintable(error.text()));
        }
        QCOMPARE(later.loadAll().size(), 2);
        later.removeAll();
        QCOMPARE(Files::contents(m_settingsFile), "{}");
    }

    void tellsThatThereIsNoRoomForSettings()
    {
        // On tmpfs, nr_inodes=1 leaves a single inode, which the root folder takes itself. No file
        // can be created there, although there are free bytes.
        const MemoryDisk disk("nr_inodes=1");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        const auto data = AppPaths::pluginDataDirectory();
        Files::move(data, data + " before");
        Files::makeLink(data, disk.path());
        // The answer is kept and compared after the data folder is back in place. A failing
        // QCOMPARE returns at once and would leave the link to the following tests.
        const auto answer = failureOf([] { PluginSettings(pluginId).setValue(1, "size"); });
        Files::remove(data);
        Files::move(data + " before", data);
        QCOMPARE(answer, "磁盘空间不足，无法写入「com.example.data」。");
    }

    void keepsABrokenSettingsFile()
    {
        PluginSettings settings(pluginId);
        // Cut short after the colon, this cannot be parsed. Storing must fail and leave the bytes
        // alone, since overwriting would lose the rest of the text.
        Files::replaceContents(m_settingsFile, "{\"a\": ");
        QVERIFY_THROWS_EXCEPTION(AppError, settings.setValue(1, "b"));
        QCOMPARE(Files::contents(m_settingsFile), "{\"a\": ");

        // This is valid JSON but no dictionary. It holds no settings that could be kept, so it is
        // replaced.
        Files::replaceContents(m_settingsFile, "[1]");
        settings.setValue(1, "b");
        QCOMPARE(PluginSettings(pluginId).loadAll(), Value::Dictionary({ { "b", 1 } }));
    }

    void keepsSettingsOfAnySize()
    {
        // Eleven million characters must survive a change to another key. A size limit in reading
        // or writing would show here as a lost history.
        const QString history(11'000'000, 'x');
        PluginSettings(pluginId).setValue(history, "history");
        PluginSettings(pluginId).change(
            [](Value::Dictionary& settings) { settings.insert("a", 1); });
        QCOMPARE(PluginSettings(pluginId).value("history"), history);
    }

    void keepsPasswordsOutOfTheDataFolder()
    {
        // Both types, secure and password, count as secret, and a field may be named by key or by
        // id. The third field shows that ordinary text stays in the settings file.
        write("plugin.json", R"({"id": "com.example.data", "name": "Data", "version": "1",
            "settings": {"fields": [{"key": "pin", "type": "secure", "label": "PIN"},
                {"id": "word", "type": "password", "label": "Word"},
                {"key": "a", "type": "text", "label": "A"}]}})");
        AppDatabase::shared().write([&](SQLite::Database& database) {
            Plugin(PluginMetadata::loadFromDirectory(m_folder), m_folder).insert(database);
        });
        PluginConfigCache::shared().invalidateAll();
        const auto secretsFile = AppPaths::pluginSecretsFile(pluginId);
        // Parsing and writing again evens out the blanks, so the comparison does not depend on the
        // layout of the file.
        const auto stored
            = [&] { return Json::text(Json::parse(Files::contents(m_settingsFile))); };
        const auto all = [] { return Json::text(PluginSettings(pluginId).loadAll()); };

        // As an earlier version has left it.
        AppPaths::pluginDataDirectory(pluginId);
        Files::replaceContents(m_settingsFile, R"({"a": "1", "pin": "old"})");
        // A read is enough to move the pin: it is returned, leaves the settings file and goes to
        // the secrets file, whose permissions are checked next.
        QCOMPARE(PluginSettings(pluginId).value("pin"), Value("old"));
        QCOMPARE(stored(), R"({"a":"1"})");
        QCOMPARE(Files::attributes(secretsFile)->permissions & 0777, 0600);

        PluginSettings(pluginId).setValue("new", "pin");
        PluginSettings(pluginId).change(
            [](Value::Dictionary& settings) { settings.insert("word", "secret"); });
        QCOMPARE(all(), R"({"a":"1","pin":"new","word":"secret"})");
        QCOMPARE(stored(), R"({"a":"1"})");

        // Restored from a backup of an earlier version.
        Files::replaceContents(m_settingsFile, R"({"a": "1", "pin": "old"})");
        // The settings file brings back an old pin, but the secrets file already has one. That one
        // wins, and the read cuts the stale copy out of the settings file.
        QCOMPARE(all(), R"({"a":"1","pin":"new","word":"secret"})");
        QCOMPARE(stored(), R"({"a":"1"})");

        // While an update exchanges its folder, the manifest is away.
        Files::remove(m_folder + "/plugin.json");
        PluginConfigCache::shared().invalidateAll();
        // Even while no manifest names the secret fields, the pin must go to the secrets file and
        // must not slip into settings.json.
        PluginSettings(pluginId).setValue("newer", "pin");
        PluginSettings(pluginId).setValue(std::nullopt, "word");
        QCOMPARE(stored(), R"({"a":"1"})");
        QCOMPARE(all(), R"({"a":"1","pin":"newer"})");

        // One damaged file takes nothing of the other along.
        Files::replaceContents(m_settingsFile, "{");
        // The damaged text is set aside as settings.json.old, and the change starts without the
        // old a. The pin comes from the other file and is still there.
        PluginSettings(pluginId).change(
            [](Value::Dictionary& settings) { settings.insert("a", "2"); });
        QCOMPARE(all(), R"({"a":"2","pin":"newer"})");
        QCOMPARE(Files::contents(m_settingsFile + ".old"), "{");
        Files::replaceContents(secretsFile, "{");
        QCOMPARE(all(), R"({"a":"2"})");

        PluginSettings(pluginId).setValue("last", "pin");
        PluginSettings(pluginId).removeAll();
        // removeAll clears ordinary settings and secrets alike; removeSecrets then has to leave no
        // secrets file behind.
        QCOMPARE(all(), "{}");
        PluginSettings::removeSecrets(pluginId);
        QVERIFY(!Files::exists(secretsFile));
    }

    void readsChoicesInThePresentLanguage()
    {
        write("plugin.json", R"({"id": "com.example.data", "name": "Data", "version": "1",
            "settings": {"fields": [{"key": "delimiter", "type": "select", "label": "Delimiter",
                "options": ["{{semicolon}}", "{{comma}}"]}]}})");
        write("locales/zh.json", R"({"semicolon": "分号", "comma": "逗号"})");
        write("locales/en.json", R"({"semicolon": "Semicolon", "comma": "Comma"})");
        install();
        // The test does not fix the language. It takes the label that the cache gives and expects
        // the same one below.
        const auto comma = PluginConfigCache::shared().config(pluginId)->localized("{{comma}}");
        QVERIFY(comma == "Comma" || comma == "逗号");
        // The key was stored while a translation was missing.
        for (const auto* stored : { "Comma", "逗号", "comma" }) {
            // The stored text may be the English label, the Chinese one or the bare key, which is
            // what a missing translation leaves of {{comma}}. All three lead to the same option
            // and are read as its present label.
            PluginSettings(pluginId).setValue(stored, "delimiter");
            QCOMPARE(PluginSettings(pluginId).value("delimiter"), Value(comma));
        }
        // A value that fits no option comes back unchanged.
        PluginSettings(pluginId).setValue("|", "delimiter");
        QCOMPARE(PluginSettings(pluginId).value("delimiter"), Value("|"));
    }

    void movesOldSettings()
    {
        const auto oldFile = m_folder + "/settings.json";
        QVERIFY(!PluginSettings::migrateSettings(m_folder, pluginId));
        // Now settings.json is a link to a folder and holds no settings, so nothing is moved.
        Files::makeLink(oldFile, m_folder);
        QVERIFY(!PluginSettings::migrateSettings(m_folder, pluginId));
        Files::remove(oldFile);
        write("settings.json", R"({"a": 1})");
        QVERIFY(PluginSettings::migrateSettings(m_folder, pluginId));
        QCOMPARE(Files::attributes(m_settingsFile)->permissions & 0777, 0600);
        // Settings already in the new place win: the old file with a = 2 is deleted, the answer is
        // false and a stays 1.
        write("settings.json", R"({"a": 2})");
        QVERIFY(!PluginSettings::migrateSettings(m_folder, pluginId));
        QVERIFY(!Files::exists(oldFile));
        QCOMPARE(PluginSettings(pluginId).value("a"), 1);
    }

    void readsWhatAPluginDeclares()
    {
        auto& cache = PluginConfigCache::shared();
        // The plugin has its folder but no database record yet. This miss must not be remembered,
        // as the configuration is expected right after install without an invalidate.
        QVERIFY(!cache.config(pluginId));
        install();
        QVERIFY(cache.hasSettings(pluginId));
        // The locale file translates name but not label, so {{label}} falls back to its bare key.
        QCOMPARE(*cache.localizedSettingsConfig(pluginId),
            Value::dictionary({ { "title", "数据" },
                { "fields",
                    Value::list(
                        { Value::dictionary({ { "key", "a" }, { "label", "label" } }) }) } }));
        QCOMPARE((*cache.config(pluginId)->rawMenus)[0]["title"], "{{name}}");

        // Kept until somebody says that the plugin has changed.
        write("plugin.json", R"({"id": "com.example.data", "name": "New\nName", "version": "2",
            "manifestVersion": 2, "settings": {"fields": []}})");
        QCOMPARE(Plugin::installed(pluginId)->localizedName(), "数据!");
        cache.invalidate(pluginId);
        // The line break in the JSON string becomes a blank, which keeps the name on one line. An
        // empty list of fields counts as no settings.
        QCOMPARE(Plugin::installed(pluginId)->localizedName(), "New Name");
        QVERIFY(!cache.hasSettings(pluginId));
    }

    void reportsUnusableManifests_data()
    {
        QTest::addColumn<QString>("manifest");
        QTest::addColumn<QString>("message");
        QTest::newRow("array") << "[]"
                               << "Failed to parse plugin.json as dictionary";
        QTest::newRow("broken") << "{"
                                << "Failed to parse plugin.json as dictionary";
        QTest::newRow("author") << R"({"id": "a.b", "name": "", "version": "", "author": 1})"
                                << "Failed to decode PluginMetadata from plugin.json";
    }
    void reportsUnusableManifests()
    {
        QFETCH(QString, manifest);
        QFETCH(QString, message);
        write("plugin.json", manifest);
        // The recorder has to exist before preload, because the failure is logged and not thrown.
        const LogRecorder log;
        PluginConfigCache::shared().preload({ Plugin(PluginMetadata { .id = "x" }, m_folder) });
        QVERIFY(log.contains(message));
        QCOMPARE(Plugin(PluginMetadata { .id = "x" }, m_folder).localizedName(), "x");
    }

    void tellsWhyAPluginIsUnavailable()
    {
        using Checker = PluginAvailabilityChecker;
        QVERIFY(!Checker::check(std::nullopt));
        QVERIFY(!Checker::check(pluginId));
        auto plugin = install();
        QCOMPARE(Checker::check(pluginId)->displayName, "数据!");
        QCOMPARE(Checker::check(pluginId)->disabledReason, "插件签名验证失败，无法启用");
        // The menu has two items at the top, one of them the plugin's, and a plugin item in
        // submenu 1. If all stay, the sum is 2 + 1 = 3; if the plugin is refused, each level loses
        // one and 1 + 0 = 1 is left.
        const auto menuSize = [] {
            MenuItem entry("数据", ActionType::plugin);
            entry.pluginId = pluginId;
            MenuTree menu { { entry, MenuItem() }, { { 1, { entry } } } };
            Checker::removeRefused(menu);
            return menu.topLevel.size() + menu.submenus[1].size();
        };
        QCOMPARE(menuSize(), 1);

        auto& signatures = PluginSignatureVerifier::shared();
        signatures.setAllowUnsignedPlugins(true);
        QVERIFY(!Checker::check(pluginId)->isDisabled());
        QCOMPARE(menuSize(), 3);
        // With unsigned plugins still allowed, the signature made next would prove nothing, and
        // the shared verifier would carry the setting into other tests.
        signatures.setAllowUnsignedPlugins(false);
        QVERIFY(PluginSignatureVerifier::signPlugin(m_folder, signingKey()));
        signatures.clearCache();
        QCOMPARE(menuSize(), 3);

        // Their items are off, but the library can add new ones.
        plugin.enabled = false;
        // Until now the plugin is disabled in memory alone; check reads the record. The signature
        // is valid by now, so the reason given is a different one.
        AppDatabase::shared().write([&](SQLite::Database& database) { plugin.update(database); });
        QCOMPARE(
            Checker::check(pluginId)->disabledReason, "插件已禁用，请先在插件管理中启用该插件");
        QCOMPARE(menuSize(), 1);
    }

private:
    void write(const QString& name, const QString& contents)
    {
        Files::replaceContents(m_folder + '/' + name, contents.toUtf8());
    }
    // Enters the plugin with the manifest now on the disk, without signing the folder or
    // invalidating the cache. The returned copy lets a test change the record later with update.
    Plugin install()
    {
        const Plugin plugin(PluginMetadata::loadFromDirectory(m_folder), m_folder);
        AppDatabase::shared().write([&](SQLite::Database& database) { plugin.insert(database); });
        return plugin;
    }

    // Stays first, because members are set up in this order and m_settingsFile asks the container
    // for its path.
    const TestContainer m_container;
    const QString m_folder = AppPaths::pluginsDirectory() + '/' + pluginId;
    const QString m_settingsFile = m_container.path("PluginData/" + pluginId + "/settings.json");
};

// Runs without a GUI application, so no display is needed. The moc file is included because the
// class with Q_OBJECT is declared in a .cpp file.
QTEST_GUILESS_MAIN(PluginDataTest)
#include "PluginDataTest.moc"
