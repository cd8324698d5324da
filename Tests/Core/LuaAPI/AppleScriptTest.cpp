#include "Platform/Base/Files/Files.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedAlerts.h"

#include <QTemporaryDir>
#include <QTest>

namespace {

/// Answers with what the script says, or fails as the real interpreter does.
const QByteArray interpreter
    = "#!/bin/sh\n"
      "text=$(cat \"$1\")\n"
      "case $text in\n"
      "fail*) echo \"$1:0:4: execution error: Can't get item. (1) (-1728)\" >&2; exit 1 ;;\n"
      "crash*) exit 2 ;;\n"
      "*) echo \"$text\" ;;\n"
      "esac\n";

}

class AppleScriptTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        qputenv("PATH", m_folder.path().toUtf8() + ':' + qgetenv("PATH"));
        qputenv("SCRIPTS", m_folder.path().toUtf8());
        Files::replaceContents(m_folder.filePath("a.txt"), "from text\n\n");
        Files::replaceContents(m_folder.filePath("a.scpt"), "\xff compiled");
        Files::replaceContents(m_folder.filePath("a.SCPT"), "\xff");
    }

    void runsScripts_data()
    {
        QTest::addColumn<QString>("call");
        QTest::addColumn<QString>("expected");
        QTest::newRow("result") << "execute('say 「hi」')"
                                << "say 「hi」";
        QTest::newRow("no result") << "execute('')"
                                   << "";
        QTest::newRow("no text") << "execute(12)"
                                 << "Missing script parameter";
        QTest::newRow("failure") << "execute('fail')"
                                 << "Can't get item. (1)";
        QTest::newRow("no message") << "execute('crash')"
                                    << "Unknown AppleScript error";
        QTest::newRow("text file") << "executeFile(folder .. '/a.txt')"
                                   << "from text";
        QTest::newRow("missing file") << "executeFile('/none')"
                                      << "File not found: /none";
        QTest::newRow("not UTF-8")
            << "executeFile(folder .. '/a.SCPT')"
            << "Failed to read file: 无法读取「a.SCPT」：" + QString(strerror(EILSEQ));
    }
    void runsScripts()
    {
        QFETCH(QString, call);
        Files::replaceContents(m_folder.filePath("osascript"), interpreter, 0755);
        QTEST(result(call), "expected");
    }

    void needsAnInterpreter()
    {
        Files::remove(m_folder.filePath("osascript"));
        const auto reason = QStringLiteral(": there is no osascript on this computer");
        QCOMPARE(result("execute('x')"), "Failed to create AppleScript object" + reason);
        QCOMPARE(result("executeFile(folder .. '/a.scpt')"), "Failed to load AppleScript" + reason);
    }

private:
    /// The text that the function answers, or the message of its failure.
    QString result(const QString& call)
    {
        m_alerts.answerNext("允许");
        return m_sandbox
            .run("local folder = os.getenv('SCRIPTS')\n"
                 "local result, failure = app.applescript."
                + call + "\nreturn result or failure.message")
            .text()
            .value_or("no text");
    }

    const QTemporaryDir m_folder;
    ScriptedAlerts m_alerts;
    PluginSandbox m_sandbox;
};

QTEST_MAIN(AppleScriptTest)
#include "AppleScriptTest.moc"
