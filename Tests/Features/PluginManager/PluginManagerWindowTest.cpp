/*
 * Drives the plugin manager's window as a user would and checks its rows, alerts, focus and the
 * files on disk. The Window helper wraps the controller; the test class keeps a folder of offered
 * plugins, a local server for it, and a store service that replaces the shared one. Answers and
 * file choices are queued before the action that needs them. Installing and running plugins
 * happens in the background, so results are mostly awaited. The plugin manager and the consents
 * are shared between tests, and cleanup() uninstalls the plugins and empties the offered folder
 * after each one.
 */
#include "Common/Views/ProgressHUD.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Notifications.h"
#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PackageManifest.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Features/PluginManager/Controllers/PluginIconView.h"
#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"
#include "Features/PluginManager/Controllers/PluginSettingsWindow.h"
#include "Features/PluginManager/Controllers/PluginTableModel.h"
#include "Features/PluginManager/Controllers/PluginTableView.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedPanels.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/StoreServer.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <QCheckBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QScrollBar>
#include <sys/stat.h>

namespace {

// A PluginSource built without an id uses this one, and offer() writes it as the key in the
// store's list, so the three must agree.
const QString toolId = "com.example.tool";

/// The plugin manager with a person in front of it.
struct Window {
    // Showing the view is also what makes it ask the store for its list. Tests that hide and show
    // it again rely on that.
    Window()
    {
        controller.view()->resize(1000, 600);
        controller.view()->show();
    }

    PluginListViewModel& model() { return controller.list().viewModel(); }
    PluginTableView& table() { return controller.list().table(); }

    /// Name and status of each row.
    QStringList rows()
    {
        // An enabled tool reads "Tool 已启用": name, one space, status. Comparing the whole list
        // checks the number and order of rows too.
        QStringList rows;
        const auto& cells = *table().model();
        for (int row = 0; row < cells.rowCount(); ++row)
            rows << cells.index(row, PluginTableModel::Name).data().toString() + ' '
                    + cells.index(row, PluginTableModel::Status).data().toString();
        return rows;
    }
    void select(int row) { table().setCurrentIndex(table().model()->index(row, 0)); }
    /// From the context menu of the selected row.
    bool choose(const QString& command)
    {
        // The menu is built anew for each call, so its enabled entries fit the present selection.
        // A missing or disabled command gives false and triggers nothing.
        const auto menu = controller.list().makeContextMenu();
        for (auto* action : menu->actions()) {
            if (action->text() == command && action->isEnabled()) {
                action->trigger();
                return true;
            }
        }
        return false;
    }
    // Finds a widget by its exact text. Visibility is asked relative to the view, so the answer
    // doesn't depend on whether the view itself is on screen. Null means that no such widget is
    // shown.
    template <class Widget> Widget* shown(const QString& text)
    {
        for (auto* widget : controller.view()->findChildren<Widget*>()) {
            if (widget->text() == text && widget->isVisibleTo(controller.view()))
                return widget;
        }
        return nullptr;
    }

    /// The switch for a permission of the shown plugin.
    QCheckBox* consent(const QString& permission)
    {
        // The switches are told apart by their localized label, so the permission is translated
        // first; it must be a registered one, as the result is used unchecked. Hidden switches are
        // found too, which consents() needs.
        const auto name = PluginPermissionRegistry::permissionNamed(permission)->localizedName();
        for (auto* box : controller.detail().view()->findChildren<QCheckBox*>()) {
            if (box->text() == name)
                return box;
        }
        return nullptr;
    }

    PluginManagerSplitViewController controller;
};

}

/// The plugin manager's window with real plugins and a real store.
class PluginManagerWindowTest : public QObject {
    Q_OBJECT

    TestContainer m_container;
    // The order of these members matters. The server serves this folder, the store needs the
    // server's address, and the substitute refers to the store. They are destroyed in reverse, so
    // the substitute is gone before the store.
    QTemporaryDir m_offered;
    StoreServer m_server { m_offered.path() };
    PluginStoreService m_store { { .baseURL = m_server.address() } };
    Substitute<PluginStoreService> m_substitute { m_store };

    // Makes the source's present files the only offer under "tool". The listing is the JSON object
    // of its entry: {"changelog": "Faster"} becomes {"com.example.tool": {"changelog": "Faster"}}.
    // The key stays the same even if the source has another id, which takesOnlyWhatWasOffered()
    // makes use of.
    void offer(const PluginSource& source, const QByteArray& listing = "{}")
    {
        const auto folder = m_offered.filePath("tool");
        // The earlier copy goes first. Otherwise a file since deleted from the source, such as
        // plugin.sig, would still be offered.
        if (Files::exists(folder))
            Files::remove(folder);
        Files::copy(source.folder(), folder);
        Files::replaceContents(
            m_offered.filePath("store.json"), R"({"com.example.tool": )" + listing + '}');
    }
    // True when there is neither an installed plugin nor a temporary file. Tests wait for it,
    // because clearing up may finish after the alert has been answered.
    static bool hasLeftNothing()
    {
        return Files::list(AppPaths::pluginsDirectory()).isEmpty()
            && Files::list(AppPaths::tmpDirectory()).isEmpty();
    }

private Q_SLOTS:
    // Keeps requests to the local server from being sent through a proxy that the environment
    // names.
    void initTestCase() { qputenv("no_proxy", "127.0.0.1"); }
    // Runs after every test function and after every row of a data-driven one. The known updates
    // are dropped too, since they belong to the shared manager and would outlive the window.
    void cleanup()
    {
        PluginManager::shared().clearUpdateCache();
        inBackground([] {
            for (const auto& plugin : PluginManager::shared().getInstalledPlugins())
                PluginManager::shared().uninstallPlugin(plugin.id);
        });
        for (const auto& name : Files::list(m_offered.path()))
            Files::remove(m_offered.filePath(name));
    }

    // Follows one plugin through refusal, failure, installation, export, removal and installation
    // from its own export.
    void installsExportsAndRemoves()
    {
        PluginSource source;
        source.set("permissions", Value::list({ "*" }));
        ScriptedAlerts alerts;
        ScriptedFilePanels panels;
        Window window;
        // Queues the path and the answer, then starts the installation. It returns as soon as a
        // new alert has been asked, which may be long before the installation is finished, so
        // callers still wait for the outcome.
        const auto install = [&](const QString& path, const QString& answer) {
            const auto before = alerts.asked().size();
            panels.chooseNext({ path });
            alerts.answerNext(answer);
            window.model().installFromFileTapped.send({});
            return comesTrue([&] { return alerts.asked().size() > before; });
        };

        // The wildcard gets the stronger warning that names AppleScript. With "shell" alone the
        // ordinary question appears, with one bullet for the one permission.
        QVERIFY(install(source.folder(), "取消"));
        QCOMPARE(alerts.lastMessage(), "安全警告");
        QVERIFY(alerts.asked().last().detail.contains("AppleScript 权限等同于完整系统控制"));
        source.set("permissions", Value::list({ "shell" }));
        QVERIFY(install(source.folder(), "取消"));
        QCOMPARE(alerts.lastMessage(), "权限确认");
        QCOMPARE(alerts.asked().last().detail.count("•"), 1);
        QTRY_VERIFY(hasLeftNothing());
        // Nobody is asked about a plugin that can't be installed anyway.
        source.write("unsigned.lua", "");
        // The added file isn't covered by the signature. The alert that follows must be the
        // failure, not a question about permissions.
        QVERIFY(install(source.packed(), "确定"));
        QCOMPARE(alerts.lastMessage(), "安装失败");
        Files::remove(source.folder() + "/unsigned.lua");

        // This answers whatever has no answer queued for it, here the closing messages. The 安装
        // passed to install() is still used first.
        alerts.answerAll("确定");
        QVERIFY(install(source.packed(), "安装"));
        QTRY_COMPARE(alerts.lastMessage(), "插件已安装");
        QTRY_COMPARE(window.rows(), QStringList("Tool 已启用"));
        // Among many it would lie out of sight.
        QTRY_VERIFY(window.model().selectedItem.value());

        const auto exported = m_container.path("tool.vkx");
        panels.chooseNext({ exported });
        QVERIFY(window.choose("导出..."));
        QTRY_COMPARE(alerts.lastMessage(), "导出成功");
        alerts.answerNext("卸载");
        QVERIFY(window.choose("卸载"));
        QTRY_COMPARE(window.rows(), QStringList());
        QTRY_VERIFY(hasLeftNothing());

        QVERIFY(install(exported, "安装"));
        QTRY_COMPARE(window.rows(), QStringList("Tool 已启用"));
        // Compares the file names of what was installed from the export with those of the source,
        // so the round trip may neither lose nor add a file at the top level.
        QCOMPARE(
            Files::list(AppPaths::pluginsDirectory() + '/' + toolId), Files::list(source.folder()));
    }

    // One installed plugin goes through a series of updates, downgrades and replacements. What the
    // user made of it, namely a setting, a renamed menu item and its place in a group, is set up
    // first and compared at the very end.
    void updatesFromAFile()
    {
        PluginSource source;
        source.set("permissions", Value::list({ "shell" }));
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        // The value comes first and the key second: this stores "mine" under "own".
        PluginManager::shared().getPlugin(toolId)->settings().setValue("mine", "own");
        auto group = MenuItem();
        group.title = "My Group";
        group.actionType = ActionType::submenu;
        group = MenuManager::shared().save(group);
        // Reads the items from the manager each time, since an update may have written them anew.
        // Without an item of the plugin it returns a default one.
        const auto ownItem = [] {
            const auto items = MenuManager::shared().fetchAll();
            const auto item = std::ranges::find(items, std::optional(toolId), &MenuItem::pluginId);
            return item == items.end() ? MenuItem() : *item;
        };
        auto item = ownItem();
        item.parentMenuId = group.id;
        item.title = "Renamed";
        MenuManager::shared().save(item);

        ScriptedAlerts alerts;
        ScriptedFilePanels panels;
        Window window;
        // Offers the source as the given version and expects exactly as many alerts as there are
        // answers. It returns the version installed afterwards, or an empty string if that number
        // isn't reached. A successful run ends with 确定 for the closing message, so by then the
        // installation is done.
        const auto choose
            = [&](const QString& version, const QStringList& answers, bool isSigned = true) {
                  source.set("version", version);
                  if (!isSigned)
                      Files::remove(source.folder() + "/plugin.sig");
                  panels.chooseNext({ source.packed() });
                  for (const auto& answer : answers)
                      alerts.answerNext(answer);
                  const auto before = alerts.asked().size();
                  window.model().installFromFileTapped.send({});
                  if (!comesTrue([&] { return alerts.asked().size() == before + answers.size(); }))
                      return QString();
                  return PluginManager::shared().getPlugin(toolId)->version;
              };
        QCOMPARE(choose("2.0.0", { "确定" }), "2.0.0");
        QCOMPARE(alerts.lastMessage(), "插件已更新");
        QVERIFY(window.model().selectedItem.value());
        // Only what is new is asked for.
        source.set("permissions", Value::list({ "shell", "hotkey" }));
        // "shell" was agreed to with the installed version, so only "hotkey" is listed, on one
        // line with a dash. Declining leaves 2.0.0 in place.
        QCOMPARE(choose("2.1.0", { "取消" }), "2.0.0");
        QCOMPARE(alerts.asked().last().detail.count(" — "), 1);
        // The same version again is no update but a replacement, which has a question of its own.
        QCOMPARE(choose("2.0.0", { "取消" }), "2.0.0");
        QCOMPARE(alerts.lastMessage(), "替换「Tool」？");
        // An older version needs three answers: to the replacement, to the permission for
        // "hotkey", which is still new, and to the closing message.
        QCOMPARE(choose("1.9.0", { "替换", "安装", "确定" }), "1.9.0");
        // With its files it has lost what the user has read of its permissions.
        Files::remove(AppPaths::pluginsDirectory() + '/' + toolId);
        QCOMPARE(choose("1.9.1", { "安装", "确定" }), "1.9.1");
        // Another author may have chosen the same id.
        source.set("name", "Hammer");
        QCOMPARE(choose("3.0.0", { "取消" }), "1.9.1");
        QCOMPARE(alerts.lastMessage(), "替换「Tool」？");
        QCOMPARE(choose("3.0.0", { "替换", "取消" }), "1.9.1");
        // For a plugin of another name, what was agreed to before doesn't count. Both permissions
        // are listed again, hence two dashes and not one.
        QCOMPARE(alerts.asked().last().detail.count(" — "), 2);
        // Its name alone says nothing when nobody has signed it.
        source.set("name", "Tool");
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
        QCOMPARE(choose("3.0.0", { "替换", "取消" }, false), "1.9.1");
        QCOMPARE(alerts.asked().last().detail.count(" — "), 2);
        QCOMPARE(choose("3.0.0", { "替换", "安装", "确定" }, false), "3.0.0");
        // Now the installed plugin is unsigned as well and has the same name and permissions, so
        // the next version is a plain update with nothing but the closing message.
        QCOMPARE(choose("3.1.0", { "确定" }, false), "3.1.0");
        // The verifier is shared with the other tests, and cleanup() doesn't reset this.
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(false);

        // The same item, not a new one with equal contents: its id has survived all the
        // replacements along with its title and group.
        QCOMPARE(ownItem().id, item.id);
        QCOMPARE(ownItem().parentMenuId, group.id);
        QCOMPARE(ownItem().title, "Renamed");
        QCOMPARE(PluginManager::shared().getPlugin(toolId)->settings().value("own"), "mine");
    }

    // Checks each action that would end a plugin's running work: update, disable and reload. The
    // work is first a long call, then a progress panel, then a form that stays open, then a form
    // that a call is waiting for.
    void asksBeforeAnUpdateEndsWork()
    {
        PluginSource source;
        // "go" keeps its call busy for a minute. "begin" returns but leaves a progress panel open,
        // which "end" closes. "ask" has no onSubmit, so its call waits until the form is closed,
        // while "show" hands over a callback and returns at once.
        source.write("main.lua", R"(
            local Tool = Plugin:extend()
            function Tool:init()
                self:registerHandler("go", function() app.thread.sleep(60000) end)
                self:registerHandler("begin", function()
                    self.panel = app.progress.create { title = "Photos" }
                end)
                self:registerHandler("end", function() self.panel:close() end)
                local fields = { { type = "text", id = "mark", label = "Mark" } }
                self:registerHandler("ask", function()
                    app.dialog.form { title = "Marks", fields = fields }
                end)
                self:registerHandler("show", function()
                    app.dialog.form { title = "Notes", fields = fields,
                        onSubmit = function() end }
                end)
            end
            return Tool)");
        source.sign();
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        auto& host = LuaPluginManager::shared();
        const Answer<bool> end;
        // The call doesn't return for a minute, so it is posted to the queue instead of being
        // awaited here. Outcome catches an error thrown when the work is cut short, so the answer
        // is given in that case too.
        GlobalQueue::post([&host, end] {
            end.give(bool(Outcome<Value>::of(
                [&] { return host.executePlugin(toolId, "go", {}, {}, "user"); })));
        });
        QTRY_VERIFY(host.isAtWork(toolId));

        ScriptedAlerts alerts;
        ScriptedFilePanels panels;
        Window window;
        source.set("version", "2.0.0");
        // True only when exactly as many alerts came as there were answers. An unexpected further
        // question therefore isn't taken for success.
        const auto choose = [&](const QStringList& answers) {
            panels.chooseNext({ source.packed() });
            for (const auto& answer : answers)
                alerts.answerNext(answer);
            const auto before = alerts.asked().size();
            window.model().installFromFileTapped.send({});
            return comesTrue([&] { return alerts.asked().size() == before + answers.size(); });
        };
        QVERIFY(choose({ "取消" }));
        QCOMPARE(alerts.lastMessage(), "「Tool」正在工作，要更新吗？");
        alerts.answerNext("取消");
        window.model().toggleEnabledTapped.send(toolId);
        QTRY_COMPARE(alerts.lastMessage(), "「Tool」正在工作，要禁用吗？");
        const auto script = Plugin::installed(toolId)->installPath + "/main.lua";
        // The extra newline changes the file but not what the script does, which gives the reload
        // something new to read.
        Files::replaceContents(script, Files::contents(script) + "\n");
        alerts.answerNext("取消");
        window.shown<QPushButton>("重新加载")->click();
        QTRY_COMPARE(alerts.lastMessage(), "「Tool」正在工作，要重新加载吗？");
        // After three refusals the original call must still be running.
        QVERIFY(host.isAtWork(toolId));
        QVERIFY(choose({ "更新", "确定" }));
        QCOMPARE(alerts.lastMessage(), "插件已更新");
        // Unloading comes before the wait, which could otherwise last as long as the sleep in
        // "go". Waiting here makes sure that the posted call has returned before the test goes on.
        inBackground([&] {
            host.unloadPluginEnvironment(toolId);
            end.wait();
        });
        QTRY_VERIFY(!host.isAtWork(toolId));

        // A timer may go on when the function has returned.
        inBackground([&] { host.executePlugin(toolId, "begin", {}, {}, "user"); });
        QVERIFY(host.isAtWork(toolId));
        inBackground([&] { host.executePlugin(toolId, "end", {}, {}, "user"); });
        QTRY_VERIFY(!host.isAtWork(toolId));

        // Waits for the dialog and types one letter into its first input, so that there is
        // something to lose. False means that the dialog never appeared.
        const auto fillIn = [](const QString& title) {
            if (!comesTrue([&] { return UserActs::openDialog(title) != nullptr; }))
                return false;
            QTest::keyClicks(UserActs::openDialog(title)->findChild<QLineEdit*>(), "A");
            return true;
        };
        // It stays open, but the old version stores what is in it.
        inBackground([&] { host.executePlugin(toolId, "show", {}, {}, "user"); });
        QVERIFY(fillIn("Notes"));
        source.set("version", "3.0.0");
        QVERIFY(choose({ "更新", "确定" }));
        // The update produced two alerts, the question and then the closing message, so the
        // question is the last but one.
        QCOMPARE(alerts.asked().at(alerts.asked().size() - 2).detail,
            "在它的表单里填写的内容可能不会进入新版本。");
        const auto loss = QString("在它的表单里填写的内容会丢失。");
        alerts.answerNext("取消");
        window.model().toggleEnabledTapped.send(toolId);
        QTRY_COMPARE(alerts.asked().last().detail, loss);
        UserActs::openDialog("Notes")->reject();
        // Once the form is closed, nothing would be lost any more and the host's text for it is
        // empty.
        QTRY_COMPARE(host.lossAtEnd(toolId), "");

        const Answer<bool> answered;
        // This call returns only when its form is closed. It is therefore posted, and the form is
        // rejected below before the answer is awaited.
        GlobalQueue::post([&host, answered] {
            host.executePlugin(toolId, "ask", {}, {}, "user");
            answered.give(true);
        });
        QVERIFY(fillIn("Marks"));
        source.set("version", "4.0.0");
        QVERIFY(choose({ "取消" }));
        QCOMPARE(alerts.asked().last().detail, loss);
        UserActs::openDialog("Marks")->reject();
        inBackground([&] { answered.wait(); });
    }

    // A resident plugin has to go on with its state while other things happen around it: an error
    // in a handler, a check for updates, a refresh, the installation of another plugin. Taking
    // back a permission, in contrast, does start it afresh.
    void aResidentPluginStaysAlive()
    {
        const QString id = "com.example.resident";
        PluginSource source(id);
        // The timer adds one to a counter every tenth of a second and creates a table named after
        // it, so the number of tables shows whether the database still works. "state" returns four
        // numbers: counter, tables, icons and shortcuts.
        source.write("main.lua", R"lua(
            local Resident = Plugin:extend()
            function Resident:onLoad()
                self.count = 0
                self.database = app.database.open(app.context.dataDirectory() .. "/a.db")
                self.icon = app.statusbar.create { title = "Resident" }
                app.hotkey.bind({ "cmd", "alt" }, "p", function() end)
                app.timer.start(0.1, function()
                    self.count = self.count + 1
                    self.database:execute("CREATE TABLE IF NOT EXISTS t" .. self.count .. " (a)")
                end)
            end
            function Resident:init()
                self:registerHandler("state", function()
                    return { self.count or 0, self.database and #self.database:tables() or 0,
                        #app.statusbar.list(), #(app.hotkey.list() or {}) }
                end)
                self:registerHandler("fail", function() error("Please select something.", 0) end)
            end
            return Resident)lua");
        const QStringList permissions { "database", "statusbar", "hotkey", "timer" };
        source.set("type", "resident");
        source.set("menus", Value::list({}));
        source.set("permissions", permissions);
        // The consents are stored before the installation, so that onLoad can already use the
        // database, the icon, the shortcut and the timer.
        for (const auto& permission : permissions)
            PluginConsentManager::shared().setConsent(id, permission, true);
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });

        // Turns an error from the plugin into a value, so that a caller can read its text or
        // simply try again.
        const auto run = [&](const char* entry) {
            return inBackground([&] {
                return Outcome<Value>::of([&] {
                    return LuaPluginManager::shared().executePlugin(id, entry, {}, {}, "user");
                });
            });
        };
        int count = 0;
        /// How many icons and shortcuts it has, if it counts on from where it was.
        const auto state = [&](int before) {
            // state(0) waits until the counter is at least 3, remembers it in count and returns,
            // for example, "1 1 1": tables stored, one icon, one shortcut. A later state(count)
            // needs the counter to get more than 2 beyond that. An empty string means that it
            // didn't.
            Value::List values;
            if (!comesTrue([&] {
                    // Fails while the news of the installation load it anew.
                    const auto answer = run("state");
                    values = answer ? *answer.value().list() : Value::List();
                    return answer && values[0].integer() > before + 2;
                }))
                return QString();
            count = int(values[0].integer().value());
            // The counter goes up before its table is created, so one table may still be missing:
            // with a counter of 5, four tables are enough.
            const bool isStored = values[1].integer().value() >= count - 1;
            return QString("%1 %2 %3")
                .arg(isStored)
                .arg(values[2].integer().value())
                .arg(values[3].integer().value());
        };
        ScriptedAlerts alerts;
        Window window;
        window.controller.selectPlugin(id);
        QTRY_VERIFY(window.model().selectedItem.value());
        QCOMPARE(state(0), "1 1 1");

        // Level 0 in the script's error() keeps Lua from putting a file and line before the
        // message, so the text can be compared exactly.
        QCOMPARE(run("fail").errorText(), "Please select something.");
        QCOMPARE(state(count), "1 1 1");
        window.model().checkUpdatesTapped.send({});
        QTRY_VERIFY(window.model().checkUpdatesState.value().isEnabled);
        QCOMPARE(state(count), "1 1 1");
        window.model().refreshTapped.send({});
        const PluginSource other;
        inBackground([&] { PluginManager::shared().installPlugin(other.folder()); });
        QCOMPARE(state(count), "1 1 1");

        const auto before = count;
        // An action asks for what has been taken back.
        alerts.answerAll("拒绝");
        window.consent("hotkey")->click();
        // A counter below the earlier one shows that the plugin was loaded anew. That is why the
        // next check starts from 0 again and not from count.
        QTRY_VERIFY(run("state").value().list()->at(0).integer() < before);
        // Only the shortcut is gone; the database and the icon still work after the permission was
        // taken back.
        QCOMPARE(state(0), "1 1 0");
        window.consent("hotkey")->click();
        QTRY_VERIFY(run("state").value().list()->at(3) == Value(1));
        QCOMPARE(state(0), "1 1 1");
    }

    void installsAndUpdatesFromTheStore()
    {
        PluginSource source;
        source.set("permissions", Value::list({ "file" }));
        // The listing claims that no permission is needed, but the package wants "file". This
        // installation must end with a message that it was cancelled and leave no files behind.
        offer(source, R"({"permissions": []})");
        ScriptedAlerts alerts;
        alerts.answerAll("确定");
        Window window;
        window.model().categorySelected.send(PluginDisplayCategory::All);
        QTRY_COMPARE(window.rows(), QStringList("Tool 未安装"));
        window.select(0);
        window.table().setFocus();
        // The key is sent to the window and finds its way to the focused widget, so the window has
        // to be active and the table focused before Enter can install the selected row.
        QVERIFY(QTest::qWaitForWindowActive(window.controller.view()));
        QTest::keyClick(window.controller.view()->windowHandle(), Qt::Key_Enter);
        QTRY_COMPARE(alerts.lastMessage(), "安装已取消");
        QTRY_VERIFY(hasLeftNothing());

        offer(source);
        window.model().retryStoreLoad();
        // Waits for the reloaded list, which now names the one permission. Clicking before that
        // would act on the earlier listing.
        QTRY_VERIFY(window.model().displayItem(toolId)->storeItem->permissions->size() == 1);
        auto* install = window.shown<QPushButton>("安装");
        install->setFocus();
        // Remembered before the click, because afterwards the button may be gone and its place
        // taken by something else.
        const auto place = install->mapTo(window.controller.view(), install->rect().center());
        install->click();
        QTRY_COMPARE(window.rows(), QStringList("Tool 已启用"));
        // A second click there must not disable or uninstall it.
        QVERIFY(!qobject_cast<QAbstractButton*>(window.controller.view()->childAt(place)));
        QTRY_COMPARE(window.controller.view()->focusWidget(), &window.table());
        QVERIFY(window.shown<QCheckBox>("启用")->isChecked());

        source.set("version", "1.1.0");
        offer(source, R"({"changelog": "Faster"})");
        window.model().checkUpdatesTapped.send({});
        QTRY_COMPARE(window.rows(), QStringList("Tool 可更新"));
        QTRY_VERIFY(window.shown<QLabel>("Faster"));
        window.shown<QPushButton>("更新")->click();
        QTRY_COMPARE(window.rows(), QStringList("Tool 已启用"));
        QTRY_VERIFY(window.shown<QLabel>("1.1.0"));
        // This one alert is the cancelled installation from the beginning. Neither the
        // installation with a truthful listing nor the update asked or reported anything.
        QCOMPARE(alerts.asked().size(), 1);
        window.model().categorySelected.send(PluginDisplayCategory::Updatable);
        QVERIFY(window.shown<QLabel>("没有可更新的插件"));
    }

    /// The program may have run for weeks since the window was first opened.
    void looksForUpdatesWhenItOpensAgain()
    {
        PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        offer(source);
        Window window;
        // Waits until the first check has its result, so that it can't still be under way when the
        // newer version is offered.
        QTRY_VERIFY(PluginManager::shared().cachedUpdate(toolId));
        QTRY_COMPARE(window.rows(), QStringList("Tool 已启用"));

        window.controller.view()->hide();
        source.set("version", "1.1.0");
        offer(source);
        // With the earlier result gone, the row can turn to 可更新 only through a new check, started
        // by showing the view again.
        PluginManager::shared().clearUpdateCache();
        window.controller.view()->show();
        QTRY_COMPARE(window.rows(), QStringList("Tool 可更新"));
    }

    // Uses a controller with a clock that the test moves by hand, in place of the Window helper.
    // The first load finds nothing, and the plugin is offered only afterwards, so it can appear
    // only through a second load.
    void asksTheStoreAgainWhenTheListIsOld()
    {
        ManualClock clock;
        PluginManagerSplitViewController controller(clock);
        const auto& model = controller.list().viewModel();
        const auto isLoaded
            = [&] { return model.storeLoadingState.value().kind == StoreLoadingState::Loaded; };
        controller.view()->show();
        QTRY_VERIFY(isLoaded());
        QVERIFY(!model.displayItem(toolId));
        offer(PluginSource());

        // After 59 minutes the list still counts as loaded. One minute more makes 60, and showing
        // the view starts a new load, so right after it the list isn't loaded.
        for (const auto minutes : { 59, 1 }) {
            controller.view()->hide();
            clock.advance(std::chrono::minutes(minutes));
            controller.view()->show();
            QCOMPARE(isLoaded(), minutes == 59);
        }
        QTRY_VERIFY(model.displayItem(toolId));
    }

    /// What the store delivers instead of version 1.1.0 of the tool, and what becomes of it.
    void takesOnlyWhatWasOffered_data()
    {
        QTest::addColumn<QString>("id");
        QTest::addColumn<QString>("version");
        // An empty refusal means that the package is accepted; otherwise it is the exact text of
        // the alert.
        QTest::addColumn<QString>("refusal");

        QTest::newRow("newer") << toolId << "1.2.0" << QString();
        QTest::newRow("older") << toolId << "1.0.5"
                               << "安装包中是较旧的版本 1.0.5，而不是 1.1.0。";
        QTest::newRow("another plugin")
            << "com.example.other"
            << "1.1.0"
            << "这是另一个插件：「com.example.other」，而不是「com.example.tool」。";
    }
    // Tries the same package twice, first as a new installation and then as an update of version
    // 1.0.0. Both ways must accept or refuse it for the same reason.
    void takesOnlyWhatWasOffered()
    {
        QFETCH(QString, id);
        QFETCH(QString, version);
        QFETCH(QString, refusal);
        PluginSource source(id);
        source.set("version", version);
        source.set("permissions", Value::list({ "shell" }));
        // The list promises 1.1.0 whatever the package contains, and the address is built from the
        // package's own id. As the listing doesn't tell the permissions, an acceptable package
        // leads to a question about "shell" before it is installed.
        offer(source,
            R"({"version": "1.1.0", "permissions": null, "download_url": "/files/)" + id.toUtf8()
                + R"(.vkx"})");
        ScriptedAlerts alerts;
        alerts.answerAll("确定");
        Window window;
        window.model().categorySelected.send(PluginDisplayCategory::All);
        QTRY_VERIFY(window.model().displayItem(toolId));
        // Sends the wish and returns the reason for a refusal, or an empty string if the
        // permission was asked for, which happens only with an acceptable package. The detail
        // starts with the plugin's name and a blank line, so the text after the first blank line
        // is the reason.
        const auto outcome = [&](const auto& tapped, const auto& wish) {
            const auto before = alerts.asked().size();
            // A new permission is asked for before anything is installed.
            if (refusal.isEmpty())
                alerts.answerNext("安装");
            tapped.send(wish);
            if (!comesTrue([&] { return alerts.asked().size() > before; }))
                return QString();
            // Below the plugin's name.
            return alerts.lastMessage() == "权限确认"
                ? QString()
                : alerts.asked().last().detail.section("\n\n", 1);
        };
        const auto installed = [] {
            const auto plugin = PluginManager::shared().getPlugin(toolId);
            return plugin ? plugin->version : QString();
        };
        QCOMPARE(outcome(window.model().installPluginTapped, window.model().displayItem(toolId)),
            refusal);
        QTRY_COMPARE(installed(), refusal.isEmpty() ? version : QString());

        const PluginSource old;
        inBackground([&] {
            // An accepted package has been installed by the first half. It is removed, so that the
            // second half starts from 1.0.0 in every row.
            if (refusal.isEmpty())
                PluginManager::shared().uninstallPlugin(toolId);
            PluginManager::shared().installPlugin(old.folder());
        });
        const PluginUpdateInfo update { toolId, "1.0.0", "1.1.0", "/files/" + id + ".vkx" };
        QCOMPARE(outcome(window.model().updatePluginTapped, update), refusal);
        // 1.0.5 is newer than the installed 1.0.0 but older than the promised 1.1.0, and so it is
        // refused here too.
        QTRY_COMPARE(installed(), refusal.isEmpty() ? version : "1.0.0");
    }

    /// Another author has chosen the id of the user's own plugin.
    void asksBeforeTheStoreReplacesAnotherPlugin()
    {
        PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        source.set("name", "Hammer");
        source.set("version", "1.1.0");
        offer(source);
        ScriptedAlerts alerts;
        alerts.answerNext("取消");
        Window window;
        const PluginUpdateInfo update { toolId, "1.0.0", "1.1.0", "/files/" + toolId + ".vkx" };
        window.model().updatePluginTapped.send(update);
        QTRY_COMPARE(alerts.asked().size(), 1);
        QCOMPARE(alerts.lastMessage(), "替换「Tool」？");
        // Declining the question leaves the user's own plugin as it was.
        QCOMPARE(PluginManager::shared().getPlugin(toolId)->version, "1.0.0");

        // The same one may have learnt the user's language.
        Files::makeFolder(source.folder() + "/locales");
        // Only the German translation still has the installed name "Tool"; the other two say
        // "Screwdriver". One common name is enough for it to count as the same plugin, so the
        // update runs without a question and the number of alerts stays at one.
        source.write("locales/de.json", R"({"name": "Tool"})");
        for (const auto* language : { "en", "zh-Hans" })
            source.write(
                QStringLiteral("locales/%1.json").arg(language), R"({"name": "Screwdriver"})");
        source.set("name", "{{name}}");
        offer(source);
        window.model().updatePluginTapped.send(update);
        QTRY_COMPARE(PluginManager::shared().getPlugin(toolId)->version, "1.1.0");
        QCOMPARE(alerts.asked().size(), 1);

        // Nor does an unsigned one take the place of a signed one unasked.
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
        source.set("version", "1.2.0");
        Files::remove(source.folder() + "/plugin.sig");
        offer(source);
        const StoreServer careless(m_offered.path(), { .isSigning = false });
        // The store service still points to the first server, so the package from this one needs a
        // complete address and not just a path.
        const auto address = QUrl(careless.address()).resolved("/files/" + toolId + ".vkx");
        alerts.answerNext("取消");
        window.model().updatePluginTapped.send({ toolId, "1.1.0", "1.2.0", address.toString() });
        QTRY_COMPARE(alerts.asked().size(), 2);
        // The question uses the name that the last update brought along, not the original one.
        QCOMPARE(alerts.lastMessage(), "替换「Screwdriver」？");
        // Set back for the tests that follow, since the verifier is shared.
        PluginSignatureVerifier::shared().setAllowUnsignedPlugins(false);
    }

    // A store that never answers may hold up only the categories that need it. The loading text
    // belongs to the full list and must be gone as soon as the installed plugins are chosen.
    void staysUsableWhileTheStoreIsSilent()
    {
        const StoreServer server(m_offered.path(), { .fault = StoreServer::Fault::Silence });
        PluginStoreService store({ .baseURL = server.address() });
        const Substitute<PluginStoreService> substitute(store);
        const PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        Window window;
        QTRY_COMPARE(window.rows().size(), 1);
        window.model().categorySelected.send(PluginDisplayCategory::All);
        QTRY_VERIFY(window.shown<QLabel>("正在加载插件商店..."));
        window.model().categorySelected.send(PluginDisplayCategory::Installed);
        QVERIFY(!window.shown<QLabel>("正在加载插件商店..."));
        QVERIFY(!ProgressHUD::overlay(window.controller.view()));
    }

    // A failed reload has to be reported, but the rows from the last successful one stay.
    void tellsThatTheListIsStillTheOldOne()
    {
        offer(PluginSource());
        // Kept in an optional so that the server can be stopped in the middle of the test, after
        // its list has been loaded.
        std::optional<StoreServer> server(std::in_place, m_offered.path());
        PluginStoreService store({ .baseURL = server->address() });
        const Substitute<PluginStoreService> substitute(store);
        ScriptedAlerts alerts;
        alerts.answerAll("确定");
        Window window;
        window.model().categorySelected.send(PluginDisplayCategory::All);
        QTRY_COMPARE(window.rows().size(), 1);
        server.reset();
        window.shown<QPushButton>("重新加载")->click();
        QTRY_COMPARE(alerts.lastMessage(), "无法加载插件商店");
        QCOMPARE(window.rows().size(), 1);
    }

    void staysUsableDuringADownload()
    {
        offer(PluginSource());
        // A package takes an hour to arrive, so the download is under way for the whole test.
        const StoreServer server(m_offered.path(), { .packageTime = std::chrono::hours(1) });
        PluginStoreService store({ .baseURL = server.address() });
        const Substitute<PluginStoreService> substitute(store);
        Window window;
        QTRY_VERIFY(window.model().displayItem(toolId));
        // The second click of a double click.
        for (int click = 0; click < 2; ++click)
            window.model().installPluginTapped.send(window.model().displayItem(toolId));
        // Two requests must give one progress overlay in the detail pane and one entry in the
        // temporary folder. An overlay over the whole view would block the list as well.
        QCOMPARE(ProgressHUD::allOverlays(window.controller.detail().view()).size(), 1);
        QVERIFY(!ProgressHUD::overlay(window.controller.view()));
        QCOMPARE(Files::list(AppPaths::tmpDirectory()).size(), 1);
    }

    void opensThePanelWithADroppedPackage()
    {
        const PluginSource source;
        ScriptedFilePanels panels;
        Window window;
        // Drops the package on the widget and returns the path with which the file panel was
        // opened, or an empty string if no panel came up. A drop only preselects the package; the
        // user still confirms it in the panel.
        const auto chosenAfterDrop = [&](QWidget* target, const QString& package) {
            UserActs::drop(target, { package });
            return panels.asked().isEmpty() ? QString() : panels.asked().last().selectedPath;
        };
        QTRY_VERIFY(window.shown<QLabel>("没有安装插件"));
        QCOMPARE(chosenAfterDrop(window.shown<QLabel>("没有安装插件"), source.folder()),
            source.folder());
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        QTRY_COMPARE(window.rows().size(), 1);
        const auto archive = source.packed();
        // Drops on an item view arrive at its viewport, so that is the target here and not the
        // table itself.
        QCOMPARE(chosenAfterDrop(window.table().viewport(), archive), archive);
    }

    void tellsWhyTheListIsEmpty_data()
    {
        QTest::addColumn<QString>("address");
        QTest::addColumn<bool>("canRetry");
        // Nothing is expected to listen on this port of the local machine, so the connection fails
        // without any outside network.
        QTest::newRow("unreachable store") << "http://127.0.0.1:1" << true;
        QTest::newRow("no store") << "" << false;
    }
    void tellsWhyTheListIsEmpty()
    {
        QFETCH(QString, address);
        PluginStoreService store { { .baseURL = address } };
        Substitute<PluginStoreService> substitute { store };
        Window window;
        QTRY_VERIFY(window.shown<QLabel>("没有安装插件"));
        QVERIFY(!window.shown<QPushButton>("重试"));
        window.model().checkUpdatesTapped.send({});
        QTRY_VERIFY(ProgressHUD::overlay(window.controller.view()));
        // The overlay's accessible name carries the message that a sighted user reads: there are
        // no plugins to check.
        QCOMPARE(ProgressHUD::overlay(window.controller.view())->accessibleName(), "没有安装插件");

        auto* categories = window.controller.view()->findChild<QListWidget*>();
        categories->setCurrentRow(3);
        auto* rows = categories->viewport();
        // A click on the blank space below the last category must not clear the selection, or the
        // list would belong to no category.
        QTest::mouseClick(rows, Qt::LeftButton, {}, rows->rect().bottomLeft());
        QCOMPARE(categories->selectedItems(), { categories->item(3) });
        QTRY_VERIFY(window.shown<QLabel>("无法加载插件商店"));
        auto* retry = window.shown<QPushButton>("重试");
        QTEST(retry != nullptr, "canRetry");
        if (!retry) {
            // Without a store the installed ones are all there are.
            const PluginSource source;
            inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
            QTRY_COMPARE(window.rows().size(), 1);
            // No answer is scripted, because reloading without a store is expected to raise no
            // alert.
            const ScriptedAlerts none;
            window.shown<QPushButton>("重新加载")->click();
            QTest::keyClicks(window.controller.list().view()->findChild<QLineEdit*>(), "zzz");
            QTRY_VERIFY(window.shown<QLabel>("没有匹配的插件"));
            return;
        }
        retry->setFocus();
        retry->click();
        QTRY_VERIFY(window.shown<QLabel>("无法加载插件商店"));
        // The second failure must keep the very same button with its focus, so that someone using
        // the keyboard can try once more.
        QCOMPARE(window.controller.view()->focusWidget(), retry);
    }

    /// The signature covers no pictures, so anybody can put it there.
    void anIconThatIsNoFileHoldsNothingUp()
    {
        const auto pipe = m_container.path("icon.png");
        // Opening a named pipe for reading waits until somebody writes to it, and here nobody
        // does. An icon view that opened it like a picture would hang, while this one must still
        // draw something.
        QCOMPARE(mkfifo(qPrintable(pipe), 0600), 0);
        PluginIconView icon(32, 0);
        icon.setIcon(pipe, {});
        QVERIFY(!icon.grab().isNull());
    }

    void switchesAndFollowsChanges()
    {
        const PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        Window window;
        // Before there is any row.
        window.controller.selectPlugin(toolId);
        QTRY_VERIFY(window.model().selectedItem.value());
        QVERIFY(window.table().selectionModel()->isRowSelected(0));
        window.shown<QPushButton>("卸载")->setFocus();
        // No name matches this, so the row disappears and the selection with it.
        window.model().searchKeywordInput.send("hidden by this");
        QVERIFY(!window.model().selectedItem.value());
        window.controller.selectPlugin(toolId);
        // The row can be selected only if choosing the plugin has also lifted the search that hid
        // it. The focus moves from the button in the detail pane to the table.
        QVERIFY(window.table().selectionModel()->isRowSelected(0));
        QCOMPARE(window.controller.view()->focusWidget(), &window.table());

        window.shown<QCheckBox>("启用")->click();
        QTRY_COMPARE(window.rows(), QStringList("Tool 已禁用"));
        QVERIFY(!window.shown<QCheckBox>("启用")->isChecked());

        // A plugin that the host would never load isn't enabled.
        const auto script = AppPaths::pluginsDirectory() + '/' + toolId + "/main.lua";
        Files::replaceContents(script, "return {}");
        ScriptedAlerts alerts;
        alerts.answerAll("确定");
        QVERIFY(window.choose("启用"));
        QTRY_COMPARE(alerts.lastMessage(), "切换插件失败");
        // The failed attempt must not leave the row looking enabled.
        QCOMPARE(window.rows(), QStringList("Tool 已禁用"));

        // Removed behind the window's back, the plugin has to vanish from both the list and the
        // selection.
        inBackground([] { PluginManager::shared().uninstallPlugin(toolId); });
        QTRY_COMPARE(window.rows(), QStringList());
        QTRY_VERIFY(!window.model().selectedItem.value());
    }

    // Buttons disappear or are disabled while they have the focus. Each time the focus must end up
    // where the next key press does no harm and is of use.
    void keepsTheKeyboardsPlace()
    {
        const PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        Window window;
        QVERIFY(QTest::qWaitForWindowActive(window.controller.view()));
        QTRY_COMPARE(window.rows().size(), 1);
        window.table().setFocus();
        QTest::keyClick(&window.table(), Qt::Key_Down);
        QVERIFY(window.table().selectionModel()->isRowSelected(0));

        ScriptedAlerts alerts;
        alerts.answerNext("卸载");
        auto* uninstall = window.shown<QPushButton>("卸载");
        uninstall->setFocus();
        // As on a desktop.
        uninstall->setAutoDefault(true);
        // A push button reacts to Return only when it is a default or auto-default one, hence the
        // setting above. The key is sent to the window, so it acts on the focused button.
        QTest::keyClick(window.controller.view()->windowHandle(), Qt::Key_Return);
        QTRY_VERIFY(window.shown<QLabel>("没有安装插件"));
        // A button would be pressed by the next Return.
        auto* search = window.controller.list().view()->findChild<QLineEdit*>();
        QTRY_COMPARE(window.controller.view()->focusWidget(), search);

        auto* check = window.shown<QPushButton>("检查更新");
        check->setFocus();
        check->click();
        // Qt takes the focus from a widget that is disabled, so it has to be given back when the
        // check is finished.
        QVERIFY(!check->isEnabled());
        QTRY_VERIFY(check->isEnabled());
        QCOMPARE(window.controller.view()->focusWidget(), check);

        // Who has searched for it is about to search for the next one.
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        QTRY_COMPARE(window.rows().size(), 1);
        search->setText("tool");
        window.select(0);
        alerts.answerNext("卸载");
        window.shown<QPushButton>("卸载")->click();
        // The search text is still there, so the empty list says that nothing matches, not that
        // nothing is installed.
        QTRY_VERIFY(window.shown<QLabel>("没有匹配的插件"));
        QTRY_COMPARE(window.controller.view()->focusWidget(), search);
    }

    // Offers 26 plugins, one for each letter and without a store.json, which is more than fits
    // into the window. A new search or category must then start at the top.
    void showsTheFirstOfOtherRows()
    {
        for (const auto letter : QString("abcdefghijklmnopqrstuvwxyz"))
            Files::copy(PluginSource(QString("com.example.") + letter).folder(),
                m_offered.filePath(letter));
        Window window;
        window.model().categorySelected.send(PluginDisplayCategory::All);
        QTRY_COMPARE(window.rows().size(), 26);
        const auto isAtTop = [&] { return window.table().verticalScrollBar()->value() == 0; };
        window.table().scrollToBottom();
        QVERIFY(!isAtTop());
        // Every id contains this text, so the rows stay the same 26. The table has to go back to
        // the top even though its contents haven't changed, and the same holds for the category
        // below.
        window.model().searchKeywordInput.send("com.example");
        QVERIFY(isAtTop());
        window.table().scrollToBottom();
        window.model().categorySelected.send(PluginDisplayCategory::Other);
        QCOMPARE(window.rows().size(), 26);
        QVERIFY(isAtTop());
    }

    // A width that the user has set is kept apart from the width a narrow window allows. At 930
    // the author column shrinks below 160, and at 1400 it must return to 160 instead of staying at
    // the squeezed width.
    void keepsTheWidthsOfColumns()
    {
        const auto author = PluginTableModel::Author;
        {
            Window window;
            auto& columns = *window.table().header();
            window.controller.view()->resize(1400, 600);
            for (const auto column : { PluginTableModel::Status, PluginTableModel::Author })
                columns.resizeSection(column, 160);
            window.controller.view()->resize(930, 600);
            QVERIFY(columns.sectionSize(author) < 160);
            window.controller.view()->resize(1400, 600);
            QCOMPARE(columns.sectionSize(author), 160);
        }
        // The first window has been destroyed at the end of its block, so the width can only come
        // from what was stored.
        Window next;
        next.controller.view()->resize(1400, 600);
        QCOMPARE(next.table().header()->sectionSize(author), 160);
    }

    // Two entries of the list give the same id, so the id alone doesn't identify a row. Selecting
    // the second must not jump back to the first.
    void selectsEitherOfTwoListingsOfAPlugin()
    {
        Files::replaceContents(
            m_offered.filePath("store.json"), R"({"a": {"id": "same"}, "b": {"id": "same"}})");
        Window window;
        window.model().categorySelected.send(PluginDisplayCategory::All);
        QTRY_COMPARE(window.rows().size(), 2);
        window.select(1);
        QVERIFY(window.table().selectionModel()->isRowSelected(1));
    }

    // Reads the manifest from both a folder and a packed file, and installs against an empty one
    // to see that undeclared permissions are refused.
    void packagesTellWhatTheyAskFor()
    {
        PluginSource source;
        source.set("name", "{{name}}");
        source.set("permissions", Value::list({ "shell" }));
        Files::makeFolder(source.folder() + "/locales");
        source.write("locales/en.json", R"({"name": "Useful\n\ntool"})");
        source.sign();
        for (const auto& package : { source.folder(), source.packed() }) {
            const auto manifest = PackageManifest::read(package);
            QVERIFY(manifest);
            // The line breaks in the translated name become a single space. Alerts separate the
            // name from the text below by a blank line, so a name with its own blank line could
            // pass for part of that text.
            QCOMPARE(manifest->name, "Useful tool");
            QCOMPARE(*manifest->permissions, QStringList("shell"));
            // The empty manifest stands for what the user was shown. The package wants "shell",
            // which isn't in it, so the installation throws.
            QVERIFY_THROWS_EXCEPTION(PluginPermissionError,
                PluginManager::shared().installPlugin(package, PackageManifest()));
        }
        // A package that doesn't exist gives an empty result and no exception, unlike the full
        // disk below.
        QVERIFY(!PackageManifest::read(source.path("nothing.zip")));
        QTRY_VERIFY(hasLeftNothing());

        // An update of one that lacks the translation is still the same plugin.
        source.set("name", "{{untranslated}}");
        const auto untranslated = PackageManifest::read(source.folder());
        QVERIFY(untranslated->sharesName(*untranslated));

        // The file system may hold one inode, which its root directory already takes, so no file
        // can be created on it.
        const MemoryDisk disk("nr_inodes=1");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        const auto package = source.packed();
        const auto place = m_container.path("tmp");
        // The temporary folder is swapped for a link to the full disk. Reading must now throw a
        // FileError, so that a lack of space isn't mistaken for a broken package.
        Files::move(place, place + " before");
        Files::makeLink(place, disk.path());
        QVERIFY_THROWS_EXCEPTION(FileError, PackageManifest::read(package));
        // The other tests use the same container, so the real folder is put back.
        Files::remove(place);
        Files::move(place + " before", place);
    }

    void settings_data()
    {
        QTest::addColumn<QByteArray>("field");
        QTest::addColumn<QByteArray>("stored");
        QTest::addColumn<QString>("shown");
        QTest::addColumn<QByteArray>("saved");

        // "own" isn't a field of the form. It must still be in the file after saving.
        QTest::newRow("key") << QByteArray(R"("key": "a")") << QByteArray(R"({"a": "1", "own": 2})")
                             << "1" << QByteArray(R"({"a":"new","own":2})");
        QTest::newRow("id") << QByteArray(R"("id": "b")") << QByteArray(R"({"b": "1"})") << "1"
                            << QByteArray(R"({"b":"new"})");
        // With both given, the value is read from "a" as long as there is none under "b", but it
        // is saved under "b". The old entry stays untouched.
        QTest::newRow("both") << QByteArray(R"("id": "b", "key": "a")")
                              << QByteArray(R"({"a": "1"})") << "1"
                              << QByteArray(R"({"a":"1","b":"new"})");
        // A file that can't be parsed counts as empty: the form shows the default, and saving
        // replaces the file.
        QTest::newRow("unreadable file") << QByteArray(R"("key": "a")") << QByteArray("{")
                                         << "default" << QByteArray(R"({"a":"new"})");
    }
    void settings()
    {
        QFETCH(QByteArray, field);
        QFETCH(QByteArray, stored);
        // The row's field text completes the JSON object that is left open after the default, so
        // it has to be one or more members without a trailing comma.
        const InstalledPlugin installed("com.example.settings", {},
            R"(, "settings": {"title": "Form", "fields": [{"type": "text", "label": "A",
                "default": "default", )"
                + field + "}]}");
        // Each row, and several later tests, use the same plugin id with other fields. Without
        // this the form could be built from an earlier manifest.
        PluginConfigCache::shared().invalidateAll();
        const auto file = AppPaths::pluginDataDirectory(installed.plugin.id) + "/settings.json";
        Files::replaceContents(file, stored);

        PluginSettingsWindow::show(installed.plugin, nullptr);
        auto* form = UserActs::openDialog("Form");
        QVERIFY(form);
        auto* text = form->findChild<QLineEdit*>();
        QTEST(text->text(), "shown");
        text->setText("new");
        form->accept();
        QTEST(Json::text(Json::parse(Files::contents(file))).toUtf8(), "saved");
    }

    void settingsFormDoesWithoutWhatAnEarlierVersionHasStored()
    {
        const InstalledPlugin installed("com.example.updated", {},
            R"(, "settings": {"title": "Form", "fields": [
                {"type": "number", "label": "A", "key": "text", "default": 5},
                {"type": "text", "label": "A", "key": "number", "default": "a"},
                {"type": "checkbox", "label": "A", "key": "choice", "default": true},
                {"type": "select", "label": "A", "key": "option", "options": ["a", "b", "c"],
                    "default": "b"},
                {"type": "select", "label": "A", "key": "same", "options": ["a", "b", "c"],
                    "default": "b"},
                {"type": "dropzone", "label": "A", "key": "folder"}]})");
        PluginConfigCache::shared().invalidateAll();
        auto settings = installed.plugin.settings();
        // Each stored value fits its field badly, except "same". "many" is no number and gives way
        // to the default 5, the number 7 becomes the text "7", "on" ends up as true, "gone" is no
        // option and turns into "b", "c" is kept, and the empty folder text becomes an empty list.
        settings.saveAll({ { "text", "many" }, { "number", 7 }, { "choice", "on" },
            { "option", "gone" }, { "same", "c" }, { "folder", "" } });
        PluginSettingsWindow::show(installed.plugin, nullptr);
        auto* form = UserActs::openDialog("Form");
        QVERIFY(form);
        form->accept();
        QCOMPARE(Value(installed.plugin.settings().loadAll()),
            Value::dictionary({ { "text", 5.0 }, { "number", "7" }, { "choice", true },
                { "option", "b" }, { "same", "c" }, { "folder", Value::List() } }));
    }

    // Only the second field is edited. On saving, the untouched one keeps what the plugin wrote
    // while the form was open, and the edited one takes the user's text although the plugin has
    // changed it too.
    void settingsFormLeavesWhatThePluginHasSetMeanwhile()
    {
        const InstalledPlugin installed("com.example.settings", {},
            R"(, "settings": {"title": "Form", "fields": [
                {"type": "text", "label": "A", "key": "a"},
                {"type": "text", "label": "B", "key": "b", "default": "b"}]})");
        PluginConfigCache::shared().invalidateAll();
        installed.plugin.settings().setValue("old", "a");
        PluginSettingsWindow::show(installed.plugin, nullptr);
        auto* form = UserActs::openDialog("Form");
        QVERIFY(form);
        installed.plugin.settings().setValue("by the plugin", "a");
        installed.plugin.settings().setValue("by the plugin", "b");
        form->findChildren<QLineEdit*>().last()->setText("by the user");
        form->accept();
        QCOMPARE(Value(installed.plugin.settings().loadAll()),
            Value::dictionary({ { "a", "by the plugin" }, { "b", "by the user" } }));
    }

    // A failed save must not cost the user what was typed: after the alert the form comes back
    // with its inputs, and a second attempt can succeed.
    void settingsFormReturnsWhenItIsNotSaved()
    {
        const InstalledPlugin installed("com.example.settings", {},
            R"(, "settings": {"title": "Form", "fields": [
                {"type": "text", "label": "A", "key": "a"},
                {"type": "number", "label": "B", "key": "b", "default": 3},
                {"type": "password", "label": "C", "key": "c"}]})");
        PluginConfigCache::shared().invalidateAll();
        const auto folder = AppPaths::pluginDataDirectory(installed.plugin.id);
        ScriptedAlerts alerts;
        alerts.answerNext("确定");
        PluginSettingsWindow::show(installed.plugin, nullptr);
        // Looks up the form on every use, because the one that comes back need not be the same
        // widget.
        const auto inputs = [] { return UserActs::openDialog("Form")->findChildren<QLineEdit*>(); };
        inputs()[0]->setText("mine");
        inputs()[1]->clear();
        inputs()[2]->setText("secret");
        // A plain file takes the place of the data folder, so settings.json can't be created
        // inside it.
        Files::remove(folder);
        Files::createFile(folder, "");
        UserActs::openDialog("Form")->accept();
        QTRY_COMPARE(alerts.asked().size(), 1);
        QTRY_VERIFY(UserActs::openDialog("Form"));
        // The cleared number is still empty and hasn't fallen back to its default of 3.
        QCOMPARE(inputs()[0]->text() + '|' + inputs()[1]->text() + '|' + inputs()[2]->text(),
            "mine||secret");
        Files::remove(folder);
        UserActs::openDialog("Form")->accept();
        // "b" is missing altogether: a number field left empty is saved neither as 0 nor as its
        // default.
        QCOMPARE(Value(installed.plugin.settings().loadAll()),
            Value::dictionary({ { "a", "mine" }, { "c", "secret" } }));
    }

    // Restoring settings closes an open form only if the stored values have changed since it was
    // opened. Otherwise saving it would put old values over the restored ones.
    void settingsFormGoesWithItsValues()
    {
        const InstalledPlugin installed("com.example.settings", {},
            R"(, "settings": {"title": "Form", "fields": [{"type": "text", "label": "A",
                "key": "a"}]})");
        PluginConfigCache::shared().invalidateAll();
        auto settings = installed.plugin.settings();
        settings.setValue("old", "a");
        PluginSettingsWindow::show(installed.plugin, nullptr);
        // Only the menus were restored.
        NotificationCenter::shared().post(Notifications::settingDidRestore);
        // Lets pending events run, so that a form about to close would be gone before the check.
        QTest::qWait(0);
        QVERIFY(UserActs::openDialog("Form"));
        settings.setValue("restored", "a");
        NotificationCenter::shared().post(Notifications::settingDidRestore);
        QTRY_VERIFY(!UserActs::openDialog("Form"));
    }

    void reloadShowsTheNewNameOfAPlugin()
    {
        InstalledPlugin installed("com.example.named");
        Window window;
        QTRY_COMPARE(window.rows().size(), 1);
        installed.write(
            "plugin.json", R"({"id": "com.example.named", "name": "Edited", "version": "1.0"})");
        window.model().refreshTapped.send({});
        // The row may be missing for a moment while the list reloads; value(0) then gives an empty
        // string and the check is repeated.
        QTRY_VERIFY(window.rows().value(0).startsWith("Edited "));
    }

    // The form outlasts a changed setting, the disabling of its plugin and even an update that
    // renames its field. Only the removal of the plugin closes it.
    void settingsFormGoesWithItsPlugin()
    {
        const InstalledPlugin installed("com.example.settings", {},
            R"(, "settings": {"title": "Form", "fields": [{"type": "text", "label": "A",
                "key": "a"}]})");
        const auto& id = installed.plugin.id;
        PluginConfigCache::shared().invalidateAll();
        PluginSettingsWindow::show(installed.plugin, nullptr);
        installed.plugin.settings().setValue("by the plugin", "a");
        PluginManager::shared().disablePlugin(id);
        QTest::qWait(0);
        QVERIFY(UserActs::openDialog("Form"));

        // Unsaved input is in the form when the update is announced, so closing it then would lose
        // the user's text.
        UserActs::openDialog("Form")->findChild<QLineEdit*>()->setText("by the user");
        const auto manifest = installed.plugin.installPath + "/plugin.json";
        Files::replaceContents(
            manifest, Files::contents(manifest).replace(R"("label": "A")", R"("label": "B")"));
        PluginConfigCache::shared().invalidateAll();
        PluginManager::postPluginChanged(PluginNotification::update, id);
        QTest::qWait(0);
        QVERIFY(UserActs::openDialog("Form"));
        PluginManager::shared().uninstallPlugin(id);
        QTRY_VERIFY(!UserActs::openDialog("Form"));
    }

    void tellsWhatTheDesktopLacks()
    {
        ScriptedDesktop desktop;
        ScriptedPrivacy privacy;
        const InstalledPlugin installed(
            "com.example.panel", {}, R"(, "permissions": ["statusbar", "hotkey"])");
        Window window;
        // The item is handed straight to the detail pane, so the list and its selection play no
        // part here.
        window.controller.detail().viewModel().displayItem.setValue(
            std::make_shared<PluginDisplayItem>(installed.plugin, PluginDisplayItem::Templates()));
        const QString noPanel = "这个桌面的面板不显示图标，也就看不到这个插件放在那里的内容。";
        QVERIFY(!window.shown<QLabel>(noPanel));
        // The hint follows the desktop at once, without the item being set again.
        desktop.panelShowsIcons.setValue(false);
        QVERIFY(window.shown<QLabel>(noPanel));
        desktop.panelShowsIcons.setValue(true);
        privacy.isAccessible.setValue(false);
        window.controller.detail().viewModel().displayItem.setValue(
            std::make_shared<PluginDisplayItem>(installed.plugin, PluginDisplayItem::Templates()));
        QVERIFY(window.shown<QLabel>(
            SystemPermissionChecker::obstacle(SystemCapability::Accessibility)));

        desktop.panelShowsIcons.setValue(false);
        const InstalledPlugin other("com.example.snippets");
        MenuTemplate snippet("Snippet", ActionType::plugin, /*builtin*/ false, /*sortOrder*/ 0);
        // This plugin asks for no permission, but its template goes into the status bar. If the
        // context menu shows it as well, it can be reached without the panel and there is no hint;
        // if not, the hint appears.
        for (const bool isForBothMenus : { true, false }) {
            snippet.showInStatusBar = true;
            snippet.showInContextMenu = isForBothMenus;
            window.controller.detail().viewModel().displayItem.setValue(
                std::make_shared<PluginDisplayItem>(other.plugin,
                    PluginDisplayItem::Templates { std::make_shared<MenuTemplate>(snippet) }));
            QCOMPARE(window.shown<QLabel>(noPanel) == nullptr, isForBothMenus);
        }
    }

    // Checks that the switches show the stored consents, follow changes made elsewhere, and write
    // back what the user clicks.
    void consents()
    {
        const InstalledPlugin installed(
            "com.example.consents", {}, R"(, "permissions": ["file", "shell", "applescript"])");
        const auto& id = installed.plugin.id;
        auto& consents = PluginConsentManager::shared();
        consents.setConsent(id, "applescript", true);
        Window window;
        const auto show = [&] {
            window.controller.detail().viewModel().displayItem.setValue(
                std::make_shared<PluginDisplayItem>(
                    installed.plugin, PluginDisplayItem::Templates()));
        };
        show();
        // It may have the keys when another plugin is installed.
        const QPointer box = window.consent("shell");
        show();
        QVERIFY(box);
        // The manifest lists "file", yet there is no switch for it.
        QVERIFY(!window.consent("file"));
        // No manifest lists it, but a function may have asked for it.
        QVERIFY(window.consent("login_item")->isHidden());
        consents.setConsent(id, "login_item", true);
        // Stands for the user coming back from another window, upon which the switches read the
        // consents again.
        Q_EMIT qApp->focusWindowChanged(nullptr);
        QVERIFY(!window.consent("login_item")->isHidden());
        QVERIFY(window.consent("login_item")->isChecked());
        QVERIFY(
            window.consent("applescript")->isChecked() && !window.consent("shell")->isChecked());
        // Clicking allows "shell", which had no consent, and takes back "applescript", which had
        // one. Taking back removes the entry instead of storing a refusal.
        window.consent("shell")->click();
        window.consent("applescript")->click();
        QCOMPARE(consents.consent(id, "shell"), std::optional(true));
        // It will be asked again.
        QCOMPARE(consents.consent(id, "applescript"), std::nullopt);

        // With the database closed, the next change can't be saved. The guard opens it again on
        // every way out of the test, because the tests and cleanup() after it share it.
        AppDatabase::shared().close();
        const auto reopen = qScopeGuard([] { AppDatabase::shared().open(); });
        ScriptedAlerts alerts;
        alerts.answerNext("确定");
        window.consent("shell")->click();
        QTRY_COMPARE(alerts.lastMessage(), "撤回授权没能保存");
    }
};

QTEST_MAIN(PluginManagerWindowTest)
#include "PluginManagerWindowTest.moc"
