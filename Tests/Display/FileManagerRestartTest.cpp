/*
 * Restarts real file managers through FileManagerProgram and checks that their windows come back.
 * The tests make one application the default for folders with gio, start a file manager, call
 * restart() and then look for windows by title. The folders m_files and m_elsewhere are shared by
 * all tests, and their names "files" and "elsewhere" are what the title patterns match. Tests skip
 * themselves where the program isn't installed, and cleanup() ends m_fileManager before the next
 * row begins.
 */
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Desktop/Programs/FileManagerProgram.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/OwnFileManager.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <QProcess>
#include <QScopeGuard>
#include <QStandardPaths>
#include <QTest>
#include <QWidget>

using DesktopUser::activateWindow;

/// What the user has open comes back, and other programs stay as they are.
class FileManagerRestartTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { QVERIFY(QDir().mkpath(m_files) && QDir().mkpath(m_elsewhere)); }

    // Runs after each data row, also after a failed or skipped one, so no row meets the file
    // manager of the row before.
    void cleanup() { QVERIFY(m_fileManager.quit()); }

    void restartBringsTheDesktopBack_data()
    {
        QTest::addColumn<QString>("folderApplication");
        QTest::addColumn<QString>("session");
        QTest::newRow("thunar") << "thunar.desktop"
                                << "exec xfdesktop";
        // Like the session of MATE.
        QTest::newRow("caja") << "caja-folder-handler.desktop"
                              << "while caja --force-desktop; do sleep 0.3; done";
    }
    void restartBringsTheDesktopBack()
    {
        QFETCH(QString, folderApplication);
        QFETCH(QString, session);
        // The row's name is also the name of the executable, so a new row has to be called like
        // its program.
        const QString program = QTest::currentDataTag();
        if (QStandardPaths::findExecutable(program).isEmpty()
            || QStandardPaths::findExecutable("xfdesktop").isEmpty())
            QSKIP("It isn't installed.");
        QVERIFY(run("gio", { "mime", "inode/directory", folderApplication }));
        const auto home = qgetenv("HOME");
        // From here on, what the test starts uses a home folder of its own. The guard below puts
        // the old value back.
        qputenv("HOME", QFile::encodeName(m_folder.filePath("home")));
        QProcess shell;
        auto environment = QProcessEnvironment::systemEnvironment();
        // Only the shell gets this variable, not the test itself. A desktop process that has it
        // was therefore started with the session's environment.
        environment.insert("KNOWN_TO_THE_SESSION", "yes");
        shell.setProcessEnvironment(environment);
        shell.start("sh", { "-c", session });
        // Runs on an early return from a failed check, too. The shell has to go first: in the
        // "caja" row its loop would start the desktop again 0.3 seconds after "-q". In the
        // "thunar" row, exec has turned the shell into xfdesktop, so kill() ends the desktop
        // itself.
        const auto end = qScopeGuard([&] {
            shell.kill();
            shell.waitForFinished();
            run(program, { "-q" });
            // A restarted desktop needn't be a child of the shell, so it is looked up again.
            // Without the condition, a process ID of 0 would send the signal to the test's own
            // process group.
            if (const auto process = DesktopUser::desktopProcess())
                kill(static_cast<pid_t>(process), SIGTERM);
            qputenv("HOME", home);
        });
        QTRY_VERIFY(DesktopUser::desktopProcess());
        const auto before = DesktopUser::desktopProcess();

        bool hasOpened = false;
        // Opening a folder from within the callback shows that the file manager can be used as
        // soon as restart() reports its end.
        FileManagerProgram::real().restart([&] { hasOpened = run("gio", { "open", m_files }); });

        QTRY_VERIFY_WITH_TIMEOUT(hasOpened, 20'000);
        // Both halves are needed: between the end of the old desktop and the start of the new one
        // there is no process, and that 0 would differ from `before` as well.
        QTRY_VERIFY(DesktopUser::desktopProcess() && DesktopUser::desktopProcess() != before);
        QCOMPARE(
            ProcessFacts::variable(DesktopUser::desktopProcess(), "KNOWN_TO_THE_SESSION"), "yes");
        QVERIFY(activateWindow("^files"));
    }

    void restartOpensTheFoldersAgain_data()
    {
        QTest::addColumn<QString>("folderApplication");
        QTest::addColumn<QStringList>("options");
        // Makes these programs open both folders as tabs of one window instead of two windows.
        const QStringList tabs { "--tabs" };
        QTest::newRow("nautilus") << "org.gnome.Nautilus.desktop" << QStringList();
        QTest::newRow("nemo") << "nemo.desktop" << tabs;
        QTest::newRow("caja") << "caja-folder-handler.desktop" << tabs;
    }
    void restartOpensTheFoldersAgain()
    {
        QFETCH(QString, folderApplication);
        QFETCH(QStringList, options);
        const QString program = QTest::currentDataTag();
        if (QStandardPaths::findExecutable(program).isEmpty())
            QSKIP("It isn't installed.");
        QVERIFY(run("gio", { "mime", "inode/directory", folderApplication }));
        m_fileManager.start(program, options + QStringList { m_files, m_elsewhere });
        // Either folder may be in front at first, so the pattern takes both.
        QVERIFY(activateWindow("^(files|elsewhere)"));

        bool hasEnded = false;
        FileManagerProgram::real().restart([&] { hasEnded = true; });

        QTRY_VERIFY(hasEnded);
        // Both folders are asked for separately, as a restart that brings back just one of them
        // has to fail.
        QVERIFY(activateWindow("^files"));
        QVERIFY(activateWindow("^elsewhere"));
        // The running instance was started by the restart and not by m_fileManager, so it is told
        // to quit here.
        run(program, { "-q" });
    }

    /// Thunar waits for the disks of others, too.
    void restartHelpsAgainstOneThatHangs()
    {
        if (QStandardPaths::findExecutable("thunar").isEmpty())
            QSKIP("It isn't installed.");
        openThunar();
        const auto thunar = static_cast<pid_t>(m_fileManager.processId());
        // All tests would stand still with 0.
        QVERIFY(thunar > 0);
        // A stopped process handles neither a request to quit nor SIGTERM until it is continued,
        // and SIGSTOP itself can't be caught. Asking politely therefore can't be enough for
        // restart().
        kill(thunar, SIGSTOP);

        restartFileManager();
        // Opening another folder shows that the new instance responds, not just that a window
        // exists.
        QVERIFY(Workspace::real().open(m_elsewhere));
        QVERIFY(activateWindow("elsewhere - Thunar"));
        run("thunar", { "-q" });
    }

    /// As a copy does that has met a file of the same name.
    void restartHelpsAgainstOneThatAsksSomething()
    {
        if (QStandardPaths::findExecutable("thunar").isEmpty())
            QSKIP("It isn't installed.");
        openThunar();
        // An open folder alone doesn't count as work. The checks below go through idle, at work,
        // idle and at work again.
        QVERIFY(!FileManagerProgram::real().isAtWork());
        Files::createFile(m_files + "/old name", "");
        run("thunar", { "--bulk-rename", m_files + "/old name" });
        QVERIFY(activateWindow("Rename Multiple Files"));
        QVERIFY(FileManagerProgram::real().isAtWork());
        DesktopUser::xdotool({ "key", "Escape" });
        QVERIFY(activateWindow("files - Thunar"));
        // The dialog may need a moment to close, so this is tried repeatedly.
        QTRY_VERIFY(!FileManagerProgram::real().isAtWork());
        // Opens Thunar's dialog for a new folder, which stays unanswered so that the restart meets
        // an open question.
        DesktopUser::xdotool({ "key", "ctrl+shift+n" });
        QVERIFY(activateWindow("New Folder"));
        QVERIFY(FileManagerProgram::real().isAtWork());

        restartFileManager();
        QVERIFY(activateWindow("files - Thunar"));
        run("thunar", { "-q" });
    }

    /// Editors and players open folders, too, and so may a file manager of another desktop.
    void otherProgramsForFoldersAreLeftAlone_data()
    {
        QTest::addColumn<QString>("folderApplication");
        // In both rows Thunar is the one to restart, although another application is the default
        // for folders. In the second row, that default is Caja, while the desktop is XFCE and
        // helpers.rc names Thunar.
        QTest::addColumn<QByteArray>("desktop");
        QTest::newRow("editor") << "FileManagerRestartTest.desktop" << QByteArray();
        QTest::newRow("Xfce's own settings") << "caja-folder-handler.desktop" << QByteArray("XFCE");
    }
    void otherProgramsForFoldersAreLeftAlone()
    {
        QFETCH(QString, folderApplication);
        QFETCH(QByteArray, desktop);
        if (QStandardPaths::findExecutable("thunar").isEmpty())
            QSKIP("It isn't installed.");
        const auto applications = qEnvironmentVariable("XDG_DATA_HOME") + "/applications";
        const auto settings = qEnvironmentVariable("XDG_CONFIG_HOME") + "/xfce4";
        Files::makeFolder(applications);
        Files::makeFolder(settings);
        // The name of this entry has to match the application that the test's own window is
        // assigned to below. That makes the test itself the "editor" for folders.
        Files::replaceContents(applications + "/FileManagerRestartTest.desktop",
            "[Desktop Entry]\nType=Application\nName=Editor\nExec=true %F\n"
            "MimeType=inode/directory;\n");
        Files::replaceContents(settings + "/helpers.rc", "FileManager=thunar\n");
        QVERIFY(run("gio", { "mime", "inode/directory", folderApplication }));
        const auto previousDesktop = qgetenv("XDG_CURRENT_DESKTOP");
        qputenv("XDG_CURRENT_DESKTOP", desktop);
        const auto end = qScopeGuard([&] {
            run("thunar", { "-q" });
            qputenv("XDG_CURRENT_DESKTOP", previousDesktop);
        });
        m_fileManager.start("thunar", { m_files });
        QVERIFY(activateWindow("files - Thunar"));
        QWidget editor;
        editor.setWindowTitle("Unsaved");
        editor.show();
        QVERIFY(activateWindow("Unsaved"));
        // The active window is known by its ID only, so its full entry is searched in the list of
        // all windows.
        const auto window = DesktopWindows::real().activeWindow();
        const auto windows = DesktopWindows::real().allWindows();
        const auto own = std::ranges::find(windows, window, &DesktopWindows::Window::id);
        QVERIFY(own != windows.end());
        QCOMPARE(own->application, "FileManagerRestartTest.desktop");

        QVERIFY(!FileManagerProgram::real().owns(*own));
        bool hasEnded = false;
        // A signal to the editor would end this test.
        FileManagerProgram::real().restart([&] { hasEnded = true; });
        QTRY_VERIFY(hasEnded);
        QCOMPARE(m_fileManager.state(), QProcess::NotRunning);
        QVERIFY(activateWindow("files - Thunar"));
        // The folder has to open in Thunar, not in the default application set above.
        QVERIFY(Workspace::real().open(m_elsewhere));
        QVERIFY(activateWindow("elsewhere - Thunar"));
    }

private:
    void openThunar()
    {
        QVERIFY(run("gio", { "mime", "inode/directory", "thunar.desktop" }));
        m_fileManager.start("thunar", { m_files });
        QVERIFY(activateWindow("files - Thunar"));
    }

    // Waits up to 30 seconds, as a file manager that hangs takes longer to end. Afterwards the
    // process started by the test must be gone, so a window found later belongs to a new one.
    void restartFileManager()
    {
        bool hasEnded = false;
        FileManagerProgram::real().restart([&] { hasEnded = true; });
        QTRY_VERIFY_WITH_TIMEOUT(hasEnded, 30'000);
        QCOMPARE(m_fileManager.state(), QProcess::NotRunning);
    }

    TestContainer m_container;
    // Members are made in this order and destroyed in reverse. The folder has to come before
    // everything that takes a path from it, and is removed only after the file manager and the bus
    // have gone.
    QTemporaryDir m_folder;
    SessionBus m_bus { m_folder.filePath("data") };
    const QString m_files = m_folder.filePath("files");
    const QString m_elsewhere = m_folder.filePath("elsewhere");
    OwnFileManager m_fileManager { m_folder.filePath("home") };
};

QTEST_MAIN(FileManagerRestartTest)
#include "FileManagerRestartTest.moc"
