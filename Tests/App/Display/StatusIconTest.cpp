#include "App/Menus/StatusMenuController.h"
#include "Platform/Desktop/Panel/DockedIcon.h"
#include "Platform/Desktop/Panel/DockTile.h"
#include "Platform/Desktop/Panel/PanelWatcher.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/XDisplay.h"
#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/RecordingShell.h"
#include "Tests/Support/ScriptedMenus.h"
#include "Tests/Support/TestContainer.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QProcess>
#include <QScreen>
#include <QSignalSpy>
#include <QTest>
#include <QThread>

using DesktopUser::xdotool;

/// The part of a panel that asks programs for their icons.
class SmallPanel : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.kde.StatusNotifierWatcher")
    Q_PROPERTY(bool IsStatusNotifierHostRegistered READ isThere)

public:
    SmallPanel()
    {
        moveToThread(&m_thread);
        m_thread.start();
        m_bus.registerObject("/StatusNotifierWatcher", this,
            QDBusConnection::ExportAllSlots | QDBusConnection::ExportAllProperties);
        m_bus.registerService("org.kde.StatusNotifierWatcher");
    }
    ~SmallPanel() override
    {
        m_bus.unregisterService("org.kde.StatusNotifierWatcher");
        m_bus.unregisterObject("/StatusNotifierWatcher");
        m_thread.quit();
        m_thread.wait();
        QDBusConnection::disconnectFromBus("panel");
    }

    bool isThere() const { return true; }
    bool hasIcon() const { return m_hasIcon; }

    /// Clicks on the icon; true once the program has answered.
    std::shared_ptr<bool> click(const QString& method) const
    {
        auto call = QDBusMessage::createMethodCall(
            m_item, "/StatusNotifierItem", "org.kde.StatusNotifierItem", method);
        call << 600 << 400;
        auto hasAnswer = std::make_shared<bool>(false);
        auto* answer = new QDBusPendingCallWatcher(m_bus.asyncCall(call));
        connect(answer, &QDBusPendingCallWatcher::finished, answer, [answer, hasAnswer] {
            *hasAnswer = !answer->isError();
            answer->deleteLater();
        });
        return hasAnswer;
    }

public Q_SLOTS:
    void RegisterStatusNotifierItem(const QString& item)
    {
        m_item = item;
        m_hasIcon = true;
    }

private:
    QThread m_thread;
    QDBusConnection m_bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "panel");
    QString m_item;
    std::atomic<bool> m_hasIcon = false;
};

/// The part of a panel that takes windows in. It ends before it has done so.
class DyingPanel {
public:
    DyingPanel()
    {
        const auto connection = m_display.connection();
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, m_window, m_display.root(), 0, 0, 1, 1,
            0, XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
        xcb_set_selection_owner(connection, m_window, m_selection, XCB_CURRENT_TIME);
    }

    void announce() const
    {
        xcb_client_message_event_t message = {};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = m_display.root();
        message.type = m_display.atom("MANAGER");
        message.data.data32[1] = m_selection;
        message.data.data32[2] = m_window;
        xcb_send_event(m_display.connection(), false, m_display.root(),
            XCB_EVENT_MASK_STRUCTURE_NOTIFY, reinterpret_cast<const char*>(&message));
        xcb_flush(m_display.connection());
    }

    /// The window that has asked for a place since the last time, or 0.
    xcb_window_t asking() const
    {
        constexpr auto kind = 0x7f;
        while (const OwnedReply<xcb_generic_event_t> event {
            xcb_poll_for_event(m_display.connection()) }) {
            constexpr int window = 2;
            if ((event->response_type & kind) == XCB_CLIENT_MESSAGE)
                return reinterpret_cast<const xcb_client_message_event_t&>(*event)
                    .data.data32[window];
        }
        return XCB_WINDOW_NONE;
    }

private:
    const XDisplay m_display = *XDisplay::open();
    const xcb_window_t m_window = xcb_generate_id(m_display.connection());
    const xcb_atom_t m_selection = m_display.atom("_NET_SYSTEM_TRAY_S0");
};

/// The icon in panels that start after the program.
class StatusIconTest : public QObject {
    Q_OBJECT

public:
    /// Beside English texts, Chinese letters come from another font.
    static void initMain() { qputenv("LANGUAGE", "en"); }

private Q_SLOTS:
    void showsItselfInASmallPanel()
    {
        const auto& panel = m_smallPanel.emplace();
        QTRY_VERIFY(panel.hasIcon());
        panel.click("Activate");
        QTRY_COMPARE(m_shell.shown, QStringList("main"));

        // The panel stands still until it has its answer.
        std::shared_ptr<bool> hasAnswer;
        bool hasAnswerWhileOpen = false;
        m_menus.whileOpen = [&] {
            hasAnswerWhileOpen = QTest::qWaitFor([&] { return *hasAnswer; }, patience)
                && QApplication::activePopupWidget();
            QApplication::activePopupWidget()->close();
        };
        hasAnswer = panel.click("ContextMenu");
        QTRY_COMPARE(m_menus.shown.size(), 1);
        QVERIFY(hasAnswerWhileOpen);
        m_menus.whileOpen = {};
        m_smallPanel.reset();
    }

    void asksThePanelAfterADeadOne()
    {
        const DyingPanel panel;
        panel.announce();
        xcb_window_t first {};
        QTRY_VERIFY((first = panel.asking()) != 0);
        // The next one often gets the same numbers from the server.
        panel.announce();
        xcb_window_t second {};
        QTRY_VERIFY((second = panel.asking()) != 0);
        // It may be the same panel after all, and Xfce's remembers windows that have gone
        // meanwhile.
        QCOMPARE(second, first);
    }

    void showsItselfInXfcesPanel()
    {
        const auto windows = m_shell.shown.size();
        const auto menus = m_menus.shown.size();
        QProcess panel;
        startXfcesPanel(panel);
        QTRY_VERIFY(dockedIcon() && dockedIcon()->isVisible());
        // The panel keeps it outside of the screen until it has made room.
        QTRY_VERIFY(isOnScreen());
        QTRY_VERIFY(clickLeadsTo("1", [&] { return m_shell.shown.size() > windows; }));
        QTRY_VERIFY(clickLeadsTo("3", [&] { return m_menus.shown.size() > menus; }));
        panel.terminate();
        panel.waitForFinished(patience);
        // It must not stay behind on the desktop.
        QTRY_VERIFY(!dockedIcon());
    }

    void windowsAskForAttention()
    {
        QWidget window;
        window.setAttribute(Qt::WA_ShowWithoutActivating);
        window.resize(200, 100);
        window.show();
        QVERIFY(QTest::qWaitForWindowExposed(&window));
        const auto isAsking = [&] {
            const auto display = XDisplay::ofApplication();
            return display->property(quint32(window.winId()), "_NET_WM_STATE")
                .contains(display->atom("_NET_WM_STATE_DEMANDS_ATTENTION"));
        };
        auto& dock = DockTile::shared();
        const auto request = dock.requestAttention(DockTile::Attention::Critical);
        QTRY_VERIFY(isAsking());
        dock.cancelRequest(request);
        QTRY_VERIFY(!isAsking());
        dock.requestAttention(DockTile::Attention::Informational);
        QTRY_VERIFY(isAsking());
        QTRY_VERIFY(!isAsking());
        dock.requestAttention(DockTile::Attention::Critical);
        QTRY_VERIFY(isAsking());
        DesktopWindows::activate(window);
        QTRY_VERIFY(!isAsking());
    }

    void titlesFillTheRoomInXfcesPanel()
    {
        QProcess panel;
        startXfcesPanel(panel);
        const auto item
            = StatusIcon::shared().show("com.example.load", {}, "Load", [](auto, const auto&) {});
        item->setTitle("Processors 12%");
        const auto icon = [] { return dockedIcon("Load"); };
        // The panel's settings list them by their names, and would hide all of one name.
        QTRY_VERIFY(icon() && icon()->windowTitle() != dockedIcon("Tevolta Pro")->windowTitle());
        // Its cells are square until the user wants others. What isn't shown stands in the tool
        // tip.
        QTRY_VERIFY(icon() && icon()->isVisible() && icon()->width() == icon()->height());
        QVERIFY(icon()->toolTip().contains("12%"));
        QCOMPARE(
            QProcess::execute("xfconf-query",
                { "-c", "xfce4-panel", "-p", "/plugins/plugin-6/square-icons", "-s", "false" }),
            0);
        QTRY_VERIFY(icon() && icon()->width() > 3 * icon()->height());
        QTRY_VERIFY(!icon()->toolTip().contains("12%"));
        panel.terminate();
        panel.waitForFinished(patience);
    }

    void staysReadableWhenThePanelTellsAWrongColor()
    {
        QTRY_VERIFY(!dockedIcon());
        QProcess panel;
        startXfcesPanel(panel);
        const auto isLightIn = [](const QImage& picture) {
            constexpr QPoint insideTheDrawing(12, 7);
            constexpr int middle = 128;
            return qGray(picture.pixel(insideTheDrawing)) > middle;
        };
        const auto isLight = [&] {
            const auto* icon = dockedIcon();
            return icon && icon->isVisible()
                && isLightIn(icon->screen()->grabWindow(icon->winId()).toImage());
        };
        QTRY_VERIFY(isLight());

        // Only for a second, which a busy machine may miss.
        bool wasDark = false;
        const QObject untilTheEnd;
        connect(&PanelWatcher::shared(), &PanelWatcher::colorsChanged, &untilTheEnd,
            [&] { wasDark = wasDark || !isLightIn(dockedIcon()->grab().toImage()); });
        const auto display = XDisplay::ofApplication();
        constexpr std::array<quint32, 12> dark {};
        xcb_change_property(display->connection(), XCB_PROP_MODE_REPLACE,
            PanelWatcher::shared().dockingWindow(), display->atom("_NET_SYSTEM_TRAY_COLORS"),
            XCB_ATOM_CARDINAL, 32, dark.size(), dark.data());
        QTRY_VERIFY(wasDark);
        QTRY_VERIFY(isLight());

        // The panel doesn't tell of a background that the user chooses, but its settings do.
        const QSignalSpy changes(&PanelWatcher::shared(), &PanelWatcher::colorsChanged);
        QProcess::execute("xfconf-query",
            { "-c", "xfce4-panel", "-p", "/panels/panel-1/background-style", "-n", "-t", "uint",
                "-s", "1" });
        QTRY_VERIFY(!changes.isEmpty());
        panel.terminate();
        panel.waitForFinished(patience);
    }

    /// There it compares its colour with that of the panel.
    void leavesACornerFree()
    {
        QPixmap letter(48, 48);
        letter.fill(Qt::red);
        DockedIcon icon({ .icon = letter }, {});
        const auto picture = icon.grab().toImage();
        QCOMPARE(picture.pixelColor(2, 2), QColor(Qt::red));
        QVERIFY(picture.pixelColor(0, 0) != QColor(Qt::red));
    }

    /// The panel is as high as before then, so its items have less room.
    void showsShortTitlesWithLargerTextsToo()
    {
        for (const auto ratio : { 1.25, 1.5, 2.0 }) {
            const auto size = QSize(24, 24) / ratio;
            const auto pictureOf = [&](const QString& title) {
                return PanelDrawing { .title = title }.image(size, ratio, Qt::black);
            };
            QVERIFY(pictureOf("12:34") != pictureOf("12:35"));
        }
    }

    void narrowsChineseTitlesThatBarelyFit()
    {
        const auto picture = PanelDrawing { .title = "口口口" }.image({ 22, 22 }, 4, Qt::black);
        for (int y = 0; y < picture.height(); ++y)
            QCOMPARE(qAlpha(picture.pixel(picture.width() - 1, y)), 0);
    }

    void initTestCase() { m_controller->showStatusItem(); }

private:
    static void startXfcesPanel(QProcess& panel)
    {
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("XFCE_PANEL_MIGRATE_DEFAULT", "1");
        panel.setProcessEnvironment(environment);
        panel.start("xfce4-panel", QStringList());
    }

    static DockedIcon* dockedIcon(const QString& toolTip = {})
    {
        for (auto* widget : QApplication::topLevelWidgets()) {
            auto* icon = dynamic_cast<DockedIcon*>(widget);
            if (icon && icon->toolTip().contains(toolTip))
                return icon;
        }
        return nullptr;
    }

    static bool isOnScreen()
    {
        const auto window = QString::number(dockedIcon()->winId());
        return !xdotool({ "getwindowgeometry", "--shell", window }).contains("X=-");
    }
    /// A click misses the icon when the panel moves it just then, to make room for another.
    static bool clickLeadsTo(const QString& button, const std::function<bool()>& result)
    {
        const auto window = QString::number(dockedIcon()->winId());
        xdotool({ "mousemove", "--window", window, "8", "8", "click", button });
        return QTest::qWaitFor(result, 1000);
    }

    TestContainer m_container;
    RecordingShell m_shell;
    ObservedMenus m_menus;
    /// In a place of its own: the thread sanitizer doesn't see how Qt locks it, and would complain
    /// of whatever came there next.
    std::optional<SmallPanel> m_smallPanel;
    std::unique_ptr<StatusMenuController> m_controller = std::make_unique<StatusMenuController>();
};

QTEST_MAIN(StatusIconTest)
#include "StatusIconTest.moc"
