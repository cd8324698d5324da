/*
 * Installs, updates and removes Lua plugins through one PluginManager and compares what is left
 * behind. A test builds a package with PluginSource, hands its folder or archive to install() or
 * update(), and reads the outcome from the returned Plugin, from the database, from files in the
 * container or from the message that failureOf() makes of a failure. The snapshot by everything()
 * is the usual yardstick: a refused or undone operation must leave it as it was. Database, host
 * and container are shared by all tests, so initTestCase() creates what outlives a plugin, and
 * cleanup() resets limits and removes the tool after each test or data row.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Sql.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginHostLimits.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginPackage.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/Clock.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/StoredRows.h"
#include "Tests/Support/TestContainer.h"

#include <QDirIterator>
#include <QTest>
#include <sys/stat.h>

using namespace std::chrono_literals;

namespace {

// The id that a PluginSource has unless it is given another. uninstall(), count() and cleanup()
// count on that.
const QString toolId = "com.example.tool";

using Preparation = std::function<QString(PluginSource&)>;

}

/// Plugins on their way in and out, with real folders, archives, rows and Lua.
class PluginInstallationTest : public QObject {
    Q_OBJECT

    TestContainer m_container;
    // Must stay above m_plugins, which is built with a reference to it: members are constructed
    // from top to bottom and destroyed in reverse.
    LuaPluginManager m_host;
    PluginManager m_plugins { AppDatabase::shared(), m_host, PluginSignatureVerifier::shared(),
        PluginStoreService::shared(), Clock::system() };

    // Waits for the background work and hands on its result. A failure in there reaches the caller
    // too, which is what lets tests wrap this in failureOf().
    Plugin install(const QString& path)
    {
        return inBackground([&] { return m_plugins.installPlugin(path); });
    }
    Plugin update(const QString& path)
    {
        return inBackground([&] { return m_plugins.updatePlugin(toolId, path); });
    }
    void uninstall(const QString& id = toolId)
    {
        inBackground([&] { m_plugins.uninstallPlugin(id); });
    }
    // Counts the rows of the tool. Table and column are pasted into the text because SQL
    // placeholders can stand for values only, so pass nothing but fixed names here.
    static int count(const char* table, const QString& column = "plugin_id")
    {
        const auto query = QString("SELECT count(*) FROM %1 WHERE %2 = ?").arg(table, column);
        return AppDatabase::shared().read([&](SQLite::Database& database) {
            auto row = Sql::statement(database, query.toUtf8().constData(), toolId);
            // A count without GROUP BY gives exactly one row, even for an empty table, so the
            // result of the step needs no check.
            row.executeStep();
            return Sql::value<int>(row, 0);
        });
    }

    /// Every row that an installation may touch, and every file.
    QStringList everything() const
    {
        // Each database line starts with its table's name, so equal rows of two tables stay
        // distinct and a mismatch shows where it comes from.
        QStringList lines;
        for (const QString table : { "plugins", "menu_templates", "menu_items" })
            lines += storedRows("SELECT '" + table + "', * FROM " + table);
        for (const QString folder : { "Plugins", "PluginData", "tmp" }) {
            // Hidden brings in dot files, System brings in broken links and pipes. Without them
            // such leftovers would go unnoticed.
            QDirIterator files(m_container.path(folder),
                QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                QDirIterator::Subdirectories);
            while (files.hasNext()) {
                const QFileInfo file(files.next());
                // Contents are part of the line, so a file that was overwritten in place counts as
                // a change. Folders and special files are listed by path alone; reading a pipe
                // could block.
                lines.append(file.isFile()
                        ? file.filePath() + ": " + Files::contents(file.filePath())
                        : file.filePath());
            }
        }
        // The order in which a folder is walked isn't defined, and two snapshots are compared line
        // by line.
        lines.sort();
        return lines;
    }

private Q_SLOTS:
    void initTestCase()
    {
        // The first plugin brings the submenu that stays.
        const PluginSource source;
        // Were the submenu first created inside a test, its snapshots before and after would
        // differ by that row.
        install(source.folder());
        uninstall();
        // Comes after the changes above, so that the first test doesn't meet late news of them in
        // the host.
        inBackground([&] { m_host.reloadAllPlugins(); });
    }

    // Also runs after a failed check, which leaves its test function at once. Whatever a test may
    // change for the whole process has to be reset here.
    void cleanup()
    {
        PluginPackage::limits = { .bytes = 1'000'000'000, .entries = 100'000 };
        PluginPackage::longestStandstill = 20s;
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(false);
        // Uninstalling what isn't installed is a failure, hence the question first.
        if (m_plugins.getPlugin(toolId))
            uninstall();
    }

    // Follows one plugin from an archive through an update from a folder to its removal. Its Lua
    // functions append a word each to the file "notes", so one comparison checks which were
    // called, how often and in what order.
    void aPluginComesAndGoes()
    {
        PluginSource source;
        source.write("main.lua", R"(
local function note(text)
    local notes = io.open(os.getenv("TEVOLTA_CONTAINER") .. "/notes", "a")
    notes:write(text, " ")
    notes:close()
end
local Tool = Plugin:extend()
function Tool:onInstall() note("install") end
function Tool:onUpdate(version) note("update:" .. version) end
function Tool:onUninstall() note("uninstall") end
function Tool:onUnload()
    -- As it does with a setting that it saves.
    os.execute("mkdir -p $TEVOLTA_CONTAINER/PluginData/com.example.tool")
    note("unload")
end
function Tool:init()
    self:registerHandler("go", function() return _PLUGIN_METADATA.version end)
end
return Tool
)");
        // write() leaves the signature as it was, and the one in the package doesn't fit the new
        // script.
        source.sign();
        // Empty while the file is missing, so that QTRY_COMPARE can ask before the first Lua
        // function has run.
        const auto notes = [&] {
            const auto file = m_container.path("notes");
            return Files::exists(file) ? Files::contents(file) : QByteArray();
        };
        // Gives the item's row id and its submenu's title, such as "7 插件". The inner join drops an
        // item without a parent, so a top-level item gives an empty text just like no item.
        const auto item = [] {
            return AppDatabase::shared().read([](SQLite::Database& database) {
                auto row = Sql::statement(database,
                    "SELECT item.id || ' ' || submenu.title FROM menu_items item JOIN menu_items "
                    "submenu ON submenu.id = item.parent_menu_id WHERE item.plugin_id = ?",
                    toolId);
                return row.executeStep() ? Sql::value<QString>(row, 0) : QString();
            });
        };
        // The handler returns the version from its own metadata, which shows which version the
        // host is really running.
        const auto chosen = [&] {
            return inBackground([&] { return m_host.executePlugin(toolId, "go", {}, {}, "user"); });
        };

        install(source.packed());
        // The Lua function may run after installPlugin() has returned, so this polls instead of
        // comparing once.
        QTRY_COMPARE(notes(), "install ");
        const auto installedItem = item();
        QVERIFY(installedItem.endsWith(" 插件"));
        QCOMPARE(chosen(), Value("1.0.0"));

        // "more" is put ahead of "go" on purpose. If an update matched items to templates by
        // position instead of by id, the existing item would turn into "More".
        source.set("menus",
            Value::list({ Value::dictionary({ { "id", "more" }, { "title", "More" } }),
                Value::dictionary({ { "id", "go" }, { "title", "Go to" } }) }));
        source.set("version", "1.1.0");
        const auto updated = update(source.folder());
        QCOMPARE(updated.version, "1.1.0");
        QCOMPARE(m_plugins.getPlugin(toolId), updated);
        // The old version is unloaded first; then the new one is told which version it replaces,
        // 1.0.0 and not its own 1.1.0.
        QTRY_COMPARE(notes(), "install unload update:1.0.0 ");
        // Same row id and same submenu: the update has to keep the existing item, as deleting and
        // inserting it anew would lose what the user did with it.
        QCOMPARE(item(), installedItem);
        // The part before the first space is the row id: "7 插件" gives 7.
        const auto itemId = installedItem.section(' ', 0, 0).toLongLong();
        QCOMPARE(MenuManager::shared().resetToTemplate(itemId).title, "Go to");
        QCOMPARE(chosen(), Value("1.1.0"));

        // Secrets and consent are created by hand here, as this plugin makes neither, so that the
        // checks after the removal have something to find missing.
        const auto passwords = AppPaths::pluginSecretsFile(toolId);
        Files::createFile(passwords, "{}");
        PluginConsentManager::shared().setConsent(toolId, "shell", true);
        uninstall();
        // A full reload follows the changes before it: by then the host has heard of all of them.
        QCoreApplication::processEvents();
        inBackground([&] { m_host.reloadAllPlugins(); });
        // No polling is needed after the reload. The final "unload" comes behind "uninstall", and
        // it creates the data folder once more, so the check for that folder below covers a late
        // write as well.
        QCOMPARE(notes(), "install unload update:1.0.0 uninstall unload ");
        QVERIFY(!m_plugins.getPlugin(toolId));
        QCOMPARE(count("menu_templates"), 0);
        QCOMPARE(count("menu_items"), 0);
        QVERIFY(!Files::isTaken(m_container.path("Plugins/" + toolId)));
        QVERIFY(!Files::isTaken(m_container.path("PluginData/" + toolId)));
        QVERIFY(!Files::isTaken(passwords));
        // Neither granted nor withdrawn: the removal must forget the answer, not record a refusal
        // that would greet a later installation.
        QVERIFY(!PluginConsentManager::shared().consent(toolId, "shell"));
        QVERIFY(!PluginConsentManager::shared().isWithdrawn(toolId, "shell"));
    }

    // Removes a plugin while its handler is still running. Files in the container keep both sides
    // in step: "installed" lets the click start, the data folder shows that the handler has begun,
    // "removed" lets it go on, and "saved" tells of the unloading. Settings written in that time
    // must not leave a data folder behind.
    void whatItSavesAfterItsRemovalGoesToo()
    {
        PluginSource source;
        source.write("main.lua", R"(
local Tool = Plugin:extend()
function Tool:init()
    self:registerHandler("go", function()
        app.settings.set("begun", true)
        while not io.open(os.getenv("TEVOLTA_CONTAINER") .. "/removed") do os.execute("sleep 0.1") end
        app.settings.set("ended", true)
    end)
end
function Tool:onInstall()
    io.open(os.getenv("TEVOLTA_CONTAINER") .. "/installed", "w"):close()
end
function Tool:onUninstall()
    app.settings.set("told", true)
    io.open(os.getenv("TEVOLTA_CONTAINER") .. "/told", "w"):close()
end
function Tool:onUnload()
    io.open(os.getenv("TEVOLTA_CONTAINER") .. "/saved", "w"):close()
end
return Tool
)");
        source.sign();
        install(source.folder());
        // A quicker click would run in an environment that the news of the installation replaces.
        QTRY_VERIFY(Files::exists(m_container.path("installed")));
        // Posted without waiting, since the handler doesn't return before "removed" exists and
        // that file is created further down.
        GlobalQueue::post([&] { m_host.executePlugin(toolId, "go", {}, {}, "user"); });
        const auto data = m_container.path("PluginData/" + toolId);
        // Nothing before the handler's first setting creates this folder, so its appearance proves
        // that the handler is in its loop.
        QTRY_VERIFY(Files::exists(data));

        // The handler can't finish during uninstall(), because "removed" comes only afterwards.
        // The short limit keeps the removal from waiting long for it, and the former value returns
        // right after the call.
        const auto limit = std::exchange(PluginHostLimits::lifecycle, 100ms);
        uninstall();
        PluginHostLimits::lifecycle = limit;
        QVERIFY(!Files::exists(data));
        Files::createFile(m_container.path("removed"), "");
        QTRY_VERIFY(Files::exists(m_container.path("saved")));
        // Only the busy function was ended.
        QVERIFY(Files::exists(m_container.path("told")));
        // The folder may come back for a moment through a late setting, so this waits until it is
        // gone rather than looking once.
        QTRY_VERIFY(!Files::exists(data));
    }

    // Each row has a function that prepares the package and returns the path to install, and the
    // start of the expected message. An empty message means that the installation must succeed.
    void checksThePackage_data()
    {
        QTest::addColumn<Preparation>("prepare");
        QTest::addColumn<QString>("message");
        const auto row = [](const char* name, const QString& message, Preparation prepare) {
            QTest::newRow(name) << prepare << message;
        };
        // Captures copies, because the returned function runs later in checksThePackage(), when
        // the arguments of this call no longer exist.
        const auto withManifest = [](const QString& key, const Value& value) {
            return [=](PluginSource& source) {
                source.set(key, value);
                return source.folder();
            };
        };
        // The link lies at the top of the package, so a target is resolved from the package's
        // root.
        const auto archiveWithLink = [](const QString& target) {
            return [=](PluginSource& source) {
                Files::makeLink(source.folder() + "/link", target);
                return source.packed();
            };
        };

        row("nothing there", "「/nowhere」不存在。", [](PluginSource&) { return "/nowhere"; });
        // The contents are still those of a good archive; the name alone makes the difference.
        row("another kind of file", "这不是插件。", [](PluginSource& source) {
            Files::move(source.packed(), source.path("a.tar"));
            return source.path("a.tar");
        });
        row("archive in capital letters", "", [](PluginSource& source) {
            Files::move(source.packed(), source.path("A.ZIP"));
            return source.path("A.ZIP");
        });
        // Whether something is a folder has to be decided by looking at it, not by its ending.
        row("folder named like an archive", "", [](PluginSource& source) {
            Files::move(source.folder(), source.path("a.zip"));
            return source.path("a.zip");
        });
        // The byte FC is "ü" in Latin-1 but never occurs in UTF-8. The path must survive the way
        // through QString and back to bytes.
        row("folder whose name isn't UTF-8", "", [](PluginSource& source) {
            const auto folder = source.path(pathText("M\xfcller"));
            Files::move(source.folder(), folder);
            return folder;
        });
        // In a wildcard pattern "a[1].vkx" stands for "a1.vkx", so a tool that expands patterns
        // would miss this archive.
        row("archive with brackets in its name", "", [](PluginSource& source) {
            Files::move(source.packed(), source.path("a[1].vkx"));
            return source.path("a[1].vkx");
        });
        row("in a folder of its own", "插件在压缩包里的文件夹「plugin」中。",
            [](PluginSource& source) {
                const auto parent = source.path("parent");
                Files::makeFolder(parent);
                Files::move(source.folder(), parent + "/plugin");
                Archive::create(source.path("a.zip"), parent);
                return source.path("a.zip");
            });
        // The link works where it lies, but its target is beside the folder and wouldn't come
        // along with a copy.
        row("link that a copy would lose", "安装包中的「link」指向安装包之外",
            [](PluginSource& source) {
                Files::createFile(source.path("shared.lua"), "return {}");
                Files::makeLink(source.folder() + "/link", "../shared.lua");
                return source.folder();
            });
        row("name that leads out", "安装包中的「../x」指向安装包之外", [](PluginSource& source) {
            // "--/x" and "../x" have the same length, so swapping the bytes afterwards leaves
            // every offset and size in the archive valid.
            Files::makeFolder(source.folder() + "/--");
            source.write("--/x", "");
            const auto archive = source.packed();
            // Nothing writes such an archive by itself.
            Files::replaceContents(archive, Files::contents(archive).replace("--/x", "../x"));
            return archive;
        });
        // "lib/.." is back at the root and the second ".." is above it. A check of the first part
        // alone would let this pass.
        row("link that leads out", "安装包中的「link」指向安装包之外",
            archiveWithLink("lib/../../x"));
        row("link to nothing outside", "安装包中的「link」指向安装包之外",
            archiveWithLink("/nowhere/at/all"));
        // Has ".." in it too, but ends at main.lua within the package, so ".." by itself is no
        // reason to refuse.
        row("link that stays inside", "", archiveWithLink("locales/../main.lua"));
        // A zip archive keeps its table of contents at the end, which the first half lacks.
        row("cut-off archive", "无法解压插件包。", [](PluginSource& source) {
            const auto archive = source.packed();
            const auto contents = Files::contents(archive);
            Files::replaceContents(archive, contents.left(contents.size() / 2));
            return archive;
        });
        // Two million zeros compress to very little, so the limit of one million has to be applied
        // to what comes out, not to the archive's size.
        row("unpacks to too much", "无法解压插件包。", [](PluginSource& source) {
            PluginPackage::limits.bytes = 1'000'000;
            source.write("data", QByteArray(2'000'000, '\0'));
            return source.packed();
        });
        // The manifest, the script and the signature already make three entries, one more than
        // allowed.
        row("unpacks to too many files", "无法解压插件包。", [](PluginSource& source) {
            PluginPackage::limits.entries = 2;
            return source.packed();
        });
        // Two hundred nested folders stay far below the usual 100,000 entries and hold no data, so
        // it is their depth that has to be refused.
        row("unpacks to folders without end", "无法解压插件包。", [](PluginSource& source) {
            Files::makeFolder(source.folder() + QString("/a").repeated(200));
            return source.packed();
        });
        row("manifest with a comma too many",
            "plugin.json: Invalid JSON in line 3: the last entry has a comma behind it",
            [](PluginSource& source) {
                source.write("plugin.json", "{\n  \"id\": \"com.tool\",\n}");
                return source.folder();
            });
        row("no main script", "插件的脚本「src/a.lua」不存在。", withManifest("main", "src/a.lua"));
        // This file does exist, yet the answer is the same as for a missing one, because it lies
        // outside the plugin's folder.
        row("main script outside", "插件的脚本「../b.lua」不存在。", [](PluginSource& source) {
            source.write("../b.lua", "return {}");
            source.set("main", "../b.lua");
            return source.folder();
        });
        // Signed after the change, so that the signature can't be the reason for the refusal.
        row("main script with a mistake",
            "插件的脚本有错误：main.lua:2: 'end' expected near '<eof>'", [](PluginSource& source) {
                source.write("main.lua", "local x\nif x then");
                source.sign();
                return source.folder();
            });
        // Twenty of these characters take 60 bytes in UTF-8. Lua by default shortens chunk names
        // to about that length in its messages, so a message made with the full path could lose
        // the file's name or break a character.
        row("main script with a mistake, in a folder with a long Chinese name",
            "插件的脚本有错误：main.lua:2: 'end' expected near '<eof>'", [](PluginSource& source) {
                source.write("main.lua", "local x\nif x then");
                source.sign();
                const auto folder = source.path(QString("件").repeated(20));
                Files::move(source.folder(), folder);
                return folder;
            });
        // One part only, an empty part, an empty last part, a slash, and a line break at the end.
        // The last would slip through a regular expression closed by "$", which also matches
        // before a final line break.
        for (const QString id : { "tool", "com..tool", "com.tool.", "com/tool.a", "com.tool.a\n" })
            QTest::addRow("id %s", qPrintable(id))
                << Preparation(withManifest("id", id)) << "插件的标识「" + id + "」无效。";
        // Two parts are enough: "1.3" has to be accepted just as "1.3.0" is, while "1.3.1" further
        // down is already too new.
        row("older engine", "", withManifest("minEngineVersion", "1.3"));
        row("this engine", "", withManifest("minEngineVersion", "1.3.0"));
        row("blank name", "plugin.json 中的「name」缺失或类型不正确。", withManifest("name", " "));
        row("newer engine", "此插件需要更新版本的 Tevolta Pro，请先更新应用再安装。",
            withManifest("minEngineVersion", "1.3.1"));
        // The message must show the translated name from the locale file, not the placeholder in
        // the manifest.
        row("unsigned", "「Werkzeug」未能安装。它没有签名。", [](PluginSource& source) {
            source.set("name", "{{name}}");
            Files::makeFolder(source.folder() + "/locales");
            source.write("locales/de.json", R"({"name": "Werkzeug"})");
            Files::remove(source.folder() + "/plugin.sig");
            return source.folder();
        });
        row("unsigned, allowed", "", [](PluginSource& source) {
            Files::remove(source.folder() + "/plugin.sig");
            PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
            return source.folder();
        });
        // Opening a pipe for reading blocks until somebody opens it for writing, which nobody does
        // here. It acts as a disk that hangs, and 300 ms replace the usual 20 seconds of patience.
        row("unsigned, on a disk that stops answering", "磁盘没有响应", [](PluginSource& source) {
            PluginPackage::longestStandstill = 300ms;
            Files::remove(source.folder() + "/main.lua");
            mkfifo(qPrintable(source.folder() + "/main.lua"), 0600);
            PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
            return source.folder();
        });
        // The file is added after signing. An empty script is enough, as the signature has to
        // cover the set of files too.
        row("unsigned code", "「Tool」未能安装。它的签名不属于此应用", [](PluginSource& source) {
            source.write("more.lua", "");
            return source.folder();
        });
        // The id is a number where text is required. Menu items are counted from 1 in the message.
        row("faulty menu", "plugin.json 中第 1 个菜单项有错误：「id」缺失或类型不正确。",
            withManifest("menus", Value::list({ Value::dictionary({ { "id", 5 } }) })));
        // The first installation belongs to the preparation and is thus in the snapshot, so the
        // refused second one must leave the installed plugin untouched.
        row("installed already", "「Tool」已经安装。", [this](PluginSource& source) {
            install(source.folder());
            return source.packed();
        });
    }

    void checksThePackage()
    {
        QFETCH(Preparation, prepare);
        QFETCH(QString, message);
        PluginSource source;
        // Has to come before the snapshot, because a preparation may itself install something.
        const auto path = prepare(source);
        const auto before = everything();
        const auto answer = failureOf([&] { install(path); });
        if (message.isEmpty()) {
            QCOMPARE(answer, "");
            // A success is undone again, so that the comparison below holds for both outcomes.
            uninstall();
        } else {
            // Only the beginning is compared, since a message may go on with details.
            QVERIFY2(answer.startsWith(message), qPrintable(answer));
        }
        QCOMPARE(everything(), before);
    }

    // The statement is the middle of a trigger: "INSERT ON plugins" becomes "BEFORE INSERT ON
    // plugins". Each row thereby stops the work at a different point.
    void aFailureLeavesNothing_data()
    {
        QTest::addColumn<bool>("isUpdate");
        QTest::addColumn<QString>("statement");
        QTest::newRow("install: record") << false << "INSERT ON plugins";
        QTest::newRow("install: templates") << false << "INSERT ON menu_templates";
        QTest::newRow("install: items") << false << "INSERT ON menu_items";
        QTest::newRow("update: record") << true << "UPDATE ON plugins";
        QTest::newRow("update: old templates") << true << "DELETE ON menu_templates";
        QTest::newRow("update: new templates") << true << "INSERT ON menu_templates";
    }

    // A trigger refuses one statement midway through an installation or update. RAISE(ABORT) takes
    // back just that statement, so undoing the earlier rows and the files is left to the code
    // under test.
    void aFailureLeavesNothing()
    {
        QFETCH(bool, isUpdate);
        QFETCH(QString, statement);
        PluginSource source;
        // For an installation the target folder is already taken by something unrelated, which has
        // to survive the failure as well.
        const auto place = m_container.path("Plugins/" + toolId);
        if (isUpdate)
            install(source.folder());
        else
            Files::makeFolder(place + "/of somebody else");
        source.set("version", "2.0.0");

        const auto execute = [](const QString& sql) {
            AppDatabase::shared().write(
                [&](SQLite::Database& database) { database.exec(sql.toStdString()); });
        };
        execute(
            "CREATE TRIGGER refusal BEFORE " + statement + " BEGIN SELECT RAISE(ABORT, 'no'); END");
        const auto before = everything();
        const auto answer = failureOf([&] {
            if (isUpdate)
                update(source.packed());
            else
                install(source.packed());
        });
        const auto after = everything();
        // Dropped before the checks: a failed check returns immediately, and the trigger would
        // then break the tests that follow.
        execute("DROP TRIGGER refusal");
        QCOMPARE(answer, "no");
        QCOMPARE(after, before);
        if (!isUpdate)
            Files::remove(place);
    }

    // The expected name is one the user can recognise: the container when the temporary folder is
    // full, the plugin's id when it is the place of installation.
    void fullDisksAreToldByKnownNames_data()
    {
        QTest::addColumn<QString>("folder");
        QTest::addColumn<bool>("isArchive");
        QTest::addColumn<QString>("name");
        const auto container = QFileInfo(m_container.path()).fileName();
        QTest::newRow("copied") << "tmp" << false << container;
        QTest::newRow("unpacked") << "tmp" << true << container;
        QTest::newRow("in place") << "Plugins" << true << toolId;
    }

    void fullDisksAreToldByKnownNames()
    {
        QFETCH(QString, folder);
        QFETCH(bool, isArchive);
        QFETCH(QString, name);
        // The disk's root folder uses up the single inode, so creating anything on it fails as on
        // a full disk.
        const MemoryDisk disk("nr_inodes=1");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        const PluginSource source;
        const auto package = isArchive ? source.packed() : source.folder();
        const auto place = m_container.path(folder);
        // The folder makes way for a link to the full disk and is put back before the check, which
        // would otherwise leave the container broken when it fails.
        Files::move(place, place + " before");
        Files::makeLink(place, disk.path());
        const auto answer = failureOf([&] { install(package); });
        Files::remove(place);
        Files::move(place + " before", place);
        QVERIFY2(answer.endsWith("磁盘空间不足，无法写入「" + name + "」。"), qPrintable(answer));
    }

    void foldersWithoutWritePermissionCanBeRemoved()
    {
        PluginSource source;
        Files::makeFolder(source.folder() + "/closed/inner");
        source.write("closed/program", "#!/bin/sh");
        Files::setPermissions(source.folder() + "/closed/program", 0555);
        // Closed last, because nothing can be created in a folder with mode 0555 unless by root.
        Files::setPermissions(source.folder() + "/closed", 0555);
        const auto installed = install(source.folder()).installPath;
        // Opens the source again so that it can be deleted; the installed copy is separate and is
        // examined below.
        Files::setPermissions(source.folder() + "/closed", 0755);
        // Only the owner's bits matter: entries of a folder can't be removed without write
        // permission on it. The program keeps its exact mode. The removal itself is left to
        // cleanup().
        QCOMPARE(Files::attributes(installed + "/closed")->permissions & 0700, 0700);
        QCOMPARE(Files::attributes(installed + "/closed/program")->permissions, 0555);
    }

    // Source and target are the same folder here, so clearing the target before copying would
    // destroy the package.
    void theInstalledFolderItselfCanBeChosen()
    {
        PluginSource source;
        const auto place = m_container.path("Plugins/" + toolId);
        Files::copy(source.folder(), place);
        const auto before = everything().filter(place);
        install(place);
        update(place);
        // The slash limits the comparison to what lies inside the folder, as a new record with the
        // folder's path is no change to its files.
        QCOMPARE(everything().filter(place + '/'), before.filter(place + '/'));
    }

    // A signed update keeps the privilege "root", whereas an unsigned one lowers it to "ask", so
    // new code without a signature doesn't inherit what was granted to the signed version.
    void anUnsignedSuccessorAsksBeforeItWorksAsRoot()
    {
        PluginSource source;
        install(source.folder());
        AppDatabase::shared().write([](SQLite::Database& database) {
            database.exec("UPDATE menu_items SET exec_privilege = 'root' WHERE plugin_id NOT NULL");
        });
        const auto privileges = [] {
            return storedRows("SELECT exec_privilege FROM menu_items WHERE plugin_id NOT NULL");
        };
        const auto asSet = privileges();
        // Without this, two empty lists would compare as equal and prove nothing.
        QVERIFY(!asSet.isEmpty());
        source.set("version", "1.1.0");
        update(source.folder());
        QCOMPARE(privileges(), asSet);
        Files::remove(source.folder() + "/plugin.sig");
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
        update(source.folder());
        // replaceInStrings() changes the list it is called on, hence the copy.
        QCOMPARE(privileges(), QStringList(asSet).replaceInStrings("root", "ask"));
    }

    void anUpdateKeepsToItsPlugin()
    {
        PluginSource source;
        install(source.folder());
        // Disabled so that the update below can show that it doesn't switch the plugin on again.
        m_plugins.disablePlugin(toolId);
        const auto before = everything();
        const PluginSource other("com.example.other");
        QCOMPARE(failureOf([&] { update(other.packed()); }),
            "这是另一个插件：「com.example.other」，而不是「com.example.tool」。");
        // An existing path that is neither folder nor archive.
        QVERIFY(
            failureOf([&] { update(source.path("plugin/main.lua")); }).startsWith("这不是插件。"));
        QCOMPARE(everything(), before);
        QVERIFY(!update(source.folder()).enabled);
        // Whoever has deleted its folder installs it again.
        Files::remove(m_container.path("Plugins/" + toolId));
        update(source.folder());
        // Only the number of lines is compared: as many rows and files must be back, though their
        // values may differ.
        QCOMPARE(everything().size(), before.size());
        uninstall();
        QCOMPARE(failureOf([&] { update(source.folder()); }), "插件「com.example.tool」没有安装。");
        QCOMPARE(failureOf([&] { uninstall(); }), "插件「com.example.tool」没有安装。");
    }

    // Updates, an installation with removal, and two synchronisations run side by side for ten
    // rounds. None may fail, and none may take another's half-finished work for a plugin to add or
    // to drop.
    void everythingAtOnce()
    {
        constexpr int rounds = 10;
        const QStringList ids { "com.example.a", "com.example.b", "com.example.c" };
        // The map builds each source in place and never moves it, so the works can refer to them
        // from other threads.
        std::map<QString, PluginSource> sources;
        for (const auto& id : ids) {
            install(sources.try_emplace(id, id).first->second.folder());
            Files::makeFolder(m_container.path("PluginData/" + id));
            Files::createFile(m_container.path("PluginData/" + id + "/data"), "kept");
        }
        const PluginSource passing;
        const std::array<std::function<void()>, 4> works {
            [&] {
                for (const auto& id : ids)
                    m_plugins.updatePlugin(id, sources.at(id).folder());
            },
            [&] {
                // Only this work touches the tool, and it removes it in the same round, so the
                // next round never finds it installed already.
                m_plugins.installPlugin(passing.folder());
                m_plugins.uninstallPlugin(toolId);
            },
            [&] { m_plugins.syncWithFilesystem(); },
            [&] { m_plugins.syncWithFilesystem(); },
        };
        std::array<Answer<QString>, works.size()> answers;
        for (size_t index = 0; index < works.size(); ++index) {
            // The index is copied because the loop has moved on by the time the work runs.
            // Everything else is captured by reference and has to outlive the waiting below.
            GlobalQueue::post([&, index] {
                answers[index].give(failureOf([&] {
                    for (int round = 0; round < rounds; ++round)
                        works[index]();
                }));
            });
        }
        for (const auto& answer : answers)
            QCOMPARE(inBackground([&] { return answer.wait(); }), "");

        QStringList installed;
        for (const auto& plugin : m_plugins.getInstalledPlugins())
            installed.append(plugin.id);
        // The ids above are written in alphabetical order, so a sorted list can be compared with
        // them directly.
        installed.sort();
        QCOMPARE(installed, ids);
        QCOMPARE(Files::list(m_container.path("Plugins")), ids);
        // Each operation has to clear its temporary folder, even when others are at work there.
        QCOMPARE(Files::list(m_container.path("tmp")), QStringList());
        for (const auto& id : ids) {
            QCOMPARE(Files::contents(m_container.path("PluginData/" + id + "/data")), "kept");
            // cleanup() looks after the tool alone, so these three have to be removed here.
            uninstall(id);
        }
    }
};

// The class with Q_OBJECT is defined in a source file, so the generated moc code has to be
// included at the end, where the class is known.
QTEST_MAIN(PluginInstallationTest)
#include "PluginInstallationTest.moc"
