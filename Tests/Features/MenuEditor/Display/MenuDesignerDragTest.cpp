/*
 * Drags rows of the menu designer with a real pointer and compares the order of the menu
 * afterwards. A menu is written as a string such as "G(xy)abcd", a group G holding x and y
 * followed by four plain rows, and is read back in the same form. The tests work out screen
 * positions from the outline's rows and pass them to drag(), which has xdotool move, press and
 * release the mouse in a process of its own. One test sends a drag event by hand instead, to see
 * that a refused drag leaves the list where it is.
 */
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Tests/Support/LetteredMenu.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <QApplication>
#include <QDragEnterEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QProcess>
#include <QScrollBar>
#include <QTest>
#include <QTimer>
#include <QTreeView>
#include <QUrl>

namespace {

/// One that doesn't fit into its view.
struct LongMenu {
    explicit LongMenu(const QString& letters = LongMenu::letters)
        : items(letters, MenuDisplayType::ContextMenu)
    {
        designer.setDataSource(items.source);
        designer.setGeometry(200, 200, 400, 400);
        designer.show();
    }

    /// Where a drag scrolls it.
    QPoint edge() const { return { 60, outline->viewport()->height() - 5 }; }

    static constexpr auto letters = "abcdefghijklmnop";
    // The menu stands before the designer that shows it, and the designer before the outline
    // looked up in it. Members are made in this order and destroyed in reverse, so the view goes
    // before its data.
    const LetteredMenu items;
    MenuDesignerView designer { MenuDisplayType::ContextMenu };
    QTreeView* const outline = designer.findChild<QTreeView*>();
};

}

/// Rows of the designer under a real pointer.
class MenuDesignerDragTest : public QObject {
    Q_OBJECT

    TestContainer m_container;

private Q_SLOTS:
    // Runs once, before any test builds a widget.
    void initTestCase() { Appearance::shared().install(); }

    void rowsGoWhereTheyAreReleased_data()
    {
        // The place is a small language: "below c" and "onto G" end in the row's letter, "field"
        // and "desktop" stand alone, and a final "Escape" presses that key before the button is
        // let go.
        QTest::addColumn<QString>("row");
        QTest::addColumn<QString>("place");
        QTest::addColumn<QString>("after");
        QTest::addColumn<bool>("saysRemove");

        QTest::newRow("below another row") << "a"
                                           << "below c"
                                           << "G(xy)bcad" << false;
        QTest::newRow("onto a closed group") << "b"
                                             << "onto G"
                                             << "G(xyb)acd" << false;
        QTest::newRow("onto a plain row") << "b"
                                          << "onto d"
                                          << "G(xy)acdb" << false;
        QTest::newRow("over a text field") << "G"
                                           << "field"
                                           << "abcd" << true;
        // Letting go outside the window removes the row. The next case goes the same way but
        // presses Escape first, so the sign has been seen and yet the menu stays whole.
        QTest::newRow("to the desktop") << "c"
                                        << "desktop"
                                        << "G(xy)abd" << true;
        QTest::newRow("to the desktop, with Escape") << "c"
                                                     << "desktop, Escape"
                                                     << "G(xy)abcd" << true;
    }
    void rowsGoWhereTheyAreReleased()
    {
        QFETCH(QString, row);
        QFETCH(QString, place);
        const LetteredMenu menu("G(xy)abcd", MenuDisplayType::ContextMenu);
        QWidget window;
        auto* designer = new MenuDesignerView(MenuDisplayType::ContextMenu);
        auto* field = new QLineEdit("title");
        auto* layout = new QHBoxLayout(&window);
        layout->addWidget(designer);
        layout->addWidget(field);
        designer->setDataSource(menu.source);
        auto* outline = designer->findChild<QTreeView*>();
        // Closed, G takes one line, so "onto G" means a group whose rows are out of sight.
        outline->collapseAll();
        window.setGeometry(200, 200, 600, 400);
        window.show();
        QVERIFY(QTest::qWaitForWindowActive(&window, patience));

        // Gives the screen position of a row at a fraction of its height: 0.5 is the middle, 0.95
        // just above the lower edge, which counts as below it. The search covers top-level rows
        // only, so x and y can't be named here.
        const auto rowPlace = [&](const QString& title, double depth) {
            const auto found = outline->model()->match(
                outline->model()->index(0, 0), Qt::DisplayRole, title, 1, Qt::MatchExactly);
            const auto rect = outline->visualRect(found.value(0));
            return outline->viewport()->mapToGlobal(
                QPoint(60, int(rect.top() + depth * rect.height())));
        };
        // The window begins at 200, 200, so the point 60, 60 lies outside it on the desktop.
        const auto target = place.startsWith("below") ? rowPlace(place.last(1), 0.95)
            : place.startsWith("onto")                ? rowPlace(place.last(1), 0.5)
            : place == "field"                        ? field->mapToGlobal(field->rect().center())
                                                      : QPoint(60, 60);
        // The sign is there only during the drag, so a timer looks for it every 10 ms and one
        // sighting is enough. The timer still fires while the drag runs its own event loop.
        bool saysRemove = false;
        QTimer look;
        connect(&look, &QTimer::timeout, [&] {
            for (const auto* shown : QApplication::topLevelWidgets()) {
                const auto* sign = qobject_cast<const QLabel*>(shown);
                saysRemove |= sign && sign->isVisible() && sign->text() == "移除";
            }
        });
        look.start(10);
        drag(rowPlace(row, 0.5), target,
            place.endsWith("Escape") ? QStringList { "key", "Escape", "sleep", "0.1" }
                                     : QStringList());
        QTEST(saysRemove, "saysRemove");
        QTEST(menu.letters(), "after");
        // A text field takes dropped text by nature, so its content shows that the row wasn't
        // written into it.
        QCOMPARE(field->text(), "title");
    }

    void rowsAreReleasedWhereTheListHasScrolledTo()
    {
        LongMenu menu("G(abcdefghijklmn)op");
        QVERIFY(QTest::qWaitForWindowActive(&menu.designer, patience));

        // The pointer comes to rest on a row of the group itself, where it can't go.
        auto* viewport = menu.outline->viewport();
        menu.outline->expandAll();
        // Makes sure that the edge really lies over a child of G before the drag begins.
        QVERIFY(menu.outline->indexAt(menu.edge()).parent().isValid());
        const auto group = menu.outline->visualRect(menu.outline->model()->index(0, 0));
        // The second of rest at the edge lets the list scroll to its end. The same spot then lies
        // behind p, and G lands there: "G(…)op" becomes "opG(…)".
        drag(viewport->mapToGlobal(QPoint(60, group.center().y())),
            viewport->mapToGlobal(menu.edge()), { "sleep", "1" });
        QCOMPARE(menu.items.letters(), "opG(abcdefghijklmn)");
    }

    void rowsOfALongListAreOnlyRemovedBeyondItsWindow()
    {
        LongMenu menu;
        QVERIFY(QTest::qWaitForWindowActive(&menu.designer, patience));

        auto* viewport = menu.outline->viewport();
        const QPoint start(60, viewport->height() / 2);
        const auto moved = menu.outline->indexAt(start).data().toString();
        // Two pixels above the designer's lower edge: outside the list's viewport, but still
        // inside the designer. A release here must change nothing.
        const QPoint bottom(60, menu.designer.height() - 2);
        QVERIFY(!viewport->rect().contains(viewport->mapFrom(&menu.designer, bottom)));
        drag(viewport->mapToGlobal(start), menu.designer.mapToGlobal(bottom), {});
        QCOMPARE(menu.items.letters(), LongMenu::letters);
        // The first drag may have scrolled the list. Back at the top, the start point lies on the
        // same row as before.
        menu.outline->verticalScrollBar()->setValue(0);
        // 40 pixels further down is 38 beyond the designer's edge, and there the row is removed.
        drag(viewport->mapToGlobal(start), menu.designer.mapToGlobal(bottom + QPoint(0, 40)), {});
        QCOMPARE(menu.items.letters(), QString(LongMenu::letters).remove(moved));
    }

    void aNewGroupAtTheEdgeCanBeFilled()
    {
        const LetteredMenu menu("abcdefghijklmnop", MenuDisplayType::ContextMenu);
        MenuDesignerView designer(MenuDisplayType::ContextMenu);
        designer.setDataSource(menu.source);
        designer.setGeometry(200, 200, 400, 400);
        designer.show();
        QVERIFY(QTest::qWaitForWindowActive(&designer, patience));

        auto* outline = designer.findChild<QTreeView*>();
        // The lowest row in sight, so that the group created after it would begin at or beyond the
        // edge.
        const auto lastRow = outline->indexAt({ 60, outline->viewport()->height() - 1 });
        designer.selectAndReveal(*menu.item(lastRow.data().toString()));
        designer.createMenuItem(ActionType::submenu);
        const auto group = outline->visualRect(outline->currentIndex());
        const QPoint start(60, outline->viewport()->height() / 2);
        // Read only now, since showing the new group may have scrolled other rows under the start
        // point.
        const auto moved = outline->indexAt(start).data().toString();
        drag(outline->viewport()->mapToGlobal(start),
            outline->viewport()->mapToGlobal(QPoint(60, group.center().y())), { "sleep", "0.5" });
        // The group holds the moved row and nothing else, so the row went into it and not beside
        // it.
        QCOMPARE(menu.letters(menu.item("菜单分组")->id), moved);
    }

    void aRefusedDragDoesNotScrollTheList()
    {
        LongMenu menu;
        QVERIFY(QTest::qWaitForWindowActive(&menu.designer, patience));

        auto* outline = menu.outline;
        const auto edge = menu.edge();
        // The pointer and the event name the same spot, so scrolling that goes by either of them
        // would be noticed.
        QCursor::setPos(outline->viewport()->mapToGlobal(edge));
        QMimeData file;
        file.setUrls({ QUrl::fromLocalFile(m_container.path()) });
        QDragEnterEvent drag(edge, Qt::CopyAction, &file, Qt::LeftButton, Qt::NoModifier);
        QCoreApplication::sendEvent(outline->viewport(), &drag);
        QVERIFY(!drag.isAccepted());
        QTest::qWait(200);
        QCOMPARE(outline->verticalScrollBar()->value(), 0);
    }

private:
    /// The user's hand, which goes on while the program drags.
    static void drag(const QPoint& from, const QPoint& to, const QStringList& actsBeforeRelease)
    {
        QStringList acts;
        const auto moveTo = [&](const QPointF& point) {
            acts << "mousemove" << QString::number(qRound(point.x()))
                 << QString::number(qRound(point.y())) << "sleep"
                 << "0.05";
        };
        // The pointer rests on the row before the button goes down. The steps that follow make the
        // press a drag: from y 100 to y 300 they stop at 120, 140, 200, 280 and twice at 300.
        moveTo(from);
        acts << "mousedown"
             << "1";
        for (const auto way : { 0.1, 0.2, 0.5, 0.9, 1.0, 1.0 })
            moveTo(from + way * QPointF(to - from));
        acts << actsBeforeRelease << "mouseup"
             << "1";
        QProcess hand;
        // Started without waiting, because the drag blocks this thread while the mouse has to go
        // on moving.
        hand.start("xdotool", acts);
        // Checked again when the drag is over, since that has an event loop of its own.
        QTRY_COMPARE(hand.state(), QProcess::NotRunning);
    }
};

QTEST_MAIN(MenuDesignerDragTest)
#include "MenuDesignerDragTest.moc"
