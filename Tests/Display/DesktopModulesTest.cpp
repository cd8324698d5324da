#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <QApplication>
#include <QCloseEvent>
#include <QProcess>
#include <QTimer>

namespace {

/// An editor whose text isn't stored: it asks instead of closing.
class UnsavedEditor : public QWidget {
protected:
    void closeEvent(QCloseEvent* event) override
    {
        event->ignore();
        puts("asked");
        fflush(stdout);
    }
};

}

/// What plugins see of the desktop and do on it.
class DesktopModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void anEditorMayAskBeforeItEnds()
    {
        QProcess editor;
        editor.start(QCoreApplication::applicationFilePath(), { "--editor" });
        const auto call = [&](const QString& function) {
            return QString("return app.process.%1(%2)").arg(function).arg(editor.processId());
        };
        QTRY_COMPARE(m_sandbox.run(call("info"))["activationPolicy"].text(), "regular");
        QCOMPARE(m_sandbox.result(call("kill")), "true");
        QVERIFY(editor.waitForReadyRead());
        QCOMPARE(editor.readAllStandardOutput(), "asked\n");
        QVERIFY(!editor.waitForFinished(200));
        editor.kill();
        editor.waitForFinished();
    }

    void commandsAreNoApplications()
    {
        QProcess command;
        command.start("/bin/sleep", { "60" });
        QVERIFY(command.waitForStarted());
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
        const QMap<QString, QByteArray> beginnings { { "a.png", "\x89PNG" },
            { "a.JPG", "\xff\xd8\xff" }, { "a.tiff", "II*" }, { "a.gif", "GIF8" },
            { "a.bmp", "BM" }, { "a.webp", "\x89PNG" }, { "a", "\x89PNG" } };
        for (auto entry = beginnings.begin(); entry != beginnings.end(); ++entry) {
            QCOMPARE(
                m_sandbox.result("return app.screen.capture('" + file(entry.key()) + "')"), "true");
            QVERIFY2(
                Files::contents(file(entry.key())).startsWith(*entry), qPrintable(entry.key()));
        }
    }

    void displaysChange()
    {
        m_sandbox.run("events = {} app.screen.watch('displayChanged',"
                      "function(e) events[#events + 1] = #e.displays end)");
        runProcessSync("/usr/bin/xrandr", { "--setmonitor", "LEFT", "640/100x800/100+0+0", "screen" });
        runProcessSync("/usr/bin/xrandr", { "--setmonitor", "RIGHT", "640/100x800/100+640+0", "none" });
        QTRY_COMPARE(m_sandbox.run("return events[#events]").integer(), 2);
        QCOMPARE(m_sandbox.result("local l = app.screen.list()"
                                  "return { l[1].width, l[2].width, l[1].id ~= l[2].id }"),
            "[640,640,true]");
        for (const auto* name : { "RIGHT", "LEFT" })
            runProcessSync("/usr/bin/xrandr", { "--delmonitor", name });
        QTRY_COMPARE(m_sandbox.run("return #app.screen.list()").integer(), 1);
    }

    void theUserPicksAColor_data()
    {
        QTest::addColumn<QStringList>("acts");
        QTest::addColumn<QString>("expected");

        const QStringList point { "mousemove", "250", "250" };
        QTest::newRow("click") << point + QStringList { "click", "1" }
                               << R"({"a":1,"b":51,"g":34,"hex":"#112233","r":17})";
        QTest::newRow("right button") << point + QStringList { "click", "3" } << "null";
        QTest::newRow("Escape") << point + QStringList { "key", "Escape" } << "null";
    }

    void theUserPicksAColor()
    {
        QFETCH(QStringList, acts);
        QWidget ground;
        ground.setWindowFlags(Qt::X11BypassWindowManagerHint);
        ground.setPalette(QColor("#112233"));
        ground.setGeometry(200, 200, 100, 100);
        ground.show();
        QVERIFY(QTest::qWaitForWindowExposed(&ground));
        QTest::qWait(100);
        QTimer user;
        user.callOnTimeout([&] {
            // The sampler covers the whole display.
            for (const auto* window : QApplication::topLevelWidgets()) {
                if (window->isVisible() && window->width() > 1000) {
                    user.stop();
                    QProcess::startDetached("xdotool", acts);
                    return;
                }
            }
        });
        user.start(100);
        QTEST(m_sandbox.result("return app.screen.colorPicker()"), "expected");
    }

private:
    TestContainer m_container;
    const PermissionAnswers m_answers { true };
    PluginSandbox m_sandbox;
};

int main(int argumentCount, char** arguments)
{
    QApplication application(argumentCount, arguments);
    if (application.arguments().value(1) == "--editor") {
        UnsavedEditor editor;
        editor.show();
        return application.exec();
    }
    DesktopModulesTest test;
    return QTest::qExec(&test, argumentCount, arguments);
}
#include "DesktopModulesTest.moc"
