/*
 * Checks how MenuDataSource edits, orders, filters and restores a menu, with the menus written as
 * short outlines. A MenuSketch fills a test database from such an outline and loads the tree.
 * Edits then go through the tree, while the results are read both from the tree, as an outline,
 * and from the database, as rows. The undo tests rely on edits made without a return to the event
 * loop forming one step. Writes made through the manager or by SQL go past the tree, which has to
 * load again to see them.
 */
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Platform/Base/AppError.h"
#include "Tests/Support/TestContainer.h"

#include <QEventLoop>
#include <QPushButton>
#include <QTest>
#include <QTimer>
#include <SQLiteCpp/SQLiteCpp.h>

namespace {

/// A menu that is written as "A G[B C[D]]": G holds B and C, and C holds D.
class MenuSketch {
public:
    // Each letter becomes one saved item, "[" makes the last one the parent and "]" goes back up.
    // In "A G[B] F" the orders are 0, 1, 2 and 3 through the whole menu, so siblings stand in the
    // right order but may have gaps. A bracket needs an item before it, and brackets have to pair.
    explicit MenuSketch(const QString& outline)
    {
        // Whatever a new database holds goes first, so that the outline is all there is.
        clear();
        QList<std::optional<qint64>> parents { std::nullopt };
        qint64 last = 0;
        int order = 0;
        for (const auto character : outline) {
            if (character == '[') {
                parents.append(last);
            } else if (character == ']') {
                parents.removeLast();
            } else if (character != ' ') {
                MenuItem item(character, ActionType::script);
                item.sortOrder = order++;
                item.parentMenuId = parents.last();
                // save() gives the id, which a following "[" needs as the parent.
                last = *menus.save(item).id;
            }
        }
        tree.loadAllMenus();
    }

    // Works past the tree, which goes on holding the rows until it loads again.
    void clear()
    {
        QList<qint64> ids;
        for (const auto& item : menus.fetchAll())
            ids.append(*item.id);
        menus.remove(ids);
    }

    // Reads the row as it is stored now. A title that isn't found gives a new item without an id,
    // which is how the tests get "X" to insert. Titles should differ, since the first match wins.
    MenuItem item(const QString& title) const
    {
        for (const auto& item : menus.fetchAll()) {
            if (item.title == title)
                return item;
        }
        return MenuItem(title, ActionType::script);
    }

    // Shows what the tree displays, so a search filter has its effect here.
    QString outline() const { return outline(tree.displayedTopLevelItems()); }

    /// Each undo writes the time of the change anew.
    QList<MenuItem> rows() const
    {
        auto rows = menus.fetchAll();
        for (auto& row : rows)
            row.updatedAt = 0;
        return rows;
    }

    void execute(const char* sql)
    {
        container.database().write([&](SQLite::Database& database) { database.exec(sql); });
    }

    // The manager refers to the database and the tree to the manager, so they have to be declared
    // in this order.
    TestContainer container;
    MenuManager menus { container.database() };
    MenuDataSource tree { MenuLocation::context, menus };

private:
    QString outline(const QList<MenuItem>& items) const
    {
        QStringList texts;
        for (const auto& item : items) {
            const auto children = outline(tree.displayedChildren(*item.id));
            // A group without displayed children is written like a plain item, without brackets.
            texts.append(children.isEmpty() ? item.title : item.title + '[' + children + ']');
        }
        return texts.join(' ');
    }
};

using Edit = std::function<void(MenuSketch&)>;

}
// Needed for the edits to travel in a data column, and placed outside the unnamed namespace
// because it specializes a template of Qt's.
Q_DECLARE_METATYPE(Edit)

class MenuDataSourceTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // Each edit starts from "A G[B C[D E]] F" and must come out as one undo step with the given
    // name. An edit that touches several rows, or makes several calls, is still one step.
    void oneStepTakesAnEditBack_data()
    {
        QTest::addColumn<Edit>("edit");
        QTest::addColumn<QString>("outline");
        QTest::addColumn<QString>("actionName");

        QTest::newRow("remove two levels")
            << Edit([](MenuSketch& menu) { menu.tree.removeMenuItem(menu.item("G")); }) << "A F"
            << "删除菜单项";
        // D goes with its parent C and is also named itself. It must be removed, and later
        // restored, once.
        QTest::newRow("remove a parent and its child") << Edit([](MenuSketch& menu) {
            menu.tree.removeMenuItems({ menu.item("D"), menu.item("C"), menu.item("A") });
        }) << "G[B] F"
                                                       << "批量删除菜单项";
        // The place is counted in the finished list: with A taken out, G and F are at 0 and 1, so
        // 2 is the end.
        QTest::newRow("move first to last")
            << Edit([](MenuSketch& menu) { menu.tree.moveMenuItem(menu.item("A"), {}, 2); })
            << "G[B C[D E]] F A"
            << "移动菜单项";
        // D is named beside its parent but stays inside C instead of being moved out next to it.
        QTest::newRow("move a parent and its child") << Edit([](MenuSketch& menu) {
            menu.tree.moveMenuItems({ menu.item("C"), menu.item("D"), menu.item("F") }, {}, 0);
        }) << "C[D E] F A G[B]"
                                                     << "移动菜单项";
        QTest::newRow("insert between") << Edit([](MenuSketch& menu) {
            menu.tree.insertMenuItemAfter(menu.item("X"), menu.item("B"));
        }) << "A G[B X C[D E]] F"
                                        << "插入菜单项";
        // Three calls without a return to the event loop make one step.
        QTest::newRow("three at once") << Edit([](MenuSketch& menu) {
            for (const auto* title : { "X", "Y", "Z" })
                menu.tree.addMenuItem(menu.item(title), menu.item("G"));
        }) << "A G[B C[D E] X Y Z] F"
                                       << "添加菜单项";
        QTest::newRow("change") << Edit([](MenuSketch& menu) {
            auto item = menu.item("B");
            item.title = "b";
            QVERIFY(menu.tree.updateMenuItem(item));
            // Saving the same item again changes nothing and says so. A QVERIFY that fails in here
            // leaves the lambda, not the test, but still marks the test as failed.
            QVERIFY(!menu.tree.updateMenuItem(menu.item("b")));
        }) << "A G[b C[D E]] F"
                                << "修改菜单项";
        // Resetting takes the title from the template, which the test calls "e".
        QTest::newRow("reset") << Edit([](MenuSketch& menu) {
            QCOMPARE(menu.tree.resetMenuItem(menu.item("E"))->title, "e");
        }) << "A G[B C[D e]] F"
                               << "重置菜单项";
    }
    void oneStepTakesAnEditBack()
    {
        QFETCH(Edit, edit);
        QFETCH(QString, outline);
        QFETCH(QString, actionName);
        MenuSketch menu("A G[B C[D E]] F");
        MenuTemplate source("e", ActionType::script, false, 0);
        menu.container.database().write(
            [&](SQLite::Database& database) { source.insert(database); });
        // E is tied to the template through the manager, before the tree loads, so that the
        // preparation leaves no undo step.
        auto made = menu.item("E");
        made.templateId = source.id;
        menu.menus.save(made);
        menu.tree.loadAllMenus();

        auto& undo = menu.tree.undoManager();
        const auto before = menu.rows();
        edit(menu);
        const auto after = menu.rows();
        QCOMPARE(menu.outline(), outline);
        QCOMPARE(undo.undoActionName(), actionName);

        // The second round shows that a redo leaves a step that can be undone again.
        for (int round = 0; round < 2; ++round) {
            undo.undo();
            // Whole rows are compared, so ids, parents and orders have to come back and not just
            // the titles.
            QCOMPARE(menu.rows(), before);
            QCOMPARE(menu.outline(), "A G[B C[D E]] F");
            QVERIFY(!undo.canUndo());
            QCOMPARE(undo.redoActionName(), actionName);
            undo.redo();
            QCOMPARE(menu.rows(), after);
            QVERIFY(!undo.canRedo());
        }
    }

    // The rows are put back past the tree before the undo. The undo then finds its work done and
    // must not offer a redo for it.
    void whatIsUndoneAlreadyLeavesNothingToRedo()
    {
        MenuSketch menu("A B");
        const auto before = menu.menus.fetchAll();
        menu.tree.removeMenuItem(menu.item("A"));
        menu.clear();
        menu.menus.restore(before);
        menu.tree.undoManager().undo();
        QCOMPARE(menu.menus.fetchAll(), before);
        QVERIFY(!menu.tree.undoManager().canRedo());
    }

    // Edits that leave everything as it is must not become steps, or undo would seem to do
    // nothing.
    void whatChangesNothingIsNoStep()
    {
        MenuSketch menu("A B C D");
        MenuTemplate source("d", ActionType::script, false, 0);
        menu.container.database().write(
            [&](SQLite::Database& database) { source.insert(database); });
        auto made = menu.item("D");
        made.templateId = source.id;
        menu.tree.updateMenuItem(made);
        menu.tree.resetMenuItem(made);
        // Closes the step, so that the removal of B is one of its own and can be undone without
        // the reset.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        // This leaves a gap in the order.
        menu.tree.removeMenuItem(menu.item("B"));
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);

        // D has its template's title already, C is already at place 1 although its order is 2, and
        // A and C already lead the list. Had one of these made a step, the undo would take that
        // back and B would stay away.
        menu.tree.resetMenuItem(menu.item("d"));
        menu.tree.moveMenuItem(menu.item("C"), {}, 1);
        menu.tree.moveMenuItems({ menu.item("A"), menu.item("C") }, {}, 0);
        menu.tree.undoManager().undo();
        QCOMPARE(menu.outline(), "A B C d");
    }

    // Letters typed in one click are one step, even if the handler runs an event loop of its own.
    // Two clicks are two steps, even if no loop runs between them.
    void eachClickIsOneStep()
    {
        UndoManager undo;
        QString text;
        const std::function<void(QChar)> type = [&](QChar letter) {
            text += letter;
            // The undo registers its own reverse. When that runs, it types the letter again and so
            // registers a new undo.
            undo.registerUndo("Type", [&, letter] {
                text.chop(1);
                undo.registerUndo("Type", [&, letter] {
                    type(letter);
                    return true;
                });
                return true;
            });
        };
        QPushButton two;
        QPushButton question;
        connect(&two, &QPushButton::clicked, [&] {
            type('a');
            // Clicks in a question meanwhile don't part the letters.
            QEventLoop loop;
            QTimer::singleShot(0, [&] {
                QTest::mouseClick(&question, Qt::LeftButton);
                loop.quit();
            });
            loop.exec();
            type('b');
        });
        two.show();
        question.show();

        QEventLoop loop;
        QTimer::singleShot(0, [&] {
            // As clicks that have piled up: without a return to the loop.
            QTest::mouseClick(&two, Qt::LeftButton);
            QTest::mouseClick(&two, Qt::LeftButton);
            loop.quit();
        });
        loop.exec();
        // Typed from a timer and not from a click, so the "c" is a third step.
        QTimer::singleShot(0, [&] {
            type('c');
            loop.quit();
        });
        loop.exec();
        QCOMPARE(text, "ababc");
        // The steps are "ab", "ab" and "c", and they go in reverse.
        for (const auto* expected : { "abab", "ab", "" }) {
            undo.undo();
            QCOMPARE(text, expected);
        }
        QVERIFY(!undo.canUndo());
        undo.redo();
        QCOMPARE(text, "ab");
        // A new edit after an undo drops what could have been redone.
        type('d');
        QVERIFY(!undo.canRedo());
    }

    // A failed write must leave rows and undo steps as they were and be reported once under the
    // name of its action.
    void aRefusedWriteChangesNothing()
    {
        MenuSketch menu("A G[B]");
        auto& undo = menu.tree.undoManager();
        QStringList failures;
        menu.tree.setWriteFailureHandler(
            [&](const QString& actionName, const std::exception_ptr& error) {
                failures.append(actionName + ": " + errorText(error));
            });
        // Leaves one step to undo. Undoing it means inserting G and B, which the first trigger
        // will refuse.
        menu.tree.removeMenuItem(menu.item("G"));
        const auto before = menu.rows();

        menu.execute("CREATE TRIGGER refuse_new BEFORE INSERT ON menu_items "
                     "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        QVERIFY(!menu.tree.addMenuItem(menu.item("X")));
        QVERIFY(menu.tree.insertMenuItems({ menu.item("X"), menu.item("Y") }, 0, {}).isEmpty());
        // What can't be taken back now can be later.
        undo.undo();
        // A refused undo is reported too, with the word for undoing before the name of the action,
        // and its step stays for another try.
        QCOMPARE(failures,
            QStringList({ "添加菜单项: disk full", "插入菜单项: disk full",
                "撤销 删除菜单项: disk full" }));
        QCOMPARE(menu.rows().size(), before.size());
        QCOMPARE(undo.undoActionName(), "删除菜单项");
        QVERIFY(!undo.canRedo());

        menu.execute("DROP TRIGGER refuse_new");
        undo.undo();
        QCOMPARE(menu.outline(), "A G[B]");
        QVERIFY(menu.tree.addMenuItem(menu.item("X")));
        QCOMPARE(failures.size(), 3);

        // The new order is stored before the item that moves.
        menu.execute("CREATE TRIGGER refuse_change BEFORE UPDATE OF title ON menu_items "
                     "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        const auto unmoved = menu.rows();
        menu.tree.moveMenuItem(menu.item("B"), {}, 0);
        QCOMPARE(failures.size(), 4);
        // The order written before the failure must be rolled back with it, so the move is stored
        // as a whole or not at all.
        QCOMPARE(menu.rows(), unmoved);
    }

    // Each row gives the orders of A, B and C in G, an edit, the places afterwards and the items
    // that were written. Rows whose place stays the same shouldn't be written.
    void placing_data()
    {
        QTest::addColumn<QList<int>>("orders");
        QTest::addColumn<Edit>("edit");
        QTest::addColumn<QString>("after");
        QTest::addColumn<QString>("written");

        const QList<int> tight { 0, 1, 2 };
        // The new item comes after the highest order: 5 gives 6. The gap is left, so no other row
        // is written.
        QTest::newRow("add after a gap")
            << QList { 0, 5, 2 }
            << Edit([](MenuSketch& menu) { menu.tree.addMenuItem(menu.item("X"), menu.item("G")); })
            << "A0 C2 B5 X6"
            << "X";
        QTest::newRow("add to nothing")
            << tight
            << Edit([](MenuSketch& menu) { menu.tree.addMenuItem(menu.item("X"), menu.item("A")); })
            << "A0 B1 C2"
            << "X";
        // A place behind the end is brought back to the end, here 3.
        QTest::newRow("insert behind the end") << tight << Edit([](MenuSketch& menu) {
            menu.tree.insertMenuItem(menu.item("X"), 99, menu.item("G"));
        }) << "A0 B1 C2 X3"
                                               << "X";
        // A negative place counts as 0, so all the others move up by one and are written.
        QTest::newRow("insert before the start") << tight << Edit([](MenuSketch& menu) {
            menu.tree.insertMenuItem(menu.item("X"), -4, menu.item("G"));
        }) << "X0 A1 B2 C3"
                                                 << "A B C X";
        QTest::newRow("insert two") << tight << Edit([](MenuSketch& menu) {
            menu.tree.insertMenuItems({ menu.item("X"), menu.item("Y") }, 1, menu.item("G"));
        }) << "A0 X1 Y2 B3 C4"
                                    << "B C X Y";
        // Just C matches the filter. X still goes right behind A and before the hidden B, because
        // the places are counted among all siblings.
        QTest::newRow("insert while a search hides rows") << tight << Edit([](MenuSketch& menu) {
            menu.tree.setSearchFilter("c");
            menu.tree.insertMenuItemAfter(menu.item("X"), menu.item("A"));
        }) << "A0 X1 B2 C3"
                                                          << "B C X";
        QTest::newRow("move first to last") << tight << Edit([](MenuSketch& menu) {
            menu.tree.moveMenuItem(menu.item("A"), menu.item("G"), 2);
        }) << "B0 C1 A2"
                                            << "A B C";
        // The two keep the order in which they are given, and the list is numbered anew from 0.
        // That closes the gaps in 0, 4 and 8 as well.
        QTest::newRow("move two") << QList { 0, 4, 8 } << Edit([](MenuSketch& menu) {
            menu.tree.moveMenuItems({ menu.item("C"), menu.item("A") }, menu.item("G"), -1);
        }) << "C0 A1 B2"
                                  << "A B C";
        // The copy of H is out of date. Moving may take nothing but the place from it, so the
        // stored item stays enabled.
        QTest::newRow("move from elsewhere") << tight << Edit([](MenuSketch& menu) {
            auto stale = menu.item("H");
            stale.enabled = false;
            menu.tree.moveMenuItem(stale, menu.item("G"), 1);
            QVERIFY(menu.item("H").enabled);
        }) << "A0 H1 B2 C3"
                                             << "A B C H";
    }
    void placing()
    {
        QFETCH(QList<int>, orders);
        QFETCH(Edit, edit);
        QFETCH(QString, after);
        QFETCH(QString, written);
        MenuSketch menu("G[ABC] H");
        const QStringList titles { "A", "B", "C" };
        for (int i = 0; i < titles.size(); ++i)
            menu.menus.updateOrders({ { *menu.item(titles[i]).id, orders[i] } });
        // Marks all rows with a time that a real write replaces, which shows later which ones were
        // written.
        menu.execute("UPDATE menu_items SET updated_at = 1");
        menu.tree.loadAllMenus();

        edit(menu);
        QStringList places;
        for (const auto& item : menu.menus.fetchSubmenu(*menu.item("G").id))
            places.append(item.title + QString::number(item.sortOrder));
        QCOMPARE(places.join(' '), after);
        QStringList changed;
        for (const auto& item : menu.menus.fetchAll()) {
            if (item.updatedAt != 1)
                changed.append(item.title);
        }
        changed.sort();
        QCOMPARE(changed.join(' '), written);
    }

    // A load that fails must not pass for an empty menu. The tree that had loaded before keeps
    // what it knew; a new one has nothing to go back to.
    void unreadableMenusAreNotEmpty_data()
    {
        QTest::addColumn<bool>("isNew");
        QTest::newRow("when it is loaded again") << false;
        QTest::newRow("when the editor opens") << true;
    }
    /// An undo back to such a menu would delete all of it.
    void unreadableMenusAreNotEmpty()
    {
        QFETCH(bool, isNew);
        MenuSketch menu("A G[B]");
        auto& database = menu.container.database();
        // Loading fails while the database is closed.
        database.close();
        MenuDataSource opened(MenuLocation::context, menu.menus);
        auto& tree = isNew ? opened : menu.tree;
        tree.loadAllMenus();
        database.open();
        QVERIFY(tree.addMenuItem(MenuItem("C", ActionType::script)));
        // The tree that knows the earlier rows takes C back. The new one doesn't know what was
        // there, so its undo leaves C and all the rest alone.
        tree.undoManager().undo();
        menu.tree.loadAllMenus();
        QCOMPARE(menu.outline(), isNew ? "A C G[B]" : "A G[B]");
    }

    // A match is shown with the groups above it but without its other children. Case, outer white
    // space and the width of letters don't matter.
    void search_data()
    {
        QTest::addColumn<QString>("keyword");
        QTest::addColumn<QString>("outline");
        QTest::newRow("with all that it lies in") << "d"
                                                  << "A[C[D]]";
        QTest::newRow("two branches") << " C\n"
                                      << "A[C] G[C]";
        QTest::newRow("a group without its children") << "g"
                                                      << "G";
        QTest::newRow("the title as it is shown") << "shown"
                                                  << "G[E]";
        QTest::newRow("and as it is stored") << "e"
                                             << "G[E]";
        QTest::newRow("wide, as Chinese keyboards write it") << "ｄ"
                                                             << "A[C[D]]";
        // Q lies in a menu of another location, so the search here doesn't show it.
        QTest::newRow("in another menu") << "q"
                                         << "";
        QTest::newRow("nothing to search for") << " \n"
                                               << "A[B C[D]] G[E C]";
    }
    void search()
    {
        QFETCH(QString, keyword);
        QFETCH(QString, outline);
        MenuSketch menu("A[B C[D]] G[E] S[Q]");
        auto fromPlugin = menu.item("E");
        fromPlugin.pluginId = "some.plugin";
        menu.menus.save(fromPlugin);
        auto elsewhere = menu.item("S");
        elsewhere.menuLocation = MenuLocation::statusBar;
        menu.menus.save(elsewhere);
        // E belongs to a plugin, so it is displayed as "Shown" and can be found by that or by its
        // stored title. The localizer is shared by the process, so the end of the test empties it.
        PluginTitleLocalizer::shared().setPluginTitles(
            { .localizedString = [](const QString&, const QString&) { return "Shown"; } });

        menu.tree.setSearchFilter(keyword);
        // It stays in force when the menu is loaded anew.
        menu.tree.addMenuItem(MenuItem("C", ActionType::script), menu.item("G"));
        QCOMPARE(menu.outline(), outline);
        QCOMPARE(menu.tree.isFiltering(), !keyword.trimmed().isEmpty());
        // The lookup by id ignores both the filter and the location.
        QVERIFY(menu.tree.menuItem(*menu.item("Q").id));
        PluginTitleLocalizer::shared().setPluginTitles({});
    }

    // Moving a group into itself or into something below it would cut it off from the menu. Its
    // present parent is allowed, and so is no parent, which means the top level.
    void anItemCantMoveIntoItself()
    {
        const MenuSketch menu("A[B[C]] D");
        const auto canMove = [&](const char* item, const char* parent) {
            return menu.tree.canMove(menu.item(item), menu.item(parent));
        };
        QVERIFY(!canMove("A", "A"));
        QVERIFY(!canMove("A", "C"));
        QVERIFY(canMove("C", "A"));
        QVERIFY(canMove("A", "D"));
        QVERIFY(menu.tree.canMove(menu.item("A"), {}));
    }
};

QTEST_MAIN(MenuDataSourceTest)
#include "MenuDataSourceTest.moc"
