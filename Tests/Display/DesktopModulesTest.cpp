/*
 * Runs short Lua calls in a plugin sandbox on a real X11 desktop and compares the answers, mostly
 * as JSON text, with what windows, processes, files and the keyboard then show. The executable is
 * also its own set of helper programs: main() looks at the first argument and may become an editor
 * that won't close, a window full of elements or a typist, which tests start as foreign processes.
 * What a window manager or another program does arrives late, so tests poll with QTRY_ macros
 * there and use a plain QCOMPARE where the answer must hold at once. The test functions share one
 * sandbox, one desktop and one keyboard, so hotkeys, layouts, monitors and environment variables
 * are put back before the next function runs.
 */
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Desktop/Input/InputPoster.h"
#include "Platform/Desktop/Input/TextTyping.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/ElementKinds.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <csignal>
#include <QAbstractTableModel>
#include <QApplication>
#include <QCheckBox>
#include <QCloseEvent>
#include <QComboBox>
#include <QDateEdit>
#include <QFile>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QProcess>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTableView>
#include <QTimer>
#include <QVBoxLayout>
#include <thread>

using namespace std::chrono_literals;

namespace {

/// Writes down what would be pressed.
class RecordedInput : public InputPoster {
public:
    // One text for each record, in the order of posting. sentInput() joins them with ", " and
    // compares the whole.
    QStringList records;

    // Answering true lets the call under test go on and report success, although nothing has
    // reached the desktop.
    bool post(const QList<Record>& posted) override
    {
        for (const auto& record : posted)
            records.append(text(record));
        return true;
    }
    // The same answer whatever the real keyboard is doing, so the expected texts don't depend on
    // it.
    bool isHeld(int) override { return false; }

private:
    // Modifiers are added in hexadecimal and only when there are any. A press of key 0x61 with
    // modifiers 0x120000 becomes "key 61 +120000", and its release "up +120000" without the key.
    // Only buttons and moves have a position: button 3 at (3, 4) becomes "button 3 3,4".
    static QString text(const Record& record)
    {
        const auto at = QString(" %1,%2").arg(record.point.x()).arg(record.point.y());
        const auto held = record.modifiers ? " +" + QString::number(record.modifiers, 16) : "";
        switch (record.kind) {
        case Record::Kind::KeyDown: return "key " + QString::number(record.key, 16) + held;
        case Record::Kind::KeyUp: return "up" + held;
        case Record::Kind::ButtonDown:
            return "button " + QString::number(record.button) + at + held;
        case Record::Kind::ButtonUp: return "up" + at + held;
        case Record::Kind::Move: return "move" + at;
        case Record::Kind::Wheel: return "wheel " + QString::number(record.button);
        }
        Q_UNREACHABLE();
    }

    // Puts this object in the place of the usual poster for as long as it lives. Being declared
    // after the list, it is set up once the list exists and goes before the list does.
    Substitute<InputPoster> m_substitute { *this };
};

// Returns when xdotool has ended, not when anybody has reacted to the keys, so callers must poll
// for the effect. The text is one chord, such as "ctrl+alt+k".
void pressKeys(const QString& keys) { runProcessSync("/usr/bin/xdotool", { "key", keys }); }

/// With as many cells as office programs have.
class Spreadsheet : public QAbstractTableModel {
public:
    // With the columns below this makes 2,000,000,000 cells, just under the largest 32-bit int of
    // 2,147,483,647. A search that visited each of them wouldn't end in useful time, which the
    // limit in elementsThatKeepTheirValue() relies on.
    int rowCount(const QModelIndex&) const override { return 100'000; }
    int columnCount(const QModelIndex&) const override { return 20'000; }
    QVariant data(const QModelIndex&, int) const override { return {}; }
};

/// Some elements that a plugin can set, and some that it can't.
int showElements()
{
    // A view doesn't own its model. Declared before the window that holds the table, the model is
    // destroyed after it.
    Spreadsheet cells;
    auto* const table = new QTableView;
    table->setModel(&cells);
    QMainWindow sheet;
    sheet.setWindowTitle("Sheet");
    sheet.setCentralWidget(table);
    sheet.show();
    QWidget window;
    window.setWindowTitle("Elements");
    auto* const layout = new QVBoxLayout(&window);
    auto* const choice = new QComboBox;
    choice->addItems({ "One", "Two" });
    auto* const password = new QLineEdit("old");
    password->setEchoMode(QLineEdit::Password);
    auto* const radio = new QRadioButton("Radio");
    // Radio buttons with one parent exclude each other, so the checked one can't be cleared by
    // itself, while "Other" is clear already. Setting both to false therefore gives a failure and
    // a 0.
    radio->setChecked(true);
    auto* const field = new QLineEdit("Field");
    // "Field" has exactly five characters. A plugin can set "new", but "too long" with its eight
    // must be refused instead of cut.
    field->setMaxLength(5);
    auto* const date = new QDateEdit(QDate(2030, 1, 31));
    // The format decides which texts count as a date: "2031-02-28" does, "28.02.2031" doesn't.
    date->setDisplayFormat("yyyy-MM-dd");
    auto* const width = new QSpinBox;
    // A user sees the suffix in the box, so "7 px" must be taken as 7. The range stays at Qt's
    // default of 0 to 99, which is why 500 is refused with the suffix and without.
    width->setSuffix(" px");
    // Within a role, the results expected by elementsThatKeepTheirValue() come in this order: the
    // field before the password, and the plain spin box before the date and the width. Moving an
    // element here changes that list.
    for (auto* const element : std::initializer_list<QWidget*> { new QPushButton("Button"),
             new QLabel("Label"), choice, field, password, new QCheckBox("Box"), radio,
             new QRadioButton("Other"), new QSpinBox, date, width })
        layout->addWidget(element);
    window.show();
    return QApplication::exec();
}

/// An editor whose text isn't stored: it asks instead of closing.
class UnsavedEditor : public QWidget {
protected:
    void closeEvent(QCloseEvent* event) override
    {
        // An ignored close event leaves the window open and the process running, as a real editor
        // does while it asks whether to save.
        event->ignore();
        puts("asked");
        // Standard output is a pipe when a test starts this program, and is then buffered in full.
        // Without the flush the test would wait for "asked" in vain, as the process doesn't end.
        fflush(stdout);
    }
};

}

/// What plugins see of the desktop and do on it.
class DesktopModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void aPageFullOfMessagesCanBeClosed()
    {
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        // Gives the window's id, or 0 when there is none: an empty output is no number, and
        // neither are several lines. The anchors demand the whole title, so a longer title that
        // contains it doesn't count.
        const auto find = [](const QString& title) {
            return runProcessSync(
                "/usr/bin/xdotool", { "search", "--onlyvisible", "--name", '^' + title + '$' })
                .output.value_or(QString())
                .trimmed()
                .toUInt();
        };
        m_sandbox.run("app.webview.open { title = 'Page', html = '<script>for (;;) alert(1)"
                      "</script>', onClose = function() isClosed = true end }");
        // The first message must be open before the page is closed, else the test wouldn't meet a
        // page that is stuck in its endless loop.
        QTRY_VERIFY(find("Tevolta Pro"));
        DesktopWindows::shared().close(find("Page"));
        // The global is nil, and so "null", until onClose has run. That it runs shows that the
        // page has gone although its script never ends.
        QTRY_COMPARE(m_sandbox.result("return isClosed"), "true");
    }

    void aClickInAPageAsksForWhatFollows()
    {
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        // The 99 lines make the body tall enough to lie under the middle of the display, where the
        // click goes. An empty body would be too low to receive it.
        m_sandbox.run("page = app.webview.open { html = '<body onclick=\"answer = 1\">'"
                      " .. ('line<br>'):rep(99) }");
        // Taken once the page has been opened, so that only the clicks below can make the latest
        // request newer.
        const auto opened = UserRequest::Clock::now();
        // The page may not be shown yet.
        QTRY_COMPARE(m_sandbox.result("local screen = app.screen.mainScreen()"
                                      " app.mouse.click(screen.width / 2, screen.height / 2)"
                                      " return page:eval('window.answer')"),
            "\"1\"");
        QVERIFY(UserRequest::latest() > opened);

        // The last entry of its menu would load it anew, and what was written there be lost.
        m_sandbox.run("local screen = app.screen.mainScreen()"
                      " app.mouse.click(screen.width / 2, screen.height / 2, { button = 'right' })"
                      " app.thread.sleep(500)"
                      " for _, key in ipairs { 'up', 'return', 'escape' } do"
                      "     app.keyboard.pressKey(key) app.thread.sleep(200) end");
        // Loading the page anew would have dropped window.answer. That it is still "1" shows that
        // neither the menu nor the keys after it did so.
        QCOMPARE(m_sandbox.result("return page:eval('window.answer')"), "\"1\"");
        m_sandbox.run("page:close()");
    }

    void aFailureLeavesUsedPagesToTheirUser()
    {
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        // Opens three pages that differ in what the user did there: nothing in the first, a click
        // in the second, typing in the third. Each loop repeats its act until the page itself
        // reports it, since a click or key sent before the window is ready is lost.
        m_sandbox.run(R"lua(
            unused = app.webview.open { title = "Unused", closable = false }
            app.shell.execute("xdotool search --sync --onlyvisible --name '^Unused$'")
            used = app.webview.open { title = "Used", closable = false,
                html = "<body onclick='answer = 1'>" .. ("line<br>"):rep(99) }
            local screen = app.screen.mainScreen()
            repeat
                app.shell.execute("xdotool search --sync --name '^Used$' windowactivate --sync")
                app.mouse.click(screen.width / 2, screen.height / 2)
                app.thread.sleep(50)
            until used:eval("window.answer")
            written = app.webview.open { title = "Written", closable = false,
                html = "<textarea id='text' autofocus>" }
            -- The last click may still bring the page before to the front.
            repeat
                app.shell.execute("xdotool search --sync --name Written windowactivate")
                app.thread.sleep(100)
            until written:eval("document.hasFocus() ? 'yes' : 'no'") == "yes"
            -- Input methods begin a moment later. They keep both keys and write one letter.
            app.thread.sleep(1000)
            repeat
                app.shell.execute("xdotool key --delay 100 dead_acute e")
            until written:eval("text.value"):find("é")
        )lua");
        // Of the three pages only the untouched one may go. The other two stay, and "Used" can
        // afterwards be closed through its window although it was opened with closable = false.
        m_sandbox.api().closeAllProgresses();
        // An open page evaluates '1' and gives it back as a string. For a closed page the result
        // is something else, so one comparison covers both cases.
        const auto isOpen = [&](const QString& page) {
            return m_sandbox.result("return " + page + ":eval('1')") == "\"1\"";
        };
        QTRY_VERIFY(!isOpen("unused"));
        QVERIFY(isOpen("used"));
        QVERIFY(isOpen("written"));
        m_sandbox.run("written:close()");
        QCOMPARE(m_sandbox.result("return app.window.close('Used')"), "true");
        QTRY_VERIFY(!isOpen("used"));

        // A timer that stores what is written there would have closed it.
        m_sandbox.run("asked = app.webview.open { title = 'Asked', closable = false }");
        // Level 0 keeps Lua from putting the place of the error before the message. The eval
        // before it is a use of the page by the plugin, after which the failure must leave the
        // page open.
        QCOMPARE(m_sandbox.result("asked:eval('1') error('Disk full', 0)"), "Disk full");
        QVERIFY(isOpen("asked"));
        QCOMPARE(m_sandbox.result("return app.window.close('Asked')"), "true");
        QTRY_VERIFY(!isOpen("asked"));
    }

    void anEditorMayAskBeforeItEnds()
    {
        QProcess editor;
        editor.start(QCoreApplication::applicationFilePath(), { "--editor" });
        // The process id is read at each call, not when the lambda is made. The same lambda
        // therefore serves the second start below, which has another id.
        const auto call = [&](const QString& function) {
            return QString("return app.process.%1(%2)").arg(function).arg(editor.processId());
        };
        // The process only counts as an application once its window is known. A kill before that
        // would fail as it does in commandsAreNoApplications().
        QTRY_COMPARE(m_sandbox.run(call("info"))["activationPolicy"].text(), "regular");
        // True means that the program was asked to close, not that it has ended. The editor prints
        // "asked" and is still running 200 ms later.
        QCOMPARE(m_sandbox.result(call("kill")), "true");
        QTRY_COMPARE(editor.readAllStandardOutput(), "asked\n");
        QVERIFY(!editor.waitForFinished(200));
        // The editor ignores requests to close, so only SIGKILL ends it.
        editor.kill();
        editor.waitForFinished();

        // Some are started by a script that waits for them.
        editor.start("/bin/sh",
            { "-c",
                "export GIO_LAUNCHED_DESKTOP_FILE_PID=$$ GIO_LAUNCHED_DESKTOP_FILE=/usr/share/"
                "applications/org.xfce.mousepad.desktop; exec sh -c '\"$0\" --editor; true' \"$0\"",
                QCoreApplication::applicationFilePath() });
        // The outer shell writes its own id into the environment, and exec hands that id on to the
        // inner shell. The "true" at the end keeps the inner shell from turning into the editor
        // itself. So the id that the test knows belongs to a process without windows, and the kill
        // below has to reach the window of its child.
        QTRY_COMPARE(
            m_sandbox.result("return app.application.activate('org.xfce.mousepad')"), "true");
        QCOMPARE(m_sandbox.result(call("kill")), "true");
        QTRY_COMPARE(editor.readAllStandardOutput(), "asked\n");
        QVERIFY(!editor.waitForFinished(200));
        // Looks for the editor by the name of its program, since the test only knows the id of the
        // shell. The test runs from the same program and must leave itself out. Once the editor is
        // gone the shell runs "true" and ends, which is awaited next.
        m_sandbox.run(
            "for _, p in ipairs(app.process.findByPath('DesktopModulesTest')) do"
            " if p.pid ~= app.process.current().pid then os.execute('kill ' .. p.pid) end end");
        editor.waitForFinished();
    }

    void commandsAreNoApplications()
    {
        QProcess command;
        command.start("/bin/sleep", { "60" });
        // Before the process has started it has no id that could be put into the call.
        QVERIFY(command.waitForStarted());
        // The process exists and runs, yet it has no window, so it is reported as not found and
        // isn't ended. select(2, ...) takes the failure, which follows the first result.
        QCOMPARE(
            m_sandbox.result(
                QString("return select(2, app.process.kill(%1)).message").arg(command.processId())),
            "\"Process not found\"");
        command.kill();
        command.waitForFinished();
    }

    void screenshots()
    {
        const auto file = [&](const QString& name) { return m_container.path(name); };
        // Maps file names to the first bytes that the picture must have. The ending decides the
        // format in upper case too, and a name that ends in .webp or has no ending gives a PNG.
        const QMap<QString, QByteArray> beginnings { { "a.png", "\x89PNG" },
            { "a.JPG", "\xff\xd8\xff" }, { "a.tiff", "II*" }, { "a.gif", "GIF8" },
            { "a.bmp", "BM" }, { "a.webp", "\x89PNG" }, { "a", "\x89PNG" } };
        for (auto entry = beginnings.begin(); entry != beginnings.end(); ++entry) {
            QCOMPARE(
                m_sandbox.result("return app.screen.capture('" + file(entry.key()) + "')"), "true");
            // The file name is the message, as the loop would otherwise not tell which of the
            // formats failed.
            QVERIFY2(
                Files::contents(file(entry.key())).startsWith(*entry), qPrintable(entry.key()));
        }
    }

    void displaysChange()
    {
        // Each event leaves only its number of displays, so the last entry tells what the plugin
        // was told last, however many events a change brings.
        m_sandbox.run("events = {} app.screen.watch('displayChanged',"
                      "function(e) events[#events + 1] = #e.displays end)");
        // Divides the display of 1280 by 800 pixels into two monitors, each 640 pixels wide. The
        // numbers after the slashes are millimetres. The first monitor takes the output named
        // "screen", the second has none and starts at x = 640.
        runProcessSync(
            "/usr/bin/xrandr", { "--setmonitor", "LEFT", "640/100x800/100+0+0", "screen" });
        runProcessSync(
            "/usr/bin/xrandr", { "--setmonitor", "RIGHT", "640/100x800/100+640+0", "none" });
        QTRY_COMPARE(m_sandbox.run("return events[#events]").integer(), 2);
        QCOMPARE(m_sandbox.result("local l = app.screen.list()"
                                  "return { l[1].width, l[2].width, l[1].id ~= l[2].id }"),
            "[640,640,true]");
        // Later tests expect one display of the full size, so both monitors must go, and the wait
        // below makes sure that they have.
        for (const auto* name : { "RIGHT", "LEFT" })
            runProcessSync("/usr/bin/xrandr", { "--delmonitor", name });
        QTRY_COMPARE(m_sandbox.run("return #app.screen.list()").integer(), 1);
    }

    void theUserPicksAColor_data()
    {
        QTest::addColumn<QStringList>("acts");
        QTest::addColumn<QString>("expected");

        // Lies in the middle of the coloured window of the test, which covers 200 to 300 in both
        // directions. Together with what follows it forms the arguments of one xdotool command, so
        // the pointer is there before the button or key is pressed.
        const QStringList point { "mousemove", "250", "250" };
        // #112233 is 17, 34 and 51 in decimal.
        QTest::newRow("click") << point + QStringList { "click", "1" }
                               << R"({"a":1,"b":51,"g":34,"hex":"#112233","r":17})";
        QTest::newRow("right button") << point + QStringList { "click", "3" } << "null";
        QTest::newRow("Escape") << point + QStringList { "key", "Escape" } << "null";
    }

    void theUserPicksAColor()
    {
        QFETCH(QStringList, acts);
        QWidget ground;
        // Without a window manager in between, the window lies exactly at the geometry below, and
        // the point that is clicked is surely inside it.
        ground.setWindowFlags(Qt::X11BypassWindowManagerHint);
        ground.setPalette(QColor("#112233"));
        ground.setGeometry(200, 200, 100, 100);
        ground.show();
        QVERIFY(QTest::qWaitForWindowExposed(&ground));
        QTest::qWait(100);
        // Else the plugin's shortcut would ask once more after the answer.
        const auto& questions = *m_sandbox.api().dialogs();
        bool isAsking = false;
        // The call below doesn't return before the user has answered, so the answer has to come
        // from a timer that runs in the event loop meanwhile.
        QTimer user;
        user.callOnTimeout([&] {
            // The sampler covers the whole display.
            for (const auto* window : QApplication::topLevelWidgets()) {
                // The coloured window is only 100 pixels wide, so the width tells it from the
                // sampler.
                if (window->isVisible() && window->width() > 1000) {
                    // Else the act would be sent again every 100 ms while the sampler is still
                    // open, and the later ones would hit whatever lies below it.
                    user.stop();
                    isAsking = questions.areOpen();
                    // Waiting for xdotool here would block the event loop that has to receive its
                    // click.
                    QProcess::startDetached("xdotool", acts);
                    return;
                }
            }
        });
        user.start(100);
        QTEST(m_sandbox.result("return app.screen.colorPicker()"), "expected");
        QVERIFY(isAsking);
        // Once the call has returned, the question must no longer count as open.
        QVERIFY(!questions.areOpen());
    }

    void wrongCalls_data() { addLuaCases("Display/DesktopModules.lua"); }

    void wrongCalls()
    {
        // Each case lists a function with its arguments, and answers() gives "value: message" for
        // each. table.maxn also counts arguments behind a nil: for { f, nil, 3 } it is 3, so
        // f(nil, 3) is called, where the length operator might stop before the nil.
        m_sandbox.run(R"lua(
            function answers(calls)
                local texts = {}
                for i, call in ipairs(calls) do
                    local value, failure = call[1](unpack(call, 2, table.maxn(call)))
                    texts[i] = tostring(value) .. ": " .. (failure and failure.message or "")
                end
                return texts
            end
        )lua");
        QFETCH(QString, code);
        auto result = m_sandbox.result(code);
        // The expected texts have PLUGIN where a message names the plugin's id.
        QTEST(result.replace(m_sandbox.api().pluginId(), "PLUGIN"), "result");
    }

    void sentInput_data()
    {
        QTest::addColumn<QString>("call");
        QTest::addColumn<QString>("records");

        // The letter is sent as the key of the small one, 61, and Shift is among the modifiers:
        // 100000 for cmd and 20000 for Shift make 120000. The empty name adds nothing.
        QTest::newRow("any case") << "keyboard.pressKey('A', { 'CMD', 'Shift', '' })"
                                  << "key 61 +120000, up +120000";
        QTest::newRow("no modifiers") << "keyboard.pressKey('Return', {})"
                                      << "key ff0d, up";
        QTest::newRow("hotkey") << "keyboard.hotkey({ 'ctrl' }, 'PageUp')"
                                << "key ff55 +40000, up +40000";
        // Each click is a press with its own release, so three clicks make six records.
        QTest::newRow("triple click")
            << "mouse.click(3, 4, { button = 'RIGHT', clicks = 3, modifiers = { 'cmd' } })"
            << "button 3 3,4 +100000, up 3,4 +100000, button 3 3,4 +100000, up 3,4 +100000, "
               "button 3 3,4 +100000, up 3,4 +100000";
        // A negative number of clicks sends nothing and still counts as success.
        QTest::newRow("no click") << "mouse.click(3, 4, { clicks = -1 })"
                                  << "";
        // The way of 100 pixels is divided into ten moves of 10, even when it may take no time. A
        // program that is dragged over thus sees a movement and not a jump.
        QTest::newRow("drag at once")
            << "mouse.drag(0, 0, 100, 0, { duration = 0, button = 'center' })"
            << "button 2 0,0, move 10,0, move 20,0, move 30,0, move 40,0, move 50,0, move 60,0, "
               "move 70,0, move 80,0, move 90,0, move 100,0, up 100,0";
        QTest::newRow("a little wheel") << "mouse.scroll(0, -3)"
                                        << "wheel 5";
        // The vertical part comes first: 60.9 gives one turn of button 4, and 130 sideways gives
        // two of button 6. In the row above even -3 gives a whole turn of button 5, so small
        // amounts aren't lost.
        QTest::newRow("more wheel") << "mouse.scroll(130, 60.9)"
                                    << "wheel 4, wheel 6, wheel 6";
        // Coordinates in X11 are 16-bit numbers with a sign, so larger ones are limited to 32767
        // in both directions instead of wrapping round.
        QTest::newRow("beyond the screens") << "mouse.move(1e9, -1e9)"
                                            << "move 32767,-32767";
    }

    void sentInput()
    {
        // Must exist before the call and until its end, else real keys and clicks would go to the
        // desktop.
        const RecordedInput input;
        QFETCH(QString, call);
        QCOMPARE(m_sandbox.result("return app." + call), "true");
        QTEST(input.records.join(", "), "records");
    }

    void aPluginDrivesAnEditor()
    {
        // The space and the quotes show that the name reaches the editor as one argument. They are
        // also why the Lua code puts it into long brackets.
        const auto file = m_container.path("a 'file'.txt");
        Files::writeContents(file, "");
        m_sandbox.run("file = [[" + file + "]]");
        // Collects the types of events in their order, but only those of this editor, as other
        // programs may start and end meanwhile.
        m_sandbox.run(R"lua(
            editor, heard = "org.xfce.mousepad", {}
            for _, event in ipairs { "launch", "activate", "terminate" } do
                app.application.watch(event, function(e)
                    if e.bundleId == editor then heard[#heard + 1] = e.type end
                end)
            end
        )lua");
        QCOMPARE(
            m_sandbox.result("return app.application.launch(editor, { arguments = { file } })"),
            "true");
        // Without a focused window the empty table gives "null", so the wait goes on instead of
        // ending in a Lua error.
        QTRY_COMPARE(m_sandbox.result("return (app.window.focused() or {}).bundleId"),
            "\"org.xfce.mousepad\"");

        // More foreign characters than a keyboard has free keys, in a window that is mostly busy.
        const QString text = "Grüße, 你好 😀\nHello, ÄŻЖ! тридцать шесть различных букв";
        const auto process = pid_t(*m_sandbox.run("return app.window.list()[1].pid").integer());
        // The editor runs for only a fifth of the time below, so it may take far longer than usual
        // to read the keys.
        const auto usual = std::exchange(TextTyping::longestReading, std::chrono::seconds(10));
        // Stops the editor for 80 ms of every 100. The request to end is only looked at before the
        // next round, so the thread ends after a SIGCONT and never leaves the editor stopped. If a
        // check fails early, the destructor of the jthread requests the stop and joins.
        std::jthread pauses([process](const std::stop_token& end) {
            while (!end.stop_requested()) {
                kill(process, SIGSTOP);
                std::this_thread::sleep_for(std::chrono::milliseconds(80));
                kill(process, SIGCONT);
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
        });
        // With Caps Lock on, small and capital letters must still arrive as they are in the text.
        // The second press below turns it off again.
        pressKeys("Caps_Lock");
        QCOMPARE(m_sandbox.result("return app.keyboard.type([[" + text + "]])"), "true");
        pressKeys("Caps_Lock");
        // The later steps need the editor at its usual speed, so the thread ends here and not with
        // the function.
        pauses.request_stop();
        pauses.join();
        TextTyping::longestReading = usual;

        // Before it hears that the list has closed, the window manager has much to do. After the
        // borrowed keys it reads the keyboard for longer than a user waits for the list.
        QWidget other;
        // This window only makes work for the window manager. The keys must go back to the editor
        // and not to it.
        other.setAttribute(Qt::WA_ShowWithoutActivating);
        other.show();
        QVERIFY(QTest::qWaitForWindowExposed(&other, patience));
        UserActs::whenOpen("List", [&](QDialog& list) {
            QVERIFY(QTest::qWaitForWindowActive(&list, patience));
            // Each new title is a change of a property that the window manager has to handle
            // before it learns that the list has closed.
            for (int number = 0; number < 1000; ++number)
                other.setWindowTitle(QString::number(number));
            list.accept();
        });
        UserRequest::note();
        // The shortcut is sent right after the list has closed. The file only gets its text if the
        // keys reach the editor and are not lost to the closing list.
        QCOMPARE(m_sandbox.result("app.chooser.show({ { text = 'a' } }, { title = 'List' })"
                                  " return app.keyboard.hotkey({ 'cmd' }, 's')"),
            "true");
        QTRY_COMPARE(QString::fromUtf8(Files::contents(file)).trimmed(), text);
        // Here cmd is the Ctrl key of the keyboard, so these are the usual shortcuts to select
        // everything and to copy it.
        m_sandbox.run("app.keyboard.hotkey({ 'cmd' }, 'a') app.keyboard.hotkey({ 'cmd' }, 'c')");
        QTRY_COMPARE(
            m_sandbox.run("return app.clipboard.getText()").text().value_or("").trimmed(), text);

        // Makes one call and then reads the window's frame, so that a result of true can be
        // checked against what really happened. The window is found by the program's name, here in
        // small letters and in move() with a capital.
        const auto frame = [&](const QString& call) {
            return m_sandbox.result("local ok = app.window." + call
                + " local w = app.window.list({ app = 'mousepad' })[1]"
                  " return { ok, w.x, w.y, w.width, w.height, w.isMinimized }");
        };
        // The window manager reads the keyboard anew after each borrowed key.
        QTRY_COMPARE(frame("setFrame('.txt', 100, 50, 600, 400)"), "[true,100,50,600,400,false]");
        QCOMPARE(frame("move({ app = 'Mousepad' }, 30, 40)"), "[true,30,40,600,400,false]");
        QCOMPARE(frame("maximize('.txt')"), "[true,0,0,1280,800,false]");
        // A size beyond reason is limited to twice that of the display: 2 * 1280 and 2 * 800.
        QCOMPARE(frame("resize('.txt', 1e5, 1e5)"), "[true,0,0,2560,1600,false]");
        QCOMPARE(frame("resize('.txt', 500, 300)"), "[true,0,0,500,300,false]");
        // Some window managers let it fly to its icon.
        QTRY_COMPARE(frame("minimize('.txt')"), "[true,0,0,500,300,true]");
        QTRY_COMPARE(frame("focus('.txt')"), "[true,0,0,500,300,false]");
        // Hiding and showing again must be visible in info() at once, so each is read directly
        // after its call.
        QCOMPARE(m_sandbox.result("local a = app.application return { a.hide(editor),"
                                  " a.info(editor).isHidden, a.unhide(editor),"
                                  " a.info(editor).isHidden, a.forceQuit(editor) }"),
            "[true,true,true,false,true]");
        // The end of the process is noticed after forceQuit has returned, so this event is waited
        // for.
        QTRY_COMPARE(m_sandbox.result("return heard[#heard]"), "\"terminate\"");
        QCOMPARE(m_sandbox.result("return { heard[1], heard[2] }"), "[\"launch\",\"activate\"]");
        m_sandbox.run("app.application.stopAllWatchers()");
    }

    void aLaunchInTheBackgroundTakesNoKeys()
    {
        QWidget next;
        next.setWindowTitle("Next");
        next.show();
        QWidget window;
        window.setWindowTitle("In use");
        window.show();
        QTRY_COMPARE(m_sandbox.result("return (app.window.focused() or {}).title"), "\"In use\"");
        // The user goes on while it starts.
        constexpr auto duringStart = std::chrono::milliseconds(250);
        // Falls into the start of the editor. The user has then chosen another window, and the new
        // program must not take the keys from it.
        QTimer::singleShot(duringStart, &next, [&next] { DesktopWindows::activate(next); });
        QCOMPARE(m_sandbox.result("editor = 'org.xfce.mousepad'"
                                  "return app.application.launch(editor, { hide = true })"),
            "true");
        // Both must hold at the same time: the editor is hidden, and the keys are with the window
        // that was activated during the start, not with the one from before it.
        QTRY_COMPARE(m_sandbox.result("return { app.application.info(editor).isHidden,"
                                      " (app.window.focused() or {}).title }"),
            "[true,\"Next\"]");
        // What is typed next is meant for the file.
        const auto file = m_container.path("a.txt");
        // The window must have the keys when launch returns, so this isn't polled. Both names have
        // five characters, which right(5) takes from the path and the pattern finds in the title.
        // As a.txt comes last, it is the file in front for the steps below.
        for (const auto& path : { m_container.path("b.txt"), file }) {
            Files::writeContents(path, "");
            QCOMPARE(m_sandbox.result("app.application.launch(editor, { arguments = { [[" + path
                         + "]] } }) return (app.window.focused().title:match('%w%.txt'))"),
                '"' + path.right(5) + '"');
        }
        DesktopWindows::shared().activate(DesktopWindows::WindowId(window.winId()));
        QTRY_COMPARE(m_sandbox.result("return (app.window.focused() or {}).title"), "\"In use\"");
        // The file is open already, so this launch has only to show it in the existing window, and
        // must leave the keys where they are.
        QCOMPARE(m_sandbox.result("local isRunning = app.application.launch(editor, { arguments = {"
                                  " [["
                     + file
                     + "]] }, background = true })"
                       " return { isRunning, app.window.focused().title }"),
            "[true,\"In use\"]");
        // Only the new window is hidden.
        const auto other = m_container.path("c.txt");
        Files::writeContents(other, "");
        // The option makes the editor open another window instead of using the one it has. The
        // table then has an entry for each window: a.txt stays as it was, and c.txt is minimised.
        QCOMPARE(m_sandbox.result("app.application.launch(editor, { hide = true })"
                                  " app.application.launch(editor, { hide = true, arguments = {"
                                  " '--opening-mode=window', [["
                     + other
                     + "]] } }) local hidden = {}"
                       " for _, window in ipairs(app.window.list({ app = 'mousepad' })) do"
                       " hidden[window.title:match('%w%.txt')] = window.isMinimized end"
                       " return hidden"),
            "{\"a.txt\":false,\"c.txt\":true}");
        QCOMPARE(m_sandbox.result("return app.application.quit(editor)"), "true");
        QTRY_COMPARE(m_sandbox.result("return app.application.isRunning(editor)"), "false");
    }

    void officesShowSeveralApplicationsInOneProcess()
    {
        QCOMPARE(m_sandbox.result(R"lua(
            heard = {}
            for _, event in ipairs { "launch", "activate" } do
                app.application.watch(event, function(e)
                    if e.bundleId == "thunar" then heard[event] = true end
                end)
            end
            return app.application.launch("org.xfce.mousepad")
        )lua"),
            "true");
        // Its window becomes that of another application, and is used next.
        QCOMPARE(
            m_sandbox.result("return app.shell.execute('xprop -id $(xdotool search --onlyvisible"
                             " --class mousepad) -f _GTK_APPLICATION_ID 8u"
                             " -set _GTK_APPLICATION_ID thunar').stderr"),
            "\"\"");
        // Takes the keys first, so that activating the other application really changes something
        // and its event can come.
        QWidget other;
        other.show();
        QTRY_COMPARE(m_sandbox.result("return app.application.activate('thunar')"), "true");
        // No process of that name was started. Both events stem from the window's new id alone.
        QTRY_COMPARE(m_sandbox.result("return heard"), "{\"activate\":true,\"launch\":true}");
        m_sandbox.run("app.application.stopAllWatchers() app.application.forceQuit('thunar')");
    }

    void aProgramIsTheOneWithWindowsHere()
    {
        // As a desktop starts it; a script may go on beside the program that it has started.
        const auto start = [](QProcess& script, const QString& display) {
            // exec keeps the shell's id, so GIO_LAUNCHED_DESKTOP_FILE_PID names the very process
            // that sleeps. It looks like an editor started from its desktop entry, but has no
            // windows.
            script.start("/bin/sh",
                { "-c",
                    "export GIO_LAUNCHED_DESKTOP_FILE_PID=$$ DISPLAY=" + display
                        + " GIO_LAUNCHED_DESKTOP_FILE=/usr/share/applications/org.xfce.mousepad."
                          "desktop; exec sleep 60" });
        };
        m_sandbox.run("editor, a = 'org.xfce.mousepad', app.application");
        QProcess elsewhere;
        start(elsewhere, ":77");
        QProcess here;
        // The number of the screen is added, so this is the same display as that of the test, only
        // written in another way. It must be recognised nevertheless.
        start(here, qEnvironmentVariable("DISPLAY") + ".0");
        const auto isHere = [&] {
            return m_sandbox.run("return (a.info(editor) or {}).pid").integer() == here.processId();
        };
        // Both scripts name the editor's entry, but the one on display :77 doesn't count here.
        QTRY_VERIFY(isHere());
        QCOMPARE(m_sandbox.result("return a.launch(editor)"), "true");
        // Now there is a process with a window, and it comes before the script that has none. Once
        // it is ended by force, the script is meant again.
        QVERIFY(!isHere());
        QCOMPARE(m_sandbox.result("return a.forceQuit(editor)"), "true");
        QTRY_VERIFY(isHere());
        // Its windows can't be seen under Wayland, nor whether their texts are stored.
        const auto applications = m_container.path("data/applications");
        Files::makeFolder(applications);
        // Path sets the working folder, in which cp finds the entry's own file, and %f becomes the
        // argument of the launch. The copy that appears in the container shows that both were
        // respected.
        Files::writeContents(applications + "/com.example.unseen.desktop",
            "[Desktop Entry]\nType=Application\nName=Unseen\nPath=" + applications.toUtf8()
                + "\nExec=cp com.example.unseen.desktop --target-directory=%f\n");
        qputenv("WAYLAND_DISPLAY", "wayland-0");
        const auto home = qgetenv("XDG_DATA_HOME");
        qputenv("XDG_DATA_HOME", m_container.path("data").toUtf8());
        // With this variable set, quit() and both ways to kill refuse or find nothing to end,
        // since unsaved texts couldn't be noticed. Starting a program still works. That gives
        // false, false, 0 and true.
        QCOMPARE(m_sandbox.result("local pid = a.info(editor).pid"
                                  " return { (a.quit(editor)), (app.process.kill(pid)),"
                                  " (app.process.killByName(editor)),"
                                  " a.launch('com.example.unseen', { arguments = { '"
                     + m_container.path() + "' } }) }"),
            "[false,false,0,true]");
        QTRY_VERIFY(Files::exists(m_container.path("com.example.unseen.desktop")));
        // The environment must be as before for the next step, in which the same quit() that was
        // refused ends the script.
        qunsetenv("WAYLAND_DISPLAY");
        qputenv("XDG_DATA_HOME", home);
        QCOMPARE(m_sandbox.result("return a.quit(editor)"), "true");
        QTRY_COMPARE(here.state(), QProcess::NotRunning);
        // The script on the other display still runs with the same entry, yet it is neither
        // reported as running nor ended.
        QCOMPARE(m_sandbox.result("return { a.isRunning(editor), (a.forceQuit(editor)) }"),
            "[false,false]");
        QCOMPARE(elsewhere.state(), QProcess::Running);
        elsewhere.kill();
        elsewhere.waitForFinished();
    }

    void theStarterOfAProgramIsNoSecondOne()
    {
        QProcess starter;
        // The "true" at the end keeps the shell alive beside the editor, and both have the same
        // variables in their environment. Only one of them may count as the program.
        starter.start("/bin/sh",
            { "-c",
                "export GIO_LAUNCHED_DESKTOP_FILE_PID=$$ GIO_LAUNCHED_DESKTOP_FILE=/usr/share/"
                "applications/org.xfce.mousepad.desktop; mousepad; true" });
        QTRY_COMPARE(m_sandbox.result("return #app.window.list { app = 'Mousepad' }"), "1");
        // Focusing by the id works only if pidOf() gives the process that has the window, and not
        // the shell.
        QCOMPARE(m_sandbox.result("return { #app.process.find('Mousepad'),"
                                  " app.window.focus { pid = app.process.pidOf('Mousepad') } }"),
            "[1,true]");
        QCOMPARE(m_sandbox.result("return app.application.quit('org.xfce.mousepad')"), "true");
        // The shell ends by itself once the editor has quit, so nothing is killed here.
        QVERIFY(starter.waitForFinished());
    }

    void ofTwoProcessesTheOneInUseIsMeant()
    {
        QProcess viewers[2];
        for (auto& viewer : viewers) {
            // exec turns the shell into the editor without a new id, so processId() is that of the
            // window's owner.
            viewer.start("/bin/sh",
                { "-c",
                    "export GIO_LAUNCHED_DESKTOP_FILE_PID=$$ GIO_LAUNCHED_DESKTOP_FILE=/usr/share/"
                    "applications/org.xfce.mousepad.desktop; exec \"$0\" --editor",
                    QCoreApplication::applicationFilePath() });
            // The next one starts only when this one is in front, so that the two don't compete
            // for the keys.
            QTRY_COMPARE(m_sandbox.run("return (app.application.frontmost() or {}).pid").integer(),
                viewer.processId());
        }
        for (auto& viewer : viewers) {
            for (const auto& window : DesktopWindows::shared().allWindows()) {
                if (window.process == viewer.processId())
                    DesktopWindows::shared().activate(window.id);
            }
            const auto meant = [&] {
                return m_sandbox.run("return app.application.info('org.xfce.mousepad').pid");
            };
            // Both processes belong to the same application, and its id must now mean the one
            // whose window was just activated.
            QTRY_COMPARE(meant().integer(), viewer.processId());
            QCOMPARE(m_sandbox.result("return app.application.hide('org.xfce.mousepad')"), "true");
            // Asked by process id, so a call that hid the other viewer would be noticed.
            QCOMPARE(
                m_sandbox
                    .run(QString("return app.process.info(%1).isHidden").arg(viewer.processId()))
                    .boolean(),
                true);
            QCOMPARE(
                m_sandbox.result("return app.application.unhide('org.xfce.mousepad')"), "true");
            QCOMPARE(
                m_sandbox
                    .run(QString("return app.process.info(%1).isHidden").arg(viewer.processId()))
                    .boolean(),
                false);
        }
        // A plugin that hides all applications calls it for each.
        for (const QString function : { "hide", "unhide" }) {
            const QString isHidden = function == "hide" ? "true" : "false";
            // There are two processes, so the second call must pass over the one that the first
            // has already changed. If both calls meant the same one, the list would have a true
            // and a false.
            QCOMPARE(m_sandbox.result("local id, hidden = 'org.xfce.mousepad', {}"
                                      " for _ = 1, 2 do app.application."
                         + function
                         + "(id) end for _, process in ipairs(app.process.find(id)) do"
                           " hidden[#hidden + 1] = app.process.info(process.pid).isHidden end"
                           " return hidden"),
                '[' + isHidden + ',' + isHidden + ']');
        }
        for (auto& viewer : viewers) {
            // The viewers ignore requests to close, so they are ended by force.
            viewer.kill();
            viewer.waitForFinished();
        }
    }

    void keysOfAKilledProgramAreGivenBack()
    {
        // The whole table of keys as text, so that a single borrowed key makes a difference.
        const auto keyboard
            = [] { return runProcessSync("/usr/bin/xmodmap", { "-pke" }).stdout.value_or(""); };
        const auto before = keyboard();
        QProcess typist;
        typist.start(QCoreApplication::applicationFilePath(), { "--typist" });
        QTRY_VERIFY(keyboard() != before);
        typist.kill();
        typist.waitForFinished();
        // The X server keeps a changed key after its client has gone. The borrowed keys are thus
        // still there when the typist is dead, and somebody has to give them back.
        QVERIFY(keyboard() != before);
        // This character is on no key of the layout, so typing it borrows one as well. Afterwards
        // the table must be as before the typist, with its leftovers removed too.
        QCOMPARE(m_sandbox.result("return app.keyboard.type('好')"), "true");
        QTRY_COMPARE(keyboard(), before);
    }

    void keysOfTheThirdLayout()
    {
        QLineEdit field;
        field.show();
        QVERIFY(QTest::qWaitForWindowActive(&field, patience));
        const auto run = [](const QString& program, const QStringList& arguments) {
            QCOMPARE(runProcessSync("/usr/bin/" + program, arguments).exitCode, 0);
        };
        // setxkbmap loads the layouts, and the Python code then locks one of them. Groups count
        // from 0, so 2 is the third, and 0x100 stands for the core keyboard. The pointer to the
        // display needs its result type declared, as ctypes would cut it to an int.
        const auto useLast = [&](const QString& layouts) {
            run("setxkbmap", { layouts });
            run("python3",
                { "-c",
                    "from ctypes import *; x11 = CDLL('libX11.so.6');"
                    "x11.XOpenDisplay.restype = c_void_p;"
                    "display = c_void_p(x11.XOpenDisplay(None));"
                    "x11.XkbLockGroup(display, 0x100, 2); x11.XCloseDisplay(display)" });
        };
        // The Russian layout has the last letter of the text but no Latin ones, so typing has to
        // draw on more than the active layout.
        useLast("us,de,ru");
        const QString text = "lina@example.com [1] ~ й";
        QCOMPARE(m_sandbox.result("return app.keyboard.type('" + text + "')"), "true");
        QTRY_COMPARE(field.text(), text);
        // On the French layout A is at another place than on the American one. The shortcut must
        // find it there, else nothing would be selected.
        useLast("us,de,fr");
        QCOMPARE(m_sandbox.result("return app.keyboard.hotkey({ 'cmd' }, 'a')"), "true");
        QTRY_COMPARE(field.selectedText(), text);
        m_sandbox.run("app.hotkey.bind({ 'cmd', 'alt' }, 'a',"
                      " function() app.keyboard.type('la mer') end)");
        // The key beside Tab. It is still down then, and no other keyboard can press it again. The
        // first press may come before anybody listens.
        run("xset", { "r", "off" });
        const auto hasTyped = [&] { return field.text() != text; };
        // The text of the field is still selected, so the first letter that is typed replaces it
        // all. The keys stay down for two seconds, and the text contains the "a" of the very key
        // that is held. Later rounds only run while nothing has been typed.
        for (int tries = 0; tries < 5 && !QTest::qWaitFor(hasTyped); ++tries)
            run("xdotool", { "keydown", "ctrl+alt+24", "sleep", "2", "keyup", "ctrl+alt+24" });
        QTRY_COMPARE(field.text(), "la mer");
        m_sandbox.run("app.hotkey.unbindAll()");
        // Later tests need the plain layout and repeated keys, the latter above all
        // heldHotkeyWithLongWork().
        run("xset", { "r", "on" });
        run("setxkbmap", { "us" });
    }

    void aDialogOfFixedSizeKeepsIt()
    {
        QWidget window;
        window.setWindowTitle("Fixed");
        window.setFixedSize(200, 100);
        window.show();
        QTRY_COMPARE(m_sandbox.result("return (app.window.focused() or {}).title"), "\"Fixed\"");
        // The window manager keeps to the fixed size, and the call must report that instead of
        // success.
        QCOMPARE(m_sandbox.result("return select(2, app.window.resize('Fixed', 300, 300)).message"),
            "\"Failed to resize window: -25205\"");
    }

    void aWindowInFullScreenSaysWhyItStays()
    {
        QWidget window;
        window.setWindowTitle("Full");
        window.showFullScreen();
        QTRY_COMPARE(m_sandbox.result("return (app.window.focused() or {}).isFullscreen"), "true");
        // The reason is shown in the user's language, so the expected text goes through the same
        // translation. Here the message is compared as it is and not as JSON, hence no quotes.
        QCOMPARE(m_sandbox.run("return select(2, app.window.move('Full', 1, 1)).message").text(),
            "Failed to move window: -25205: " + localized("窗口处于全屏状态。请先退出全屏。"));
    }

    void aWindowIsKnownByItsOldTitle()
    {
        QWidget wanted;
        wanted.setWindowTitle("Text");
        wanted.show();
        // Keeps the whole table of the window in a global, with its title as it was then. The wait
        // ends when it describes this window.
        QTRY_COMPARE(
            m_sandbox.result("known = app.window.focused() or {} return known.title"), "\"Text\"");
        QWidget other;
        other.setWindowTitle("Text");
        other.show();
        QVERIFY(QTest::qWaitForWindowActive(&other, patience));
        // Now the old title belongs only to the other window. A search by title would close the
        // wrong one.
        wanted.setWindowTitle("*New");
        QCOMPARE(m_sandbox.result("return app.window.close(known)"), "true");
        QTRY_VERIFY(!wanted.isVisible());
        // The window is gone, so nothing may be closed, although another one has the title that
        // the table names. The extra parentheses leave only the first result.
        QCOMPARE(m_sandbox.result("return (app.window.close(known))"), "false");
        QVERIFY(other.isVisible());
    }

    void aWholeTitleCountsMoreThanAPart()
    {
        QWidget wanted;
        wanted.setWindowTitle("a.txt");
        wanted.show();
        QVERIFY(QTest::qWaitForWindowActive(&wanted, patience));
        QWidget other;
        // This title contains "a.txt" too, and its window is in front when the call is made. The
        // whole title must still win over both.
        other.setWindowTitle("data.txt");
        other.show();
        QTRY_COMPARE(m_sandbox.result("return (app.window.focused() or {}).title"), "\"data.txt\"");
        QCOMPARE(m_sandbox.result("return app.window.close('a.txt')"), "true");
        QTRY_VERIFY(!wanted.isVisible());
        QVERIFY(other.isVisible());
    }

    void whatClosesLeavesTheWindowBehind_data()
    {
        QTest::addColumn<QString>("module");
        QTest::newRow("progress panel") << "progress.create";
        if (QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QTest::newRow("page") << "webview.open";
    }
    void whatClosesLeavesTheWindowBehind()
    {
        QFETCH(const QString, module);
        QWidget before;
        before.setWindowTitle("Before");
        DesktopWindows::activate(before);
        QVERIFY(QTest::qWaitForWindowActive(&before, patience));
        // The panel may open up to a minute from now and still count as something the user has
        // just asked for.
        UserRequest::note(UserRequest::Clock::now() + 1min);
        m_sandbox.run("panel = app." + module + " { title = 'Panel' }");
        // While windows change there may be no active one. That counts as no change yet, so the
        // wait goes on until the panel itself has the keys.
        QTRY_VERIFY(
            DesktopWindows::shared().activeWindow().value_or(before.winId()) != before.winId());
        // On a busy machine the page may still be starting, and goes late.
        const auto usual = std::exchange(DesktopWindows::longestReturnOfKeys, 1min);
        // Read in the same call as the close, as the next keys of a plugin would go there at once.
        const auto window
            = m_sandbox.result("panel:close() return (app.window.focused() or {}).title");
        DesktopWindows::longestReturnOfKeys = usual;
        // Compared only after the limit is restored, since a failing QCOMPARE leaves the function.
        QCOMPARE(window, "\"Before\"");
    }

    void webPagesAreWindowsOfTheApplication()
    {
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
        // Later than now, as a busy machine may take long.
        UserRequest::note(UserRequest::Clock::now() + 1min);
        // The second result says why a page couldn't be opened, so a failure shows its reason
        // instead of a bare nil.
        QCOMPARE(
            m_sandbox.result("page, why = app.webview.open { title = 'Page' } return why"), "null");
        QTRY_COMPARE(m_sandbox.result("return (app.window.focused() or {}).title"), "\"Page\"");
        QTRY_COMPARE(
            m_sandbox.result("return app.window.setFrame('Page', 100, 50, 600, 400)"), "true");
        QTRY_COMPARE(m_sandbox.result("local w = app.window.list({ app = 'tevolta' })[1] or {}"
                                      " return { w.x, w.y, w.width, w.height }"),
            "[100,50,600,400]");
        QCOMPARE(m_sandbox.result("return page:close()"), "true");

        // With the last page its program ends, even where no user can close it.
        const auto isShown = "for _, w in ipairs(app.window.list()) do"
                             " if w.title == 'Fixed' then return true end end return false";
        m_sandbox.run("app.webview.open { title = 'Fixed', closable = false }");
        QTRY_COMPARE(m_sandbox.result(isShown), "true");
        // Ends pages that were opened with closable = false as well.
        m_sandbox.run("app.webview.closeAll()");
        QTRY_COMPARE(m_sandbox.result(isShown), "false");

        // Closing through the window gives true here although the page isn't closable. The pause
        // leaves time for it to vanish, but then it can still be made to crash and answers so.
        m_sandbox.run("page = app.webview.open { title = 'Fixed', closable = false }");
        QTRY_COMPARE(m_sandbox.result("return app.window.close('Fixed')"), "true");
        m_sandbox.run("app.thread.sleep(300) page:loadURL('chrome://crash')");
        QCOMPARE(m_sandbox.result("return (select(2, page:eval('1'))).message"),
            "\"The web page has crashed\"");
        // New content brings a crashed page back, and while it works it withstands closing again.
        m_sandbox.run("page:loadHTML('Anew') page:eval('1') app.window.close('Fixed')");
        m_sandbox.run("app.thread.sleep(300) page:loadURL('chrome://crash')");
        QCOMPARE(m_sandbox.result("return (select(2, page:eval('1'))).message"),
            "\"The web page has crashed\"");
        // After the second crash nothing is left that could be used, so the same call now really
        // closes the window.
        QTRY_COMPARE(m_sandbox.result("return app.window.close('Fixed')"), "true");
        QTRY_COMPARE(m_sandbox.result(isShown), "false");
    }

    void elementsOfAnEditor()
    {
        m_sandbox.run("editor, e = 'org.xfce.mousepad', app.window.element");
        QCOMPARE(m_sandbox.result("return app.application.launch(editor)"), "true");
        // Put before other code, this searches the text area anew in each call and offers it as a
        // local.
        const auto area = QString("local area = e.find('Mousepad', { role = 'AXTextArea' })[1] ");
        QTRY_COMPARE(m_sandbox.result(area + "return area and area.role"), "\"AXTextArea\"");
        // A number is stored as its text, "12". A table that describes no element makes click()
        // give false.
        QCOMPARE(m_sandbox.result(area
                     + "return { e.setValue(area, 12), e.value(area),"
                       " e.setValue(area, 'Grüße, 你好 😀'), e.value(area), (e.click({})) }"),
            "[true,\"12\",true,\"Grüße, 你好 😀\",false]");
        // Whoever looks again and again gets no further handles.
        QCOMPARE(m_sandbox.result("local function id() " + area
                     + "return area.__ax_element_id end return id() == id()"),
            "true");
        // A menu item as its user names it.
        QCOMPARE(
            m_sandbox.result("local all = e.find('Mousepad', { role = 'AXMenuItem', title = '全选',"
                             " maxDepth = 30 }) return { #all, e.click(all[1]) }"),
            "[1,true]");
        // Depth 0 still gives the window's own children, of which the limit leaves one, but none
        // of theirs.
        QCOMPARE(m_sandbox.result("local t = e.tree('Mousepad', { maxDepth = 0, maxChildren = 1 })"
                                  "return { t.role, #t.children, #t.children[1].children }"),
            "[\"AXWindow\",1,0]");
        // A question has another name there than in its title bar.
        m_sandbox.run(R"lua(
            app.window.close("Mousepad")
            function answers()
                for _, window in ipairs(app.window.list { app = "Mousepad" }) do
                    if not window.title:find("Mousepad") then
                        return e.find(window, { role = "AXButton" })
                    end
                end
                return {}
            end
        )lua");
        // The text was changed and not stored, so closing leads to a question. Until its window is
        // open, answers() gives an empty table and the wait goes on.
        QTRY_COMPARE(m_sandbox.result("return #answers()"), "3");
        // Must be the answer that keeps the editor open, as the next step uses its menu.
        QCOMPARE(m_sandbox.result("return e.click(answers()[1])"), "true");
        // And what is in the dialog that a click opens.
        m_sandbox.run("e.click(e.find('Mousepad', { role = 'AXMenuItem', title = '另存为' })[1])");
        QTRY_COMPARE(m_sandbox.result("local fields = e.find('另存为', { role = 'AXTextField' })"
                                      " return fields and #fields > 0"),
            "true");
        QCOMPARE(m_sandbox.result("return app.application.forceQuit(editor)"), "true");
    }

    void whatNobodySees()
    {
        constexpr int scrollPane = 49;
        constexpr int showing = 25;
        const WindowElements::Facts page { .roleNumber = scrollPane };
        auto pageInUse = page;
        pageInUse.state = 1ULL << showing;
        const auto count = [](const QList<WindowElements::Facts>& siblings) {
            return ElementKinds::withoutHidden(siblings).size();
        };
        // The first element is no page and stays. Of the three pages one is showing, so the other
        // two are left out, which makes 2.
        QCOMPARE(count({ {}, page, pageInUse, page }), 2);
        // A minimised window shows none.
        QCOMPARE(count({ {}, page, page }), 3);
        // Closed menus are hidden like a dialog's other pages.
        constexpr int menuItem = 35;
        constexpr int button = 43;
        constexpr quint64 isEnabled = 1ULL << 8;
        // Neither is showing, but unlike the pages above, a menu item is left out even then.
        QCOMPARE(count({ { .roleNumber = menuItem, .state = isEnabled },
                     { .roleNumber = button, .state = isEnabled } }),
            1);
    }

    void elementsThatKeepTheirValue()
    {
        QProcess other;
        // The bridge of Qt may otherwise stay off until an assistive program asks for it, and the
        // elements couldn't be found.
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1");
        other.setProcessEnvironment(environment);
        other.start(QCoreApplication::applicationFilePath(), { "--elements" });
        m_sandbox.run("e = app.window.element");
        QTRY_COMPARE(
            m_sandbox.result("return #(e.find('Elements', { role = 'AXRadioButton' }) or {})"),
            "2");
        // Each setting adds the value read back, or the digits of the failure's number, without
        // its minus sign. The empty text and 0 count as true in Lua, so they are kept as values.
        // 'new' gives "new" for the field and "" for the password, which isn't told. 5 is taken by
        // both spin boxes and refused by the date. 500 is refused by all three, and so is
        // 2030-02-31, as there is no such day.
        QCOMPARE(m_sandbox.result(R"lua(
            local result = {}
            local function set(role, value)
                for _, found in ipairs(e.find('Elements', { role = role })) do
                    local isSet, failure = e.setValue(found, value)
                    result[#result + 1] = isSet and e.value(found) or failure.message:match('%d+')
                end
            end
            set('AXButton', 'new') set('AXStaticText', 'new') set('AXPopUpButton', 'Two')
            set('AXTextField', 'new') set('AXCheckBox', true) set('AXRadioButton', false)
            set('AXTextField', 'too long') set('AXIncrementor', 5) set('AXIncrementor', 500)
            set('AXIncrementor', '2031-02-28') set('AXIncrementor', '28.02.2031')
            set('AXIncrementor', '2030-02-31') set('AXIncrementor', '500 px')
            set('AXIncrementor', '7 px')
            return result
        )lua"),
            R"(["25205","25205","25205","new","",1,"25205",0,"25205","",)"
            R"(5,"25205",5,"25205","25205","25205","25205","2031-02-28","25205",)"
            R"("25205","25205","25205","25205","25205","25205","25205","25205","25205",)"
            R"("25205","25205",7])");
        // The search must end at its limit. The table has two billion cells and would otherwise
        // keep it busy.
        QCOMPARE(m_sandbox.result("return #e.find('Sheet', { limit = 300 })"), "300");
        other.kill();
        other.waitForFinished();
    }

    void hotkeys_data()
    {
        QTest::addColumn<QString>("bound");
        QTest::addColumn<QStringList>("pressed");
        QTest::addColumn<int>("calls");

        // In the names that plugins use, cmd is the Ctrl key and, two rows below, ctrl is the
        // Super key.
        QTest::newRow("letter") << "{ 'cmd', 'alt' }, 'k'" << QStringList { "ctrl+alt+k" } << 1;
        QTest::newRow("other modifiers") << "{ 'cmd' }, 'k'" << QStringList { "ctrl+alt+k" } << 0;
        QTest::newRow("with Shift")
            << "{ 'ctrl', 'shift' }, '1'" << QStringList { "super+shift+1" } << 1;
        // Keyboards under X11 report no fn key, so it is left out and Alt with F5 is enough.
        QTest::newRow("fn with F5") << "{ 'fn', 'alt' }, 'f5'" << QStringList { "alt+F5" } << 1;
        // A lock key is pressed a second time so that the rows after it start with it off. Caps
        // Lock keeps the hotkey from being called, Num Lock below doesn't.
        QTest::newRow("Caps Lock")
            << "{ 'cmd' }, 'k'" << QStringList { "Caps_Lock", "ctrl+k", "Caps_Lock" } << 0;
        QTest::newRow("Num Lock") << "{ 'cmd' }, 'k'"
                                  << QStringList { "Num_Lock", "ctrl+k", "Num_Lock" } << 1;
    }

    void hotkeys()
    {
        // The second hotkey is a mark. Once its press has been heard, those sent before it have
        // been handled too, so a count of 0 is a result and not just too early a look.
        m_sandbox.run("calls, signs = 0, 0"
                      " app.hotkey.bind({ 'cmd', 'alt' }, 'm', function() signs = signs + 1 end)");
        // The first press may come before anybody listens.
        QTRY_VERIFY((pressKeys("ctrl+alt+m"), m_sandbox.run("return signs").integer() > 0));
        QFETCH(QString, bound);
        QFETCH(QStringList, pressed);
        m_sandbox.run("app.hotkey.bind(" + bound + ", function() calls = calls + 1 end)");
        for (const auto& keys : pressed)
            pressKeys(keys);
        // Presses arrive in order.
        m_sandbox.run("signs = 0");
        // The comma makes each round of the wait press the keys again before it looks.
        QTRY_VERIFY((pressKeys("ctrl+alt+m"), m_sandbox.run("return signs").integer() > 0));
        QTEST(int(*m_sandbox.run("return calls").integer()), "calls");
        m_sandbox.run("app.hotkey.unbindAll()");
    }

    void heldHotkeyWithLongWork()
    {
        // The work takes 1.5 seconds, longer than the keys are held below. All repeats of the key
        // therefore arrive while it is going on, and they must not be saved up and called
        // afterwards.
        m_sandbox.run("calls = 0 app.hotkey.bind({ 'cmd', 'alt' }, 'j',"
                      " function() calls = calls + 1 app.thread.sleep(1500) end)");
        // The first press may come before anybody listens.
        QTRY_VERIFY((pressKeys("ctrl+alt+j"), m_sandbox.run("return calls").integer() > 0));
        m_sandbox.run("calls = 0");
        // One command does it all, so that the keys stay down for the whole second and are surely
        // released.
        runProcessSync(
            "/usr/bin/xdotool", { "keydown", "ctrl+alt+j", "sleep", "1", "keyup", "ctrl+alt+j" });
        QTest::qWait(100);
        // One of the first presses may have come late.
        QVERIFY(m_sandbox.run("return calls").integer() <= 2);
        m_sandbox.run("app.hotkey.unbindAll()");
    }

private:
    // Members are set up in this order and go in reverse. The container and the answers are thus
    // there before the sandbox starts, and outlast it.
    TestContainer m_container;
    const PermissionAnswers m_answers { true };
    PluginSandbox m_sandbox;
};

int main(int argumentCount, char** arguments)
{
    QApplication application(argumentCount, arguments);
    // The helper programs are chosen before the test object exists, so they set up no container
    // and no sandbox, and QTest never sees their arguments.
    if (application.arguments().value(1) == "--editor") {
        UnsavedEditor editor;
        editor.show();
        return application.exec();
    }
    if (application.arguments().value(1) == "--elements")
        return showElements();
    // Four characters a thousand times keep it typing long enough to be killed in the middle,
    // while the keys are borrowed. Success becomes the exit code 0.
    if (application.arguments().value(1) == "--typist")
        return !TextTyping::type(QString("你好世界").repeated(1000), [] { return true; });
    DesktopModulesTest test;
    return QTest::qExec(&test, argumentCount, arguments);
}
#include "DesktopModulesTest.moc"
