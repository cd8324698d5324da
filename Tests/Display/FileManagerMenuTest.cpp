#include "Core/Data/MenuManager.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Session/RunningApplications.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Desktop/Input/Pasteboard.h"
#include "Platform/Desktop/Programs/FileManagerProgram.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/OwnFileManager.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <QDBusConnection>
#include <QProcess>
#include <QScopeGuard>
#include <QStandardPaths>
#include <QTest>

using DesktopUser::activateWindow;
using DesktopUser::press;
using DesktopUser::type;

namespace {

const QString application = "net.brenlow.Tevolta.pro";
const QString extension = "net.brenlow.Tevolta.pro.FinderSync";

/// A menu that was opened too early stays as it is, so the first ones are soon given up.
constexpr int attempts = 7;
int timeForMenu(int attempt) { return 500 << attempt; }

QStringList lines(const QString& path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? pathText(file.readAll()).split('\n', Qt::SkipEmptyParts)
                                          : QStringList();
}

/// The list of recent files, as a program leaves it that has opened this one.
QByteArray recentFiles(const QString& path)
{
    return "<xbel version='1.0' xmlns:mime='http://www.freedesktop.org/standards/shared-mime-info'"
           " xmlns:bookmark='http://www.freedesktop.org/standards/desktop-bookmarks'>"
           "<bookmark href='"
        + QUrl::fromLocalFile(path).toEncoded()
        + "'><info><metadata owner='http://freedesktop.org'><mime:mime-type type='text/plain'/>"
          "<bookmark:applications><bookmark:application name='Editor' exec='editor' count='1'/>"
          "</bookmark:applications></metadata></info></bookmark></xbel>";
}

}

/// The whole road: a key press in a file manager, its menu, the extension, the application, a
/// script.
class FileManagerMenuTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        makeBundle();
        QVERIFY(QDir().mkpath(m_files) && QDir().mkpath(m_elsewhere));
        for (const auto& name : { m_name, QString("c.txt") })
            Files::createFile(m_files + '/' + name, {});

        Files::createFile(qEnvironmentVariable("XDG_DATA_HOME") + "/recently-used.xbel",
            recentFiles(m_files + "/c.txt"));

        m_item.scriptType = "bash";
        m_item.scriptContent = "printf '%s\\n' \"$PWD\" \"$@\" > '" + m_output + "'";
        m_item.notifyType = NotifyType::none;
        // So it stands in the menus of files and folders.
        m_item.showOnFiles = false;
        m_item.showOnFolders = false;
        m_item = MenuManager::shared().save(m_item);

        QVERIFY(
            run(m_bundle + "/Library/LaunchServices/pluginkit", { "-e", "use", "-i", extension }));
        QVERIFY(QDBusConnection::sessionBus().connect(extension, {},
            "org.freedesktop.DBus.Properties", "PropertiesChanged", this, SLOT(hearOfNewMenu())));
    }

    void cleanup() { QVERIFY(m_fileManager.quit()); }

    void cleanupTestCase()
    {
        for (const auto process : RunningApplications::shared().processes(application))
            kill(static_cast<pid_t>(process), SIGTERM);
        // Qt can't remove a file with such a name.
        Files::remove(m_files + '/' + m_name);
    }

    void chosenEntryRuns_data()
    {
        QTest::addColumn<QString>("accessibleName");
        QTest::addColumn<QString>("folderApplication");
        QTest::addColumn<QStringList>("keysToSelectNothing");
        const QStringList invertAll { "ctrl+a", "ctrl+shift+i" };
        // clang-format off
        QTest::newRow("thunar") << "thunar" << "thunar.desktop" << QStringList { "Home", "ctrl+space" };
        QTest::newRow("nautilus") << "org.gnome.Nautilus" << "org.gnome.Nautilus.desktop" << invertAll;
        QTest::newRow("nemo") << "nemo" << "nemo.desktop" << invertAll;
        QTest::newRow("caja") << "caja" << "caja-folder-handler.desktop" << invertAll;
        // clang-format on
    }
    void chosenEntryRuns()
    {
        QFETCH(QString, accessibleName);
        QFETCH(QString, folderApplication);
        QFETCH(QStringList, keysToSelectNothing);
        const QString program = QTest::currentDataTag();
        if (QStandardPaths::findExecutable(program).isEmpty())
            QSKIP("It isn't installed.");
        QVERIFY(run("gio", { "mime", "inode/directory", folderApplication }));
        // Otherwise its files don't get the keys.
        m_fileManager.start(program,
            program == "nautilus" ? QStringList { "--select", m_files + "/c.txt" }
                                  : QStringList { m_files });
        // The bus knows it before it has loaded its libraries.
        auto& fileManager = FileManagerProgram::real();
        QTRY_VERIFY(fileManager.lacks("another.so"));
        QVERIFY(!fileManager.lacks("tevolta-menu.so"));
        QVERIFY(activateWindow("^files"));
        // On a busy machine the files may not be there yet, or the menu comes without our entries.
        const auto runsOn = [&](
                                const QStringList& expected, const QStringList& keys,
                                const std::function<void()>& meanwhile = [] {},
                                const std::function<void()>& prepare = [] {}) {
            for (int attempt = 0; attempt < attempts; ++attempt) {
                QFile::remove(m_output);
                prepare();
                press(keys + QStringList { "Menu" });
                meanwhile();
                if (!DesktopUser::choose(accessibleName, m_item.title, timeForMenu(attempt)))
                    press({ "Escape" });
                else if (comesTrue([&] { return !lines(m_output).isEmpty(); })
                    && lines(m_output) == expected)
                    return true;
            }
            return false;
        };

        QVERIFY(runsOn({ m_files, m_files + '/' + m_name, m_files + "/c.txt" }, { "ctrl+a" }));
        QVERIFY(runsOn({ m_files }, keysToSelectNothing));
        if (program == "nautilus") {
            Workspace::real().selectWhereShown({ m_files + "/c.txt" }, [] { return true; });
            QVERIFY(runsOn({ m_files, m_files + "/c.txt" }, {}));
            // As when something has been pasted.
            const auto selectAnother = [&] {
                Workspace::real().selectWhereShown({ m_files + '/' + m_name }, [] { return true; });
                QTest::qWait(2000);
            };
            QVERIFY(runsOn({ m_files, m_files + "/c.txt" }, { "End" }, selectAnother));
        } else if (program == "thunar") {
            Workspace::real().reveal({ m_files + '/' + m_name, m_files + "/c.txt" });
            QVERIFY(runsOn({ m_files, m_files + '/' + m_name, m_files + "/c.txt" }, {}));
            QCOMPARE(DesktopUser::xdotool({ "search", "--name", "^files" }).split('\n').size(), 1);
            const QStringList others { m_elsewhere + "/1", m_elsewhere + "/2" };
            for (const auto& path : others)
                Files::createFile(path, {});
            Workspace::real().reveal(others);
            QVERIFY(activateWindow("^elsewhere"));
            QVERIFY(runsOn(QStringList { m_elsewhere } + others, {}));
            press({ "ctrl+w" });
            QVERIFY(activateWindow("^files"));
        } else {
            // They get the file from this process, which answers when the menu is open already, and
            // then select it.
            const auto answer = [] { QTest::qWait(2000); };
            const auto cut = [&] {
                QFile::remove(m_files + "/pasted");
                Files::replaceContents(m_elsewhere + "/pasted", {});
                Pasteboard::real().setCutFiles({ m_elsewhere + "/pasted" });
                // Caja may leave it unselected, and then goes on doing so until it has read anew.
                press({ "F5" });
                answer();
            };
            QVERIFY(runsOn({ m_files, m_files + '/' + m_name }, { "Home", "ctrl+v" }, answer, cut));
            // The next paste would look for it once more.
            QTRY_VERIFY(!Pasteboard::real().isOurs());
            Files::remove(m_files + "/pasted");
        }

        const auto isShown = [&](const QString& folder) {
            std::optional<std::optional<bool>> told;
            fileManager.askForFolder(folder, DesktopWindows::real().activeWindow().value_or(0),
                [&](std::optional<bool> isShown) { told = isShown; });
            return QTest::qWaitFor([&] { return told.has_value(); }, patience) ? *told
                                                                               : std::nullopt;
        };
        const bool tellsFolders = program == "thunar" || program == "nautilus";
        QTRY_COMPARE(isShown(m_files), tellsFolders ? std::optional(true) : std::nullopt);
        QTRY_COMPARE(isShown(m_elsewhere), tellsFolders ? std::optional(false) : std::nullopt);

        const auto rename = [&](const QString& title) {
            changeMenu([&] {
                m_item.title = title;
                m_item = MenuManager::shared().save(m_item);
            });
        };
        if (program == "nemo" || program == "caja") {
            rename(QString(30, 'a') + QString(30, 'b'));
            const auto isWhole = [&] {
                press({ "Escape", "Menu" });
                return DesktopUser::sees(
                    accessibleName, QString(19, 'a') + u'…' + QString(19, 'b'), 2000);
            };
            QTRY_VERIFY(isWhole());
            press({ "Escape" });
        }
        rename("Note it in " + program);
        QVERIFY(runsOn({ m_files }, keysToSelectNothing));
        QVERIFY(program != "nautilus" || opensEachOfTwoSubmenus(accessibleName));
        QCOMPARE(RunningApplications::shared().processes(application).size(), 1);
    }

    /// "Recent" shows them under addresses of its own. Nautilus has the same library as Nemo.
    void recentFileIsGivenAsItself_data()
    {
        QTest::addColumn<QString>("program");
        QTest::newRow("thunar") << "thunar";
        QTest::newRow("nemo") << "nemo";
    }
    void recentFileIsGivenAsItself()
    {
        QFETCH(QString, program);
        if (QStandardPaths::findExecutable(program).isEmpty())
            QSKIP("It isn't installed.");
        if (!run("gio", { "info", "recent:///" }))
            QSKIP("This machine has no such list.");
        QFile::remove(m_output);
        m_fileManager.start(program, { "recent:///" });
        // The service behind it gives the title, in its own language.
        QVERIFY(activateWindow("^(Recent|最近)"));
        const auto runs = [&] {
            press({ "ctrl+a", "Menu" });
            if (!DesktopUser::choose(program, m_item.title, 2000)) {
                press({ "Escape" });
                return false;
            }
            return comesTrue([&] { return !lines(m_output).isEmpty(); });
        };
        QTRY_VERIFY(runs());
        QCOMPARE(lines(m_output), QStringList({ m_files, m_files + "/c.txt" }));
    }

    /// Thunar asks for the menu on its main thread, at key presses too.
    void hangingExtensionHoldsNothingUp()
    {
        if (QStandardPaths::findExecutable("thunar").isEmpty())
            QSKIP("It isn't installed.");
        m_fileManager.start("thunar", { m_files });
        QVERIFY(activateWindow("files - Thunar"));
        QTRY_VERIFY(SessionService::process(extension));
        const auto process = static_cast<pid_t>(SessionService::process(extension).value_or(0));
        QVERIFY(process);
        kill(process, SIGSTOP);

        press({ "Menu", "Up", "Return" });
        const bool hasOwnMenu = activateWindow("Properties");
        press({ "Escape" });
        activateWindow("files - Thunar");
        // With half a second for each letter this would take far longer.
        QElapsedTimer time;
        time.start();
        press({ "ctrl+l" });
        type(m_elsewhere);
        press({ "Return" });
        const bool hasTyped = activateWindow("elsewhere - Thunar");
        const auto needed = time.elapsed();

        kill(process, SIGCONT);
        QVERIFY(hasOwnMenu);
        QVERIFY(hasTyped);
        QVERIFY2(needed < m_elsewhere.size() * 400, qPrintable(QString::number(needed)));
    }

    /// Nothing may be done to the home folder or a disk, whose icons stand beside the files.
    void onXfcesDesktopOnlyFilesCanBeSelected()
    {
        if (QStandardPaths::findExecutable("xfdesktop").isEmpty())
            QSKIP("It isn't installed.");
        m_item.showOnFolders = true;
        m_item = MenuManager::shared().save(m_item);
        const auto home = m_folder.filePath("home");
        const auto folder = home + "/Desktop";
        QStringList passed { folder };
        for (const auto* name : { "/1", "/2", "/3", "/4", "/10" }) {
            Files::makeFolder(folder + name);
            passed << folder + name;
        }
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("HOME", home);
        QVERIFY(DesktopUser::hideTrashOfXfce());
        QProcess desktop;
        desktop.setProcessEnvironment(environment);
        desktop.start("xfdesktop", QStringList());
        const auto end = qScopeGuard([&] {
            desktop.terminate();
            desktop.waitForFinished();
        });

        // Before that a click would open the menu of the window manager.
        QTRY_VERIFY(DesktopUser::desktopProcess());

        // One below the other: file system, home folder, and the others in any order.
        QStringList offers;
        for (const auto* height : { "45", "155", "265" }) {
            const auto isOpen = [&] {
                DesktopUser::xdotool({ "mousemove", "70", height, "click", "3" });
                return DesktopUser::sees("xfdesktop", "Applications", 1000);
            };
            QTRY_VERIFY(isOpen());
            offers << (DesktopUser::sees("xfdesktop", m_item.title, 0) ? "offered" : "");
            press({ "Escape" });
        }
        QCOMPARE(offers, QStringList({ "", "", "offered" }));

        // The desktop goes on naming the entries of closed menus.
        m_item.title = "Note all";
        m_item = MenuManager::shared().save(m_item);
        const auto isChosen = [&] {
            press({ "Escape" });
            DesktopUser::xdotool({ "mousemove", "200", "230", "mousedown", "1", "mousemove", "100",
                "500", "mousemove", "20", "780", "mouseup", "1" });
            press({ "Menu" });
            return DesktopUser::choose("xfdesktop", m_item.title, 2000);
        };
        QTRY_VERIFY(isChosen());
        QTRY_COMPARE(lines(m_output), passed);
    }

public Q_SLOTS:
    void hearOfNewMenu() { m_isMenuNew = true; }

private:
    /// Ends when the file manager hears of the change, too.
    void changeMenu(const std::function<void()>& change)
    {
        m_isMenuNew = false;
        change();
        QTRY_VERIFY(m_isMenuNew);
    }

    /// A copy of the build's bundle in which a program without windows plays the application.
    void makeBundle()
    {
        const auto built = qEnvironmentVariable("TEVOLTA_BUNDLE");
        QVERIFY(QDir().mkpath(QFileInfo(m_bundle).path()));
        QVERIFY(run("cp", { "-r", built, m_bundle }));
        const auto program = m_bundle + "/Linux/Tevolta_Pro";
        QFile::remove(program);
        QVERIFY(
            QFile::copy(QCoreApplication::applicationDirPath() + "/trial-application", program));
    }

    /// GTK 4 tells them apart by their titles.
    bool opensEachOfTwoSubmenus(const QString& accessibleName)
    {
        const auto addSubmenu = [](const MenuItem& parent) {
            MenuItem submenu("Same", ActionType::submenu);
            submenu.sortOrder = 1000;
            submenu.parentMenuId = parent.id;
            return MenuManager::shared().save(submenu);
        };
        const auto addEntry = [&](const QString& name, const MenuItem& submenu) {
            auto entry = m_item;
            entry.id.reset();
            entry.title = name;
            entry.parentMenuId = submenu.id;
            entry.scriptContent = "echo " + name + " > '" + m_output + "'";
            return MenuManager::shared().save(entry);
        };
        MenuItem second;
        changeMenu([&] {
            addEntry("first", addSubmenu({}));
            second = addSubmenu({});
            addEntry("second", second);
        });
        // What lies below the pointer would be marked.
        DesktopUser::xdotool({ "mousemove", "0", "0" });
        // The menu ends with them and one entry of the file manager.
        const auto opens
            = [&](const QString& name, const QStringList& keys, const QString& menuKey = "Menu") {
                  for (int attempt = 0; attempt < attempts; ++attempt) {
                      QFile::remove(m_output);
                      press({ "End", menuKey });
                      if (DesktopUser::sees(accessibleName, name, timeForMenu(attempt))) {
                          press(keys);
                          if (menuKey == "Menu") {
                              // The open menu keeps the keys.
                              run("touch", { m_files + "/c.txt" });
                              QTest::qWait(1000);
                          }
                          press({ "Return", "Down", "Return" });
                          if (QTest::qWaitFor([&] { return !lines(m_output).isEmpty(); }, 5000))
                              return lines(m_output) == QStringList(name);
                      }
                      press({ "Escape", "Escape" });
                  }
                  return false;
              };
        if (!opens("first", { "Up", "Up", "Up" }) || !opens("second", { "Up", "Up" }))
            return false;

        // The menu in the path bar keeps submenus of submenus.
        MenuItem inner;
        MenuItem old;
        changeMenu([&] {
            inner = addSubmenu(second);
            old = addEntry("old", inner);
        });
        const QStringList toInner { "Up", "Up", "Return", "Up" };
        if (!opens("old", toInner))
            return false;
        changeMenu([&] {
            MenuManager::shared().remove(*old.id);
            addEntry("new", inner);
        });
        return opens("new", toInner, "F10");
    }

    TestContainer m_container;
    QTemporaryDir m_folder;
    SessionBus m_bus { m_folder.filePath("data") };
    const QString m_bundle = m_folder.filePath("Trial.app/Contents");
    const QString m_files = m_folder.filePath("files");
    // Old archives bring names that aren't UTF-8.
    const QString m_name = pathText("a b\xfc.txt");
    const QString m_elsewhere = m_folder.filePath("a folder with a name of some length/elsewhere");
    const QString m_output = m_folder.filePath("output");
    OwnFileManager m_fileManager { m_folder.filePath("home") };
    bool m_isMenuNew = false;
    MenuItem m_item { "Note it", ActionType::script };
};

QTEST_MAIN(FileManagerMenuTest)
#include "FileManagerMenuTest.moc"
