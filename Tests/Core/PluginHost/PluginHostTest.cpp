/*
 * Drives the real plugin host with small Lua plugins written to disk, and judges it by the notes
 * their scripts leave, the questions asked, the notifications and the logs. Calls that load or run
 * a plugin go to the background, while the test waits with the QTRY macros for what follows later,
 * such as lifecycle calls, windows and restarts. Consent, the signature setting, the time limits
 * and the hotkeys belong to the process, so a value that one test sets can reach the next unless
 * it is put back. Scripts are often held at a known point by a file or setting that the test
 * creates when it wants them to go on.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/PreferencesManager.h"
#include "Core/Logging/PluginLogger.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginBootstrap.h"
#include "Core/PluginHost/PluginFailures.h"
#include "Core/PluginHost/PluginHostLimits.h"
#include "Core/PluginHost/PluginLoadError.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/UI/GlobalHotkeys.h"
#include "Core/UI/WebPages.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Session/DistributedNotificationCenter.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/GnomeSession.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedHelper.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <QApplication>
#include <QComboBox>
#include <QElapsedTimer>
#include <QFile>
#include <QLineEdit>
#include <QTest>

using namespace std::chrono_literals;

/// Plugins from their folder to their end, in the real host.
class PluginHostTest : public QObject {
    Q_OBJECT

    TestContainer m_container;
    // Shared by the tests, so its list of questions grows from one to the next. A test that counts
    // questions takes the size first and compares with that.
    ScriptedAlerts m_alerts;
    using Change = std::function<void(LuaPluginManager& host, InstalledPlugin& plugin)>;

    // Runs the entry "go" in /tmp and waits for its value. A failure comes out as an exception,
    // which failure() and explanation() below turn into text. Tests rely on windows staying usable
    // during the wait: a panel's button can be pressed while its handler still loops.
    static Value run(LuaPluginManager& host, const QString& id, const QStringList& files = {},
        const QString& privilege = "user")
    {
        return inBackground([&] { return host.executePlugin(id, "go", "/tmp", files, privilege); });
    }

    /// Runs the entry in the background, as a click does. Answers its failure once it has ended.
    static Answer<QString> choose(LuaPluginManager& host, const QString& id,
        const QString& entry = "go", const QStringList& files = {}, const QString& folder = {})
    {
        const Answer<QString> end;
        // The lambda holds a copy of the answer, and both copies stand for the same one, so the
        // caller may wait on what is given here. The host is held by reference and has to outlive
        // the work.
        GlobalQueue::post([&host, id, entry, files, folder, end] {
            // An exception must not leave the queue's task. The outcome catches it and gives its
            // text, which is empty when the entry ended well, so tests compare with "" for
            // success.
            end.give(Outcome<Value>::of([&] {
                return host.executePlugin(id, entry, folder, files, "user");
            }).errorText());
        });
        return end;
    }

    // An empty text means that the run succeeded. Other kinds of exceptions than LuaError are not
    // caught and end the test.
    static QString failure(
        LuaPluginManager& host, const QString& id, const QString& privilege = "user")
    {
        try {
            run(host, id, {}, privilege);
            return {};
        } catch (const LuaError& error) {
            return error.text();
        }
    }

    /// Why it isn't loaded, as its user reads it.
    static QString explanation(LuaPluginManager& host, const QString& id)
    {
        // Empty also when the plugin was loaded but the run failed for another reason. A plugin
        // without the entry "go" therefore gives "" here, which refusedCodeNeverRuns() uses for
        // the case that is allowed.
        const auto outcome = Outcome<Value>::of([&] { return run(host, id); });
        const auto error = errorAs<PluginLoadError>(outcome.error());
        return error ? error->explanation() : QString();
    }

private Q_SLOTS:
    // The plugins of these tests carry no signature and would be refused otherwise. Tests that
    // forbid unsigned plugins have to allow them again.
    void initTestCase() { PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true); }

    // Qt calls this after each test function and each data row, also when a check has failed and
    // returned early. Limits shortened by one test so don't reach the next.
    // OperationTimeout::pluginExecution isn't among them, and tests that change it put it back
    // themselves.
    void cleanup()
    {
        PluginHostLimits::load = 30s;
        PluginHostLimits::lifecycle = 5s;
        OperationTimeout::dynamicTitle = 500ms;
    }

    void aHandlerGetsTheSelection()
    {
        // The second argument is Lua that runs inside the plugin's main script with self as the
        // plugin. An optional third one continues the JSON of the manifest and so begins with a
        // comma. Without more, a plugin notes "run" when its script runs and "load", "unload" and
        // the like in its lifecycle functions. A script that defines such a function itself
        // replaces that note.
        const InstalledPlugin plugin("test.handler", R"(
            self:registerHandler("go", function(self, context)
                return { context.selectedFiles, context.currentDirectory, _PLUGIN_METADATA.name }
            end))");
        LuaPluginManager host;
        const auto result = run(host, "test.handler", { "/a", "/b" });
        QCOMPARE(result, Value::list({ QStringList { "/a", "/b" }, "/tmp", "Test" }));
        QCOMPARE(plugin.notes(), QStringList({ "run", "load" }));
        // A plugin that isn't installed fails like any other run, with a text that names its id.
        QCOMPARE(failure(host, "test.missing"),
            LuaError::executionFailed("Plugin environment not found: test.missing").text());
    }

    // Each row names one fault and the explanation that people read. An empty reason stands for a
    // plugin that has to run.
    void refusedCodeNeverRuns_data()
    {
        QTest::addColumn<QString>("fault");
        QTest::addColumn<bool>("allowsUnsigned");
        QTest::addColumn<QString>("reason");
        QTest::newRow("unsigned") << "" << false
                                  << "它的签名无效。\n\n" + PluginSignatureResult::wayOut();
        QTest::newRow("unsigned, allowed") << "" << true << "";
        QTest::newRow("no main script") << "missing" << true << "它的脚本「main.lua」不存在。";
        // A script beside the plugin's folder is reported as missing, whether or not there is such
        // a file.
        QTest::newRow("main script outside")
            << "outside" << true << "它的脚本「../outside.lua」不存在。";
        QTest::newRow("engine too old") << "engine" << true << "它需要更新版本的 Tevolta Pro。";
        QTest::newRow("disabled") << "disabled" << true
                                  << "它已被禁用。您可以在插件管理器中启用它。";
    }

    void refusedCodeNeverRuns()
    {
        QFETCH(QString, fault);
        QFETCH(bool, allowsUnsigned);
        QFETCH(QString, reason);
        const bool runs = reason.isEmpty();
        // Two faults are written into the manifest. The others need the installed plugin first:
        // one removes its script and one switches it off.
        InstalledPlugin plugin("test.refused", {},
            fault == "outside"      ? R"(, "main": "../outside.lua")"
                : fault == "engine" ? R"(, "minEngineVersion": "1.3.1")"
                                    : "");
        if (fault == "missing")
            Files::remove(plugin.path("main.lua"));
        plugin.setEnabled(fault != "disabled");
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(allowsUnsigned);
        // Each road by which code could come to run gets a host of its own, so nothing that an
        // earlier road loaded can answer for it.
        for (const auto& road : { "start", "click", "enable", "update", "install" }) {
            LuaPluginManager host;
            inBackground([&] {
                // The roads are C strings, and comparing two of them with == would compare
                // addresses. With a QByteArray on one side the characters are compared.
                if (road == QByteArray("start"))
                    host.reloadAllPlugins();
                else if (road == QByteArray("click"))
                    host.ensurePluginLoaded(plugin.plugin.id);
                else
                    host.handlePluginChanged(road, plugin.plugin.id);
                // Changes to all wait for the earlier ones.
                host.reloadAllPlugins();
            });
            // Asked before explanation(), which itself tries to run the plugin and would load an
            // allowed one. The notes are kept over the five roads, so a refused plugin must not
            // have run on an earlier one either.
            QCOMPARE(host.hasEnvironment(plugin.plugin.id), runs);
            QCOMPARE(plugin.notes().contains("run"), runs);
            QCOMPARE(explanation(host, plugin.plugin.id), reason);
        }
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
    }

    // The notes are the words that the plugin writes after the change, in their order. "event"
    // marks where the waiting onUpdate call is expected. Rows without it expect no such call:
    // enabling and disabling don't deliver it, and uninstalling doesn't either.
    void changesReachThePlugin_data()
    {
        QTest::addColumn<QString>("action");
        QTest::addColumn<QString>("notes");
        QTest::addColumn<bool>("isLoaded");
        QTest::newRow("install") << "install"
                                 << "run load event" << true;
        QTest::newRow("update") << "update"
                                << "unload run load event" << true;
        QTest::newRow("enable") << "enable"
                                << "run load" << true;
        QTest::newRow("disable") << "disable"
                                 << "unload" << false;
        QTest::newRow("uninstall") << "uninstall"
                                   << "uninstall unload" << false;
        QTest::newRow("all others") << "sync"
                                    << "event" << true;
    }

    void changesReachThePlugin()
    {
        QFETCH(QString, action);
        QFETCH(QString, notes);
        QFETCH(bool, isLoaded);
        InstalledPlugin plugin("test.changes");
        LuaPluginManager host;
        inBackground([&] { host.reloadAllPlugins(); });
        // The lifecycle calls may still be on their way when the reload returns, so "load" is
        // waited for.
        QTRY_COMPARE(plugin.notes(), QStringList({ "run", "load" }));
        // The notes begin anew here, so that what follows holds just the effect of the change.
        Files::remove(plugin.path("log"));

        // Queued before the news of the change, which is what delivers it. The argument is the
        // version from before.
        host.enqueuePendingLifecycle(plugin.plugin.id, "onUpdate", { "0.9" });
        // The record is already gone when the host hears of the removal. It still has to call
        // onUninstall and onUnload in the environment that it holds.
        if (action == PluginNotification::uninstall)
            plugin.removeRow();
        host.handlePluginChanged(action, plugin.plugin.id);
        // For "update" the expected text "unload run load event" becomes "unload run load
        // update:0.9": the old version ends, the new one is loaded, and then it hears where it
        // comes from.
        notes.replace("event", "update:0.9");
        QTRY_COMPARE(plugin.notes().join(' '), notes);
        QTRY_COMPARE(host.hasEnvironment(plugin.plugin.id), isLoaded);
        // News that name no plugin.
        host.handlePluginChanged(action, std::nullopt);
    }

    // Each row changes one thing about a loaded plugin and lists what a second reload of all
    // plugins does to it. No notes mean that it was left alone.
    void onlyWhatChangedIsLoadedAgain_data()
    {
        QTest::addColumn<std::function<void(InstalledPlugin&)>>("change");
        QTest::addColumn<QString>("notes");
        // The lambda gives each change the type of its column. A bare lambda would be stored with
        // its own type, and QFETCH wouldn't find the std::function that it asks for.
        const auto row = [](const char* name, const char* notes,
                             const std::function<void(InstalledPlugin&)>& change) {
            QTest::newRow(name) << change << QString(notes);
        };
        // Files that a plugin keeps for itself must not restart it, or each note it stores would
        // cost it its state at the next reload. A Lua file counts as code, even one that the main
        // script doesn't load.
        row("its own notes", "", [](InstalledPlugin& plugin) { plugin.write("state.json", "{}"); });
        row("a script", "unload run load",
            [](InstalledPlugin& plugin) { plugin.write("more.lua", ""); });
        row("disabled", "unload", [](InstalledPlugin& plugin) { plugin.setEnabled(false); });
        row("no longer allowed", "unload", [](InstalledPlugin&) {
            PluginSignatureVerifier::shared().setAllowUnsignedPlugins(false);
        });
    }

    void onlyWhatChangedIsLoadedAgain()
    {
        QFETCH(std::function<void(InstalledPlugin&)>, change);
        InstalledPlugin plugin("test.changed");
        LuaPluginManager host;
        inBackground([&] { host.reloadAllPlugins(); });
        QTRY_COMPARE(plugin.notes(), QStringList({ "run", "load" }));
        Files::remove(plugin.path("log"));
        change(plugin);
        inBackground([&] { host.reloadAllPlugins(); });
        // Read while the changed setting still holds. The setting is put back before the checks,
        // since a failed check returns at once and would leave unsigned plugins forbidden for the
        // tests after it.
        const auto isLoaded = host.hasEnvironment("test.changed");
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
        QFETCH(QString, notes);
        QTRY_COMPARE(plugin.notes().join(' '), notes);
        // Two cases leave the plugin loaded: no notes, when nothing was touched, and notes with
        // "run", when it was loaded again. "unload" alone means that it is gone.
        QCOMPARE(isLoaded, plugin.notes().isEmpty() || plugin.notes().contains("run"));
    }

    void newsReachTheRightInstallation()
    {
        const InstalledPlugin plugin("test.again");
        const InstalledPlugin other("test.other");
        // Nothing is loaded yet. The events wait in the host until news about their own plugin
        // arrive.
        LuaPluginManager host;
        // Installed, removed and installed again before the host heard of any of it.
        host.enqueuePendingLifecycle("test.again", "onInstall");
        host.enqueuePendingLifecycle("test.other", "onInstall");
        host.enqueuePendingLifecycle("test.again", "onInstall");
        // Three pieces of news come faster than the plugin loads. The script runs twice, but
        // "install" is noted once, so the two waiting events don't both reach the installation
        // that is left.
        host.handlePluginChanged(PluginNotification::install, "test.again");
        host.handlePluginChanged(PluginNotification::uninstall, "test.again");
        host.handlePluginChanged(PluginNotification::install, "test.again");
        QTRY_COMPARE(plugin.notes().join(' '), "run load install run load");
        // The event of the other plugin has waited through all of that, and its own news still
        // find it.
        host.handlePluginChanged(PluginNotification::install, "test.other");
        QTRY_COMPARE(other.notes().join(' '), "run load install");
    }

    // Nothing is queued in this host with enqueuePendingLifecycle(), as would be the case when
    // another process did the installing. What the plugin hears has to come from its record.
    void newsOfAnotherProcessReachThePlugin()
    {
        InstalledPlugin plugin("test.elsewhere");
        LuaPluginManager host;
        host.handlePluginChanged(PluginNotification::install, "test.elsewhere");
        QTRY_COMPARE(plugin.notes().join(' '), "run load install");
        Files::remove(plugin.path("log"));

        const auto update = [&](const QString& version) {
            AppDatabase::shared().write([&](SQLite::Database& database) {
                // The version that the plugin had is noted before the record gets the new one, in
                // the same write. Otherwise onUpdate would be told the new version, or another
                // process could read one without the other.
                Plugin::noteUpdate(database, plugin.plugin.id, plugin.plugin.version);
                plugin.plugin.version = version;
                plugin.plugin.update(database);
            });
            host.handlePluginChanged(PluginNotification::update, plugin.plugin.id);
        };
        update("1.1");
        // The record went from 1.0.0 to 1.1, and onUpdate gets the earlier of the two.
        QTRY_COMPARE(plugin.notes().join(' '), "unload run load update:1.0.0");

        // Switched off, it hears of its updates when it is switched on again.
        plugin.setEnabled(false);
        // Two updates pass while the plugin is off, from 1.1 to 1.2 and from there to 1.3. It then
        // hears of one update, from 1.1, which is the last version that has run and whose data it
        // may have to convert.
        update("1.2");
        update("1.3");
        // Waits for the changes so far, so that their notes are written before the log is removed
        // and don't mix with those below.
        inBackground([&] { host.reloadAllPlugins(); });
        Files::remove(plugin.path("log"));
        plugin.setEnabled(true);
        host.handlePluginChanged(PluginNotification::enable, "test.elsewhere");
        QTRY_COMPARE(plugin.notes().join(' '), "run load update:1.1");
    }

    void twoClicksLoadOnce()
    {
        // The script takes 0.3 seconds, long enough for the second request to come during the load
        // of the first. Both must be told that the plugin is loaded, though the script runs once.
        const InstalledPlugin plugin("test.clicks", R"(os.execute("sleep 0.3"))");
        LuaPluginManager host;
        const Answer<bool> other;
        GlobalQueue::post([&host, other] { other.give(host.ensurePluginLoaded("test.clicks")); });
        QVERIFY(inBackground([&] { return host.ensurePluginLoaded("test.clicks"); }));
        QVERIFY(other.wait());
        QTRY_COMPARE(plugin.notes(), QStringList({ "run", "load" }));
    }

    void disablingDuringALoadLeavesNothing()
    {
        // The script stands still until the test writes the file "go", which keeps the load open
        // for as long as needed. "end" shows that the script went on to its last line.
        const InstalledPlugin plugin("test.void", R"(
            while not io.open(_PLUGIN_DIR .. "/go") do os.execute("sleep 0.05") end
            note("end"))");
        LuaPluginManager host;
        const Answer<bool> load;
        GlobalQueue::post([&host, load] { load.give(host.ensurePluginLoaded("test.void")); });
        // The change has to come in the middle of the load, so the first note is waited for.
        QTRY_VERIFY(plugin.notes().contains("run"));
        host.handlePluginChanged(PluginNotification::disable, plugin.plugin.id);
        // Whoever waits for the load is told at once that it came to nothing. The script is still
        // held at this point, as the file is written on the next line.
        QVERIFY(!load.wait());
        Files::replaceContents(plugin.path("go"), "");
        QTRY_VERIFY(plugin.notes().contains("end"));
        // Time for a wrong "load" to show up. The script has ended, but its environment must not
        // be kept, nor onLoad called.
        QTest::qWait(100);
        QVERIFY(!host.hasEnvironment("test.void"));
        QCOMPARE(plugin.notes(), QStringList({ "run", "end" }));
    }

    void aLateLoadStays()
    {
        // The script takes 500 ms and the caller waits for 100 ms. The limit ends the wait, not
        // the load: the caller gets false, and the environment that is finished later is still
        // taken and gets its onLoad.
        PluginHostLimits::load = 100ms;
        const InstalledPlugin plugin("test.late", R"(os.execute("sleep 0.5"))");
        LuaPluginManager host;
        QVERIFY(!inBackground([&] { return host.ensurePluginLoaded("test.late"); }));
        QTRY_VERIFY(host.hasEnvironment("test.late"));
        QTRY_COMPARE(plugin.notes(), QStringList({ "run", "load" }));
    }

    void permissionsAreAskedOnce()
    {
        // Two permissions are listed, but one question is expected, for the shell.
        const InstalledPlugin plugin("test.consent", R"(
            self:registerHandler("go", function()
                local ok, message = app.shell.execute("true")
                return message and message.code
            end))",
            R"(, "permissions": ["shell", "path"])");
        LuaPluginManager host;
        const auto questions = m_alerts.asked().size();
        m_alerts.answerNext("拒绝");
        // How the run ends doesn't matter here. It is called for the question that it brings.
        failure(host, "test.consent");
        QCOMPARE(m_alerts.asked().size(), questions + 1);
        // A refusal is stored as false, which is different from having no answer.
        QCOMPARE(PluginConsentManager::shared().consent("test.consent", "shell"), false);
    }

    void onlyActionsAskAgain()
    {
        // Three ways lead to the same command: the conversion after an update, the title of the
        // menu entry and, before an action, the conversion again. The handler itself doesn't need
        // the permission.
        const InstalledPlugin plugin("test.careful", R"(
            local function allowed() return app.shell.execute("true") ~= nil end
            function self:onUpdate(version)
                note("update:" .. version)
                assert(allowed())
            end
            function self:getMenuTitle() return allowed() and "own" or "without" end
            self:registerHandler("go", function() note("go") end))",
            R"(, "permissions": ["shell"])");
        // An update that is still due makes the load call onUpdate, which fails as long as the
        // command is refused.
        AppDatabase::shared().write([](SQLite::Database& database) {
            Plugin::noteUpdate(database, "test.careful", "0.9");
        });
        LuaPluginManager host;
        const auto title
            = [&] { return host.getDynamicMenuTitle("test.careful", "go", "stored", {}, {}); };
        // With the usual half second a slow machine could get the stored title, and the test would
        // fail for the wrong reason.
        OperationTimeout::dynamicTitle = 1min;
        const auto questions = m_alerts.asked().size();
        m_alerts.answerNext("拒绝");
        QVERIFY(inBackground([&] { return host.ensurePluginLoaded("test.careful"); }));
        QCOMPARE(title(), "without");
        inBackground([&] { host.restartPluginAsync("test.careful").wait(); });
        QCOMPARE(title(), "without");
        // The first load asked. Neither the title nor the second load, where onUpdate was refused
        // again, asked once more.
        QCOMPARE(m_alerts.asked().size(), questions + 1);

        // What it has stored gets its new form before anybody uses it.
        m_alerts.answerNext("允许");
        run(host, "test.careful");
        // The stored title would be "stored" and the refused one "without", so "own" shows that
        // the title now has the permission without asking.
        QTRY_COMPARE(title(), "own");
        run(host, "test.careful");
        // The first two loads each try the update and fail, so it stays due. The action asks
        // again, is allowed, and repeats the update before its handler. Since loading had been
        // refused something, the plugin is then loaded anew, this time without an update. The last
        // "go" is the second action.
        QCOMPARE(plugin.notes().join(' '),
            "run load update:0.9 unload run load update:0.9 update:0.9 go unload run load go");
    }

    // The column "more" is Lua that the handler runs after its own attempt. Work that it leaves
    // behind has to end before the plugin begins anew.
    void beginsAnewWhenAnActionWasAllowedWhatLoadingWasNot_data()
    {
        QTest::addColumn<QString>("more");
        QTest::addColumn<QString>("notes");
        QTest::newRow("at once") << ""
                                 << "run refused allowed unload run allowed";
        // The entry "other" is chosen while the timer still waits. Its note stands before "later"
        // and before "unload", so the old environment serves it and the restart comes after both.
        QTest::newRow("after what it has begun")
            << "app.timer.after(0.5, function() note('later') end)"
            << "run refused allowed other later unload run allowed";
        // A task with an open panel counts like the timer. It closes the panel after its note, and
        // then the plugin may begin anew.
        QTest::newRow("after its task")
            << "local panel = app.progress.create { title = 'Work' }"
               " app.thread.create(function() app.thread.sleep(500) note('done') panel:close() end)"
            << "run refused allowed other done unload run allowed";
    }

    void beginsAnewWhenAnActionWasAllowedWhatLoadingWasNot()
    {
        QFETCH(QString, more);
        QFETCH(QString, notes);
        const InstalledPlugin plugin("test.starter",
            R"(
            local function try() note(app.shell.execute("true") and "allowed" or "refused") end
            function self:onLoad() try() end
            self:registerHandler("go", function() try() )"
                + more.toUtf8()
                + " end) self:registerHandler('other', function() note('other') end)",
            R"(, "permissions": ["shell", "timer"])");
        // Stored beforehand, so onLoad is refused without a question. The action below asks in
        // spite of it.
        PluginConsentManager::shared().setConsent("test.starter", "shell", false);
        LuaPluginManager host;
        QVERIFY(inBackground([&] { return host.ensurePluginLoaded("test.starter"); }));
        QTRY_VERIFY(plugin.notes().contains("refused"));
        m_alerts.answerNext("允许");
        run(host, "test.starter");
        // Its end isn't waited for here. The order of the notes shows where it ran.
        if (!more.isEmpty())
            choose(host, "test.starter", "other");
        QTRY_COMPARE(plugin.notes().join(' '), notes);
    }

    void aFailureNamesWhatWasRefused_data()
    {
        QTest::addColumn<QString>("code");
        // The refused command leaves self.item nil, so the handler fails with an index error that
        // says nothing of permissions. The failure still has to name the one refused earlier, in
        // onLoad.
        QTest::newRow("to onLoad") << "return self.item.output";
        // open() gives nil and a message. The inner parentheses cut that down to nil, so ipairs
        // fails by itself and its error doesn't hold the message of the refusal.
        QTest::newRow("to itself") << "return ipairs((app.database.open('notes')))";
    }

    void aFailureNamesWhatWasRefused()
    {
        QFETCH(QString, code);
        const InstalledPlugin plugin("test.pause",
            R"(
            function self:onLoad() self.item = app.shell.execute("true") end
            self:registerHandler("go", function() )"
                + code.toUtf8() + " end)",
            R"(, "permissions": ["shell", "database"])");
        for (const auto* permission : { "shell", "database" })
            PluginConsentManager::shared().setConsent("test.pause", permission, false);
        LuaPluginManager host;
        // The handler asks for the database by itself, and the refusal is repeated. In the other
        // row it asks for nothing, and an unused answer would wait for a later question.
        if (code.contains("database"))
            m_alerts.answerNext("拒绝");
        const auto failure = inBackground([&] {
            return Outcome<Value>::of([&] {
                return host.executePlugin("test.pause", "go", {}, {}, "user");
            }).errorText();
        });
        // The name of the permission as people know it depends on which of the two was refused for
        // this failure.
        QVERIFY(failure.contains(code.contains("database") ? "「数据库」" : "「终端命令」"));
    }

    void whatGoesOnAfterAnActionDoesNotAskAgain()
    {
        // The timer fires 0.1 seconds later, when the handler has long returned, so the command
        // isn't called by the action itself.
        const InstalledPlugin plugin("test.later", R"(
            self:registerHandler("go", function()
                app.timer.after(0.1, function()
                    note(app.shell.execute("true") and "allowed" or "refused")
                end)
            end))",
            R"(, "permissions": ["shell", "timer"])");
        LuaPluginManager host;
        const auto questions = m_alerts.asked().size();
        // One answer serves two runs. The second timer has to note "refused" without another
        // question, or people would be asked again by work that they no longer watch.
        m_alerts.answerNext("拒绝");
        run(host, "test.later");
        run(host, "test.later");
        QTRY_COMPARE(plugin.notes().join(' '), "run load refused refused");
        QCOMPARE(m_alerts.asked().size(), questions + 1);
    }

    // Each row begins the same failing work in another way. The reason is what the single alert
    // has to say.
    void peopleReadWhyTheirWorkFailsLater_data()
    {
        QTest::addColumn<QString>("start");
        QTest::addColumn<QString>("reason");
        QTest::newRow("task") << "app.thread.create(work)"
                              << "No server";
        QTest::newRow("task with a panel")
            << "app.thread.create(function() app.progress.create { title = 'Work' } work() end)"
            << "No server";
        // pcall swallows "No server", so the task goes on to the request. That one fails for its
        // address, and its reason is the one to show.
        QTest::newRow("task for the web")
            << "app.thread.create(function() pcall(work) assert(app.http.get('nowhere')) end)"
            << "Invalid URL";
        QTest::newRow("timer") << "app.timer.after(0.01, work)"
                               << "No server";
    }

    void peopleReadWhyTheirWorkFailsLater()
    {
        QFETCH(const QString, start);
        QFETCH(const QString, reason);
        // Around the work in question the script starts others whose failures must not be shown: a
        // task that background work has begun ("Unasked"), one whose error another task collects
        // with wait ("Collected"), and one whose panel the person cancelled. A further task loops
        // without end and must not hold the report back.
        const InstalledPlugin plugin("test.publish",
            R"(
            local function work()
                -- Nobody has begun this one.
                app.thread.create(function() note("tried") error("Unasked", 0) end)
                error("No server", 0)
            end
            self:registerHandler("go", function()
                app.thread.create(function() while true do app.thread.sleep(100) end end)
                local first = app.thread.create(function() error("Collected", 0) end)
                app.thread.create(function()
                    while app.thread.status(first) ~= "failed" do app.thread.sleep(1) end
                    note(select(2, app.thread.wait(first)).message)
                end)
                app.thread.create(function()
                    local panel = app.progress.create { title = "Long", cancellable = true }
                    while not panel:isCancelled() do app.thread.sleep(1) end
                    error("Cancelled", 0)
                end)
                )"
                + start.toUtf8() + " end)",
            R"(, "permissions": ["timer", "http"])");
        LuaPluginManager host;
        const auto questions = m_alerts.asked().size();
        m_alerts.answerNext("好");
        // Registered before the run, since the panel opens during it. Without the press the task
        // behind "Long" would wait on.
        UserActs::whenOpen("Long", [](QDialog& panel) { UserActs::press(panel, "取消"); });
        run(host, "test.publish");
        // Both notes show that the failures to be kept quiet have happened. Only then does a count
        // of one alert mean something.
        QTRY_VERIFY(plugin.notes().contains("tried") && plugin.notes().contains("Collected"));
        QTRY_COMPARE(m_alerts.asked().size(), questions + 1);
        QCOMPARE(m_alerts.asked().last().detail, reason);
    }

    void aCancelledPanelCancelsItsAction()
    {
        // The handler returns normally after the cancel, so no error tells the host of it. The
        // host has to remember that the panel was cancelled.
        const InstalledPlugin plugin("test.cancelled", R"(
            self:registerHandler("go", function()
                local panel = app.progress.create { title = "Copies", cancellable = true }
                while not panel:isCancelled() do app.thread.sleep(1) end
            end)
            self:registerHandler("next", function() end))");
        LuaPluginManager host;
        UserActs::whenOpen("Copies", [](QDialog& panel) { UserActs::press(panel, "取消"); });
        run(host, "test.cancelled");
        QVERIFY(host.wasCancelled("test.cancelled"));
        // The mark belongs to the last action. One that ends normally clears it.
        QCOMPARE(choose(host, "test.cancelled", "next").wait(), "");
        QVERIFY(!host.wasCancelled("test.cancelled"));
    }

    void failuresWaitUntilTheOneBeforeIsRead()
    {
        // Four errors come after 10, 20, 30 and 40 ms, nine more after 100 ms, and the note "over"
        // after 200 ms. All of them fall into the time in which the first alert is open.
        const InstalledPlugin plugin("test.uploads",
            R"(self:registerHandler("go", function()
                for number, reason in ipairs { "No server", "No server", "Disk full", "No name" } do
                    app.timer.after(number / 100, function() error(reason, 0) end)
                end
                for number = 1, 9 do
                    app.timer.after(0.1, function() error("No photo " .. number, 0) end)
                end
                app.timer.after(0.2, function() note("over") end)
            end))",
            R"(, "permissions": ["timer"])");
        LuaPluginManager host;
        const auto questions = m_alerts.asked().size();
        // Two answers for thirteen failures: one alert for the first and one for those that
        // gathered behind it.
        m_alerts.answerNext("好");
        m_alerts.answerNext("好");
        // Keeps the first alert open until the last timer has fired.
        m_alerts.meanwhile = [&] { QTRY_VERIFY(plugin.notes().contains("over")); };
        run(host, "test.uploads");
        QTRY_COMPARE(m_alerts.asked().size(), questions + 2);
        // The second "No server" repeats what was just read and is left out. Two other reasons and
        // nine photos make eleven, which is more than is shown: the text has ten parts, and the
        // last one points to the log.
        const auto others = m_alerts.asked().last().detail.split("\n\n");
        QCOMPARE(others.first(2).join(' '), "Disk full No name");
        QCOMPARE(others.size(), 10);
        QVERIFY(others.last().contains("日志"));
        // The lambda holds a reference to this test's plugin, while the alerts outlive it. It has
        // to go before the next test asks something.
        m_alerts.meanwhile = [] {};
    }

    void aQuestionIsOpenOnceAndGoesWithItsPlugin()
    {
        // Both the click and the plugin itself want to know.
        InstalledPlugin plugin("test.question", R"(
            function self:onLoad() note(app.shell.execute("true") and "allowed" or "refused") end
            self:registerHandler("go", function() note("go") end))",
            R"(, "permissions": ["shell"])");
        // The scripted answers are replaced by real windows for this test, since it is about how
        // many are open and when they close.
        const Substitute<AlertPresenter> windows(AlertPresenter::real());
        // Hidden windows may linger among the top-level widgets, so visibility is checked along
        // with the name.
        const auto questions = [] {
            return std::ranges::count_if(
                QApplication::topLevelWidgets(), [](const QWidget* window) {
                    return window->isVisible() && window->objectName() == Alert::windowName;
                });
        };
        LuaPluginManager host;
        const auto click = [&] { return choose(host, "test.question"); };
        const auto first = click();
        QTRY_COMPARE(questions(), 1);
        const auto second = click();
        // "Dropped" is how a click ends that isn't carried out and needs no report. The same entry
        // with the same selection is already waiting for the answer, so the second click adds
        // nothing.
        QVERIFY(inBackground([&] { return second.wait(); }).contains("Dropped"));
        QCOMPARE(questions(), 1);
        UserActs::press(*UserActs::openAlert("请求权限"), "允许");
        QCOMPARE(inBackground([&] { return first.wait(); }), "");
        // There is no "load", as the script has its own onLoad. It waited for the answer as well
        // and got the same one, so a single question served both.
        QCOMPARE(plugin.notes().join(' '), "run allowed go");
        QCOMPARE(questions(), 0);

        // Taken back, it isn't asked for until somebody uses the plugin.
        PluginConsentManager::shared().revoke("test.question", "shell");
        // Nobody has used the plugin here, so onLoad is refused quietly and no window opens.
        host.restartPluginAsync("test.question");
        QTRY_COMPARE(plugin.notes().join(' '), "run allowed go unload run refused");
        const auto use = click();
        QTRY_COMPARE(questions(), 1);
        UserActs::press(*UserActs::openAlert("请求权限"), "允许");
        QCOMPARE(inBackground([&] { return use.wait(); }), "");
        // It had given up by itself, so it begins again.
        QVERIFY(plugin.notes().join(' ').endsWith("run refused unload run allowed go"));

        // With all others it's as new.
        PluginConsentManager::shared().revokeAll("test.question");
        // With no answer left for any permission, loading may ask again, unlike after the single
        // one was taken back above.
        host.restartPluginWhenFree("test.question");
        QTRY_COMPARE(questions(), 1);
        UserActs::press(*UserActs::openAlert("请求权限"), "允许");
        QTRY_VERIFY(plugin.notes().join(' ').endsWith("allowed go unload run allowed"));

        PluginConsentManager::shared().revoke("test.question", "shell");
        const auto other = click();
        QTRY_COMPARE(questions(), 1);
        // Another selection is another wish and isn't dropped. It waits for the question that is
        // already open instead of opening its own.
        const auto forFile = choose(host, "test.question", "go", { "/file" });
        // The answer comes from elsewhere, not from the window. Both clicks go on with it, and the
        // window closes because there is nothing left to ask.
        PluginConsentManager::shared().setConsent("test.question", "shell", true);
        QCOMPARE(inBackground([&] { return other.wait(); }), "");
        QCOMPARE(inBackground([&] { return forFile.wait(); }), "");
        QTRY_COMPARE(questions(), 0);

        PluginConsentManager::shared().revoke("test.question", "shell");
        const auto third = click();
        QTRY_COMPARE(questions(), 1);
        // The record goes first and the news follow. The question must not stay open for a plugin
        // that no longer exists, and its click ends without a report.
        plugin.removeRow();
        host.handlePluginChanged(PluginNotification::uninstall, "test.question");
        QVERIFY(inBackground([&] { return third.wait(); }).contains("Dropped"));
        QTRY_COMPARE(questions(), 0);
        const auto answer
            = [] { return PluginConsentManager::shared().consent("test.question", "shell"); };
        // The closed window counts as no answer. A stored refusal would greet the plugin if it
        // were installed again.
        QCOMPARE(answer(), std::nullopt);

        // Another process deletes the answer with the plugin.
        PluginConsentManager::shared().setConsent("test.question", "shell", true);
        // A second manager on the same database plays the other process. The shared one has to
        // give up its answer once the news arrive.
        PluginConsentManager(AppDatabase::shared()).revokeAll("test.question");
        host.handlePluginChanged(PluginNotification::uninstall, "test.question");
        QTRY_COMPARE(answer(), std::nullopt);
    }

    // In the second row both selections are empty and the clicks differ in their folder alone.
    // That must be enough to tell them apart.
    void aQuestionIsForWhatWasChosen_data()
    {
        QTest::addColumn<QStringList>("firstFiles");
        QTest::addColumn<QStringList>("secondFiles");
        QTest::newRow("files") << QStringList("/a") << QStringList("/b");
        QTest::newRow("the empty space of folders") << QStringList() << QStringList();
    }
    void aQuestionIsForWhatWasChosen()
    {
        QFETCH(QStringList, firstFiles);
        QFETCH(QStringList, secondFiles);
        InstalledPlugin plugin("test.name", R"(
            self:registerHandler("go", function(_, context)
                app.dialog.form { title = "New Name", fields = { { type = "label", text = "?" } } }
                note(context.selectedFiles[1] or context.currentDirectory)
            end))");
        // The form and the alert have to be real windows, because both are open at once.
        const Substitute<AlertPresenter> windows(AlertPresenter::real());
        LuaPluginManager host;
        const auto first = choose(host, "test.name", "go", firstFiles, "/a");
        QTRY_VERIFY(UserActs::openDialog("New Name"));
        // Meant for /b while the form still belongs to /a. Bringing that form to the front could
        // make people answer for the wrong place, so an alert tells them of it instead.
        const auto second = choose(host, "test.name", "go", secondFiles, "/b");
        QTRY_VERIFY(UserActs::openAlert("「Test」还在等待您的回答"));
        UserActs::press(*UserActs::openAlert("「Test」还在等待您的回答"), "好");
        QVERIFY(inBackground([&] { return second.wait(); }).contains("Dropped"));
        UserActs::press(*UserActs::openDialog("New Name"), "确定");
        QCOMPARE(inBackground([&] { return first.wait(); }), "");
        // The handler ran once, for its own choice. With files the note is the first of them,
        // without files it is the folder, and both are "/a".
        QCOMPARE(plugin.notes().join(' '), "run load /a");
    }

    void disablingDuringAQuestionIsNoFailure()
    {
        // With all permissions it is asked for the first one that it uses.
        InstalledPlugin plugin("test.all", R"(
            self:registerHandler("go", function() assert(app.shell.execute("true")) end))",
            R"(, "permissions": ["*"])");
        const Substitute<AlertPresenter> windows(AlertPresenter::real());
        LuaPluginManager host;
        const auto end = choose(host, "test.all");
        QTRY_VERIFY(UserActs::openAlert("请求权限"));
        // The window is open and the handler waits inside assert(). Switching the plugin off ends
        // that wait, and the person who did so must not be told of a failure.
        plugin.setEnabled(false);
        host.handlePluginChanged(PluginNotification::disable, "test.all");
        const auto error = inBackground([&] { return end.wait(); });
        QVERIFY2(error.contains("Dropped"), qPrintable(error));
    }

    void asksAgainForWhatAFunctionNeeds()
    {
        // No manifest lists it, so nobody asks before the function does.
        const InstalledPlugin plugin("test.identity", R"(
            self:registerHandler("go", function() assert(app.system.diskSerial("/nowhere")) end))",
            R"(, "permissions": ["system"])");
        LuaPluginManager host;
        // Given and taken back, so there is no stored answer and the function has to ask.
        PluginConsentManager::shared().setConsent("test.identity", "hardware_id", true);
        PluginConsentManager::shared().revoke("test.identity", "hardware_id");
        m_alerts.answerNext("允许");
        // The path names no disk, so the call may fail even when it is allowed. What matters is
        // that the failure isn't about the permission.
        QVERIFY(!failure(host, "test.identity").contains("硬件标识"));
        QCOMPARE(PluginConsentManager::shared().consent("test.identity", "hardware_id"),
            std::optional(true));
    }

    void aSecondClickShowsTheOpenList()
    {
        // One entry for each way of waiting for a person: a list that may be dismissed, one that
        // is shown until something is chosen, an alert without a cancelling button and a colour.
        const InstalledPlugin plugin("test.list", R"(
            self:registerHandler("go", function()
                note("go")
                return app.chooser.show({ { text = "One" } }, { title = "List" }) or "none"
            end)
            self:registerHandler("other", function() return note("other") end)
            self:registerHandler("insist", function()
                note("insist")
                repeat until app.chooser.show({ { text = "One" } }, { title = "List" })
            end)
            self:registerHandler("decide", function()
                app.dialog.alert { title = "Which?", message = "", buttons = { "Keep", "Delete" } }
                note("decided")
            end)
            self:registerHandler("paint", function() note(app.color.pick().hex) end))",
            R"(, "permissions": ["chooser"])");
        LuaPluginManager host;
        const auto click = [&](const char* entry) { return choose(host, "test.list", entry); };
        const auto first = click("go");
        QTRY_VERIFY(UserActs::openDialog("List"));
        // An open list is waiting, not work, so it gives no reason to hold up the end of the
        // session.
        QVERIFY(!PluginWork::exists());
        // Another entry isn't dropped. It waits until the list is closed.
        const auto other = click("other");
        // Three more clicks on the same entry run nothing, since the list that they want is
        // already open.
        for (int again = 0; again < 3; ++again)
            QVERIFY(inBackground([end = click("go")] { return end.wait(); }).contains("Dropped"));
        UserActs::openDialog("List")->reject();
        QCOMPARE(inBackground([&] { return first.wait(); }), "");
        QCOMPARE(inBackground([&] { return other.wait(); }), "");
        // "go" stands there once for four clicks, and "other" comes after the list was closed.
        QCOMPARE(plugin.notes().join(' '), "run load go other");
        QVERIFY(!UserActs::openDialog("List"));

        // Its plugin lets go of everything before it is loaded again.
        const auto last = click("insist");
        QTRY_VERIFY(UserActs::openDialog("List"));
        // The dismissed list gives nil, and the handler would open the next one at once. The
        // restart has to end the handler as well, and it waits until that is done.
        inBackground([&] { host.restartPluginAsync("test.list").wait(); });
        QVERIFY(!UserActs::openDialog("List"));
        // Unlike a dropped click this one had begun, so its person reads that it was not finished.
        QVERIFY(inBackground([&] { return last.wait(); }).contains("没有完成"));
        QTRY_COMPARE(plugin.notes().join(' '), "run load go other insist unload run load");

        // None of the buttons means Cancel, so there is no answer to go on with.
        const Substitute<AlertPresenter> windows(AlertPresenter::real());
        const auto question = click("decide");
        QTRY_VERIFY(UserActs::openAlert("Which?"));
        inBackground([&] { host.restartPluginAsync("test.list").wait(); });
        QVERIFY(!UserActs::openAlert("Which?"));
        QVERIFY(inBackground([&] { return question.wait(); }).contains("没有完成"));
        // Had one of the buttons been taken for the answer, the handler would have gone on and
        // noted this. With "Delete" among them a guess could cost something.
        QVERIFY(!plugin.notes().contains("decided"));

        // A colour that nobody has chosen.
        const auto paint = click("paint");
        // The colour dialog is a window of its own and is found by its class name among the
        // top-level widgets.
        const auto isChoosing = [] {
            return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
                return window->isVisible() && window->inherits("QColorDialog");
            });
        };
        QTRY_VERIFY(isChoosing());
        inBackground([&] { host.restartPluginAsync("test.list").wait(); });
        QVERIFY(!isChoosing());
        QVERIFY(inBackground([&] { return paint.wait(); }).contains("没有完成"));
        // A dialog that is closed from outside still has some colour. The handler must not get it
        // as if it had been picked.
        QVERIFY(!plugin.notes().contains("#000000"));
    }

    void filledInFormsOutliveUpdatesOnly()
    {
        // The first submit fails and the second one succeeds, as self.hasFailed is kept in
        // between. The successful one starts a task, a timer and a page, so the test can see what
        // becomes of work that an old version's form begins.
        InstalledPlugin plugin("test.form", R"(
            self:registerHandler("go", function()
                local db = app.database.open(_PLUGIN_DIR .. "/notes.db")
                db:execute [[CREATE TABLE IF NOT EXISTS notes (text)]]
                app.dialog.form { title = "Form", fields = {
                        { type = "text", id = "note", label = "Note" } },
                    onSubmit = function()
                        assert(db:execute [[INSERT INTO notes VALUES ('typed')]])
                        note("submitted")
                        if not self.hasFailed then
                            self.hasFailed = true
                            error("No room", 0)
                        end
                        app.thread.create(function() app.thread.sleep(10) note("worked") end)
                        app.timer.after(0.01, function() note("reminded") end)
                        app.webview.open { html = "Typed", closable = false }
                    end,
                    onCancel = function() note("cancelled") end }
            end))",
            R"(, "permissions": ["database", "timer", "webview"])");
        // Allowed beforehand, so that no question gets between the forms.
        PluginConsentManager::shared().setConsent("test.form", "webview", true);
        PluginConsentManager::shared().setConsent("test.form", "database", true);
        LuaPluginManager host;
        // The list is searched for whole notes, so "unload" isn't counted as a load.
        const auto loads = [&] { return plugin.notes().count("load"); };
        inBackground([&] { host.reloadAllPlugins(); });
        run(host, "test.form");
        QTRY_VERIFY(UserActs::openDialog("Form"));
        // Whoever begins to write now expects the new version to know of it.
        host.handlePluginChanged(PluginNotification::update, "test.form");
        QTRY_COMPARE(loads(), 2);
        // Nothing was typed into this form, so nothing is lost when it closes with the old
        // version.
        QTRY_VERIFY(!UserActs::openDialog("Form"));

        run(host, "test.form");
        QTRY_VERIFY(UserActs::openDialog("Form"));
        // Marks the field as typed in, which is what the form is kept for.
        UserActs::openDialog("Form")->findChild<QLineEdit*>()->setModified(true);
        host.handlePluginChanged(PluginNotification::update, "test.form");
        QTRY_COMPARE(loads(), 3);
        // Answers the alert about "No room", which the first submit brings up.
        m_alerts.answerNext("好");
        UserActs::openDialog("Form")->accept();
        QTRY_VERIFY(plugin.notes().contains("submitted"));
        QTRY_VERIFY(!m_alerts.asked().isEmpty() && m_alerts.asked().last().detail == "No room");
        // The form is there again after the failure, so that what was typed can be sent once more.
        QTRY_VERIFY(UserActs::openDialog("Form"));
        UserActs::openDialog("Form")->accept();
        // Both were started by the old version's onSubmit after the new one had been loaded. They
        // have to reach their end nevertheless.
        for (const auto* left : { "worked", "reminded" })
            QTRY_VERIFY2(plugin.notes().contains(left), left);

        run(host, "test.form");
        QTRY_VERIFY(UserActs::openDialog("Form"));
        host.handlePluginChanged(PluginNotification::update, "test.form");
        QTRY_COMPARE(loads(), 4);
        // Pages need the separate program "web-panels". Without it there is none to look for, and
        // the rest of the test still holds.
        if (QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QTRY_VERIFY(WebPages::shared().isAnyOpen("test.form"));
        // Switching off is stronger than an update: forms and pages close, whichever version
        // opened them.
        plugin.setEnabled(false);
        host.handlePluginChanged(PluginNotification::disable, "test.form");
        QTRY_VERIFY(!UserActs::openDialog("Form"));
        QTRY_VERIFY(!WebPages::shared().isAnyOpen("test.form"));

        const auto restore = [&] { host.runWithoutPlugins([] {}); };
        const auto reload = [&] { host.reloadAllPlugins(); };
        // Neither way brings news about this plugin. A restore and a general reload have to find
        // out by themselves that it is off and close its form.
        for (const auto& end : std::vector<std::function<void()>> { restore, reload }) {
            plugin.setEnabled(true);
            run(host, "test.form");
            QTRY_VERIFY(UserActs::openDialog("Form"));
            plugin.setEnabled(false);
            inBackground(end);
            QTRY_VERIFY(!UserActs::openDialog("Form"));
        }
        inBackground([&] { host.unloadAllPlugins(); });
        // The host closed several forms above. None of that may look to the plugin like a person
        // who pressed Cancel.
        QVERIFY(!plugin.notes().contains("cancelled"));
    }

    /// What it waits for ends with the old version.
    void aLoadingFormGoesOnAfterAnUpdate()
    {
        // The first onLoad waits for 60000 ms and sets the next wait to 10 ms. The options can
        // therefore arrive in time just when onLoad is called a second time, after the update.
        InstalledPlugin plugin("test.loading", R"(
            self:registerHandler("go", function()
                app.dialog.form { title = "Form", fields = {
                        { type = "text", id = "note", label = "Note" },
                        { type = "select", id = "kind", label = "Kind", loading = true } },
                    onLoad = function(form)
                        note("asked")
                        form:setFieldValue("note", "last one")
                        local wait = self.wait or 60000
                        self.wait = 10
                        app.thread.create(function()
                            app.thread.sleep(wait)
                            form:setFieldOptions("kind", { "letter" })
                        end)
                    end,
                    onSubmit = function()
                        app.thread.create(function() error("No server", 0) end)
                    end }
            end))");
        LuaPluginManager host;
        inBackground([&] { host.reloadAllPlugins(); });
        run(host, "test.loading");
        QTRY_VERIFY(UserActs::openDialog("Form"));
        // The same window is used before and after the update. It has to be kept, not opened
        // again.
        auto& form = *UserActs::openDialog("Form");
        auto& note = *form.findChild<QLineEdit*>();
        QTRY_COMPARE(note.text(), "last one");
        note.setText("typed");
        // setText() clears the mark that tells typed text from text set by the program, so it is
        // set again here to play the typing.
        note.setModified(true);
        host.handlePluginChanged(PluginNotification::update, "test.loading");
        QTRY_COMPARE(form.findChild<QComboBox*>()->currentText(), "letter");
        // The second onLoad sets "last one" again, but what the person typed has priority.
        QCOMPARE(note.text(), "typed");
        m_alerts.answerNext("好");
        form.accept();
        // The form submits after the update, and a task that its callback starts can still report
        // its failure.
        QTRY_VERIFY(!m_alerts.asked().isEmpty() && m_alerts.asked().last().detail == "No server");
    }

    // The work is the same in both rows. It runs in the handler itself, or in a task that outlives
    // the handler and shows a panel.
    void newPermissionsWaitForTheWork_data()
    {
        QTest::addColumn<QString>("start");
        QTest::newRow("function") << "work()";
        QTest::newRow("task with a panel") << "app.thread.create(work)";
    }

    void newPermissionsWaitForTheWork()
    {
        QFETCH(QString, start);
        // The handler stands still between "go" and "done" until the test writes the file "end".
        const InstalledPlugin plugin("test.allowed",
            R"(
            local function work()
                local panel = app.progress.create { title = "Work" }
                note("go")
                while not io.open(_PLUGIN_DIR .. "/end") do app.thread.sleep(10) end
                note("done")
                panel:close()
            end
            self:registerHandler("go", function() )"
                + start.toUtf8() + " end)");
        LuaPluginManager host;
        const auto end = choose(host, "test.allowed");
        QTRY_VERIFY(plugin.notes().contains("go"));
        // Asked for in the middle of the work. The plugin must not be unloaded until "done" is
        // noted and the panel is closed.
        host.restartPluginWhenFree("test.allowed");
        Files::replaceContents(plugin.path("end"), "");
        QCOMPARE(inBackground([&] { return end.wait(); }), "");
        QTRY_COMPARE(plugin.notes().join(' '), "run load go done unload run load");
    }

    /// The old environment's timers would end with it, and the new one wouldn't know of them.
    void newPermissionsWaitForForms()
    {
        // After the form is sent, a task needs 1.5 seconds and a timer 2.2, and the restart has to
        // wait for both. The third timer repeats and begins short ones again and again. Waiting
        // for those as well would put the restart off for good.
        const InstalledPlugin plugin("test.reminder", R"(
            self:registerHandler("go", function()
                app.dialog.form { title = "Reminder", fields = { { type = "separator" } },
                    onSubmit = function()
                        app.thread.create(function() app.thread.sleep(1500) note("stored") end)
                        app.timer.after(2.2, function() note("reminded") end)
                        app.timer.start(0.1, function() app.timer.after(0.1, function() end) end)
                    end }
            end))",
            R"(, "permissions": ["timer"])");
        LuaPluginManager host;
        run(host, "test.reminder");
        QTRY_VERIFY(UserActs::openDialog("Reminder"));
        host.restartPluginWhenFree("test.reminder");
        // Time for a wrong restart to close the form, in which case there would be no window for
        // the next line.
        QTest::qWait(500);
        UserActs::openDialog("Reminder")->accept();
        // While the work goes on, this is the warning for whoever wants to end the plugin.
        QTRY_COMPARE(host.lossAtEnd("test.reminder"), "它的工作会停在一半。");
        QTRY_COMPARE(plugin.notes().join(' '), "run load stored reminded unload run load");
    }

    void whatWasTakenBackEndsAtOnce()
    {
        const GrantedPrivacy privacy;
        const QString id = "test.listener";
        PluginConsentManager::shared().setConsent(id, "hotkey", true);
        // The key is bound by the handler, not while loading, so the environment that is loaded at
        // the end doesn't take it again.
        const InstalledPlugin plugin(id, R"(
            self:registerHandler("go", function()
                note(app.hotkey.bind({ "cmd" }, "F9", function() end) and "bound" or "lost")
                app.dialog.form { title = "Form", fields = { { type = "separator" } },
                    onSubmit = function() end }
            end))",
            R"(, "permissions": ["hotkey"])");
        LuaPluginManager host;
        run(host, id);
        QTRY_VERIFY(UserActs::openDialog("Form"));
        QCOMPARE(plugin.notes().last(), "bound");
        // Two things follow at different times: the key is freed at once, while the restart waits
        // for the open form.
        PluginConsentManager::shared().revoke(id, "hotkey");
        host.restartPluginWhenFree(id);
        // Taking the key for another plugin is the proof that it is free. It is given back right
        // away, as the check is repeated and must not stand in its own way.
        const auto isFree = [] {
            auto& hotkeys = GlobalHotkeys::shared();
            const auto added
                = Outcome<QString>::of([&] { return hotkeys.add("F9", { "cmd" }, "test.other"); });
            return added && hotkeys.remove(added.value());
        };
        QTRY_VERIFY(isFree());
        // Closing the form removes the last reason to wait.
        UserActs::openDialog("Form")->reject();
        QTRY_COMPARE(plugin.notes().join(' '), "run load bound unload run load");
    }

    /// What somebody has written there would be lost.
    void pagesOutlastNewPermissionsAndTheTimeLimit()
    {
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        const InstalledPlugin plugin("test.page", R"(
            self:registerHandler("go", function()
                self.page = app.webview.open { html = "Notes", closable = false }
                app.thread.sleep(3500)
                return self.page:eval("document.body.textContent")
            end)
            self:registerHandler("close", function()
                note(self.page:eval("document.body.textContent"))
                self.page:close()
            end))",
            R"(, "permissions": ["webview"])");
        PluginConsentManager::shared().setConsent("test.page", "webview", true);
        // The handler sleeps for 3.5 seconds, longer than the 2 seconds that a plugin may work
        // here. The open page must keep it from being stopped.
        const auto limit = std::exchange(OperationTimeout::pluginExecution, 2s);
        // Put back by a guard, because a failed check leaves the function early and cleanup()
        // doesn't restore this limit.
        const auto restoreLimit = qScopeGuard([&] { OperationTimeout::pluginExecution = limit; });
        LuaPluginManager host;
        QCOMPARE(run(host, "test.page"), Value("Notes"));
        QCOMPARE(host.lossAtEnd("test.page"), "有插件的网页还开着，已经填写的内容会丢失。");
        // The page is still open, so the restart has to wait. The half second gives a wrong one
        // the time to happen.
        host.restartPluginWhenFree("test.page");
        QTest::qWait(500);
        // Works just in the old environment, since the page is kept in its self.page. Noting
        // "Notes" shows that the page has lived on as well.
        inBackground([&] { host.executePlugin("test.page", "close", {}, {}, "user"); });
        QTRY_COMPARE(host.lossAtEnd("test.page"), "");
        QTRY_COMPARE(plugin.notes().join(' '), "run load Notes unload run load");
    }

    // Each row ends the plugin in another way while its handler runs: by switching it off, or by
    // the calls that a removal makes.
    void whatIsSwitchedOffEndsWithItsNextCall_data()
    {
        QTest::addColumn<Change>("change");
        QTest::newRow("disabled") << Change([](auto& host, auto& plugin) {
            plugin.setEnabled(false);
            host.handlePluginChanged(PluginNotification::disable, "test.batch");
        });
        // Its record stays until it has ended.
        QTest::newRow("removed") << Change([](auto& host, auto&) {
            host.callLifecycle("test.batch", "onUninstall");
            host.unloadPluginEnvironment("test.batch");
        });
    }

    void whatIsSwitchedOffEndsWithItsNextCall()
    {
        QFETCH(Change, change);
        // The loop catches errors with pcall, so one that the host raises doesn't leave it. The
        // handler still has to end at one of its calls to the host, and the panel "Batch" with it.
        InstalledPlugin plugin("test.batch", R"(
            self:registerHandler("go", function()
                app.progress.create { title = "Batch" }
                note("go")
                while true do
                    os.execute("sleep 0.02")
                    pcall(app.path.home)
                end
            end))");
        // As in the program, it outlives what nothing stops.
        auto& host = *new LuaPluginManager;
        RecordingNotifications notifications;
        const auto end = choose(host, "test.batch");
        QTRY_VERIFY(plugin.notes().contains("go"));
        // The handler doesn't stop by itself, so the wait for it is kept short.
        PluginHostLimits::lifecycle = 100ms;
        inBackground([&] { change(host, plugin); });
        QVERIFY(inBackground([&] { return end.wait(); }).contains("Dropped"));
        // onUnload is still called, but after the handler has ended.
        QTRY_VERIFY(plugin.notes().endsWith("unload"));
        QTRY_VERIFY(!UserActs::openDialog("Batch"));
    }

    // The rows differ in how the new environment follows: by an update, by switching off and on,
    // or after a restore, where the plugin isn't loaded until somebody runs it.
    void anOldOneStoresNothingBesideTheNew_data()
    {
        QTest::addColumn<Change>("change");
        const auto row
            = [](const char* name, const Change& change) { QTest::newRow(name) << change; };
        // The lambdas copy the id, since they run in the test function after this one has
        // returned.
        const QString id = "test.old";
        row("update", [id](auto& host, auto&) {
            host.handlePluginChanged(PluginNotification::update, id);
            host.reloadAllPlugins();
        });
        row("off and on", [id](auto& host, auto& plugin) {
            plugin.setEnabled(false);
            host.handlePluginChanged(PluginNotification::disable, id);
            host.reloadAllPlugins();
            plugin.setEnabled(true);
            host.ensurePluginLoaded(id);
        });
        row("restore", [](auto& host, auto&) { host.runWithoutPlugins([] {}); });
    }

    void anOldOneStoresNothingBesideTheNew()
    {
        QFETCH(Change, change);
        const QString id = "test.old";
        // On loading, the script writes to its database and notes "free" or "locked". The handler
        // then opens a transaction and stands still inside it until the file "end" is there.
        // Afterwards it tries to store a setting. A later run finds the file and just reads that
        // setting.
        InstalledPlugin plugin(id, R"(
            local database = app.database.open(_PLUGIN_DIR .. "/stored")
            database:execute("CREATE TABLE IF NOT EXISTS t(a) ")
            note(database:execute("INSERT INTO t VALUES (1) ") and "free" or "locked")
            function self:onUnload() note("unload") end
            app.notification.observe("test.old.message", function() note("heard") end)
            self:registerHandler("go", function()
                local function ends() return io.open(_PLUGIN_DIR .. "/end") end
                if ends() then return app.settings.get("writer", "nobody") end
                database:begin()
                database:execute("INSERT INTO t VALUES (2) ")
                note("go")
                while not ends() do os.execute("sleep 0.02") end
                app.settings.set("writer", "old")
            end))",
            R"(, "permissions": ["database", "notification"])");
        for (const auto* permission : { "database", "notification" })
            PluginConsentManager::shared().setConsent(id, permission, true);
        // As in the program, it outlives what nothing stops.
        auto& host = *new LuaPluginManager;
        RecordingNotifications notifications;
        const auto end = choose(host, id);
        QTRY_VERIFY(plugin.notes().contains("go"));
        // The old handler can't end while it waits for the file, so the host gives up on it soon.
        // The usual limit is back before the new one is used.
        PluginHostLimits::lifecycle = 100ms;
        inBackground([&] { change(host, plugin); });
        PluginHostLimits::lifecycle = 5s;
        // Both environments have asked for this message, but the old one must no longer hear it.
        // One "heard" is expected where a new environment is loaded and none after a restore.
        DistributedNotificationCenter::shared().post("test.old.message", {});
        // A restore loads no plugin by itself here.
        const int hearing = QTest::currentDataTag() != QByteArray("restore");
        QTRY_COMPARE(plugin.notes().count("heard"), hearing);
        // Lets the old handler go on to its attempt to store the setting.
        Files::replaceContents(plugin.path("end"), "");
        QVERIFY(inBackground([&] { return end.wait(); }).contains("没有完成"));
        // Calling onUnload this late could store something over the new one's data, so it is left
        // out, and the plugin's log says so.
        QTRY_VERIFY(PluginLogger::shared().readLog(id).contains("onUnload() isn't called"));
        QVERIFY(!plugin.notes().contains("unload"));
        // "nobody" is the default, so the old handler's "old" was not stored. After a restore this
        // run is also what loads the plugin.
        QCOMPARE(run(host, id), Value("nobody"));
        QVERIFY(!plugin.notes().contains("locked"));
        // Once for each load. The second insert succeeded although the old one had begun a
        // transaction and not ended it.
        QCOMPARE(plugin.notes().count("free"), 2);
        // Counted again after the old handler has ended, in case it heard the message late.
        QCOMPARE(plugin.notes().count("heard"), hearing);
        // The log outlives the test's plugin and would answer for a later one with this id.
        PluginLogger::shared().clearLog(id);
    }

    void aClickOutlivesALoadDuringItsQuestion()
    {
        // The file "slow" isn't there for the first load. The test writes it during the question,
        // so the second load takes at least half a second and is still going on when the answer
        // comes.
        const InstalledPlugin plugin("test.renewed", R"(
            if io.open(_PLUGIN_DIR .. "/slow") then os.execute("sleep 0.5") end
            self:registerHandler("go", function() return "done" end))",
            R"(, "permissions": ["shell"])");
        LuaPluginManager host;
        class Installation : public AlertPresenter {
        public:
            std::function<void()> news;
            int ask(const Alert&) override
            {
                // Installs the plugin again while the click waits for the answer, and returns once
                // the script has begun its second run. The click then has to find its way to the
                // new environment instead of failing with the old one.
                news();
                return 0;
            }
        } question;
        question.news = [&] {
            Files::replaceContents(plugin.path("slow"), "");
            host.handlePluginChanged(PluginNotification::install, "test.renewed");
            while (plugin.notes().count("run") < 2)
                std::this_thread::sleep_for(5ms);
        };
        const Substitute<AlertPresenter> substitute(question);
        QCOMPARE(run(host, "test.renewed"), Value("done"));
    }

    void entriesThatAnUpdateLeftOut()
    {
        const InstalledPlugin plugin("test.newer");
        LuaPluginManager host;
        // The menu can still show an entry that the new version no longer registers. The failure
        // has to be recognisable as that case and not as an error in the script.
        QVERIFY(PluginBootstrap::isMissingEntry(failure(host, "test.newer")));
    }

    void closedModulesNameTheirPermission()
    {
        // The manifest asks for no permission at all, so nobody is asked and the call fails. Its
        // text tells the author which permission to list.
        const InstalledPlugin plugin("test.closed", R"(
            self:registerHandler("go", function() app.shell.execute("true") end))",
            R"(, "permissions": [])");
        LuaPluginManager host;
        QCOMPARE(failure(host, "test.closed"),
            LuaError::permissionDenied("test.closed", "shell").text());
    }

    void missingResultsOfTheAdministratorAreExplained()
    {
        // The helper behaves as if the person had refused to authorise it, without a real prompt.
        const ScriptedHelper helper(ScriptedHelper::Behaviour::AuthorizationRefused);
        // The refused command gives nil, and ".code" on that is an index error. The reason from
        // the helper has to follow it, or people would read just the Lua error.
        const InstalledPlugin plugin("test.root", R"(
            self:registerHandler("go", function() return app.shell.execute("true").code end))",
            R"(, "permissions": ["shell"])");
        PluginConsentManager::shared().setConsent("test.root", "shell", true);
        LuaPluginManager host;
        const auto text = failure(host, "test.root", "root");
        QVERIFY2(text.endsWith("\n\n没有获得管理员授权，操作已取消"), qPrintable(text));
    }

    // The stored title is shown whenever the plugin has no usable one of its own: an empty text,
    // something that isn't a text, an error or an answer that comes too late.
    void slowTitlesGiveWay_data()
    {
        QTest::addColumn<QByteArray>("body");
        QTest::addColumn<QString>("title");
        // The entry "go" is joined with the number of selected files, and one file is passed,
        // which makes "go1".
        QTest::newRow("own title")
            << QByteArray(R"(return menuId .. #context.selectedFiles)") << "go1";
        QTest::newRow("empty") << QByteArray(R"(return "")") << "stored";
        QTest::newRow("number") << QByteArray("return 5") << "stored";
        QTest::newRow("error") << QByteArray("error('x')") << "stored";
        QTest::newRow("too late") << QByteArray(R"(os.execute("sleep 1") return "late")")
                                  << "stored";
    }

    void slowTitlesGiveWay()
    {
        QFETCH(QByteArray, body);
        const InstalledPlugin plugin(
            "test.title", "function self:getMenuTitle(menuId, context) " + body + " end");
        LuaPluginManager host;
        QVERIFY(inBackground([&] { return host.ensurePluginLoaded("test.title"); }));
        // The title is asked for after onLoad has ended, so that waiting for it doesn't use up the
        // time limit.
        QTRY_VERIFY(plugin.notes().contains("load"));
        // Only the slow one is to miss it, not a loaded machine.
        OperationTimeout::dynamicTitle = body.contains("sleep") ? 100ms : 1min;
        // Compares with the column "title" of the row.
        QTEST(host.getDynamicMenuTitle("test.title", "go", "stored", {}, { "/a" }), "title");
        // Its author wonders why the number doesn't appear.
        QCOMPARE(PluginLogger::shared().readLog("test.title").contains("has to return a text"),
            body == "return 5");
        // The rows share one plugin id. The hint about the number would otherwise still be there
        // for the next row.
        PluginLogger::shared().clearLog("test.title");
    }

    void aHangingPluginIsAskedForOneTitle()
    {
        // The function stands still until the file "go" is there, so the first title misses its
        // half second and goes on in the background.
        const InstalledPlugin plugin("test.hanging", R"(
            function self:getMenuTitle(menuId)
                note(menuId)
                while not io.open(_PLUGIN_DIR .. "/go") do os.execute("sleep 0.05") end
                return "own"
            end)");
        LuaPluginManager host;
        QVERIFY(inBackground([&] { return host.ensurePluginLoaded("test.hanging"); }));
        const auto title = [&](const char* menuId) {
            return host.getDynamicMenuTitle("test.hanging", menuId, "stored", {}, {});
        };
        QCOMPARE(title("first"), "stored");
        // While the first request hangs, the second gets the stored title and doesn't even reach
        // the plugin. Otherwise each menu that is opened would add to the queue.
        QCOMPARE(title("second"), "stored");
        Files::replaceContents(plugin.path("go"), "");
        // Asked repeatedly, as the hanging call first has to notice the file and end. After that
        // the plugin gives its own titles again.
        QTRY_VERIFY(title("third") == "own");
        QVERIFY(!plugin.notes().contains("second"));
    }

    void unloadingEndsALoopThatCatchesItsErrors()
    {
        // The inner loop calls nothing of the host, so it can be stopped just from within the Lua
        // engine. pcall then catches that error, and the outer loop would begin again if the stop
        // happened once.
        const InstalledPlugin plugin("test.endless", R"(
            self:registerHandler("go", function()
                note("go")
                while true do pcall(function() while true do end end) end
            end))");
        LuaPluginManager host;
        const auto end = choose(host, "test.endless");
        QTRY_VERIFY(plugin.notes().contains("go"));
        inBackground([&] { host.unloadPluginEnvironment("test.endless"); });
        QVERIFY(end.wait().contains("exceeded instruction limit"));
        // The environment is usable after the stop, so the plugin still gets its onUnload.
        QTRY_VERIFY(plugin.notes().contains("unload"));
    }

    void unloadingEndsWhatWaits()
    {
        // Three things wait when the plugin is unloaded: a task for 200 ms, a coroutine in the
        // handler for ten minutes, and the handler behind it. None may go on to its note, even
        // though pcall catches the error. onUnload itself may still sleep: 1100 ms pass at least
        // one full second of os.time(), which gives "rested" and not "hurried".
        const InstalledPlugin plugin("test.waiting", R"(
            function self:onUnload()
                local begin = os.time()
                app.thread.sleep(1100)
                note(os.time() > begin and "rested" or "hurried")
            end
            self:registerHandler("go", function()
                app.thread.create(function()
                    app.thread.sleep(200)
                    note("task")
                end)
                note("go")
                coroutine.wrap(function()
                    pcall(app.thread.sleep, 600000)
                    note("on")
                end)()
                note("on")
            end))");
        // Stands in for the desktop session and tells whether its end is being prevented.
        const GnomeSession session;
        LuaPluginManager host;
        const auto end = choose(host, "test.waiting");
        QTRY_VERIFY(plugin.notes().contains("go"));
        QVERIFY(PluginWork::exists());
        QTRY_VERIFY(session.prevented);
        inBackground([&] { host.unloadPluginEnvironment("test.waiting"); });
        QVERIFY(end.wait().contains("没有完成"));
        // With the last work gone, the session may end again.
        QTRY_VERIFY(!PluginWork::exists() && !session.prevented);
        QCOMPARE(plugin.notes().join(' '), "run load go rested");
    }

    void aQuestionDuringTheWorkHoldsUpNoLogout()
    {
        // The handler works, asks and works again. The two settings let the test decide when it
        // passes from one to the next.
        const InstalledPlugin plugin("test.asking", R"(
            self:registerHandler("go", function()
                repeat app.thread.sleep(20) until app.settings.get("hasFound")
                app.chooser.show({ { text = "One" } }, { title = "List" })
                repeat app.thread.sleep(20) until app.settings.get("mayEnd")
            end))",
            R"(, "permissions": ["chooser"])");
        // Shorter than usual, so that time spent on the question would matter if it were counted
        // as work.
        const auto limit = std::exchange(OperationTimeout::pluginExecution, 3s);
        const GnomeSession session;
        LuaPluginManager host;
        const auto end = choose(host, "test.asking");
        QTRY_VERIFY(session.prevented);
        PluginSettings("test.asking").setValue(true, "hasFound");
        QTRY_VERIFY(UserActs::openDialog("List"));
        // The plugin now waits for a person. An unanswered list must not keep the computer from
        // logging out.
        QTRY_VERIFY(!session.prevented);
        // Nor does it end when the person has gone for longer than the plugin may work.
        QTest::qWait(1500);
        UserActs::openDialog("List")->reject();
        // After the answer the same handler counts as working again.
        QTRY_VERIFY(PluginWork::exists());
        PluginSettings("test.asking").setValue(true, "mayEnd");
        QCOMPARE(inBackground([&] { return end.wait(); }), "");
        OperationTimeout::pluginExecution = limit;
    }

    void whoWaitsForABusyPluginSeesItAndCanGiveUp()
    {
        // The first entry keeps the plugin busy until the setting is written. The second one has
        // to wait for it, as the plugin runs one handler at a time.
        const InstalledPlugin plugin("test.busy", R"(
            self:registerHandler("go", function()
                note("go")
                repeat app.thread.sleep(20) until app.settings.get("mayEnd")
            end)
            self:registerHandler("other", function() note("other") end))");
        LuaPluginManager host;
        const auto click = [&](const char* entry) { return choose(host, "test.busy", entry); };
        const auto first = click("go");
        QTRY_VERIFY(plugin.notes().contains("go"));
        const auto givenUp = click("other");
        // The window has the plugin's name as its title and shows that the click is waiting.
        QTRY_VERIFY(UserActs::openDialog("Test"));
        // Gives up the waiting click alone. The busy handler isn't touched and still ends well
        // below.
        UserActs::openDialog("Test")->reject();
        QVERIFY(inBackground([&] { return givenUp.wait(); }).contains("Dropped"));

        const auto second = click("other");
        QTRY_VERIFY(UserActs::openDialog("Test"));
        PluginSettings("test.busy").setValue(true, "mayEnd");
        QCOMPARE(inBackground([&] { return first.wait(); }), "");
        QCOMPARE(inBackground([&] { return second.wait(); }), "");
        QTRY_VERIFY(!UserActs::openDialog("Test"));
        // "other" was chosen twice but runs once, so the click that was given up isn't made up for
        // later.
        QCOMPARE(plugin.notes().join(' '), "run load go other");
    }

    void unloadingEndsAMainScriptThatCatchesItsErrors()
    {
        // The same loop as in a handler, but in the main script, so there is no finished
        // environment yet that could be unloaded.
        const InstalledPlugin plugin(
            "test.endless", "note('go') while true do pcall(function() while true do end end) end");
        LuaPluginManager host;
        RecordingNotifications notifications;
        GlobalQueue::post([&host] { host.ensurePluginLoaded("test.endless"); });
        QTRY_VERIFY(plugin.notes().contains("go"));
        inBackground([&] { host.unloadPluginEnvironment("test.endless"); });
        // The load was ended on purpose. It must be reported neither as a failed load nor as a
        // plugin that goes on running.
        QVERIFY(notifications.posted().isEmpty());
    }

    void namesAPluginThatNothingStops()
    {
        const GrantedPrivacy privacy;
        // Takes the key in the plugin's name, without a permission or a call from the script.
        const auto bind = [] { GlobalHotkeys::shared().add("F9", { "cmd" }, "test.busy"); };
        // A command of one second can't be ended within the 100 ms that the host waits here.
        const InstalledPlugin plugin("test.busy", "note('go') os.execute('sleep 1')");
        // As in the program, it outlives what nothing stops.
        auto& host = *new LuaPluginManager;
        RecordingNotifications notifications;
        const auto limit = std::exchange(PluginHostLimits::lifecycle, 100ms);
        GlobalQueue::post([&host] { host.ensurePluginLoaded("test.busy"); });
        QTRY_VERIFY(plugin.notes().contains("go"));
        bind();
        inBackground([&] { host.unloadPluginEnvironment("test.busy"); });
        // Back to the usual limit before the checks, so that it holds for what follows whether or
        // not they succeed.
        PluginHostLimits::lifecycle = limit;
        // value(0) gives an empty entry when nothing was posted, so the comparison fails with a
        // message and doesn't crash.
        QCOMPARE(notifications.posted().value(0).title, "插件「Test」仍在运行");
        // It fails while the keys are taken.
        bind();
        GlobalHotkeys::shared().removeAll("test.busy");
    }

    void keysGoToTheNewOneWhileTheOldIsBusy()
    {
        const GrantedPrivacy privacy;
        const QString id = "test.keys";
        PluginConsentManager::shared().setConsent(id, "hotkey", true);
        // The handler keeps the old environment busy until the file "end" is there. onLoad notes
        // whether it got the key, so a new environment shows whether the old one still held it.
        InstalledPlugin plugin(id, R"(
            self:registerHandler("go", function()
                note("go")
                while not io.open(_PLUGIN_DIR .. "/end") do os.execute("sleep 0.02") end
            end)
            function self:onLoad()
                note(app.hotkey.bind({ "cmd" }, "F9", function() end) and "bound" or "lost")
            end)",
            R"(, "permissions": ["hotkey"])");
        auto& host = *new LuaPluginManager;
        inBackground([&] { host.reloadAllPlugins(); });
        QTRY_VERIFY(plugin.notes().contains("bound"));
        GlobalQueue::post([&host, id] { run(host, id); });
        QTRY_VERIFY(plugin.notes().contains("go"));

        // The reload waits this long for the busy handler, which leaves time for the click to come
        // in between.
        PluginHostLimits::lifecycle = 300ms;
        // A new script makes the reload treat the plugin as changed. Without it the loaded one
        // would be left alone.
        plugin.write("more.lua", "");
        host.reloadAllPluginsAsync();
        // A click comes before the reload has given up waiting.
        QTRY_VERIFY(!host.hasEnvironment(id));
        inBackground([&] { host.ensurePluginLoaded(id); });
        // Waits until the earlier reload is done as well. It must not load the plugin again or
        // take away what the click has loaded.
        inBackground([&] { host.reloadAllPlugins(); });
        // Two runs, and the key was bound in both, though the old handler still holds its
        // environment.
        QCOMPARE(plugin.notes(), QStringList({ "run", "bound", "go", "run", "bound" }));
        // The old environment gives up its keys, but not the one that the new environment holds
        // now. Another plugin therefore can't get it.
        QVERIFY(!Outcome<QString>::of(
            [] { return GlobalHotkeys::shared().add("F9", { "cmd" }, "test.other"); }));
        // Ends the old handler before the plugins are unloaded.
        plugin.write("end", "");
        inBackground([&] { host.unloadAllPlugins(); });
    }

    void tellsOfAnUpdateThatDoesNotRun()
    {
        // Nobody has chosen the plugin, so no click could report the failure. A notification has
        // to do it. The level 0 in error() leaves the place out of the text.
        const InstalledPlugin plugin("test.outdated", "error('no start', 0)");
        LuaPluginManager host;
        RecordingNotifications notifications;
        host.handlePluginChanged(PluginNotification::update, "test.outdated");
        QTRY_COMPARE(notifications.posted().value(0).title, "无法加载插件「Test」");
        QCOMPARE(notifications.posted()[0].body, "它的脚本出错了：no start");

        // A script that runs but fails in onLoad is reported with the same words.
        const InstalledPlugin other("test.late", "function self:onLoad() error('no icon', 0) end");
        host.handlePluginChanged(PluginNotification::install, "test.late");
        QTRY_COMPARE(notifications.posted().value(1).body, "它的脚本出错了：no icon");

        // Here the plugin itself is loaded and just the conversion fails, which calls for another
        // title and text than a plugin that can't be loaded.
        const InstalledPlugin third("test.converting", R"(
            function self:onUpdate() error('no title', 0) end
            self:registerHandler("go", function() note("go") end))");
        AppDatabase::shared().write([](SQLite::Database& database) {
            Plugin::noteUpdate(database, "test.converting", "0.9");
        });
        host.handlePluginChanged(PluginNotification::update, "test.converting");
        QTRY_COMPARE(notifications.posted().value(2).body, "插件的更新没有完成：no title");
        // It is loaded.
        QCOMPARE(notifications.posted()[2].title, "「Test」执行失败");
        // An action tries the conversion first. When it fails again, the handler isn't run, since
        // it could meet data in the old form.
        QVERIFY(failure(host, "test.converting").startsWith("插件的更新没有完成：no title\n"));
        QVERIFY(!third.notes().contains("go"));
        // Who chooses it again has read of it.
        run(host, "test.converting");
        QVERIFY(third.notes().contains("go"));
    }

    void namesThePluginThatUsesTheKeys()
    {
        const GrantedPrivacy privacy;
        const InstalledPlugin owner("test.owner");
        // Written with other names and in another order than the owner's keys below: "cmd" and
        // "alt" with "b" against "option" and "command" with "B". They have to be recognised as
        // the same.
        const InstalledPlugin other("test.other", R"(
            function self:onLoad()
                assert(app.hotkey.bind({ "cmd", "alt" }, "b", function() end))
            end)",
            R"(, "permissions": ["hotkey"])");
        PluginConsentManager::shared().setConsent("test.other", "hotkey", true);
        // Taken directly in the owner's name, before the other plugin is loaded.
        GlobalHotkeys::shared().add("B", { "option", "command" }, "test.owner");
        LuaPluginManager host;
        RecordingNotifications notifications;
        host.handlePluginChanged(PluginNotification::install, "test.other");
        QTRY_COMPARE(notifications.posted().value(0).body,
            "它的脚本出错了：「Test」已在使用快捷键 Ctrl+Alt+B。");
        // The keys belong to the process and would stay taken for the tests after this one.
        GlobalHotkeys::shared().removeAll("test.owner");
    }

    // The error comes from onLoad, when the script has already run, or from the script itself.
    // Both have to be reported alike.
    void tellsOfAStartThatFails_data()
    {
        QTest::addColumn<QByteArray>("script");
        QTest::newRow("when it is loaded")
            << QByteArray("function self:onLoad() error('no list', 0) end");
        QTest::newRow("before that") << QByteArray("error('no list', 0)");
    }

    void tellsOfAStartThatFails()
    {
        QFETCH(QByteArray, script);
        InstalledPlugin plugin("test.reminders", script);
        // Fails as well, but at first because of the refusal. That is the person's own decision
        // and must not be reported. Once it is allowed, it gets to its own error.
        const InstalledPlugin refused("test.refused",
            "function self:onLoad() assert(app.shell.execute('true')) error('allowed', 0) end",
            R"(, "permissions": ["shell"])");
        PluginConsentManager::shared().setConsent("test.refused", "shell", false);
        LuaPluginManager host;
        RecordingNotifications notifications;
        inBackground([&] { host.reloadAllPlugins(); });
        QTRY_COMPARE(notifications.posted().value(0).body, "它的脚本出错了：no list");
        // Besides the notification, which passes, the failure is kept in a list where it can still
        // be read later.
        const auto lastingText = [] { return PluginFailures::shared().entry("test.reminders"); };
        QTRY_COMPARE(lastingText().value_or(""), "它的脚本出错了：no list");
        inBackground([&] { host.reloadAllPlugins(); });
        // The same failure at the next reload is not announced again.
        QCOMPARE(notifications.posted().size(), 1);
        PluginConsentManager::shared().setConsent("test.refused", "shell", true);
        host.restartPluginWhenFree("test.refused");
        QTRY_COMPARE(notifications.posted().value(1).body, "它的脚本出错了：allowed");
        // A script without an error. After this update the kept entry has to disappear.
        plugin.write("main.lua", "return Plugin:extend()");
        host.handlePluginChanged(PluginNotification::update, "test.reminders");
        QTRY_VERIFY(!lastingText());
        inBackground([&] { host.unloadAllPlugins(); });
        // One for each plugin with an error of its own. The refusal, the repeated reload, the good
        // update and the unloading added none.
        QCOMPARE(notifications.posted().size(), 2);
    }

    void authorsFindTheirErrorsInThePluginsLog()
    {
        // From here on each plugin holds one mistake that authors make. They are told apart by id
        // and checked below in the explanation of a failed load or in the plugin's log.
        const InstalledPlugin plugin("test.broken", "error('no start')");
        const InstalledPlugin other(
            "test.failing", "self:registerHandler('go', function() error('no luck') end)");
        // A function can't be stored as a setting, so set() gives nil and a message, and assert()
        // turns that into an error.
        const InstalledPlugin asserting("test.asserting",
            "self:registerHandler('go', function() assert(app.settings.set('a', print)) end)");
        const InstalledPlugin closed("test.closed", "app.shell.execute('true')");
        // The next three replace the whole main script, as their mistakes lie in how the plugin's
        // class itself is made.
        InstalledPlugin misnamed("test.misnamed");
        misnamed.write("main.lua",
            "local Test = Plugin:extend() function Test:create(context) end return Test");
        InstalledPlugin dotted("test.dotted");
        dotted.write("main.lua", "return Plugin.extend()");
        InstalledPlugin early("test.early");
        early.write("main.lua",
            "local Test = Plugin:extend() Test:registerHandler('go', print) return Test");
        const InstalledPlugin dottedCall("test.dottedcall", "self.registerHandler('go', print)");
        // With a dot the plugin isn't passed on, and a handler with one parameter gets something
        // else than the context. The script also overwrites the global "debug", which the hint
        // must not depend on.
        const InstalledPlugin dottedName("test.dottedname",
            "debug = true "
            "self:registerHandler('go', function(context) return #context.selectedFiles end)");
        LuaPluginManager host;
        QVERIFY(explanation(host, "test.misnamed").contains("another name"));
        QVERIFY(explanation(host, "test.dotted").contains("needs a colon"));
        // Calling it on the class while the script still runs is too early. The text has to name
        // the place in the author's file.
        QVERIFY(explanation(host, "test.early").contains("main.lua:1: 'registerHandler'"));
        QVERIFY(!failure(host, "test.dottedcall").isEmpty());
        QVERIFY(PluginLogger::shared().readLog("test.dottedcall").contains("needs a colon"));
        QVERIFY(!failure(host, "test.dottedname").isEmpty());
        QVERIFY(PluginLogger::shared().readLog("test.dottedname").contains("needs a colon"));
        QCOMPARE(explanation(host, "test.closed"),
            "它的脚本出错了：Plugin 'test.closed' missing permission: shell");
        QVERIFY(explanation(host, "test.broken").contains("no start"));
        QVERIFY(PluginLogger::shared().readLog("test.broken").contains("no start"));
        QVERIFY(!failure(host, "test.failing").isEmpty());
        QVERIFY(PluginLogger::shared().readLog("test.failing").contains("no luck"));
        QVERIFY(!failure(host, "test.asserting").isEmpty());
        // Matches the message together with its place, such as "main.lua:3: app.settings.set: ".
        const QRegularExpression origin("main\\.lua:\\d+: app\\.settings\\.set: ");
        const auto log = PluginLogger::shared().readLog("test.asserting");
        // The function that fails, and the entry's.
        QCOMPARE(log.count(origin), 2);
        // As many as with a place, so no line names the function without telling where it was
        // called.
        QCOMPARE(log.count("app.settings.set: "), 2);
    }

    void aForgottenLocalBreaksNoFunctionOfTheHost()
    {
        // The script assigns six names that Lua's own library uses, as happens when "local" is
        // forgotten. Timers, notes and handlers have to work all the same, so the host's Lua code
        // can't look these names up in the plugin's globals. At the end even "app" is replaced.
        const InstalledPlugin plugin("test.globals",
            R"(type, string, tostring, error, pairs, ipairs = 'photo', 'a', 'b', 'c', 'd', 'e'
            self:registerHandler("go", function()
                local timer = app.timer.after(5, print)
                timer:stop()
                note("stopped")
                app = { name = 'Files' }
            end)
            self:registerHandler("again", function() note(app.name) end))",
            R"(, "permissions": ["timer"])");
        LuaPluginManager host;
        run(host, "test.globals");
        // Globals are kept between two runs of the same environment, so this handler finds the
        // plugin's own table in "app". The run itself succeeds without the host's one.
        QCOMPARE(choose(host, "test.globals", "again").wait(), QString());
        QVERIFY(plugin.notes().contains("stopped"));
        QVERIFY(plugin.notes().contains("Files"));
    }

    void fourPluginsLoadAtATime()
    {
        // Each load waits until four have begun, and then a little for a fifth.
        const auto* const script = R"(
            local path = os.getenv("TEVOLTA_CONTAINER") .. "/loads"
            local function mark(sign)
                local loads = io.open(path, "a")
                loads:write(sign)
                loads:close()
            end
            mark("+")
            for _ = 1, 400 do
                if #io.open(path):read("*a") >= 4 then break end
                os.execute("sleep 0.05")
            end
            os.execute("sleep 0.2")
            mark("-"))";
        // Held by pointers, so the plugins stay where they are while the vector grows and remain
        // installed until the test ends.
        std::vector<std::unique_ptr<InstalledPlugin>> plugins;
        for (int number = 0; number < 5; ++number)
            plugins.push_back(
                std::make_unique<InstalledPlugin>("test.many" + QString::number(number), script));
        LogRecorder log;
        LuaPluginManager host;
        inBackground([&] { host.reloadAllPlugins(); });
        QCOMPARE(host.allLoadedPlugins().size(), 5);
        const auto loads = Files::contents(m_container.path("loads"));
        // The fourth "+" lets the scripts go on, and the first "-" follows at least 0.2 seconds
        // later. A fifth load at the same time would have put its "+" before it, giving "+++++".
        // With fewer than four the scripts give up after 400 × 0.05 = 20 seconds, and a "-" comes
        // too early.
        QVERIFY2(loads.startsWith("++++-"), loads.constData());
        QVERIFY(log.contains("Loaded 5 enabled plugin(s), skipped 0 incompatible plugin(s)"));
    }

    void textsArriveUnchanged()
    {
        LuaPluginManager host;
        // The brackets would close a Lua long string too soon. A line break at its start would be
        // dropped and "\r" be changed, while quotes and backslashes matter in a quoted one. The
        // "1" tests a digit right after a control character, which a numeric escape could swallow.
        // It is added separately because C++ would read \x7f1 as one escape.
        const QStringList texts { "]", "]]", "]=]", "\n\r\nx", "\"quoted\" \\n",
            QString("中文 \x01\x7f") + "1" };
        for (const auto& text : texts) {
            const InstalledPlugin plugin("test.text",
                "self:registerHandler('go', function() return "
                    + PluginBootstrap::literal(text).toUtf8() + " end)");
            QCOMPARE(run(host, "test.text"), Value(text));
            // The id is the same for each text. Without unloading, the next turn could be answered
            // by the environment of the one before.
            inBackground([&] { host.unloadPluginEnvironment("test.text"); });
        }
    }
};

QTEST_MAIN(PluginHostTest)
#include "PluginHostTest.moc"
