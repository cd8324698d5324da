/*
 * Starts the built program as a process of its own and checks from outside what it does with
 * windows, files, signals and clicks. Each test gets a fresh container with the database and the
 * settings. A click is saved as a menu item and its id passed through the Wormhole; scripts leave
 * files in the container, for which the tests wait. Windows are found and operated with xdotool
 * and the screen is changed with xrandr, so the tests need an X11 desktop with an output named
 * "screen".
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/Preferences.h"
#include "Core/IPC/RestartOffer.h"
#include "Core/IPC/Wormhole.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Session/RunningApplications.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <QProcess>
#include <QTest>
#include <QWidget>

using DesktopUser::xdotool;

using namespace std::chrono_literals;

namespace {

/// A start of the real program in the test's container.
class Program {
public:
    // Returns when the process has started or the patience has run out, not when the program is
    // ready. Tests wait for a window or a file themselves.
    explicit Program(const TestContainer& container, const QStringList& arguments = {})
    {
        auto environment = QProcessEnvironment::systemEnvironment();
        // The autostart entry is written below this folder, so it lands in the container and not
        // among the user's own.
        environment.insert("XDG_CONFIG_HOME", container.path("config"));
        // What it starts must not pass for it at the session.
        environment.insert("DESKTOP_AUTOSTART_ID", " as the program itself");
        m_process.setProcessEnvironment(environment);
        m_process.setProcessChannelMode(QProcess::ForwardedChannels);
        m_process.start(Bundle::main().path() + "/Linux/Tevolta_Pro", arguments);
        m_process.waitForStarted(patience);
    }
    ~Program()
    {
        // Asks for an orderly end first and kills only what still runs after that. For a process
        // that has already ended both calls do nothing.
        m_process.terminate();
        if (!m_process.waitForFinished(patience))
            m_process.kill();
    }

    bool isRunning() const { return m_process.state() == QProcess::Running; }
    /// Waits for the end; the exit code, or nothing when it was killed or runs on.
    std::optional<int> exitCode()
    {
        // The state comes first because waitForFinished() answers false for a process that has
        // already ended, which would look as if it ran on.
        const auto hasEnded
            = m_process.state() == QProcess::NotRunning || m_process.waitForFinished(patience);
        // After a signal has ended the process, its exit code would mean nothing.
        return hasEnded && m_process.exitStatus() == QProcess::NormalExit
            ? std::optional(m_process.exitCode())
            : std::nullopt;
    }
    // Only for a program that still runs: afterwards processId() is 0, which kill() takes for the
    // caller's whole process group.
    std::optional<int> end(int signal)
    {
        ::kill(pid_t(m_process.processId()), signal);
        return exitCode();
    }

    bool showsWindow() const
    {
        // With "--all" a window must match both the process and the title. By default xdotool is
        // content with one of them, and another process's window could pass.
        return !xdotool({ "search", "--all", "--onlyvisible", "--pid",
                            QString::number(m_process.processId()), "--name", "^Tevolta Pro$" })
                    .isEmpty();
    }

private:
    QProcess m_process;
};

// Splits at each blank, so no argument can contain one. Returns when xrandr has ended.
void xrandr(const QString& arguments) { QProcess::execute("xrandr", arguments.split(' ')); }

/// "X", "Y", "WIDTH" or "HEIGHT" of the main window.
int measure(const QString& name)
{
    const QString geometry = xdotool(
        { "search", "--onlyvisible", "--name", "^Tevolta Pro$", "getwindowgeometry", "--shell" });
    // The output has lines such as "X=640"; what stands between "X=" and the end of the line
    // becomes 640. Without a window the output is empty and the answer 0, which callers must tell
    // from a real measure.
    return geometry.section(name + '=', 1).section('\n', 0, 0).toInt();
}

}

/// The real program on a desktop, driven from outside.
class ApplicationTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // Runs before each test and each of its data rows, so no row finds what another has stored.
    void init() { m_container = std::make_unique<TestContainer>(); }
    // Programs are locals of the test functions, so they have ended before their container goes.
    void cleanup() { m_container.reset(); }

    // Three clicks that must not run and a fresh one wait when the program starts. Whole contents
    // are compared, so a mark of an unwanted click fails the test. Later clicks and starts reach
    // the process that already runs, and its window may appear only after the start without
    // arguments.
    void runsClicksAndShowsItselfWhenStartedAgain()
    {
        // Their program never came. The second relies on the first, as a deletion on a copy.
        click("echo old >> clicks", 65s);
        click("echo follower >> clicks", 50s);
        // The clock has begun anew with the machine.
        click("echo older >> clicks", -2min);
        // The first click waits for a program that isn't running yet.
        click("echo first >> clicks");
        Program program(*m_container, { RunningApplications::backgroundArgument });
        QTRY_COMPARE(clicks(), "first\n");
        // The variable must be empty for scripts. Were it handed on, the line would read "second
        // as the program itself".
        click("echo second$DESKTOP_AUTOSTART_ID >> clicks");
        QTRY_COMPARE(clicks(), "first\nsecond\n");
        QVERIFY(!program.showsWindow());
        QVERIFY(Files::exists(
            m_container->path("config/autostart/net.brenlow.Tevolta.pro.LoginHelper.desktop")));

        // A further start must end by itself with 0 while the first process runs on.
        QCOMPARE(Program(*m_container, { "--launched-at-login" }).exitCode(), 0);
        // It would be on the screen by the time that this click has run.
        click("echo third >> clicks");
        QTRY_COMPARE(clicks(), "first\nsecond\nthird\n");
        QVERIFY(!program.showsWindow());
        QCOMPARE(Program(*m_container).exitCode(), 0);
        QTRY_VERIFY(program.showsWindow());
    }

    // The test's own window is active before the program starts. The program must show its window
    // and still leave the keys where they are.
    void comesBackWithoutTheKeys()
    {
        QWidget used;
        used.show();
        QVERIFY(QTest::qWaitForWindowActive(&used, patience));
        const Program program(*m_container, { RestartOffer::withoutKeysArgument });
        QTRY_VERIFY(program.showsWindow());
        // It would have them by the time that this click has run.
        click("echo later >> clicks");
        QTRY_COMPARE(clicks(), "later\n");
        QCOMPARE(xdotool({ "getactivewindow" }), QString::number(used.winId()));
    }

    // A desktop entry with "Hidden=true" counts as switched off. The program must take this as the
    // user's wish: remove the entry and store the preference as off.
    void staysOutOfTheLoginWhenTheDesktopHasSwitchedItOff()
    {
        const auto folder = m_container->path("config/autostart");
        const auto entry = folder + "/net.brenlow.Tevolta.pro.LoginHelper.desktop";
        Files::makeFolder(folder);
        Files::createFile(entry, "[Desktop Entry]\nHidden=true\n", 0600);
        Program program(*m_container, { RunningApplications::backgroundArgument });
        QTRY_VERIFY(!Files::exists(entry));
        // After this orderly end the write-ahead log must be empty or gone; QFileInfo gives 0 for
        // a missing file, too.
        QCOMPARE(program.end(SIGTERM), 0);
        // Who saves the database by hand takes this one file.
        QTRY_COMPARE(QFileInfo(m_container->path("Tevolta.db-wal")).size(), 0);
        // Read only after the program has ended, so this is the value that it has left behind.
        PreferencesManager preferences(m_container->database());
        QVERIFY(!Preferences::launchAtLogin.value(preferences));
    }

    // The small screen is 600 pixels high. A normal or maximised window must be lower than that,
    // one in full screen exactly as high. The lowest value is 1 because measure() gives 0 while
    // there is no window.
    void itsWindowFitsOntoASmallerScreen_data()
    {
        QTest::addColumn<int>("state");
        QTest::addColumn<int>("lowest");
        QTest::addColumn<int>("highest");
        QTest::newRow("normal") << int(Qt::WindowNoState) << 1 << 599;
        QTest::newRow("maximised") << int(Qt::WindowMaximized) << 1 << 599;
        QTest::newRow("full screen") << int(Qt::WindowFullScreen) << 600 << 600;
    }

    void itsWindowFitsOntoASmallerScreen()
    {
        QFETCH(int, state);
        QFETCH(int, lowest);
        QFETCH(int, highest);
        // Written before the start, as the program is to open its window in this state.
        UserDefaults::standard().setValue("MainWindowStates", state);
        const Program program(*m_container);
        QTRY_VERIFY(program.showsWindow());

        // After the pixel clock come four numbers for the width and four for the height, each
        // group beginning with the visible size: 1024 by 600.
        xrandr("--newmode small 49 1024 1072 1168 1312 600 603 613 624");
        xrandr("--addmode screen small");
        xrandr("--output screen --mode small");
        // A failed check leaves the function at once; the guard still gives the next test the
        // large screen.
        const auto reset = qScopeGuard([&] { xrandr("--output screen --mode 1280x800"); });
        // A function, because QTRY_VERIFY2 evaluates its condition again until it holds or the
        // time is up.
        const auto height = [] { return measure("HEIGHT"); };
        QTRY_VERIFY2(
            height() >= lowest && height() <= highest, qPrintable(QString::number(height())));
    }

    void itsWindowFillsTheSameScreenAgain()
    {
        // Divides the one output into two monitors, each 640 pixels wide. The right one begins at
        // 640, so a window that fills it has this X, while one on the left would have 0.
        xrandr("--setmonitor LEFT 640/100x800/100+0+0 screen");
        xrandr("--setmonitor RIGHT 640/100x800/100+640+0 none");
        const auto reset = qScopeGuard([] {
            xrandr("--delmonitor RIGHT");
            xrandr("--delmonitor LEFT");
        });
        UserDefaults::standard().setValue("MainWindowStates", int(Qt::WindowMaximized));
        UserDefaults::standard().setValue("MainWindowScreen", "RIGHT");
        const Program program(*m_container);
        QTRY_COMPARE(measure("X"), 640);
    }

    // Both clicks wait for the start, the copy being 2 s older than the deletion. If they ran the
    // other way round or side by side, the original could be gone before it was copied.
    void copiesBeforeTheNextEarlyClickDeletes()
    {
        const auto folder = m_container->path("copies");
        const auto original = m_container->path("original");
        Files::makeFolder(folder);
        Files::createFile(original, "text", 0600);
        MenuItem copy("Copy", ActionType::copyTo);
        copy.targetPath = folder;
        MenuItem removal("Delete", ActionType::builtin);
        removal.actionTarget = BuiltinOperation::deletePermanently;
        removal.requireConfirm = false;
        click(copy, { original }, 2s);
        click(removal, { original });

        const Program program(*m_container, { RunningApplications::backgroundArgument });
        // The original's end shows that the second click has run, so the copy must be complete in
        // the folder by now.
        QTRY_VERIFY(!Files::exists(original));
        QCOMPARE(Files::list(folder), QStringList("original"));
    }

    void changesNothingWithoutItsDatabase_data()
    {
        QTest::addColumn<bool>("isRestoreInterrupted");
        QTest::newRow("damaged") << false;
        QTest::newRow("a restore can't be undone") << true;
    }

    // In both rows the program can't work with its database. It must show its window all the same,
    // leave the waiting click where it is, write no autostart entry and end in order when asked.
    void changesNothingWithoutItsDatabase()
    {
        QFETCH(bool, isRestoreInterrupted);
        if (isRestoreInterrupted) {
            Files::makeFolder(m_container->path("Restore/old"));
            // The program can't lock it.
            Files::makeFolder(m_container->path("Plugins.lock"));
        } else {
            Files::replaceContents(m_container->path("Tevolta.db"), "damaged");
        }
        // Passed without click(), which would first save an item in the database that this test
        // has just spoilt. The id needs no item, since nothing may run.
        Wormhole::shared().passMessage(Value::dictionary({ { "itemId", 1 } }), "menuExecute");
        Program program(*m_container);
        // It says so and waits.
        QTRY_VERIFY(program.showsWindow());
        QVERIFY(UserDefaults("group.net.brenlow.Tevolta.pro", sessionFolder())
                    .value("wormhole.menuExecute"));
        QVERIFY(!Files::exists(m_container->path("config/autostart")));
        QCOMPARE(program.end(SIGTERM), 0);
    }

    // The first start dies while it loads the plugin. The second must come up, and by then the
    // database must list no enabled plugin.
    void startsWithoutThePluginThatHasCrashedIt()
    {
        // abort() ends the whole process from C, where Lua's own error handling can't catch it.
        install(R"(
            local Faulty = Plugin:extend()
            -- Sanitizers would report a wrong access, and in their log it would pass for a fault.
            function Faulty:onLoad()
                local ffi = require("ffi")
                ffi.cdef("void abort();")
                ffi.C.abort()
            end
            return Faulty)");
        // The abort leaves no exit code, and an empty optional is unequal to 0.
        QVERIFY(Program(*m_container).exitCode() != 0);
        Program program(*m_container);
        QTRY_VERIFY(program.showsWindow());
        QVERIFY(m_container->database().read(Plugin::allEnabled).isEmpty());
        QCOMPARE(program.end(SIGTERM), 0);
    }

    void endsWhileItsPluginsWork_data()
    {
        QTest::addColumn<bool>("endsDesktop");

        QTest::newRow("by itself") << false;
        QTest::newRow("when the desktop has gone") << true;
    }
    // Eight threads of the plugin keep calling into the program while it ends. It must still leave
    // with 0, whether a signal asks it to or its connection to the desktop breaks.
    void endsWhileItsPluginsWork()
    {
        QFETCH(const bool, endsDesktop);
        // The file "busy" is written after the threads have been created, so the test doesn't end
        // the program before they exist.
        const auto folder = install(R"(
            local Busy = Plugin:extend()
            function Busy:init()
                for number = 1, 8 do
                    app.thread.create(function()
                        while true do
                            app.plugin.metadata()
                            app.thread.sleep(0)
                        end
                    end)
                end
                io.open(_PLUGIN_DIR .. "/busy", "w"):close()
            end
            return Busy)");
        Program program(*m_container);
        QTRY_VERIFY(Files::exists(folder + "/busy"));
        QTRY_VERIFY(program.showsWindow());
        // "windowkill" has the X server cut the program's connection. The process must then end on
        // its own, so exitCode() sends no signal and just waits.
        if (endsDesktop)
            xdotool({ "search", "--name", "^Tevolta Pro$", "windowkill" });
        QCOMPARE(endsDesktop ? program.exitCode() : program.end(SIGTERM), 0);
    }

    void manyStartsLeaveOneProcess()
    {
        std::vector<std::unique_ptr<Program>> programs;
        // Each constructor waits for the process alone, not for a ready program, so the ten starts
        // overlap.
        for (int start = 0; start < 10; ++start)
            programs.push_back(std::make_unique<Program>(*m_container));
        const auto running = [&] {
            return std::ranges::count_if(programs, [](const auto& program) {
                // QProcess learns of an end through events; without them an ended program could
                // still count as running.
                QCoreApplication::processEvents();
                return program->isRunning();
            });
        };
        QTRY_COMPARE(running(), 1);
        // Any of the ten may be the one that stays, so it is looked up before its window is
        // awaited.
        const auto last = std::ranges::find_if(
            programs, [](const auto& program) { return program->isRunning(); });
        QTRY_VERIFY((*last)->showsWindow());
        QCOMPARE(running(), 1);
    }

    void startsAgainWhileItsScriptRunsOn_data()
    {
        QTest::addColumn<int>("signal");
        QTest::newRow("after it was asked to end") << SIGTERM;
        QTest::newRow("after it was killed") << SIGKILL;
    }

    // The script of the first program outlives it, and a second program must start nevertheless.
    // After an orderly end the script must also be able to go on writing; after SIGKILL it only
    // has to be alive still.
    void startsAgainWhileItsScriptRunsOn()
    {
        QFETCH(int, signal);
        // The script notes its process id, waits for "ended", writes to both output channels and
        // only then creates "after". A pipe broken by the program's end could stop it at the
        // echoes. Because of "exec" the sleep keeps the noted id, so the signal at the end reaches
        // it.
        click("echo $$ > script; until [ -e ended ]; do sleep 0.05; done\n"
              "echo late; echo late >&2; echo on > after; exec sleep 600");
        Program ended(*m_container, { "--launched-at-login" });
        const auto script = m_container->path("script");
        // The shell creates the file before it writes the id. The line feed shows that the number
        // is complete.
        QTRY_VERIFY(Files::exists(script) && Files::contents(script).endsWith('\n'));
        const auto processId = Files::contents(script).trimmed().toInt();
        // SIGTERM must lead to exit code 0; after SIGKILL there is no code.
        QCOMPARE(ended.end(signal), signal == SIGTERM ? std::optional(0) : std::nullopt);

        Program program(*m_container);
        QTRY_VERIFY(program.showsWindow());
        if (signal == SIGTERM) {
            Files::replaceContents(m_container->path("ended"), "");
            QTRY_VERIFY(Files::exists(m_container->path("after")));
        }
        // Checks and cleans up at once: kill() gives 0 only when the process is still there, and
        // the signal ends it.
        QCOMPARE(::kill(processId, SIGTERM), 0);
    }

    // The panel of a running script first appears without the keys, so Escape goes elsewhere. Once
    // clicked it has them, and Escape hides it while the script runs on. Another start brings it
    // back beside the main window, and after one more click Tab and space end the script.
    void aProgressPanelLeavesTheKeysToOthers()
    {
        click("echo $$ > script; exec sleep 600");
        const Program program(*m_container, { "--launched-at-login" });
        const auto panel = [] {
            return xdotool({ "search", "--onlyvisible", "--name", "^Script$" });
        };
        QTRY_VERIFY(!panel().isEmpty());
        const auto script = Files::contents(m_container->path("script")).trimmed().toInt();
        xdotool({ "key", "Escape" });
        // By the time that this has run, the key has arrived somewhere.
        click("echo on > after");
        QTRY_VERIFY(Files::exists(m_container->path("after")));
        // Signal 0 sends nothing and only asks whether the process exists. The -1 at the end of
        // the test means that it is gone.
        QCOMPARE(::kill(script, 0), 0);

        xdotool({ "mousemove", "--window", panel(), "20", "20", "click", "1" });
        QTRY_COMPARE(xdotool({ "getactivewindow" }), panel());
        // Whoever puts it away may want to see what lies behind it, not to end that.
        // It asks, and the next key answers.
        QTRY_VERIFY((xdotool({ "key", "Escape" }), panel().isEmpty()));
        QCOMPARE(::kill(script, 0), 0);
        // This start hands over to the running program and ends; the panel must return, but the
        // main window gets the keys.
        QCOMPARE(Program(*m_container).exitCode(), 0);
        QTRY_VERIFY(!panel().isEmpty());
        QTRY_COMPARE(xdotool({ "getactivewindow", "getwindowname" }), "Tevolta Pro");
        // It may still be moving to its place.
        const auto takesKeys = [&] {
            // Clicks anew in each try, as a click at the panel's former place would miss it.
            xdotool({ "mousemove", "--window", panel(), "20", "20", "click", "1" });
            return xdotool({ "getactivewindow" }) == panel();
        };
        QTRY_VERIFY(takesKeys());
        // The first key may come before the window knows that it has them.
        QTRY_VERIFY((xdotool({ "key", "Tab", "space" }), ::kill(script, 0) == -1));
    }

    void aStoppedCopyIsWholeOrGone_data()
    {
        QTest::addColumn<int>("moment");
        QTest::newRow("at its beginning") << 0;
        QTest::newRow("soon") << 50;
        QTest::newRow("later") << 300;
    }

    // Ends the program at different moments of copying 1 GiB. The folder must then be empty or
    // hold the file alone and in full size: no part of it, and nothing under a passing name.
    void aStoppedCopyIsWholeOrGone()
    {
        QFETCH(int, moment);
        // A hole takes no room, but its copy does.
        constexpr qint64 size = 1 << 30;
        QFile large(m_container->path("large"));
        QVERIFY(large.open(QIODevice::WriteOnly) && large.resize(size));
        const auto folder = m_container->path("destination");
        Files::makeFolder(folder);
        MenuItem copy("Copy", ActionType::copyTo);
        copy.targetPath = folder;
        click(copy, { large.fileName() });

        Program program(*m_container, { "--launched-at-login" });
        // Whatever appears in the folder shows that the copy has begun. The moment, in
        // milliseconds, counts from here.
        QTRY_VERIFY(!Files::list(folder).isEmpty());
        QTest::qWait(moment);
        QCOMPARE(program.end(SIGTERM), 0);
        const auto left = Files::list(folder);
        const auto result = Files::attributes(folder + "/large");
        QVERIFY2(left.isEmpty() || (left.size() == 1 && result && result->size == size),
            qPrintable(left.join(' ')));
        QCOMPARE(large.size(), size);
    }

private:
    /// Answers the plugin's folder.
    QString install(const QByteArray& script)
    {
        // The plugin is put together in a source folder of its own and then copied to where the
        // program keeps plugins. Tests call this before they start the program.
        PluginSource source;
        source.write("main.lua", script);
        Files::makeFolder(source.folder() + "/locales");
        source.write("locales/en.json", R"({ "name": "Tool" })");
        source.set("name", "{{name}}");
        const auto folder = m_container->path("Plugins/com.example.tool");
        Files::makeFolder(m_container->path("Plugins"));
        Files::copy(source.folder(), folder);
        const Plugin plugin(PluginMetadata::loadFromDirectory(folder), folder);
        // The files alone don't do: enabled plugins are read from the database, so the plugin is
        // entered there as well.
        m_container->database().write([&](SQLite::Database& database) { plugin.insert(database); });
        return folder;
    }

    /// What the file manager's extension does when the user chooses an item.
    void click(
        const MenuItem& item, const QStringList& selection, UserRequest::Clock::duration age = {})
    {
        // A negative age gives a time ahead: -2min lies two minutes in the future.
        const auto time = UserRequest::Clock::now() - age;
        // Saved before the message goes out, because the message names the item only by the id
        // that saving gives it.
        const auto saved = MenuManager(m_container->database()).save(item);
        Wormhole::shared().passMessage(
            Value::dictionary({ { "itemId", *saved.id }, { "files", selection },
                { "currentDirectory", m_container->path() },
                { "clicked", qint64(time.time_since_epoch().count()) } }),
            "menuExecute");
    }
    // For scripts that need no files. The other overload passes the container as the current
    // directory, where the tests look for files such as "clicks" and "script".
    void click(const QString& script, UserRequest::Clock::duration age = {})
    {
        MenuItem item("Script", ActionType::script);
        item.scriptContent = script;
        item.notifyType = NotifyType::none;
        click(item, {}, age);
    }

    // Empty until a first click has written something, so it can be polled from the start.
    QString clicks() const
    {
        const auto path = m_container->path("clicks");
        return Files::exists(path) ? QString::fromUtf8(Files::contents(path)) : QString();
    }

    std::unique_ptr<TestContainer> m_container;
};

// Provides the QApplication that a test needs for its QWidget.
QTEST_MAIN(ApplicationTest)
#include "ApplicationTest.moc"
