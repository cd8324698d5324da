/*
 * Fills a test container with desktop entries and checks which of them a stored choice of
 * application or service leads to. The setup points the XDG variables into the container and
 * writes the entries; later slots look them up through OpenWithAppLocator and DesktopEntries. Qt
 * Test runs the slots in the order they are declared, and both the entries and the environment
 * last from one slot to the next. The table of lookups therefore has to come before the terminal
 * test, which adds entries and changes the current desktop.
 */
#include "Core/Data/OpenWithAppLocator.h"

#include "Core/Data/StoredTexts.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Base/Session/DesktopEntries.h"
#include "Tests/Support/GoneShare.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

class OpenWithAppLocatorTest : public QObject {
    Q_OBJECT

    TestContainer m_container;

    // Puts the given lines into the main group and ends with an action group that has its own Name
    // and Exec. A reader that ran on past the second group header would take "Another name" for
    // the application's name, and one of the rows below expects that name to find nothing.
    void addEntry(const QString& file, const QString& lines)
    {
        const auto path = m_container.path(file);
        Files::makeFolder(path.left(path.lastIndexOf('/')));
        Files::replaceContents(path,
            "[Desktop Entry]\nType=Application\n" + lines.toUtf8()
                + "\n[Desktop Action new]\nName=Another name\nExec=true\n");
    }

private Q_SLOTS:
    void initTestCase()
    {
        // The own folder stands for the user's data and the system folder for the shared data.
        // With both variables set, lookups follow the container instead of the entries installed
        // on the machine.
        ProcessEnvironment::setValue("XDG_DATA_HOME", m_container.path("own"));
        ProcessEnvironment::setValue("XDG_DATA_DIRS", m_container.path("system"));

        const QString apps = "system/applications/";
        // NoDisplay keeps an entry out of menus, but the rows still expect this one to be found by
        // name, by translated name and by id.
        addEntry(apps + "org.example.Editor.desktop",
            "Name=Text Editor\nName[zh_CN]=文本编辑器\nName[de]=Texteditor\nExec=sh "
            "%U\nNoDisplay=true");
        // Two layers of escaping are at work. The file holds "a \\$b"; reading the value turns the
        // two backslashes into one, and reading the quoted argument turns \$ into a plain dollar
        // sign, which leaves the argument a $b that texts() expects.
        addEntry(apps + "kde/draw.desktop",
            "Name=Draw\nExec=\"sh\" -c \"a \\\\$b\" --file=%f --title=%c %i");
        // The program must exist and be executable under a name with a space, because an entry
        // whose program is missing is not found. Splitting at the space would leave "my", which is
        // not there.
        Files::createFile(m_container.path("system/my editor"), "", 0700);
        const auto program = m_container.path("system/my");
        addEntry(apps + "quoted.desktop", "Name=Quoted\nExec='" + program + " editor' %F");
        // The file holds two backslashes before the space. Reading the value leaves one, and that
        // one then joins the space to the program's name.
        addEntry(apps + "escaped.desktop", "Name=Escaped\nExec=" + program + "\\\\ editor %F");
        addEntry(apps + "studio-ce.desktop", "Name=Studio Community Edition\nExec=sh %f");
        addEntry(apps + "missing.desktop", "Name=Missing\nExec=no-such-program %f");
        addEntry(apps + "removed.desktop", "Name=Removed\nExec=sh");
        // Same id as the entry in the system folder. The user's folder comes first, so Hidden=true
        // here removes the application even though the system's entry is intact.
        addEntry("own/applications/removed.desktop", "Name=Removed\nExec=sh\nHidden=true");
        // Four terminals compete for the service row. This one comes first by file name, the next
        // is marked NoDisplay and "Foreign" belongs to another desktop, yet the row expects
        // "Console", which names GNOME.
        addEntry(
            apps + "a-xterm.desktop", "Name=XTerm\nExec=sh\nCategories=System;TerminalEmulator;");
        addEntry(apps + "hidden.desktop",
            "Name=Drop-down\nExec=sh\nCategories=TerminalEmulator;\nNoDisplay=true");
        // The variable is a list separated by colons, so OnlyShowIn=GNOME has to match its second
        // part.
        ProcessEnvironment::setValue("XDG_CURRENT_DESKTOP", "ubuntu:GNOME");
        addEntry(apps + "other.desktop",
            "Name=Foreign\nExec=sh\nCategories=TerminalEmulator;\nOnlyShowIn=XFCE;");
        addEntry(apps + "terminal.desktop",
            "Name=Console\nExec=sh\nCategories=TerminalEmulator;\nOnlyShowIn=GNOME;Unity;");
        addEntry(apps + "share.desktop", QStringLiteral("Name=Far Away\nExec=") + fileOnShare);
        addEntry(
            apps + "picture.desktop", QStringLiteral("Name=Picture\nExec=sh\nIcon=") + fileOnShare);
        // These two are complete entries with a program that exists. Only their place in a trash
        // folder can make the lookup refuse them.
        addEntry(".Trash-1000/files/old.desktop", "Name=Old\nExec=sh");
        addEntry("own/Trash/files/old.desktop", "Name=Old\nExec=sh");
    }

    // Runs after the last test, so the share stays gone for the program row and for the icon
    // check.
    void cleanupTestCase() { serverIsBack.give(true); }

    void applications_data()
    {
        QTest::addColumn<QString>("openType");
        QTest::addColumn<QString>("target");
        QTest::addColumn<QString>("found");
        // An empty open type stands for none at all, and an empty result means that nothing may be
        // found.
        const auto row
            = [](const char* name, const QString& openType, const QString& target,
                  const QString& found) { QTest::newRow(name) << openType << target << found; };
        const QString apps = "system/applications/";
        row("name", "app_name", "Text Editor", apps + "org.example.Editor.desktop");
        row("name in the user's language", "", "文本编辑器", apps + "org.example.Editor.desktop");
        row("name in another language", "", "Texteditor", apps + "org.example.Editor.desktop");
        row("id instead of a name", "app_name", "org.example.Editor",
            apps + "org.example.Editor.desktop");
        row("name in any case", "app_name", "text editor", apps + "org.example.Editor.desktop");
        row("end of the id", "app_name", "editor", apps + "org.example.Editor.desktop");
        row("edition of the application", "app_name", "Studio", apps + "studio-ce.desktop");
        // "Text" must not find "Text Editor", although "Studio" finds "Studio Community Edition"
        // in the row before it. A shared beginning is not enough.
        row("beginning of another name", "app_name", "Text", "");
        row("name of an action inside", "app_name", "Another name", "");
        row("id", "bundle_id", "org.example.Editor", apps + "org.example.Editor.desktop");
        // The id of an entry in a subfolder has a dash for each slash, so kde/draw.desktop becomes
        // kde-draw.desktop. The ending may be given, as here, or left out, as in the row above.
        row("id in a nested folder", "bundle_id", "kde-draw.desktop", apps + "kde/draw.desktop");
        row("program with a space, quoted", "bundle_id", "quoted", apps + "quoted.desktop");
        row("program with a space, escaped", "bundle_id", "escaped", apps + "escaped.desktop");
        row("missing program", "bundle_id", "missing", "");
        row("program on a share that is gone", "app_name", "Far Away", apps + "share.desktop");
        row("switched off by the user", "app_name", "Removed", "");
        row("terminal", "service", "New Terminal at Folder", apps + "terminal.desktop");
        row("foreign terminal", "service", "New iTerm2 Window Here", "");
        row("unknown service", "service", "Text Editor", "");
        row("path", "app_path", apps + "terminal.desktop", apps + "terminal.desktop");
        row("path with a missing program", "app_path", apps + "missing.desktop", "");
        row("path of another file", "app_path", "/etc/passwd", "");
        // The spaces or line ends around a path are dropped, and a path is accepted even where the
        // type announces a name.
        row("path instead of a name, and a space", "app_name", "/bin/true ", "/bin/true");
        row("path as Xfce's desktop copies it", "app_name", "file:///bin/true\r\n", "/bin/true");
        row("missing path", "app_path", "/no/such/file", "");
        row("in the trash", "app_path", ".Trash-1000/files/old.desktop", "");
        row("in the user's trash", "app_path", "own/Trash/files/old.desktop", "");
    }
    void applications()
    {
        QFETCH(QString, openType);
        QFETCH(QString, target);
        QFETCH(QString, found);
        // Rows are written before the container's place is known to them, so relative paths are
        // completed here. Empty and absolute ones pass unchanged, which keeps "" as the sign for
        // no result.
        const auto inContainer = [this](const QString& path) {
            return path.isEmpty() || path.startsWith('/') ? path : m_container.path(path);
        };
        // Only for this type is the target a path within the container. Completing the others
        // would turn a name such as "Text Editor" into a path.
        if (openType == OpenType::appPath)
            target = inContainer(target);
        QCOMPARE(OpenWithAppLocator::applicationURL(
                     openType.isEmpty() ? std::nullopt : std::optional(openType), target)
                     .value_or(QString()),
            inContainer(found));
    }

    /// Cinnamon uses the terminal of GNOME, which hides itself in other desktops.
    void terminalIsTheOneInTheSettings()
    {
        // With the keyfile backend, GSettings reads glib-2.0/settings/keyfile below
        // XDG_CONFIG_HOME, so the choice of terminal comes from the file written here and not from
        // the user's desktop.
        ProcessEnvironment::setValue("GSETTINGS_BACKEND", "keyfile");
        ProcessEnvironment::setValue("GSETTINGS_SCHEMA_DIR", "/usr/share/glib-2.0/schemas");
        ProcessEnvironment::setValue("XDG_CONFIG_HOME", m_container.path("settings"));
        Files::makeFolder(m_container.path("settings/glib-2.0/settings"));
        Files::replaceContents(m_container.path("settings/glib-2.0/settings/keyfile"),
            "[org/gnome/desktop/applications/terminal]\nexec='env'\n");
        const QString apps = "system/applications/";
        // Shares the program env with the chosen entry but adds an argument. The setting says just
        // env, so the entry without arguments has to win.
        addEntry(apps + "chosen-settings.desktop",
            "Name=Settings\nExec=env --settings\nCategories=TerminalEmulator;");
        addEntry(apps + "chosen.desktop",
            "Name=Chosen\nExec=env\nCategories=TerminalEmulator;\nOnlyShowIn=XFCE;");
        const auto terminal = [] {
            return OpenWithAppLocator::applicationURL(OpenType::service, "New Terminal at Folder")
                .value_or(QString());
        };
        // The desktop is still ubuntu:GNOME here, so the entry is found in spite of its
        // OnlyShowIn=XFCE: the setting outweighs that restriction.
        QCOMPARE(terminal(), m_container.path(apps + "chosen.desktop"));

        // Xfce has an entry for it.
        ProcessEnvironment::setValue("XDG_CURRENT_DESKTOP", "XFCE");
        const auto entry = apps + "xfce4-terminal-emulator.desktop";
        // Has no Categories line, so it can't be found as one terminal among others. It has to win
        // by its id, although the setting still names env.
        addEntry(entry, "Name=Terminal Emulator\nExec=env\nOnlyShowIn=XFCE;");
        QCOMPARE(terminal(), m_container.path(entry));
    }

    /// Whoever shows it would wait for the server.
    void pictureOnAShareThatIsGone()
    {
        QCOMPARE(DesktopEntries::withId("picture")->icon, QString());
    }

    void texts()
    {
        QCOMPARE(OpenWithAppLocator::displayName("app_path", "/x/My App.desktop"), "My App");
        QCOMPARE(OpenWithAppLocator::displayName("service", "New iTerm2 Window Here"), "iTerm2");
        QCOMPARE(OpenWithAppLocator::displayName("service", "Other"), "Other");
        // --file=%f takes the first file and the second follows as an argument of its own. %c
        // becomes the name Draw, and %i disappears because the entry has no icon.
        const QStringList command { "sh", "-c", "a $b", "--file=/file", "/other", "--title=Draw" };
        QCOMPARE(DesktopEntries::withId("kde-draw")->command({ "/file", "/other" }), command);
    }
};

// The class is declared in a source file, so the moc output has to be included below it.
QTEST_GUILESS_MAIN(OpenWithAppLocatorTest)
#include "OpenWithAppLocatorTest.moc"
