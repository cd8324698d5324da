/*
 * Checks what a plugin meets before a module's function does its work: declared permissions, the
 * user's consent and the capabilities of the system. The table-driven cases run one line of Lua
 * under a given list of permissions and compare the result or the error text. The others ask the
 * plugin's API for access directly, with scripted answers to the alerts, and count how often the
 * user was asked. Several steps depend on the answers remembered from the steps before them.
 */
#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

/// What stands between a plugin and the functions of a module.
class LuaModuleGatesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void modules_data()
    {
        QTest::addColumn<QStringList>("permissions");
        QTest::addColumn<QString>("code");
        QTest::addColumn<QString>("expected");

        // The asterisk stands for all permissions, while the empty list declares none.
        const QStringList none, all { "*" };
        QTest::newRow("undeclared") << QStringList { "file" } << "return app.shell.quote('a')"
                                    << "[PERMISSION_DENIED]shell";
        // The check comes with the call and not with the lookup, so scripts may test whether a
        // function is there.
        QTest::newRow("undeclared, only looked at") << none << "return type(app.shell.quote)"
                                                    << "\"function\"";
        // The error names the permission of the parent module, which also covers its submodules.
        QTest::newRow("submodule of an undeclared one")
            << none << "return app.window.element.tree()"
            << "[PERMISSION_DENIED]window";
        QTest::newRow("missing function") << all << "return app.log.shout('a')"
                                          << "[string \"return app.log.shout('a')\"]:1: app "
                                             "function 'app.log.shout' does not exist"
                                             " (engine v1.3.0). Use app.api.available() to check.";
        // With a dot, the function doesn't receive the handle it belongs to. The error points at
        // the script's own line instead of some place inside the module.
        QTest::newRow("dot in place of a colon")
            << all << "local a = app.timer.start(9, print).stop()"
            << "[string \"local a = app.timer.start(9, print).stop()\"]:1: "
               "'stop' needs a colon before it, not a dot";
        // Here a first argument is a table, as a handle would be, but it has to be recognized as
        // none.
        QTest::newRow("dot in place of a colon, before a table")
            << all << "local a = app.timer.start(9, print).stop({})"
            << "[string \"local a = app.timer.start(9, print).stop({})\"]:1: "
               "'stop' needs a colon before it, not a dot";
        // Showing a notification needs no permission, but observing and posting in the same module
        // do. The extra parentheses cut each call down to one value, so the list has exactly
        // three.
        QTest::newRow("notification half open")
            << none
            << "return {(select(2, pcall(app.notification.observe, 'x'))),"
               "(select(2, pcall(app.notification.post, 'x'))), app.notification.show('a', 'b')}"
            << R"(["[PERMISSION_DENIED]notification","[PERMISSION_DENIED]notification",true])";
        // Writing fails even for a new name. The metatable is hidden behind the word "locked", so
        // a script can't lift the protection through it, and reading still works.
        QTest::newRow("error codes are fixed")
            << none
            << "local ok, e = pcall(function() app.errors.NEW = 1 end)"
               "return {ok, e:match('app%.errors is read%-only'), getmetatable(app.errors), "
               "app.errors.PERMISSION_DENIED}"
            << R"([false,"app.errors is read-only","locked","PERMISSION_DENIED"])";
        // Only full names count, so 'since' alone is not available, and a number gives false
        // instead of an error. A module's own name has no version.
        QTest::newRow("what there is")
            << QStringList { "file" }
            << "return {app.api.version(), app.api.since('app.context.dataDirectory'),"
               "app.api.available('app.api.since'), app.api.available('since'),"
               "app.api.available(5), app.api.since('app.api') == nil}"
            << R"(["1.3.0","1.3.0",true,false,false,true])";
        // What the plugin hasn't declared counts as not available, though the engine has it.
        QTest::newRow("what is closed with another module")
            << none
            << "return {app.api.available('app.notification.show'),"
               "app.api.available('app.notification.post'),"
               "app.api.available('app.window.element.tree')}"
            << "[true,false,false]";
    }

    void modules()
    {
        QFETCH(QStringList, permissions);
        QFETCH(QString, code);
        QFETCH(QString, expected);
        PluginSandbox sandbox(permissions);
        QCOMPARE(sandbox.result(code), expected);
    }

    void consentIsAskedOncePerRun()
    {
        ScriptedAlerts alerts;
        PluginSandbox sandbox;
        // Runs on the sandbox's queue and gives "allowed" or the code of the refusal. The code is
        // in the second result, where Lua functions put their failure.
        const auto isAllowed = [&](const char* permission) {
            return sandbox.onQueue([&] {
                const auto refusal = sandbox.api().checkModuleAccess(permission);
                return refusal ? refusal->results()[1]["code"].text().value() : "allowed";
            });
        };
        // Forgets the refusals but not the consents, which is what sets the two apart below.
        const auto newRun
            = [&] { sandbox.onQueue([&] { sandbox.api().setRefusedPermissions({}); }); };

        // Neither a permission that needs no consent nor an unknown name may bring up an alert.
        QCOMPARE(isAllowed("file"), "allowed");
        QCOMPARE(isAllowed("unknown"), "allowed");
        QCOMPARE(alerts.asked().size(), 0);

        alerts.answerNext("拒绝");
        QCOMPARE(isAllowed("shell"), "PERMISSION_DENIED");
        QCOMPARE(alerts.lastMessage(), "请求权限");
        QVERIFY(alerts.asked().last().detail.startsWith("「Sandbox」想要使用「"));
        // The refusal holds for the rest of the run, so the count of alerts stays at one.
        QCOMPARE(isAllowed("shell"), "PERMISSION_DENIED");
        QCOMPARE(alerts.asked().size(), 1);

        newRun();
        alerts.answerNext("允许");
        QCOMPARE(isAllowed("shell"), "allowed");
        // A consent outlasts the run. The second alert was the one that was answered with yes, and
        // no third one follows.
        newRun();
        QCOMPARE(isAllowed("shell"), "allowed");
        QCOMPARE(alerts.asked().size(), 2);

        // The same question comes up when a script calls a function, and the refusal reaches it as
        // an ordinary failure with a code.
        alerts.answerNext("拒绝");
        QCOMPARE(sandbox.result("return select(2, app.applescript.execute('x')).code"),
            R"("PERMISSION_DENIED")");
    }

    void missingCapabilityIsExplained()
    {
        ScriptedAlerts alerts;
        ScriptedPrivacy privacy;
        PluginSandbox sandbox;
        const auto check = [&](SystemCapability capability) {
            return sandbox.onQueue(
                [&] { return sandbox.api().checkModuleAccess("screen", capability); });
        };
        // A capability that is there gives no refusal and no alert, though the module is the same.
        QVERIFY(!check(SystemCapability::Accessibility));
        alerts.answerNext("确定");
        const auto refusal = check(SystemCapability::ScreenRecording);
        QVERIFY(refusal);
        QCOMPARE(refusal->results()[1],
            Value::dictionary({ { "code", "SYSTEM_PERMISSION_NOT_GRANTED" },
                { "message",
                    SystemPermissionChecker::obstacle(SystemCapability::ScreenRecording) } }));
        QCOMPARE(alerts.lastMessage(), "「屏幕录制」不可用");
        QVERIFY(alerts.asked().last().detail.startsWith("「Sandbox」想要使用「屏幕录制」。"));

        // A timer doesn't say it again, a click does, but not for each of its calls.
        QVERIFY(check(SystemCapability::ScreenRecording));
        // Another capability is missing here, but it gets no alert of its own either: one
        // explanation is enough until a new run begins.
        QVERIFY(check(SystemCapability::Location));
        QCOMPARE(alerts.asked().size(), 1);
        sandbox.api().beginRun();
        alerts.answerNext("确定");
        QVERIFY(check(SystemCapability::ScreenRecording));
        QVERIFY(check(SystemCapability::ScreenRecording));
        QCOMPARE(alerts.asked().size(), 2);
    }

    /// No page in the settings would help.
    void failuresNameTheSessionThatIsNeeded()
    {
        ScriptedAlerts alerts;
        ScriptedPrivacy privacy;
        privacy.isAccessible.setValue(false);
        PluginSandbox sandbox;
        for (const QString call :
            { "hotkey.bind({ 'cmd' }, 'k', print)", "application.quit('x')" }) {
            // The consent is given, so the failure that follows comes from the session and not
            // from a refusal. If the message didn't mention X11, the match would give nil and the
            // comparison would fail.
            alerts.answerNext("允许");
            QCOMPARE(sandbox.result("return select(2, app." + call + ").message:match('X11')"),
                "\"X11\"");
        }
    }

private:
    TestContainer m_container;
};

QTEST_MAIN(LuaModuleGatesTest)
#include "LuaModuleGatesTest.moc"
