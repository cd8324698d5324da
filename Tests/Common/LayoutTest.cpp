/*
 * Checks the arithmetic of three kinds of layout: views that flow into lines, three panes that
 * share a width, and windows that resize around an anchor or within limits for their content. Most
 * cases are rows of a table with the sizes put in and the exact places or widths expected. Where a
 * window may take a moment to reach its size, the checks retry until it does.
 */
#include "Common/Views/DynamicWindowSizeManager.h"
#include "Common/Views/FlowStackView.h"
#include "Common/Views/PaneSplitter.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <QMainWindow>
#include <QTest>
#include <QToolBar>

namespace {

QWidget* makeBlock(int width, int height)
{
    auto* block = new QWidget;
    block->setFixedSize(width, height);
    return block;
}

// The three sizes differ in both directions, so the result shows which of them was applied.
struct SizedContents : DynamicWindowSizeProvider {
    QSize preferredContentSize() const override { return { 500, 300 }; }
    QSize minimumContentSize() const override { return { 400, 200 }; }
    QSize maximumContentSize() const override { return { 600, 350 }; }
};

}

/// Places and sizes that views and windows work out for themselves.
class LayoutTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void flowWrapsIntoLines_data()
    {
        QTest::addColumn<QList<QSize>>("views");
        QTest::addColumn<int>("width");
        QTest::addColumn<QList<QPoint>>("places");
        QTest::addColumn<int>("height");

        const QSize block(50, 20);
        QTest::newRow("nothing") << QList<QSize> {} << 100 << QList<QPoint> {} << 0;
        // 50 + 8 + 50 = 108: views stand 8 pixels apart, and one that ends exactly at the edge
        // still fits.
        QTest::newRow("ends exactly at the edge")
            << QList { block, block } << 108 << QList<QPoint> { { 0, 0 }, { 58, 0 } } << 20;
        // One pixel less sends the second view to a new line, 8 pixels below the first: 20 + 8 =
        // 28, and 28 + 20 = 48 in all.
        QTest::newRow("one pixel too wide")
            << QList { block, block } << 107 << QList<QPoint> { { 0, 0 }, { 0, 28 } } << 48;
        // A view that fits in no line still gets one of its own, with no empty line before it.
        QTest::newRow("wider than the view") << QList { QSize(200, 20), block } << 100
                                             << QList<QPoint> { { 0, 0 }, { 0, 28 } } << 48;
        // The third view would end at 146 and wraps. The line above is as high as its highest
        // view, so the next begins at 35 + 8 = 43 and ends at 63.
        QTest::newRow("the highest view of a line counts")
            << QList { block, QSize(20, 35), QSize(60, 20) } << 100
            << QList<QPoint> { { 0, 0 }, { 58, 0 }, { 0, 43 } } << 63;
    }

    void flowWrapsIntoLines()
    {
        QFETCH(QList<QSize>, views);
        QFETCH(int, width);
        QFETCH(QList<QPoint>, places);
        QFETCH(int, height);

        QList<QWidget*> blocks;
        for (const auto& size : views)
            blocks << makeBlock(size.width(), size.height());
        FlowStackView flow(blocks);
        // A height of 10 is too little for the blocks. The places must follow from the width
        // alone.
        flow.resize(width, 10);
        flow.show();

        QList<QPoint> found;
        for (const auto* block : blocks)
            found << block->pos();
        QCOMPARE(found, places);
        QCOMPARE(flow.sizeHint().height(), height);
        QCOMPARE(flow.heightForWidth(width), height);
    }

    void panesShareTheWidth_data()
    {
        QTest::addColumn<PaneWidths>("widths");
        QTest::addColumn<int>("room");
        QTest::addColumn<PaneWidths>("expected");

        // These add up to 1070. The least widths that the test passes to fitted() are 250, 400 and
        // 280, together 930.
        const PaneWidths asChosen { 300, 450, 320 };
        QTest::newRow("as they are") << asChosen << 1070 << asChosen;
        // The 430 pixels left over all go to the middle pane: 450 + 430 = 880.
        QTest::newRow("the middle one takes") << asChosen << 1500 << PaneWidths { 300, 880, 320 };
        QTest::newRow("it gives first") << asChosen << 1020 << PaneWidths { 300, 400, 320 };
        // 80 pixels are missing. The middle pane gives 50 and is then at its minimum, so the left
        // one gives the other 30.
        QTest::newRow("then the left one") << asChosen << 990 << PaneWidths { 270, 400, 320 };
        // 112 pixels are missing: 50 from the middle, 50 from the left and the last 12 from the
        // right.
        QTest::newRow("last the right one") << asChosen << 958 << PaneWidths { 250, 400, 308 };
        // Below 930 the panes keep their least widths, although these no longer fit into the room.
        QTest::newRow("too little room") << asChosen << 700 << PaneWidths { 250, 400, 280 };
        // Widths below the minimum are raised to it first. The right pane then gives up whatever
        // is too much: 1000 - 250 - 400 = 350.
        QTest::newRow("stored by mistake")
            << PaneWidths { -5, 0, 9000 } << 1000 << PaneWidths { 250, 400, 350 };
    }

    void panesShareTheWidth()
    {
        QFETCH(PaneWidths, widths);
        QFETCH(int, room);
        QTEST(fitted(widths, { 250, 400, 280 }, room), "expected");
    }

    /// A maximised one also begins narrow.
    void panesGetTheirWidthsBackAfterANarrowWindow()
    {
        const TestContainer container;
        UserDefaults::standard().setValue("panes", Value::list({ 300, 450, 600 }));
        PaneSplitter panes("panes", { 250, 400, 280 });
        panes.addPanes({ new QWidget, new QWidget, new QWidget });
        // Two handles of one pixel each leave 1000 for the panes. The stored widths need 1350, so
        // all three have to give.
        panes.resize(1002, 100);
        panes.show();
        panes.restoreWidths();
        QCOMPARE(panes.sizes(), QList({ 250, 400, 350 }));
        // With 1500 to share, the left and right panes are back at the stored 300 and 600, and the
        // middle one takes the rest. This only works if the narrow widths haven't replaced the
        // stored ones.
        panes.resize(1502, 100);
        QCOMPARE(panes.sizes(), QList({ 300, 600, 600 }));
    }

    void windowKeepsItsAnchor_data()
    {
        QTest::addColumn<WindowAnchor>("anchor");
        QTest::addColumn<QSize>("contentSize");
        QTest::addColumn<QRect>("geometry");

        // The window begins at 200, 300 with 480 × 400.
        QTest::newRow("top left") << WindowAnchor::TopLeft << QSize(520, 500)
                                  << QRect(200, 300, 520, 500);
        // From 300 the window would reach down to 900. It moves up to 200 instead, so that it ends
        // at 800.
        QTest::newRow("up from the edge of the screen")
            << WindowAnchor::TopLeft << QSize(480, 600) << QRect(200, 200, 480, 600);
        // 40 pixels more in width move the left edge by half of that, from 200 to 180, while the
        // top stays.
        QTest::newRow("top centre")
            << WindowAnchor::TopCenter << QSize(520, 500) << QRect(180, 300, 520, 500);
        // Both directions are halved here: 100 pixels more in height also move the top from 300 to
        // 250.
        QTest::newRow("centre") << WindowAnchor::Center << QSize(520, 500)
                                << QRect(180, 250, 520, 500);
        // The bottom edge stays at 300 + 400 = 700, so the top goes to 700 - 500 = 200.
        QTest::newRow("bottom left")
            << WindowAnchor::BottomLeft << QSize(520, 500) << QRect(200, 200, 520, 500);
        QTest::newRow("smaller") << WindowAnchor::BottomLeft << QSize(480, 300)
                                 << QRect(200, 400, 480, 300);
        // Differences of a single pixel are ignored, and the window keeps its old size and place.
        QTest::newRow("a pixel more is no change")
            << WindowAnchor::Center << QSize(481, 401) << QRect(200, 300, 480, 400);
    }

    void windowKeepsItsAnchor()
    {
        QFETCH(WindowAnchor, anchor);
        QFETCH(QSize, contentSize);
        QFETCH(QRect, geometry);

        // The result must be the same for fixed and resizable windows, with and without animation.
        // An animated one gets there later, hence the retries.
        for (const bool isFixed : { false, true }) {
            for (const bool isAnimated : { false, true }) {
                QWidget window;
                window.setGeometry(200, 300, 480, 400);
                if (isFixed)
                    window.setFixedSize(480, 400);
                window.show();
                DynamicWindowSizeManager::resize(window, contentSize, isAnimated, anchor);
                QTRY_COMPARE(window.geometry(), geometry);
                // A fixed window has to be fixed again at its new size, and a resizable one must
                // not have become fixed.
                QTRY_COMPARE(window.minimumSize() == window.maximumSize(), isFixed);
            }
        }
    }

    void contentIsTheAreaBelowTheBars()
    {
        QMainWindow window;
        auto* toolBar = window.addToolBar("");
        // The bar adds at least 60 pixels above the content. If sizes were applied to the whole
        // window, the central widget would come out too low.
        toolBar->addWidget(makeBlock(40, 60));
        window.setCentralWidget(new QWidget);
        DynamicWindowSizeManager::resize(window, SizedContents(), false);
        window.show();
        QTRY_COMPARE(window.centralWidget()->size(), QSize(500, 300));
        // Far too small and then far too large, so that the window has to stop at the limits for
        // its content.
        window.resize(1, 1);
        QTRY_COMPARE(window.centralWidget()->size(), QSize(400, 200));
        window.resize(1000, 1000);
        QTRY_COMPARE(window.centralWidget()->size(), QSize(600, 350));
    }
};

QTEST_MAIN(LayoutTest)
#include "LayoutTest.moc"
