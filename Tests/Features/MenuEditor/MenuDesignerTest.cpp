/*
 * Drives the menu designer through drops, keys, searches, reloads and new items, and compares the
 * resulting menu with a string of letters. The usual course is that LetteredMenu builds a menu
 * from such a string, a designer gets its source through setDataSource, the test acts, and
 * letters() gives the outcome. In the strings, brackets hold the children of a group: G(ab)cd is
 * the group G with a and b in it, followed by c and d. Two tests call MenuDropResolver alone on
 * the fixed list from menu(). The test container lives as long as the test object, across all
 * tests.
 */
#include "Common/Views/OutlineView.h"
#include "Core/Data/AppDatabase.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Features/MenuEditor/Views/Designer/MenuDropResolver.h"
#include "Features/MenuEditor/Views/Designer/OutlineCell.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/LetteredMenu.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <QApplication>
#include <QDragMoveEvent>
#include <QMenu>
#include <QMimeData>
#include <QTest>
#include <QTreeView>
#include <SQLiteCpp/Database.h>

namespace {

/// The group P holds A, B, C, D and beside it stands the plain item X. Ids are the letters.
QList<MenuItem> menu()
{
    const auto item = [](char name, int sortOrder, std::optional<qint64> parentId) {
        MenuItem item(QChar(name), name == 'P' ? ActionType::submenu : ActionType::script);
        // The character code of the letter serves as the id, which is why 'P' can be passed as the
        // parent of the four children.
        item.id = name;
        item.sortOrder = sortOrder;
        item.parentMenuId = parentId;
        return item;
    };
    // The list is unsorted, so a correct order in the results has to come from sortOrder and not
    // from the position in the list.
    return { item('D', 3, 'P'), item('X', 1, {}), item('A', 0, 'P'), item('P', 0, {}),
        item('C', 2, 'P'), item('B', 1, 'P') };
}

QList<MenuItem> named(const QByteArray& names)
{
    QList<MenuItem> found;
    const auto items = menu();
    // Letters that menu() does not contain are not allowed here, as the iterator is dereferenced
    // unchecked. The result follows the order of the given letters.
    for (const auto name : names)
        found << *std::ranges::find(items, std::optional<qint64>(name), &MenuItem::id);
    return found;
}

/// The children of the target after the drop; new items are a star.
QByteArray orderAfter(const MenuDropResolver::Target& target, const QByteArray& dragged)
{
    // Dragged rows are left out of the siblings first and then put back as one block at the index.
    // For A and C dropped at gap 3 of ABCD, B and D remain, the index is 1, and the result is
    // BACD.
    const QSet<qint64> draggedIds(dragged.begin(), dragged.end());
    QByteArray order;
    for (const auto& sibling : MenuDropResolver::siblings(target.parentId, menu(), draggedIds))
        order += char(*sibling.id);
    return order.insert(target.index, dragged.isEmpty() ? "*" : dragged);
}

/// With a long menu, at its end.
struct ScrolledDesigner {
    // The members are ready when this body runs. The view is shown at a fixed small size before
    // scrolling, so that the 80 rows reach well beyond the visible part and the outline starts at
    // its lower end.
    ScrolledDesigner()
    {
        view.setDataSource(menu.source);
        view.resize(400, 300);
        view.show();
        outline.scrollToBottom();
    }

    // The order of these members matters. The outline is looked up inside the view, so the view
    // has to be built before it, and the menu, declared first, is destroyed last and so outlives
    // the view that uses its source.
    const LetteredMenu menu { QString("ab").repeated(40), MenuDisplayType::ContextMenu };
    MenuDesignerView view { MenuDisplayType::ContextMenu };
    QTreeView& outline = *view.findChild<QTreeView*>();
};

}

/// The outline of a menu: keys, selection, open groups, and where dropped rows land.
class MenuDesignerTest : public QObject {
    Q_OBJECT

    TestContainer m_container;

private Q_SLOTS:
    void rowsLandInTheGap_data()
    {
        QTest::addColumn<QByteArray>("row");
        QTest::addColumn<int>("gap");
        QTest::addColumn<QByteArray>("dragged");
        QTest::addColumn<QByteArray>("order");

        // clang-format off
        QTest::newRow("new between two") << QByteArray("P") << 2 << QByteArray("") << QByteArray("AB*CD");
        QTest::newRow("down by one") << QByteArray("P") << 3 << QByteArray("B") << QByteArray("ACBD");
        QTest::newRow("to the front") << QByteArray("P") << 0 << QByteArray("B") << QByteArray("BACD");
        QTest::newRow("to the end") << QByteArray("P") << 4 << QByteArray("B") << QByteArray("ACDB");
        QTest::newRow("two from both sides of the gap") << QByteArray("P") << 3 << QByteArray("AC") << QByteArray("BACD");
        // A gap beyond the last child counts as the end: 9 becomes 4 among the four children.
        QTest::newRow("beyond the end") << QByteArray("P") << 9 << QByteArray("") << QByteArray("ABCD*");
        QTest::newRow("onto the group") << QByteArray("P") << -1 << QByteArray("") << QByteArray("ABCD*");
        QTest::newRow("onto its own group") << QByteArray("P") << -1 << QByteArray("B") << QByteArray("ACDB");
        QTest::newRow("onto a plain item") << QByteArray("C") << -1 << QByteArray("") << QByteArray("ABC*D");
        // C is taken out before the place is sought, so it can't land behind itself and goes to
        // the end of its group.
        QTest::newRow("onto itself") << QByteArray("C") << -1 << QByteArray("C") << QByteArray("ABDC");
        QTest::newRow("out of the group") << QByteArray("") << 1 << QByteArray("B") << QByteArray("PBX");
        QTest::newRow("below everything") << QByteArray("") << -1 << QByteArray("B") << QByteArray("PXB");
        // clang-format on
    }
    void rowsLandInTheGap()
    {
        QFETCH(QByteArray, row);
        QFETCH(int, gap);
        QFETCH(QByteArray, dragged);
        // An empty row name stands for the empty area of the outline, that is, the top level.
        // Otherwise the first letter alone names the row.
        const auto proposed = row.isEmpty() ? std::nullopt : std::optional(named(row).first());
        const auto target
            = MenuDropResolver::resolve(menu(), proposed, gap, { dragged.begin(), dragged.end() });
        QTEST(orderAfter(target, dragged), "order");
    }

    void dropsChangeTheMenu_data()
    {
        QTest::addColumn<QString>("before");
        QTest::addColumn<QString>("dragged");
        QTest::addColumn<QString>("target");
        QTest::addColumn<int>("gap");
        QTest::addColumn<QString>("after");

        // This value in place of a gap means that the drop hits the row itself and not a space
        // between its children.
        constexpr int onIt = MenuDesignerView::onTheRow;
        // clang-format off
        QTest::newRow("down among siblings") << "G(ab)cd" << "c" << "" << 3 << "G(ab)dc";
        QTest::newRow("onto a group") << "G(ab)cd" << "c" << "G" << onIt << "G(abc)d";
        QTest::newRow("onto an empty group") << "Gc" << "c" << "G" << onIt << "G(c)";
        QTest::newRow("out of a group") << "G(ab)cd" << "a" << "" << 1 << "G(b)acd";
        QTest::newRow("several, in their order") << "G(ab)cd" << "cd" << "G" << 1 << "G(acdb)";
        // The dragged a already moves along inside G. It has to stay there instead of being pulled
        // out beside its group.
        QTest::newRow("a group with one of its own") << "G(ab)cd" << "Ga" << "" << 3 << "cdG(ab)";
        // A group can't become its own descendant, so this case and the next expect a refusal and
        // an unchanged menu.
        QTest::newRow("a group into itself") << "G(ab)c" << "G" << "G" << 1 << "G(ab)c";
        QTest::newRow("a group into its own group") << "G(H(a))c" << "G" << "H" << onIt << "G(H(a))c";
        // Here the plain item is handed over as the parent itself, which is refused.
        // MenuDropResolver::resolve, by contrast, turns a drop onto a plain item into a place
        // behind it.
        QTest::newRow("onto a plain item") << "abc" << "a" << "c" << onIt << "abc";
        // clang-format on
    }
    void dropsChangeTheMenu()
    {
        QFETCH(QString, before);
        QFETCH(QString, dragged);
        QFETCH(QString, target);
        QFETCH(int, gap);
        QFETCH(QString, after);
        for (const auto menuType :
            { MenuDisplayType::ContextMenu, MenuDisplayType::StatusBarMenu }) {
            // Menu and designer are built anew for each menu type, so the second pass does not
            // start from what the first has moved.
            const LetteredMenu menu(before, menuType);
            MenuDesignerView designer(menuType);
            designer.setDataSource(menu.source);
            QStringList lines;
            for (const auto letter : dragged)
                lines.append(DragPayload::ofItem(*menu.item(letter)->id, menuType));

            // An empty target title yields no item, which makes the top level the parent.
            const auto isAccepted = designer.acceptDrop(lines, menu.item(target), gap);
            QCOMPARE(menu.letters(), after);
            // The return value has to agree with the effect: true just when the order has changed.
            // A refused drop leaves nothing to undo, so the loop goes on to the next menu type.
            QCOMPARE(isAccepted, before != after);
            if (!isAccepted)
                continue;
            QCOMPARE(designer.selectedMenuItems().first().title, dragged.first(1));
            // One undo has to take back the whole drop, even when several rows were moved: G(acdb)
            // returns to G(ab)cd in a single step.
            menu.source->undoManager().undo();
            QCOMPARE(menu.letters(), before);
        }
    }

    void groupsOpenUnderAWaitingDrag()
    {
        const LetteredMenu menu("G(a)H(b)c", MenuDisplayType::ContextMenu);
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        auto& outline = *designer.findChild<QTreeView*>();
        // These indexes are kept through the whole test, which works because the model isn't
        // changed; opening and closing groups concerns the view alone.
        const auto open = outline.model()->index(0, 0);
        const auto closed = outline.model()->index(1, 0);
        outline.collapse(closed);

        const std::unique_ptr<QMimeData> data(DragPayload::mimeData(
            { DragPayload::ofItem(*menu.item("c")->id, MenuDisplayType::ContextMenu) }));
        // Sends one move to the viewport, which receives the drag events of an item view. The
        // pointer then rests, so whatever opens a group afterwards has to come from time passing.
        // The event holds just a raw pointer to the data, which the unique_ptr above keeps alive.
        const auto waitAt = [&](const QPoint& place) {
            QDragMoveEvent move(place, Qt::MoveAction, data.get(), Qt::LeftButton, {});
            QApplication::sendEvent(outline.viewport(), &move);
        };
        // A move belongs to a drag that has already entered the viewport, so the enter event goes
        // first.
        QDragEnterEvent enter({}, Qt::MoveAction, data.get(), Qt::LeftButton, {});
        QApplication::sendEvent(outline.viewport(), &enter);
        waitAt(outline.visualRect(open).center());
        // The wait has to be longer than the delay after which a group reacts; otherwise the
        // checks that nothing has changed would pass too early. Resting on an open group must not
        // close it.
        QTest::qWait(1000);
        QVERIFY(outline.isExpanded(open));
        // The gap that is aimed at would move away.
        waitAt(outline.visualRect(closed).bottomLeft());
        QTest::qWait(1000);
        QVERIFY(!outline.isExpanded(closed));
        // The same group opens once the pointer is on the middle of its row, which shows that it
        // was the aim at the edge that kept it closed before.
        waitAt(outline.visualRect(closed).center());
        QTRY_VERIFY(outline.isExpanded(closed));
    }

    void foreignTextsAreRefused()
    {
        const LetteredMenu menu("ab", MenuDisplayType::ContextMenu);
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        const auto id = QString::number(*menu.item("b")->id);
        // Each text comes close to a payload: the id of an existing item with a prefix, a space, a
        // further digit or a letter, no text at all, an unknown group, a template id of 0, and a
        // number too large for 64 bits. None may be read as b by ignoring the part that doesn't
        // fit.
        for (const auto& line : { "statusbar:" + id, ' ' + id, id + '0', id + 'x', QString(),
                 QString("group:nothing"), QString("template:0"), "99999999999999999999" + id })
            QVERIFY2(!designer.acceptDrop({ line }, {}, 0), qPrintable(line));
        QCOMPARE(menu.letters(), "ab");
    }

    void theLibraryBringsNewItems()
    {
        const LetteredMenu menu("G(a)b", MenuDisplayType::StatusBarMenu);
        MenuDesignerView designer(MenuDisplayType::StatusBarMenu);
        designer.setDataSource(menu.source);

        QStringList templates;
        for (const auto& [title, fits] : { std::pair("x", true), { "y", false }, { "z", true } }) {
            MenuTemplate menuTemplate(title, ActionType::script, false, 0);
            menuTemplate.category = rawValue(MenuGroup::customScripts);
            menuTemplate.showInStatusBar = fits;
            // Inserting gives the template its id, which the payload on the next line needs.
            AppDatabase::shared().write([&](auto& database) { menuTemplate.insert(database); });
            templates.append(DragPayload::ofTemplate(*menuTemplate.id));
        }
        // A template that doesn't fit this menu is left out without spoiling the drop: x and z
        // land before a in their dragged order, y is missing, and two items are selected.
        QVERIFY(designer.acceptDrop(templates, menu.item("G"), 0));
        QCOMPARE(menu.letters(), "G(xza)b");
        QCOMPARE(designer.selectedMenuItems().size(), 2);
        // With y alone nothing remains to insert, so the drop counts as refused.
        QVERIFY(!designer.acceptDrop({ templates[1] }, {}, 0));
        menu.source->undoManager().undo();

        const auto group = DragPayload::ofGroup(MenuGroup::customScripts);
        // The group arrives as one new submenu filled with its templates, and x is dragged along
        // although it belongs to that group. A single selected item, the submenu, is expected
        // afterwards.
        QVERIFY(designer.acceptDrop({ group, templates[0] }, {}, 1));
        const auto submenu = designer.selectedMenuItem();
        QCOMPARE(submenu->title, displayName(MenuGroup::customScripts));
        const auto children = menu.letters(submenu->id);
        // This looks for a part of the string and not for equality, so further templates in the
        // same category do no harm.
        QVERIFY(children.contains("xz") && !children.contains('y'));
        menu.source->undoManager().undo();
        QCOMPARE(menu.letters(), "G(a)b");

        const auto execute = [](const char* statement) {
            AppDatabase::shared().write([&](auto& database) { database.exec(statement); });
        };
        // From here on each insert into menu_items fails inside the database. Both kinds of drop,
        // single templates and a whole group, have to get through that and leave the menu as it
        // was.
        execute("CREATE TRIGGER refuse BEFORE INSERT ON menu_items "
                "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        for (const auto& dragged : { templates, QStringList { group } })
            designer.acceptDrop(dragged, {}, 0);
        // The trigger goes before the comparison, because a failing QCOMPARE leaves the function
        // at once and the trigger would then also block inserts made later in the shared database.
        execute("DROP TRIGGER refuse");
        QCOMPARE(menu.letters(), "G(a)b");
    }

    void shiftF10OpensTheMenuOfTheRow()
    {
        const LetteredMenu menu("ab", MenuDisplayType::ContextMenu);
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        designer.selectAndReveal(*menu.item("b"));
        designer.show();
        designer.activateWindow();
        // The popup and the keyboard focus depend on an active window, and activation may take a
        // while, so the test waits for it.
        QVERIFY(QTest::qWaitForWindowActive(&designer, patience));
        auto& outline = *designer.findChild<OutlineView*>();
        outline.setFocus();

        // The menu has to open without blocking. If it ran its own event loop, keyClick would not
        // return and the popup could not be fetched below.
        QTest::keyClick(&outline, Qt::Key_F10, Qt::ShiftModifier);
        auto* popup = QApplication::activePopupWidget();
        QVERIFY(popup);
        popup->close();
        // Two invalid indexes would compare equal, so validity is checked first. The row must also
        // still be known after the popup has closed.
        QVERIFY(outline.clickedRow().isValid());
        QCOMPARE(outline.clickedRow(), outline.currentIndex());
    }

    void keysWorkOnTheSelection_data()
    {
        QTest::addColumn<QStringList>("keys");
        QTest::addColumn<QString>("after");
        QTest::addColumn<QString>("selected");
        QTest::addColumn<QString>("faint");

        // clang-format off
        QTest::newRow("Delete takes a group with all in it") << QStringList { "Delete" } << "cd" << "" << "";
        QTest::newRow("Backspace takes several") << QStringList { "Down", "Shift+Down", "Backspace" } << "Gcd" << "" << "";
        // Typing D jumps to d by its name. Backspace then belongs to the typed text and must not
        // remove the row.
        QTest::newRow("Backspace corrects a name that is sought") << QStringList { "D", "Backspace" } << "G(ab)cd" << "d" << "";
        // Three steps down reach c. After its removal, Down selects d, which took its place,
        // instead of starting again at the top.
        QTest::newRow("the arrows go on where something was removed") << QStringList { "Down", "Down", "Down", "Delete", "Down" } << "G(ab)d" << "d" << "";
        QTest::newRow("off, with all in it") << QStringList { "Ctrl+D" } << "G(ab)cd" << "G" << "Gab";
        QTest::newRow("on again") << QStringList { "Ctrl+D", "Ctrl+D" } << "G(ab)cd" << "G" << "";
        QTest::newRow("several off") << QStringList { "Down", "Shift+Down", "Ctrl+D" } << "G(ab)cd" << "ab" << "ab";
        QTest::newRow("another shortcut") << QStringList { "Ctrl+Shift+D" } << "G(ab)cd" << "G" << "";
        QTest::newRow("down past the next") << QStringList { "Alt+Down" } << "cG(ab)d" << "G" << "";
        // The first Alt+Up moves c to the end of the open group, giving G(abc)d, and the second
        // moves it past b.
        QTest::newRow("up into the open group") << QStringList { "Down", "Down", "Down", "Alt+Up", "Alt+Up" } << "G(acb)d" << "c" << "";
        // Left closes G, so the same key now carries c over the whole group instead of into it.
        QTest::newRow("up past the closed group") << QStringList { "Left", "Down", "Alt+Up" } << "cG(ab)d" << "c" << "";
        // Since a and b are already last in their group, the first Alt+Down takes them out to
        // Gabcd, and the second moves them past c.
        QTest::newRow("several, out of the group") << QStringList { "Down", "Shift+Down", "Alt+Down", "Alt+Down" } << "Gcabd" << "ab" << "";
        QTest::newRow("not beyond the top") << QStringList { "Alt+Up" } << "G(ab)cd" << "G" << "";
        // If G opened again on removal, a would follow it, and Down could end there instead of on
        // d.
        QTest::newRow("removal leaves groups closed") << QStringList { "Left", "Down", "Delete", "Down" } << "G(ab)d" << "d" << "";
        // clang-format on
    }
    void keysWorkOnTheSelection()
    {
        QFETCH(QStringList, keys);
        const LetteredMenu menu("G(ab)cd", MenuDisplayType::ContextMenu);
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        designer.selectAndReveal(*menu.item("G"));
        std::optional<MenuItem> inInspector;
        // The subscription starts after G was selected, so this stays empty unless the keys cause
        // a further event.
        const auto subscription = designer.viewModel().itemSelected.subscribe(
            [&](const auto& item) { inInspector = item; });

        auto& outline = *designer.findChild<QTreeView*>();
        for (const auto& key : keys) {
            const auto combination = QKeySequence(key)[0];
            QTest::keyClick(&outline, combination.key(), combination.keyboardModifiers());
        }
        QTEST(menu.letters(), "after");
        QString selected;
        for (const auto& item : designer.selectedMenuItems())
            selected += item.title;
        QTEST(selected, "selected");
        // The last item sent has to equal the stored one, changes made by the keys included. Where
        // nothing was sent, value_or compares the stored item with itself and the check passes.
        if (selected.size() == 1)
            QCOMPARE(inInspector.value_or(*menu.item(selected)), *menu.item(selected));

        QString faint;
        // indexBelow follows the rows as laid out, so children of closed groups are passed over.
        // For G switched off while open, it visits G, a and b and collects Gab.
        for (auto row = outline.model()->index(0, 0); row.isValid();
             row = outline.indexBelow(row)) {
            const auto cell = row.data(OutlineCell::role).value<OutlineCell>();
            faint += cell.isFaint ? cell.title : QString();
        }
        QTEST(faint, "faint");
    }

    void reloadsKeepWhatThePersonHasArranged()
    {
        const LetteredMenu menu("G(ab)H(c)Id", MenuDisplayType::ContextMenu);
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        auto& outline = *designer.findChild<QTreeView*>();
        // Asks the model anew on each call, since a reload can make earlier indexes invalid. Rows
        // 0, 1 and 2 are G, H and I.
        const auto row = [&](int position) { return outline.model()->index(position, 0); };
        outline.collapse(row(0));
        designer.selectAndReveal(*menu.item("c"));
        int sent = 0;
        const auto subscription
            = designer.viewModel().itemSelected.subscribe([&](const auto&) { ++sent; });

        // Somebody else fills the empty group.
        auto added = MenuItem("e", ActionType::script);
        added.parentMenuId = menu.item("I")->id;
        // Saving through the manager goes past the designer, which learns of the new item just
        // through the reload that follows.
        MenuManager::shared().save(added);
        designer.reloadPreservingSelection();
        QVERIFY(!outline.isExpanded(row(0)) && outline.isExpanded(row(1)));
        QVERIFY(outline.model()->hasChildren(row(2)) && !outline.isExpanded(row(2)));
        QCOMPARE(designer.selectedMenuItem()->title, "c");
        // As c is still selected, listeners must not be told again. Once c is removed, the lost
        // selection is reported exactly once.
        QCOMPARE(sent, 0);

        MenuManager::shared().remove(*menu.item("c")->id);
        designer.reloadPreservingSelection();
        QVERIFY(!designer.selectedMenuItem());
        QCOMPARE(sent, 1);
    }

    void newItemsAppearBesideTheSelectedOne_data()
    {
        QTest::addColumn<QString>("selected");
        QTest::addColumn<QString>("after");
        QTest::newRow("nothing") << ""
                                 << "G(ab)c*";
        QTest::newRow("a group") << "G"
                                 << "G(ab*)c";
        QTest::newRow("an item in a group") << "a"
                                            << "G(a*b)c";
    }
    void newItemsAppearBesideTheSelectedOne()
    {
        QFETCH(QString, selected);
        const LetteredMenu menu("G(ab)c", MenuDisplayType::StatusBarMenu);
        MenuDesignerView designer(MenuDisplayType::StatusBarMenu);
        designer.setDataSource(menu.source);
        // An empty title gives no item, and the designer then keeps its state without a selection.
        if (const auto item = menu.item(selected))
            designer.selectAndReveal(*item);
        designer.createMenuItem(ActionType::separator);
        QCOMPARE(designer.selectedMenuItem()->menuLocation, MenuLocation::statusBar);
        // A new separator appears in the letters as its title "---", which is shortened to the
        // star used in the expected strings.
        QTEST(menu.letters().replace("---", "*"), "after");
    }

    /// Whatever extension the user gives them.
    void newFilesAreEmpty()
    {
        const LetteredMenu menu("a", MenuDisplayType::ContextMenu);
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        designer.createMenuItem(ActionType::newFile);
        // The new item is selected on creation, so its target can be read from the selection. It
        // names a file under Templates, and that resource has to have no contents.
        const auto name = designer.selectedMenuItem()->actionTarget.value_or("?");
        QCOMPARE(Files::contents(*Bundle::main().resource("Templates/" + name)), "");
    }

    void offersWhatTheMenuCanCarryOut()
    {
        const auto offered = [](MenuDisplayType menu) {
            MenuDesignerView designer(menu);
            // The returned menu is kept in a variable while its entries are read, as they belong
            // to it. Its first action carries the submenu with the kinds of new items.
            const auto commands = designer.makeContextMenu();
            QStringList titles;
            for (const auto* entry : commands->actions().first()->menu()->actions())
                titles.append(entry->text());
            return titles;
        };
        QCOMPARE(offered(MenuDisplayType::ContextMenu).size(), 8);
        QCOMPARE(offered(MenuDisplayType::StatusBarMenu),
            QStringList({ "打开文件夹", "脚本", "子菜单", "分隔符" }));
    }

    void searchesShowTheirFirstHits()
    {
        ScrolledDesigner designer;
        // The outline is at its end when the search leaves 40 of the 80 rows. The first hit has to
        // be at the top edge then, instead of the old scroll position being kept.
        designer.view.viewModel().searchTextInput.send("a");
        const auto& outline = designer.outline;
        QCOMPARE(outline.indexAt({ 50, 5 }), outline.model()->index(0, 0));
    }

    void selectedRowsStayUnderThePointer()
    {
        ScrolledDesigner designer;
        auto& outline = designer.outline;
        const QPoint pointer(50, 40);
        const auto row = outline.indexAt(pointer);
        // Selecting a row that is already in sight must not scroll, or another row would slide
        // under the pointer.
        outline.setCurrentIndex(row);
        QCOMPARE(outline.indexAt(pointer), row);
        // Whoever clicks there means the top level.
        outline.scrollToTop();
        // Selecting a row far below makes the outline scroll by itself. Even after that, the lower
        // end must still show free space under the last row.
        outline.setCurrentIndex(outline.model()->index(70, 0));
        outline.scrollToBottom();
        QVERIFY(!outline.indexAt(outline.viewport()->rect().bottomLeft()).isValid());
    }

    void menusWithoutABottomLeaveItUsable()
    {
        const LetteredMenu menu("a", MenuDisplayType::ContextMenu);
        AppDatabase::shared().write(TestContainer::addDeepMenu);
        // The deep menu was written straight to the database, so the source has to load it before
        // the designer can show it.
        menu.source->loadAllMenus();
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        designer.viewModel().searchTextInput.send("deep");
        menu.source->removeMenuItem(*menu.item("Deep"));
        QCOMPARE(menu.letters(), "a");
        // Just a may be left in the source, so everything under Deep has to go together with it.
        QCOMPARE(menu.source->allMenuItems().size(), 1);
    }

    /// A renamed row stays in sight until the next search.
    void dropsLandAtTheLineAfterARename()
    {
        const LetteredMenu menu("abcd", MenuDisplayType::ContextMenu);
        const auto rename = [&](const QString& title, const QString& newTitle) {
            auto item = *menu.item(title);
            item.title = newTitle;
            QVERIFY(menu.source->updateMenuItem(item));
        };
        rename("c", "ca");
        rename("d", "da");
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        designer.viewModel().searchTextInput.send("a");
        // The search for "a" has found a, ca and da. The row renamed to c no longer matches but
        // stays shown, so the rows are a, c, da.
        rename("ca", "c");
        const auto dragged
            = DragPayload::ofItem(*menu.item("da")->id, MenuDisplayType::ContextMenu);
        // Gap 1 lies before c, which is place 2 among all four items, giving a, b, da, c. If c
        // were not counted as shown, the gap would lie before da itself and nothing would move.
        QVERIFY(designer.acceptDrop({ dragged }, {}, 1));
        QCOMPARE(menu.letters(), "abdac");
    }

    void aSearchHidesRowsButKeepsPlaces_data()
    {
        QTest::addColumn<QByteArray>("shown");
        QTest::addColumn<int>("gap");
        QTest::addColumn<int>("place");

        QTest::newRow("before a hit") << QByteArray("BC") << 0 << 1;
        QTest::newRow("between hits") << QByteArray("AD") << 1 << 3;
        // No shown row follows this gap, so the place right behind the last hit counts: C is at 2,
        // hence 3, ahead of the hidden D.
        QTest::newRow("after the last hit, before hidden ones") << QByteArray("BC") << 2 << 3;
        // Without a hit there is no row to go by, so the end of the four children is expected.
        QTest::newRow("no hit") << QByteArray("") << 0 << 4;
    }
    void aSearchHidesRowsButKeepsPlaces()
    {
        QFETCH(QByteArray, shown);
        QFETCH(int, gap);
        QFETCH(int, place);
        QCOMPARE(MenuDropResolver::dataSourceIndex(gap, named(shown), menu(), 'P'), place);
    }
};

// The class with Q_OBJECT is defined in this source file and not in a header, so the output of moc
// has to be included after it.
QTEST_MAIN(MenuDesignerTest)
#include "MenuDesignerTest.moc"
