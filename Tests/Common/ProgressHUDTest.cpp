/*
 * Checks how an overlay is laid out over a host widget, when it appears and goes, and what it does
 * to keys and clicks meanwhile. The layout is tested as plain arithmetic through the static
 * frames(), while the other tests put real overlays on the host that init makes anew. Hiding with
 * a delay, fading and background work need the event loop, so their results are awaited with the
 * QTRY_ macros; what must hold at once is compared directly.
 */
#include "Common/Views/ProgressHUD.h"
#include "Common/Views/ProgressIndicators.h"
#include "Tests/Support/Patience.h"

#include <QElapsedTimer>
#include <QLineEdit>
#include <QSignalSpy>
#include <QTest>

using namespace std::chrono_literals;

namespace {

// Writes down the delegate calls in the order they come, so that a test can compare the whole
// sequence and notices a call that is doubled or out of turn.
class Listener : public ProgressHUDDelegate {
public:
    void overlayDidHide(ProgressHUD&) override { events << "hidden"; }
    void overlayDelayedHideDue(ProgressHUD&) override { events << "due"; }
    void overlayWasClicked(ProgressHUD&) override { events << "clicked"; }

    QStringList events;
};

}

/// The overlay over a view: where everything lies, when it comes and when it goes.
class ProgressHUDTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // QTest calls this before each test function and each data row, so no overlay of an earlier
    // test is left on the host.
    void init()
    {
        m_host = std::make_unique<QWidget>();
        m_host->resize(400, 300);
        m_host->show();
    }

    // The bezel is given in the coordinates of the 400 × 300 view, the indicator and the label in
    // those of the bezel.
    void placesItsContents_data()
    {
        QTest::addColumn<ProgressHUD::Contents>("contents");
        QTest::addColumn<QRect>("bezel");
        QTest::addColumn<QRect>("indicator");
        QTest::addColumn<QRect>("label");

        const QSize spinner(60, 60);
        const QSize text(100, 17);
        // The label gets 10 more than its text, 40 + 10 = 50, and a margin of 20 on each side
        // makes the bezel 90 × 57. Centred, it lies at (400 - 90) / 2 = 155 and (300 - 57) / 2 =
        // 121, rounded down.
        QTest::newRow("text alone")
            << ProgressHUD::Contents { .label = { 40, 17 } } << QRect(155, 121, 90, 57)
            << QRect(45, 20, 0, 0) << QRect(20, 20, 50, 17);
        // Between spinner and label there is a gap of 4, so the label starts at 20 + 60 + 4 = 84
        // and the height is 84 + 17 + 20 = 121.
        QTest::newRow("spinner and text")
            << ProgressHUD::Contents { .indicator = spinner, .label = text }
            << QRect(125, 89, 150, 121) << QRect(45, 20, 60, 60) << QRect(20, 84, 110, 17);
        // The longer side counts: the height grows from 121 to 150, and both parts move down by
        // the whole difference of 29, from 20 to 49 and from 84 to 113.
        QTest::newRow("square") << ProgressHUD::Contents { .indicator = spinner,
            .label = text,
            .isSquare = true } << QRect(125, 75, 150, 150)
                                << QRect(45, 49, 60, 60) << QRect(20, 113, 110, 17);
        // The least size works on each side by itself. The width grows from 150 to 200, but the
        // height of 121 is already above 100. The contents keep the places they have in the
        // narrower bezel.
        QTest::newRow("least size")
            << ProgressHUD::Contents { .indicator = spinner,
                   .label = text,
                   .minSize = { 200, 100 } }
            << QRect(100, 89, 200, 121) << QRect(45, 20, 60, 60) << QRect(20, 84, 110, 17);
        QTest::newRow("moved down")
            << ProgressHUD::Contents { .label = { 40, 17 }, .offset = { 5, 10 } }
            << QRect(160, 131, 90, 57) << QRect(45, 20, 0, 0) << QRect(20, 20, 50, 17);
        // Without contents the two margins remain, which gives 40 × 40.
        QTest::newRow("nothing") << ProgressHUD::Contents {} << QRect(180, 130, 40, 40)
                                 << QRect(20, 20, 0, 0) << QRect(20, 20, 0, 0);
    }

    void placesItsContents()
    {
        QFETCH(ProgressHUD::Contents, contents);
        const auto frames = ProgressHUD::frames({ 400, 300 }, contents);
        QTEST(frames.bezel, "bezel");
        QTEST(frames.indicator, "indicator");
        QTEST(frames.label, "label");
    }

    // The second text has no blank where a line could end, so wrapping between words alone would
    // let the bezel grow wider than the host.
    void longTextsWrap()
    {
        m_host->resize(280, 400);
        auto* overlay = ProgressHUD::showHUD(m_host.get(), false);
        overlay->setLabelText("Installing...");
        const auto height = overlay->bezelView()->height();
        for (const auto& text : { QStringLiteral("Downloading “Copy Text from Pictures”..."),
                 QString(60, 'x') }) {
            overlay->setLabelText(text);
            QVERIFY(overlay->bezelView()->height() > height);
            QVERIFY(overlay->bezelView()->width() < 280);
        }
    }

    void comesAndGoes()
    {
        const auto listener = std::make_shared<Listener>();
        auto* below = ProgressHUD::showHUD(m_host.get(), false);
        auto* overlay = ProgressHUD::showHUD(m_host.get(), true);
        // With two overlays on one view, the one shown last is found.
        QCOMPARE(ProgressHUD::overlay(m_host.get()), overlay);
        overlay->delegate = listener;
        overlay->completionBlock = [&] { listener->events << "completed"; };
        m_host->resize(500, 200);
        QCOMPARE(overlay->size(), QSize(500, 200));

        // A delayed hide is dropped when another comes first.
        overlay->hide(true, 50ms);
        overlay->hide(false);
        QCOMPARE(listener->events, QStringList({ "completed", "hidden" }));
        QVERIFY(overlay->isFinished() && !overlay->isVisible());
        // Waits beyond the 50ms of the first hide, which would add its events by then if it were
        // still pending.
        QTest::qWait(100);
        QCOMPARE(listener->events.size(), 2);

        overlay->show(false);
        QVERIFY(overlay->isVisible());
        overlay->hide(true, 1ms);
        // The completion block has run once and isn't called again after the second hide, while
        // the delegate hears of both. "due" comes just for a delay that has run out.
        QTRY_COMPARE(listener->events, QStringList({ "completed", "hidden", "due", "hidden" }));

        // The upper overlay is hidden already but still belongs to the view, so it is counted,
        // too.
        QCOMPARE(ProgressHUD::hideAllOverlays(m_host.get(), false), 2);
        QVERIFY(ProgressHUD::allOverlays(m_host.get()).isEmpty());
        Q_UNUSED(below);
    }

    void keepsTheKeysFromWhatLiesBelow()
    {
        QWidget window;
        auto* outside = new QLineEdit(&window);
        m_host->setParent(&window);
        auto* first = new QLineEdit(m_host.get());
        new QLineEdit(m_host.get());
        window.show();
        QVERIFY(QTest::qWaitForWindowActive(&window));
        // Keys go to the window and not to a certain field, so that they take the way of real ones
        // and the focus decides who gets them.
        const auto press = [&](Qt::Key key) { QTest::keyClick(window.windowHandle(), key); };
        first->setFocus();

        auto* overlay = ProgressHUD::showHUD(m_host.get(), false);
        press(Qt::Key_A);
        press(Qt::Key_Tab);
        press(Qt::Key_B);
        // "a" was swallowed, and Tab skipped the second field in the host, which lies under the
        // overlay as well. The next field outside gets the "b".
        QCOMPARE(outside->text(), "b");
        // Giving the focus back by code doesn't get round the overlay either.
        first->setFocus();
        press(Qt::Key_C);
        QCOMPARE(first->text(), "");
        overlay->setUserInteractionEnabled(false);
        press(Qt::Key_D);
        overlay->setUserInteractionEnabled(true);
        press(Qt::Key_E);
        overlay->hide(false);
        press(Qt::Key_F);
        QCOMPARE(first->text(), "df");
        // The window on the stack would delete its children, and m_host owns this widget already.
        m_host->setParent(nullptr);
    }

    void staysItsLeastTime()
    {
        ProgressHUD overlay(m_host.get());
        overlay.minShowTime = 300ms;
        QElapsedTimer shown;
        shown.start();
        overlay.show(false);
        overlay.hide(false);
        QVERIFY(overlay.isVisible());
        QTRY_VERIFY(!overlay.isVisible());
        // The clock starts before show(), and one millisecond is left for rounding.
        QVERIFY(shown.elapsed() >= 299);
    }

    void shortWorkNeverShowsIt()
    {
        ProgressHUD overlay(m_host.get());
        overlay.graceTime = 1ms;
        // Without a running task, the end of the grace time doesn't bring the overlay up.
        overlay.show(false);
        QTest::qWait(50);
        QVERIFY(!overlay.isVisible());

        // Holds the work until the overlay has been seen. It is atomic because the work must run
        // on another thread: on this one, the loop would keep the event loop from showing
        // anything.
        std::atomic<bool> mayEnd = false;
        auto isCompleted = false;
        overlay.runTaskWhileShown(
            false,
            [&] {
                while (!mayEnd)
                    std::this_thread::sleep_for(1ms);
            },
            [&] { isCompleted = true; });
        QTRY_VERIFY(overlay.isVisible());
        QVERIFY(!isCompleted);
        mayEnd = true;
        QTRY_VERIFY(isCompleted && !overlay.isVisible());
    }

    void clicksHideIt()
    {
        const auto listener = std::make_shared<Listener>();
        auto* overlay = ProgressHUD::showHUD(m_host.get(), false);
        overlay->delegate = listener;
        QTest::mouseClick(overlay, Qt::LeftButton);
        QVERIFY(listener->events.isEmpty());
        overlay->dismissible = true;
        QTest::mouseClick(overlay, Qt::LeftButton);
        QTRY_COMPARE(listener->events, QStringList({ "clicked", "hidden" }));
    }

    void modesChangeTheIndicator()
    {
        auto* overlay = ProgressHUD::showHUD(m_host.get(), false);
        QVERIFY(dynamic_cast<SpinningProgressView*>(overlay->indicator())->isAnimating());
        overlay->setMode(ProgressHUDMode::AnnularDeterminate);
        overlay->setProgress(0.5);
        overlay->setMode(ProgressHUDMode::Determinate);
        auto* round = dynamic_cast<RoundProgressView*>(overlay->indicator());
        // Both modes use the same kind of view, so the progress of 0.5 and the ring outlast the
        // change.
        QVERIFY(round && round->isAnnular() && round->progress() == 0.5);
        overlay->setMode(ProgressHUDMode::CustomView);
        // As long as no custom view is set, the former indicator stays.
        QCOMPARE(overlay->indicator(), round);
        auto* custom = new QWidget;
        custom->resize(30, 30);
        overlay->setCustomView(custom);
        QCOMPARE(overlay->indicator(), custom);
        overlay->setMode(ProgressHUDMode::Text);
        QVERIFY(!overlay->indicator());
        overlay->setMode(ProgressHUDMode::CustomView);
        // The custom view must outlive the text mode, which shows no indicator, to be found again
        // here.
        QCOMPARE(overlay->indicator(), custom);
    }

    void spinnerRunsAndFades()
    {
        for (const auto usesThread : { false, true }) {
            auto* spinner = new SpinningProgressView({ 32, 32 });
            spinner->setUsesThreadedAnimation(usesThread);
            spinner->startAnimation();
            spinner->setParent(m_host.get());
            spinner->show();
            // Each step lights one fin, and those behind it fade.
            QTRY_VERIFY(std::ranges::count(spinner->finAlphas(), 1.0) == 1);
            spinner->stopAnimation();
            QVERIFY(spinner->isFadingOut());
            QTRY_VERIFY(!spinner->isAnimating());

            spinner->startAnimation();
            // Leaving the host ends the animation at once, without fading. The spinner has no
            // owner from here on and must be deleted by hand.
            spinner->setParent(nullptr);
            QVERIFY(!spinner->isAnimating());
            delete spinner;
        }
    }

private:
    std::unique_ptr<QWidget> m_host;
};

QTEST_MAIN(ProgressHUDTest)
#include "ProgressHUDTest.moc"
