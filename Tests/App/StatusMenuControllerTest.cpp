/*
 * Turns stored menu items into the status bar menu and its entries into actions, while scripted
 * desktops, menus, shells and alerts stand in for the real ones. Items go in through the shared
 * MenuManager, the controller builds a menu from them, and a right click on the icon picks the
 * entry whose title was set as the choice. Clicks and stored changes take effect later, so results
 * are mostly awaited. One container serves the whole class; the menus are therefore emptied before
 * each test, and a test that sets plugin title functions in the shared localizer has to set empty
 * ones again.
 */
#include "App/Menus/StatusMenuController.h"
#include "App/Menus/StatusBarMenuActionExecutor.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuManager.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Platform/Base/Queues/Answer.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/RecordingShell.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedMenus.h"
#include "Tests/Support/StatementCounter.h"
#include "Tests/Support/TestContainer.h"

#include <QDir>
#include <QTest>
#include <thread>

using namespace std::chrono_literals;

namespace {

MenuItem item(const QString& title, const QString& actionType, const QString& target = {})
{
    MenuItem item(title, actionType, MenuLocation::statusBar);
    // Without a target the record keeps what its constructor gave it, so the rows for scripts and
    // plugins don't carry an empty string as a target.
    if (!target.isEmpty())
        item.actionTarget = target;
    return item;
}

}

class StatusMenuControllerTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls this before each data row too, so no row sees the items of an earlier one.
    void init() { TestContainer::emptyMenus(); }

    void offersItemsAsAdministrator_data()
    {
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<QString>("target");
        QTest::addColumn<QString>("privilege");
        QTest::addColumn<QString>("shortcut");
        QTest::addColumn<bool>("hasAlternate");

        const auto row = [](const char* name, const QString& type, const QString& target,
                             const QString& privilege, const QString& shortcut, bool hasAlternate) {
            QTest::newRow(name) << type << target << privilege << shortcut << hasAlternate;
        };
        row("script", "script", {}, "user", "⌘K", true);
        row("asks", "plugin", {}, "ask", {}, true);
        // An item that runs as root anyway gets no second entry.
        row("is root already", "script", {}, "root", "⌘K", false);
        // Option is what tells the second entry from the first. A shortcut that already holds it
        // leaves no other keys for the second entry, so none is offered and the log says so.
        row("shortcut with Option", "script", {}, "user", "⌥⌘K", false);
        row("folder", "open_folder", {}, "user", {}, false);
        // For built-in actions the target decides: making a folder can be offered as
        // administrator, copying a path can't.
        row("new folder", "builtin", "new_folder", "user", {}, true);
        row("copy path", "builtin", "copy_path", "user", {}, false);
    }

    void offersItemsAsAdministrator()
    {
        QFETCH(QString, actionType);
        QFETCH(QString, target);
        QFETCH(QString, privilege);
        QFETCH(QString, shortcut);
        QFETCH(bool, hasAlternate);

        auto record = item("Item", actionType, target);
        record.execPrivilege = privilege;
        record.shortcutKey = shortcut;
        LogRecorder log;
        const StatusBarMenuBuilder builder({}, this, {});
        const auto entry = builder.buildMenuItem(record);
        const auto alternate = builder.buildAlternateForRoot(record);
        QCOMPARE(alternate.has_value(), hasAlternate);
        // Only the row with Option in its shortcut may log the item's title. An item without a
        // second entry for another reason, such as the folder, has to stay silent.
        QCOMPARE(log.contains("'Item'"), shortcut.contains("⌥"));
        if (!alternate)
            return;
        QCOMPARE(alternate->title, "Item（以管理员身份）");
        QCOMPARE(alternate->keyEquivalent, entry.keyEquivalent);
        // With ⌘K the second entry has the modifiers of the first plus Option. Without a shortcut
        // it has Option alone, whatever modifiers the plain entry carries.
        QCOMPARE(alternate->modifiers,
            quint64(KeyCodes::Option) | (shortcut.isEmpty() ? 0 : entry.modifiers));
    }

    void showsTheUsersItemsOnTop()
    {
        // These entries are there without any stored item, and then no separator stands above
        // them. Brackets hold the entries of a submenu, and "-" is a separator.
        const QStringList fixed { "设置...", "插件管理...", "-", "检查更新...",
            "帮助 [-, 关于]", "-", "重新启动文件管理器", "退出" };
        StatusMenuController controller;
        QCOMPARE(titles(controller.currentMenu()), fixed);

        auto folder = item("Folders", ActionType::submenu);
        // The stored record that comes back has the id that the child needs as its parentMenuId.
        folder = MenuManager::shared().save(folder);
        auto child = item("Home", ActionType::openFolder);
        child.parentMenuId = folder.id;
        MenuManager::shared().save(child);
        auto script = item("Run", ActionType::script);
        script.sortOrder = 1;
        MenuManager::shared().save(script);
        const QStringList expected { "Folders [Home]", "Run", "Run（以管理员身份）", "-" };
        // The controller was built before the items were saved and hears of them later, hence the
        // wait. The script is followed by its entry for administrators, the folders have none, and
        // one separator now divides the user's items from the fixed ones.
        QTRY_COMPARE(titles(controller.currentMenu()), expected + fixed);

        // An unchanged menu must be shown again without asking the database. The count has to be
        // above zero first, or a counter that sees nothing would pass as well.
        const auto statements = m_statements.count();
        QVERIFY(statements > 0);
        controller.currentMenu();
        QCOMPARE(m_statements.count(), statements);
    }

    void asksEachPluginForItsTitlesOnce()
    {
        constexpr int plugins = 5;
        for (int number = 0; number < plugins; ++number) {
            auto record = item("stored", ActionType::plugin);
            record.pluginId = QString::number(number);
            record.pluginMenuId = "menu";
            record.isDynamic = true;
            record.sortOrder = number;
            MenuManager::shared().save(record);
        }
        // Atomic, because the plugins are asked on several threads at once.
        std::atomic<int> waiting = 0;
        PluginTitleLocalizer::shared().setPluginTitles({
            .localizedString = {},
            .dynamicTitle =
                [&](const QString& pluginId, const QString&, const QString&,
                    const std::optional<QString>&, const QStringList&) {
                    // Each waits for the others, and nobody asks a second time.
                    ++waiting;
                    // Each call stays here until all five have arrived. Were they asked one after
                    // another, the first would find a count of 1 and never get past this loop by
                    // itself.
                    while (waiting < plugins)
                        std::this_thread::sleep_for(1ms);
                    return "own " + pluginId;
                },
        });
        // Starting five threads may take long on a busy machine, and a title that comes too late
        // would be replaced by the stored one.
        OperationTimeout::dynamicTitle = std::chrono::milliseconds(patience);
        StatusMenuController controller;
        const auto shown = titles(controller.currentMenu());
        // The functions refer to the local counter, so they are taken out as soon as the titles
        // are there.
        PluginTitleLocalizer::shared().setPluginTitles({});
        // Each item stands in the menu twice, once for administrators. A count of exactly 5 shows
        // that both entries share one answer.
        QCOMPARE(waiting, plugins);
        QCOMPARE(shown.first(3), QStringList({ "own 0", "own 0（以管理员身份）", "own 1" }));

        // Hung ones are waited for once, all together.
        const Answer<bool> isOver;
        PluginTitleLocalizer::shared().setPluginTitles({
            .localizedString = {},
            .dynamicTitle =
                [isOver](const QString&, const QString&, const QString& title,
                    const std::optional<QString>&, const QStringList&) {
                    isOver.wait();
                    return title;
                },
        });
        // Short enough to run out on purpose: none of the five calls returns before isOver is
        // given.
        OperationTimeout::dynamicTitle = 500ms;
        QElapsedTimer time;
        time.start();
        LogRecorder log;
        // A plugin that doesn't answer in time leaves its item with the stored title.
        QCOMPARE(titles(controller.currentMenu()).first(), "stored");
        const auto needed = time.elapsed();
        QVERIFY(log.contains("from plugin 4 came too late"));
        // Their calls end in a moment and need the functions until then.
        isOver.give(true);
        // Five waits of 500 ms one after another would take 2500 ms, so staying below 1000 ms is
        // only possible when they share one wait. The time was taken before the calls were
        // released.
        QVERIFY2(needed < 2 * 500, qPrintable(QString::number(needed)));
    }

    void answersClicks()
    {
        ScriptedDesktop desktop;
        ScriptedMenus menus;
        RecordingShell shell;
        StatusMenuController controller;
        controller.showStatusItem();
        // Showing and removing may be repeated: a second call adds no other icon, and removing one
        // that has gone does nothing.
        controller.showStatusItem();
        QCOMPARE(desktop.statusIcons.size(), 1);

        desktop.clickStatusIcon(StatusIcon::Button::Left);
        QTRY_COMPARE(shell.shown, QStringList { "main" });
        QVERIFY(menus.shown.isEmpty());
        // Set before the click, since the menu that the click opens is answered with it.
        menus.choice = "设置...";
        desktop.clickStatusIcon(StatusIcon::Button::Right);
        QTRY_COMPARE(shell.shown.last(), "preferences");
        menus.choice = "重新启动文件管理器";
        desktop.clickStatusIcon(StatusIcon::Button::Right);
        QTRY_COMPARE(desktop.restarts, 1);

        controller.removeStatusItem();
        controller.removeStatusItem();
        QVERIFY(desktop.statusIcons.isEmpty());
    }

    void runsItems_data()
    {
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<std::optional<QString>>("path");
        QTest::addColumn<QString>("outcome");

        using Text = std::optional<QString>;
        // The home folder is written out for the workspace, while the message about a missing
        // folder in the next row repeats the path as it was stored.
        QTest::newRow("folder") << "open_folder" << Text("~") << "open " + QDir::homePath();
        QTest::newRow("folder that has gone")
            << "open_folder" << Text("~/gone")
            << "找不到文件夹「~/gone」。它可能被删除或改名了，也可能在没有连接的外置磁盘上。";
        QTest::newRow("no path") << "open_folder" << Text() << "缺少必要参数：target_path";
        QTest::newRow("plugin without id") << "plugin" << Text() << "缺少必要参数：plugin_id";
        // Neither a call nor an error text is expected here, so both ways to an empty result will
        // do.
        QTest::newRow("separator") << "separator" << Text() << "";
        QTest::newRow("not for this menu") << "new_file" << Text() << "不支持的操作类型：new_file";
    }

    void runsItems()
    {
        QFETCH(QString, actionType);
        QFETCH(std::optional<QString>, path);
        QFETCH(QString, outcome);

        RecordingWorkspace workspace;
        auto record = item("Item", actionType);
        record.targetPath = path;
        int completions = 0;
        QString result;
        // The executor may answer after execute has returned. Counting the answers shows that
        // there is one, and the wait below keeps the captured locals alive until it comes.
        StatusBarMenuActionExecutor::shared().execute(record, [&](const Outcome<void>& ended) {
            ++completions;
            // A run that succeeds is judged by what it opened and one that fails by its text, so
            // one column serves both.
            result = ended ? workspace.lastCall() : ended.errorText();
        });
        QTRY_COMPARE(completions, 1);
        QCOMPARE(result, outcome);
    }

    void tellsWhyAnItemFailed()
    {
        ScriptedAlerts alerts;
        alerts.answerNext("好");
        RecordingWorkspace workspace;
        ScriptedDesktop desktop;
        ScriptedMenus menus;
        auto folder = item("Folder", ActionType::openFolder);
        folder.targetPath = "/gone";
        MenuManager::shared().save(folder);
        StatusMenuController controller;
        controller.showStatusItem();
        menus.choice = "Folder";
        desktop.clickStatusIcon(StatusIcon::Button::Right);
        QTRY_COMPARE(alerts.asked().size(), 1);
        // Whether the path stands in the message or in the detail below it is left open.
        QVERIFY((alerts.lastMessage() + alerts.asked().first().detail).contains("/gone"));
    }

    void runsItemsAsTheyWereStoredLast()
    {
        RecordingWorkspace workspace;
        RecordingNotifications notifications;
        ScriptedDesktop desktop;
        ScriptedMenus menus;
        auto folder = item("Folder", ActionType::openFolder);
        folder.targetPath = "/gone";
        folder = MenuManager::shared().save(folder);
        StatusMenuController controller;
        controller.showStatusItem();
        // The menu hears of it a moment later.
        folder.targetPath = "~";
        // Saved under the same id, so the click finds the menu still built from "/gone" while the
        // store has "~". Opening the home folder shows that the record is read again when it runs.
        MenuManager::shared().save(folder);
        menus.choice = "Folder";
        desktop.clickStatusIcon(StatusIcon::Button::Right);
        QTRY_COMPARE(workspace.lastCall(), "open " + QDir::homePath());
        QTRY_COMPARE(notifications.posted().size(), 1);
    }

    void asksAndTellsAsTheItemWants()
    {
        ScriptedAlerts alerts;
        RecordingWorkspace workspace;
        RecordingNotifications notifications;
        RecordingSounds sounds;
        ScriptedDesktop desktop;
        ScriptedMenus menus;
        auto folder = item("Folder", ActionType::openFolder);
        folder.targetPath = "~";
        // Such an item asks twice before it runs: whether to run at all, then with which rights.
        folder.requireConfirm = true;
        folder.execPrivilege = ExecPrivilege::ask;
        folder.playSound = true;
        MenuManager::shared().save(folder);
        StatusMenuController controller;
        controller.showStatusItem();
        menus.choice = "Folder";

        alerts.answerNext("取消");
        // Cancelling the first question ends the run, so the second is not asked.
        desktop.clickStatusIcon(StatusIcon::Button::Right);
        QTRY_COMPARE(alerts.asked().size(), 1);
        alerts.answerNext("执行");
        alerts.answerNext("普通用户");
        desktop.clickStatusIcon(StatusIcon::Button::Right);
        // The sound is awaited as the sign that the run has ended; the checks below depend on
        // that.
        QTRY_COMPARE(sounds.played.size(), 1);
        // One question from the cancelled click and two from the other make 3.
        QCOMPARE(alerts.asked().size(), 3);
        // The whole list is compared, so a folder opened by the cancelled click would show up
        // here.
        QCOMPARE(workspace.takeCalls(), QStringList("open " + QDir::homePath()));
        QCOMPARE(notifications.posted().size(), 1);
    }

    void asksByTheChangedTitle()
    {
        ScriptedAlerts alerts;
        ScriptedDesktop desktop;
        ScriptedMenus menus;
        auto start = item("Start", ActionType::plugin);
        start.pluginId = "reminders";
        start.pluginMenuId = "menu";
        start.isDynamic = true;
        start.requireConfirm = true;
        MenuManager::shared().save(start);
        PluginTitleLocalizer::shared().setPluginTitles({
            .localizedString = {},
            .dynamicTitle = [](const auto&...) { return QString("Stop"); },
        });
        StatusMenuController controller;
        controller.showStatusItem();
        // The stored title is "Start" but the menu shows what the plugin answers, so the entry is
        // chosen by "Stop", and the question has to name the same.
        menus.choice = "Stop";
        alerts.answerNext("取消");
        desktop.clickStatusIcon(StatusIcon::Button::Right);
        QTRY_COMPARE(alerts.lastMessage(), "确定要执行「Stop」吗？");
        PluginTitleLocalizer::shared().setPluginTitles({});
    }

private:
    // Members are built in this order, so the container is there before the counter and outlives
    // it.
    TestContainer m_container;
    StatementCounter m_statements;
};

QTEST_MAIN(StatusMenuControllerTest)
#include "StatusMenuControllerTest.moc"
