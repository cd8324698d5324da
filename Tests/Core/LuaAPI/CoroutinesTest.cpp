#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/TestContainer.h"

#include <QElapsedTimer>
#include <QTest>
#include <QTimer>

/// Coroutines of `app.thread`, from plugin code.
class CoroutinesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void tasks_data()
    {
        QTest::addColumn<QString>("code");
        // Runs when all coroutines have ended.
        QTest::addColumn<QString>("after");
        QTest::addColumn<QString>("expected");

        QTest::newRow("each way to end")
            << R"lua(
            function sleepLong() app.thread.sleep(60000) end
            returned = app.thread.create(function() app.thread.sleep(1) return 5, 6 end)
            failed = app.thread.create(function() error("broken") end)
            yielded = app.thread.create(function() coroutine.yield(42) seen = "resumed" end)
            cancelled = app.thread.create(sleepLong)
            states = {app.thread.status(returned), app.thread.cancel(cancelled),
                app.thread.cancel(cancelled), app.thread.status(cancelled) == nil}
        )lua"
            << R"lua(
            local before = {app.thread.status(returned), app.thread.status(failed),
                app.thread.status(yielded), app.thread.activeCount()}
            return {states, before, app.thread.wait(returned), app.thread.wait(failed) == nil,
                app.thread.wait(yielded), seen == nil, app.thread.activeCount()}
        )lua"
            << R"([["pending",true,false,true],["completed","failed","suspended",1],6,true,42,true,0])";

        QTest::newRow("why one failed")
            << "failed = app.thread.create(function() error('broken', 0) end) "
               "lost = app.thread.create(function() return '\\255' end)"
            << "return {select(2, app.thread.wait(failed)).message, "
               "select(2, app.thread.wait(lost)).message}"
            << R"(["broken","Text must be UTF-8 without null characters"])";
        QTest::newRow("collected once")
            << "id = app.thread.create(function() return {1} end)"
            << "return {app.thread.wait(id), select(2, app.thread.wait(id)).message}"
            << R"([[1],"Task 1 not found"])";
        QTest::newRow("waiting on the own queue")
            << "id = app.thread.create(function() end) message = select(2, "
               "app.thread.wait(id)).message"
            << "return message"
            << "\"Cannot wait for thread on plugin execution queue (deadlock). Ask "
               "app.thread.status until the task has ended.\"";
        QTest::newRow("too many") << R"lua(
            for i = 1, 16 do app.thread.create(function() end) end
            message = select(2, app.thread.create(function() end)).message
        )lua"
                                  << "return {message, app.thread.create(function() end)}"
                                  << R"json(["Too many active coroutines (limit: 16)",17])json";
        QTest::newRow("several")
            << R"lua(
            ids = {}
            for i = 1, 3 do ids[i] = app.thread.create(function() return i end) end
            late = {app.thread.waitAll({app.thread.create(function() end)}, 1),
                select(2, app.thread.waitAny(ids, 1)).message, app.thread.waitAny({ids[1], 99}).tid}
        )lua"
            << "return {late, app.thread.waitAny(ids), app.thread.waitAll(ids)}"
            << R"([[{},"All tasks timed out",99],{"result":1,"tid":1},{"2":2,"3":3}])";
        QTest::newRow("only the result is kept")
            << R"lua(
            threads = setmetatable({}, {__mode = "k"})
            id = app.thread.create(function() threads[coroutine.running()] = true return 5 end)
        )lua"
            << "collectgarbage() return {next(threads) == nil, "
               "app.thread.wait(id)}"
            << "[true,5]";
        QTest::newRow("cancelled by itself") << R"lua(
            app.thread.create(function() app.thread.cancelAll() collectgarbage() ended = true end)
        )lua"
                                             << "return {ended, app.thread.activeCount()}"
                                             << "[true,0]";

        // What the module's own functions will ask for.
        QTest::newRow("shell command with variables")
            << "app.thread.create(function() "
               "answer = app.shell.execute('echo $A', {env = {A = 1}}).stdout end)"
            << "return answer"
            << R"("1\n")";
        QTest::newRow("shell command, other code runs meanwhile")
            << R"lua(
            function shell(command)
                return __app_thread.yield_async({__async_op = "shell.execute", command = command})
            end
            app.thread.create(function()
                answer = shell("echo out; echo err >&2; until [ -e " .. app.context.dataDirectory()
                    .. "/go ]; do sleep 0.01; done; exit 3")
            end)
            app.thread.create(function() io.open(app.context.dataDirectory() .. "/go", "w"):close() end)
        )lua"
            << "return answer"
            << R"({"code":3,"stderr":"err\n","stdout":"out\n"})";
        QTest::newRow("unknown request")
            << "app.thread.create(function() count = select('#', "
               "__app_thread.yield_async({__async_op = 'file.read'})) end)"
            << "return count"
            << "0";
        QTest::newRow("request as plain data")
            << "id = app.thread.create(function() return coroutine.yield({__async_op = "
               "'shell.execute', command = 'ls'}) end)"
            << "return app.thread.wait(id).command"
            << R"("ls")";
    }

    void tasks()
    {
        QFETCH(QString, code);
        QFETCH(QString, after);
        QFETCH(QString, expected);
        ScriptedAlerts alerts;
        alerts.answerNext("允许");
        PluginSandbox sandbox;
        sandbox.run(code);
        sandbox.waitForCoroutines();
        QCOMPARE(sandbox.result(after), expected);
    }

    void requestsPassTheGates()
    {
        PluginSandbox sandbox(QStringList { "file" });
        sandbox.run(R"lua(
            app.thread.create(function()
                local request = {__async_op = "shell.execute", command = "touch "
                    .. app.context.dataDirectory() .. "/started"}
                result, failure = __app_thread.yield_async(request)
            end)
        )lua");
        sandbox.waitForCoroutines();
        QCOMPARE(sandbox.result("return {result == nil, failure.code, failure.message,"
                                "io.open(app.context.dataDirectory() .. '/started') == nil}"),
            R"([true,"PERMISSION_DENIED","[PERMISSION_DENIED]shell",true])");
    }

    void pluginGoesWhileItsCoroutineWaits()
    {
        PluginSandbox sandbox;
        sandbox.run("app.thread.create(function() app.thread.sleep(1) end)");
        sandbox.unload();
    }

    /// As of `sleep(1000 / 3)`: a loop would spin.
    void sleepsForAPartOfAMillisecond()
    {
        PluginSandbox sandbox;
        QElapsedTimer time;
        time.start();
        sandbox.run("app.thread.sleep(49.5)");
        QVERIFY(time.elapsed() >= 50);
    }

    /// Or its user would be told that it can't be stopped.
    void pluginGoesWhileItSleeps()
    {
        PluginSandbox sandbox;
        QTimer::singleShot(100, this, [&] { sandbox.api().engine().askToEnd(); });
        QElapsedTimer time;
        time.start();
        const auto end = sandbox.result("pcall(app.thread.sleep, 600000) return 'went on'");
        QVERIFY2(end.contains("The plugin was unloaded meanwhile"), qPrintable(end));
        QVERIFY(time.elapsed() < patience);
    }

private:
    TestContainer m_container;
};

QTEST_MAIN(CoroutinesTest)
#include "CoroutinesTest.moc"
