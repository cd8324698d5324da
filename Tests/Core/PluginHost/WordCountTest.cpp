/*
 * Installs a signed copy of one plugin and follows it from its form to its alert, or to the
 * notification after a cancel. Each test queues its answers with whenOpen() and answerNext()
 * before count(), which runs the menu entry in the background and returns only when that is done.
 */
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/SigningKey.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <QTest>
#include <sys/stat.h>

using namespace UserActs;

/// An installed plugin that asks, works and tells, as its user meets it.
class WordCountTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        const auto folder = m_files.filePath("plugin");
        Files::copy(
            qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/Plugins/com.example.wordcount",
            folder);
        // The copy is signed before it is installed, and a failed check ends the setup.
        QVERIFY(PluginSignatureVerifier::signPlugin(folder, signingKey()));
        PluginManager::shared().installPlugin(folder);
    }

    void countsWhatWasAskedFor()
    {
        whenOpen("统计字数", [](QDialog& form) { press(form, "确定"); });
        m_alerts.answerNext("确定");
        // Words are split at white space: 3 in the first file, and 2 in the second, where "你好" is
        // one word.
        QCOMPARE(count({ file("a.txt", "one two\nthree"), file("b.md", "你好 world\n") }), 5);
        QCOMPARE(m_alerts.lastMessage(), "单词数: 5");
        QVERIFY(m_notifications.posted().isEmpty());
    }

    void cancelEndsTheCounting()
    {
        // Reading this file waits until somebody writes.
        const auto slowFile = m_files.filePath("slow.txt");
        QCOMPARE(mkfifo(qPrintable(slowFile), 0600), 0);
        whenOpen("统计字数", [&](QDialog& form) {
            press(form, "确定");
            // Set only now, because the form just confirmed has the same title as the panel to
            // cancel.
            whenOpen("统计字数", [&](QDialog& panel) {
                press(panel, "取消");
                // Posted elsewhere since opening the pipe waits for its reader. Writing after the
                // cancel lets the blocked read end.
                GlobalQueue::post([slowFile] {
                    QFile writer(slowFile);
                    if (writer.open(QIODevice::WriteOnly))
                        writer.write("word");
                });
            });
        });
        QVERIFY(!count({ slowFile, file("c.txt", "word") }));
        QCOMPARE(m_notifications.posted().last().body, "统计已取消");
    }

private:
    QString file(const QString& name, const QByteArray& contents)
    {
        Files::replaceContents(m_files.filePath(name), contents);
        return m_files.filePath(name);
    }

    // Selects just the given files. The optional is empty when the plugin returns no integer, as
    // after a cancel.
    static std::optional<qint64> count(const QStringList& files)
    {
        return inBackground([&] {
            return LuaPluginManager::shared().executePlugin(
                "com.example.wordcount", "count", {}, files, "user");
        }).integer();
    }

    TestContainer m_container;
    QTemporaryDir m_files;
    ScriptedAlerts m_alerts;
    RecordingNotifications m_notifications;
};

QTEST_MAIN(WordCountTest)
#include "WordCountTest.moc"
