/*
 * Drives file, colour and application panels through Qt Test as a user would: a panel is opened,
 * found again among the visible top-level windows, given keys, clicks or text, and its answer
 * compared with paths in a temporary folder. Some panels are asked for from a queue thread that
 * blocks until the answer comes, others with an owner and a callback that stores the choice. The
 * tests share that folder and the toolkit's settings in it, so what one leaves behind is seen by
 * the next, and their order matters. Replacements for statx and access make certain paths slow,
 * which shows whether the main thread ever touches them.
 */
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Desktop/Dialogs/ApplicationPanel.h"
#include "Platform/Desktop/Dialogs/ColorPanel.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedVolumes.h"

#include <fcntl.h>
#include <QAbstractItemView>
#include <QAccessible>
#include <QAction>
#include <QCheckBox>
#include <QColorDialog>
#include <QComboBox>
#include <QCompleter>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QScopeGuard>
#include <QSettings>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolButton>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// Finds a panel or message by its type alone and gives the first visible one, or null when there
// is none. Hidden windows are skipped, so a panel that has closed but isn't destroyed yet isn't
// mistaken for the next one. Two visible windows of one type can't be told apart, which is why
// tests close theirs before they end.
template <class Window> Window* openWindow()
{
    for (auto* widget : QApplication::topLevelWidgets()) {
        if (auto* window = qobject_cast<Window*>(widget); window && window->isVisible())
            return window;
    }
    return nullptr;
}

/// On a share whose server is gone: a look lasts for ever.
const QString unreachable = "/unreachable/folder";
// Set when the main thread looks at an unreachable path. A test clears it before the steps it
// judges and reads it afterwards.
std::atomic<bool> hasHaltedProgram = false;
/// At a folder of that name among others.
std::atomic<int> begunLooks = 0;
// Stays behind begunLooks for as long as a look sleeps; the difference shows that a thread is
// still stuck.
std::atomic<int> endedLooks = 0;

// Runs before the real system call in both replacements below, and decides by the path and the
// thread whether that call is delayed, merely noted or left alone.
void look(const char* path)
{
    // The name counts anywhere in the path, so "/unreachable/folder" and a folder "unreachable"
    // inside a temporary one both match. The null check has to come first, since strstr needs a
    // string.
    if (!path || !strstr(path, "/unreachable"))
        return;
    // On Linux the main thread is the one whose thread id equals the process id. It is noted and
    // let go at once, so a mistake fails a check instead of freezing the whole test.
    if (gettid() == getpid()) {
        hasHaltedProgram = true;
        return;
    }
    // False for "/unreachable/folder", true for a path such as "/tmp/x/unreachable". Added to the
    // counters it is 0 or 1, so looks at the root folder of that name leave them unchanged.
    const bool isAmongOthers = !QByteArrayView(path).startsWith("/unreachable");
    begunLooks += isAmongOthers;
    // Four seconds stand for an endless wait: long enough that a test can close its panel and
    // still find the look unfinished, short enough for the thread to end by itself.
    std::this_thread::sleep_for(4s);
    endedLooks += isAmongOthers;
}

}

// In place of the system's own, for the toolkit, too.
extern "C" {
// A function of this name and C linkage in the executable is found before the one in the C
// library, so calls from Qt's shared libraries land here as well. The raw system call leaves errno
// and the result of -1 as callers expect them.
int statx(int folder, const char* path, int flags, unsigned mask, struct statx* info)
{
    look(path);
    return int(syscall(SYS_statx, folder, path, flags, mask, info));
}
// faccessat with AT_FDCWD resolves relative paths from the current folder, just as access does.
int access(const char* path, int mode)
{
    look(path);
    return int(syscall(SYS_faccessat, AT_FDCWD, path, mode));
}
}

/// File and colour panels as the user works with them, while another thread waits, and the buttons
/// in them.
class PanelsTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void assistiveTechnologyClicksCheckBoxes()
    {
        // Comes before the first query for the box, because Qt keeps the accessible interface that
        // it has once made for an object.
        installAccessibleControls();
        // In a button's text "&&" stands for a visible ampersand and a single "&" marks the
        // shortcut key, so the spoken name has to be "Fish & Chips".
        QCheckBox box("Fish && &Chips");
        QSignalSpy clicks(&box, &QCheckBox::clicked);
        auto* accessible = QAccessible::queryAccessibleInterface(&box);
        QCOMPARE(accessible->text(QAccessible::Name), "Fish & Chips");
        QCOMPARE(accessible->role(), QAccessible::CheckBox);
        auto* actions = accessible->actionInterface();
        // The action must behave like a real click: one clicked signal, and the box ends up
        // checked. Setting the state alone would leave the program unaware of it.
        actions->doAction(actions->actionNames().first());
        QCOMPARE(clicks.count(), 1);
        QVERIFY(accessible->state().checked);
    }

    // Qt Test calls this before the other tests, wherever it stands in the class. Later tests
    // count on exactly these entries: two folders, and three files of which "packed.zipx" matches
    // none of the types they allow.
    void initTestCase()
    {
        // Keeps the user's own settings out of the tests, both those that are read and those that
        // panels write when they close. It has to happen before the first QSettings object exists,
        // as the path isn't changed for existing ones.
        QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, m_folder.path());
        // Opening for writing creates the empty file, and the temporary QFile closes it at the end
        // of the statement.
        for (const auto* name : { "photo.jpeg", "notes.txt", "packed.zipx" })
            QVERIFY(QFile(m_folder.filePath(name)).open(QIODevice::WriteOnly));
        for (const auto* name : { "a", "b" })
            QVERIFY(QDir(m_folder.path()).mkdir(name));
    }

    // Each row holds the kind of panel, the text in the name field, the file names that come back
    // and whether a message appears. The allowed types are "jpg" and "zip" throughout. Nothing
    // chosen and nothing refused together mean that the user cancelled.
    void filesAreTyped_data()
    {
        QTest::addColumn<FilePanel::Kind>("kind");
        QTest::addColumn<QString>("typed");
        QTest::addColumn<QStringList>("chosen");
        QTest::addColumn<bool>("isRefused");

        // "jpg" stands for the type and not for one spelling of it, so "photo.jpeg" passes.
        QTest::newRow("the whole type is allowed")
            << FilePanel::Kind::OpenFile << "photo.jpeg" << QStringList { "photo.jpeg" } << false;
        QTest::newRow("a name that the list hides")
            << FilePanel::Kind::OpenFile << "notes.txt" << QStringList() << true;
        // Unlike "jpeg" for "jpg", "zipx" isn't accepted as another spelling of "zip".
        QTest::newRow("packed as few programs can read it")
            << FilePanel::Kind::OpenFile << "packed.zipx" << QStringList() << true;
        // The first allowed type supplies the ending when the typed name has none: "new" becomes
        // "new.jpg".
        QTest::newRow("a new file gets its ending")
            << FilePanel::Kind::SaveFile << "new" << QStringList { "new.jpg" } << false;
        // What follows the last dot counts as an ending only if it is an allowed one. The "0" of
        // "new 1.0" isn't, so ".jpg" is added and nothing is cut off.
        QTest::newRow("a new file with a dot in its name")
            << FilePanel::Kind::SaveFile << "new 1.0" << QStringList { "new 1.0.jpg" } << false;
        // Quotation marks inside a name are part of it. Only a pair around the whole text is taken
        // off, as in the next row.
        QTest::newRow("a new file with quotation marks in its name")
            << FilePanel::Kind::SaveFile << "a \"photo.jpeg\" 2"
            << QStringList { "a \"photo.jpeg\" 2.jpg" } << false;
        QTest::newRow("copied with quotation marks")
            << FilePanel::Kind::OpenFile << "\"photo.jpeg\"" << QStringList { "photo.jpeg" }
            << false;
        QTest::newRow("copied with a line break") << FilePanel::Kind::OpenFile << "photo.jpeg\n"
                                                  << QStringList { "photo.jpeg" } << false;
        // The break inside the title, two characters long, becomes a single space, and the one at
        // the end disappears: "Two lines.jpg".
        QTest::newRow("a new file with the line breaks of a copied title")
            << FilePanel::Kind::SaveFile << "Two\r\nlines\n"
            << QStringList { "Two lines.jpg" } << false;
        QTest::newRow("the path of a new file, with quotation marks")
            << FilePanel::Kind::SaveFile << '\'' + m_folder.filePath("new") + '\''
            << QStringList { "new.jpg" } << false;
        // The full-width tilde has to mean the home folder as "~" does. The rest is the path from
        // there to the temporary folder, which may climb with "..".
        QTest::newRow("the tilde of a Chinese input method")
            << FilePanel::Kind::OpenFile
            << "～/" + QDir::home().relativeFilePath(m_folder.filePath("photo.jpeg"))
            << QStringList { "photo.jpeg" } << false;
        // "photo.jpeg" exists, so a panel that picked the quoted part out of the text would
        // wrongly succeed here.
        QTest::newRow("a missing file with quotation marks in its name")
            << FilePanel::Kind::OpenFile << "a \"photo.jpeg\" 2.jpg" << QStringList() << true;
        QTest::newRow("a file in place of a folder")
            << FilePanel::Kind::ChooseFolder << "photo.jpeg" << QStringList() << true;
        QTest::newRow("a new file in a folder that isn't there")
            << FilePanel::Kind::SaveFile << "c/new.jpg" << QStringList() << true;
        QTest::newRow("a missing file")
            << FilePanel::Kind::OpenFile << "gone.jpg" << QStringList() << true;
        QTest::newRow("a missing folder")
            << FilePanel::Kind::ChooseFolder << "gone" << QStringList() << true;
        // The message is the question whether to replace the file. It is left unanswered, so
        // nothing is chosen.
        QTest::newRow("a file that would be replaced")
            << FilePanel::Kind::SaveFile << "photo.jpeg" << QStringList() << true;
        QTest::newRow("cancelled") << FilePanel::Kind::SaveFile << "" << QStringList() << false;
    }

    // Covers the blocking way to ask: choose() without a callback runs on a queue thread while the
    // main thread plays the user.
    void filesAreTyped()
    {
        QFETCH(FilePanel::Kind, kind);
        QFETCH(QString, typed);
        QFETCH(bool, isRefused);

        // The task takes a copy, so both copies have to lead to the same result: the queue thread
        // gives it and the main thread waits for it.
        const Answer<QStringList> answer;
        GlobalQueue::post([=, folder = m_folder.path()] {
            const QStringList types { "jpg", "zip" };
            answer.give(
                FilePanel { .kind = kind, .directory = folder, .allowedTypes = types }.choose());
        });
        // Checks again and again while events are handled, which the panel needs in order to
        // appear, since another thread asks for it.
        QTRY_VERIFY(openWindow<QFileDialog>());
        // Becomes null when the panel is destroyed, which the last line of this test waits for. A
        // plain pointer would dangle there.
        const QPointer panel = openWindow<QFileDialog>();
        // The list of types shows the short endings as they were given, although "jpeg" is
        // accepted, too.
        if (kind != FilePanel::Kind::ChooseFolder)
            QCOMPARE(panel->findChild<QComboBox*>("fileTypeCombo")->currentText(), "*.jpg *.zip");
        auto* name = panel->findChild<QLineEdit*>();
        name->setFocus();
        QTRY_VERIFY(name->hasFocus());
        name->setText(typed);
        // A row without text stands for a user who gives up, hence Escape.
        QTest::keyClick(name, typed.isEmpty() ? Qt::Key_Escape : Qt::Key_Return);
        // The key is handled before keyClick returns, so a refusal must already be visible and no
        // waiting is needed.
        QCOMPARE(openWindow<QMessageBox>() != nullptr, isRefused);
        // A refusal leaves the panel open for another try. The test then closes it, which gives
        // the waiting thread its empty answer.
        if (isRefused) {
            QVERIFY(panel->isVisible());
            // As when its plugin is unloaded: the message goes with it.
            panel->reject();
            QTRY_VERIFY(!openWindow<QMessageBox>());
        }
        QStringList chosen;
        // Only the names are compared, because the rows can't know the temporary folder in every
        // case.
        for (const auto& path : answer.wait())
            chosen << QFileInfo(path).fileName();
        QTEST(chosen, "chosen");
        QTRY_VERIFY(!panel);
    }

    // With the name of an existing folder in the field the button would open that folder and not
    // save. The two labels are compared with each other, so the wording doesn't matter.
    void theButtonTellsWhetherItSaves()
    {
        QWidget owner;
        owner.show();
        FilePanel { .kind = FilePanel::Kind::SaveFile }.choose(&owner, [](const QStringList&) {});
        auto* panel = openWindow<QFileDialog>();
        auto* name = panel->findChild<QLineEdit*>();
        const auto* button = panel->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save);
        name->setText(m_folder.filePath("a"));
        const auto open = button->text();
        name->setText(m_folder.filePath("new"));
        QVERIFY(button->text() != open);
        panel->reject();
    }

    // After No the panel must stay open with the name still in it, so that the same Return asks
    // again; only Yes hands the path to the callback.
    void filesAreReplacedWhenTheUserAgrees()
    {
        QWidget owner;
        owner.show();
        QStringList chosen;
        FilePanel { .kind = FilePanel::Kind::SaveFile,
            .directory = m_folder.path(),
            .nameFieldValue = "photo.jpeg" }
            .choose(&owner, [&](const QStringList& paths) { chosen = paths; });
        auto* panel = openWindow<QFileDialog>();
        for (const auto button : { QMessageBox::No, QMessageBox::Yes }) {
            // Checked at the start of both rounds: in the second one it proves that No has chosen
            // nothing.
            QVERIFY(chosen.isEmpty());
            QTest::keyClick(panel->findChild<QLineEdit*>(), Qt::Key_Return);
            auto* question = openWindow<QMessageBox>();
            QVERIFY(question);
            QVERIFY(question->text().startsWith("photo.jpeg "));
            question->button(button)->click();
        }
        QCOMPARE(chosen, QStringList { m_folder.filePath("photo.jpeg") });
    }

    // Columns are the allowed type, the proposed name, what the field shows at first and what it
    // holds after "mine" was typed.
    void typingReplacesTheProposedNameButNotItsEnding_data()
    {
        QTest::addColumn<QString>("type");
        QTest::addColumn<QString>("proposed");
        QTest::addColumn<QString>("shown");
        QTest::addColumn<QString>("typed");

        QTest::newRow("usual") << "zip"
                               << "Logs 1.0.zip"
                               << "Logs 1.0.zip"
                               << "mine.zip";
        // The ending is the whole allowed type and not just what follows the last dot; otherwise
        // "mine.gz" would come out.
        QTest::newRow("long ending") << "tar.gz"
                                     << "a.tar.gz"
                                     << "a.tar.gz"
                                     << "mine.tar.gz";
        // ".2" isn't the allowed ending, so the entire proposal is replaced and nothing of it
        // remains.
        QTest::newRow("none yet") << "pdf"
                                  << "Report 1.2"
                                  << "Report 1.2"
                                  << "mine";
        // A slash would separate folders, so "12/26.csv" is shown as "12-26.csv".
        QTest::newRow("date") << "csv"
                              << "12/26.csv"
                              << "12-26.csv"
                              << "mine.csv";
    }

    void typingReplacesTheProposedNameButNotItsEnding()
    {
        QFETCH(const QString, type);
        QFETCH(const QString, proposed);
        QWidget owner;
        owner.show();
        FilePanel { .kind = FilePanel::Kind::SaveFile,
            .directory = m_folder.path(),
            .allowedTypes = { type },
            .nameFieldValue = proposed }
            .choose(&owner, [](const QStringList&) {});
        auto* panel = openWindow<QFileDialog>();
        auto* name = panel->findChild<QLineEdit*>();
        QTRY_VERIFY(name->hasFocus());
        QTEST(name->text(), "shown");
        // Typed text replaces what is selected. With "a.tar.gz" just the "a" is, which leaves
        // "mine.tar.gz".
        QTest::keyClicks(name, "mine");
        QTEST(name->text(), "typed");
        panel->reject();
    }

    void typedFoldersAreChosen_data()
    {
        QTest::addColumn<bool>("seemsInactive");
        QTest::newRow("usual") << false;
        // On a busy machine the news that the panel has the keys comes late.
        QTest::newRow("in a panel that seems to lack the keys") << true;
    }

    // The panel starts in "a" and the full path of its neighbour "b" is typed, so an answer that
    // ignored the field would show.
    void typedFoldersAreChosen()
    {
        QFETCH(bool, seemsInactive);
        QWidget owner;
        owner.show();
        QStringList chosen;
        FilePanel { .kind = FilePanel::Kind::ChooseFolder, .directory = m_folder.filePath("a") }
            .choose(&owner, [&](const QStringList& paths) { chosen = paths; });
        auto* panel = openWindow<QFileDialog>();
        auto* name = panel->findChild<QLineEdit*>();
        name->setFocus();
        QTRY_VERIFY(name->hasFocus());
        // Without an active window the field loses its focus, yet the keys are still delivered to
        // it. The text has to count all the same.
        if (seemsInactive)
            QApplication::setActiveWindow(nullptr);
        QCOMPARE(name->hasFocus(), !seemsInactive);
        QTest::keyClicks(name, m_folder.filePath("b"));
        QCOMPARE(name->text(), m_folder.filePath("b"));
        QTest::keyClick(name, Qt::Key_Return);
        QCOMPARE(chosen, QStringList(m_folder.filePath("b")));
    }

    // A folder can be named by selecting it in the list or by typing. Whichever happened last
    // decides, in both directions, and the cases below alternate between the two with fresh
    // panels.
    void whatCameLastIsChosen()
    {
        const QTemporaryDir folder;
        const auto path = [&](const QString& name) { return folder.filePath(name); };
        // "a" precedes "a/inner" because mkdir creates one level at a time.
        for (const auto& name : { "a", "a/inner", "b", "c", ".hidden" })
            QVERIFY(QDir(folder.path()).mkdir(name));
        QWidget owner;
        owner.show();
        QStringList chosen;
        QFileDialog* panel = nullptr;
        QAbstractItemView* list = nullptr;
        QLineEdit* name = nullptr;
        // Empties the last answer first, so a panel that chooses nothing can't pass with the
        // result of the one before it. The pointers are renewed as they belong to the closed
        // panel.
        const auto open = [&](const QString& directory) {
            chosen.clear();
            FilePanel { .kind = FilePanel::Kind::ChooseFolder, .directory = directory }.choose(
                &owner, [&](const QStringList& paths) { chosen = paths; });
            panel = openWindow<QFileDialog>();
            list = panel->findChild<QAbstractItemView*>("treeView");
            name = panel->findChild<QLineEdit*>();
            QTRY_VERIFY(name->hasFocus());
        };
        const auto select = [&](const QString& item) {
            list->setFocus();
            QTRY_VERIFY(list->hasFocus());
            // Searches anew at each try: the model reads the folder in the background, and its
            // rows appear some time after the panel.
            const auto rows = [&] {
                return list->model()->match(list->model()->index(0, 0, list->rootIndex()),
                    Qt::DisplayRole, item, 1, Qt::MatchExactly);
            };
            QTRY_VERIFY(!rows().isEmpty());
            list->setCurrentIndex(rows().first());
            QCOMPARE(name->text(), item);
        };
        const auto type = [&](const QString& text) {
            name->setFocus();
            QTRY_VERIFY(name->hasFocus());
            // Typing then replaces the name that a selection has put into the field instead of
            // adding to it.
            name->selectAll();
            QTest::keyClicks(name, text);
        };
        const auto agree = [&] {
            panel->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
        };

        open(folder.path());
        select("a");
        // The slash at the end must not keep "b" from being found.
        type("b/");
        agree();
        QCOMPARE(chosen, QStringList(path("b")));

        open(folder.path());
        type("b");
        select("c");
        agree();
        QCOMPARE(chosen, QStringList(path("c")));

        open(folder.path());
        select("b");
        // As assistive technology does.
        name->setText("c");
        agree();
        QCOMPARE(chosen, QStringList(path("c")));

        open(folder.path());
        // The panel doesn't list hidden folders at first, but whoever knows the name can type it.
        type(".hidden");
        agree();
        QCOMPARE(chosen, QStringList(path(".hidden")));

        // As it was copied on the desktop.
        open(folder.path());
        type("file://" + path("%62"));
        agree();
        QCOMPARE(chosen, QStringList(path("b")));

        open(folder.path());
        // Both the single quotation marks and the space after them have to go.
        type('\'' + path("b") + "' ");
        agree();
        QCOMPARE(chosen, QStringList(path("b")));

        // The folder above, and not one in it that is called like the selected one.
        open(path("a"));
        select("inner");
        // Going up must empty the field. If "inner" stayed there, the answer would be sought as
        // "inner" in the folder above.
        panel->findChild<QToolButton*>("toParentButton")->click();
        QCOMPARE(name->text(), "");
        agree();
        QCOMPARE(chosen, QStringList(folder.path()));

        // Not the one beside a folder that another program renames.
        open(folder.path());
        select("b");
        QVERIFY(QDir(folder.path()).rename("b", "d"));
        // The panel learns of the renaming through the file system, hence the wait. The name must
        // stay "b" and not jump to a row that takes its place.
        QTRY_VERIFY(!list->selectionModel()->hasSelection());
        QCOMPARE(name->text(), "b");
        panel->reject();
    }

    /// As when a plugin was dropped on the list of plugins.
    void whatIsSelectedFromTheStartNeedsOnlyReturn()
    {
        QWidget owner;
        owner.show();
        for (const auto& name : { "a", "photo.jpeg" }) {
            QStringList chosen;
            // countsAsFile makes the folder "a" count as a file, so Return chooses it instead of
            // opening it, although it lacks the allowed ending. The photo passes by its type.
            FilePanel {
                .selectedPath = m_folder.filePath(name),
                .allowedTypes = { "jpg" },
                .countsAsFile = [](const QString& folder) { return folder.endsWith("/a"); }
            }.choose(&owner, [&](const QStringList& paths) { chosen = paths; });
            QTest::keyClick(openWindow<QFileDialog>()->findChild<QLineEdit*>(), Qt::Key_Return);
            QCOMPARE(chosen, QStringList(m_folder.filePath(name)));
        }
    }

    /// The panel knows the folder already, but not what lies in it.
    void folderOnAShareThatFallsSilent()
    {
        QWidget owner;
        owner.show();
        // Remembered so that the function below can tell on which thread it is asked.
        const auto mainThread = std::this_thread::get_id();
        // Serves as a gate: threads that wait for it stand still until the test gives it.
        const Answer<std::monostate> end;
        FilePanel {
            .selectedPath = m_folder.filePath("a"),
            .countsAsFile =
                [=](const QString&) {
                    // Other threads get no answer before the gate opens, like a look at a silent
                    // share. The main thread is answered at once, since it would otherwise block
                    // the test itself.
                    if (std::this_thread::get_id() != mainThread)
                        end.wait();
                    return true;
                }
        }.choose(&owner, [&](const QStringList&) { QFAIL("Chosen without an answer"); });
        auto* panel = openWindow<QFileDialog>();
        // With the answer outstanding, Return has to lead to a message instead of a choice or an
        // endless wait.
        QTest::keyClick(panel->findChild<QLineEdit*>(), Qt::Key_Return);
        // Given before the checks, because a failing check leaves the function at once and would
        // keep the other thread waiting.
        end.give({});
        QVERIFY(panel->isVisible());
        QVERIFY(openWindow<QMessageBox>());
        delete panel;
    }

    /// On a busy machine it comes after they have closed.
    void aKeyPressedInTheProposedNamesReachesTheField()
    {
        QWidget owner;
        owner.show();
        FilePanel {}.choose(&owner, [](const QStringList&) {});
        auto* panel = openWindow<QFileDialog>();
        auto* field = panel->findChild<QLineEdit*>("fileNameEdit");
        auto* names = field->completer()->popup();
        // The slash calls for proposals and Backspace empties the field again. The next key goes
        // to the list of names, yet must end up as the only letter in the field.
        QTest::keyClick(field, Qt::Key_Slash);
        QTest::keyClick(field, Qt::Key_Backspace);
        QTest::keyClick(names, Qt::Key_A);
        QCOMPARE(field->text(), "a");
        delete panel;
    }

    // Where several names are allowed, quotation marks also separate them. A folder that has them
    // in its name must still be found by selecting it, by its path and within a quoted list.
    void quotationMarksBelongToNames()
    {
        const QTemporaryDir folder;
        const QString quoted = "\"Final\" mixes";
        // "Final" exists beside the quoted folder and inside it, so splitting the name at its
        // marks would find a real but wrong folder.
        for (const auto& name : { QString("Final"), quoted, quoted + "/Final" })
            QVERIFY(QDir(folder.path()).mkdir(name));
        QWidget owner;
        owner.show();
        QStringList chosen;
        const auto open = [&](FilePanel::Kind kind) {
            chosen.clear();
            FilePanel { .kind = kind, .directory = folder.path(), .allowsMultiple = true }.choose(
                &owner, [&](const QStringList& paths) { chosen = paths; });
            return openWindow<QFileDialog>();
        };

        auto* panel = open(FilePanel::Kind::ChooseFolder);
        auto* list = panel->findChild<QAbstractItemView*>("treeView");
        QTRY_COMPARE(list->model()->rowCount(list->rootIndex()), 2);
        const auto row = list->model()->match(list->model()->index(0, 0, list->rootIndex()),
            Qt::DisplayRole, quoted, 1, Qt::MatchExactly);
        list->setFocus();
        QTRY_VERIFY(list->hasFocus());
        // value(0) gives an invalid index if nothing matches, and the comparison below fails
        // instead of the program.
        list->setCurrentIndex(row.value(0));
        QCOMPARE(panel->findChild<QLineEdit*>()->text(), quoted);
        panel->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
        QCOMPARE(chosen, QStringList(folder.filePath(quoted)));

        const auto type = [&](const QString& text) {
            auto* name = panel->findChild<QLineEdit*>();
            name->setFocus();
            QTRY_VERIFY(name->hasFocus());
            QTest::keyClicks(name, text);
            panel->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
        };
        panel = open(FilePanel::Kind::ChooseFolder);
        type(folder.filePath(quoted));
        QCOMPARE(chosen, QStringList(folder.filePath(quoted)));
        panel = open(FilePanel::Kind::ChooseFolder);
        // The field then holds "Final" and ""Final" mixes", each in its own pair of marks. The
        // inner pair has to stay with the second name.
        type("\"Final\" \"" + quoted + '"');
        QCOMPARE(chosen, QStringList({ folder.filePath("Final"), folder.filePath(quoted) }));
        // When files are asked for, naming a folder enters it: the panel moves there and stays
        // open.
        panel = open(FilePanel::Kind::OpenFile);
        type(quoted);
        QCOMPARE(panel->directory().path(), folder.filePath(quoted));
        panel->reject();
    }

    void severalFoldersAreChosen()
    {
        QWidget owner;
        owner.show();
        QStringList chosen;
        // A panel that nobody has just asked for blocks its owner later.
        UserRequest::note();
        // Without a display, whoever moves no pointer might be typing elsewhere.
        QCursor::setPos(QCursor::pos() + QPoint(100, 0));
        FilePanel { .kind = FilePanel::Kind::ChooseFolder,
            .directory = m_folder.path(),
            .allowsMultiple = true }
            .choose(&owner, [&](const QStringList& paths) { chosen = paths; });
        auto* panel = openWindow<QFileDialog>();
        QVERIFY(panel && panel->windowModality() == Qt::WindowModal);
        auto* list = panel->findChild<QAbstractItemView*>("listView");
        // Just "a" and "b", as files don't count here. The selection has to wait until both are
        // loaded.
        QTRY_COMPARE(list->model()->rowCount(list->rootIndex()), 2);
        list->selectAll();
        panel->findChild<QLineEdit*>()->setFocus();
        QTest::keyClick(panel->findChild<QLineEdit*>(), Qt::Key_Return);
        // The order of a selection isn't promised, so it is sorted before the comparison.
        chosen.sort();
        QCOMPARE(chosen, QStringList({ m_folder.filePath("a"), m_folder.filePath("b") }));
    }

    void arrowKeysReachAllPlaces()
    {
        QWidget owner;
        owner.show();
        FilePanel { .kind = FilePanel::Kind::ChooseFolder, .directory = m_folder.path() }.choose(
            &owner, [](const QStringList&) {});
        auto* panel = openWindow<QFileDialog>();
        auto* list = panel->findChild<QAbstractItemView*>("listView");
        QTRY_COMPARE(list->model()->rowCount(list->rootIndex()), 2);
        // Selects a folder in the list first, so the button's state below has to follow the places
        // and not this selection.
        QTest::keyClick(list, Qt::Key_Down);
        const auto* button = panel->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open);
        auto* places = panel->findChild<QAbstractItemView*>("sidebar");
        const int count = places->model()->rowCount();
        QVERIFY(count > 1);
        // The first press lands on row 0 and each further one goes a row down, so after the press
        // in round 2 row 2 is selected.
        for (int place = 0; place < count; ++place) {
            QTest::keyClick(places, Qt::Key_Down);
            QCOMPARE(places->selectionModel()->selectedIndexes().value(0).row(), place);
            // The first one is the computer, which is no folder.
            QCOMPARE(button->isEnabled(), place > 0);
        }
        panel->reject();
    }

    // The panel may treat relative and absolute paths alike when both lead to the same folder; the
    // list must still hold each of the 1000 files.
    void theFolderInWhichTheProgramRunsIsShownWhole()
    {
        const QTemporaryDir folder;
        constexpr int files = 1000;
        for (int number = 0; number < files; ++number)
            QVERIFY(QFile(folder.filePath(QString::number(number))).open(QIODevice::WriteOnly));
        // Remembers the old folder when the guard is made, before the change. Being declared after
        // the temporary folder, it goes first and leaves that folder before it is removed.
        const auto back = qScopeGuard([before = QDir::currentPath()] { QDir::setCurrent(before); });
        QDir::setCurrent(folder.path());
        QWidget owner;
        owner.show();
        FilePanel { .directory = folder.path() }.choose(&owner, [](const QStringList&) {});
        auto* panel = openWindow<QFileDialog>();
        const auto* list = panel->findChild<QAbstractItemView*>("listView");
        QTRY_COMPARE(list->model()->rowCount(list->rootIndex()), files);
        panel->reject();
    }

    void allFilesAreChosenWithoutTheFoldersAmongThem()
    {
        QWidget owner;
        owner.show();
        QStringList chosen;
        FilePanel {
            .directory = m_folder.path(), .allowedTypes = { "txt", "jpg" }, .allowsMultiple = true
        }
            .choose(&owner, [&](const QStringList& paths) { chosen = paths; });
        auto* panel = openWindow<QFileDialog>();
        auto* list = panel->findChild<QAbstractItemView*>("listView");
        // "a", "b", "notes.txt" and "photo.jpeg"; "packed.zipx" is filtered out. Selecting
        // everything thus includes two folders, which the answer must lack.
        QTRY_COMPARE(list->model()->rowCount(list->rootIndex()), 4);
        list->selectAll();
        QTest::keyClick(panel->findChild<QLineEdit*>(), Qt::Key_Return);
        chosen.sort();
        QCOMPARE(chosen,
            QStringList({ m_folder.filePath("notes.txt"), m_folder.filePath("photo.jpeg") }));
    }

    // Feeds an unreachable folder to the panel in the ways it can arrive: remembered settings, the
    // current folder, the arguments and typing. The main thread must not look at it, and closing
    // must not wait for a thread that does.
    void goneSharesHaltNothing()
    {
        // Opens the settings in which Qt's own file dialog keeps its last folder, places and
        // history. They lie in the temporary folder since initTestCase.
        QSettings toolkit(QSettings::UserScope, "QtProject");
        const auto address = QUrl::fromLocalFile(unreachable).toString();
        toolkit.setValue("FileDialog/lastVisited", address);
        toolkit.setValue("FileDialog/shortcuts", QStringList { "file:", address });
        toolkit.setValue("FileDialog/history", QStringList { "file:///", address });
        // The toolkit reads no history without it.
        toolkit.setValue("FileDialog/sidebarWidth", 150);
        QWidget owner;
        owner.show();
        FilePanel().choose(&owner, [](const auto&) {});
        auto* earlier = openWindow<QFileDialog>();
        earlier->setDirectory(unreachable);
        // It answered until then.
        hasHaltedProgram = false;
        earlier->reject();
        FilePanel { .directory = unreachable, .selectedPath = unreachable + "/file" }.choose(
            &owner, [](const auto&) {});
        auto* panel = openWindow<QFileDialog>();
        QVERIFY(panel);
        // Instead of the silent folder the panel shows the home folder.
        QCOMPARE(panel->directory().path(), QDir::homePath());
        auto* name = panel->findChild<QLineEdit*>();
        QTest::keyClicks(name, unreachable);
        QTest::keyClick(name, Qt::Key_Return);
        QVERIFY(openWindow<QMessageBox>());
        // Opening this list shows the remembered folders, another occasion to look at them.
        panel->findChild<QComboBox*>("lookInCombo")->showPopup();
        delete panel;
        QVERIFY(!hasHaltedProgram);
        // Unreachable for now isn't gone for good: the user's places and history must survive the
        // panels.
        for (const auto* remembered : { "FileDialog/shortcuts", "FileDialog/history" })
            QVERIFY(toolkit.value(remembered).toStringList().contains(address));
        // Removes the remembered folders so that later tests don't start from them.
        toolkit.clear();

        const QTemporaryDir folder;
        // Here the silent folder lies among others, so a look at it raises the counters instead of
        // passing unnoticed.
        QVERIFY(QDir(folder.path()).mkdir("unreachable"));
        const auto asked = std::make_shared<AwaitedDialogs>();
        // Current only while the panel is opened, so that this one registers with it and later
        // ones don't.
        AwaitedDialogs::setCurrent(asked);
        FilePanel { .directory = m_folder.path() }.choose(&owner, [](const auto&) {});
        AwaitedDialogs::setCurrent(nullptr);
        auto* last = openWindow<QFileDialog>();
        QTest::keyClicks(last->findChild<QLineEdit*>(), folder.filePath("a"));
        // Completing the typed path leads another thread to the silent neighbour. Only once it is
        // stuck there does closing the panel prove something.
        QTRY_VERIFY(begunLooks > 0);
        last->reject();
        QVERIFY(!asked->areOpen());
        QCoreApplication::processEvents();
        // Still zero, so the panel closed while the look was asleep and nobody waited out its four
        // seconds.
        QCOMPARE(endedLooks, 0);
        QVERIFY(!hasHaltedProgram);
    }

    /// Icons are taken from the same folder one after the other.
    void theNextPanelBeginsWhereTheLastOneEnded()
    {
        QWidget owner;
        owner.show();
        const auto open = [&] {
            FilePanel().choose(&owner, [](const QStringList&) {});
            return openWindow<QFileDialog>();
        };
        auto* panel = open();
        // Differs from the size the panel came with, so the comparison at the end can't succeed by
        // chance.
        const auto size = panel->size() - QSize(30, 20);
        panel->resize(size);
        auto* name = panel->findChild<QLineEdit*>();
        // Names a file outside the current folder; the next panel has to open where that file
        // lies, not where this one began.
        name->setText(m_folder.filePath("notes.txt"));
        QTest::keyClick(name, Qt::Key_Return);
        QVERIFY(!panel->isVisible());
        panel = open();
        QCOMPARE(panel->directory().path(), m_folder.path());
        QCOMPARE(panel->size(), size);
        panel->reject();
    }

    /// In the panels of other programs, too, they would stay when they are unplugged.
    void disksArePlacesForAsLongAsThePanelIsOpen()
    {
        const auto home = qgetenv("HOME");
        qputenv("HOME", QFile::encodeName(m_folder.path()));
        // Puts the old home back even when a check fails and leaves the function early.
        const auto end = qScopeGuard([&] { qputenv("HOME", home); });
        const auto disk = m_folder.filePath("a");
        ScriptedVolumes volumes;
        for (const auto& folder : { disk, QString("/usr") })
            volumes.put(folder, std::nullopt);

        QWidget owner;
        owner.show();
        // The folder doesn't exist, so the panel climbs from "a/renamed/meanwhile" to the nearest
        // one that does, the disk itself.
        FilePanel { .kind = FilePanel::Kind::ChooseFolder,
            .directory = disk + "/renamed/meanwhile" }
            .choose(&owner, [](const auto&) {});
        auto* panel = openWindow<QFileDialog>();
        QCOMPARE(panel->directory().path(), disk);
        QVERIFY(panel->sidebarUrls().contains(QUrl::fromLocalFile(disk)));
        QVERIFY(!panel->sidebarUrls().contains(QUrl::fromLocalFile("/usr")));
        // QFileDialog protects accept() while QDialog has it public. The call is virtual, so the
        // panel's own version still runs.
        static_cast<QDialog*>(panel)->accept();
        QVERIFY(!panel->sidebarUrls().contains(QUrl::fromLocalFile(disk)));

        // Nobody may write beside it.
        FilePanel { .kind = FilePanel::Kind::SaveFile }.choose(&owner, [](const auto&) {});
        panel = openWindow<QFileDialog>();
        // Without a folder of its own the panel starts in the disk chosen last, and not in the
        // folder above it.
        QCOMPARE(panel->directory().path(), disk);
        panel->reject();
    }

    void proposedNamesCloseBeforeThePanel()
    {
        QWidget owner;
        owner.show();
        FilePanel { .kind = FilePanel::Kind::ChooseFolder, .directory = m_folder.path() }.choose(
            &owner, [](const QStringList&) {});
        auto* panel = openWindow<QFileDialog>();
        QTest::keyClicks(panel->findChild<QLineEdit*>(), "a");
        // The names are proposed with a delay, and the test means nothing unless they are open
        // when the panel is accepted.
        QTRY_VERIFY(QApplication::activePopupWidget());
        static_cast<QDialog*>(panel)->accept();
        QVERIFY(!panel->isVisible());
        QVERIFY(!QApplication::activePopupWidget());
    }

    void openedFoldersProposeNothing()
    {
        QWidget owner;
        owner.show();
        FilePanel { .directory = QDir::rootPath() }.choose(&owner, [](const QStringList&) {});
        auto* panel = openWindow<QFileDialog>();
        auto* name = panel->findChild<QLineEdit*>("fileNameEdit");
        // Twenty milliseconds between the keys let the proposals keep up with the path.
        QTest::keyClicks(name, m_folder.path(), Qt::NoModifier, 20);
        QTRY_VERIFY(QApplication::activePopupWidget());
        QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Return);
        QTRY_COMPARE(panel->directory().path(), m_folder.path());
        // Gives late proposals for the newly opened folder time to appear; checking at once would
        // miss them.
        QTest::qWait(300);
        QVERIFY(!QApplication::activePopupWidget());
        panel->reject();
    }

    void clicksBesideProposedNamesCount()
    {
        QWidget owner;
        owner.show();
        QStringList chosen;
        FilePanel { .kind = FilePanel::Kind::ChooseFolder, .directory = m_folder.path() }.choose(
            &owner, [&](const QStringList& paths) { chosen = paths; });
        auto* panel = openWindow<QFileDialog>();
        auto* name = panel->findChild<QLineEdit*>();
        // An open popup receives clicks even beside it. So the click goes to the popup's window,
        // at a point that lies over the given widget, and has to take effect there as well as
        // close the names.
        const auto typeAndClick = [&](const QWidget* widget, const QPoint& place) {
            name->setFocus();
            QTRY_VERIFY(name->hasFocus());
            name->selectAll();
            QTest::keyClicks(name, "a");
            QTRY_VERIFY(QApplication::activePopupWidget());
            auto* names = QApplication::activePopupWidget()->windowHandle();
            QTest::mouseClick(
                names, Qt::LeftButton, {}, names->mapFromGlobal(widget->mapToGlobal(place)));
        };
        // Waits well past StrayClicks::unreadTime after opening, so the clicks below don't fall
        // into that time.
        QTest::qWait(2 * int(StrayClicks::unreadTime.count()));
        auto* list = panel->findChild<QAbstractItemView*>("treeView");
        QTRY_COMPARE(list->model()->rowCount(list->rootIndex()), 2);
        const auto row = list->model()->match(
            list->model()->index(0, 0, list->rootIndex()), Qt::DisplayRole, "b");
        // In coordinates of the viewport and not of the list, which is why the viewport is what
        // gets passed on.
        const auto place = list->visualRect(row.value(0)).center();
        typeAndClick(list->viewport(), place);
        QCOMPARE(name->text(), "b");
        // It may be the first of a double click. The test otherwise keeps clicks apart.
        QTest::lastMouseTimestamp -= QApplication::doubleClickInterval();
        QTest::mouseClick(
            panel->windowHandle(), Qt::LeftButton, {}, list->viewport()->mapTo(panel, place));
        QCOMPARE(panel->directory().dirName(), "b");
        panel->setDirectory(m_folder.path());
        QApplication::setActiveWindow(panel);
        const auto* button = panel->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open);
        // One click both closes the names and presses the button, so the typed "a" is chosen
        // without a second one.
        typeAndClick(button, button->rect().center());
        QCOMPARE(chosen, QStringList(m_folder.filePath("a")));
    }

    void progressLeavesOpenMenusToTheUser()
    {
        QMenu menu;
        menu.addAction("Quit");
        menu.popup({});
        QDialog progress;
        // Asked for while a menu is open, the window must neither close the menu nor get lost: it
        // appears once the menu is gone.
        DesktopWindows::openPanelWithoutKeys(progress);
        QVERIFY(menu.isVisible());
        menu.close();
        QTRY_VERIFY(progress.isVisible());
    }

    void keysShowHiddenFilesAndDeleteNone()
    {
        QWidget owner;
        owner.show();
        FilePanel { .kind = FilePanel::Kind::ChooseFolder, .directory = m_folder.path() }.choose(
            &owner, [](const QStringList&) {});
        auto* panel = openWindow<QFileDialog>();
        QVERIFY(!panel->findChild<QAction*>("qt_delete_action")->isVisible());
        auto* list = panel->findChild<QAbstractItemView*>("treeView");
        QTRY_COMPARE(list->model()->rowCount(list->rootIndex()), 2);
        // Views of the folder's contents must take no drops, which could move or copy files. Views
        // with another model, such as the places, are exempt.
        for (const auto* view : panel->findChildren<QAbstractItemView*>())
            QVERIFY(view->model() != list->model() || !view->viewport()->acceptDrops());
        list->setCurrentIndex(list->model()->index(0, 0, list->rootIndex()));
        list->setFocus();
        QTRY_VERIFY(list->hasFocus());
        QTest::keyClick(list, Qt::Key_H, Qt::ControlModifier);
        QVERIFY(panel->filter().testFlag(QDir::Hidden));
        bool isAsked = false;
        QTimer answer;
        // A question would run its own event loop inside keyClick and hold up the test. The timer
        // rejects it from there and records that it came.
        connect(&answer, &QTimer::timeout, [&] {
            if (auto* question = openWindow<QMessageBox>()) {
                isAsked = true;
                question->reject();
            }
        });
        answer.start(100);
        QTest::keyClick(list, Qt::Key_Delete);
        QVERIFY(!isAsked);
        panel->reject();
    }

    // Creates a third folder in the shared one. The tests above that count two folders have to run
    // before it.
    void applicationsAreFoundByTheNamesOfTheirFiles()
    {
        const auto usual = qgetenv("XDG_DATA_DIRS");
        const auto end = qScopeGuard([&] { qputenv("XDG_DATA_DIRS", usual); });
        qputenv("XDG_DATA_DIRS", QFile::encodeName(m_folder.path()));
        QDir(m_folder.path()).mkdir("applications");
        const auto place = [&](const QString& id) {
            return m_folder.filePath("applications/" + id + ".desktop");
        };
        // Two entries share the name "Files", and "thunar" is also the beginning of another file
        // name, so names alone can't tell them apart.
        for (const auto& [id, name] :
            { std::pair("nemo", "Files"), { "org.gnome.Nautilus", "Files" },
                { "thunar-bulk-rename", "Bulk Rename" }, { "thunar", "Thunar File Manager" } }) {
            QFile entry(place(id));
            QVERIFY(entry.open(QIODevice::WriteOnly));
            // The entry names sh because that program exists on the system.
            entry.write("[Desktop Entry]\nType=Application\nExec=sh\nName=" + QByteArray(name));
        }
        // "files nautilus" takes one word from the name and one from the file. "thunar" must
        // prefer the exact file name over "thunar-bulk-rename", which "thunar-bulk" finds.
        for (const auto& [typed, id] : { std::pair("files nautilus", "org.gnome.Nautilus"),
                 { "thunar", "thunar" }, { "thunar-bulk", "thunar-bulk-rename" } }) {
            QString chosen;
            QWidget owner;
            // The callback gets no value when nothing was chosen; the empty string then fails the
            // comparison.
            ApplicationPanel {}.choose(
                &owner, [&](const auto& file) { chosen = file.value_or(QString()); });
            QTRY_VERIFY(openWindow<QDialog>());
            auto* panel = openWindow<QDialog>();
            QTest::keyClicks(panel->findChild<QLineEdit*>(), typed);
            QTest::keyClick(panel, Qt::Key_Return);
            QCOMPARE(chosen, place(id));
        }
    }

    // Closing with Escape drops changes to a given colour, so "#ff0000" comes back. Without one
    // there is nothing to return to, and the colour set last, "#336699", is the answer.
    void closedColorPanelAnswers_data()
    {
        QTest::addColumn<std::optional<QColor>>("color");
        QTest::addColumn<QColor>("answer");
        QTest::newRow("nothing to keep") << std::optional<QColor>() << QColor("#336699");
        QTest::newRow("one to change") << std::optional(QColor("#ff0000")) << QColor("#ff0000");
    }
    void closedColorPanelAnswers()
    {
        QFETCH(const std::optional<QColor>, color);
        const Answer<QColor> answer;
        // pick() without a callback blocks, so it runs on a queue thread while the main thread
        // operates the panel.
        GlobalQueue::post([=] { answer.give(ColorPanel { .color = color }.pick()); });
        QTRY_VERIFY(openWindow<QColorDialog>());
        auto* panel = openWindow<QColorDialog>();
        QCOMPARE(panel->currentColor(), color.value_or(Qt::black));
        panel->setCurrentColor("#336699");
        QTest::keyClick(panel, Qt::Key_Escape);
        QTEST(answer.wait(), "answer");
    }

    void colorPanelPicksFromTheScreenWhereItCan_data()
    {
        QTest::addColumn<QByteArray>("waylandDisplay");
        QTest::newRow("X11") << QByteArray();
        QTest::newRow("Wayland") << QByteArray("wayland-0");
    }
    // The environment alone decides here: with a Wayland display set, the button for picking from
    // the screen must be hidden or absent.
    void colorPanelPicksFromTheScreenWhereItCan()
    {
        QFETCH(QByteArray, waylandDisplay);
        const auto usual = qgetenv("WAYLAND_DISPLAY");
        const auto end = qScopeGuard([&] { qputenv("WAYLAND_DISPLAY", usual); });
        qputenv("WAYLAND_DISPLAY", waylandDisplay);
        ColorPanel {}.pick(nullptr, [](const QColor&) {});
        auto* panel = openWindow<QColorDialog>();
        QVERIFY(panel);
        const auto buttons = panel->findChildren<QPushButton*>();
        // Finds the button by Qt's untranslated English text, so the test relies on running
        // without a translation.
        const auto picks = std::ranges::any_of(buttons, [](const auto* button) {
            return button->isVisible() && button->text() == "&Pick Screen Color";
        });
        QCOMPARE(picks, waylandDisplay.isEmpty());
        panel->reject();
    }

private:
    // Lives as long as the test object and removes itself with all that the tests have put into
    // it.
    QTemporaryDir m_folder;
};

// Supplies main() with a QApplication, which the widgets need. The moc output is included below
// because the class with Q_OBJECT is defined in a source file and not in a header.
QTEST_MAIN(PanelsTest)
#include "PanelsTest.moc"
