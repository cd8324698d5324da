/*
 * Tests the service that takes middle and right clicks on the file manager's windows and the
 * desktop and shows a menu for what is selected there. A test builds a Session, which is a made-up
 * desktop with scripted menus and clipboard, tells it what a window would copy, and presses a
 * button. Whether the press is swallowed is known at once. Menus, copying and clicks handed back
 * come later from the event loop, so they are awaited with the QTRY macros. Menu items and the
 * home folder serve the whole run, so a test that adds an item or moves a folder undoes it.
 */
#include "App/Menus/GlobalContextMenuService.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/PreferencesManager.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Tests/Support/GoneShare.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedMenus.h"
#include "Tests/Support/ScriptedPasteboard.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/TestContainer.h"

#include <QDir>
#include <QTemporaryDir>
#include <QTest>
#include <QUrl>
#include <SQLiteCpp/SQLiteCpp.h>

using namespace std::chrono_literals;
using Position = SystemMenuPosition;
using Kind = DesktopWindows::Window::Kind;

namespace {

// X11 counts the buttons from the left, so the wheel button is 2 and the right one 3.
constexpr int middle = 2;
constexpr int right = 3;

// The windows of the tests, and a point in each that no other covers.
constexpr quint32 editor = 1;
constexpr quint32 folder = 2;
constexpr quint32 otherFolder = 3;
constexpr quint32 panel = 4;
constexpr quint32 palette = 5;
constexpr quint32 desktopWindow = 9;
const QHash<quint32, QPoint> points { { editor, { 50, 50 } }, { folder, { 450, 300 } },
    { otherFolder, { 900, 300 } }, { panel, { 600, 780 } }, { palette, { 650, 450 } },
    { desktopWindow, { 600, 700 } } };

// Builds a text/uri-list: encoded file addresses with CRLF between them and none after the last.
// Encoding keeps odd names whole: a blank at the end becomes %20, a tab %09 and a percent sign
// %25. An empty list of paths gives an empty array.
QByteArray addresses(const QStringList& paths)
{
    QByteArrayList lines;
    for (const auto& path : paths)
        lines.append(QUrl::fromLocalFile(path).toEncoded());
    return lines.join("\r\n");
}

/// The user's desktop and the service that watches it.
struct Session {
    // By default only right clicks are watched and the system entry stands at the bottom.
    // updateSettings also stores what it gets, so a new Session replaces the settings that an
    // earlier test has left in the database.
    explicit Session(
        bool watchesMiddle = false, bool watchesRight = true, Position position = Position::Bottom)
    {
        // The order is from front to back: the palette covers a corner of the folder, and the
        // desktop lies under everything. The desktop has to stay last, because
        // showsNewItemsWhereTheyAreSeen takes it away with removeLast. Editor and palette share
        // the number 2, the two folders share 3, and the desktop has a number of its own although
        // its program is the same.
        desktop.windows = { { panel, Kind::Panel, { 0, 770, 1280, 30 }, 1, "xfce4-panel.desktop" },
            { palette, Kind::Other, { 600, 400, 100, 100 }, 2, "editor.desktop" },
            { editor, Kind::Ordinary, { 0, 0, 300, 400 }, 2, "editor.desktop" },
            { folder, Kind::Ordinary, { 300, 100, 400, 400 }, 3, "thunar.desktop" },
            { otherFolder, Kind::Ordinary, { 720, 100, 400, 400 }, 3, "thunar.desktop" },
            { desktopWindow, Kind::Desktop, { 0, 0, 1280, 800 }, 4, "thunar.desktop" } };
        desktop.active = folder;
        service.updateSettings(watchesMiddle, watchesRight, position);
    }

    // Presses at the window's point and tells whether the press was kept from the program below. A
    // window without an entry in points would be pressed at (0, 0), which is inside the editor.
    bool swallows(int button, quint32 window)
    {
        return desktop.press(button, points[window]) == PointerTap::Answer::Swallow;
    }

    GrantedPrivacy privacy;
    ScriptedPasteboard pasteboard;
    ScriptedDesktop desktop;
    ScriptedMenus menus;
    // Last, so that it is built after the scripted parts and destroyed before them. It would
    // otherwise outlive the desktop, clipboard and menus that it works with.
    GlobalContextMenuService service;
};

}

class GlobalContextMenuServiceTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // Leaves a single menu item, which fits files and folders alike. With it a selected file is
    // enough to get a menu, and buildsTheMenu can rely on it being the first one stored.
    void initTestCase()
    {
        // The user's folders, the desktop's among them.
        qputenv("HOME", m_folder.path().toLocal8Bit());
        // The folder is looked up only after HOME has changed, so that it is made in the temporary
        // folder and not in the home of whoever runs the tests.
        QVERIFY(QDir().mkpath(standardFolder(StandardFolder::Desktop)));
        TestContainer::emptyMenus();
        MenuItem copyPath("Copy Path", ActionType::builtin);
        copyPath.actionTarget = "copy_path";
        copyPath.showOnFiles = true;
        copyPath.showOnFolders = true;
        MenuManager::shared().save(copyPath);
    }
    void cleanupTestCase() { serverIsBack.give(true); }

    void takesClicksThatConcernTheFileManager_data()
    {
        QTest::addColumn<int>("button");
        QTest::addColumn<quint32>("window");
        QTest::addColumn<quint32>("active");
        QTest::addColumn<bool>("isTaken");
        QTest::addColumn<quint32>("activated");

        // No window has the number 0. In the last column it means that no window may be brought to
        // the front, which the test turns into an empty list.
        constexpr quint32 none = 0;
        QTest::newRow("folder in front") << right << folder << folder << true << none;
        QTest::newRow("another folder") << right << otherFolder << folder << true << otherFolder;
        // A folder may be clicked while another program is active, and comes to the front first.
        // The desktop below is treated differently: with the editor active, its clicks are left
        // alone.
        QTest::newRow("folder behind") << right << folder << editor << true << folder;
        QTest::newRow("other program") << right << editor << editor << false << none;
        // The palette's point (650, 450) is also within the folder, which reaches from (300, 100)
        // to (700, 500). The window in front has to decide, not just any file manager's window at
        // that place.
        QTest::newRow("other program's palette in front of a folder")
            << right << palette << editor << false << none;
        QTest::newRow("desktop behind a program")
            << right << desktopWindow << editor << false << none;
        QTest::newRow("desktop") << right << desktopWindow << folder << true << desktopWindow;
        QTest::newRow("desktop in front")
            << right << desktopWindow << desktopWindow << true << none;
        QTest::newRow("other program behind a folder")
            << right << editor << folder << false << none;
        QTest::newRow("panel") << right << panel << folder << false << none;
        QTest::newRow("middle button is off") << middle << folder << folder << false << none;
    }

    void takesClicksThatConcernTheFileManager()
    {
        QFETCH(int, button);
        QFETCH(quint32, window);
        QFETCH(quint32, active);
        QFETCH(bool, isTaken);
        QFETCH(quint32, activated);

        Session session;
        // The constructor has made the folder active, so this has to come after it.
        session.desktop.active = active;
        QCOMPARE(session.swallows(button, window), isTaken);
        // Compared without waiting: the window must have been activated by the time the press is
        // answered.
        QCOMPARE(session.desktop.activated, activated ? QList { activated } : QList<quint32>());
    }

    void followsItsSettings()
    {
        Session session;
        session.service.updateSettings(true, false, Position::None);
        QCOMPARE(session.desktop.watchedButtons, QList { middle });
        session.service.updateSettings(true, true, Position::Top);
        QCOMPARE(session.desktop.watchedButtons, (QList { middle, right }));
        QVERIFY(session.service.setup());
        // A new service reads its settings from the database, so this shows that the position was
        // stored and not just kept in the first service.
        QCOMPARE(GlobalContextMenuService().settings().systemMenuPosition, Position::Top);
        const auto setReadOnly = [](bool isReadOnly) {
            AppDatabase::shared().read([&](SQLite::Database& database) {
                return database.exec(
                    isReadOnly ? "PRAGMA query_only = 1" : "PRAGMA query_only = 0");
            });
        };
        // With query_only SQLite refuses to write. Settings that can't be stored must not take
        // effect either, so the middle button is still watched below although it was to be
        // switched off.
        setReadOnly(true);
        session.service.updateSettings(false, true, Position::Top);
        // Comes before the check, because a failing QCOMPARE leaves the function at once and later
        // tests would find a database they can't write to.
        setReadOnly(false);
        QCOMPARE(session.desktop.watchedButtons, (QList { middle, right }));

        // A stored position that isn't known counts as Bottom.
        PreferencesManager::shared().setString("accessibility.systemMenu.position", "left");
        QCOMPARE(GlobalContextMenuService().settings().systemMenuPosition, Position::Bottom);
        session.service.updateSettings(false, false, Position::None);
        QVERIFY(session.desktop.watchedButtons.isEmpty());
        // With no button to watch there is nothing to set up, and setup says false. The same
        // answer is expected below when the desktop can't start watching, and when access isn't
        // granted.
        QVERIFY(!session.service.setup());

        session.desktop.canStart = false;
        session.service.updateSettings(true, true, Position::Top);
        QVERIFY(!session.service.setup());
        // Put back first, so that the missing permission is the only reason left for the next
        // failure.
        session.desktop.canStart = true;
        session.privacy.isAccessible.setValue(false);
        QVERIFY(!session.service.setup());
    }

    void servesOneClickAtATime()
    {
        Session session;
        // A press while the menu is open is swallowed too, but must not open a second menu. The
        // same goes for the second press below, which comes before the first menu has appeared.
        session.menus.whileOpen = [&] { QVERIFY(session.swallows(right, folder)); };
        session.desktop.selections[folder] = { { { "text/uri-list", addresses({ "/" }) } } };
        QVERIFY(session.swallows(right, folder));
        QVERIFY(session.swallows(right, folder));
        QTRY_COMPARE(session.menus.shown.size(), 1);
        // Otherwise the next menu would press again while it is open.
        session.menus.whileOpen = {};

        // The service must recover from this: the next press is taken as before and brings the
        // second menu.
        session.desktop.switchOffTap();
        QVERIFY(session.swallows(right, folder));
        QTRY_COMPARE(session.menus.shown.size(), 2);
    }

    void knowsWhatWasClicked_data()
    {
        QTest::addColumn<QString>("type");
        QTest::addColumn<QByteArray>("contents");
        QTest::addColumn<quint32>("window");
        QTest::addColumn<QString>("header");
        QTest::addColumn<QStringList>("selection");

        const auto one = file("one.txt");
        const auto odd = file("it's %d\tand more ");
        const auto blank = file("blank ");
        const QStringList several { one, file("b"), file("c"), file("d") };
        const auto desktop = standardFolder(StandardFolder::Desktop);
        const QString list = "text/uri-list";

        QTest::newRow("addresses")
            << list << addresses({ one, odd }) << folder << "已选：one.txt, it's %d\tand more "
            << QStringList { one, odd };
        // The second address is that of one.txtgone, which was never made. It is dropped from both
        // the header and the selection.
        QTest::newRow("what has gone") << list << addresses({ one, one + "gone" }) << folder
                                       << "已选：one.txt" << QStringList { one };
        // A file whose server doesn't answer stays in the selection, unlike one that is known to
        // have gone.
        QTest::newRow("on a share that is gone") << list << addresses({ fileOnShare }) << folder
                                                 << "已选：run.sh" << QStringList { fileOnShare };
        // Three names are shown, then the number of all items, not of the remaining ones: a, b and
        // c of four files end with 4.
        QTest::newRow("many") << list << addresses(several) << folder
                              << "已选：one.txt, b, c 等 4 项" << several;
        const QStringList scans { file("成都日报社资料室馆藏 1998年8月长江抗洪抢险系列报道 第一版"),
            file("成都日报社资料室馆藏 1998年8月长江抗洪抢险系列报道 第二版") };
        // Names this long leave room for just the first, although there are only two. The number
        // still counts both.
        QTest::newRow("long names")
            << list << addresses(scans) << folder
            << "已选：" + QFileInfo(scans.first()).fileName() + " 等 2 项" << scans;
        // This format starts with a line that says copy or cut. That line must not be taken for a
        // path.
        QTest::newRow("a file manager's own list")
            << "x-special/gnome-copied-files"
            << "copy\n" + addresses({ one }) << folder << "已选：one.txt" << QStringList { one };
        QTest::newRow("second window") << list << addresses({ blank }) << otherFolder
                                       << "已选：blank " << QStringList { blank };
        // The root has no file name, so the header shows its path.
        QTest::newRow("root") << list << addresses({ "/" }) << folder << "已选：/"
                              << QStringList { "/" };
        // On the desktop window, the address of the desktop's own folder means that no icon is
        // selected. The header then names the place instead of a selection, and the empty list
        // makes the test skip the clipboard.
        QTest::newRow("the desktop itself")
            << list << addresses({ desktop }) << desktopWindow
            << "位置：" + QFileInfo(desktop).fileName() << QStringList {};
        QTest::newRow("nothing on the desktop")
            << list << QByteArray() << desktopWindow << "位置：" + QFileInfo(desktop).fileName()
            << QStringList {};
        // The name is relative to the temporary home, so this relies on the desktop's folder lying
        // directly in it.
        const auto letter = file(QFileInfo(desktop).fileName() + "/letter");
        QTest::newRow("on the desktop") << list << addresses({ letter }) << desktopWindow
                                        << "已选：letter" << QStringList { letter };
        QTest::newRow("a disk on the desktop")
            << list << addresses({ "/" }) << desktopWindow << "位置：/" << QStringList {};
        // Alone, as in the row above, the disk becomes the place. Beside a file of the desktop it
        // is left out, and the file is the whole selection.
        QTest::newRow("a disk among files of the desktop")
            << list << addresses({ "/", letter }) << desktopWindow << "已选：letter"
            << QStringList { letter };
        // The same address as in the desktop's own row, but in an ordinary window it is a selected
        // folder like others.
        QTest::newRow("the desktop's folder in a window")
            << list << addresses({ desktop }) << folder << "已选：" + QFileInfo(desktop).fileName()
            << QStringList { desktop };
    }

    void knowsWhatWasClicked()
    {
        QFETCH(QString, type);
        QFETCH(QByteArray, contents);
        QFETCH(quint32, window);
        QFETCH(QString, header);
        QFETCH(QStringList, selection);

        Session session;
        // Without an entry the window copies nothing, as when nothing is selected.
        if (!contents.isEmpty())
            session.desktop.selections[window] = { { { type, contents } } };
        session.menus.choice = "Copy Path";
        QVERIFY(session.swallows(right, window));
        QTRY_COMPARE(session.menus.shown.size(), 1);
        const auto& menu = session.menus.shown.first();
        QCOMPARE(menu.entries.first().title, header);
        QVERIFY(menu.entries.first().isHeader);
        if (!selection.isEmpty())
            QTRY_COMPARE(session.pasteboard.text().value_or(QString()), selection.join('\n'));
    }

    void showsNewItemsWhereTheyAreSeen_data()
    {
        // A new folder is made beside a selected file or inside a selected folder. It is selected
        // where the clicked window shows that place, and otherwise revealed.
        QTest::addColumn<quint32>("window");
        QTest::addColumn<QString>("selected");
        QTest::addColumn<QString>("shownFolder");
        QTest::addColumn<bool>("isDesktopDrawn");
        QTest::addColumn<QString>("expected");

        const auto letter = file("letter");
        const auto here = m_folder.path();
        const auto desktop = standardFolder(StandardFolder::Desktop);
        QTest::newRow("folder") << folder << letter << here << true << "select " + here;
        QTest::newRow("untold folder") << folder << letter << QString() << true << "select " + here;
        // The window shows /found, as a list of search results might, while the file lies in the
        // home folder. Selecting in that window wouldn't show the new item.
        QTest::newRow("found file") << folder << letter << "/found" << true << "reveal " + here;
        QTest::newRow("desktop") << desktopWindow << QString() << QString() << true
                                 << "select " + desktop;
        QTest::newRow("desktop without icons")
            << desktopWindow << QString() << QString() << false << "reveal " + desktop;
        // The new folder is made inside the selected one, which the desktop doesn't display, so it
        // is revealed.
        QTest::newRow("icon of another folder on the desktop")
            << desktopWindow << here << QString() << true << "reveal " + here;
    }

    void showsNewItemsWhereTheyAreSeen()
    {
        QFETCH(quint32, window);
        QFETCH(QString, selected);
        QFETCH(QString, shownFolder);
        QFETCH(bool, isDesktopDrawn);
        QFETCH(QString, expected);

        MenuItem newFolder("New Folder", ActionType::builtin);
        newFolder.actionTarget = BuiltinOperation::newFolder;
        // Even with both switched off the item is expected in the menu, whether a file, a folder
        // or nothing is selected.
        newFolder.showOnFiles = false;
        newFolder.showOnFolders = false;
        const auto item = MenuManager::shared().save(newFolder);
        // Runs even if a check fails, so that later tests find only the one item from
        // initTestCase.
        const auto remove = qScopeGuard([&] { MenuManager::shared().remove(*item.id); });
        RecordingWorkspace workspace;
        Session session;
        if (!selected.isEmpty())
            session.desktop.selections[window]
                = { { { "text/uri-list", addresses({ selected }) } } };
        if (!shownFolder.isEmpty())
            session.desktop.shownFolders[window] = shownFolder;
        // The press at (600, 700) now meets no window at all. It is still taken and stands for the
        // desktop's folder.
        if (!isDesktopDrawn)
            session.desktop.windows->removeLast();
        session.menus.choice = "New Folder";
        QVERIFY(session.swallows(right, window));
        // Cuts off the last part of the path, so that the name given to the new folder doesn't
        // matter: "select /home/x/New" becomes "select /home/x".
        QTRY_COMPARE(workspace.lastCall().section('/', 0, -2), expected);
    }

    /// Thunar copies nothing when nothing is selected.
    void handsBackWhatItHasNoMenuFor()
    {
        Session session(true, true);
        QVERIFY(session.swallows(right, folder));
        QTRY_COMPARE(session.desktop.passed, QList { points[folder] });
        QVERIFY(session.menus.shown.isEmpty());
        // Only the one click went by. An address field copies its path.
        session.desktop.passed.clear();
        // Plain text is not a list of files, even when it is a path that exists. The click goes
        // back to the window.
        session.desktop.selections[folder] = { { { "text/plain", "/" } } };
        QVERIFY(session.swallows(right, folder));
        QTRY_COMPARE(session.desktop.passed, QList { points[folder] });

        // The desktop's trash is no folder in which files could be made. One press selects it.
        session.desktop.passed.clear();
        session.desktop.selections[desktopWindow] = { { { "text/uri-list", "trash:///" } } };
        QVERIFY(session.swallows(right, desktopWindow));
        // Two clicks arrive here, where a folder's window got one.
        QTRY_COMPARE(session.desktop.passed, QList<QPoint>(2, points[desktopWindow]));
        QVERIFY(session.menus.shown.isEmpty());

        // On GNOME the folder of the desktop may never have been made.
        session.desktop.passed.clear();
        session.desktop.selections.remove(desktopWindow);
        const auto desktop = standardFolder(StandardFolder::Desktop);
        QVERIFY(QDir().rename(desktop, desktop + " before"));
        // The folder is back under its old name at the end of the test, since other tests put
        // files there or read its name.
        const auto restore = qScopeGuard([&] { QDir().rename(desktop + " before", desktop); });
        QVERIFY(session.swallows(right, desktopWindow));
        QTRY_COMPARE(session.desktop.passed, QList<QPoint>(2, points[desktopWindow]));
        QVERIFY(session.menus.shown.isEmpty());

        // It closes tabs and opens folders in new windows.
        session.desktop.passed.clear();
        // The folder still offers only plain text, so there is no menu for this click either. It
        // has to go back as the middle button it was.
        QVERIFY(session.swallows(middle, folder));
        QTRY_COMPARE(session.desktop.passed, QList { points[folder] });
        QCOMPARE(session.desktop.posted.last().button, middle);
    }

    void borrowsNoClipboardWhenThatCouldHarm_data()
    {
        QTest::addColumn<std::function<void(Session&)>>("happens");
        // QTest compares the type of each value with that of its column. The parameter turns each
        // lambda into the std::function that the column expects.
        const auto row = [](const char* name, std::function<void(Session&)> happens) {
            QTest::newRow(name) << happens;
        };
        row("the copy command could end a running program",
            [](Session& session) { session.desktop.active = editor; });
        row("what a hung file manager copies late would replace what the user has copied",
            [](Session& session) { session.desktop.isHung = true; });
        row("some of what is there can't be put back",
            [](Session& session) { session.pasteboard.isSlow = true; });
    }
    void borrowsNoClipboardWhenThatCouldHarm()
    {
        Session session;
        session.desktop.selections[folder] = { { { "text/uri-list", addresses({ "/" }) } } };
        QVERIFY(session.swallows(right, folder));
        QFETCH(std::function<void(Session&)>, happens);
        // Happens after the press was taken but before the event loop runs, so the service has to
        // look again just before it would copy. It then gives up and hands the click back without
        // a single copy command.
        happens(session);
        QTRY_COMPARE(session.desktop.passed, QList { points[folder] });
        QCOMPARE(session.desktop.copyCommands, 0);
    }

    void opensTheFileManagersOwnMenu()
    {
        Session session;
        session.desktop.selections[folder] = { { { "text/uri-list", addresses({ "/" }) } } };
        session.menus.choice = "系统右键菜单";
        QVERIFY(session.swallows(right, folder));
        QTRY_COMPARE(session.desktop.passed, QList { points[folder] });

        // This limit is shared by the whole program, so the guard restores it even if a check
        // fails. With no time to wait, the service must not go on expecting its own click and
        // mistake the user's next one for it.
        const auto usual = std::exchange(PointerTap::longestAnswer, 0ms);
        const auto restore = qScopeGuard([&] { PointerTap::longestAnswer = usual; });
        session.desktop.isPointerTaken = true;
        session.desktop.posted.clear();
        QVERIFY(session.swallows(right, folder));
        QTRY_VERIFY(!session.desktop.posted.isEmpty());
        // The next click is the user's.
        QVERIFY(session.swallows(right, folder));
    }

    void givesTheClipboardBack_data()
    {
        // Milliseconds until the file manager has copied, or -1 if it never does.
        QTest::addColumn<int>("delay");
        QTest::addColumn<QString>("type");
        QTest::addColumn<bool>("isBack");

        const QString list = "text/uri-list";
        QTest::newRow("at once") << 0 << list << true;
        QTest::newRow("late") << 300 << list << true;
        QTest::newRow("useless text") << 0 << "text/plain" << true;
        QTest::newRow("never") << -1 << list << true;
        // Plain text that comes at once is put down to the copy command, but after 300 ms it
        // counts as the user's and must stay. A list of files is still accepted after 300 ms, but
        // no longer after 900.
        QTest::newRow("the user copies something") << 300 << "text/plain" << false;
        QTest::newRow("the user copies files") << 900 << list << false;
    }

    void givesTheClipboardBack()
    {
        QFETCH(int, delay);
        QFETCH(QString, type);
        QFETCH(bool, isBack);

        const QByteArray cut = "cut\nfile:///tmp/x";
        Session session;
        session.pasteboard.setByAnotherProgram(
            { { "text/plain", "/tmp/x" }, { "x-special/gnome-copied-files", cut } });
        session.desktop.selections[folder] = { { { type, "file:///" } },
            delay < 0 ? std::nullopt : std::optional(std::chrono::milliseconds(delay)) };
        // Read before the press, since the answer may come right after it.
        const auto before = session.pasteboard.changeCount();
        QVERIFY(session.swallows(right, folder));
        QTRY_COMPARE(session.desktop.copyCommands, 1);
        // Until the new contents have arrived, the old ones are still there, and the check below
        // would pass without anything having been given back.
        if (delay >= 0)
            QTRY_VERIFY(session.pasteboard.changeCount() > before);
        if (isBack) {
            QTRY_COMPARE(session.pasteboard.data("x-special/gnome-copied-files"), cut);
            // Every format has to return, not only the list of files: pasting this elsewhere gives
            // text.
            QCOMPARE(session.pasteboard.text(), "/tmp/x");
        } else {
            // Gives the service time to put the old contents back by mistake.
            QTest::qWait(50);
            QCOMPARE(session.pasteboard.data(type), QByteArray("file:///"));
        }
    }

    void buildsTheMenu_data()
    {
        QTest::addColumn<int>("button");
        QTest::addColumn<Position>("position");
        QTest::addColumn<bool>("hasItems");
        QTest::addColumn<QStringList>("expected");

        QTest::newRow("top") << right << Position::Top << true
                             << QStringList { "已选：/", "-", "系统右键菜单", "-", "Copy Path" };
        // Both separators stay when no item stands between them. The system entry is something to
        // choose, so no notice says that the menu is empty.
        QTest::newRow("bottom, nothing fits")
            << right << Position::Bottom << false
            << QStringList { "已选：/", "-", "-", "系统右键菜单" };
        QTest::newRow("none, nothing fits")
            << middle << Position::None << false << QStringList { "已选：/", "-", "无可用菜单" };
        // The system entry is for right clicks, so it is absent here although its position is Top.
        // The notice of the row above is absent too, because the position isn't None.
        QTest::newRow("middle click")
            << middle << Position::Top << false << QStringList { "已选：/", "-" };
    }

    void buildsTheMenu()
    {
        QFETCH(int, button);
        QFETCH(Position, position);
        QFETCH(bool, hasItems);
        QFETCH(QStringList, expected);

        auto item = MenuManager::shared().fetchAll().first();
        item.enabled = hasItems;
        MenuManager::shared().save(item);
        Session session(true, true, position);
        session.desktop.selections[folder] = { { { "text/uri-list", addresses({ "/" }) } } };
        QVERIFY(session.swallows(button, folder));
        QTRY_COMPARE(session.menus.shown.size(), 1);
        // Enabled again before the titles are compared, since a failing comparison would leave the
        // function and later tests need the item.
        item.enabled = true;
        MenuManager::shared().save(item);
        QCOMPARE(titles(session.menus.shown.first()), expected);
    }

    void survivesAnItemDeletedUnderTheOpenMenu()
    {
        const auto item = MenuManager::shared().save(MenuItem("Gone", ActionType::script));
        Session session;
        LogRecorder log;
        session.desktop.selections[folder] = { { { "text/uri-list", addresses({ "/" }) } } };
        session.menus.choice = "Gone";
        // The item is gone from the database by the time its entry is chosen. The service finds no
        // item for the number, logs that, and must be ready for the next click.
        session.menus.whileOpen = [&] { MenuManager::shared().remove(*item.id); };
        QVERIFY(session.swallows(right, folder));
        QTRY_VERIFY(log.contains("Invalid menu item id: " + QString::number(*item.id)));
        QVERIFY(session.swallows(right, folder));
    }

private:
    // Makes an empty file in the temporary home, or empties one that is there, and returns its
    // full path. A folder within the name must already exist, because opening a file doesn't make
    // it.
    QString file(const QString& name) const
    {
        const auto path = m_folder.filePath(name);
        QFile(path).open(QIODevice::WriteOnly);
        return path;
    }

    TestContainer m_container;
    // The home folder of all tests from initTestCase on. It is deleted with its contents when the
    // test object goes.
    QTemporaryDir m_folder;
};

QTEST_MAIN(GlobalContextMenuServiceTest)
#include "GlobalContextMenuServiceTest.moc"
