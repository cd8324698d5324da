/*
 * Runs items that open files and folders through an ActionRunner, whose workspace records what
 * would be started while alerts and panels get prepared answers, then compares the record with
 * what is expected. Qt Test calls initTestCase first, and the other tests name the applications it
 * writes to a temporary data folder. Taking the recorded calls also empties the record, so each
 * check sees just the runs since the last one. One test uses the real workspace instead, because
 * it has to look at a running process.
 */
#include "Core/Actions/MenuActionError.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Tests/Support/ActionRunner.h"
#include "Tests/Support/GoneShare.h"
#include "Tests/Support/Patience.h"

#include <QTest>
#include <thread>
#include <tuple>
#include <unistd.h>

/// Opening folders and files with applications.
class OpenWithTest : public QObject {
    Q_OBJECT

    QTemporaryDir m_data;

private Q_SLOTS:
    void initTestCase()
    {
        // Both variables are needed: the second names a folder that doesn't exist, so applications
        // installed on this machine can't get into the results. They have to be set before the
        // first lookup.
        qputenv("XDG_DATA_HOME", m_data.path().toUtf8());
        qputenv("XDG_DATA_DIRS", m_data.filePath("none").toUtf8());
        QVERIFY(QDir(m_data.path()).mkdir("applications"));
        // What is in "more" follows the common keys, so Player and Shell have a second Exec line.
        // The tests count on that one: with %f, Player takes one file per start, where Editor's %F
        // takes them all.
        const auto add
            = [this](const char* id, const QByteArray& name, const QByteArray& more = {}) {
                  QFile file(m_data.filePath("applications/") + id + ".desktop");
                  QVERIFY(file.open(QIODevice::WriteOnly));
                  file.write("[Desktop Entry]\nType=Application\nExec=/bin/true %F\nName=" + name
                      + '\n' + more);
              };
        add("org.example.editor", "Editor");
        add("org.example.player", "Player", "Exec=/bin/true %f\n");
        add("org.example.shell", "Shell", "Exec=/bin/true\nCategories=TerminalEmulator;\n");
        // The copy keeps the permissions of /bin/true and can be run; the file after it has mode
        // 0600 and can't.
        QVERIFY(QFile::copy("/bin/true", m_data.filePath("Viewer.AppImage")));
        Files::createFile(m_data.filePath("Downloaded.AppImage"), "", 0600);
    }

    // Empty "calls" also means that the action has to fail. "answer" is the button pressed in an
    // alert, empty where none is expected.
    void applicationsAreFound_data()
    {
        QTest::addColumn<QString>("openType");
        QTest::addColumn<QString>("target");
        QTest::addColumn<QStringList>("calls");
        QTest::addColumn<QString>("answer");

        // clang-format off
        QTest::newRow("by name") << "app_name" << "Editor" << QStringList { "org.example.editor.desktop: a, b" } << "";
        QTest::newRow("by identifier") << "bundle_id" << "org.example.editor" << QStringList { "org.example.editor.desktop: a, b" } << "";
        QTest::newRow("a program without desktop file") << "app_path" << m_data.filePath("Viewer.AppImage") << QStringList { "Viewer.AppImage: a, b" } << "";
        QTest::newRow("a program that may not run yet") << "app_path" << m_data.filePath("Downloaded.AppImage") << QStringList() << "好";
        QTest::newRow("unknown type is a name") << "other" << "Editor" << QStringList { "org.example.editor.desktop: a, b" } << "";
        // Both files are in one folder, so one terminal is started, not two.
        QTest::newRow("the terminal, in the file's folder") << "service" << "New Terminal at Folder" << QStringList { "org.example.shell.desktop in ." } << "";
        // Chosen by name, a terminal still gets the folder rather than the files, as its category
        // marks it.
        QTest::newRow("a terminal among the applications") << "app_name" << "Shell" << QStringList { "org.example.shell.desktop in ." } << "";
        QTest::newRow("missing") << "app_name" << "Nothing" << QStringList() << "保留";
        QTest::newRow("a terminal that isn't there") << "service" << "New iTerm2 Window Here" << QStringList() << "保留";
        QTest::newRow("unknown service") << "service" << "Make Coffee" << QStringList() << "好";
        // clang-format on
    }

    void applicationsAreFound()
    {
        QFETCH(QString, openType);
        QFETCH(QString, target);
        QFETCH(QStringList, calls);
        QFETCH(QString, answer);
        ActionRunner actions;
        actions.alerts.answerAll(answer);
        MenuItem item("Open", ActionType::openWith);
        item.openType = openType;
        item.actionTarget = target;
        const auto outcome = actions.run(item, { actions.file("a"), actions.file("b") });
        QCOMPARE(bool(outcome), !calls.isEmpty());
        auto done = actions.workspace.takeCalls()
                        .filter(QRegularExpression("desktop|AppImage"))
                        .join('\n');
        const auto folder = QFileInfo(actions.path("a")).path();
        // The folder with its slash has to go first: "/x/a" becomes "a" and a bare "/x" becomes
        // ".". The other way round, "/x/a" would end as "./a".
        done.replace(folder + '/', "").replace(folder, ".");
        QCOMPARE(done, calls.join('\n'));
    }

    void eachFileCanGetItsOwnInstance()
    {
        ActionRunner actions;
        MenuItem item("Open", ActionType::openWith);
        item.openType = OpenType::appName;
        // Two ways to the same two starts: Editor could take both files at once and is told not
        // to, Player can take only one at a time.
        for (const auto& [application, eachSeparately] :
            { std::pair("Editor", true), { "Player", false } }) {
            item.actionTarget = application;
            item.openEachSeparately = eachSeparately;
            QVERIFY(actions.run(item, { actions.file("a"), actions.file("b") }));
            QCOMPARE(actions.workspace.takeCalls().size(), 2);
        }

        // Holds up the start until a panel is open, then cancels it on the main queue. The item is
        // still the one for Player, so three files would mean three starts; one is recorded, and
        // the run still counts as a success.
        actions.workspace.meanwhile = [&] {
            while (actions.panels.openPanels() == 0)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            MainQueue::sync([&] { actions.panels.cancel(); });
        };
        QVERIFY(actions.run(item, { actions.file("a"), actions.file("b"), actions.file("c") }));
        QCOMPARE(actions.workspace.takeCalls().size(), 1);
    }

    void veryManyFilesAreConfirmed()
    {
        ActionRunner actions;
        MenuItem item("Open", ActionType::openWith);
        item.openType = OpenType::appName;
        item.actionTarget = "Editor";
        // 500 files in a single start pass without a question. The list repeats one path, so it's
        // the length that counts, not the number of different files.
        QVERIFY(actions.run(item, QStringList(500, actions.file("a"))));
        // One start for all files asks at 501, just above the 500 that passed. Where each file
        // means a start of its own, by choice or because of %f, 21 are enough to ask.
        for (const auto& [application, eachSeparately, count] :
            { std::tuple("Editor", false, 501), { "Editor", true, 21 }, { "Player", false, 21 } }) {
            actions.workspace.takeCalls();
            item.actionTarget = application;
            item.openEachSeparately = eachSeparately;
            actions.alerts.answerNext("取消");
            // Declining is no failure: the run succeeds, but nothing is started.
            QVERIFY(actions.run(item, QStringList(count, actions.file("a"))));
            QVERIFY(actions.workspace.takeCalls().isEmpty());
        }
    }

    void applicationThatDoesNotStartIsNoSuccess()
    {
        ActionRunner actions;
        MenuItem item("Open", ActionType::openWith);
        item.openType = OpenType::appName;
        item.actionTarget = "Editor";
        actions.workspace.startsApplications = false;
        // One start for all files and one start per file both have to report the failure.
        for (const bool eachSeparately : { false, true }) {
            item.openEachSeparately = eachSeparately;
            actions.alerts.answerNext("好");
            QVERIFY(!actions.run(item, { actions.file("a"), actions.file("b") }));
        }
    }

    /// Whoever ends this program in its terminal doesn't mean them.
    void applicationsStayOutOfTheSessionOfTheProgram()
    {
        const auto program = m_data.filePath("editor");
        // The sixth field of /proc/<pid>/stat is the session, as in "42 (editor) S 1 42 42"; the
        // script's name has no space that would shift the fields. The result is written under
        // another name and then moved, so a file that exists is complete.
        Files::createFile(program,
            "#!/bin/sh\ncut -d' ' -f6 /proc/$$/stat >\"$1 part\"\nmv \"$1 part\" \"$1\"\n", 0700);
        const auto entry = m_data.filePath("applications/session.desktop");
        Files::createFile(entry,
            "[Desktop Entry]\nType=Application\nName=Session\nExec=" + program.toUtf8() + " %f\n");
        // Spaces, quotes and a percent sign in a name have to reach the program as one unchanged
        // argument. With %f, each file gets its own process, which writes to that file.
        const QStringList files { m_data.filePath("50% \"a\""), m_data.filePath("b") };
        QVERIFY(Workspace::real().openWith(files, entry));
        for (const auto& file : files) {
            QTRY_VERIFY(Files::exists(file));
            // Text that isn't a number gives 0, hence the first check. The second compares with
            // the session of this test.
            const auto session = Files::contents(file).toInt();
            QVERIFY(session > 0 && session != getsid(0));
        }
    }

    void waitingForGoneSharesCanBeCalledOff()
    {
        ActionRunner actions;
        MenuItem item("Open", ActionType::openWith);
        item.openType = OpenType::service;
        item.actionTarget = "New Terminal at Folder";
        // The file to open is on the share here; in the second run the application is, while its
        // file is local. Either has to show a panel while it waits.
        actions.start(item, { fileOnShare });
        QTRY_COMPARE(actions.panels.openPanels(), 1);
        item.openType = OpenType::appPath;
        item.actionTarget = fileOnShare;
        actions.start(item, { actions.file("a") });
        QTRY_COMPARE(actions.panels.openPanels(), 2);
        // Cancelled before the server answers, so the late answer must neither start an
        // application nor raise an alert.
        actions.panels.cancel();
        serverIsBack.give(true);
        QVERIFY(actions.waitForOutcome());
        QTRY_COMPARE(actions.panels.openPanels(), 0);
        QVERIFY(actions.alerts.asked().isEmpty());
        QVERIFY(actions.workspace.takeCalls().isEmpty());
    }

    void foldersOpen()
    {
        ActionRunner actions;
        MenuItem item("Home", ActionType::openFolder);
        item.targetPath = "~";
        QVERIFY(actions.run(item));
        QCOMPARE(actions.workspace.takeCalls(), QStringList("open " + QDir::homePath()));
        item.targetPath = "~/no such folder";
        actions.alerts.answerNext("好");
        const auto error = errorAs<MenuActionError>(actions.run(item).error());
        QVERIFY(error && error->reason == MenuActionError::FolderNotFound);
        // The detail is the path as stored in the item, with "~" not expanded.
        QCOMPARE(error->detail, "~/no such folder");
    }
};

QTEST_MAIN(OpenWithTest)
#include "OpenWithTest.moc"
