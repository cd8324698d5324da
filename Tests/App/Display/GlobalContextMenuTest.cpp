/*
 * Drives a real Thunar window with synthetic clicks and keys and checks which menu opens, for
 * which files, and what happens to the clipboard. A test sets m_menus.whileOpen to act while our
 * menu is open, sends input through xdotool, then reads m_menus.shown, the clipboard or the list
 * of Thunar's visible windows. The tests share one Thunar process, one window and one folder, so
 * each one relies on the state the earlier ones leave behind. Qt Test runs them in the order of
 * declaration, and the later ones move the files away and end the first Thunar.
 */
#include "App/Menus/ClickedPlace.h"
#include "App/Menus/GlobalContextMenuService.h"
#include "Core/Data/MenuManager.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Desktop/Input/Pasteboard.h"
#include "Platform/Desktop/Programs/FileManagerProgram.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedMenus.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <QApplication>
#include <QDir>
#include <QMenu>
#include <QProcess>
#include <QStandardPaths>
#include <QTest>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// Appended to a "mousemove" command, so that one xdotool call both moves the pointer and clicks.
const QStringList shortClick { "click", "3" };
const QStringList longClick { "mousedown", "3", "sleep", "3", "mouseup", "3" };

/// Our clicks and menus are served while the other program runs.
QString output(const QString& program, const QStringList& arguments)
{
    QProcess process;
    process.start(program, arguments);
    // A program that can't be started counts as NotRunning too and gives an empty string. When
    // patience runs out there is only a warning, and the destructor of QProcess kills what still
    // runs.
    if (!QTest::qWaitFor([&] { return process.state() == QProcess::NotRunning; }, patience))
        qWarning() << program << "doesn't end";
    return QString::fromUtf8(process.readAllStandardOutput()).trimmed();
}

/// The user's hands.
void act(const QStringList& arguments) { output("xdotool", arguments); }

// Thunar's open menus match this search as well, so a rise from one window to two means that its
// menu has come.
const QStringList visibleThunar { "search", "--onlyvisible", "--class", "thunar" };

QStringList thunarWindows()
{
    // Without SkipEmptyParts an empty answer would become a list with one empty string and count
    // as a window.
    return output("xdotool", visibleThunar).split('\n', Qt::SkipEmptyParts);
}

/// Chooses an entry of our menu with the keyboard.
void choose(const QString& title)
{
    // Called from whileOpen, while the menu is the active popup. A failing QVERIFY leaves only
    // this function, not the test that set the hook.
    auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    QVERIFY(menu);
    for (auto* action : menu->actions()) {
        if (action->text() == title)
            menu->setActiveAction(action);
    }
    // The key takes the way through the X server, and act() keeps the event loop running so that
    // the open menu can receive it.
    act({ "key", "Return" });
}

}

/// The whole road of a click: the pointer, Thunar and its selection, our menu, a script.
class GlobalContextMenuTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        QVERIFY(QDir().mkpath(m_files) && QDir().mkpath(m_elsewhere));
        // The space in the first name shows whether a path stays whole on its way to the script.
        // It also appears as %20 in the clipboard's list of files.
        for (const auto* name : { "a b.txt", "c.txt" })
            QVERIFY(QFile(m_files + '/' + name).open(QIODevice::WriteOnly));
        MenuItem item("Note the paths", ActionType::script);
        item.scriptType = "bash";
        // The quoted "$@" keeps each path one argument, and printf writes one per line: two
        // selected files give two lines.
        item.scriptContent = "printf '%s\\n' \"$@\" > '" + m_output + "'";
        item.notifyType = NotifyType::none;
        MenuManager::shared().save(item);

        auto environment = QProcessEnvironment::systemEnvironment();
        // The tests look for English words in Thunar's window, such as the column "Size".
        environment.insert("LANGUAGE", "en");
        m_thunar.setProcessEnvironment(environment);
        m_thunar.setProcessChannelMode(QProcess::ForwardedChannels);
        // Started as our child, so that its process id can be used to stop it and its state tells
        // when it has ended.
        m_thunar.start("thunar", { m_files });
        // A search finds nothing when some other window closes meanwhile.
        QTRY_VERIFY(!(m_window = titledWindow("files - Thunar")).isEmpty());
        act({ "windowactivate", "--sync", m_window });
        // A fixed place on the screen, because isForTheWindowThatCanBeSeen lays its own window
        // over the same corner and asks about a fixed point.
        act({ "windowmove", "--sync", m_window, "100", "100" });
        // Nobody answers in time on a machine that runs many tests.
        GlobalContextMenuService::copyTime = 2s;
        GlobalContextMenuService::selectionTime = 10s;
        takeClicks(10s);
    }

    void cleanupTestCase()
    {
        // Reaches whichever Thunar is running by now. After restartsThunar that is no longer
        // m_thunar, and the wait below returns at once.
        output("thunar", { "-q" });
        m_thunar.waitForFinished();
    }

    // Runs before each data row too, so that a test may expect exactly one shown menu and no hook
    // of an earlier test acts on it.
    void init()
    {
        m_menus.whileOpen = {};
        m_menus.shown.clear();
    }
    // Closes a menu that was left open, which would otherwise count as a second Thunar window in
    // the next test.
    void cleanup() { act({ "key", "Escape" }); }

    void runsAScriptWithTheSelection()
    {
        QImage picture(3, 2, QImage::Format_RGB32);
        picture.fill(Qt::red);
        Pasteboard::shared().restore({ { { "text/plain", "the user's own" } }, picture });
        // Taken after restore(), which changes the clipboard itself. From here on the count must
        // stay the same.
        const auto changes = Pasteboard::shared().changeCount();
        m_menus.whileOpen = [] { choose("Note the paths"); };
        selectAll();
        rightClick();
        QTRY_VERIFY(Files::exists(m_output));
        const auto expected = (m_files + "/a b.txt\n" + m_files + "/c.txt\n").toUtf8();
        // The shell creates the file before printf writes to it, so it may exist and still be
        // empty for a moment.
        QTRY_COMPARE(Files::contents(m_output), expected);
        QCOMPARE(m_menus.shown.first().entries.first().title, "已选：a b.txt, c.txt");
        // An input method may keep the keys from Thunar with which it would copy.
        QCOMPARE(Pasteboard::shared().changeCount(), changes);
        QCOMPARE(Pasteboard::shared().text(), "the user's own");
        // A missing picture becomes a null image of size 0 x 0 and fails the comparison with 3 x
        // 2.
        QCOMPARE(Pasteboard::shared().image().value_or(QImage()).size(), picture.size());
    }

    /// Programs offer a picture in some twenty formats, and to fetch them all takes seconds.
    void borrowsTheClipboardWithOnePicture()
    {
        QImage picture(3, 2, QImage::Format_RGB32);
        picture.fill(Qt::red);
        auto& pasteboard = Pasteboard::shared();
        // Of these four extra formats only the SVG is expected back. The three bitmap formats are
        // left out, since the picture itself is kept in snapshot->image.
        pasteboard.restore({ { { "image/tif", "II" }, { "image/pbm", "P4" },
                                 { "image/svg+xml", "<svg/>" }, { "image/x-MS-bmp", "BM" } },
            picture });
        const auto snapshot = pasteboard.snapshot();
        QVERIFY(snapshot && snapshot->image);
        QCOMPARE(snapshot->contents.size(), 1);
        QCOMPARE(snapshot->contents.first().type, "image/svg+xml");
    }

    /// An office program that draws a large sheet ends for lack of memory.
    void borrowsCopiedCellsWithoutTheirPicture()
    {
        auto& pasteboard = Pasteboard::shared();
        const QString bitmap = R"(application/x-openoffice-bitmap;windows_formatname="Bitmap")";
        // Two rows of two cells as text, offered together with a picture. Unlike in the test
        // above, the snapshot must drop the picture and keep only the text.
        pasteboard.restore({ { { bitmap, "BM" }, { "text/plain", "1\t2\n3\t4\n" } },
            QImage(3, 2, QImage::Format_RGB32) });
        const auto snapshot = pasteboard.snapshot();
        QVERIFY(snapshot && !snapshot->image);
        QCOMPARE(snapshot->contents.size(), 1);
        QCOMPARE(snapshot->contents.first().type, "text/plain");
    }

    /// The file manager that moves them can't clear the clipboard any more.
    void givesBackCutFilesUntilTheyArePasted()
    {
        const auto path = m_folder.filePath("cut");
        Files::createFile(path, "text", 0644);
        auto& pasteboard = Pasteboard::shared();
        pasteboard.setCutFiles({ path });
        // Giving back our own snapshot must keep the mark that file managers read for cut files,
        // not just the paths.
        pasteboard.restore(pasteboard.snapshot().value());
        QVERIFY(pasteboard.data("x-special/gnome-copied-files"));
        // Has the effect of a paste that moved the file away. After that we must let go of the
        // clipboard, which happens only once events are handled.
        Files::remove(path);
        QTRY_VERIFY(!pasteboard.isOurs());
    }

    void leadsToThunarsOwnMenu_data()
    {
        QTest::addColumn<bool>("withSelection");
        QTest::addColumn<bool>("onFile");
        QTest::addColumn<QStringList>("click");
        // Only in this row does our menu open first, and its entry leads on to Thunar's. In the
        // others Thunar's menu must come directly.
        QTest::newRow("chosen from our menu") << true << true << shortClick;
        QTest::newRow("beside the selected files") << true << false << shortClick;
        QTest::newRow("nothing is selected") << false << false << shortClick;
        // The button goes up only after three seconds, and Thunar's menu must still be open then.
        QTest::newRow("the button is held long") << false << false << longClick;
    }

    void leadsToThunarsOwnMenu()
    {
        QFETCH(bool, withSelection);
        QFETCH(bool, onFile);
        QFETCH(QStringList, click);
        if (withSelection)
            selectAll();
        else
            selectNothing();
        // Never called in the rows where our menu doesn't open.
        m_menus.whileOpen = [] { choose("系统右键菜单"); };
        // Its menus are windows, too, and the one before may still be closing.
        QTRY_COMPARE(thunarWindows().size(), 1);
        act((onFile ? pointAt(m_firstIcon) : pointAtFolder()) + click);
        // The window of the folder and the menu.
        QTRY_COMPARE(thunarWindows().size(), 2);
        QCOMPARE(m_menus.shown.size(), onFile ? 1 : 0);
    }

    void isForTheFileThatWasClicked_data()
    {
        QTest::addColumn<QString>("viewKey");
        QTest::addColumn<QPoint>("first");
        QTest::addColumn<QPoint>("second");
        // Points within Thunar's window: in the list the second file is 28 pixels below the first,
        // among the icons 73 pixels to the right.
        QTest::newRow("list") << "ctrl+2" << QPoint(230, 107) << QPoint(230, 135);
        QTest::newRow("icons") << "ctrl+1" << m_firstIcon << m_firstIcon + QPoint(73, 0);
    }

    void isForTheFileThatWasClicked()
    {
        QFETCH(QString, viewKey);
        QFETCH(QPoint, first);
        QFETCH(QPoint, second);
        QTRY_COMPARE(thunarWindows().size(), 1);
        // Escape first leaves any menu or field, so that the keys after it reach the folder view.
        act({ "windowactivate", "--sync", m_window, "key", "--delay", "100", "Escape", viewKey,
            "ctrl+a" });
        // Clicks on the view before are lost.
        QTRY_COMPARE(DesktopUser::sees("thunar", "Size", 0), viewKey == "ctrl+2");
        // Selects and copies the first file. Once its name is in the clipboard, Thunar has surely
        // handled the click, and the selection differs from the file that is clicked next.
        act(pointAt(first) + QStringList { "click", "1", "key", "ctrl+c" });
        QTRY_VERIFY(cutFiles().endsWith("/a%20b.txt"));
        m_menus.whileOpen = [] { act({ "key", "Escape" }); };
        act(pointAt(second) + shortClick);
        QTRY_COMPARE(m_menus.shown.size(), 1);
        QCOMPARE(m_menus.shown.first().entries.first().title, "已选：c.txt");
    }

    void isForTheWindowThatCanBeSeen_data()
    {
        QTest::addColumn<QString>("property");
        QTest::addColumn<QString>("values");
        QTest::addColumn<bool>("isForThunar");
        // Without a property the window stays an ordinary one that covers Thunar.
        QTest::newRow("behind another one") << ""
                                            << "" << false;
        // Only GNOME and Cinnamon go on drawing it.
        QTest::newRow("behind a minimised one") << "WM_STATE"
                                                << "3" << true;
        // The extents are left, right, top and bottom. The window reaches from y = 100 to 600, so
        // with 300 at the bottom its visible part ends at y = 300, and the point at y = 400 lies
        // in the shadow.
        QTest::newRow("in the shadow of another one") << "_GTK_FRAME_EXTENTS"
                                                      << "0, 0, 0, 300" << true;
    }

    void isForTheWindowThatCanBeSeen()
    {
        QFETCH(QString, property);
        QFETCH(QString, values);
        QFETCH(bool, isForThunar);
        QWidget other;
        other.setGeometry(100, 100, 600, 500);
        other.show();
        // Our window must be in front of Thunar before the question has any meaning.
        QVERIFY(QTest::qWaitForWindowActive(&other, patience));
        // Changes the property from outside, on the window of this very process. The format 32c
        // tells xprop to store the values as 32-bit cardinals.
        if (!property.isEmpty())
            output("xprop",
                { "-id", QString::number(other.winId()), "-f", property, "32c", "-set", property,
                    values });
        QCOMPARE(ClickedPlace({ 400, 400 }).isInFinderWindow(), isForThunar);
    }

    /// Thunar copies from the folder that was pressed last.
    void isForTheFileInTheOtherHalfOfTheWindow()
    {
        QTRY_COMPARE(thunarWindows().size(), 1);
        selectNothing();
        // F3 splits the window, and the left half keeps the first file as the one clicked last.
        act(pointAt(m_firstIcon) + QStringList { "click", "1", "key", "--delay", "300", "F3" });
        m_menus.whileOpen = [] { act({ "key", "Escape" }); };
        // From the first icon at x = 211 this leads to x = 518, at the same height, where the
        // right half shows c.txt.
        const QPoint toSecondIconAtTheRight(307, 0);
        act(pointAt(m_firstIcon + toSecondIconAtTheRight) + shortClick);
        QTRY_COMPARE(m_menus.shown.size(), 1);
        QCOMPARE(m_menus.shown.first().entries.first().title, "已选：c.txt");
        // Joins the halves again, because the later tests expect a single view.
        act({ "key", "F3" });
    }

    void isForTheClickedFileOnXfcesDesktop()
    {
        if (QStandardPaths::findExecutable("xfdesktop").isEmpty())
            QSKIP("It isn't installed.");
        // The old value is captured before HOME changes and is put back on every way out. Guards
        // run in reverse order, so the desktop below has ended by then.
        const auto restore = qScopeGuard([home = qgetenv("HOME")] { qputenv("HOME", home); });
        const auto home = m_folder.filePath("home");
        qputenv("HOME", home.toLocal8Bit());
        Files::makeFolder(home + "/Desktop");
        for (const auto* name : { "first", "second" })
            Files::createFile(home + "/Desktop/" + name, {});
        QVERIFY(DesktopUser::hideTrashOfXfce());
        QProcess desktop;
        desktop.start("xfdesktop", QStringList());
        const auto end = qScopeGuard([&] {
            desktop.terminate();
            desktop.waitForFinished();
        });

        m_menus.whileOpen = [] { act({ "key", "Escape" }); };
        // Right-clicks at a place on the screen, not in a window, and returns the first title of
        // our menu. When no menu comes within five seconds the string is empty, and the caller
        // tries again.
        const auto clickedTitle = [&](const char* height) {
            m_menus.shown.clear();
            act({ "mousemove", "70", height, "click", "3" });
            constexpr int longestOpening = 5000;
            return QTest::qWaitFor([&] { return !m_menus.shown.isEmpty(); }, longestOpening)
                ? m_menus.shown.first().entries.first().title
                : QString();
        };
        // The icons come a moment after the desktop, in any order below those of places.
        QSet<QString> titles;
        // Each attempt clicks both places anew. A set ignores which file is where, yet the same
        // title twice gives only one element and doesn't match.
        QTRY_VERIFY((titles = { clickedTitle("265"), clickedTitle("375") },
            titles == QSet<QString>({ "已选：first", "已选：second" })));
    }

    /// There the copy command takes the path in the field.
    void takesTheKeysFromTheAddressField()
    {
        Pasteboard::shared().setText("the user's own");
        QTRY_COMPARE(thunarWindows().size(), 1);
        // Ctrl+L moves the keyboard focus to the address field while the files stay on view.
        act({ "windowactivate", "--sync", m_window, "key", "--delay", "100", "Escape", "ctrl+l" });
        m_menus.whileOpen = [] { act({ "key", "Escape" }); };
        rightClick();
        QTRY_COMPARE(m_menus.shown.size(), 1);
        QCOMPARE(m_menus.shown.first().entries.first().title, "已选：a b.txt");
        QCOMPARE(Pasteboard::shared().text(), "the user's own");
        // The click in the folder takes the focus out of the address field for the next test.
        selectNothing();
    }

    /// The pointer of the whole session waits for us.
    void letsClicksPassWhenItIsBusy()
    {
        // A short limit, well below the time for which this thread is about to be blocked.
        takeClicks(500ms);
        selectAll();
        QTRY_COMPARE(thunarWindows().size(), 1);
        QElapsedTimer time;
        time.start();
        // No event is handled here meanwhile.
        QProcess::execute("xdotool", pointAtFolder() + shortClick);
        // The shell does the waiting, because output() would handle events here. It polls until a
        // second Thunar window, the menu, is there, and gives up after 60 seconds.
        QProcess::execute("timeout",
            { "60", "sh", "-c",
                "until [ $(xdotool " + visibleThunar.join(' ')
                    + " | wc -l) -gt 1 ]; do sleep 0.02; done" });
        const auto needed = time.elapsed();
        QVERIFY2(needed < 10'000, qPrintable(QString::number(needed)));
        qInfo("Thunar's menu came after %lld ms", needed);
        // Handles the events that have piled up. A menu of ours that was merely late would open
        // now and fail the check below.
        QTest::qWait(500);
        QVERIFY(m_menus.shown.isEmpty());
        act({ "key", "Escape" });
        QTRY_COMPARE(thunarWindows().size(), 1);
        // The next click is ours again.
        takeClicks(10s);
        selectAll();
        rightClick();
        QTRY_COMPARE(m_menus.shown.size(), 1);
    }

    void knowsWhetherThunarIsHung()
    {
        auto& windows = DesktopWindows::shared();
        const auto window = m_window.toUInt();
        const std::chrono::milliseconds patient(patience);
        QVERIFY(windows.isAnswering(window, patient));
        const auto process = pid_t(m_thunar.processId());
        // A stopped process keeps its window but answers nothing, just like a hung one.
        kill(process, SIGSTOP);
        const bool isAnswering = windows.isAnswering(window, 100ms);
        // Sent before the result is checked, since a failing QVERIFY returns at once and would
        // leave Thunar stopped for the remaining tests.
        kill(process, SIGCONT);
        QVERIFY(!isAnswering);
        QVERIFY(windows.isAnswering(window, patient));
    }

    void newFilesAreSelectedInItsWindow()
    {
        const auto windows = thunarWindows();
        Pasteboard::shared().setText("nothing yet");
        // Two rounds press F3 twice, so the window ends up undivided again.
        for (const auto* name : { "new.txt", "beside.txt" }) {
            selectNothing();
            const auto file = m_files + '/' + name;
            Files::createFile(file, {});
            Workspace::shared().selectWhereShown({ file }, [] { return true; });
            // Copies again on each attempt until the clipboard names the new file, which shows
            // that it is the selected one.
            QTRY_VERIFY((act({ "key", "ctrl+c" }), cutFiles().endsWith(name)));
            // The same window ids as before: the file was selected in the window at hand, and no
            // other was opened for it.
            QCOMPARE(thunarWindows(), windows);
            Files::remove(file);
            // The second time the window shows the folder twice, and the right part was clicked.
            act({ "key", "F3" });
        }
    }

    // Empties m_files and leaves the window in another folder, so tests that need the two files
    // must be declared before this one.
    void keepsAWaitingCut()
    {
        selectAll();
        act({ "key", "ctrl+x" });
        QTRY_VERIFY(cutFiles().startsWith("cut"));
        m_menus.whileOpen = [] { act({ "key", "Escape" }); };
        rightClick();
        QTRY_COMPARE(m_menus.shown.size(), 1);
        // Finding out the selection must not replace the cut with a copy, or the paste below would
        // leave the files in both folders.
        QVERIFY(cutFiles().startsWith("cut"));

        act({ "key", "ctrl+l" });
        act({ "type", m_elsewhere });
        act({ "key", "Return" });
        QTRY_VERIFY(!titledWindow("elsewhere - Thunar").isEmpty());
        act({ "key", "ctrl+v" });
        QTRY_COMPARE(Files::list(m_elsewhere), (QStringList { "a b.txt", "c.txt" }));
        QTRY_VERIFY(Files::list(m_files).isEmpty());
    }

    /// The window of a program that runs already would open behind the one in use.
    void opensFoldersInFront()
    {
        const auto folder = m_folder.filePath("in front");
        QVERIFY(QDir().mkpath(folder));
        QWidget inUse;
        inUse.resize(400, 300);
        inUse.show();
        QVERIFY(QTest::qWaitForWindowActive(&inUse, patience));
        const auto window = QString::number(inUse.winId());
        // A real click in the middle of our 400 x 300 window makes it the one the user touched
        // last.
        act({ "mousemove", "--window", window, "200", "150", "click", "1" });
        QVERIFY(Workspace::shared().open(folder));
        QTRY_COMPARE(
            output("xdotool", { "getactivewindow", "getwindowname" }), "in front - Thunar");
    }

    void restartsThunar()
    {
        const QStringList folders { "first", "second" };
        for (const auto& name : folders) {
            QVERIFY(QDir().mkpath(m_folder.filePath(name)));
            QVERIFY(Workspace::shared().open(m_folder.filePath(name)));
            QTRY_VERIFY(!titledWindow(name + " - Thunar").isEmpty());
        }
        // Minimised windows aren't found by a search for visible ones, so the list becomes empty.
        // The titles searched for at the end can then only belong to windows that were opened or
        // raised by the restart.
        for (const auto& window : thunarWindows())
            act({ "windowminimize", window });
        QTRY_VERIFY(thunarWindows().isEmpty());
        bool hasEnded = false;
        FileManagerProgram::shared().restart([&] { hasEnded = true; });
        QTRY_VERIFY(hasEnded);
        // The new Thunar isn't our child, so m_thunar stays ended.
        QTRY_COMPARE(m_thunar.state(), QProcess::NotRunning);
        for (const auto& name : folders)
            QTRY_VERIFY(!titledWindow(name + " - Thunar").isEmpty());
    }

private:
    static QString titledWindow(const QString& title)
    {
        // Several windows may match, one id per line, and the first is taken. No match gives an
        // empty string.
        return output("xdotool", { "search", "--onlyvisible", "--name", title })
            .section('\n', 0, 0);
    }

    static QByteArray cutFiles()
    {
        // Holds copied files as well as cut ones: the first line says which, and the encoded
        // addresses follow. Without this format the result is empty.
        return Pasteboard::shared().data("x-special/gnome-copied-files").value_or(QByteArray());
    }

    void selectAll() const
    {
        // Waits until the window is active, since the keys go to whichever window has the focus.
        act({ "windowactivate", "--sync", m_window, "key", "--delay", "100", "Escape", "ctrl+a" });
    }

    void selectNothing() const
    {
        act({ "windowactivate", "--sync", m_window, "mousemove", "--window", m_window, "500", "300",
            "click", "1" });
    }

    /// On the free area at the bottom right of the folder.
    QStringList pointAtFolder() const
    {
        return { "mousemove", "--window", m_window, "500", "300" };
    }

    QStringList pointAt(const QPoint& file) const
    {
        // Above the files Thunar warns root.
        const int top = geteuid() == 0 ? 34 : 0;
        // For root the first icon at y = 108 is therefore clicked at y = 142.
        return { "mousemove", "--window", m_window, QString::number(file.x()),
            QString::number(file.y() + top) };
    }

    void rightClick() const { act(pointAt(m_firstIcon) + shortClick); }

    // Called again whenever a test needs another limit. The limit is set first, then the settings
    // are applied anew.
    void takeClicks(std::chrono::milliseconds longestAnswer)
    {
        PointerTap::longestAnswer = longestAnswer;
        m_service.updateSettings(false, true, SystemMenuPosition::Bottom);
    }

    TestContainer m_container;
    // Declared before the members whose initialisers ask it for paths. Being destroyed in reverse
    // order, it also outlives the bus, Thunar's process and the service.
    QTemporaryDir m_folder;
    SessionBus m_bus { m_folder.filePath("data") };
    const QString m_files = m_folder.filePath("files");
    const QString m_elsewhere = m_folder.filePath("elsewhere");
    const QString m_output = m_folder.filePath("output");
    // Relative to Thunar's window, in the icon view and without the warning for root.
    const QPoint m_firstIcon { 211, 108 };
    ObservedMenus m_menus;
    QProcess m_thunar;
    // The id as xdotool prints it, found once in initTestCase and used by nearly all helpers.
    QString m_window;
    GlobalContextMenuService m_service;
};

QTEST_MAIN(GlobalContextMenuTest)
#include "GlobalContextMenuTest.moc"
