/*
 * Takes one plugin from files on disk through the sandbox: a manifest and a Chinese locale file
 * are written, the folder is loaded, and a Lua handler is called on the sandbox's queue. The
 * handler returns what the plugin API tells it and leaves a thread behind that waits for a shell
 * command. The checks depend on that order: the global "code" is still nil before
 * waitForCoroutines(), while the question and the log lines are looked for after it.
 */
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

/// A plugin folder as its author writes it, from loading to unloading.
class PluginEndToEndTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void pluginRunsItsHandler()
    {
        const TestContainer container;
        const auto folder = container.path("notes");
        Files::makeFolder(folder + "/locales");
        Files::replaceContents(folder + "/plugin.json", R"json({
            "id": "org.example.notes", "name": "{{name}}", "version": "2.1",
            "description": "Keeps notes", "permissions": ["shell"]
        })json");
        Files::replaceContents(
            folder + "/locales/zh.json", R"json({ "name": "笔记", "sum": "共 {0}" })json");

        ScriptedAlerts alerts;
        // Queued before anything runs, since the command of the handler brings up the question.
        alerts.answerNext("允许");
        PluginSandbox sandbox(PluginSandbox::Plugin { .folder = folder });
        sandbox.run(R"lua(
            function handler(menu)
                app.thread.create(function()
                    local request = {__async_op = "shell.execute", command = "exit 3"}
                    code = __app_thread.yield_async(request).code
                    app.log.warning("ended with " .. code)
                end)
                return {menu, app.plugin.metadata(), app.plugin.author() == nil,
                    app.context.selectedFiles(), app.context.currentDirectory(),
                    app.context.pluginDirectory(), app.context.dataDirectory()}
            end
        )lua");
        const auto result = sandbox.onQueue([&] {
            auto& api = sandbox.api();
            // Set before the call, because the handler reads the selection and the folder from it.
            api.setContext({ "/a", "/b c" }, "/");
            return api.engine().call("handler", { "open" });
        });
        // The name comes from zh.json, as the manifest holds just {{name}}. The manifest has no
        // author: the metadata turns that into "", while author() gives nil.
        QCOMPARE(result,
            Value::list({ "open",
                Value::dictionary({ { "id", "org.example.notes" }, { "name", "笔记" },
                    { "version", "2.1" }, { "author", "" }, { "description", "Keeps notes" } }),
                true, Value::list({ "/a", "/b c" }), "/", folder,
                container.path("PluginData/org.example.notes") }));

        // Its other code runs while the command does.
        QCOMPARE(sandbox.result("return code == nil"), "true");
        sandbox.waitForCoroutines();
        QCOMPARE(alerts.asked().size(), 1);
        QVERIFY(alerts.asked().first().detail.startsWith("「笔记」想要使用「终端命令」"));
        QVERIFY(sandbox.run("return app.log.read()")
                    .text()
                    .value()
                    .endsWith("  [WARNING] ended with 3\n"));
        // A table is logged as JSON.
        QVERIFY(sandbox.run("app.log.info { '/a/b' } return app.log.read(2)")
                    .text()
                    .value()
                    .endsWith("  [INFO] [\"/a/b\"]\n"));
        // As a double the sum is 0.30000000000000004, but people are to read 0.3.
        QCOMPARE(sandbox.run("return app.i18n.t('sum', { 0.1 + 0.2 })"), Value("共 0.3"));
        QVERIFY(Files::exists(container.path("Logs/Plugins/org.example.notes.log")));
    }
};

QTEST_MAIN(PluginEndToEndTest)
#include "PluginEndToEndTest.moc"
