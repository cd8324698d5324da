#include "Core/Data/MenuManager.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Session/RunningApplications.h"
#include "Platform/Base/Session/SessionService.h"
#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <QProcess>
#include <QScopeGuard>
#include <QTest>

using DesktopUser::activateWindow;
using DesktopUser::press;
using DesktopUser::type;

namespace {

const QString application = "net.brenlow.Tevolta.pro";
const QString extension = "net.brenlow.Tevolta.pro.FinderSync";

bool run(const QString& program, const QStringList& arguments)
{
    return QProcess::execute(program, arguments) == 0;
}

QStringList lines(const QString& path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? pathText(file.readAll()).split('\n', Qt::SkipEmptyParts)
                                          : QStringList();
}

}

/// The whole road: a key press in Thunar, its menu, the extension, the application, a script.
class ThunarTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        // The display may still name the bus of an earlier test, where programs would tell of their
        // windows to nobody.
        run("xprop", { "-root", "-remove", "AT_SPI_BUS" });
        makeBundle();
        QVERIFY(QDir().mkpath(m_files) && QDir().mkpath(m_elsewhere));
        for (const auto& name : { m_name, QString("c.txt"), QString("d.txt") })
            Files::createFile(m_files + '/' + name, {});

        MenuItem item("Note the path", ActionType::script);
        item.scriptType = "bash";
        item.scriptContent = "printf '%s\\n' \"$@\" >> '" + m_output + "'";
        item.notifyType = NotifyType::none;
        item.sortOrder = 1000;
        MenuManager::shared().save(item);

        QVERIFY(
            run(m_bundle + "/Library/LaunchServices/pluginkit", { "-e", "use", "-i", extension }));
        // Its windows are found by their English titles.
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("LANGUAGE", "en");
        m_thunar.setProcessEnvironment(environment);
        m_thunar.setProcessChannelMode(QProcess::ForwardedChannels);
        m_thunar.start("thunar", { m_files });
        QVERIFY(activateWindow("files - Thunar"));
        QTRY_VERIFY(SessionService::process(extension));
    }

    void cleanupTestCase()
    {
        for (const auto process : RunningApplications::shared().processes(application))
            kill(static_cast<pid_t>(process), SIGTERM);
        m_thunar.terminate();
        m_thunar.waitForFinished();
    }

    void chosenEntryRuns()
    {
        QVERIFY(RunningApplications::shared().processes(application).isEmpty());
        chooseLastEntry(1);
        const auto started = RunningApplications::shared().processes(application);
        QCOMPARE(started.size(), 1);

        chooseLastEntry(2);
        QCOMPARE(RunningApplications::shared().processes(application), started);
    }

    /// Thunar asks for the menu on its main thread, at key presses too.
    void hangingExtensionHoldsNothingUp()
    {
        const auto process = static_cast<pid_t>(SessionService::process(extension).value_or(0));
        QVERIFY(process);
        kill(process, SIGSTOP);

        press({ "Menu", "Up", "Return" });
        const bool hasOwnMenu = activateWindow("Properties");
        press({ "Escape" });
        activateWindow("files - Thunar");
        // With half a second for each letter this would take far longer.
        QElapsedTimer time;
        time.start();
        press({ "ctrl+l" });
        type(m_elsewhere);
        press({ "Return" });
        const bool hasTyped = activateWindow("elsewhere - Thunar");
        const auto needed = time.elapsed();

        kill(process, SIGCONT);
        QVERIFY(hasOwnMenu);
        QVERIFY(hasTyped);
        QVERIFY2(needed < m_elsewhere.size() * 400, qPrintable(QString::number(needed)));
    }

    /// Nothing may be done to the home folder or a disk, whose icons stand beside the files.
    void onXfcesDesktopOnlyFilesCanBeSelected()
    {
        const auto home = m_folder.filePath("home");
        Files::makeFolder(home + "/Desktop/folder");
        auto environment = m_thunar.processEnvironment();
        environment.insert("HOME", home);
        QProcess desktop;
        desktop.setProcessEnvironment(environment);
        desktop.start("xfdesktop", QStringList());
        const auto end = qScopeGuard([&] {
            desktop.terminate();
            desktop.waitForFinished();
        });

        // One below the other: file system, home folder, and the folder.
        QStringList offers;
        for (const auto* height : { "45", "155", "265" }) {
            const auto isOpen = [&] {
                DesktopUser::xdotool({ "mousemove", "70", height, "click", "3" });
                return DesktopUser::sees("xfdesktop", "Applications", 1000);
            };
            QTRY_VERIFY(isOpen());
            offers << (DesktopUser::sees("xfdesktop", "Note the path", 0) ? "offered" : "");
            press({ "Escape" });
        }
        QCOMPARE(offers, QStringList({ "", "", "offered" }));
    }

private:
    /// A copy of the build's bundle in which a program without windows plays the application.
    void makeBundle()
    {
        const auto built = qEnvironmentVariable("TEVOLTA_BUNDLE");
        QVERIFY(QDir().mkpath(QFileInfo(m_bundle).path()));
        QVERIFY(run("cp", { "-r", built, m_bundle }));
        const auto program = m_bundle + "/Linux/Tevolta_Pro";
        QFile::remove(program);
        QVERIFY(
            QFile::copy(QCoreApplication::applicationDirPath() + "/trial-application", program));
    }

    /// Our last entry stands right above "Properties…".
    void chooseLastEntry(int expectedRuns)
    {
        const auto hasRun = [&] { return lines(m_output).size() >= expectedRuns; };
        // On a busy machine the files may not be there yet, or the menu comes without our entries.
        for (int attempt = 0; attempt < 4 && !hasRun(); ++attempt) {
            activateWindow("files - Thunar");
            press({ "Escape", "Home", "Menu", "Up", "Up", "Return" });
            if (QTest::qWaitFor(hasRun, 30000))
                break;
        }
        QCOMPARE(lines(m_output), QStringList(expectedRuns, m_files + '/' + m_name));
    }

    TestContainer m_container;
    QTemporaryDir m_folder;
    SessionBus m_bus { m_folder.filePath("data") };
    const QString m_bundle = m_folder.filePath("Trial.app/Contents");
    const QString m_files = m_folder.filePath("files");
    // Old archives bring names that aren't UTF-8.
    const QString m_name = pathText("a b\xfc.txt");
    const QString m_elsewhere = m_folder.filePath("a folder with a name of some length/elsewhere");
    const QString m_output = m_folder.filePath("output");
    QProcess m_thunar;
};

QTEST_GUILESS_MAIN(ThunarTest)
#include "ThunarTest.moc"
