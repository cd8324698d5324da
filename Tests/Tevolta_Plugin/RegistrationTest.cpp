/*
 * Runs the bundle's own programs on a session bus with a temporary data folder, and checks which
 * copy of the extension is registered and which one answers. A copied bundle plays the part of a
 * second installation. Tests that need a known start forget the registration first, bring about a
 * state with pluginkit and then let the application or the registry act. The outcome is read from
 * the registry, the log and the process that owns the bus name.
 */
#include "App/FinderExtensionRegistration.h"
#include "Core/Data/Preferences.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Session/ExtensionRegistry.h"
#include "Platform/Base/Session/SessionService.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/TestContainer.h"

#include <algorithm>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QScopeGuard>
#include <QTest>

namespace {

// The same text is the id for pluginkit, the name on the bus and the name of the D-Bus interface.
const QString identifier = "net.brenlow.Tevolta.pro.FinderSync";

/// Runs the program of this bundle; answers what it prints when it ends with status 0.
std::optional<QString> pluginkit(const QString& contents, const QStringList& arguments)
{
    const auto result = runProcessSync(contents + "/Library/LaunchServices/pluginkit", arguments);
    // Success without output gives an empty text, and failure gives nullopt. listsAndRefuses()
    // depends on the difference.
    return result.exitCode == 0 ? result.stdout : std::nullopt;
}

/// The program that answers a call to the extension, which starts it.
QString answeringProgram()
{
    // The result isn't looked at: without a usable registration nothing starts, no process owns
    // the name, and the answer is an empty text.
    QDBusConnection::sessionBus().interface()->startService(identifier);
    const auto process = SessionService::process(identifier);
    return process ? QFile::symLinkTarget(QString("/proc/%1/exe").arg(*process)) : QString();
}

}

/// The application brings the registration in line, with the real programs and a real bus.
class RegistrationTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        // Blanks, quotes and backslashes in the path have to survive the bus's own rules.
        m_other = m_folder.filePath("It's a \\ copy.app/Contents");
        // Real copies and no links, because /proc/<pid>/exe shows the target of a link, and the
        // two bundles could no longer be told apart.
        for (const QString file : { "Info.plist", "Library/LaunchServices/pluginkit",
                 "PlugIns/Tevolta Plugin.appex/Contents/Info.plist",
                 "PlugIns/Tevolta Plugin.appex/Contents/Linux/Tevolta_Plugin" }) {
            const auto copy = m_other + '/' + file;
            QVERIFY(QDir().mkpath(QFileInfo(copy).path()));
            QVERIFY(QFile::copy(m_own + '/' + file, copy));
        }
        // Another program's, which nobody can read.
        const auto services = m_folder.filePath("data/dbus-1/services");
        // This lies in the data folder that is given to m_bus, where the bus looks for services.
        QVERIFY(QDir().mkpath(services));
        QVERIFY(QFile::link("/proc/self/mem", services + "/unreadable.service"));
    }

    // The messages are the exact log lines in their order. If the registration already fits the
    // preference, nothing is logged. A wrong copy is always reported; it is followed by "Enabled"
    // if the extension is wanted, while the reset alone is enough if it isn't.
    void followsThePreference_data()
    {
        QTest::addColumn<QString>("before");
        QTest::addColumn<bool>("isWanted");
        QTest::addColumn<QStringList>("messages");

        const QString enabled = "[AppDelegate] Enabled FinderSync extension, status: 0";
        const QString disabled = "[AppDelegate] Disabled FinderSync extension, status: 0";
        const QString stale = "[AppDelegate] FinderSync registered at wrong path: "
            + QFileInfo(m_folder.filePath("It's a \\ copy.app/Contents")).filePath()
            + "/PlugIns/Tevolta Plugin.appex, expected: " + m_own
            + "/PlugIns/Tevolta Plugin.appex, resetting...";
        QTest::newRow("nothing, on") << "nothing" << true << QStringList { enabled };
        QTest::newRow("nothing, off") << "nothing" << false << QStringList();
        QTest::newRow("own copy, on") << "own" << true << QStringList();
        QTest::newRow("own copy, off") << "own" << false << QStringList { disabled };
        QTest::newRow("own copy switched off, on") << "ignored" << true << QStringList { enabled };
        QTest::newRow("own copy switched off, off") << "ignored" << false << QStringList();
        QTest::newRow("another copy, on") << "other" << true << QStringList { stale, enabled };
        QTest::newRow("another copy, off") << "other" << false << QStringList { stale };
    }

    void followsThePreference()
    {
        QFETCH(QString, before);
        QFETCH(bool, isWanted);
        forgetRegistration();
        if (before != "nothing")
            QVERIFY(
                pluginkit(before == "other" ? m_other : m_own, { "-e", "use", "-i", identifier }));
        // Registered above and then switched off, so there is a registration that isn't in use,
        // unlike "nothing".
        if (before == "ignored")
            QVERIFY(pluginkit(m_own, { "-e", "ignore", "-i", identifier }));
        // Also starts the other copy, so that the change has to deal with a running process and
        // not just with a registration.
        if (before == "other")
            QVERIFY(answeringProgram().startsWith(m_other));

        Preferences::finderSyncEnabled.setValue(isWanted);
        // Begins after the preparations, so that only the lines of the synchronisation are
        // recorded.
        const LogRecorder log;
        m_registration.syncFinderSyncExtensionState();
        // The work goes on after the call above has returned; looking earlier could still show the
        // old state.
        m_registration.waitUntilDone();

        QTEST(log.texts().filter("[AppDelegate]"), "messages");
        const auto registration = ExtensionRegistry::registration(identifier);
        // A missing registration and one that is switched off both count as not in use.
        QCOMPARE(registration && registration->isInUse, isWanted);
        // The call would start any extension that is still registered, so an empty text shows that
        // nothing answers any more.
        QCOMPARE(answeringProgram(),
            isWanted ? m_own + "/PlugIns/Tevolta Plugin.appex/Contents/Linux/Tevolta_Plugin"
                     : QString());
    }

    /// It might not understand what the file manager says today.
    void extensionFromBeforeAnUpdateEnds_data()
    {
        QTest::addColumn<QString>("contents");
        // m_other has its value by now, as initTestCase() runs before the data of any test is
        // asked for.
        QTest::newRow("replaced") << m_other;
        QTest::newRow("elsewhere") << m_own;
    }

    void extensionFromBeforeAnUpdateEnds()
    {
        QFETCH(QString, contents);
        forgetRegistration();
        QVERIFY(pluginkit(m_other, { "-e", "use", "-i", identifier }));
        QVERIFY(answeringProgram().startsWith(m_other));
        const auto before = SessionService::process(identifier);
        const auto program
            = m_other + "/PlugIns/Tevolta Plugin.appex/Contents/Linux/Tevolta_Plugin";
        // A program that is running can't be written to, and QFile::copy() doesn't overwrite. The
        // new file therefore gets its own name first and then takes the place of the old one,
        // while the process keeps running from the deleted file.
        QVERIFY(QFile::copy(program, program + ".new"));
        QVERIFY(QFile::remove(program) && QFile::rename(program + ".new", program));
        // Takes away only the registration. The old process has to keep running, so
        // forgetRegistration() would do too much here.
        ExtensionRegistry::remove(*ExtensionRegistry::registration(identifier));
        QVERIFY(pluginkit(contents, { "-e", "use", "-i", identifier }));

        ExtensionRegistry::replaceOutdated(*ExtensionRegistry::registration(identifier));
        const auto now = SessionService::process(identifier);
        // In the row "replaced" the path is the same as before, so the new process id is what
        // shows the change.
        QVERIFY(now && now != before);
        QVERIFY(answeringProgram().startsWith(contents));
        // The running extension is now the current one, so a second call has to leave it alone.
        ExtensionRegistry::replaceOutdated(*ExtensionRegistry::registration(identifier));
        QCOMPARE(SessionService::process(identifier), now);
    }

    void extensionOfAnEarlierLanguageIsReplaced()
    {
        forgetRegistration();
        QVERIFY(pluginkit(m_own, { "-e", "use", "-i", identifier }));
        QVERIFY(!answeringProgram().isEmpty());
        const auto before = SessionService::process(identifier);
        const auto language = qgetenv("LANGUAGE");
        // Differs from the language under which the extension was started. The program and its
        // path stay the same, so the language is the only reason to replace it.
        qputenv("LANGUAGE", "en");
        ExtensionRegistry::replaceOutdated(*ExtensionRegistry::registration(identifier));
        // Put back before the checks, which leave the function when they fail.
        qputenv("LANGUAGE", language);
        const auto now = SessionService::process(identifier);
        QVERIFY(now && now != before);
    }

    void lastSwitchCounts()
    {
        forgetRegistration();
        // The three changes follow each other without a wait, so later ones arrive while earlier
        // ones may still be at work. The last one is "on", and that has to be the final state.
        for (const bool isWanted : { true, false, true }) {
            Preferences::finderSyncEnabled.setValue(isWanted);
            m_registration.syncFinderSyncExtensionState();
        }
        m_registration.waitUntilDone();
        QVERIFY(ExtensionRegistry::registration(identifier)->isInUse);
        // Open file managers ask for their menus again when it starts.
        QVERIFY(SessionService::process(identifier));
    }

    void peopleReadWhyThereIsNoMenu()
    {
        forgetRegistration();
        const auto services = ExtensionRegistry::folder();
        QVERIFY(QFile::rename(services, services + ".old"));
        // A plain file in place of the folder makes it impossible to store a registration.
        Files::createFile(services, {});
        // Runs even when a check below fails and leaves the function; otherwise later tests would
        // find no folder for their registrations.
        const auto restore = qScopeGuard([&] {
            Files::remove(services);
            QFile::rename(services + ".old", services);
        });
        ScriptedAlerts alerts;
        // Set before the work begins, so that the alert finds its answer whenever it comes.
        alerts.answerNext("确定");
        Preferences::finderSyncEnabled.setValue(true);
        m_registration.syncFinderSyncExtensionState();
        // Waits in the event loop, so that work handed back to this thread can run.
        QTRY_COMPARE(alerts.asked().size(), 1);
        QVERIFY(alerts.asked().first().detail.contains("services"));
    }

    /// It outlives the application, whose last changes would stay out of the file.
    void extensionLetsGoOfTheDatabase()
    {
        forgetRegistration();
        QVERIFY(pluginkit(m_own, { "-e", "use", "-i", identifier }));
        QVERIFY(!answeringProgram().isEmpty());
        const QDir files(QString("/proc/%1/fd").arg(*SessionService::process(identifier)));
        const auto isOpen = [&] {
            // Each entry is a link from a descriptor to its file. Sockets and pipes have targets
            // that aren't paths, and QDir lists such links only with QDir::System.
            return std::ranges::any_of(files.entryInfoList(QDir::AllEntries | QDir::System),
                [](const auto& file) { return file.symLinkTarget().endsWith("/Tevolta.db"); });
        };
        // Makes sure that the folder can be read. If the process had ended, the list would be
        // empty and the next check would pass for the wrong reason.
        QVERIFY(files.exists("1"));
        QTRY_VERIFY(!isOpen());
    }

    void propertiesCanBeRead()
    {
        QVERIFY(pluginkit(m_own, { "-e", "use", "-i", identifier }));
        // The object path is the identifier with slashes for dots. The call itself starts the
        // extension if it isn't running.
        auto question = QDBusMessage::createMethodCall(identifier,
            "/net/brenlow/Tevolta/pro/FinderSync", "org.freedesktop.DBus.Properties", "Get");
        question << identifier << "MonitoredFolders";
        const auto answer = QDBusConnection::sessionBus().call(question);
        // Compares the message instead of the type, so that a failure prints what the bus has
        // said.
        QCOMPARE(answer.errorMessage(), QString());
        // Get wraps its answer in a variant, which has to be unpacked before the list can be read.
        QVERIFY(answer.arguments().value(0).value<QDBusVariant>().variant().toStringList().contains(
            "/"));
    }

    void listsAndRefuses()
    {
        forgetRegistration();
        // Nothing to list is a success with empty output, and switching off something unregistered
        // succeeds as well.
        QCOMPARE(pluginkit(m_own, { "-m", "-v", "-i", identifier }), QString());
        QVERIFY(pluginkit(m_own, { "-e", "ignore", "-i", identifier }));

        QVERIFY(pluginkit(m_other, { "-e", "use", "-i", identifier }));
        const auto extension = m_other + "/PlugIns/Tevolta Plugin.appex";
        // The program of one bundle lists the extension of the other, since both use the same
        // registry.
        const auto line = pluginkit(m_own, { "-m", "-v", "-i", identifier }).value_or(QString());
        QVERIFY2(
            line.startsWith("+    " + identifier + '(') && line.endsWith('\t' + extension + '\n'),
            qPrintable(line));

        // An unknown path, an unknown id, a missing id and no arguments at all each have to end
        // with a status other than 0.
        for (const QStringList& arguments :
            { QStringList { "-r", "/elsewhere/Tevolta Plugin.appex" },
                { "-e", "use", "-i", "net.example.unknown" }, { "-e", "use" }, {} })
            QCOMPARE(pluginkit(m_own, arguments), std::nullopt);
        QVERIFY(pluginkit(m_own, { "-r", extension }));
        QVERIFY(!ExtensionRegistry::registration(identifier));
    }

private:
    void forgetRegistration()
    {
        // The registration goes first, so that a call to the name can't start the extension again
        // after it has been ended. A process may also run without a registration, so it is ended
        // in either case.
        if (const auto registration = ExtensionRegistry::registration(identifier))
            ExtensionRegistry::remove(*registration);
        ExtensionRegistry::endRunning(identifier);
    }

    TestContainer m_container;
    QTemporaryDir m_folder;
    // Comes after the container and the folder, which therefore exist before the bus starts and
    // are removed after it has gone.
    SessionBus m_bus { m_folder.filePath("data") };
    // Canonical, because it is compared with paths from /proc, in which links are resolved.
    const QString m_own = QFileInfo(qEnvironmentVariable("TEVOLTA_BUNDLE")).canonicalFilePath();
    QString m_other;
    FinderExtensionRegistration m_registration;
};

QTEST_GUILESS_MAIN(RegistrationTest)
#include "RegistrationTest.moc"
