/*
 * Compares the Lua reference in Docs/api with the running program. The permission sentences are
 * checked against LuaAPIRegistry in C++, while the rest is done by functions that
 * PluginReference.lua defines in a sandbox. initTestCase() loads that script once, and all later
 * tests share its engine, so each row of isTrue() has to clean up after itself.
 */
#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/PluginHost/PluginBootstrap.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>
#include <QWidget>

/// The definition files in Docs/api say what the program does.
class PluginReferenceTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        const auto folder = m_container.path("examples");
        Files::makeFolder(folder);
        Files::replaceContents(folder + "/a.txt", "text");
        // A PDF with a single empty page of 10 by 10 points.
        Files::replaceContents(folder + "/a.pdf",
            "%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n"
            "2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
            "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 10 10]>> endobj\ntrailer <</Root 1 0 "
            "R>>\n");
        const auto sources = qEnvironmentVariable("TEVOLTA_SOURCES");
        m_sandbox.onQueue([&] {
            auto& engine = m_sandbox.api().engine();
            PluginBootstrap { .id = "org.example.sandbox",
                .name = "Sandbox",
                .version = "1.0",
                .author = {},
                .description = {},
                .folder = folder,
                .mainScript = sources + "/Docs/template/main.lua" }
                .run(engine);
            // These globals are set before the script below is executed, so it can use them while
            // it loads.
            engine.setGlobal("sources", sources);
            engine.setGlobal("folder", folder);
            engine.setGlobal("text", folder + "/a.txt");
            engine.setGlobal("document", folder + "/a.pdf");
            engine.setGlobal("photo", sources + "/Tests/Support/portrait.jpg");
            engine.executeFile(sources + "/Tests/Display/PluginReference.lua");
        });
    }

    void permissionsAreNamed()
    {
        // Collects all mistakes, so that one run names every file to correct.
        QStringList wrong;
        for (const auto& module : LuaAPIRegistry::modules()) {
            // Takes what follows the first dot: "app.window" is described in Docs/api/window.lua.
            // Modules without such a file are passed over.
            const auto file = qEnvironmentVariable("TEVOLTA_SOURCES") + "/Docs/api/"
                + module.path.section('.', 1) + ".lua";
            if (!Files::exists(file))
                continue;
            const auto text = QString::fromUtf8(Files::contents(file));
            const auto sentence = "Permission: `" + module.permission.value_or("") + "`";
            // Only a missing sentence is reported. Modules without a permission aren't checked for
            // one that is superfluous.
            if (module.permission && !text.contains(sentence))
                wrong.append(module.path + " lacks “" + sentence + "”");
        }
        QVERIFY2(wrong.isEmpty(), qPrintable(wrong.join('\n')));
    }

    // Results arrive as JSON, so "{}" means that the script found no handle without a description.
    void handlesAreDescribed() { QCOMPARE(m_sandbox.result("return undescribedHandles()"), "{}"); }

    void isTrue_data()
    {
        QTest::addColumn<QString>("module");
        // The other names lack the part before the first dot, so the root is added by hand.
        QStringList names { "app" };
        for (const auto& module : LuaAPIRegistry::modules())
            names.append(module.path.section('.', 1));
        names.removeDuplicates();
        for (const auto& name : names)
            QTest::newRow(qPrintable(name)) << name;
    }

    void isTrue()
    {
        QFETCH(QString, module);
        // Nothing reads these two here; it matters that they exist while the examples of this row
        // run.
        const RecordingWorkspace workspace;
        const RecordingNotifications notifications;
        QWidget window;
        window.setWindowTitle("Thunar");
        if (module.startsWith("window")) {
            // The one of the row before has gone.
            QTRY_COMPARE(m_sandbox.result("return app.window.focused()"), "null");
            window.show();
            // Without a focused window, focused() gives nil, and reading its title would be an
            // error. The empty table turns that into one more try.
            QTRY_COMPARE(
                m_sandbox.result("return (app.window.focused() or {}).title"), "\"Thunar\"");
        }
        // Made after the wait for the window, so it records only what comes from the examples and
        // their cleanup.
        const LogRecorder log(Log::Warning);
        const auto faults = m_sandbox.run("return faults('" + module + "')").textList();
        // Comes before the check, as QFAIL leaves the function and the handlers would remain for
        // the next row.
        m_sandbox.api().runCleanupHandlers();
        if (faults)
            QFAIL(qPrintable('\n' + faults->join('\n')));
        // What an example passes in vain.
        QCOMPARE(log.texts().filter("doesn't use "), QStringList());
    }

private:
    TestContainer m_container;
    // Made before the sandbox and destroyed after it, so the answers are there as long as plugin
    // code can run.
    const PermissionAnswers m_answers { true };
    PluginSandbox m_sandbox;
};

QTEST_MAIN(PluginReferenceTest)
#include "PluginReferenceTest.moc"
