#include "Core/UI/PanelItems.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/BusService.h"
#include "Tests/Support/GnomeSession.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedMenus.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <atomic>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QPushButton>
#include <QSemaphore>
#include <QTest>

using namespace UserActs;

/// What plugins show in the panel and on the application's icon, and the lists they offer.
class PanelModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init() { m_sandbox = std::make_unique<PluginSandbox>(); }
    void cleanup()
    {
        m_sandbox->unload();
        m_sandbox.reset();
        QTRY_VERIFY(m_desktop.statusIcons.isEmpty());
    }

    void results_data() { addLuaCases("Core/LuaAPI/PanelModules.lua"); }

    void results()
    {
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    void menusReachTheirPlugin()
    {
        ScriptedMenus menus;
        m_sandbox->run(R"lua(
            chosen = {}
            item = app.statusbar.create { title = "25:00", icon = "sf:bookmark" }
            local function remember(id) chosen[#chosen + 1] = id end
            item:setMenu({
                { title = "Plain", checked = 1 },
                { separator = true, title = "Line" },
                { title = "Off", id = "off", enabled = 0 },
                { title = "More", children = { { title = "Inner", id = 7, icon = "sf:star" } } },
                { title = "Fails" },
                { title = "Empty", children = {} },
            }, function(id)
                if id == "Fails" then error("broken") end
                remember(id)
            end)
        )lua");
        QCOMPARE(m_desktop.statusIcons.first()->title, "25:00");
        QVERIFY(m_desktop.statusIcons.first()->icon.isMask());
        ScriptedAlerts alerts;
        alerts.answerNext("好");
        for (const auto* choice : { "Plain", "Off", "Inner", "Fails", "Empty" }) {
            menus.choice = choice;
            const auto count = menus.shown.size();
            m_desktop.clickStatusIcon(StatusIcon::Button::Left);
            QTRY_COMPARE(menus.shown.size(), count + 1);
        }
        QTRY_COMPARE(m_sandbox->result("return chosen"), R"(["Plain","7","Empty"])");
        QTRY_COMPARE(alerts.asked().size(), 1);
        QVERIFY(alerts.asked().first().detail.endsWith("broken"));
        const auto& menu = menus.shown.first();
        QCOMPARE(
            titles(menu), QStringList({ "Plain", "-", "Off", "More [Inner]", "Fails", "Empty" }));
        QVERIFY(menu.entries.first().isChecked);
        QVERIFY(menu.entries[3].submenu->entries.first().image);

        // While its menu is open, an item may get others or go. What the same entry means in these
        // is not what was chosen.
        menus.choice = "Plain";
        menus.whileOpen = [&] {
            for (int round = 0; round < 2; ++round)
                m_sandbox->run("item:setMenu({ { title = 2030 } }, function() chosen = {} end)");
        };
        m_desktop.clickStatusIcon(StatusIcon::Button::Right);
        QTRY_COMPARE(menus.shown.size(), 6);
        QTRY_COMPARE(m_sandbox->result("return #chosen"), "4");
        menus.whileOpen = [&] { m_sandbox->run("item:delete()"); };
        m_desktop.clickStatusIcon(StatusIcon::Button::Right);
        QTRY_COMPARE(menus.shown.size(), 7);
        QCOMPARE(titles(menus.shown.last()), QStringList("2030"));
        QTRY_VERIFY(m_desktop.statusIcons.isEmpty());
        QCOMPARE(m_sandbox->result("return #chosen"), "4");
    }

    void itemsCanDeleteThemselvesBeforeTheyAsk()
    {
        m_sandbox->run(
            "local item = app.statusbar.create { title = '5' }"
            " item:setMenu({ { title = 'Stop' } }, function()"
            " item:delete() app.dialog.alert { title = 'Stopped', message = '3 values' } end)");
        ScriptedMenus menus;
        menus.choice = "Stop";
        ScriptedAlerts alerts;
        alerts.answerNext("确定");
        std::atomic<int> itemsMeanwhile = -1;
        alerts.meanwhile = [&] {
            itemsMeanwhile = MainQueue::sync([&] { return int(m_desktop.statusIcons.size()); });
        };
        m_desktop.clickStatusIcon(StatusIcon::Button::Left);
        QTRY_COMPARE(itemsMeanwhile, 0);
    }

    void logoutsAskAboutWhatAnItemHasBegun()
    {
        const GnomeSession session;
        ScriptedMenus menus;
        menus.choice = "Export";
        m_sandbox->run("app.statusbar.create { title = 'Photos' }:setMenu({ { title = 'Export' } },"
                       " function() app.thread.sleep(3000) end)");
        m_desktop.clickStatusIcon(StatusIcon::Button::Left);
        QTRY_VERIFY(session.prevented);
        QTRY_VERIFY(!session.prevented);
    }

    void choicesWaitForBusyPluginsInSight()
    {
        ScriptedMenus menus;
        menus.choice = "Export";
        m_sandbox->run(
            "exports = 0"
            " app.statusbar.create { title = 'Photos' }:setMenu({ { title = 'Export' } },"
            " function() exports = exports + 1 app.thread.sleep(2000) end)");
        const auto panels = [] {
            return std::ranges::count_if(QApplication::topLevelWidgets(), [](const auto* window) {
                return window->isVisible() && window->windowTitle() == "Sandbox";
            });
        };
        QSemaphore other;
        m_sandbox->api().queue()->post([&] { other.acquire(); });
        m_desktop.clickStatusIcon(StatusIcon::Button::Left);
        m_desktop.clickStatusIcon(StatusIcon::Button::Left);
        QTRY_COMPARE(panels(), 2);
        other.release();
        // The second one goes on waiting, now for the first.
        QTRY_COMPARE(panels(), 1);
        QVERIFY(press(*openDialog("Sandbox"), "取消"));
        QCOMPARE(m_sandbox->result("return exports"), "1");
    }

    void itemsBelongToTheirPlugin()
    {
        PluginSandbox other;
        m_sandbox->run(
            "item, failure = app.statusbar.create { title = 'Mine', icon = '/nowhere.png' }");
        QCOMPARE(
            m_sandbox->result("return failure.message"), "\"Failed to load icon: \\/nowhere.png\"");
        const auto id = m_sandbox->run("return item.__statusbar_id").text().value();
        QCOMPARE(other.result("return select(2, __statusbar_setTitle('" + id + "', 'x')).message"),
            "\"Status bar item not found: " + id + '"');
        other.run("app.statusbar.create { title = 'Other' } app.statusbar.deleteAll()");
        QTRY_COMPARE(m_desktop.statusIcons.size(), 1);
        QCOMPARE(m_desktop.statusIcons.first()->title, "Mine");
        QVERIFY(m_desktop.statusIcons.first()->icon.isNull());
        m_sandbox->run("untitled = app.statusbar.create { icon = 'sf:no such symbol' }");
        QVERIFY(!m_desktop.statusIcons.last()->icon.isNull());
        m_sandbox->run("untitled:delete()");
        QTRY_COMPARE(m_desktop.statusIcons.size(), 1);

        QCOMPARE(m_sandbox->result("return item:setIcon('sf:star')"), "true");
        QVERIFY(!m_desktop.statusIcons.first()->icon.isNull());
        QCOMPARE(m_sandbox->result("return (item:setIcon('sf:no such symbol'))"), "false");
        QVERIFY(!m_desktop.statusIcons.first()->icon.isNull());
        QCOMPARE(m_sandbox->result("return (item:setIcon('/nowhere.png'))"), "false");
        QVERIFY(!m_desktop.statusIcons.first()->icon.isNull());
        QCOMPARE(m_sandbox->result("return item:setIcon('')"), "true");
        QVERIFY(m_desktop.statusIcons.first()->icon.isNull());

        auto& items = PanelItems::shared();
        items.create("Third", {}, {}, "com.example.third");
        items.removeAll("com.example.third");
        items.removeAll("com.example.third");
        QCOMPARE(m_desktop.statusIcons.size(), 1);
    }

    void unloadingWaitsForNobody()
    {
        m_sandbox->run("app.statusbar.create { title = 'Mine' }");
        // The main thread waits here, as it does when the application ends.
        const Answer<bool> hasEnded;
        m_sandbox->api().queue()->post([&] {
            m_sandbox->api().engine().execute("app.dock.removeBadge()");
            m_sandbox->api().runCleanupHandlers();
            hasEnded.give(true);
        });
        QVERIFY(hasEnded.wait(std::chrono::seconds(4)));
    }

    void badgesAreAnnounced()
    {
        QVariantMap properties;
        const auto observation = observeBus(QDBusConnection::sessionBus(),
            "com.canonical.Unity.LauncherEntry", "Update", [&](const QDBusMessage& signal) {
                properties = qdbus_cast<QVariantMap>(signal.arguments().value(1));
            });
        m_sandbox->run("app.dock.setBadge(12)");
        QTRY_COMPARE(properties.value("count"), 12);
        QCOMPARE(properties.value("count-visible"), true);
        m_sandbox->run("app.dock.setBadge('new')");
        QTRY_COMPARE(properties.value("count-visible"), false);

        PluginSandbox removed;
        removed.run("app.dock.setBadge(7)");
        QTRY_COMPARE(properties.value("count-visible"), true);
        removed.unload();
        QTRY_COMPARE(properties.value("count-visible"), false);
        observation.dispose();
    }

    void listsAreSearched_data()
    {
        QTest::addColumn<QString>("options");
        QTest::addColumn<std::function<void(QLineEdit&, QListView&)>>("act");
        QTest::addColumn<QString>("button");
        QTest::addColumn<QString>("result");

        using Act = std::function<void(QLineEdit&, QListView&)>;
        const auto row = [](const char* name, const char* options, const Act& act,
                             const char* button, const char* result) {
            QTest::newRow(name) << QString(options) << act << QString(button) << QString(result);
        };
        const auto select = [](QListView& list, int row) {
            QTest::mouseClick(list.viewport(), Qt::LeftButton, Qt::ControlModifier,
                list.visualRect(list.model()->index(row, 0)).center());
        };
        row(
            "second that fits", "",
            [](QLineEdit& search, QListView& list) {
                QTest::keyClicks(&search, "APP");
                QCOMPARE(list.model()->rowCount(), 2);
                list.setCurrentIndex(list.model()->index(1, 0));
            },
            "好", R"({"extra":[1],"subText":"an apple pie","text":"Cake"})");
        row(
            "stays chosen", "",
            [](QLineEdit& search, QListView& list) {
                list.setCurrentIndex(list.model()->index(2, 0));
                QTest::keyClicks(&search, "pie");
                search.clear();
            },
            "好", R"({"extra":[1],"subText":"an apple pie","text":"Cake"})");
        row(
            "hidden while chosen", "",
            [](QLineEdit& search, QListView& list) {
                list.setCurrentIndex(list.model()->index(2, 0));
                QTest::keyClicks(&search, "bread");
                search.clear();
            },
            "好", "null");
        row(
            "nothing fits", "",
            [](QLineEdit& search, QListView& list) {
                const auto* message = list.findChild<QLabel*>();
                QTest::keyClicks(&search, "breads");
                QVERIFY(message->isVisible());
                QTest::keyClick(&search, Qt::Key_Backspace);
                QVERIFY(!message->isVisible());
                QTest::keyClicks(&search, "s");
                QTest::keyClick(&search, Qt::Key_Return);
                QVERIFY(search.isVisible());
            },
            "好", "null");
        row(
            "keyboard", "",
            [](QLineEdit& search, QListView& list) {
                QTest::keyClicks(&search, "bre");
                QTest::keyClick(&search, Qt::Key_Down);
                QTest::keyClicks(&list, "ad");
                QCOMPARE(search.text(), "bread");
                QTest::keyClick(&search, Qt::Key_Return);
            },
            "", R"({"id":7,"text":"Bread"})");
        row(
            "name from a Mac", "",
            [](QLineEdit& search, QListView&) { search.insert(QStringLiteral("café")); }, "好",
            "{\"text\":\"Cafe\u0301\"}");
        row(
            "pasted line", "", [](QLineEdit& search, QListView&) { search.insert("Bread\n"); },
            "好", R"({"id":7,"text":"Bread"})");
        row(
            "first that fits", "",
            [](QLineEdit& search, QListView&) {
                QTest::keyClicks(&search, "ca");
                QTest::keyClick(&search, Qt::Key_Backspace);
                QTest::keyClicks(&search, "ake");
                QTest::keyClick(&search, Qt::Key_Return);
            },
            "", R"({"extra":[1],"subText":"an apple pie","text":"Cake"})");
        row(
            "next that fits", "",
            [](QLineEdit& search, QListView& list) {
                QTest::keyClicks(&search, "app");
                QTest::keyClick(&search, Qt::Key_Down);
                QTest::keyClick(&list, Qt::Key_Return);
            },
            "", R"({"extra":[1],"subText":"an apple pie","text":"Cake"})");
        row(
            "a number", "",
            [](QLineEdit& search, QListView&) {
                QTest::keyClicks(&search, "203");
                QTest::keyClick(&search, Qt::Key_Return);
            },
            "", R"({"text":2030})");
        row(
            "double click", "",
            [](QLineEdit&, QListView& list) {
                const auto place = list.visualRect(list.model()->index(1, 0)).center();
                QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, place);
                QTest::mouseDClick(list.viewport(), Qt::LeftButton, {}, place);
            },
            "", R"({"id":7,"text":"Bread"})");
        row(
            "several", ", { multiSelect = true }",
            [select](QLineEdit&, QListView& list) {
                select(list, 2);
                select(list, 0);
            },
            "好", R"([{"text":"Apple"},{"extra":[1],"subText":"an apple pie","text":"Cake"}])");
        row(
            "found, but not chosen", ", { multiSelect = true }",
            [select](QLineEdit& search, QListView& list) {
                QTest::keyClicks(&search, "app");
                select(list, 1);
            },
            "好", R"([{"extra":[1],"subText":"an apple pie","text":"Cake"}])");
        row(
            "chosen before the search, too", ", { multiSelect = true }",
            [select](QLineEdit& search, QListView& list) {
                select(list, 0);
                QTest::keyClicks(&search, "bre");
                select(list, 0);
                search.clear();
            },
            "好", R"([{"text":"Apple"},{"id":7,"text":"Bread"}])");
        row(
            "nothing unseen", ", { multiSelect = true }",
            [select](QLineEdit& search, QListView& list) {
                select(list, 0);
                QTest::keyClicks(&search, "bre");
                QTest::keyClick(&search, Qt::Key_Return);
                QCOMPARE(search.text(), QString());
            },
            "好", R"([{"text":"Apple"},{"id":7,"text":"Bread"}])");
        row(
            "another one chosen instead", ", { multiSelect = true }",
            [select](QLineEdit& search, QListView& list) {
                select(list, 0);
                QTest::keyClicks(&search, "bre");
                QTest::mouseClick(list.viewport(), Qt::LeftButton, {},
                    list.visualRect(list.model()->index(0, 0)).center());
                search.clear();
            },
            "好", R"([{"id":7,"text":"Bread"}])");
        row(
            "known by its whole text", "",
            [](QLineEdit&, QListView& list) {
                const auto& items = *list.model();
                list.setCurrentIndex(
                    items.match(items.index(0, 0), Qt::ToolTipRole, "Cake\nan apple pie").value(0));
            },
            "好", R"({"extra":[1],"subText":"an apple pie","text":"Cake"})");
        row(
            "none", "", [](QLineEdit&, QListView&) {}, "好", "null");
        row(
            "cancelled", "",
            [](QLineEdit&, QListView& list) { list.setCurrentIndex(list.model()->index(0, 0)); },
            "取消", "null");
    }

    void listsAreSearched()
    {
        QFETCH(QString, options);
        QFETCH(std::function<void(QLineEdit&, QListView&)>, act);
        QFETCH(QString, button);
        whenOpen("Tevolta Pro", [&](QDialog& panel) {
            act(*panel.findChild<QLineEdit*>(), *panel.findChild<QListView*>());
            if (!button.isEmpty())
                press(panel, button);
        });
        QTEST(m_sandbox->result(
                  "return app.chooser.show({ { text = 'Apple' }, { text = 'Bread', id = 7 },"
                  " { text = 'Cake', subText = 'an apple pie', extra = { 1 } }, { text = 2030 },"
                  " { text = 'Cafe\\204\\129' } }"
                  + options + ')'),
            "result");
    }

private:
    TestContainer m_container;
    const PermissionAnswers m_answers { true };
    ScriptedDesktop m_desktop;
    std::unique_ptr<PluginSandbox> m_sandbox;
};

QTEST_MAIN(PanelModulesTest)
#include "PanelModulesTest.moc"
