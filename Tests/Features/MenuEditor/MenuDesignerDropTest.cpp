/*
 * Checks where rows dropped into a menu outline end up, using plain lists of items. Each drop case
 * has the resolver turn a row and a gap into a parent and an index, and orderAfter plays that out
 * on the children of the parent, so the expected results read as strings of letters. The search
 * cases map a gap between the rows still shown to a place among all children. Both tests work on
 * the list that menu() builds anew on each call, so no state passes between cases.
 */
#include "Features/MenuEditor/Views/Designer/MenuDropResolver.h"

#include <QTest>

namespace {

/// The group P holds A, B, C, D and beside it stands the plain item X. Ids are the letters.
QList<MenuItem> menu()
{
    const auto item = [](char name, int sortOrder, std::optional<qint64> parentId) {
        MenuItem item(QChar(name), name == 'P' ? ActionType::submenu : ActionType::script);
        item.id = name;
        item.sortOrder = sortOrder;
        item.parentMenuId = parentId;
        return item;
    };
    // The items stand out of order, so the siblings come back as ABCD just when they are sorted by
    // sortOrder, since orderAfter does no sorting itself.
    return { item('D', 3, 'P'), item('X', 1, {}), item('A', 0, 'P'), item('P', 0, {}),
        item('C', 2, 'P'), item('B', 1, 'P') };
}

QList<MenuItem> named(const QByteArray& names)
{
    QList<MenuItem> found;
    const auto items = menu();
    // Each letter has to occur in menu(), because the result of the search is dereferenced without
    // a test for the end.
    for (const auto name : names)
        found << *std::ranges::find(items, std::optional<qint64>(name), &MenuItem::id);
    return found;
}

/// The children of the target after the drop; new items are a star.
QByteArray orderAfter(const MenuDropResolver::Target& target, const QByteArray& dragged)
{
    const QSet<qint64> draggedIds(dragged.begin(), dragged.end());
    QByteArray order;
    for (const auto& sibling : MenuDropResolver::siblings(target.parentId, menu(), draggedIds))
        order += char(*sibling.id);
    // The index counts the children without the dragged ones. For B dropped at gap 3 of ABCD, ACD
    // remain and the index is 2, which gives ACBD.
    return order.insert(target.index, dragged.isEmpty() ? "*" : dragged);
}

}

/// Where rows land that are dropped into the outline of a menu.
class MenuDesignerDropTest : public QObject {
    Q_OBJECT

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
        QTest::newRow("beyond the end") << QByteArray("P") << 9 << QByteArray("") << QByteArray("ABCD*");
        QTest::newRow("onto the group") << QByteArray("P") << -1 << QByteArray("") << QByteArray("ABCD*");
        QTest::newRow("onto its own group") << QByteArray("P") << -1 << QByteArray("B") << QByteArray("ACDB");
        QTest::newRow("onto a plain item") << QByteArray("C") << -1 << QByteArray("") << QByteArray("ABC*D");
        // An item dropped onto itself has no row left to land behind, so the end of its group is
        // expected: ABD, then C.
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
        const auto proposed = row.isEmpty() ? std::nullopt : std::optional(named(row).first());
        const auto target
            = MenuDropResolver::resolve(menu(), proposed, gap, { dragged.begin(), dragged.end() });
        QTEST(orderAfter(target, dragged), "order");
    }

    void aSearchHidesRowsButKeepsPlaces_data()
    {
        QTest::addColumn<QByteArray>("shown");
        QTest::addColumn<int>("gap");
        QTest::addColumn<int>("place");

        QTest::newRow("before a hit") << QByteArray("BC") << 0 << 1;
        // A gap is taken as the place before the row that follows it: with A and D shown, gap 1
        // lies before D, which is place 3, and not behind A at place 1.
        QTest::newRow("between hits") << QByteArray("AD") << 1 << 3;
        QTest::newRow("after the last hit, before hidden ones") << QByteArray("BC") << 2 << 3;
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

QTEST_MAIN(MenuDesignerDropTest)
#include "MenuDesignerDropTest.moc"
