#include "Platform/Base/Files/Files.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedMenus.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

/// What plugins exchange with other programs: the clipboard, sharing and shortcuts. Most cases
/// stand in SharingModules.lua.
class SharingModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        m_container = std::make_unique<TestContainer>();
        m_folder = m_container->path() + '/';
        // Changes the environment, so it has to run before the sandbox and any program it starts
        // can read it.
        makeStandIns();
        m_workspace = std::make_unique<RecordingWorkspace>();
        m_workspace->schemes = { "mailto" };
        m_sandbox = std::make_unique<PluginSandbox>();
        m_sandbox->run("folder = '" + m_folder + "'");
        // The contents go through a file, so they need no shell quoting. An X selection is served
        // by its owner, so xclip must stay alive in the background; its process number is kept in
        // the file pid, and the pause gives it time to take the selection.
        m_sandbox->run("function copy(type, contents)"
                       "  local file = io.open(folder .. 'contents', 'w') "
                       "file:write(contents) file:close()"
                       "  os.execute('xclip -quiet -selection clipboard -t ' .. "
                       "type .. ' ' .. folder"
                       "    .. 'contents >/dev/null 2>&1 & echo $! >' .. folder .. "
                       "'pid; sleep 0.3')"
                       " end "
                       "function clipboard()"
                       "  local c = app.clipboard"
                       "  return { c.getContents(), c.getTypes(), c.hasText(), "
                       "c.hasFiles(), c.hasImage() }"
                       " end");
    }
    void cleanup()
    {
        m_sandbox.reset();
        m_workspace.reset();
        qunsetenv("TEVOLTA_SYSTEM_ROOT");
        qputenv("PATH", m_path);
        // If the variable was unset before, it is now empty, which the desktop's base directory
        // rules treat the same way.
        qputenv("XDG_DATA_HOME", m_dataHome);
        m_container.reset();
    }

    void results_data() { addLuaCases("Core/LuaAPI/SharingModules.lua"); }

    void results()
    {
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    void watchersHearOfChangesOnce()
    {
        PluginSandbox other;
        // The first watcher fails on purpose, so the counts below also prove that a broken
        // callback doesn't keep the next one from being called.
        for (auto* sandbox : { m_sandbox.get(), &other })
            sandbox->run("calls = {} app.clipboard.watch(function() error('broken') end)"
                         " id = app.clipboard.watch(function(c) calls[#calls + 1] = c end)");
        // Two changes in one run must arrive as one call that shows only the last state: plain
        // text, with no trace of the HTML.
        m_sandbox->run("app.clipboard.setHTML('a') app.clipboard.setText('b')");
        for (auto* sandbox : { m_sandbox.get(), &other }) {
            QTRY_COMPARE(sandbox->result("return #calls"), "1");
            QCOMPARE(sandbox->result("local c = calls[1]"
                                     " return { c.types, c.hasText, c.hasFiles, c.hasImage }"),
                "[[\"public.utf8-plain-text\"],true,false,false]");
        }
        // The change and the end of the watch happen in the same run, so this sandbox must stay at
        // one call. It is checked only after the other has received its second.
        m_sandbox->run("app.clipboard.setFiles({ '/tmp' }) app.clipboard.unwatch(id)");
        QTRY_COMPARE(other.result("return #calls"), "2");
        QCOMPARE(other.result("return calls[2].hasFiles"), "true");
        QCOMPARE(m_sandbox->result("return #calls"), "1");
    }

    void theMenuOffersWhoTakesTheItems()
    {
        ScriptedMenus menus;
        menus.choice = "Beam";
        QCOMPARE(m_sandbox->result("return app.share.show(folder .. 'a b.txt')"), "true");
        QCOMPARE(titles(menus.shown.value(0)), QStringList({ "电子邮件", "Beam" }));
        // The path is handed over as it is, with its space neither quoted nor escaped.
        QCOMPARE(m_workspace->lastCall(), "beam.desktop: " + m_folder + "a b.txt");

        // Without a choice the menu is closed, yet the call still succeeds. A folder isn't
        // text/plain, so Beam drops out and one disabled line is left to say so.
        menus.choice.clear();
        QCOMPARE(m_sandbox->result("return app.share.show(folder)"), "true");
        QCOMPARE(titles(menus.shown.value(1)), QStringList("没有应用可以接收这些内容"));
        QVERIFY(!menus.shown[1].entries[0].enabled);
    }

private:
    /// Programs that write down what they get.
    void makeStandIns()
    {
        Files::createFile(m_folder + "a b.txt", "text");
        Files::makeFolder(m_folder + "usr/bin");
        // Writes the desktop's name and then each argument on a line of its own. Each call
        // replaces what the last one wrote.
        Files::createFile(m_folder + "usr/bin/xdg-email",
            "#!/bin/sh\nprintf '%s\\n' \"$XDG_CURRENT_DESKTOP\" \"$@\" >" + m_folder.toUtf8()
                + "mail\n",
            0755);
        // The listing has an empty line, leading spaces and tabs to test the parsing. A name with
        // "deaf" leaves its input unread, "silent" fails without a word, and "broken" fails with a
        // byte that is not valid UTF-8. Otherwise the arguments come back in brackets, followed by
        // the input: run and "A b" give "[run][A b]".
        Files::createFile(m_folder + "usr/bin/shortcuts",
            "#!/bin/sh\n"
            "case \"$*\" in\n"
            "list) printf 'One\\n\\n  Two\\tHome\\tx\\n'; exit;;\n"
            "*deaf*) exit;;\n"
            "*silent*) exit 4;;\n"
            "*broken*) printf '\\377' >&2; exit 3;;\n"
            "esac\n"
            "printf '[%s]' \"$@\"; cat\n",
            0755);
        const auto entries = m_folder + "share/Thunar/sendto/";
        Files::makeFolder(entries);
        Files::createFile(entries + "beam.desktop",
            "[Desktop Entry]\nType=Application\nName=Beam\nExec=true "
            "%F\nMimeType=text/plain;\n");
        m_path = qgetenv("PATH");
        m_dataHome = qgetenv("XDG_DATA_HOME");
        qputenv("TEVOLTA_SYSTEM_ROOT", m_container->path().toUtf8());
        qputenv("PATH", m_folder.toUtf8() + "usr/bin:" + m_path);
        qputenv("XDG_DATA_HOME", m_folder.toUtf8() + "share");
    }

    std::unique_ptr<TestContainer> m_container;
    std::unique_ptr<RecordingWorkspace> m_workspace;
    std::unique_ptr<PluginSandbox> m_sandbox;
    QString m_folder;
    QByteArray m_path;
    QByteArray m_dataHome;
};

QTEST_MAIN(SharingModulesTest)
#include "SharingModulesTest.moc"
