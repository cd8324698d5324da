#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/OutputView.h"
#include "Core/Actions/ScriptExecutor.h"
#include "Core/Actions/WorkElsewhere.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/ScriptEnvironment.h"
#include "Core/Data/ShellEnvironment.h"
#include "Core/Logging/ScriptLogger.h"
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/SystemText.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Tests/Support/ActionRunner.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/Processes.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedHelper.h"

#include <atomic>
#include <dlfcn.h>
#include <fcntl.h>
#include <QLabel>
#include <QPlainTextEdit>
#include <QTest>
#include <spawn.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

/// A share whose server is gone.
struct Share {
    /// Can't be looked at.
    QByteArray folder;
    /// Could be just before, but no process gets into it.
    bool isClosed = false;
    // Both replaced functions block on this until a test gives the answer. Each row that uses it
    // assigns a new one, as an answer already given would hold nothing up.
    Answer<bool> serverIsBack;
} share;

}

// In place of the system's own.
extern "C" {
// A definition in the executable comes before that of the C library when symbols are resolved, so
// calls from shared libraries such as Qt arrive here as well.
int stat(const char* path, struct stat* info)
{
    // Just this exact path hangs. Anything inside the folder, or the same folder written
    // differently, is looked up as usual.
    if (!share.folder.isEmpty() && path == share.folder)
        share.serverIsBack.wait();
    // Calling stat here would end in this function again, so the lookup goes through fstatat,
    // which follows links in the same way when its flags are 0.
    return fstatat(AT_FDCWD, path, info, 0);
}
int posix_spawn(pid_t* id, const char* path, const posix_spawn_file_actions_t* actions,
    const posix_spawnattr_t* attributes, char* const arguments[], char* const environment[])
{
    if (share.isClosed)
        share.serverIsBack.wait();
    // RTLD_NEXT finds the next definition after this one, which is the real one. It is looked up
    // once, at the first call.
    static const auto spawn
        = reinterpret_cast<decltype(&posix_spawn)>(dlsym(RTLD_NEXT, "posix_spawn"));
    return spawn(id, path, actions, attributes, arguments, environment);
}
}

/// Scripts from menu item to result.
class ScriptActionsTest : public QObject {
    Q_OBJECT

    static MenuItem script(const QString& content, const std::optional<QString>& type = {})
    {
        // Without a notification type the script ends quietly. Tests that want the dialog with the
        // output set resultDialog afterwards.
        MenuItem item("Script", ActionType::script);
        item.scriptContent = content;
        item.scriptType = type;
        item.notifyType = NotifyType::none;
        return item;
    }

private Q_SLOTS:
    // Each script writes its working folder and its arguments to a file named out, every one
    // followed by a null byte. As the bytes are the same for bash and Python, one check serves all
    // rows, and a script given to the wrong interpreter fails to produce them.
    void argumentsArriveUnchanged_data()
    {
        QTest::addColumn<QString>("type");
        QTest::addColumn<QString>("content");
        QTest::newRow("bash") << "bash"
                              << "printf '%s\\0' \"$PWD\" \"$@\" > out";
        QTest::newRow("no type") << ""
                                 << "printf '%s\\0' \"$PWD\" \"$@\" > out";
        QTest::newRow("python") << "Python"
                                << "import os, sys\nopen('out', "
                                   "'w').write('\\0'.join([os.getcwd()] + sys.argv[1:]) + '\\0')";
        QTest::newRow("named in its first line, below an empty one")
            << ""
            << "\n#!/usr/bin/env python3\nimport os, sys\nopen('out', "
               "'w').write('\\0'.join([os.getcwd()] + sys.argv[1:]) + '\\0')";
        // No interpreter needs to exist at that path; the name at its end is enough to choose
        // Python.
        QTest::newRow("by a path of another system")
            << ""
            << "#!/usr/local/games/python\nimport os, sys\nopen('out', "
               "'w').write('\\0'.join([os.getcwd()] + sys.argv[1:]) + '\\0')";
        // Comments and a docstring with quotes in it stand before the first import, so the choice
        // has to look past both to recognise Python.
        QTest::newRow("without that line, below notes")
            << ""
            << "# From a web page\nr\"\"\"Lists \"files\".\n\"\"\"\n\nimport os.path, sys  # "
               "both\nopen('out', "
               "'w').write('\\0'.join([os.getcwd()] + sys.argv[1:]) + '\\0')";
        // The import is inside a here-document and the first command is one for a shell, so a
        // search for import anywhere would choose wrongly.
        QTest::newRow("bash with Python in it")
            << ""
            << "printf '%s\\0' \"$PWD\" \"$@\" > out\npython3 - <<END\nimport os\nEND";
        // The list of paths has a line feed after each one, including the last, as cmp compares it
        // with the output of printf '%s\\n'. The script also needs bash for its process
        // substitution.
        QTest::newRow("written for a file manager")
            << ""
            << "printf '%s\\n' \"$@\" | cmp - <(printf %s "
               "\"$NAUTILUS_SCRIPT_SELECTED_FILE_PATHS\") "
               "&& [ \"$NEMO_SCRIPT_CURRENT_URI\" = \"file://$PWD\" ] "
               "&& printf '%s\\0' \"$PWD\" \"$@\" > out";
        // The double brackets are unknown to a plain sh such as dash, so this has to run in bash.
        // The option -u must survive that change, which the script checks in $-.
        QTest::newRow("sh, which may mean bash")
            << ""
            << "#!/bin/sh -u\n[[ $- == *u* ]] && printf '%s\\0' \"$PWD\" \"$@\" > out";
        // The chosen type wins over the first line here, whereas the next two rows have a type of
        // bash that gives way to Python content. A type of bash may just be left from an earlier
        // script, one of Python is taken at its word.
        QTest::newRow("a type counts more")
            << "python3"
            << "#!/bin/bash\nimport os, sys\nopen('out', "
               "'w').write('\\0'.join([os.getcwd()] + sys.argv[1:]) + '\\0')";
        QTest::newRow("Python, written over a script for a shell")
            << "bash"
            << "#!/usr/bin/env python3\nimport os, sys\nopen('out', "
               "'w').write('\\0'.join([os.getcwd()] + sys.argv[1:]) + '\\0')";
        QTest::newRow("Python that doesn't name it, written over one for a shell")
            << "bash"
            << "# Lists the files\n\nimport os.path; import sys, os\nopen('out', "
               "'w').write('\\0'.join([os.getcwd()] + sys.argv[1:]) + '\\0')";
        QTest::newRow("a shell that gives Python a text")
            << ""
            << "python3 - \"$@\" <<'END'\nimport os, sys\nopen('out', "
               "'w').write('\\0'.join([os.getcwd()] + sys.argv[1:]) + '\\0')\nEND";
        // import is also a program of ImageMagick that captures the screen. It can't succeed
        // without a display, so the part after || runs, provided that bash got the script.
        QTest::newRow("a shell that takes a picture of the screen")
            << "bash"
            << "import png:- -display :none || printf '%s\\0' \"$PWD\" \"$@\" > out";
        QTest::newRow("options in its first line")
            << "bash"
            << "#!/bin/bash -u\n[[ $- == *u* ]] && printf '%s\\0' \"$PWD\" \"$@\" > out";
        // Text after #! that names no interpreter must not be taken for one. The script runs in
        // the shell as if the line were a plain comment.
        QTest::newRow("a remark that only looks like an interpreter")
            << ""
            << "#! Lists the files\nprintf '%s\\0' \"$PWD\" \"$@\" > out";
        QTest::newRow("full path") << "/bin/bash"
                                   << "printf '%s\\0' \"$PWD\" \"$@\" > out";
    }

    void argumentsArriveUnchanged()
    {
        QFETCH(QString, type);
        QFETCH(QString, content);
        ActionRunner actions;
        // Quotes, a dollar sign, backticks and a line feed would each be changed or split if the
        // paths passed through a shell's command line. The line feed is also why the scripts
        // separate by null bytes.
        const QStringList files { actions.file("it's"), actions.file("$HOME `id`"),
            actions.file("line\nfeed") };
        QVERIFY(actions.run(script(content, type), files));
        const auto expected = QStringList(QFileInfo(files.first()).path()) + files;
        QCOMPARE(Files::contents(actions.path("out")), expected.join(QChar(0)).toUtf8() + '\0');
        // The script's own file is gone again once the outcome is there.
        QCOMPARE(actions.names(actions.container.path("tmp")), "");
    }

    // The scripts change to the folder of their own file, which is a temporary one. What they
    // create there has to move to the folder of the click before the temporary one is removed. A
    // file named done already lies there, so the new folder arrives as "done 2".
    void whatItPutsBesideItselfStays_data()
    {
        QTest::addColumn<QString>("content");
        QTest::addColumn<QString>("names");
        QTest::newRow("a folder and a file") << "mkdir done && mv \"$1\" done; echo >run"
                                             << "done done 2 run";
        // The & covers the whole line, so the script ends at once and its results appear about a
        // second later. Clearing up right at the end of the script would lose the photo.
        QTest::newRow("by what it leaves running")
            << "mv \"$1\" . && (sleep 1; mkdir done; mv photo done) &"
            << "done done 2";
        // The loop in the background ends when the folder has left its old place. Waiting for
        // every remaining process before the move would therefore take forever.
        QTest::newRow("while another program shows it")
            << "mkdir done && mv \"$1\" done; sh -c 'while [ -d \"$0\" ]; do sleep 0.1; done' "
               "\"$PWD/done\" &"
            << "done done 2";
        // A lock and a process number named after the script, a pipe and Python's cache are
        // dropped with the temporary folder; just the folder done is moved out.
        QTest::newRow("but not what is of no use without it")
            << "exec 9>\"$0.lock\"; echo $$ >\"$0.pid\"; mkfifo pipe; mkdir __pycache__; mkdir "
               "done && mv \"$1\" done"
            << "done done 2";
    }

    void whatItPutsBesideItselfStays()
    {
        QFETCH(QString, content);
        ActionRunner actions;
        const auto photo = actions.file("photo");
        actions.file("done");
        QVERIFY(actions.run(script("cd \"$(dirname \"$0\")\"\n" + content), { photo }));
        // Background processes may outlast the outcome, so the clearing up is awaited rather than
        // expected at once.
        QTRY_COMPARE(actions.names(actions.container.path("tmp")), "");
        QTEST(actions.names(), "names");
        QVERIFY(Files::exists(actions.path("done 2/photo")));
    }

    // FOLDER is replaced by the folder of the tool. Values are taken literally, so a 'b' $5 keeps
    // its quotes and dollar sign, while quotes around a whole value are removed. The name ends at
    // the first equals sign: API_KEY=x=y gives x=y.
    void environment_data()
    {
        QTest::addColumn<QString>("lines");
        QTest::addColumn<QString>("output");
        QTest::newRow("a search path alone") << "PATH=FOLDER"
                                             << "hello\n";
        QTest::newRow("with others") << "PATH=FOLDER\nAPI_KEY=a 'b' $5\n"
                                     << "hello a 'b' $5\n";
        QTest::newRow("below a note") << "# For the weather\n\n  API_KEY=x=y\nPATH=FOLDER"
                                      << "hello x=y\n";
        QTest::newRow("as in a shell's profile") << "export PATH='FOLDER'\nexport API_KEY=\"x y\""
                                                 << "hello x y\n";
        QTest::newRow("with room around the sign") << "API_KEY = x\nPATH = FOLDER"
                                                   << "hello x\n";
    }

    /// As it is written in the form.
    void environment()
    {
        QFETCH(QString, lines);
        ActionRunner actions;
        // The tool calls ls and deletes its own result if that isn't found. A search path from the
        // form therefore has to add to the usual one instead of replacing it.
        const auto tool = actions.file(
            "tools/greet", "#!/bin/sh\necho hello $API_KEY > out\nls > /dev/null || rm out\n");
        QFile(tool).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        lines.replace("FOLDER", actions.path("tools"));
        auto item = script("greet");
        // The log file is found by the title, so each row gets a log of its own and can't read
        // that of another.
        item.title = QTest::currentDataTag();
        item.scriptEnvPath = ScriptEnvironment::stored(lines);
        QCOMPARE(ScriptEnvironment(item.scriptEnvPath).lines(), lines.trimmed());
        QVERIFY(actions.run(item));
        QTEST(QString::fromUtf8(Files::contents(actions.path("out"))), "output");
        // The rest may hold passwords.
        const auto log
            = QString::fromUtf8(Files::contents(ScriptLogger::shared().logFilePath(item.title)));
        QVERIFY(log.contains("环境变量: PATH=" + actions.path("tools") + '\n'));
        QVERIFY(!log.contains("API_KEY"));

        // Older menus have the path without its name.
        QCOMPARE(ScriptEnvironment::stored("PATH=/a:/b"), "/a:/b");
        QCOMPARE(ScriptEnvironment("/a:/b").searchPath(), "/a:/b");
    }

    void failuresShowTheirOutput()
    {
        ActionRunner actions;
        QString shown;
        // Checks from within the open dialog that the cursor stands at the end of the text, where
        // the reason for a failure usually is.
        const auto look = [&](QWidget& view) {
            const auto* output = qobject_cast<QPlainTextEdit*>(&view);
            shown = output->toPlainText();
            QTRY_VERIFY(output->textCursor().atEnd());
        };
        actions.alerts.answerNext("好", look);
        // The output is cleaned as a terminal would show it. The carriage return discards "50 %",
        // two backspaces take back "9%", and "out" remains. From the other stream the window
        // title, the colours and the choice of character set disappear, which leaves "err".
        const auto outcome
            = actions.run(script("printf '50 %%\\r9%%\\b\\bout\\r\\n'; printf "
                                 "'\\e]0;Title\\a\\e[1;31merr\\e(B\\e[m\\n' >&2; exit 2"));
        const auto error = errorAs<MenuActionError>(outcome.error());
        QVERIFY(error && error->exitCode == 2);
        QTRY_VERIFY(!shown.isEmpty());
        QCOMPARE(shown, "out\n\n[stderr]\nerr\n");
        QCOMPARE(actions.alerts.asked().last().detail, "脚本执行失败，退出码：2");

        actions.alerts.answerNext("好", look);
        // The numbers alone make nearly 44,000 characters. A failure keeps the end of a long
        // output and puts the note about the cut at its start, so the reason stays visible.
        actions.run(script("seq 9000; echo reason >&2; exit 1"));
        QTRY_VERIFY(shown.endsWith("\n9000\n\n[stderr]\nreason\n"));
        QVERIFY(shown.startsWith("… 输出已截断"));

        actions.alerts.answerAll("好");
        // 127 is the code by which shells report a command that wasn't found. "bash -c" fails as
        // well because a type is one program name, not a command line with options.
        for (const auto& type : { "no-such-interpreter", "applescript", "bash -c" }) {
            const auto missing = errorAs<MenuActionError>(actions.run(script("x", type)).error());
            QVERIFY(
                missing && missing->exitCode == 127 && missing->output->contains("找不到解释器"));
        }

        // Linux limits a single argument to 128 KiB, so this one of 200,000 characters can't be
        // passed on, and the error asks for fewer files.
        const auto tooMany
            = errorAs<MenuActionError>(actions.run(script("x"), { QString(200'000, 'x') }).error());
        QVERIFY(tooMany && tooMany->output->contains("请减少文件的数量"));
        // A thousand paths of 201 characters fit as separate arguments, but joined in one
        // environment variable they exceed the limit for a single string. The script must still
        // run if it doesn't use such a variable; the next one does, and its error has to name the
        // variable.
        const QStringList files(1000, '/' + QString(200, 'x'));
        QVERIFY(actions.run(script("[ $# = 1000 ]"), files));
        const auto reader = script("for file in $NEMO_SCRIPT_SELECTED_URIS; do :; done");
        const auto notRead = errorAs<MenuActionError>(actions.run(reader, files).error());
        QVERIFY(notRead && notRead->output->contains("NEMO_SCRIPT_SELECTED_URIS"));
    }

    void longOutputOffersTheWhole_data()
    {
        QTest::addColumn<int>("length");
        QTest::addColumn<int>("buttons");
        // The limit counts characters: 30000 are shown whole, and one more adds a second button to
        // the dialog.
        QTest::newRow("shown whole") << 30000 << 1;
        QTest::newRow("cut") << 30001 << 2;
    }

    void longOutputOffersTheWhole()
    {
        QFETCH(int, length);
        ActionRunner actions;
        auto item = script(QStringLiteral("python3 -c \"print('😀' * %1, end='')\"").arg(length));
        item.notifyType = NotifyType::resultDialog;
        QString shown;
        actions.alerts.answerNext("好",
            [&](QWidget& view) { shown = qobject_cast<QPlainTextEdit*>(&view)->toPlainText(); });
        QVERIFY(actions.run(item));
        QTEST(int(actions.alerts.asked().last().buttons.size()), "buttons");
        // The emoji takes two UTF-16 units, so 30000 of them have a size of 60000. A cut counted
        // in units would keep half as many. Unlike after a failure, the beginning is kept, and a
        // size above 60000 means that something follows it.
        QCOMPARE(shown.startsWith(QStringLiteral("😀").repeated(30000)), true);
        QCOMPARE(shown.size() > 60000, length > 30000);
        QCOMPARE(actions.notifications.posted().size(), 1);
    }

    void outputWithoutTextIsNotShown()
    {
        ActionRunner actions;
        actions.alerts.answerAll("好");
        // Prints a lone line feed. The dialog still appears, but without a view for the output.
        auto item = script("echo \"$nothing\"");
        item.notifyType = NotifyType::resultDialog;
        QVERIFY(actions.run(item));
        QVERIFY(!actions.alerts.asked().last().accessory);
    }

    /// Who waits in another window hears of it at once.
    void theEndIsToldWhileTheOutputIsShown()
    {
        // Neither method reports an answer from a person, and present() leaves its completion
        // uncalled, as with a dialog that nobody closes. The notification has to come regardless.
        class : public AlertPresenter {
            void present(const Alert&, QWidget*, Alert::Completion) override { }
            int ask(const Alert&) override { return 0; }
        } windowThatStaysOpen;
        ActionRunner actions;
        const Substitute<AlertPresenter> presenter(windowThatStaysOpen);
        auto item = script("echo out");
        item.notifyType = NotifyType::resultDialog;
        QVERIFY(actions.run(item));
        QCOMPARE(actions.notifications.posted().size(), 1);
    }

    void fullOutputsOfOneMomentStayApart()
    {
        // Names made from the time alone could be equal for two outputs written in direct
        // succession, and the second would then replace the first.
        const auto first = writeFullOutput("first");
        QVERIFY(first && writeFullOutput("second"));
        QCOMPARE(Files::contents(*first), "first");
    }

    void runsInNoOtherFolderWhenThatOfTheClickHasGone()
    {
        const ActionRunner actions;
        std::optional<QString> answer;
        // With its folder gone, rm * could strike wherever else the script was started. The answer
        // has to arrive before this call returns, as the test doesn't wait for it, and it must
        // name the folder.
        ScriptExecutor::runCustomScript({ .type = {}, .content = "rm *", .environment = {} },
            actions.path("gone"), { actions.path("gone/file") }, /* nothing may start */ {},
            [&](qint64, const std::optional<QString>& output) { answer = output; });
        QVERIFY(answer && answer->contains("gone"));
        QCOMPARE(actions.names(actions.container.path("tmp")), "");
    }

    // Each stream carries far more than a pipe holds. Reading one to its end before the other
    // would leave the script stuck in its first command, as that fills stderr while stdout stays
    // empty.
    void muchOutputOnBothStreams()
    {
        ActionRunner actions;
        actions.alerts.answerNext("好");
        const auto outcome = actions.run(script("head -c 1000000 /dev/zero | tr '\\0' a >&2; head "
                                                "-c 1000000 /dev/zero | tr '\\0' b; exit 1"));
        // The error holds both streams uncut. The additional 10 characters are the heading between
        // them: [stderr] has 8, with a line feed on either side.
        QCOMPARE(errorAs<MenuActionError>(outcome.error())->output->size(), 2000000 + 10);
    }

    void slowLogHoldsNoWindowUp()
    {
        ActionRunner actions;
        auto item = script("touch done");
        item.title = "Slow log";
        const auto log = ScriptLogger::shared().logFilePath(item.title).toUtf8();
        // Whoever opens it for writing waits for a reader.
        QCOMPARE(mkfifo(log.constData(), 0600), 0);
        // start() returns without an outcome, which is needed here because the log can't be
        // written until the test opens the pipe below.
        actions.start(item);
        QTRY_VERIFY(Files::exists(actions.path("done")));
        QTRY_COMPARE(actions.names(actions.container.path("tmp")), "");
        QVERIFY(!actions.outcome);
        // Opening a pipe for reading with O_NONBLOCK succeeds at once, with or without a writer.
        // It releases the writer of the log, and the outcome can follow.
        const FileDescriptor reader(open(log.constData(), O_RDONLY | O_NONBLOCK));
        QVERIFY(actions.waitForOutcome());
        unlink(log.constData());
    }

    void awaitsNothingFromTheTerminalOfTheProgram()
    {
        int ends[2];
        QCOMPARE(pipe2(ends, O_CLOEXEC), 0);
        const FileDescriptor terminal(ends[0]);
        // This end stays open and silent, so a script that inherited the program's input would
        // wait in read without end. With an empty input read fails at once and the script exits
        // with 0.
        const FileDescriptor silentPerson(ends[1]);
        const FileDescriptor input(dup(STDIN_FILENO));
        dup2(terminal.number(), STDIN_FILENO);
        ActionRunner actions;
        const auto outcome = actions.run(script("read answer || exit 0; exit 1"));
        // The real input is put back before the check, as a failing QVERIFY returns from the test
        // immediately.
        dup2(input.number(), STDIN_FILENO);
        QVERIFY(outcome);
    }

    void endsBeforeTheProgramThatItStarted()
    {
        ActionRunner actions;
        // The background part keeps the output open after the script has ended, so waiting for the
        // end of the stream would hang. Its lone byte 0xFF isn't valid UTF-8 and is shown as a
        // replacement character.
        auto item = script("echo shown; (printf '\\xFF'; until [ -e go ]; do sleep 0.05; "
                           "done; echo late && touch after) &");
        item.notifyType = NotifyType::resultDialog;
        QString shown;
        actions.alerts.answerNext("好",
            [&](QWidget& view) { shown = qobject_cast<QPlainTextEdit*>(&view)->toPlainText(); });
        QVERIFY(actions.run(item));
        QCOMPARE(shown, QString("shown\n") + QChar::ReplacementCharacter);
        QVERIFY(actions.panels.titles().isEmpty());
        // Now the background part writes once more. Without a reader left on the pipe its echo
        // would fail and the file after would not appear.
        actions.file("go");
        QTRY_VERIFY(Files::exists(actions.path("after")));
    }

    // Rebuilds what a killed program leaves in its temporary folder: a running script and the two
    // pipes for its output. The next start has to read those pipes, or the script stops as soon as
    // they are full, and then has to bring its files to the home folder.
    void orphansGoOnAtTheNextStart()
    {
        const TestContainer container;
        const auto folder = AppPaths::tmpDirectory() + "/script-of-killed-program";
        Files::makeFolder(folder);
        // The first pipe has its own reader, which must get all of it.
        Files::createFile(folder + "/script",
            "(touch begun; until [ -e go ]; do sleep 0.05; done; head -c 1000000 /dev/zero)"
            " | wc -c >count\n"
            "head -c 1000000 /dev/zero && head -c 1000000 /dev/zero >&2 && touch end\n");
        // Opening a pipe for reading and writing doesn't wait for the other side, so the script
        // can start before anyone reads. It also holds a reading end itself, so full pipes make it
        // wait instead of ending it.
        runProcessSync("/bin/bash",
            { "-c", "mkfifo out err; bash \"$0\" 1<>out 2<>err &", folder + "/script" }, folder);
        QTRY_VERIFY(Files::exists(folder + "/begun"));
        const auto home = qgetenv("HOME");
        // Brings the home folder back even when a check returns from the test early.
        const auto restore = qScopeGuard([&] { qputenv("HOME", home); });
        qputenv("HOME", pathBytes(container.path()));
        ScriptExecutor::letOrphansFinish();
        // The script is still waiting for go, so nothing may be taken out of its folder yet.
        QVERIFY(Files::exists(folder + "/begun"));
        Files::createFile(folder + "/go", "");
        QTRY_VERIFY(Files::exists(container.path("end")));
        QTRY_COMPARE(systemText(container.path("count")), "1000000");
    }

    void noPanelCoversTheWindowsOfAScript_data() { cancelEndsTheScriptWithItsChildren_data(); }

    void noPanelCoversTheWindowsOfAScript()
    {
        QFETCH(QString, privilege);
        if (privilege == ExecPrivilege::root && geteuid() != 0)
            QSKIP("The helper of this test runs nothing as root");
        ActionRunner actions;
        ScriptedHelper helper;
        /// The script writes which of its processes has a window.
        struct Desktop : ScriptedDesktop {
            explicit Desktop(QString note)
                : note(std::move(note))
            {
            }
            // Reports one window of the test itself and one of the process named in the file. The
            // redirection empties that file before writing to it, hence the wait for some content.
            QList<Window> allWindows() override
            {
                QString process;
                waitUntil(std::chrono::milliseconds(patience),
                    [&] { return !(process = systemText(note)).isEmpty(); });
                ++looks;
                return QList<Window> { { .id = 1, .process = getpid() },
                    { .id = 2, .process = process.toLongLong() } };
            }
            const QString note;
            // Atomic, so that looks taken on another thread can be counted while the test reads
            // the number.
            std::atomic<int> looks = 0;
        } desktop(actions.path("window"));
        // The window belongs to a process below timeout, which moves into a process group of its
        // own, so neither the script's own number nor its group is enough to recognise it. Thanks
        // to exec, sleep keeps the number that was written. A 0 in the file means that no window
        // is open.
        auto item = script("ask() { timeout 1000 bash -c 'echo $$ > window; exec sleep 1000' & "
                           "until [ -e $1 ]; do sleep 0.05; done; kill $!; echo 0 > window; }\n"
                           "ask first; until [ -e on ]; do sleep 0.05; done; ask second");
        item.execPrivilege = privilege;
        actions.start(item);
        // Several looks have to pass with the window open, so that a panel had its chance to
        // appear.
        QTRY_VERIFY(desktop.looks > 2);
        QVERIFY(actions.panels.titles().isEmpty());
        actions.file("first");
        QTRY_COMPARE(actions.panels.openPanels(), 1);
        actions.file("on");
        QTRY_COMPARE(actions.panels.openPanels(), 0);
        // The panel closed because of the second window, not because the script ended.
        QVERIFY(!actions.outcome);
        actions.file("second");
        QVERIFY(actions.waitForOutcome());
    }

    void cancelEndsTheScriptWithItsChildren_data()
    {
        QTest::addColumn<QString>("privilege");
        QTest::newRow("of the user") << ExecPrivilege::user;
        QTest::newRow("of root") << ExecPrivilege::root;
    }

    void cancelEndsTheScriptWithItsChildren()
    {
        QFETCH(QString, privilege);
        ActionRunner actions;
        ScriptedHelper helper;
        // An ignored TERM is inherited by sleep, so both processes survive a polite request and
        // have to be killed. Renaming the finished file ensures that the test can't read half of
        // the numbers.
        auto item
            = script("trap '' TERM; sleep 1000 & echo $! $$ > ids.part; mv ids.part ids; wait");
        item.title = "Cancelled";
        item.execPrivilege = privilege;
        actions.start(item);
        QTRY_VERIFY(Files::exists(actions.path("ids")));
        const auto ids = Files::contents(actions.path("ids")).trimmed().split(' ');
        QTRY_COMPARE(actions.panels.openPanels(), 1);
        QTRY_VERIFY(WorkElsewhere::exists());
        actions.panels.cancel();
        QVERIFY(actions.waitForOutcome());
        // Cancelling counts as success, not as an error to report.
        QVERIFY(*actions.outcome);
        QCOMPARE(actions.panels.openPanels(), 0);
        // Whoever quits before its end is asked.
        QCOMPARE(WorkElsewhere::exists(), privilege == ExecPrivilege::user);
        QTRY_VERIFY(!WorkElsewhere::exists());
        for (const auto& id : ids)
            QTRY_VERIFY(hasEnded(id.toLongLong()));
        QVERIFY(actions.actionLog().isEmpty());
        QVERIFY(!Files::exists(ScriptLogger::shared().logFilePath("Cancelled")));
        QTRY_COMPARE(actions.names(actions.container.path("tmp")), "");
    }

    void scriptsOnGoneSharesCanBeCalledOff_data()
    {
        QTest::addColumn<bool>("isClosed");
        QTest::newRow("no look at it") << false;
        QTest::newRow("no way into it") << true;
    }

    /// And then they don't run when the server is back.
    void scriptsOnGoneSharesCanBeCalledOff()
    {
        QFETCH(bool, isClosed);
        ActionRunner actions;
        // path(".") ends in "/.", which is cut off to get the folder as it is passed to stat. In
        // the other row the folder stays empty, so looking at it works and starting a process
        // hangs.
        share = { isClosed ? QByteArray() : actions.path(".").chopped(2).toUtf8(), isClosed, {} };
        actions.start(script("sleep 1; touch out"));
        QTRY_COMPARE(actions.panels.openPanels(), 1);
        actions.panels.cancel();
        QVERIFY(actions.waitForOutcome());

        const auto files = actions.container.path("tmp");
        // The hanging call still holds the script's file, so the temporary folder isn't empty yet.
        QTRY_VERIFY(Files::exists(files) && !actions.names(files).isEmpty());
        share.serverIsBack.give(true);
        QTRY_COMPARE(actions.names(files), "");
        // The folder was cleared after the server came back, so a script that had run would have
        // left its file out here.
        QCOMPARE(actions.names(), "");
    }

    void rootScriptsGoThroughTheHelper_data()
    {
        using Behaviour = ScriptedHelper::Behaviour;
        QTest::addColumn<int>("behaviour");
        QTest::addColumn<bool>("isSuccess");
        QTest::addColumn<int>("alerts");
        QTest::newRow("works") << int(Behaviour::Works) << true << 0;
        // Refusing the authorization is a decision of the user and is treated like a cancel: no
        // error and no alert. A lost or absent connection is a failure that gets one alert.
        QTest::newRow("refused") << int(Behaviour::AuthorizationRefused) << true << 0;
        QTest::newRow("installation failed") << int(Behaviour::InstallationFails) << false << 0;
        QTest::newRow("no helper") << int(Behaviour::NoConnection) << false << 1;
        QTest::newRow("link breaks") << int(Behaviour::LinkBreaks) << false << 1;
    }

    void rootScriptsGoThroughTheHelper()
    {
        QFETCH(int, behaviour);
        QFETCH(int, alerts);
        ActionRunner actions;
        if (alerts > 0)
            actions.alerts.answerNext("好");
        ScriptedHelper helper { ScriptedHelper::Behaviour(behaviour) };
        // Programs that it opens would take the user's list of recent files for themselves.
        auto item = script("[[ $XDG_DATA_HOME == ~root/.local/share "
                           "&& $NEMO_SCRIPT_CURRENT_URI == file://$PWD ]]");
        item.execPrivilege = ExecPrivilege::root;
        QTEST(bool(actions.run(item)), "isSuccess");
        // Handles events that are still queued, so an alert shown late would be counted too.
        QTest::qWait(0);
        QCOMPARE(actions.alerts.asked().size(), alerts);
    }

    void rootScriptsNameTheFolderThatTheyCannotEnter()
    {
        ActionRunner actions;
        ScriptedHelper helper;
        const auto folder = actions.path(".").chopped(2);
        // The folder is removed through the helper's hook and not before the run, so it still
        // exists when the item is started.
        helper.prepare = [&] { Files::remove(folder); };
        auto item = script("true");
        item.execPrivilege = ExecPrivilege::root;
        actions.alerts.answerNext("好");
        const auto outcome = actions.run(item);
        QVERIFY(!outcome);
        const auto output = errorAs<MenuActionError>(outcome.error())->output.value_or(QString());
        QVERIFY2(output.contains(QFileInfo(folder).fileName()), qPrintable(output));
    }

    void rootScriptsTellOfOutputThatIsNoText()
    {
        ActionRunner actions;
        ScriptedHelper helper;
        // The same byte becomes a replacement character in a script of the user. Through the
        // helper the output is reported as not being UTF-8.
        auto item = script("printf '\\xFF'; exit 1");
        item.execPrivilege = ExecPrivilege::root;
        actions.alerts.answerNext("好");
        const auto outcome = actions.run(item);
        const auto output = errorAs<MenuActionError>(outcome.error())->output.value_or(QString());
        QVERIFY2(output.contains("UTF-8"), qPrintable(output));
    }

    void programsOfRootStayOutOfTheUsersSession()
    {
        // A Wayland display without a slash is looked up in XDG_RUNTIME_DIR. As root must not get
        // the user's folder there, the display is turned into a full path, here
        // /run/user/1000/wayland-0.
        const auto environment = ShellEnvironment::forRoot(
            { { "XDG_RUNTIME_DIR", "/run/user/1000" }, { "WAYLAND_DISPLAY", "wayland-0" } });
        QVERIFY(!environment["XDG_RUNTIME_DIR"].startsWith("/run/user/"));
        QCOMPARE(environment["WAYLAND_DISPLAY"], "/run/user/1000/wayland-0");
    }
};

QTEST_MAIN(ScriptActionsTest)
#include "ScriptActionsTest.moc"
