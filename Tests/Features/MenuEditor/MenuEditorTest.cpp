/*
 * Drives the menu editor the way a person does, with clicks, keys and drops, and checks what the
 * outline, the inspector's form, the undo history and the stored menu show afterwards. An Editor
 * builds a shown split view controller on a manual clock, so typed text and searches take effect
 * when a test advances that clock, while focus, alerts and notifications may need a turn of the
 * event loop. Tests share one database for the whole run, which initTestCase sets up and init
 * visits before each test. Many tests therefore end by undoing all they did. Waiting with qWait(0)
 * between two changes keeps them separate steps in the history.
 */
#include "Common/Views/ExpandCollapseButton.h"
#include "Common/Views/OutlineView.h"
#include "Common/Views/SearchField.h"
#include "Core/Actions/MenuBuilder.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"
#include "Features/MenuEditor/Controllers/OnboardingGuide.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/RecordingShell.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/TestContainer.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTabBar>
#include <QTest>
#include <QTextEdit>
#include <ranges>

using namespace std::chrono_literals;

namespace {

/// Rows as they are compared: each write sets a new time.
QList<MenuItem> withoutTimes(QList<MenuItem> items)
{
    // The list is taken by value, so the times are cleared in a copy and the caller's items keep
    // theirs.
    for (auto& item : items)
        item.updatedAt = 0;
    // Sorting by id lets two lists match whatever order they were read in. The id is dereferenced,
    // so only items that have one may be passed.
    std::ranges::sort(items, {}, [](const MenuItem& item) { return *item.id; });
    return items;
}

/// The titles that the file manager's menu has for a text file.
QStringList fileManagerMenu()
{
    // Stands for one selected text file in its folder, which is what decides the entries the
    // builder gives for each item.
    const MenuContext context("/tmp", { "/tmp/notes.txt" });
    const auto& menus = MenuManager::shared();
    QStringList titles;
    // Reads from the menu manager and not from an editor's tree, so a title shows up here only
    // once it has been stored. Each builder gets the submenu of just one item, keyed by that
    // item's id.
    for (const auto& item : menus.fetchTopLevel(MenuLocation::context)) {
        const MenuBuilder builder({ { *item.id, menus.fetchSubmenu(*item.id) } }, {}, {});
        const auto entry = builder.buildMenuItem(item, &context);
        if (!entry || !entry->submenu)
            continue;
        // Only children of submenus are collected. An entry directly in the menu, or one the
        // builder leaves out for this file, adds nothing to the list.
        for (const auto& child : entry->submenu->entries)
            titles << child.title;
    }
    return titles;
}

/// The editor of one menu, with a person in front of it.
struct Editor {
    // The library's outline is looked up in the finished controller, so the controller has to be
    // built before this reference is bound.
    explicit Editor(MenuDisplayType menu = MenuDisplayType::ContextMenu)
        : controller(menu, clock)
        , templates(*controller.templates().view()->findChild<OutlineView*>())
    {
        // The large size gives most tests rows and fields without scrolling; those that are about
        // scrolling make the window lower themselves. It has to be shown, as the lookups below
        // skip widgets that aren't visible.
        controller.view()->resize(1000, 1400);
        controller.view()->show();
    }

    OutlineView& outline() { return *controller.designer().view()->findChild<OutlineView*>(); }
    MenuDataSource& tree() { return *controller.designer().dataSource(); }

    // Searches depth first from the first row for the exact text and stops at the first hit, so of
    // two equal titles the upper one is meant. Without a hit the index is invalid, which tests use
    // to show that a row is gone.
    static QModelIndex row(const OutlineView& outline, const QString& text)
    {
        const auto& model = *outline.model();
        return model
            .match(
                model.index(0, 0), Qt::DisplayRole, text, 1, Qt::MatchExactly | Qt::MatchRecursive)
            .value(0);
    }
    // A double click is made of a whole click, the double click event and a last release. The
    // modifiers go with the first click only.
    static void click(OutlineView& outline, const QModelIndex& row, int times = 1,
        Qt::KeyboardModifiers modifiers = {})
    {
        // The rectangle is in viewport coordinates, so a row out of sight would give a point
        // outside the viewport. Scrolling has to come before it is asked for.
        outline.scrollTo(row);
        const auto place = outline.visualRect(row).center();
        QTest::mouseClick(outline.viewport(), Qt::LeftButton, modifiers, place);
        if (times == 2) {
            QTest::mouseDClick(outline.viewport(), Qt::LeftButton, {}, place);
            QTest::mouseRelease(outline.viewport(), Qt::LeftButton, {}, place);
        }
    }

    /// The field in the inspector that shows this text.
    QLineEdit* field(const QString& text)
    {
        // Forms appear and go when control is back in the event loop.
        QApplication::processEvents();
        // A field is known by its present text, so after typing it is found under the new text
        // only. Fields on tabs that aren't open are skipped as not visible.
        for (auto* field : controller.inspector().view()->findChildren<QLineEdit*>()) {
            if (field->isVisible() && field->text() == text)
                return field;
        }
        return nullptr;
    }

    /// Those of the form in the inspector; nothing when there is none.
    QTabBar* tabs()
    {
        QApplication::processEvents();
        // Several forms can exist in the inspector for a while, so only a tab bar that is visible
        // counts.
        for (auto* tabs : controller.inspector().view()->findChildren<QTabBar*>()) {
            if (tabs->isVisible())
                return tabs;
        }
        return nullptr;
    }

    // With a step to undo the title names it, such as "撤销 添加菜单项"; with none it is just "撤销".
    QString undoTitle() const { return *controller.editCommandState(EditCommand::Undo)->title; }
    /// Undoes or redoes all there is.
    void repeat(EditCommand command)
    {
        // The state is asked anew before each step, since performing one decides whether there is
        // another.
        while (controller.editCommandState(command)->isEnabled)
            controller.performEditCommand(command);
    }

    // Members are built in this order: the controller is given the clock, and the reference to the
    // library's outline comes from the controller. Moving one of them would use something not yet
    // built.
    ManualClock clock;
    MenuEditorSplitViewController controller;
    OutlineView& templates;
};

}
// Lets the test tables hold functions as a column, to be fetched by type. The macro has to stand
// outside of any namespace, though Editor itself is in the unnamed one.
Q_DECLARE_METATYPE(std::function<void(Editor&)>)
Q_DECLARE_METATYPE(std::function<void(MenuItem&)>)

class MenuEditorTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // The container comes first, before the defaults, the preferences or the database are touched.
    // The guide is marked as shown before any editor is made, so that it doesn't come up during
    // the tests.
    void initTestCase()
    {
        m_container.emplace();
        UserDefaults::standard().setValue(OnboardingGuide::hasShownKey, true);
        PreferencesManager::shared();
    }

    // Qt Test calls this before each test function, and once more for each row of a table.
    void init() { AppDatabase::shared().initializeDefaultMenuItems(); }

    /// From the library over the form and the database into the file manager's menu.
    void templateBecomesAnEntryOfTheMenu()
    {
        // The steps go from a double click in the library to a title typed in the form, then to
        // the commit that stores it. At the end the whole history is run back and forth and
        // compared with snapshots.
        Editor editor;
        const auto before = editor.tree().allMenuItems();
        int changes = 0;
        const DistributedNotificationObserver observer(
            Notifications::settingDidChanged, [&](const Notification&) { ++changes; });

        // The selected group is where the template goes. It stays selected after the double click,
        // so the new row has to be looked up as its last child: with n children that is row n - 1.
        editor.click(editor.outline(), editor.row(editor.outline(), "新建文件"));
        editor.click(editor.templates, editor.row(editor.templates, "Markdown 文档"), 2);
        QCOMPARE(editor.undoTitle(), "撤销 添加菜单项");
        QCOMPARE(editor.outline().selectedRows().value(0).data().toString(), "新建文件");

        const auto group = editor.row(editor.outline(), "新建文件");
        auto& rows = *editor.outline().model();
        const auto added = rows.index(rows.rowCount(group) - 1, 0, group);
        QCOMPARE(added.data().toString(), "Markdown 文档");
        editor.click(editor.outline(), added);

        auto* title = editor.field("Markdown 文档");
        QVERIFY(title);
        title->selectAll();
        QTest::keyClicks(title, "Diary");
        // After 50 ms the outline already shows the typed title while the stored menu doesn't have
        // it. The manual clock keeps the edit in this state until the commit.
        editor.clock.advance(50ms);
        const auto row = editor.row(editor.outline(), "Diary");
        QVERIFY(row.isValid());
        QVERIFY(!fileManagerMenu().contains("Diary"));

        // Committing stores the title, and as a step of its own: the history now names a change
        // where it named an addition before.
        editor.controller.commitPendingEdits();
        QCOMPARE(editor.undoTitle(), "撤销 修改菜单项");
        QVERIFY(fileManagerMenu().contains("Diary"));
        QTRY_VERIFY(changes > 0);

        // Taken before anything is undone, so that redoing all can be compared with it. Times are
        // left out, since each step writes new ones.
        const auto after = editor.tree().allMenuItems();
        editor.repeat(EditCommand::Undo);
        QCOMPARE(editor.undoTitle(), "撤销");
        QCOMPARE(withoutTimes(editor.tree().allMenuItems()), withoutTimes(before));
        editor.repeat(EditCommand::Redo);
        QCOMPARE(withoutTimes(editor.tree().allMenuItems()), withoutTimes(after));
    }

    void newItemsGetTheirNameAtOnce()
    {
        Editor editor;
        // The form for the new item opens on its own, and its title field is found by the name
        // that new scripts get.
        editor.controller.designer().designerView().createMenuItem(ActionType::script);
        auto* title = editor.field("自定义脚本");
        QVERIFY(title);
        // The whole title is selected, so that the first letters typed replace it. This happens
        // through the event loop, hence the wait.
        QTRY_COMPARE(title->selectedText(), "自定义脚本");
        const auto* view = editor.controller.view();
        QCOMPARE(view->focusWidget(), title);

        // Not the first field of another tab.
        auto* tabs = editor.controller.inspector().view()->findChild<QTabBar*>();
        // The title field loses its page here, and the focus has to stay on the tab bar that was
        // used.
        tabs->setCurrentIndex(1);
        QCOMPARE(view->focusWidget(), tabs);
        tabs->setCurrentIndex(0);
        // Undoing removes the item along with the form that had the focus, which then must not
        // land in any line edit.
        editor.repeat(EditCommand::Undo);
        // Nor the search, now that the form has gone.
        QVERIFY(!qobject_cast<QLineEdit*>(view->focusWidget()));
    }

    // Each row adds an item in another way while a search is active and another item is selected.
    // The test then does the same for all of them.
    void namesTypedDuringASearchReachTheNewItem_data()
    {
        QTest::addColumn<std::function<void(Editor&)>>("add");
        QTest::newRow("the menu's Add") << std::function([](Editor& editor) {
            editor.controller.designer().designerView().createMenuItem(ActionType::script);
        });
        QTest::newRow("a double click in the library") << std::function([](Editor& editor) {
            editor.click(editor.templates, editor.row(editor.templates, "Markdown 文档"), 2);
        });
        QTest::newRow("a drop") << std::function([](Editor& editor) {
            // Takes whichever template is first, so the test reads the title from the item that
            // was added and expects no fixed one.
            const auto menuTemplate = MenuTemplateManager::shared().fetchAll().first();
            // A drop with no item as its target and the place 0.
            editor.controller.designer().designerView().acceptDrop(
                { DragPayload::ofTemplate(*menuTemplate->id) }, {}, 0);
        });
    }
    void namesTypedDuringASearchReachTheNewItem()
    {
        QFETCH(std::function<void(Editor&)>, add);
        Editor editor;
        // The ids in this snapshot are what tells the new item from the others later on.
        const auto before = editor.tree().allMenuItems();
        auto* search = editor.controller.designer().view()->findChild<SearchField*>();
        QTest::keyClicks(search, "Excel");
        // The search waits for the clock, so the outline is filtered only after this. The next
        // line makes sure of it, for without hidden rows the test would prove nothing.
        editor.clock.advance(200ms);
        QVERIFY(!editor.row(editor.outline(), "文本文件").isValid());
        editor.click(editor.outline(), editor.row(editor.outline(), "Excel 表格"));

        add(editor);
        // Adding has to end the search, as the new item's title wouldn't match "Excel" and its row
        // would stay hidden.
        QVERIFY(search->text().isEmpty());
        auto items = editor.tree().allMenuItems();
        // Drops all that was there before, which leaves exactly the one that was added.
        items.removeIf([&](const MenuItem& item) {
            return std::ranges::find(before, item.id, &MenuItem::id) != before.end();
        });
        QCOMPARE(items.size(), 1);
        // Only a row that can be seen gets selected.
        editor.controller.designer().selectMenuItem(*items.first().id);
        auto* title = editor.field(items.first().title);
        QVERIFY(title);
        title->selectAll();
        QTest::keyClicks(title, "Backup to USB");
        editor.controller.commitPendingEdits();
        QCOMPARE(editor.tree().menuItem(*items.first().id)->title, "Backup to USB");
        // "Excel 表格" was selected when the item was added. If the form still belonged to it, the
        // typed name would show up here.
        for (const auto& item : before)
            QCOMPARE(editor.tree().menuItem(*item.id)->title, item.title);
        editor.repeat(EditCommand::Undo);
    }

    void keysFindAnItemAndRenameIt()
    {
        Editor editor;
        auto* window = editor.controller.view();
        // Keys are sent to the window and not to a widget, so they go where the focus is. That
        // works only in the active window.
        window->activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(window));
        QTest::keyClick(window->windowHandle(), Qt::Key_F, Qt::ControlModifier);
        QTest::keyClicks(window->focusWidget(), "Excel");
        editor.clock.advance(200ms);
        // The group and the item in it.
        for (const auto key : { Qt::Key_Down, Qt::Key_Down, Qt::Key_F2 })
            QTest::keyClick(window->windowHandle(), key);
        // F2 moves the focus to the title through the event loop, so the test waits before it
        // types into whatever has the focus.
        QTRY_COMPARE(window->focusWidget(), editor.field("Excel 表格"));
        QTest::keyClicks(window->focusWidget(), "Bugdet");
        // One Undo takes the whole misspelt word back and leaves the keys in the field. The next
        // word has to give exactly "Budget" and not a mix of both.
        editor.controller.performEditCommand(EditCommand::Undo);
        QTest::keyClicks(window->focusWidget(), "Budget");
        QTest::keyClick(window->focusWidget(), Qt::Key_Return);
        QTRY_COMPARE(window->focusWidget(), &editor.outline());
        QVERIFY(editor.row(editor.outline(), "Budget").isValid());
        // Counted once the renaming is finished, so that the steps made by the next one show up as
        // a difference.
        const auto undoCount = editor.tree().undoManager().undoCount();
        QTest::keyClick(window->windowHandle(), Qt::Key_F2);
        QTRY_COMPARE(window->focusWidget(), editor.field("Budget"));
        QTest::keyClicks(window->focusWidget(), "x");
        // A second without typing turns the "x" into a step, hence one more than before. Escape
        // then has to take back that step too, and not only the text in the field.
        editor.clock.advance(1s);
        QCOMPARE(editor.tree().undoManager().undoCount(), undoCount + 1);
        QTest::keyClick(window->focusWidget(), Qt::Key_Escape);
        QCOMPARE(window->focusWidget(), &editor.outline());
        QCOMPARE(editor.tree().undoManager().undoCount(), undoCount);
        QVERIFY(editor.row(editor.outline(), "Budget").isValid());
        // What comes after a renaming keeps its step.
        QTest::keyClick(window->windowHandle(), Qt::Key_F2);
        QTRY_COMPARE(window->focusWidget(), editor.field("Budget"));
        // The pointer is kept because the focus leaves the field for a while, and Escape has to be
        // sent to this same field later.
        auto* title = window->focusWidget();
        editor.outline().setFocus();
        const auto boxes = editor.controller.inspector().view()->findChildren<QCheckBox*>();
        (*std::ranges::find(boxes, "启用", &QCheckBox::text))->click();
        // The click on the box has made the one new step. Escape in the title field must not take
        // it back, as the renaming itself has changed nothing.
        QCOMPARE(editor.tree().undoManager().undoCount(), undoCount + 1);
        title->setFocus();
        QTest::keyClick(title, Qt::Key_Escape);
        QCOMPARE(editor.tree().undoManager().undoCount(), undoCount + 1);

        editor.controller.designer().designerView().createMenuItem(ActionType::script);
        QTRY_VERIFY(qobject_cast<QLineEdit*>(window->focusWidget()));
        // The undone item had the field with the focus. The keys go back to the outline, where
        // they work on the rows.
        editor.controller.performEditCommand(EditCommand::Undo);
        QCOMPARE(window->focusWidget(), &editor.outline());
        editor.repeat(EditCommand::Undo);
    }

    /// A reset makes the form anew.
    void theTabOfTheTitleStaysOpenForItsItem()
    {
        Editor editor;
        // The result is dereferenced without a check, so this may be called only while one item is
        // selected and its form is shown.
        const auto tabs = [&] {
            const auto all = editor.controller.inspector().view()->findChildren<QTabBar*>();
            return *std::ranges::find_if(all, &QTabBar::isVisible);
        };
        editor.click(editor.outline(), editor.row(editor.outline(), "Excel 表格"));
        tabs()->setCurrentIndex(1);
        // Editing the title opens the first tab for this item only. Tab 1, chosen by hand, is
        // still the one that the next item gets.
        editor.controller.inspector().editTitle();
        QCOMPARE(tabs()->currentIndex(), 0);
        auto& designer = editor.controller.designer();
        // The reset replaces the form, and the new one must open on the tab of the title and not
        // on the chosen tab 1.
        designer.viewModel().resetMenuItemToDefault.send(
            designer.designerView().selectedMenuItems().first());
        QCOMPARE(tabs()->currentIndex(), 0);
        editor.click(editor.outline(), editor.row(editor.outline(), "Word 文档"));
        QCOMPARE(tabs()->currentIndex(), 1);
        tabs()->setCurrentIndex(0);
    }

    /// Whichever field has the keys.
    void formAndMenuHaveOneHistory()
    {
        Editor editor;
        // The item is added to the data source directly, so the designer has to reload before its
        // row can be clicked.
        editor.tree().addMenuItem(MenuItem("New", ActionType::script));
        editor.controller.designer().reloadDataSources();
        editor.click(editor.outline(), editor.row(editor.outline(), "New"));
        // Finds the field by the title it shows now and replaces all of it. The text stays an
        // unfinished edit until the clock moves or a command ends it.
        const auto type = [&](const QString& shown, const QString& typed) {
            auto* title = editor.field(shown);
            title->setFocus();
            title->selectAll();
            QTest::keyClicks(title, typed);
        };
        // Describes the last item in one string, such as "Budget, off", so that one comparison
        // covers the title and the switch.
        const auto state = [&] {
            const auto item = editor.tree().displayedTopLevelItems().last();
            return item.title + (item.enabled ? "" : ", off");
        };
        type("New", "Budget");
        // Lets the typed title become a step before the box is clicked; otherwise the two changes
        // could not be told apart in the history.
        editor.clock.advance(1s);
        // Clicks aren't of the same key press.
        QTest::qWait(0);
        const auto boxes = editor.controller.inspector().view()->findChildren<QCheckBox*>();
        (*std::ranges::find(boxes, "启用", &QCheckBox::text))->click();
        // Ends this turn of the event loop, so that the typing that follows is a step of its own.
        QTest::qWait(0);
        type("Budget", "Travel");
        QCOMPARE(editor.undoTitle(), "撤销 修改菜单项");

        // Newest state first. Undo walks the list from its second entry: "Travel, off" is what is
        // there now, then come "Budget, off", "Budget" and "New".
        const QStringList states { "Travel, off", "Budget, off", "Budget", "New" };
        for (const auto& expected : states.sliced(1)) {
            editor.controller.performEditCommand(EditCommand::Undo);
            QCOMPARE(state(), expected);
            // The part before the comma is the title, so "Budget, off" looks for the field that
            // shows "Budget". It keeps the focus even when the step undone was the click on the
            // box.
            QCOMPARE(
                editor.controller.view()->focusWidget(), editor.field(expected.section(',', 0, 0)));
        }
        // The fourth Undo takes back the adding itself, so the row is gone. The Redo after it
        // brings the item back as "New", where the reversed list starts.
        editor.controller.performEditCommand(EditCommand::Undo);
        QVERIFY(!editor.row(editor.outline(), "New").isValid());
        editor.controller.performEditCommand(EditCommand::Redo);
        // Each state is checked before the next Redo. The last round therefore asks for one with
        // nothing left to redo, which must do no harm.
        for (const auto& expected : states | std::views::reverse) {
            QCOMPARE(state(), expected);
            editor.controller.performEditCommand(EditCommand::Redo);
        }
        editor.repeat(EditCommand::Undo);
    }

    /// It is never stored, so the change before it isn't meant.
    void anEmptiedTitleComesBackFirst()
    {
        Editor editor;
        editor.tree().addMenuItem(MenuItem("New", ActionType::script));
        editor.controller.designer().reloadDataSources();
        editor.click(editor.outline(), editor.row(editor.outline(), "New"));
        auto* title = editor.field("New");
        title->setFocus();
        title->selectAll();
        // Leaves the field empty without storing that. The first Undo only brings the text back
        // and the item stays; the second one undoes the adding.
        QTest::keyClick(title, Qt::Key_Delete);
        editor.controller.performEditCommand(EditCommand::Undo);
        QCOMPARE(editor.controller.view()->focusWidget(), editor.field("New"));
        editor.controller.performEditCommand(EditCommand::Undo);
        QVERIFY(!editor.row(editor.outline(), "New").isValid());
        editor.repeat(EditCommand::Undo);
    }

    /// Or people would press the keys once more.
    void undoneChangesCanBeSeen()
    {
        Editor editor;
        // So low that the last item of the menu is out of sight at first.
        editor.controller.view()->resize(1000, 400);
        auto& outline = editor.outline();
        const auto item = editor.tree().allMenuItems().last();
        auto renamed = item;
        renamed.title = "Renamed";
        editor.tree().updateMenuItem(renamed);
        // The item is hidden in two ways, by its closed group and by a search for something else.
        // Undo has to get past both and then scroll to it.
        outline.collapseAll();
        auto* search = editor.controller.designer().view()->findChild<SearchField*>();
        QTest::keyClicks(search, "Excel");
        editor.clock.advance(200ms);

        editor.controller.performEditCommand(EditCommand::Undo);
        const auto row = editor.row(outline, item.title);
        QVERIFY(row.isValid());
        QVERIFY(outline.viewport()->rect().contains(outline.visualRect(row).center()));
        QVERIFY(!outline.visualRect(row).isEmpty());

        // Also when the search finds the selected one no more.
        editor.click(outline, row);
        // The search matches the old title. Redo renames the item, so it no longer matches, yet
        // its row has to stay selected with its form open.
        search->setText(item.title);
        editor.clock.advance(200ms);
        editor.controller.performEditCommand(EditCommand::Redo);
        QCOMPARE(outline.selectedRows().value(0).data().toString(), "Renamed");
        QVERIFY(editor.field("Renamed"));
    }

    /// Only the inspector shows scripts, folders and rules.
    void undoneChangesAreSelected_data()
    {
        QTest::addColumn<std::function<void(Editor&)>>("change");
        QTest::addColumn<QStringList>("undone");
        QTest::addColumn<QStringList>("redone");
        // Wraps a change of the tree so that it gets the top-level items as they are when the test
        // runs. The two lists are the titles expected to be selected after Undo and after Redo.
        const auto row = [](const char* name, const QStringList& undone, const QStringList& redone,
                             const std::function<void(MenuDataSource&, QList<MenuItem>)>& change) {
            const std::function<void(Editor&)> changeMenu = [change](Editor& editor) {
                change(editor.tree(), editor.tree().displayedTopLevelItems());
            };
            QTest::newRow(name) << changeMenu << undone << redone;
        };
        row("a script", { "B" }, { "B" }, [](MenuDataSource& tree, QList<MenuItem> items) {
            items[1].scriptContent = "ls";
            tree.updateMenuItem(items[1]);
        });
        // Undo brings both back and selects them. Redo has nothing to select, so the selection
        // stays on "E", which the test clicks before each command.
        row("two removed", { "B", "D" }, { "E" },
            [](MenuDataSource& tree, const QList<MenuItem>& items) {
                tree.removeMenuItems({ items[1], items[3] });
            });
        row("one moved past others", { "A" }, { "A" },
            [](MenuDataSource& tree, const QList<MenuItem>& items) {
                tree.moveMenuItem(items[0], {}, 3);
            });
        // Only "C" changes its place among the rest, yet the two that were moved are the ones to
        // be selected.
        row("several moved past one", { "A", "B" }, { "A", "B" },
            [](MenuDataSource& tree, const QList<MenuItem>& items) {
                tree.moveMenuItems({ items[0], items[1] }, {}, 1);
            });
        // Here it is Undo that has nothing left to select, as the added item is gone. "E" stays
        // selected.
        row("one added before others", { "E" }, { "New" },
            [](MenuDataSource& tree, const QList<MenuItem>& items) {
                tree.insertMenuItemAfter(MenuItem("New", ActionType::script), items[0]);
            });
    }
    void undoneChangesAreSelected()
    {
        QFETCH(std::function<void(Editor&)>, change);
        Editor editor;
        // Empties the menu so that "A" to "E" are the items 0 to 4, which the changes in the table
        // rely on.
        editor.tree().removeMenuItems(editor.tree().allMenuItems());
        QList<MenuItem> items;
        for (const auto* title : { "A", "B", "C", "D", "E" })
            items << MenuItem(title, ActionType::script);
        editor.tree().addMenuItems(items);
        // The next change is a step of its own.
        QTest::qWait(0);
        change(editor);
        editor.controller.designer().reloadDataSources();

        // The second value of each pair is the name of a column in the table, which QTEST reads
        // the expected titles from.
        for (const auto& [command, titles] :
            { std::pair(EditCommand::Undo, "undone"), { EditCommand::Redo, "redone" } }) {
            // Puts the selection on an item that none of the changes touch, so that a selection
            // found elsewhere comes from the command.
            editor.click(editor.outline(), editor.row(editor.outline(), "E"));
            editor.controller.performEditCommand(command);
            QStringList selected;
            for (const auto& row : editor.outline().selectedRows())
                selected << row.data().toString();
            // Sorted, since the order in which rows were selected doesn't matter here.
            selected.sort();
            QTEST(selected, titles);
            // A form is shown for exactly one selected item. For "B" and "D" together there must
            // be none.
            QCOMPARE(editor.tabs() != nullptr, selected.size() == 1);
        }
        editor.repeat(EditCommand::Undo);
    }

    /// The next key press may be for it, too.
    void undoLeavesTheKeysInTheField()
    {
        Editor editor;
        auto item = MenuItem("List", ActionType::script);
        item.scriptContent = "ls -l";
        // The stored item is taken over for its id, without which the update below would have
        // nothing to refer to.
        item = *editor.tree().addMenuItem(item);
        QTest::qWait(0);
        item.scriptContent = "ls -la";
        editor.tree().updateMenuItem(item);
        editor.controller.designer().reloadDataSources();
        editor.controller.designer().selectMenuItem(*item.id);
        auto* form = editor.controller.inspector().view();
        // Finds the script by its whole text and only if its tab is open. The test uses it to see
        // both that the text has changed and that it is shown.
        const auto script = [form](const QString& text) -> QTextEdit* {
            for (auto* area : form->findChildren<QTextEdit*>()) {
                if (area->isVisible() && area->toPlainText() == text)
                    return area;
            }
            return nullptr;
        };
        auto* tabs = form->findChild<QTabBar*>();
        // Opens one tab after the other until the script is seen, and stops at the last one if it
        // isn't.
        while (!script("ls -la") && tabs->currentIndex() + 1 < tabs->count())
            tabs->setCurrentIndex(tabs->currentIndex() + 1);
        auto* area = script("ls -la");
        QVERIFY(area);
        area->setFocus();

        editor.controller.performEditCommand(EditCommand::Undo);
        // Looked up again, as the form may be another one after the command.
        area = script("ls -l");
        QVERIFY(area);
        QCOMPARE(editor.controller.view()->focusWidget(), area);
        // The cursor is behind the last character of "ls -l", at position 5, so that typing goes
        // on there.
        QCOMPARE(area->textCursor().position(), QString("ls -l").size());

        // Or the script would change behind the title.
        QTest::qWait(0);
        form->findChild<QTabBar*>()->setCurrentIndex(0);
        // Now the title has the keys while the step to redo belongs to the script. The command has
        // to open the script's tab and move the focus there, in both directions.
        editor.field("List")->setFocus();
        for (const auto& [command, text] :
            { std::pair(EditCommand::Redo, "ls -la"), { EditCommand::Undo, "ls -l" } }) {
            editor.controller.performEditCommand(command);
            area = script(text);
            QVERIFY(area);
            QCOMPARE(editor.controller.view()->focusWidget(), area);
        }
        form->findChild<QTabBar*>()->setCurrentIndex(0);
        editor.repeat(EditCommand::Undo);
    }

    /// Or it would go back unseen, and the next Undo would be one too many.
    void undoLeadsToTheControl_data()
    {
        // Each row changes one value and names the control that shows it, either by the text of a
        // check box or by the accessible name of another widget.
        QTest::addColumn<std::function<void(MenuItem&)>>("change");
        QTest::addColumn<QString>("control");
        const auto row = [](const char* name, const QString& control, auto change) {
            QTest::newRow(name) << std::function<void(MenuItem&)>(change) << control;
        };
        row("first page", "显示图标", [](MenuItem& item) { item.showIcon = false; });
        row("script", "脚本内容", [](MenuItem& item) { item.scriptContent = "ls"; });
        row("end of a long page", "文件夹 最少选中：", [](MenuItem& item) { item.minFolders = 3; });
        row("last page", "需要确认", [](MenuItem& item) { item.requireConfirm = true; });
    }
    void undoLeadsToTheControl()
    {
        QFETCH(std::function<void(MenuItem&)>, change);
        QFETCH(QString, control);
        Editor editor;
        editor.controller.view()->resize(1000, 500);
        auto item = *editor.tree().addMenuItem(MenuItem("Changed", ActionType::script));
        // A second item, so that the commands can also be given while the changed one isn't
        // selected.
        editor.tree().addMenuItem(MenuItem("Neighbour", ActionType::script));
        QTest::qWait(0);
        change(item);
        editor.tree().updateMenuItem(item);
        editor.controller.designer().reloadDataSources();
        // A control counts as seen if any part of it is left after clipping by its page and the
        // window. One that was scrolled away has an empty region, though its tab is open.
        const auto isInSight = [&] {
            QApplication::processEvents();
            const auto widgets = editor.controller.inspector().view()->findChildren<QWidget*>();
            return std::ranges::any_of(widgets, [&](const QWidget* widget) {
                const auto* box = qobject_cast<const QCheckBox*>(widget);
                return (box ? box->text() : widget->accessibleName()) == control
                    && !widget->visibleRegion().isEmpty();
            });
        };
        // From "Neighbour" the command has to select the item as well; from "Changed" it only has
        // to open the tab or scroll.
        for (const auto* selected : { "Neighbour", "Changed" }) {
            for (const auto command : { EditCommand::Undo, EditCommand::Redo }) {
                editor.click(editor.outline(), editor.row(editor.outline(), selected));
                editor.tabs()->setCurrentIndex(0);
                // Looks for a tab without the control: the first one, or the second if the control
                // is on the first. The check after it makes sure that the command is what brings
                // it into sight.
                if (isInSight())
                    editor.tabs()->setCurrentIndex(1);
                QVERIFY(!isInSight());
                editor.controller.performEditCommand(command);
                QVERIFY(isInSight());
            }
        }
        editor.tabs()->setCurrentIndex(0);
        editor.repeat(EditCommand::Undo);
    }

    /// Else what was changed jumps away or can't be seen.
    void undoLeavesFormAndScriptInTheirPlace()
    {
        Editor editor;
        auto item = MenuItem("Long", ActionType::script);
        // Five characters a line, so 500 lines make 2500 characters and a script much longer than
        // its field.
        item.scriptContent = QString("echo\n").repeated(500);
        item = *editor.tree().addMenuItem(item);
        QTest::qWait(0);
        editor.controller.designer().reloadDataSources();
        editor.controller.designer().selectMenuItem(*item.id);
        auto* form = editor.controller.inspector().view();
        form->findChild<QTabBar*>()->setCurrentIndex(1);
        const auto script = [form]() -> QTextEdit* {
            for (auto* area : form->findChildren<QTextEdit*>()) {
                if (area->isVisible() && area->toPlainText().startsWith("echo"))
                    return area;
            }
            return nullptr;
        };
        auto* area = script();
        QVERIFY(area);
        area->setFocus();
        area->moveCursor(QTextCursor::End);
        auto cursor = area->textCursor();
        cursor.setPosition(1000);
        area->setTextCursor(cursor);
        const auto place = area->verticalScrollBar()->value();
        QVERIFY(place > 0);
        QTest::keyClicks(area, "wc");
        for (const auto command : { EditCommand::Undo, EditCommand::Redo }) {
            editor.controller.performEditCommand(command);
            QTest::qWait(0);
            // Compares the place of the scroll bar, since a text that is set anew would start at
            // its top again.
            QCOMPARE(script()->verticalScrollBar()->value(), place);
        }
        // Also from another item.
        for (const auto command : { EditCommand::Undo, EditCommand::Redo }) {
            editor.click(editor.outline(), editor.row(editor.outline(), "新建文件"));
            editor.controller.performEditCommand(command);
            QTest::qWait(0);
            const auto cursor = script()->cursorRect();
            // The edit began at 1000, so the cursor belongs there or behind the typed letters. It
            // also has to be within the visible part of the field.
            QVERIFY(script()->textCursor().position() >= 1000);
            QVERIFY(script()->viewport()->rect().contains(cursor));
        }

        // Low enough that the page on the third tab has to scroll, which the rest of the test
        // needs.
        editor.controller.view()->resize(1000, 400);
        form->findChild<QTabBar*>()->setCurrentIndex(2);
        const auto pageScrollBar = [form] {
            const auto pages = form->findChildren<QScrollArea*>();
            return (*std::ranges::find_if(pages, &QWidget::isVisible))->verticalScrollBar();
        };
        const auto boxes = form->findChildren<QCheckBox*>();
        auto* box = *std::ranges::find(boxes, "需有执行权限 (+x)", &QCheckBox::text);
        box->setFocus();
        const auto isChecked = box->isChecked();
        box->click();
        QTest::qWait(0);
        const auto top = box->parentWidget()->y();
        // A place beyond the maximum would be cut off when it is set, and the comparisons with it
        // further down would mean something else.
        QVERIFY(top > 0 && top < pageScrollBar()->maximum());
        // Puts the part of the page with the box at the upper edge. It can be seen there, so
        // undoing must not scroll at all.
        pageScrollBar()->setValue(top);
        editor.controller.performEditCommand(EditCommand::Undo);
        QTest::qWait(0);
        QCOMPARE(pageScrollBar()->value(), top);
        // Space switches it again.
        QTest::keyClick(editor.controller.view()->focusWidget(), Qt::Key_Space);
        QCOMPARE(editor.tree().menuItem(*item.id)->fileExecutableOnly, !isChecked);
        // Out of sight it would go back unseen.
        pageScrollBar()->setValue(pageScrollBar()->maximum());
        editor.controller.performEditCommand(EditCommand::Undo);
        QTest::qWait(0);
        // At the maximum the box was above the visible part. Coming back to this place or higher
        // shows it again.
        QVERIFY(pageScrollBar()->value() <= top);
        // Also when the next thing was typed at the end of the page, and has gone back before.
        editor.controller.performEditCommand(EditCommand::Redo);
        QTest::qWait(0);
        const auto fields = form->findChildren<QLineEdit*>();
        // Found by its accessible name, as the field has no text of its own to look for.
        auto* field = *std::ranges::find(fields, "文件夹 最多选中：", &QWidget::accessibleName);
        pageScrollBar()->setValue(pageScrollBar()->maximum());
        field->setFocus();
        QTest::keyClicks(field, "3");
        // The first Undo takes back the "3", and the page stays at its end. The second one takes
        // back the box, so the page has to scroll up to it.
        for (const bool isInSight : { false, true }) {
            editor.controller.performEditCommand(EditCommand::Undo);
            QTest::qWait(0);
            QCOMPARE(pageScrollBar()->value() <= top, isInSight);
        }
        form->findChild<QTabBar*>()->setCurrentIndex(0);
        editor.repeat(EditCommand::Undo);
    }

    /// Only one has passed them, but farther than each of them went.
    void severalMovedItemsStaySelected()
    {
        Editor editor;
        auto& outline = editor.outline();
        editor.click(outline, editor.row(outline, "文本文件"));
        // Shift extends the selection from the first row to this one, which makes three rows in
        // all.
        editor.click(outline, editor.row(outline, "Word 文档"), 1, Qt::ShiftModifier);
        const auto selected = [&] {
            QStringList titles;
            for (const auto& row : outline.selectedRows())
                titles << row.data().toString();
            return titles;
        };
        const auto moved = selected();
        QCOMPARE(moved.size(), 3);
        QTest::keyClick(&outline, Qt::Key_Down, Qt::AltModifier);
        // Each command has to bring back the same three rows in the same order. The last Undo
        // leaves the menu as it was.
        for (const auto command : { EditCommand::Undo, EditCommand::Redo, EditCommand::Undo }) {
            editor.controller.performEditCommand(command);
            QCOMPARE(selected(), moved);
        }
    }

    /// In a long menu.
    void whatWasFoundOrDroppedCanBeSeen()
    {
        Editor editor;
        editor.controller.view()->resize(1000, 400);
        auto& outline = editor.outline();
        const auto isInSight = [&](const QString& title) {
            const auto row = editor.row(outline, title);
            return row.isValid()
                && outline.viewport()->rect().contains(outline.visualRect(row).center());
        };
        auto last = editor.tree().allMenuItems().last();
        // A title that nothing else has, so the search leaves this one item to be clicked.
        last.title = "Wanted";
        editor.tree().updateMenuItem(last);
        auto* search = editor.controller.designer().view()->findChild<SearchField*>();
        QTest::keyClicks(search, "Wanted");
        editor.clock.advance(200ms);
        editor.click(outline, editor.row(outline, "Wanted"));
        search->clear();
        editor.clock.advance(200ms);
        // The other rows are back, so the found one is far down in the full list again and had to
        // be scrolled to.
        QVERIFY(editor.row(outline, "文本文件").isValid());
        QVERIFY(isInSight("Wanted"));

        outline.scrollToTop();
        // The item is dropped onto the second top-level item itself, not between rows. Scrolling
        // to the top before makes sure that the drop brings it into sight.
        QVERIFY(editor.controller.designer().designerView().acceptDrop(
            { DragPayload::ofItem(*last.id, MenuDisplayType::ContextMenu) },
            editor.tree().displayedTopLevelItems().at(1), MenuDesignerView::onTheRow));
        QVERIFY(isInSight("Wanted"));

        // The keys go on with what they have added.
        outline.clearSelection();
        editor.click(editor.templates, editor.row(editor.templates, "Markdown 文档"), 2);
        QCOMPARE(outline.currentIndex().data().toString(), "Markdown 文档");
        QCOMPARE(outline.currentIndex().row(), outline.model()->rowCount() - 1);
        // Read before the Undo that removes the current row. The keys then go on from the row
        // above it.
        const auto above = outline.indexAbove(outline.currentIndex()).data();
        editor.controller.performEditCommand(EditCommand::Undo);
        QCOMPARE(outline.currentIndex().data(), above);

        QTest::keyClick(&outline, Qt::Key_End);
        const auto bottom = outline.currentIndex().data().toString();
        // Two rows are selected and removed together. Undoing has to bring the lower one into
        // sight, too.
        QTest::keyClick(&outline, Qt::Key_Up, Qt::ShiftModifier);
        QTest::keyClick(&outline, Qt::Key_Delete);
        editor.controller.performEditCommand(EditCommand::Undo);
        QVERIFY(isInSight(bottom));
    }

    /// Or one that was found alone would leave its group.
    void keysMoveFoundItemsPastHiddenOnes()
    {
        Editor editor;
        auto* search = editor.controller.designer().view()->findChild<SearchField*>();
        QTest::keyClicks(search, "Excel");
        editor.clock.advance(200ms);
        editor.click(editor.outline(), editor.row(editor.outline(), "Excel 表格"));
        const auto found = *editor.controller.designer().designerView().selectedMenuItem();
        // Counts among all siblings in the tree and not among the rows shown, since the search
        // hides the neighbours.
        const auto place = [&] {
            const auto siblings = editor.tree().siblings(found.parentMenuId);
            return std::ranges::find(siblings, found.id, &MenuItem::id) - siblings.begin();
        };
        const auto before = place();
        // The first sibling couldn't move up, so the check after the key would mean nothing.
        QVERIFY(before > 0);
        QTest::keyClick(&editor.outline(), Qt::Key_Up, Qt::AltModifier);
        // One place up in the whole group, past a neighbour that isn't shown, and with the same
        // parent, or it wouldn't be found among these siblings.
        QCOMPARE(place(), before - 1);
        QCOMPARE(editor.controller.designer().designerView().selectedMenuItem()->id, found.id);
    }

    /// A search shows only a part of a group.
    void hiddenItemsAreNotRemovedUnasked()
    {
        Editor editor;
        auto* search = editor.controller.designer().view()->findChild<SearchField*>();
        QTest::keyClicks(search, "Excel");
        editor.clock.advance(200ms);
        editor.click(editor.outline(), editor.row(editor.outline(), "新建文件"));
        const auto before = editor.tree().allMenuItems().size();
        ScriptedAlerts alerts;
        // The same key is pressed twice. The first answer keeps all items and the second removes
        // the group with the hidden ones, so the count may stay the same only for "取消".
        for (const auto* answer : { "取消", "移除" }) {
            alerts.answerNext(answer);
            QTest::keyClick(&editor.outline(), Qt::Key_Delete);
            QCOMPARE(alerts.lastMessage(), "连同没有显示的项目一起移除？");
            // The answer comes with the event loop.
            QApplication::processEvents();
            QCOMPARE(editor.tree().allMenuItems().size() == before, answer == QString("取消"));
        }
        editor.controller.performEditCommand(EditCommand::Undo);
        editor.click(editor.outline(), editor.row(editor.outline(), "Excel 表格"));
        // Still to be seen, though the search wouldn't find it any more.
        auto found = *editor.controller.designer().designerView().selectedMenuItem();
        found.title = "Renamed";
        // Changed behind the search, so the row stays although "Renamed" doesn't match "Excel".
        editor.tree().updateMenuItem(found);
        QTest::keyClick(&editor.outline(), Qt::Key_Delete);
        // No answer was prepared for this key: nothing hidden would go with the item, so it is
        // removed at once.
        QCOMPARE(editor.tree().allMenuItems().size(), before - 1);
    }

    /// One of them would be changed for all.
    void severalItemsHaveNoForm()
    {
        Editor editor;
        auto& outline = editor.outline();
        // Gives Undo something to take back that has nothing to do with the two selected rows.
        editor.tree().addMenuItem(MenuItem("Last", ActionType::script));
        editor.controller.designer().reloadDataSources();
        editor.click(outline, editor.row(outline, "文本文件"));
        QVERIFY(editor.field("文本文件"));
        editor.click(outline, editor.row(outline, "Markdown 文档"), 1, Qt::ControlModifier);
        QVERIFY(!editor.field("文本文件") && !editor.field("Markdown 文档"));
        editor.controller.performEditCommand(EditCommand::Undo);
        // The undone item was neither of the two, and its removal must leave both selected and
        // still without a form.
        QCOMPARE(outline.selectedRows().size(), 2);
        QVERIFY(!editor.field("文本文件") && !editor.field("Markdown 文档"));
        // Also a group together with what is in it.
        editor.click(outline, editor.row(outline, "新建文件"), 1, Qt::ControlModifier);
        // Switches the group and two of its children in one go. Undoing it keeps all three
        // selected.
        QTest::keyClick(&outline, Qt::Key_D, Qt::ControlModifier);
        editor.controller.performEditCommand(EditCommand::Undo);
        QCOMPARE(outline.selectedRows().size(), 3);
    }

    /// The form was made before, and must not bring back the old state or place.
    void formsFollowTheirItem()
    {
        Editor editor;
        auto& designer = editor.controller.designer().designerView();
        const auto rename = [&](const QString& from, const QString& to) {
            auto* title = editor.field(from);
            QVERIFY(title);
            title->selectAll();
            QTest::keyClicks(title, to);
            editor.controller.commitPendingEdits();
        };
        editor.click(editor.outline(), editor.row(editor.outline(), "文本文件"));
        const auto id = *designer.selectedMenuItem()->id;
        QTest::keyClick(&editor.outline(), Qt::Key_D, Qt::ControlModifier);
        // While the keys are held.
        QTest::simulateEvent(&editor.outline(), true, Qt::Key_D, Qt::ControlModifier, {}, true);
        rename("文本文件", "Off");
        // The form was opened while the item was still on. Storing the new title must not write
        // that old state back.
        QVERIFY(!editor.tree().menuItem(id)->enabled);

        // The second top-level item is a group, and dropping onto its row moves the item into it.
        // The renaming that follows has to keep the new parent.
        const auto group = editor.tree().displayedTopLevelItems().at(1);
        QVERIFY(designer.acceptDrop({ DragPayload::ofItem(id, MenuDisplayType::ContextMenu) },
            group, MenuDesignerView::onTheRow));
        rename("Off", "Moved");
        QCOMPARE(editor.tree().menuItem(id)->title, "Moved");
        QCOMPARE(editor.tree().menuItem(id)->parentMenuId, group.id);
    }

    /// Letters would go into a search that nobody has begun.
    void noFieldHasTheFocusWhenTheTabIsShownAgain()
    {
        QStackedWidget tabs;
        Editor editor;
        tabs.addWidget(editor.controller.view());
        // The stack becomes its owner, so it needs no deleting here.
        auto* other = new QLineEdit;
        tabs.addWidget(other);
        tabs.show();
        QApplication::processEvents();
        // The second round begins with no widget in the focus, which is when the stack might pick
        // the first field by itself.
        for (int round = 0; round < 2; ++round) {
            tabs.setCurrentIndex(1);
            other->setFocus();
            tabs.setCurrentIndex(0);
            QVERIFY(!qobject_cast<QLineEdit*>(tabs.focusWidget()));
            // As when a form that had it has gone.
            tabs.focusWidget()->clearFocus();
        }
        // Adding the view made it a child of the stack. It is taken out so that the two don't both
        // have a hold on it at the end.
        editor.controller.view()->setParent(nullptr);
    }

    /// Those that don't fit are refused; the others keep their order and are one action.
    void severalTemplatesKeepTheirOrder()
    {
        Editor editor;
        auto misfit = std::make_shared<MenuTemplate>("Resident", ActionType::plugin, false, 0);
        // A template that doesn't show in the context menu can't be added to this one.
        misfit->showInContextMenu = false;
        const auto first = std::make_shared<MenuTemplate>("First", ActionType::script, false, 0);
        const auto second = std::make_shared<MenuTemplate>("Second", ActionType::script, false, 0);
        // The templates go behind the selected item. With "Last" following it, the test can tell
        // that they land between the two and not at the end.
        const auto reference
            = editor.tree().addMenuItem(MenuItem("Reference", ActionType::separator));
        editor.tree().addMenuItem(MenuItem("Last", ActionType::script));
        editor.controller.designer().reloadAndExpandAll();
        editor.controller.designer().selectMenuItem(*reference->id);
        QTest::qWait(0);
        const auto before = editor.tree().allMenuItems();

        ScriptedAlerts alerts;
        alerts.answerNext("好");
        // The misfit stands in the middle, so refusing it must not stop the one after it or change
        // the order.
        editor.controller.templates().viewModel().addTemplatesToEditor.send(
            { first, misfit, second });
        QTRY_COMPARE(alerts.lastMessage(), "无法添加到右键菜单");

        QStringList titles;
        for (const auto& item : editor.tree().displayedTopLevelItems())
            titles << item.title;
        // Four titles starting with the reference; the misfit would show up among them.
        QCOMPARE(titles.mid(titles.indexOf("Reference"), 4),
            QStringList({ "Reference", "First", "Second", "Last" }));
        // One Undo takes back both templates, which shows that they were added as one step.
        editor.controller.performEditCommand(EditCommand::Undo);
        QCOMPARE(withoutTimes(editor.tree().allMenuItems()), withoutTimes(before));
    }

    /// Or its next click does nothing that anybody sees.
    void theFoldingButtonKnowsThatAllIsOpenAgain()
    {
        Editor editor;
        auto& designer = editor.controller.designer();
        auto* button = designer.view()->findChild<ExpandCollapseButton*>();
        button->click();
        QVERIFY(!editor.outline().isExpanded(editor.outline().model()->index(0, 0)));
        // Opens everything without the button. Its next click has to close the groups again
        // instead of opening what is already open.
        designer.reloadAndExpandAll();
        button->click();
        QVERIFY(!editor.outline().isExpanded(editor.outline().model()->index(0, 0)));
    }

    void theFoldingButtonKeepsThePlace()
    {
        Editor editor;
        editor.controller.view()->resize(1000, 400);
        auto& outline = editor.outline();
        auto* button = editor.controller.designer().view()->findChild<ExpandCollapseButton*>();
        editor.click(outline, outline.model()->index(outline.model()->rowCount() - 1, 0));
        // Closing and opening moves all rows about. The row clicked at the very end has to be
        // wholly in sight afterwards.
        button->click();
        button->click();
        QVERIFY(outline.viewport()->rect().contains(outline.visualRect(outline.currentIndex())));
    }

    void theFoldingButtonKnowsWhatWasDoneByHand()
    {
        Editor editor;
        auto& library = editor.templates;
        auto* button = editor.controller.templates().view()->findChild<ExpandCollapseButton*>();
        const auto first = library.model()->index(0, 0);
        // All groups are closed or opened by hand, and then the button has to do the opposite:
        // with all closed its click opens them, with all open it closes them. The second click
        // turns it back.
        for (const bool isOpen : { false, true }) {
            for (int row = 0; row < library.model()->rowCount(); ++row)
                library.setExpanded(first.siblingAtRow(row), isOpen);
            button->click();
            QCOMPARE(library.isExpanded(first), !isOpen);
            button->click();
        }
    }

    void restoredDefaultsReachBothEditors()
    {
        Editor context;
        Editor statusBar(MenuDisplayType::StatusBarMenu);
        context.tree().addMenuItem(MenuItem("Mine", ActionType::script));
        // Something that came with the defaults is removed from the other menu, so that restoring
        // through the first editor has to reach the second one.
        const auto factoryItem = statusBar.tree().displayedTopLevelItems().value(0);
        statusBar.tree().removeMenuItem(factoryItem);

        ScriptedAlerts alerts;
        // Answers are used in the order given: the first request is called off and the second one
        // goes through.
        alerts.answerNext("取消");
        alerts.answerNext("恢复默认");
        for (int round = 0; round < 2; ++round)
            context.controller.designer().viewModel().restoreDefaultsTapped.send({});
        QTRY_VERIFY(statusBar.row(statusBar.outline(), factoryItem.title).isValid());
        // The person's own item outlives the restoring; only the histories of both editors are
        // emptied.
        QVERIFY(context.row(context.outline(), "Mine").isValid());
        for (auto* editor : { &context, &statusBar })
            QVERIFY(!editor->controller.editCommandState(EditCommand::Undo)->isEnabled);
    }

    /// Only what changes the menus from outside makes the history worthless.
    void pluginChangesEmptyTheHistory_data()
    {
        QTest::addColumn<Value>("info");
        QTest::addColumn<bool>("isKept");
        QTest::addColumn<bool>("addsItem");
        const auto action = [](const QString& name) {
            return PluginChange { name, "com.example.count" }.contents();
        };
        QTest::newRow("enabled") << action(PluginNotification::enable) << true << false;
        QTest::newRow("disabled") << action(PluginNotification::disable) << true << false;
        // An installation counts as a change from outside only if it brought entries with it. The
        // row after this one has none and keeps the history.
        QTest::newRow("installed") << action(PluginNotification::install) << false << true;
        QTest::newRow("installed without entries")
            << action(PluginNotification::install) << true << false;
        QTest::newRow("updated") << action(PluginNotification::update) << true << false;
        QTest::newRow("uninstalled") << action(PluginNotification::uninstall) << false << false;
        // Without any details the worst is assumed, and the history goes.
        QTest::newRow("unknown") << Value() << false << false;
    }

    void pluginChangesEmptyTheHistory()
    {
        QFETCH(Value, info);
        // The column "isKept" isn't fetched here, as QTEST reads it by its name when comparing.
        QFETCH(bool, addsItem);
        Editor editor;
        editor.tree().addMenuItem(MenuItem("Mine", ActionType::script));
        // Saved through the manager and not through the editor's tree, so the history knows
        // nothing of this item.
        if (addsItem)
            MenuManager::shared().save(MenuItem("Its own", ActionType::plugin));
        NotificationCenter::shared().post(Notifications::pluginDidChanged, info);
        QTEST(editor.controller.editCommandState(EditCommand::Undo)->isEnabled, "isKept");
        QVERIFY(editor.row(editor.outline(), "Mine").isValid());
    }

    void typingGoesOnWhilePluginsChange()
    {
        Editor editor;
        MenuItem ofPlugin("Count", ActionType::plugin);
        ofPlugin.pluginId = "com.example.count";
        editor.tree().addMenuItem(ofPlugin);
        // One item has nothing to do with the plugin and the other belongs to it. Typing in either
        // must go on.
        for (const auto* name : { "Excel 表格", "Count" }) {
            editor.click(editor.outline(), editor.row(editor.outline(), name));
            auto* title = editor.field(name);
            QVERIFY(title);
            title->selectAll();
            QTest::keyClicks(title, "Budget");
            NotificationCenter::shared().post(Notifications::pluginDidChanged,
                PluginChange { PluginNotification::update, ofPlugin.pluginId }.contents());
            // It has to be the same field and not just one with the same text, since a new one
            // would have lost the focus and the cursor.
            QCOMPARE(editor.field("Budget"), title);
        }
    }

    void typingGoesOnWhenAnImportEnds()
    {
        Editor editor;
        editor.click(editor.outline(), editor.row(editor.outline(), "Excel 表格"));
        auto* title = editor.field("Excel 表格");
        title->setFocus();
        title->selectAll();
        // Left unfinished, so there is typed text that a new form could lose.
        QTest::keyClicks(title, "Budg");
        const auto id = editor.controller.designer().designerView().selectedMenuItems().first().id;
        // Changes another value of the same item while its title is being typed. The form has to
        // show ".ods", and "et" has to land behind "Budg".
        editor.tree().updateLeftItem(*id, [](MenuItem& item) { item.fileExtension = ".ods"; });
        QVERIFY(editor.field(".ods"));
        QTest::keyClicks(editor.controller.view()->focusWidget(), "et");
        QVERIFY(editor.field("Budget"));
        editor.repeat(EditCommand::Undo);
    }

    /// Though the state before the edit was another.
    void undoLeavesPluginsSwitchedOnOrOff()
    {
        const QString pluginId = "com.example.count";
        Editor editor;
        QList<MenuItem> items;
        for (const auto* title : { "Kept", "Removed" }) {
            MenuItem item(title, ActionType::plugin);
            item.pluginId = pluginId;
            items << *editor.tree().addMenuItem(item);
        }
        // Stores the switch directly and then posts the change, so it reaches the editor from
        // outside and isn't a step in its history.
        const auto switchPlugin = [&](bool isOn) {
            AppDatabase::shared().write([&](SQLite::Database& database) {
                MenuManager::setPluginMenuItemsEnabled(database, pluginId, isOn);
            });
            const auto& action = isOn ? PluginNotification::enable : PluginNotification::disable;
            NotificationCenter::shared().post(
                Notifications::pluginDidChanged, PluginChange { action, pluginId }.contents());
        };
        const auto isOn
            = [&](int index) { return editor.tree().menuItem(*items[index].id)->enabled; };

        switchPlugin(false);
        QTest::qWait(0);
        // The item is removed while it is off, so that is the state the history has for it. The
        // plugin is then switched on, and undoing has to bring the item back as on.
        editor.tree().removeMenuItem(items[1]);
        switchPlugin(true);
        editor.controller.performEditCommand(EditCommand::Undo);
        QVERIFY(isOn(0) && isOn(1));

        switchPlugin(false);
        editor.controller.performEditCommand(EditCommand::Redo);
        // Redo has removed the second item again, so only the first can be asked. It stays off, as
        // the plugin is.
        QVERIFY(!isOn(0));
    }

    void offersToRestartAFileManagerWithoutTheMenu()
    {
        ScriptedDesktop desktop;
        // Set before the editors are made, since they are what asks about the restart.
        desktop.isOutdated = true;
        ScriptedAlerts alerts;
        alerts.answerNext("重新启动");
        const Editor editor;
        // Both editors see the same outdated file manager, but there is one answer and one restart
        // for the two of them.
        const Editor statusBar(MenuDisplayType::StatusBarMenu);
        QTRY_COMPARE(desktop.restarts, 1);
    }

    void hintLeadsToThePreferences()
    {
        RecordingShell shell;
        ScriptedDesktop desktop;
        Editor context;
        Editor statusBar(MenuDisplayType::StatusBarMenu);
        // The hint is known by the text of its button, and one that exists but is hidden counts as
        // not there.
        const auto button = [](Editor& editor) {
            for (auto* button : editor.controller.designer().view()->findChildren<QPushButton*>()) {
                if (button->text() == "去开启" && button->isVisible())
                    return button;
            }
            // A plain nullptr would have another type than the button returned above, and the
            // lambda needs one return type.
            return static_cast<QPushButton*>(nullptr);
        };
        QVERIFY(!button(statusBar));
        // Only the editor of the status bar menu has a reason to show the hint; the other one is
        // checked to stay without it.
        Preferences::showStatusBarIcon.setValue(false);
        QTRY_VERIFY(button(statusBar));
        QVERIFY(!button(context));
        button(statusBar)->click();
        QCOMPARE(shell.shown, QStringList("preferences"));
        // It leads nowhere on a desktop without icons.
        desktop.panelShowsIcons.setValue(false);
        QTRY_VERIFY(!button(statusBar));
        desktop.panelShowsIcons.setValue(true);
        QTRY_VERIFY(button(statusBar));
        Preferences::showStatusBarIcon.setValue(true);
        QTRY_VERIFY(!button(statusBar));
    }

private:
    // Empty until initTestCase fills it, and kept as a member so that it lasts for all tests.
    std::optional<TestContainer> m_container;
};

// Makes the application object before the tests run. The include after it is needed because the
// class with Q_OBJECT is defined in a source file and not in a header.
QTEST_MAIN(MenuEditorTest)
#include "MenuEditorTest.moc"
