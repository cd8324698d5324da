/*
 * Opens real windows on an X11 desktop and checks which of them ends up with the keys, which one
 * is in front and which is merely marked as wanting attention. An editor process with letter.txt
 * plays the program the user is working in: it is started before the tests, brought to the front
 * by many of them and killed at the end. A typical test sets the time of the last user request
 * with UserRequest::note, opens an Alert, a panel or a web page, and then polls with the QTRY
 * macros, because window manager, editor and server answer in their own time. The request time,
 * the editor and the open alerts outlive a single test, so tests note a time of their own before
 * the step that depends on it and close the alerts they asked for. The classes at the top replace
 * a program that reports no input, the window manager's name and a file manager on the session
 * bus, while the helpers at the end read and write window properties through XDisplay.
 */
#include "Core/Actions/ResultFolder.h"
#include "Core/Data/MenuItem.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginConsentQuestion.h"
#include "Core/UI/FormDialogController.h"
#include "Core/UI/InputSimulation.h"
#include "Core/UI/ProgressDialogController.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Input/InputPoster.h"
#include "Platform/Desktop/Input/PointerTap.h"
#include "Platform/Desktop/Programs/DesktopApplications.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/WebPanels.h"
#include "Platform/Desktop/Windows/WithdrawnWindow.h"
#include "Platform/Desktop/Windows/XDisplay.h"
#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/Substitute.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <algorithm>
#include <csignal>
#include <QClipboard>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QDialog>
#include <QDir>
#include <QFile>
#include <QKeyEvent>
#include <QLineEdit>
#include <QProcess>
#include <QScopeGuard>
#include <QScreen>
#include <QStyleHints>
#include <QTemporaryDir>
#include <QTest>
#include <QTextEdit>
#include <QThread>
#include <semaphore>
#include <thread>

using namespace std::chrono_literals;

namespace {

/// Keeps what it was given, in order.
class InputWindow : public QWidget {
public:
    // Presses are overridden and releases aren't, so a full click and a full key stroke make two
    // entries, not four.
    QStringList heard;

protected:
    void mousePressEvent(QMouseEvent*) override { heard << "click"; }
    void keyPressEvent(QKeyEvent* event) override { heard << event->text(); }
};

/// Of a program that keeps to itself when something is typed in it, like some terminals.
class SilentWindow {
public:
    // Talks to the X server over a connection of its own, so Qt knows nothing of this window and
    // nobody writes an input time on it. No destructor removes the window; the server drops a
    // client's windows when its connection closes.
    SilentWindow()
    {
        auto* server = m_display->connection();
        // The value mask is 0, so no events are selected: clicks and keys in this window are
        // reported to nobody here.
        xcb_create_window(server, XCB_COPY_FROM_PARENT, m_window, m_display->root(), 0, 0, 300, 200,
            0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
        // The name is set before mapping, so the window manager finds it when the window appears.
        // The second 8 is the length of "terminal" in bytes and has to change with the text, which
        // the test also uses to find the window.
        xcb_change_property(server, XCB_PROP_MODE_REPLACE, m_window, XCB_ATOM_WM_NAME,
            XCB_ATOM_STRING, 8, 8, "terminal");
        xcb_map_window(server, m_window);
        // xcb only buffers requests; without the flush the window might not appear until something
        // else empties the buffer.
        xcb_flush(server);
    }

private:
    // Has to stay declared before m_window: members are initialised in this order, and the id is
    // generated from this connection.
    const std::optional<XDisplay> m_display = XDisplay::open();
    const xcb_window_t m_window = xcb_generate_id(m_display->connection());
};

/// The window manager goes by another one's name.
class NameOfWindowManager {
public:
    explicit NameOfWindowManager(const QByteArray& name) { set(name); }
    // Runs when the scope is left, also when a failed check returns early, so later tests see the
    // real name again.
    ~NameOfWindowManager() { set(m_realName); }

private:
    void set(const QByteArray& name) const
    {
        // By EWMH the root window only points to a small window of the window manager, and the
        // name is a property of that one. The manager itself goes on behaving as before; what
        // changes is what programs read about it.
        const auto window = m_display->property(m_display->root(), "_NET_SUPPORTING_WM_CHECK");
        xcb_change_property(m_display->connection(), XCB_PROP_MODE_REPLACE, window.value(0),
            m_display->atom("_NET_WM_NAME"), m_display->atom("UTF8_STRING"), 8, name.size(),
            name.constData());
    }

    const std::optional<XDisplay> m_display = XDisplay::ofApplication();
    // Read during member initialisation, thus before the constructor's body overwrites the name.
    // Read any later, it would be the substitute that gets restored.
    const QByteArray m_realName = m_display->nameOfWindowManager();
};

/// Has windows with these folders, and leaves them where they are when it is to show a file.
class IdleFileManager : public QDBusVirtualObject {
public:
    using Window = std::pair<const QWidget*, QStringList>;

    /// The addresses of what it was to show.
    QStringList shown;

    // Writes an object path on each window and files the window's folders under the same path,
    // which lets a reader match a window on the display with a folder list from the bus. The
    // service name is registered last, so whoever finds the service finds the object and its
    // complete map behind it.
    explicit IdleFileManager(const QList<Window>& windows)
    {
        for (const auto& [window, folders] : windows) {
            // The size of the map serves as a counter: the first window becomes /window/0, the
            // second /window/1. This relies on each window having at least one folder, because the
            // loop below adds the entry that makes the size grow.
            const auto name = "/window/" + QString::number(m_folders.size());
            const auto display = XDisplay::ofApplication();
            xcb_change_property(display->connection(), XCB_PROP_MODE_REPLACE,
                xcb_window_t(window->internalWinId()), display->atom("_GTK_WINDOW_OBJECT_PATH"),
                display->atom("UTF8_STRING"), 8, name.size(), name.toLatin1().constData());
            for (const auto& folder : folders)
                m_folders[name].append(QString::fromLatin1(FileAddress::ofPath(folder)));
        }
        // Qt can't put a map of string lists into a D-Bus message before its type is registered,
        // and the reply to Get carries one.
        qDBusRegisterMetaType<QMap<QString, QStringList>>();
        m_bus.registerVirtualObject("/org/freedesktop/FileManager1", this);
        m_bus.registerService(m_service);
    }
    // The name goes first, so callers are no longer led here when the object disappears. The
    // object has to go as well, since the bus holds a pointer to this instance.
    ~IdleFileManager() override
    {
        m_bus.unregisterService(m_service);
        m_bus.unregisterObject("/org/freedesktop/FileManager1");
    }

    QString introspect(const QString&) const override { return {}; }
    // Answers Get with the folder map whatever property is asked for, notes the first argument of
    // ShowItems, and sends an empty reply to other calls, so that no caller sits waiting for its
    // timeout. It raises no window, so when one comes to the front in a test, somebody else has
    // done that.
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override
    {
        auto reply = message.createReply();
        // A property's value travels as a D-Bus variant, hence the QDBusVariant around the map.
        if (message.member() == "Get")
            reply << QVariant::fromValue(QDBusVariant(QVariant::fromValue(m_folders)));
        else if (message.member() == "ShowItems")
            shown += message.arguments().value(0).toStringList();
        return bus.send(reply);
    }

private:
    const QString m_service = "org.freedesktop.FileManager1";
    // From the object path that is written on a window to the addresses, not the plain paths, of
    // its folders.
    QMap<QString, QStringList> m_folders;
    QDBusConnection m_bus = QDBusConnection::sessionBus();
};

}

/// Who gets the keys when a window of ours opens.
class WindowKeysTest : public QObject {
    Q_OBJECT

    const Substitute<AlertPresenter> m_realWindows { AlertPresenter::real() };

private Q_SLOTS:
    // The file has to exist before the editor starts, so that the editor opens it and shows its
    // name in the title, by which the tests find the window. When a check fails here, Qt Test runs
    // none of the tests.
    void initTestCase()
    {
        Files::createFile(m_letter, {});
        m_editor.start("mousepad", { m_letter });
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
    }

    // Killed instead of closed, so that unsaved text can't hold the editor up with a question.
    // Waiting afterwards lets the process end before its QProcess and the temporary folder are
    // destroyed.
    void cleanupTestCase()
    {
        m_editor.kill();
        m_editor.waitForFinished();
    }

    // The text is typed in two halves, and two windows open in between: a new alert and a widget
    // that was shown before. Neither may take the keys, and the file is the proof: "Dear " and
    // "Anna" have to meet in it as "Dear Anna".
    void typingGoesOnWhenWindowsOpenByThemselves()
    {
        QWidget known;
        // Shown once and hidden again, so that opening it later concerns a window that has been
        // active before, unlike the alert.
        DesktopWindows::activate(known);
        QVERIFY(QTest::qWaitForWindowActive(&known, patience));
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        known.hide();

        // An answer to this click would come too late.
        UserRequest::note();
        DesktopUser::type("Dear ");
        // The title gets a star when the editor has read it.
        QVERIFY(DesktopUser::activateWindow("^\\*"));
        Alert { .message = "Result" }.ask(nullptr);
        DesktopWindows::open(known);
        auto* alert = UserActs::openAlert("Result");
        for (const auto* window : { static_cast<QWidget*>(alert), &known })
            QTRY_VERIFY(isAskingForAttention(*window));
        DesktopUser::type("Anna\n");
        DesktopUser::press({ "ctrl+s" });
        // Trimming removes the line break typed after "Anna". The file is read again until the
        // editor has saved it.
        QTRY_COMPARE(Files::contents(m_letter).trimmed(), "Dear Anna");
        QVERIFY(alert->isVisible() && !alert->isActiveWindow());
        // Later tests look for alerts by their message, and several use this one, so it mustn't
        // stay open.
        UserActs::press(*alert, "好");
    }

    // Closes the same alert in three ways, each time after resetting the request time: by a key on
    // its button, by a request to close its window, and from the program. The first two have to
    // leave a new request behind, the third mustn't.
    void whatAClickAsksForGetsTheKeys()
    {
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        const auto open = [] {
            Alert { .message = "Question" }.ask(nullptr);
            return UserActs::openAlert("Question");
        };
        // A time one minute ahead keeps the request fresh however long the alert takes to appear.
        UserRequest::note(UserRequest::Clock::now() + slowMachine);
        auto* alert = open();
        QTRY_VERIFY(alert->isActiveWindow());
        // Its own buttons count, too.
        UserRequest::note({});
        // Lets twice the alert's unread time pass, so that Return clearly comes after it.
        QTest::qWait(2 * int(Alert::unreadTime.count()));
        DesktopUser::press({ "Return" });
        QTRY_VERIFY(!UserActs::openAlert("Question"));
        QVERIFY(UserRequest::isAwaited(slowMachine));
        // And so does the one in its title bar.
        alert = open();
        UserRequest::note({});
        DesktopWindows::shared().close(quint32(alert->winId()));
        QTRY_VERIFY(!UserActs::openAlert("Question"));
        QVERIFY(UserRequest::isAwaited(slowMachine));
        // But not when the program ends it.
        alert = open();
        // The alert has to be on screen before the program ends it; otherwise this wouldn't show
        // what happens with a window that the user has seen.
        QVERIFY(QTest::qWaitForWindowExposed(alert));
        UserRequest::note({});
        static_cast<QDialog*>(alert)->reject();
        QTRY_VERIFY(!UserActs::openAlert("Question"));
        QVERIFY(!UserRequest::isAwaited(slowMachine));
    }

    /// A result that opens then would get the next words.
    void whoIsAboutToWriteInOurWindowsAsksForNothing()
    {
        QLineEdit field("Dear Anna");
        DesktopWindows::activate(field);
        QVERIFY(QTest::qWaitForWindowActive(&field, patience));
        // One reset is enough for the click and the Backspace: the check after the click shows
        // that the time is still untouched when the key comes. The keys in the loop do leave a
        // request, so there each one needs its own reset.
        UserRequest::note({});
        // The event is given to the window handle, not to the widget, so it enters Qt where input
        // from the windowing system does and passes what listens there.
        QTest::mouseClick(field.windowHandle(), Qt::LeftButton, {}, field.rect().center());
        QVERIFY(!UserRequest::isAwaited(slowMachine));
        QTest::keyClick(field.windowHandle(), Qt::Key_Backspace);
        QVERIFY(!UserRequest::isAwaited(slowMachine));
        // The last two leave a field, which may store what was typed and tell of a failure.
        for (const auto key : { Qt::Key_Return, Qt::Key_Tab, Qt::Key_Backtab }) {
            UserRequest::note({});
            QTest::keyClick(field.windowHandle(), key);
            QVERIFY(UserRequest::isAwaited(slowMachine));
        }
        QTextEdit script;
        DesktopWindows::activate(script);
        QVERIFY(QTest::qWaitForWindowActive(&script, patience));
        UserRequest::note({});
        // In a text edit Tab writes a character, where in a line edit it leaves the field. So the
        // key that counted as a request above mustn't count here, and comparing the text proves
        // that it was really typed.
        QTest::keyClick(script.windowHandle(), Qt::Key_Tab);
        QCOMPARE(script.toPlainText(), "\t");
        QVERIFY(!UserRequest::isAwaited(slowMachine));
    }

    void whoHasGoneOnIsToldOnceWhereACopyIs()
    {
        RecordingWorkspace workspace;
        RecordingNotifications notifications;
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        UserRequest::note({});
        // The item that notifies by itself goes first, so a message from it would also be first in
        // the list. The type is passed as the first constructor argument as well, which is how the
        // posted title tells the two items apart.
        for (const auto& type : { NotifyType::notification, NotifyType::none }) {
            MenuItem copy(type, ActionType::copyTo);
            copy.notifyType = type;
            showInFolder(copy, {}, QDir::tempPath());
        }
        // The other one hears it when the copy is finished.
        QTRY_VERIFY(!notifications.posted().isEmpty());
        QCOMPARE(notifications.posted().first().title, NotifyType::none);
        QCOMPARE(workspace.lastCall(), "");
    }

    // A click and a key are posted right after each other while a tap delays the click. The key
    // has to wait for it, or it would reach whatever had the keys before the click.
    void postedKeysComeAfterTheClickBeforeThem()
    {
        InputWindow window;
        DesktopWindows::activate(window);
        QVERIFY(QTest::qWaitForWindowActive(&window, patience));
        // Some window managers look at each click first.
        auto& tap = PointerTap::shared();
        // Holds a click for 50 ms and then lets it through, which is time enough for a key posted
        // behind it to overtake.
        QVERIFY(tap.start({ 1 }, [](const auto&) {
            QThread::msleep(50);
            return PointerTap::Answer::Pass;
        }));
        // The tap is shared, so it has to be stopped when a check fails, too; else this handler
        // would still slow down the clicks of later tests.
        const auto stop = qScopeGuard([&] { tap.stop(); });
        // The point is worked out here, in the capture, and copied into the job, so the job itself
        // touches no widget.
        GlobalQueue::post([point = window.mapToGlobal(window.rect().center())] {
            using Kind = InputPoster::Record::Kind;
            auto& poster = InputPoster::shared();
            poster.post({ { .kind = Kind::ButtonDown, .button = 1, .point = point },
                { .kind = Kind::ButtonUp, .button = 1, .point = point } });
            poster.post(
                { { .kind = Kind::KeyDown, .key = 'a' }, { .kind = Kind::KeyUp, .key = 'a' } });
        });
        // Both entries have to be there before their order is compared, and waiting for the size
        // sees to that.
        QTRY_COMPARE(window.heard.size(), 2);
        QCOMPARE(window.heard, QStringList({ "click", "a" }));
    }

    /// The window in use hears them, too, and the server's clock counts in steps.
    void theKeysOfAShortcutAreNoTypingAfterIt()
    {
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        const auto display = XDisplay::open();
        // The input is set to this very moment and the request follows at once, so whichever way
        // the two clocks round, the input mustn't look later than the request. One round could hit
        // a lucky moment; a hundred hardly can.
        for (int press = 0; press < 100; ++press) {
            tellInput(*display, 0ms);
            UserRequest::note();
            QVERIFY(UserRequest::isAwaited(slowMachine));
        }
    }

    void whatAPluginPressesIsNoInputOfTheUser_data()
    {
        QTest::addColumn<bool>("isClick");
        QTest::newRow("key") << false;
        QTest::newRow("click") << true;
    }

    // Starts with input a minute ago and a request one second ago, then lets the program itself
    // press a key or click in the editor. The editor reports this as fresh input, newer than the
    // request, and the request still has to count as awaited.
    void whatAPluginPressesIsNoInputOfTheUser()
    {
        QFETCH(const bool, isClick);
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        const auto display = XDisplay::open();
        tellInput(*display, 1min);
        UserRequest::note(UserRequest::Clock::now() - 1s);
        const auto windows = DesktopWindows::shared().visibleWindows().value();
        // The click needs a place on the screen, so the active window is looked up in the list for
        // its bounds.
        const auto letter
            = std::ranges::find(windows, display->activeWindow(), &DesktopWindows::Window::id);
        QVERIFY(letter != windows.end());
        if (isClick)
            InputSimulation::click(letter->bounds.center(), {}, [] { return true; });
        else
            InputSimulation::pressKey("home", {});
        // The age was set to one minute, so a value below 30 seconds shows that the editor has
        // noticed the simulated input. Without this wait the next check could pass before there
        // was anything to tell apart. An age that can't be read counts as 0 and ends the wait.
        QTRY_VERIFY(display->timeSinceInput(display->activeWindow()).value_or(0ms) < 30s);
        QTRY_VERIFY(UserRequest::isAwaited(slowMachine));
    }

    // The keys move from our window to another program, but because we activated it, not because
    // the user went there. So the request noted before has to survive the change.
    void whoIsLedToAnApplicationStillWaits()
    {
        QWidget clicked;
        DesktopWindows::activate(clicked);
        QVERIFY(QTest::qWaitForWindowActive(&clicked, patience));
        UserRequest::note();
        auto& applications = DesktopApplications::shared();
        const auto editor = applications.withIdentifier("org.xfce.mousepad");
        QVERIFY(editor && applications.activate(*editor));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        QTRY_VERIFY(UserRequest::isAwaited(slowMachine));
    }

    // Weighs the age of a request against the last input in the window in use. Twice the usual
    // wait after the request, it is still awaited if the last input was a minute ago, but not if
    // it was a second ago: whoever has typed since has gone on.
    void whoDoesNothingElseWaitsLonger()
    {
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        const auto display = XDisplay::open();
        const auto request = UserRequest::Clock::now() - 2 * UserRequest::usualWait;
        tellInput(*display, 1min);
        UserRequest::note(request);
        QVERIFY(UserRequest::isAwaited());
        tellInput(*display, 1s);
        QVERIFY(!UserRequest::isAwaited());
        // Its window has closed since, and the letter came in its place.
        tellInput(*display, 1min);
        // Some id other than that of the editor's window. The request is as old as the one
        // accepted above and the input lies a minute back again, so what makes the difference is
        // the window that the request came from.
        constexpr quint32 closed = 1;
        UserRequest::note(request, closed);
        QVERIFY(!UserRequest::isAwaited());
        // Something was chosen in it, and takes long.
        UserRequest::note(UserRequest::Clock::now() - 30s, display->activeWindow());
        // With the window in use given, even a request of 30 seconds ago holds, since the last
        // input, a minute ago, came before it. Input of one second ago comes after it and ends the
        // wait.
        QVERIFY(UserRequest::isAwaited());
        tellInput(*display, 1s);
        QVERIFY(!UserRequest::isAwaited());
    }

    void whoWaitedForAPageGetsWhatComesWithIt_data()
    {
        QTest::addColumn<bool>("isLongWork");
        QTest::newRow("its program needs longer to start than people wait for a message") << false;
        QTest::newRow("chosen in the file manager, and opened when the work is done") << true;
    }

    void whoWaitedForAPageGetsWhatComesWithIt()
    {
        QFETCH(bool, isLongWork);
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        // Qt knows the focus only among this program's own windows, so the desktop is asked for
        // the name of the active one.
        const auto inUse = [] {
            return DesktopUser::xdotool({ "getactivewindow", "getwindowname" });
        };
        // A page of before may still be closing.
        QTRY_VERIFY(inUse().contains("letter.txt"));
        const auto display = XDisplay::open();
        tellInput(*display, 1min);
        // Both requests are old and differ in what excuses that: one is 30 seconds old and names
        // the window in use, the other names none and is twice as old as the usual wait. The last
        // input lies a minute back in either case.
        if (isLongWork)
            UserRequest::note(UserRequest::Clock::now() - 30s, display->activeWindow());
        else
            UserRequest::note(UserRequest::Clock::now() - 2 * UserRequest::usualWait);
        // The script looks every 50 ms whether the page has the focus and calls alert once it
        // does. So the message box appears after the page has really been given the keys, and its
        // appearance proves it.
        const auto page = WebPanels::real().open(
            { .title = "Page",
                .html = "<script>const greet = () => document.hasFocus() ? alert('Hello')"
                        " : setTimeout(greet, 50); setTimeout(greet, 0)</script>" },
            { [] {}, [] {}, [] {} });
        QTRY_COMPARE(inUse(), "Tevolta Pro");
    }

    /// Another one in its place would cover a dialog that has come since.
    void aPageStaysInTheWindowThatHasOpened()
    {
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        // Asks for the window's id by its exact title and tries again while the search finds
        // nothing. The id stays text, as it is just compared with another one.
        const auto window = [] {
            QString id;
            // The search fails when another window closes meanwhile.
            waitUntil(std::chrono::milliseconds(patience), [&] {
                id = DesktopUser::xdotool({ "search", "--name", "^Page$" });
                return !id.isEmpty();
            });
            return id;
        };
        QString opened;
        bool isLoaded = false;
        // The first callback notes the id while the page opens, and after loading the search has
        // to find the same one. The variables it writes to are declared before the page, so they
        // are still there while the page is destroyed.
        const auto page = WebPanels::real().open({ .title = "Page", .html = "Hello" },
            { [&] { opened = window(); }, [&] { isLoaded = true; }, [] {} });
        QTRY_VERIFY(isLoaded);
        QCOMPARE(window(), opened);
    }

    /// What closes a page asks first when something would be lost with it.
    void pagesTellWhenTheUserWritesInThem()
    {
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        // Both counters are declared before the page whose callbacks refer to them, since locals
        // are destroyed in reverse order.
        int loads = 0;
        int writings = 0;
        // When pressed, the button changes its own id to "hit". This makes the arrival of a key
        // visible from outside although nothing is written.
        const auto page = WebPanels::real().open(
            { .title = "Notes",
                .html = "<button autofocus onclick='id = `hit`'>Play</button><input id=note>" },
            { [] {}, [&] { ++loads; }, [] {}, [&] { ++writings; } });
        // Focuses the first element that matches and tells whether the script went through.
        // Without a match querySelector gives null and the call on it throws, so the result is
        // false; polling this with "#hit" therefore waits for the button to have been pressed.
        const auto focus = [&](const QString& element) {
            std::optional<bool> isThere;
            page->evaluate("document.querySelector('" + element + "').focus()",
                [&](const auto& outcome) { isThere = bool(outcome); });
            return QTest::qWaitFor([&] { return isThere.has_value(); }) && *isThere;
        };
        QTRY_COMPARE(loads, 1);
        QVERIFY(DesktopUser::activateWindow("Notes"));
        QVERIFY(focus("button"));
        // Neither key writes anything on a button, though the space presses it. Hence the counter
        // has to be still at 0 afterwards.
        DesktopUser::xdotool({ "key", "x", "space" });
        // Else they may come to the field.
        QTRY_VERIFY(focus("#hit"));
        QVERIFY(focus("input"));
        QCOMPARE(writings, 0);
        // The field gets the keys a moment later.
        const auto write = [&] {
            DesktopUser::xdotool({ "type", "abc" });
            return writings;
        };
        // QTRY_COMPARE calls write again on each try, so "abc" may be typed several times before
        // the page reports it. The count still has to be 1: a page tells once that it is written
        // in, not for each letter.
        QTRY_COMPARE(write(), 1);
        // New contents start afresh: the count of loads rises to 2, and the next change has to be
        // reported again.
        page->show("<input type=checkbox>");
        QTRY_COMPARE(loads, 2);
        QVERIFY(focus("input"));
        // Ticking a box counts as writing although no text appears. As above, repeated tries may
        // press the key more than once.
        const auto tick = [&] {
            DesktopUser::xdotool({ "key", "space" });
            return writings;
        };
        QTRY_COMPARE(tick(), 2);

        // A link that leads to no other page leaves it there.
        const HttpServer server([](const auto&) { return HttpServer::Answer { .status = 204 }; });
        // Status 204 tells the browser to stay on the document it shows. The end of this load is
        // reported nevertheless, and since the ticked box is still there, the writing has to be
        // reported once more, without another key.
        page->evaluate("location = '" + server.url("/") + "'", [](const auto&) {});
        QTRY_COMPARE(loads, 3);
        QTRY_COMPARE(writings, 3);
    }

    // Tries the same thing from both sides: a script that copies without a click has to be
    // refused, and a script that runs because of a real click has to reach the clipboard.
    void pagesCopyOnlyWhenTheUserClicks()
    {
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        const HttpServer server([](const HttpServer::Request&) {
            return HttpServer::Answer {
                .body = "<html onclick=\"navigator.clipboard.writeText('Clicked')\">"
                        "<textarea id=text>Unasked</textarea>",
                .headers = "Content-Type: text/html\r\n",
            };
        });
        bool isLoaded = false;
        const auto page = WebPanels::real().open({ .title = "Copying", .url = server.url("/") },
            { [] {}, [&] { isLoaded = true; }, [] {} });
        QTRY_VERIFY(isLoaded);
        QString isCopied;
        // String() turns the answer of execCommand into text for the callback. "false" thus means
        // that the copy was refused, while an empty text means that no answer has come yet, and
        // the polling goes on.
        page->evaluate("text.select(); String(document.execCommand('copy'))",
            [&](const auto& outcome) { isCopied = outcome.value().value_or(QString()); });
        QTRY_COMPARE(isCopied, "false");

        QVERIFY(DesktopUser::activateWindow("Copying"));
        const auto window = DesktopUser::xdotool({ "search", "--name", "^Copying$" });
        // The position is relative to the page's window. The handler sits on the html element, so
        // it also hears clicks that bubble up from elements inside it.
        DesktopUser::xdotool({ "mousemove", "--window", window, "400", "300", "click", "1" });
        QTRY_COMPARE(QGuiApplication::clipboard()->text(), "Clicked");
    }

    void whoWatchesWorkGetsItsQuestion_data()
    {
        QTest::addColumn<bool>("isAtWork");
        QTest::newRow("while it goes on") << true;
        QTest::newRow("at its end") << false;
    }
    // The user watches a progress window that has the keys, and then a question comes up without a
    // recent request. It still has to get the keys, both while the progress window is open and
    // when it has closed just before.
    void whoWatchesWorkGetsItsQuestion()
    {
        QFETCH(bool, isAtWork);
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        const auto work = std::make_shared<ProgressDialogController>("Work", "", true, true);
        // This fresh request is for the progress window. It is reset once that window is active,
        // so the question can't owe the keys to it.
        UserRequest::note(UserRequest::Clock::now() + slowMachine);
        work->show();
        QTRY_VERIFY(work->panel().isActiveWindow());
        // It has taken long.
        UserRequest::note({});
        if (!isAtWork)
            work->close();
        Alert { .message = "Question" }.ask(nullptr);
        auto* question = UserActs::openAlert("Question");
        QTRY_VERIFY(question->isActiveWindow());
        QTRY_COMPARE(frontWindow(), question->winId());
        UserActs::press(*question, "好");
    }

    /// Under MATE all that opens without the keys asks for it.
    void theTimeIsToldWhoeverReadsTheEvents()
    {
        // The first time comes over a separate connection, the second over the one whose events Qt
        // reads. The times may be equal, as two calls can fall into the same millisecond.
        const auto earlier = XDisplay::open()->time();
        QVERIFY(XDisplay::ofApplication()->time() >= earlier);
    }

    /// The second one is for the menu that the first has closed.
    void aDoubleClickHidesNoAnswer_data()
    {
        QTest::addColumn<bool>("isMenuOfPanel");
        QTest::newRow("on the window in use") << false;
        QTest::newRow("on another one, below the panel's menu") << true;
    }
    // Plays a double click of which the first click has brought up a result and the second puts
    // the letter in front of it again. The alert has to come back by itself within twice its
    // unread time.
    void aDoubleClickHidesNoAnswer()
    {
        QFETCH(bool, isMenuOfPanel);
        QWidget inUse;
        // A small window in the corner of the screen leaves the editor in sight, where the pointer
        // is placed.
        const auto corner = inUse.screen()->geometry().bottomRight();
        inUse.setGeometry(QRect(corner - QPoint(100, 100), corner));
        // Makes one attempt and returns how it went. It can't use QVERIFY, which would record a
        // failure and returns without a value, while here a failed attempt may be repeated.
        const auto comesBack = [&] {
            DesktopUser::activateWindow("letter.txt");
            const auto letter = DesktopWindows::shared().activeWindow().value_or(0);
            DesktopUser::xdotool(
                { "search", "--name", "letter.txt", "mousemove", "--window", "%1", "9", "9" });
            // In this case our own window has the keys while the pointer rests on the letter, so
            // the window of the second click is not the one that was in use.
            if (isMenuOfPanel) {
                DesktopWindows::activate(inUse);
                comesTrue([&] { return DesktopWindows::shared().activeWindow() == inUse.winId(); });
            }
            UserRequest::note(UserRequest::Clock::now() + slowMachine);
            Alert { .message = "Result" }.ask(nullptr);
            auto* alert = UserActs::openAlert("Result");
            const auto isInFront = [&] { return alert->isActiveWindow(); };
            const bool wasInFront = comesTrue(isInFront);
            // Another program would take too long to start.
            DesktopWindows::shared().activate(letter);
            // Both steps are needed: unless the alert is first seen to lose its place, waiting for
            // its return would succeed at once on the old state.
            const bool isBack = comesTrue([&] { return !isInFront(); })
                && QTest::qWaitFor(isInFront, 2 * int(Alert::unreadTime.count()));
            UserActs::press(*alert, "好");
            return wasInFront && isBack;
        };
        // On a busy machine the second click may come too late for that.
        bool hasComeBack = false;
        // Up to five attempts, ending with the first that works.
        for (int attempt = 0; attempt < 5 && !hasComeBack; ++attempt)
            hasComeBack = comesBack();
        QVERIFY(hasComeBack);
    }

    /// That is no double click, however soon it comes.
    void aClickElsewhereLeavesTheAnswer()
    {
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        // The pointer is in the corner of the screen when the request is noted and moves into the
        // editor afterwards. So the click falls on another place than the request did, which sets
        // it apart from a double click.
        DesktopUser::xdotool({ "mousemove", "0", "0" });
        UserRequest::note();
        DesktopUser::xdotool(
            { "search", "--name", "letter.txt", "mousemove", "--window", "%1", "20", "100" });
        Alert { .message = "Result" }.ask(nullptr);
        auto* alert = UserActs::openAlert("Result");
        QTRY_VERIFY(alert->isActiveWindow());
        DesktopUser::xdotool({ "click", "1" });
        QTRY_VERIFY(!alert->isActiveWindow());
        // If the alert were to fight its way back, it would do so within this time. Checking right
        // away would prove nothing.
        QTest::qWait(2 * int(Alert::unreadTime.count()));
        QVERIFY(!alert->isActiveWindow());
        UserActs::press(*alert, "好");
    }

    /// With one of Wayland in use it looks as if no window had the keys.
    void lateAnswersLeaveTheKeysToProgramsOfWayland()
    {
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        const auto display = XDisplay::open();
        const auto letter = display->activeWindow();
        // Brings the editor back at the end, even after a failed check, since the tests that
        // follow need its window.
        const auto bringBack = qScopeGuard([&] { display->activate(letter); });
        // With the editor minimised the X server names no active window, and its id reads as 0.
        // That is the same picture as when a Wayland program has the keys, so an answer to a
        // request of 3 seconds ago has to leave them alone.
        display->minimize(letter);
        QTRY_COMPARE(display->activeWindow(), 0U);
        UserRequest::note(UserRequest::Clock::now() - 3s);
        Alert { .message = "Result" }.ask(nullptr);
        auto* alert = UserActs::openAlert("Result");
        QTest::qWait(2 * int(Alert::unreadTime.count()));
        QVERIFY(!alert->isActiveWindow());
        UserActs::press(*alert, "好");
    }

    /// The plugin goes on with the window in front, which it may move or write into.
    void aPermissionComesWithTheWindowBehindItsQuestion()
    {
        const TestContainer container;
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        const auto letter = DesktopWindows::shared().activeWindow();
        UserRequest::note(UserRequest::Clock::now() + slowMachine);
        // The job below works with a copy, and what is given to the copy arrives at the original,
        // where this thread waits.
        const Answer<std::optional<DesktopWindows::WindowId>> front;
        // The question is asked in a job of the queue, as this thread has to go on handling
        // events, find the alert and press its button. The active window is read as the first
        // thing after the consent, so the letter has to be in front again by then, not a moment
        // later.
        GlobalQueue::post([front] {
            Plugin plugin;
            plugin.id = "com.example.snap";
            askForPluginConsent(plugin, "window", [] { return false; });
            front.give(DesktopWindows::shared().activeWindow());
        });
        QTRY_VERIFY(UserActs::openAlert("请求权限"));
        auto* alert = UserActs::openAlert("请求权限");
        QTRY_VERIFY(alert->isActiveWindow());
        UserActs::press(*alert, "允许");
        QCOMPARE(front.wait(), letter);
    }

    void typingGoesOnWhereNobodyTellsOfIt_data()
    {
        QTest::addColumn<bool>("isRequestFromThere");
        QTest::newRow("in the terminal in use") << true;
        QTest::newRow("in one below the menu") << false;
    }
    // The terminal neither gets nor reports input through us, so its typing leaves no trace that
    // could be looked up. The result must still not take the keys, whether the request came from
    // the terminal or from the window used before it.
    void typingGoesOnWhereNobodyTellsOfIt()
    {
        QFETCH(bool, isRequestFromThere);
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        const SilentWindow terminal;
        // Noted while the editor is in use, so that the terminal comes to the front after the
        // request. In the other case the request is noted below, with the terminal already active
        // and the pointer on it.
        if (!isRequestFromThere)
            UserRequest::note();
        QVERIFY(DesktopUser::activateWindow("terminal"));
        DesktopUser::xdotool(
            { "search", "--name", "terminal", "mousemove", "--window", "%1", "9", "9" });
        if (isRequestFromThere)
            UserRequest::note();
        // What comes sooner may be a double click.
        QTest::qWait(QGuiApplication::styleHints()->mouseDoubleClickInterval());
        DesktopUser::type("l");
        Alert { .message = "Result" }.ask(nullptr);
        auto* alert = UserActs::openAlert("Result");
        QTRY_VERIFY(isAskingForAttention(*alert));
        DesktopUser::type("s");
        QTest::qWait(2 * int(Alert::unreadTime.count()));
        QVERIFY(!alert->isActiveWindow());
        UserActs::press(*alert, "好");
    }

    void whoHasGoneElsewhereKeepsTheKeys_data()
    {
        QTest::addColumn<bool>("isToldLate");
        QTest::newRow("after we have heard of the click") << false;
        QTest::newRow("before") << true;
    }

    /// They are about to write there.
    void whoHasGoneElsewhereKeepsTheKeys()
    {
        QFETCH(bool, isToldLate);
        // Kept in a variable, so that both notes speak of the same request. As it lies a minute
        // ahead, it can't simply lapse, and leaving the clicked window has to be the reason why
        // the alert gets no keys.
        const auto time = UserRequest::Clock::now() + slowMachine;
        QWidget clicked;
        DesktopWindows::activate(clicked);
        QVERIFY(QTest::qWaitForWindowActive(&clicked, patience));
        UserRequest::note(time);
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        // Tells of the same request again after the letter has come to the front, this time with
        // the window where the click was.
        if (isToldLate)
            UserRequest::note(time, quint32(clicked.winId()));
        Alert { .message = "Result" }.ask(nullptr);
        auto* alert = UserActs::openAlert("Result");
        QTRY_VERIFY(isAskingForAttention(*alert));
        QVERIFY(!alert->isActiveWindow());
        UserActs::press(*alert, "好");
    }

    /// The window manager hasn't heard of it yet.
    void whoGoesElsewhereInThatMomentKeepsTheKeys_data()
    {
        QTest::addColumn<bool>("hasOwner");
        QTest::newRow("from a result") << false;
        QTest::newRow("from a message that blocks its owner") << true;
    }
    // Stops the window manager while the user clicks on the editor and the alert opens, so it
    // finds both waiting when it goes on. The click has to win, although the active window that
    // can be read in between is still the old one.
    void whoGoesElsewhereInThatMomentKeepsTheKeys()
    {
        QFETCH(bool, hasOwner);
        const auto display = XDisplay::ofApplication();
        // Openbox writes its process id on the root window. Under another window manager this
        // gives 0, and the check below ends the test before any signal is sent; that matters,
        // because kill with 0 addresses the whole process group of the caller.
        const auto windowManager
            = pid_t(display->property(display->root(), "_OPENBOX_PID").value(0));
        QVERIFY(windowManager > 0);
        QWidget owner;
        const auto corner = owner.screen()->geometry().bottomRight();
        owner.setGeometry(QRect(corner - QPoint(100, 100), corner));
        DesktopWindows::activate(owner);
        QVERIFY(QTest::qWaitForWindowActive(&owner, patience));
        UserRequest::note(UserRequest::Clock::now() - 500ms);
        ::kill(windowManager, SIGSTOP);
        // Declared before the thread that waits on it, so the thread, which joins when destroyed,
        // has ended before the semaphore goes.
        std::binary_semaphore isAlertOpen(0);
        // Wakes the window manager when the alert has been asked for, or after 5 seconds. The
        // limit keeps the desktop from standing still for good if the click or the alert is itself
        // held up by the stopped manager, and then never gets as far as the release.
        const std::jthread busy([&] {
            // It may hold the display, and then everybody waits for this.
            isAlertOpen.try_acquire_for(5s);
            ::kill(windowManager, SIGCONT);
        });
        DesktopUser::xdotool({ "search", "--name", "letter.txt", "mousemove", "--window", "%1",
            "20", "100", "click", "1" });
        Alert { .message = "Result" }.ask(hasOwner ? &owner : nullptr);
        isAlertOpen.release();
        auto* alert = UserActs::openAlert("Result");
        QTRY_VERIFY(isAskingForAttention(*alert));
        QVERIFY(!alert->isActiveWindow());
        UserActs::press(*alert, "好");
    }

    /// The first of two results is read and closed, and the letter goes on.
    void whoHasClosedAMessageAndGoneElsewhereKeepsTheKeys()
    {
        QWidget behind;
        DesktopWindows::activate(behind);
        QVERIFY(QTest::qWaitForWindowActive(&behind, patience));
        Alert { .message = "First" }.ask(nullptr);
        auto* first = UserActs::openAlert("First");
        QTRY_VERIFY(first->isActiveWindow());
        // A minute ahead, so the request is still fresh when the second message comes. That the
        // user has gone to the letter since has to outweigh it.
        UserRequest::note(UserRequest::Clock::now() + slowMachine);
        UserActs::press(*first, "好");
        QTRY_VERIFY(behind.isActiveWindow());
        QTest::qWait(int(Alert::unreadTime.count()));
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        Alert { .message = "Second" }.ask(nullptr);
        auto* second = UserActs::openAlert("Second");
        QTRY_VERIFY(isAskingForAttention(*second));
        QVERIFY(!second->isActiveWindow());
        UserActs::press(*second, "好");
    }

    void theNewestQuestionComesInFrontOfTheOthers()
    {
        const QStringList messages { "First", "Second", "Third" };
        for (const auto& message : messages) {
            UserRequest::note();
            Alert { .message = message }.ask(nullptr);
            QTRY_VERIFY(UserActs::openAlert(message));
        }
        // Puts the oldest alert in front, so the order in which they were used differs from the
        // order in which they opened. Bringing them to the front then has to choose the one opened
        // last.
        auto* first = UserActs::openAlert(messages.first());
        DesktopWindows::activate(*first);
        QTRY_VERIFY(first->isActiveWindow());
        Alert::bringOpenToFront();
        QTRY_VERIFY(UserActs::openAlert(messages.last())->isActiveWindow());
        for (const auto& message : messages)
            UserActs::press(*UserActs::openAlert(message), "好");
    }

    void onlyQuestionsFromBeforeAreBroughtToTheFront()
    {
        QWidget elsewhere;
        DesktopWindows::activate(elsewhere);
        QVERIFY(QTest::qWaitForWindowActive(&elsewhere, patience));
        constexpr quint32 nextWorkspace = 1;
        // Workspaces are counted from 0, so 1 is the second. Once our window is there, it is no
        // longer exposed, which the next line waits for.
        XDisplay::ofApplication()->request(
            xcb_window_t(elsewhere.winId()), "_NET_WM_DESKTOP", { nextWorkspace });
        QTRY_VERIFY(!elsewhere.windowHandle()->isExposed());
        // No question is open at this moment. The call mustn't be kept in mind and then applied to
        // the alert that opens after it.
        Alert::bringOpenToFront();
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        UserRequest::note({});
        Alert { .message = "Answer" }.ask(nullptr);
        auto* alert = UserActs::openAlert("Answer");
        constexpr int longestWait = 1500;
        // Here the wait is meant to fail: it runs for its full 1.5 seconds, and the alert may not
        // become active at any time during it.
        QVERIFY(!QTest::qWaitFor([&] { return alert->isActiveWindow(); }, longestWait));
        UserActs::press(*alert, "好");
        // Whoever asks for the window gets it where they are.
        DesktopWindows::activate(elsewhere);
        QTRY_VERIFY(elsewhere.windowHandle()->isExposed() && elsewhere.isActiveWindow());
    }

    /// Xfce's window manager gives the keys to whatever opens as modal.
    void aMessageBlocksItsOwnerOnlyWhenThatIsInUse()
    {
        QWidget owner;
        DesktopWindows::activate(owner);
        QVERIFY(QTest::qWaitForWindowActive(&owner, patience));
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        UserRequest::note({});
        Alert { .message = "Backed up" }.ask(&owner);
        auto* alert = UserActs::openAlert("Backed up");
        QTRY_VERIFY(isAskingForAttention(*alert));
        QVERIFY(!hasState(*alert, "_NET_WM_STATE_MODAL"));
        // The alert becomes modal only when its owner is in use again, while it is already on
        // screen. Its place is kept to check that the change doesn't make it jump.
        const auto place = alert->geometry();
        DesktopWindows::activate(owner);
        QTRY_VERIFY(alert->isActiveWindow() && alert->isModal());
        QTRY_COMPARE(alert->geometry(), place);
        UserActs::press(*alert, "好");
    }

    /// It would tell the user that a failure "is ready".
    void onGnomeNoWindowAsksForAttention()
    {
        // Lasts until the end of the test, so all that is opened here meets this name.
        const NameOfWindowManager gnome("GNOME Shell");
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        UserRequest::note({});
        Alert { .message = "Failed" }.ask(nullptr);
        auto* alert = UserActs::openAlert("Failed");
        QTRY_VERIFY(alert->windowHandle()->isExposed());
        // Gives a mark the time to appear. Looking for it right after the alert opens could pass
        // just because it was too early.
        QTest::qWait(int(Alert::unreadTime.count()));
        QTRY_VERIFY(!isAskingForAttention(*alert));
        QVERIFY(!alert->isActiveWindow());
        UserActs::press(*alert, "好");
    }

    void aWindowOpensInTheSizeThatItWants()
    {
        // Its contents would be smaller.
        QTextEdit window;
        constexpr QSize size(500, 430);
        window.resize(size);
        DesktopWindows::activateCentered(window);
        QVERIFY(QTest::qWaitForWindowActive(&window, patience));
        QCOMPARE(window.size(), size);
    }

    /// The window manager leaves an edge in sight when a screen is unplugged.
    void aWindowComesBackFromTheEdge()
    {
        QWidget window;
        window.resize(400, 300);
        const auto room = window.screen()->geometry();
        // With its left edge 20 pixels before the right border, just a strip of the 400 pixels is
        // in sight. Activating it has to bring the whole window back, its frame included.
        window.move(room.right() - 20, 100);
        DesktopWindows::activate(window);
        QTRY_VERIFY(room.contains(window.frameGeometry()));
    }

    /// As when the program ends, but a copy in the dialog can't.
    void aWithdrawnDialogIsOpenButSeenNowhere()
    {
        QDialog dialog;
        dialog.show();
        const auto display = XDisplay::open();
        const auto id = xcb_window_t(dialog.winId());
        // The window manager lists here the windows it manages. A minimised window stays in the
        // list and a withdrawn one leaves it, so this tells the two states apart.
        const auto isInTaskbar
            = [&] { return display->property(display->root(), "_NET_CLIENT_LIST").contains(id); };
        QTRY_VERIFY(isInTaskbar());
        display->minimize(id);
        QTRY_VERIFY(display->isMinimized(id));
        withdraw(dialog);
        QTRY_VERIFY(!isInTaskbar());
        // For Qt the dialog is still open, so the program can go on treating it as shown, although
        // nobody sees it.
        QVERIFY(dialog.isVisible());
    }

    /// A plugin may ask as soon as it is installed, while the user is told of that.
    void aQuestionInFrontOfAMessageGetsTheKeys()
    {
        QWidget owner;
        DesktopWindows::activate(owner);
        QVERIFY(QTest::qWaitForWindowActive(&owner, patience));
        // The window manager tells all others a moment later.
        QTRY_VERIFY(DesktopWindows::shared().activeWindow() == owner.winId());
        // The callback waits as long as people usually do before it opens the next message, so the
        // Return that answered the first question is no longer fresh by then.
        Alert { .message = "Install?" }.ask(&owner, [&](int) {
            // An installation that takes its time.
            QTest::qWait(int(std::chrono::milliseconds(UserRequest::usualWait).count()));
            Alert { .message = "Installed" }.ask(&owner);
        });
        auto* review = UserActs::openAlert("Install?");
        QTRY_VERIFY(review->isActiveWindow());
        QTest::qWait(2 * int(Alert::unreadTime.count()));
        DesktopUser::press({ "Return" });
        QTRY_VERIFY(UserActs::openAlert("Installed"));
        auto* message = UserActs::openAlert("Installed");
        QTRY_VERIFY(message->isActiveWindow());
        Alert { .message = "Question" }.ask(nullptr);
        auto* question = UserActs::openAlert("Question");
        QTRY_VERIFY(question->isActiveWindow());
        QTRY_COMPARE(frontWindow(), question->winId());
        UserActs::press(*question, "好");
        // Closing the question has to give the keys back to the message it had covered, not to the
        // owner behind both.
        QTRY_VERIFY(message->isActiveWindow());
        UserActs::press(*message, "好");
    }

    /// When a question closes, Xfce's window manager gives the keys to the dialog's owner.
    void theNextQuestionComesInFrontOfAnOpenDialog()
    {
        QWidget owner;
        DesktopWindows::activate(owner);
        QVERIFY(QTest::qWaitForWindowActive(&owner, patience));
        QDialog dialog(&owner);
        UserRequest::note();
        DesktopWindows::openPanel(dialog, &owner);
        QTRY_VERIFY(dialog.isActiveWindow());
        UserRequest::note();
        Alert { .message = "First" }.ask(nullptr, [&](int) {
            const auto display = XDisplay::ofApplication();
            // Hands the keys to the owner directly at the X server, in the very moment when the
            // first question closes. This plays the behaviour of such a window manager under any
            // other, and the second question has to take the keys from there.
            xcb_set_input_focus(display->connection(), XCB_INPUT_FOCUS_PARENT,
                xcb_window_t(owner.winId()), XCB_CURRENT_TIME);
            Alert { .message = "Second" }.ask(nullptr);
        });
        QTRY_VERIFY(UserActs::openAlert("First")->isActiveWindow());
        QTest::qWait(2 * int(Alert::unreadTime.count()));
        DesktopUser::press({ "Return" });
        QTRY_VERIFY(UserActs::openAlert("Second"));
        auto* second = UserActs::openAlert("Second");
        // Checked after a pause, so that a change of focus still on its way can't come after the
        // check.
        QTest::qWait(2 * int(Alert::unreadTime.count()));
        QTRY_VERIFY(second->isActiveWindow());
        QTRY_COMPARE(frontWindow(), second->winId());
        UserActs::press(*second, "好");
    }

    /// Most window managers would keep it in front of the others, and those of Xfce and MATE would
    /// give it the keys when a dialog of another one closes.
    void aQuestionWithoutOwnerBelongsToNoWindow()
    {
        QWidget inUse;
        DesktopWindows::activate(inUse);
        QVERIFY(QTest::qWaitForWindowActive(&inUse, patience));
        // WM_HINTS is a row of numbers in a fixed order, flags first, and the window group is the
        // ninth, at index 8. A window without it gives 0.
        const auto group = [](const QWidget& window) {
            constexpr int group = 8;
            return XDisplay::ofApplication()
                ->property(quint32(window.internalWinId()), "WM_HINTS")
                .value(group);
        };
        // Opens a question, a progress window and a form, none with an owner, and reads their
        // groups. Normally each leads a group of its own, so the group equals its own window id;
        // under GNOME's name all three share the group of the window in use.
        const auto open = [&](bool belongsToAll) {
            Alert { .message = "Question" }.ask(nullptr);
            ProgressDialogController work("Work", "", true, true);
            work.showWithoutKeys({});
            const auto form = std::make_shared<FormDialogController>("Form", Value::List());
            form->showNonBlocking({}, {}, {});
            auto* question = UserActs::openAlert("Question");
            // Without this check two missing groups, both 0, would pass as a shared one.
            QVERIFY(group(inUse) != 0);
            QCOMPARE(group(form->panel()), belongsToAll ? group(inUse) : form->panel().winId());
            QCOMPARE(group(*question), belongsToAll ? group(inUse) : question->winId());
            QCOMPARE(group(work.panel()), belongsToAll ? group(inUse) : work.panel().winId());
            UserActs::press(*question, "好");
        };
        open(false);
        // GNOME has no taskbar that would lead to them.
        const NameOfWindowManager gnome("GNOME Shell");
        open(true);
    }

    /// There they stay above it.
    void onGnomeDialogsMakeRoomForTheWantedWindow_data()
    {
        QTest::addColumn<QSize>("size");
        QTest::newRow("smaller") << QSize(400, 130);
        QTest::newRow("larger") << QSize(380, 450);
        QTest::newRow("too large for the place beside it") << QSize(480, 450);
    }
    void onGnomeDialogsMakeRoomForTheWantedWindow()
    {
        QFETCH(const QSize, size);
        const NameOfWindowManager gnome("GNOME Shell");
        QDialog form;
        form.resize(size);
        DesktopWindows::openPanel(form);
        QTRY_VERIFY(form.windowHandle()->isExposed());
        form.move(440, 300);
        QWidget settings;
        settings.resize(480, 300);
        DesktopWindows::activateCentered(settings);
        // In the way means that more than a quarter of the window's width is covered, or its top
        // right corner. For a width of 480 the limit is 120: with 121 pixels hidden, 4 * 121 = 484
        // exceeds it.
        const auto isInTheWay = [&] {
            const auto place = settings.frameGeometry();
            const auto hidden = place.intersected(form.frameGeometry());
            return 4 * hidden.width() > place.width() || hidden.contains(place.topRight());
        };
        // Makes sure that the dialog really starts out in the way; otherwise the check after it
        // would pass without anything having moved.
        QVERIFY(isInTheWay());
        QTRY_VERIFY(!isInTheWay());
        // Also when it is open already, behind them.
        settings.move(settings.x() - 20, settings.y());
        // Puts the dialog exactly where the open window is, which has to be undone by activating
        // that window a second time.
        form.move(settings.pos());
        QTRY_VERIFY(isInTheWay());
        DesktopWindows::activateCentered(settings);
        QTRY_VERIFY(!isInTheWay());
    }

    /// Several downloads may fail while the user is elsewhere, and more while a message is read.
    void messagesOfOneWindowAreReadOneAfterAnother()
    {
        QWidget owner;
        DesktopWindows::activate(owner);
        QVERIFY(QTest::qWaitForWindowActive(&owner, patience));
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!QGuiApplication::focusWindow());
        UserRequest::note({});
        int read = 0;
        // The callback runs when a message is answered, so the counter tells how many have been
        // read.
        const auto tell = [&] { Alert { .message = "Failed" }.ask(&owner, [&](int) { ++read; }); };
        for (int message = 0; message < 3; ++message)
            tell();
        QTRY_VERIFY(isAskingForAttention(*UserActs::openAlert("Failed")));
        DesktopWindows::activate(owner);
        // Five rounds for the three messages from before and the two that arrive in the second
        // round. Each round expects a dialog with the keys and closes it with Return.
        for (int message = 0; message < 5; ++message) {
            QTRY_VERIFY(qobject_cast<QDialog*>(QApplication::activeWindow()));
            QTest::qWait(2 * int(Alert::unreadTime.count()));
            // Two more arrive while the second message is being read. They have to queue up behind
            // it; the pause gives one that opens too early the time to show itself before the
            // front window is compared.
            if (message == 1) {
                tell();
                tell();
                QTest::qWait(2 * int(Alert::unreadTime.count()));
            }
            QCOMPARE(frontWindow(), QApplication::activeWindow()->winId());
            DesktopUser::press({ "Return" });
            // One Return has to close exactly one message. A higher count would mean that the key
            // had answered one that nobody had seen.
            QTRY_COMPARE(read, message + 1);
        }
        QTRY_VERIFY(owner.isActiveWindow());
    }

    void messageOpensAfterOneThatHasGoneWithItsForm()
    {
        QWidget owner;
        auto* form = new QWidget(&owner);
        DesktopWindows::activate(owner);
        QVERIFY(QTest::qWaitForWindowActive(&owner, patience));
        // The form is a child of the owner, so both messages belong to the same window, and the
        // second has to wait for the first.
        Alert { .message = "Delete it?" }.ask(form, {});
        Alert { .message = "Failed" }.ask(&owner, {});
        QTRY_VERIFY(UserActs::openAlert("Delete it?"));
        QVERIFY(!UserActs::openAlert("Failed"));
        // The question disappears with its form and is not answered by anyone. The message waiting
        // behind it must still get its turn.
        delete form;
        QTRY_VERIFY(UserActs::openAlert("Failed"));
    }

    /// A key would answer the other one unseen.
    void ofTwoDialogsTheOneWithTheKeysIsInFront_data()
    {
        QTest::addColumn<bool>("takesKeys");
        QTest::newRow("a message that comes by itself") << false;
        QTest::newRow("an answer that took its time") << true;
    }
    void ofTwoDialogsTheOneWithTheKeysIsInFront()
    {
        QFETCH(bool, takesKeys);
        Alert { .message = "Question" }.ask(nullptr);
        auto* question = UserActs::openAlert("Question");
        DesktopWindows::activate(*question);
        QTRY_VERIFY(question->isActiveWindow());
        // Either a request of half a second ago, recent enough for the message to take the keys,
        // or an empty time, with which it has to leave them to the question.
        UserRequest::note(
            takesKeys ? UserRequest::Clock::now() - 500ms : UserRequest::Clock::time_point());
        Alert { .message = "Failed", .detail = "The disk doesn't answer." }.ask(nullptr);
        // Until it stands there a slow machine may take longer than people wait.
        if (takesKeys)
            UserRequest::note(UserRequest::Clock::now() + slowMachine);
        auto* message = UserActs::openAlert("Failed");
        QTRY_VERIFY(takesKeys ? message->isActiveWindow() : isAskingForAttention(*message));
        // The keys and the place in front have to go together: the dialog that is active is also
        // the one that the last comparison expects on top.
        QCOMPARE(question->isActiveWindow(), !takesKeys);
        QTRY_COMPARE(frontWindow(), (takesKeys ? message : question)->winId());
        UserActs::press(*question, "好");
        UserActs::press(*message, "好");
    }

    void aMessageShowsBesideTheBiggerDialogInUse()
    {
        QDialog form;
        form.resize(600, 400);
        DesktopWindows::activate(form);
        QTRY_VERIFY(form.isActiveWindow());
        UserRequest::note(UserRequest::Clock::time_point());
        Alert { .message = "Failed" }.ask(nullptr);
        auto* message = UserActs::openAlert("Failed");
        QTRY_VERIFY(isAskingForAttention(*message));
        // Without the keys the message stays behind the dialog, and the dialog is large enough to
        // hide it. So the two frames mustn't overlap at all.
        QTRY_VERIFY(!form.frameGeometry().intersects(message->frameGeometry()));
        QVERIFY(form.isActiveWindow());
        UserActs::press(*message, "好");
    }

    /// The owner of the question comes in front with it, and may hide all that is smaller.
    void aMessageShowsWhenTheQuestionBeforeItIsAnswered()
    {
        QWidget owner;
        // Covers all the free space of the screen, so whatever lies behind this window can't be
        // seen.
        owner.setGeometry(owner.screen()->availableGeometry());
        DesktopWindows::activate(owner);
        QTRY_VERIFY(owner.isActiveWindow());
        UserRequest::note(UserRequest::Clock::now() + slowMachine);
        Alert { .message = "Question" }.ask(&owner);
        auto* question = UserActs::openAlert("Question");
        QTRY_VERIFY(question->isActiveWindow());
        UserRequest::note(UserRequest::Clock::time_point());
        Alert { .message = "Failed" }.ask(nullptr);
        auto* message = UserActs::openAlert("Failed");
        QTRY_VERIFY(isAskingForAttention(*message));
        QTRY_COMPARE(frontWindow(), question->winId());
        UserActs::press(*question, "好");
        // When the question is gone, its owner would cover the message. The message has to be in
        // front of it now, though it came without a request.
        QTRY_COMPARE(frontWindow(), message->winId());
        UserActs::press(*message, "好");
    }

    void aFolderThatIsOpenAlreadyComesToTheFront()
    {
        QWidget folder;
        DesktopWindows::activate(folder);
        QVERIFY(QTest::qWaitForWindowActive(&folder, patience));
        // Claims that our own widget shows the folder in which the letter lies. As this file
        // manager raises nothing itself, the widget becomes active only if Workspace finds it by
        // the path written on it and brings it forward.
        const IdleFileManager fileManager({ { &folder, { m_folder.path() } } });
        QVERIFY(DesktopUser::activateWindow("letter.txt"));
        QTRY_VERIFY(!folder.isActiveWindow());
        Workspace::real().reveal({ m_letter });
        QTRY_VERIFY(folder.isActiveWindow());
    }

    /// Of several the file manager chooses the latest, maybe on another workspace.
    void newFilesAreSelectedInNoOtherWindowOfTheirFolder()
    {
        QWidget first;
        QWidget second;
        // Activates the first window, then the second, then the first again, so both have been in
        // use and the first is the current one.
        for (auto* window : { &first, &second, &first }) {
            DesktopWindows::activate(*window);
            QTRY_VERIFY(window->isActiveWindow());
        }
        // One folder is open in both windows, the other in the second alone, so a request to show
        // a file in the first folder could end up in either window.
        const IdleFileManager fileManager(
            { { &first, { "/shown twice" } }, { &second, { "/shown twice", "/shown" } } });
        const auto select = [](const QString& path) {
            Workspace::real().selectWhereShown({ path }, [] { return true; });
        };
        select("/shown twice/early.txt");
        select("/shown/new.txt");
        // Waits until the request for new.txt has come through before the second window is
        // activated, so that early.txt is dealt with while the first one is still in use.
        QTRY_VERIFY(!fileManager.shown.isEmpty());
        DesktopWindows::activate(second);
        QTRY_VERIFY(second.isActiveWindow());
        select("/shown twice/late.txt");
        // early.txt mustn't appear, because its folder was open in a window other than the one in
        // use as well. new.txt has just one window to go to, and late.txt comes when the second
        // window is in use. The space in the path arrives as %20, since addresses are compared
        // here.
        QTRY_COMPARE(fileManager.shown,
            QStringList({ "file:///shown/new.txt", "file:///shown%20twice/late.txt" }));
    }

    /// Those of Cinnamon and GNOME only keep their place free.
    void panelsMayBeNoWindows()
    {
        // Writes the work area, as left, top, width and height, on the root window, as a window
        // manager does for a panel. The result is the exit code of xprop, 0 when it worked.
        const auto keepFree = [](const char* area) {
            return QProcess::execute(
                "xprop", { "-root", "-f", "_NET_WORKAREA", "32c", "-set", "_NET_WORKAREA", area });
        };
        auto& windows = DesktopWindows::real();
        // The numbers expect a screen of 1280 by 800. At first a point at height 790 counts as
        // visible; with the area cut to 760 it no longer does, while one at 750 still does.
        QVERIFY(windows.isInVisibleArea({ 1270, 790 }));
        QCOMPARE(keepFree("0, 0, 1280, 760"), 0);
        // Frees the whole screen again, also after a failed check, since the other programs read
        // the same property.
        const auto end = qScopeGuard([&] { keepFree("0, 0, 1280, 800"); });
        QVERIFY(!windows.isInVisibleArea({ 1270, 790 }));
        QVERIFY(windows.isInVisibleArea({ 1270, 750 }));
    }

private:
    // Serves both as a head start for request times and as the wait given to isAwaited, so that
    // neither runs out on a slow machine.
    static constexpr auto slowMachine = 1min;

    /// As the window in use does, when it was clicked or typed in this long ago.
    static void tellInput(const XDisplay& display, std::chrono::milliseconds ago)
    {
        // The property holds the time of the X server in milliseconds, not that of the system
        // clock, so the server is asked first. For 1 second ago, a server time of 500000 gives
        // 499000.
        const auto time = display.time() - xcb_timestamp_t(ago.count());
        xcb_change_property(display.connection(), XCB_PROP_MODE_REPLACE, display.activeWindow(),
            display.atom("_NET_WM_USER_TIME"), XCB_ATOM_CARDINAL, 32, 1, &time);
        // No reply is expected, so nothing else would push the change out. A check right after
        // this could still find the old time.
        xcb_flush(display.connection());
    }

    /// Of this program.
    static WId frontWindow()
    {
        const auto windows = *DesktopWindows::shared().visibleWindows();
        // The first window of this process in the list is taken as its front one. When there is
        // none the result is 0, which is no valid window id, so a comparison with a real window
        // fails as it should.
        const auto front = std::ranges::find(
            windows, QCoreApplication::applicationPid(), &DesktopWindows::Window::process);
        return front == windows.end() ? 0 : front->id;
    }

    static bool hasState(const QWidget& window, const char* state)
    {
        // Asks the server for the list of states, which shows what the window manager has made of
        // a window and not what Qt believes. internalWinId reads the id without creating a native
        // window for a widget that has none yet.
        const auto display = XDisplay::ofApplication();
        return display->property(quint32(window.internalWinId()), "_NET_WM_STATE")
            .contains(display->atom(state));
    }
    static bool isAskingForAttention(const QWidget& window)
    {
        return hasState(window, "_NET_WM_STATE_DEMANDS_ATTENTION");
    }

    const QTemporaryDir m_folder;
    // Built from m_folder and thus declared after it. The file is removed with the folder when the
    // test object is destroyed.
    const QString m_letter = m_folder.filePath("letter.txt");
    QProcess m_editor;
};

// Creates the QApplication that widgets need and runs the slots in the order of their declaration.
// The include below is needed because the class with Q_OBJECT stands in a source file and not in a
// header.
QTEST_MAIN(WindowKeysTest)
#include "WindowKeysTest.moc"
