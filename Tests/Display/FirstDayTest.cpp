/*
 * Plays through one long session as a user would, with clicks and keys sent to the real program
 * and to Thunar. The steps build on each other: the item and the plugin made in the first account
 * are backed up and then restored in a second one. Their order therefore matters, and after a
 * failure init() skips the rest. The processes m_program and m_thunar live on between steps, and
 * results are checked by the files that appear in m_folder.
 */
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/StoreServer.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QProcess>
#include <QStandardPaths>

using DesktopUser::activateWindow;
using DesktopUser::click;
using DesktopUser::press;
using DesktopUser::sees;
using DesktopUser::type;

namespace {

const QString application = "Tevolta Pro";
const QString fileManager = "thunar";

/// What this account's session starts later gets the variable, too.
void setForSession(const QString& variable, const QString& value)
{
    auto call = QDBusMessage::createMethodCall("org.freedesktop.DBus", "/org/freedesktop/DBus",
        "org.freedesktop.DBus", "UpdateActivationEnvironment");
    // QtDBus can send this map only after its type has been registered, which initTestCase() does
    // first.
    call << QVariant::fromValue(QMap<QString, QString> { { variable, value } });
    // Blocks until the bus has replied, so the variable is set before the next step starts
    // anything.
    QDBusConnection::sessionBus().call(call);
}

/// Clicks one after the other.
bool clickAll(const QStringList& names)
{
    // Stops at the first name that can't be clicked, so later clicks don't land on a wrong page.
    return std::ranges::all_of(names, [](const auto& name) { return click(application, name); });
}

/// Presses this button of a question, once it could have been read, until the question has gone. A
/// busy window manager shows it later than the program says. Nothing else shows `sign`.
bool answer(const QString& button, const QString& sign = "OK")
{
    // A round that still finds the sign clicks and counts as not done. Only a later round that
    // finds it gone ends the loop, so a click that was ignored is simply repeated. Each round
    // first waits twice the unread time, as earlier clicks could be taken for stray ones.
    return sees(application, sign) && comesTrue([&] {
        QTest::qWait(2 * int(StrayClicks::unreadTime.count()));
        const bool isOpen = sees(application, sign, 0);
        if (isOpen)
            click(application, button);
        return !isOpen;
    });
}

}

/// The first day of somebody with the program, in English: its real windows, Thunar and a store.
class FirstDayTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        qDBusRegisterMetaType<QMap<QString, QString>>();
        makeBundle();
        // Each folder needs a file, as choose() opens the menu of the first one. "a.txt" stays
        // first when "list.txt" and "plan.txt" join it.
        for (const auto* name : { "files", "restored", "cloud" }) {
            Files::makeFolder(m_folder.filePath(name));
            Files::createFile(m_folder.filePath(name) + "/a.txt", {});
        }
    }

    void init()
    {
        if (m_hasFailed)
            QSKIP("An earlier step has failed.");
    }
    // Once set, the flag stays set for all later steps.
    void cleanup() { m_hasFailed = m_hasFailed || QTest::currentTestFailed(); }

    void cleanupTestCase()
    {
        for (auto* process : { &m_thunar, &m_program }) {
            process->terminate();
            process->waitForFinished(patience);
        }
    }

    void theTourLeadsToTheFileManager()
    {
        start();
        // The page number has to be seen before each click, so "Next" isn't pressed twice on the
        // same page.
        for (const auto* step : { "1 / 3", "2 / 3", "3 / 3" })
            QVERIFY(sees(application, step) && click(application, "Next"));
        QVERIFY(answer("OK"));
    }

    void makesAnItemThatMakesAFile()
    {
        // A busy window manager holds back clicks, but not the keys after them.
        QVERIFY(click(application, "New File") && sees(application, "Title"));
        // “Add” and in its submenu “Script”.
        press({ "Menu", "Down", "Right", "Down", "Down", "Down", "Down", "Down", "Return" });
        QVERIFY(sees(application, "Custom Script"));
        QVERIFY(click(application, "Title"));
        // Selects the title that is there, so that typing replaces it.
        press({ "ctrl+a" });
        type("Plan the Day");
        QVERIFY(clickAll({ "Script", "Interpreter", "Script" }));
        // The name is relative: the file is expected in the folder whose menu was used.
        type("touch plan.txt");
        QVERIFY(click(application, "General"));
        openFolder("files");
        QVERIFY(choose({ "New File", "Plan the Day" }));
        QTRY_VERIFY(Files::exists(m_folder.filePath("files/plan.txt")));
    }

    void runsAPluginFromTheStore()
    {
        QVERIFY(activateWindow("^Tevolta Pro$"));
        // "All (1)" counts the plugins in the store. Another plugin copied there by makeBundle()
        // would change this label.
        QVERIFY(clickAll({ "Plugins", "All (1)", "Not installed", "Install" }));
        QVERIFY(sees(application, "Uninstall"));
        QVERIFY(activateWindow("files - Thunar"));
        QVERIFY(choose({ "Plugins", "Add to List" }));
        QTRY_VERIFY(Files::exists(m_folder.filePath("files/list.txt")));
    }

    void findsAllOfItInAnotherAccount()
    {
        QVERIFY(activateWindow("^Tevolta Pro$"));
        chooseCloudFolder();
        QVERIFY(click(application, "Back Up") && answer("OK"));
        // The program has to end before the account changes, and start() needs m_program to be
        // free again.
        m_program.terminate();
        QVERIFY(m_program.waitForFinished(patience));

        // Stands for the other account until the end of this function. The program is ended below
        // before it goes.
        const TestContainer other;
        setForSession("TEVOLTA_CONTAINER", other.path());
        // A running process keeps the environment it was started with. It has to end so that its
        // successor gets the new container.
        if (const auto process = SessionService::process("net.brenlow.Tevolta.pro.FinderSync"))
            kill(pid_t(*process), SIGTERM);
        start();
        QVERIFY(click(application, "Skip") && answer("OK"));
        chooseCloudFolder();
        // As the desktop's own settings do it.
        const auto loginItem = QStandardPaths::locate(QStandardPaths::GenericConfigLocation,
            "autostart/net.brenlow.Tevolta.pro.LoginHelper.desktop");
        // "Hidden=true" switches an autostart entry off for the user. Restoring must leave that
        // choice alone, which is compared byte by byte below.
        const QByteArray switchedOff = "[Desktop Entry]\nHidden=true\n";
        Files::replaceContents(loginItem, switchedOff);
        // "Restore" is on the page as well as in the question, so the question is recognized by
        // its "Cancel". The last "OK" answers the message that follows.
        QVERIFY(click(application, "Restore") && answer("Restore", "Cancel") && answer("OK"));
        QCOMPARE(Files::contents(loginItem), switchedOff);

        // A folder of its own, as the files from the first account would make the checks pass at
        // once.
        openFolder("restored");
        QVERIFY(choose({ "New File", "Plan the Day" }));
        QTRY_VERIFY(Files::exists(m_folder.filePath("restored/plan.txt")));
        QVERIFY(choose({ "Plugins", "Add to List" }));
        QTRY_VERIFY(Files::exists(m_folder.filePath("restored/list.txt")));
        m_program.terminate();
        QVERIFY(m_program.waitForFinished(patience));
    }

private:
    /// A copy of the build's bundle that knows our store.
    void makeBundle()
    {
        Files::makeFolder(m_folder.filePath("store"));
        Files::copy(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/Plugins/com.example.filelist",
            m_folder.filePath("store/com.example.filelist"));
        Files::makeFolder(m_folder.filePath("Trial.app"));
        Files::copy(qEnvironmentVariable("TEVOLTA_BUNDLE"), m_bundle);
        auto info = Files::contents(m_bundle + "/Info.plist");
        const QByteArray key = "<key>TVLStoreURL</key>";
        // Finds the first string after the key. The replaced part reaches up to the closing tag
        // but leaves that in place: "<string>old</string>" becomes "<string>", the store's address
        // and "</string>".
        const auto start = info.indexOf("<string>", info.indexOf(key));
        const auto end = info.indexOf("</string>", start);
        info.replace(start, end - start, "<string>" + m_store.address().toUtf8());
        Files::replaceContents(m_bundle + "/Info.plist", info);
    }

    void start()
    {
        // The program's output appears among that of the test.
        m_program.setProcessChannelMode(QProcess::ForwardedChannels);
        m_program.start(m_bundle + "/Linux/Tevolta_Pro", {});
        QVERIFY(activateWindow("^Tevolta Pro$"));
    }

    void chooseCloudFolder()
    {
        QVERIFY(clickAll({ "Settings", "Data", "Choose Folder…" }));
        QVERIFY(activateWindow("Choose Folder"));
        const auto folder = m_folder.filePath("cloud");
        type(folder);
        press({ "Return" });
        // The message contains the whole path, so it also shows that the dialog took what was
        // typed.
        QVERIFY(sees(application, "Cloud folder connected: " + folder));
    }

    void openFolder(const QString& name)
    {
        // The first call keeps Thunar as a child process. Later calls run a second command that
        // hands the folder to the running instance and returns at once.
        if (m_thunar.state() == QProcess::NotRunning)
            m_thunar.start("thunar", { m_folder.filePath(name) });
        else
            QProcess::execute("thunar", { m_folder.filePath(name) });
        QVERIFY(activateWindow(name + " - Thunar"));
    }

    /// From the menu of the first file in the folder that is open.
    bool choose(const QStringList& entries)
    {
        // On a busy machine the files may not be there yet, or the menu comes without our entries.
        for (int attempt = 0; attempt < 5; ++attempt) {
            // The two Escapes close a menu and submenu left by a failed attempt. Home goes to the
            // first file, and Menu opens its menu.
            press({ "Escape", "Escape", "Home", "Menu" });
            if (std::ranges::all_of(entries, [](const auto& entry) {
                    return sees(fileManager, entry, 5000) && click(fileManager, entry);
                }))
                return true;
        }
        return false;
    }

    /// What is started later speaks English, and tells what it shows.
    const bool m_isPrepared = qputenv("LANGUAGE", "en")
        && qputenv("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1")
        && qputenv("QT_LOGGING_RULES", "qt.accessibility.*=false");
    // Members are made in order, so the variables above are set before anything below starts a
    // process that inherits them. m_folder precedes those that use its path.
    TestContainer m_container;
    QTemporaryDir m_folder;
    SessionBus m_bus { m_folder.filePath("data") };
    const StoreServer m_store { m_folder.filePath("store") };
    const QString m_bundle = m_folder.filePath("Trial.app/Contents");
    QProcess m_program;
    QProcess m_thunar;
    bool m_hasFailed = false;
};

// The test has no windows of its own; all that it looks for belongs to other programs.
QTEST_GUILESS_MAIN(FirstDayTest)
#include "FirstDayTest.moc"
