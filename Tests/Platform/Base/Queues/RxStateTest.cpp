/*
 * Checks observable values and streams. An RxState delivers its present value on subscription and
 * then every write, while a Subject passes on what is sent to it. The tests collect deliveries in
 * a list and compare it as a whole, so that one too many, too few or out of order is noticed.
 * Debouncing runs on a ManualClock, so time passes only when the test advances it.
 */
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/Rx.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/Patience.h"

#include <QMap>
#include <QTest>

using namespace std::chrono_literals;

class RxStateTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void deliversEveryWriteToThoseWhoFollow()
    {
        RxState<QList<int>> state;
        state.setValue({ 1 });
        state.append(2);
        QList<QList<int>> seen;
        // The subscriber is called at once with the present value, so the two earlier writes
        // arrive as one list.
        const auto subscription
            = state.projection().subscribe([&](const auto& value) { seen.append(value); });
        QCOMPARE(seen, QList<QList<int>>({ { 1, 2 } }));

        // Equal values and changes of nothing count, each once.
        seen.clear();
        state.setValue({ 1, 2 });
        state.append(QList<int>());
        state.removeIf([](int number) { return number > 2; });
        // Both edits belong to one change, delivered after the last of them: nobody sees { 5, 2 }.
        state.change([](auto& value) {
            value[0] = 5;
            value[1] = 6;
        });
        QCOMPARE(seen, QList<QList<int>>({ { 1, 2 }, { 1, 2 }, { 1, 2 }, { 5, 6 } }));

        seen.clear();
        subscription.dispose();
        state.removeAll();
        QVERIFY(seen.isEmpty());
    }

    void mapsChangeByEntry()
    {
        RxState<QMap<QString, int>> state;
        // The delivery on subscription brings this to 0, so from then on it counts writes.
        int deliveries = -1;
        DisposeBag bag;
        state.subscribe([&](const auto&) { ++deliveries; }).disposedBy(bag);
        state.setEntry("a", 1);
        // An entry set to nothing is absent. This counts as a write although there was no such
        // entry, hence the 2 below.
        state.setEntry("missing", std::nullopt);
        QCOMPARE(state.entry("a"), std::optional(1));
        QCOMPARE(state.entry("missing"), std::optional<int>());
        QCOMPARE(deliveries, 2);
    }

    void aStreamIsWrittenIntoAState()
    {
        const Subject<int> numbers;
        RxState<std::optional<int>> state;
        // Each number becomes the value of the state until the binding is disposed of; the state
        // then keeps its last value.
        const auto binding = bindTo(numbers.asObservable(), state.projection());
        numbers.send(1);
        QCOMPARE(state.value(), std::optional(1));
        binding.dispose();
        numbers.send(2);
        QCOMPARE(state.value(), std::optional(1));
    }

    void aSubscriberMayEndAnotherDuringADelivery()
    {
        RxState<int> state;
        QStringList seen;
        Disposable second;
        // It refers to a subscription that is assigned only further down. That works because the
        // value delivered on subscribing is 0, for which second isn't touched.
        const auto first = state.subscribe([&](int value) {
            seen.append("first " + QString::number(value));
            if (value == 1)
                second.dispose();
        });
        second
            = state.subscribe([&](int value) { seen.append("second " + QString::number(value)); });
        // This delivery has already begun when the second subscription ends, and still must not
        // reach it.
        state.setValue(1);
        QCOMPARE(seen, QStringList({ "first 0", "second 0", "first 1" }));
    }

    void debounceWaitsForSilence()
    {
        ManualClock clock;
        Subject<int> keys;
        QList<int> seen;
        const auto subscription
            = keys.asObservable().debounce(300ms, clock).subscribe([&](int key) {
                  seen.append(key);
              });
        keys.send(1);
        clock.advance(299ms);
        // Starts the 300ms anew and replaces the 1. At 598ms nothing has come, and at 599ms, 300
        // after this key, only the 2 does.
        keys.send(2);
        clock.advance(299ms);
        QCOMPARE(seen, QList<int>());
        clock.advance(1ms);
        QCOMPARE(seen, QList<int>({ 2 }));
        keys.send(3);
        // Ends the waiting for the 3, too, so it never arrives however far the clock goes.
        subscription.dispose();
        clock.advance(1s);
        QCOMPARE(seen, QList<int>({ 2 }));
    }

    void skipsThePresentValueAndRepetitions()
    {
        RxState<int> state(1);
        QList<int> seen;
        // skip(1) drops the present 1 before distinct() sees it, so the first 1 written counts as
        // new. Repetitions are judged by the neighbour only: 1, 1, 2, 2, 1 becomes 1, 2, 1.
        const auto subscription
            = state.projection().asObservable().skip(1).distinct().subscribe([&](int value) {
                  seen.append(value);
              });
        for (const auto value : { 1, 1, 2, 2, 1 })
            state.setValue(value);
        QCOMPARE(seen, QList<int>({ 1, 2, 1 }));
    }

    void bindKeepsTheOrderAcrossThreads()
    {
        Subject<int> values;
        QList<int> seen;
        const auto subscription = values.asObservable().bind([&](int value) {
            QVERIFY(MainQueue::isCurrent());
            seen.append(value);
        });
        // On the main thread the value arrives before send() returns.
        values.send(1);
        QCOMPARE(seen, QList<int>({ 1 }));
        Answer<bool> sent;
        GlobalQueue::post([values, sent] {
            values.send(2);
            sent.give(true);
        });
        QVERIFY(sent.wait(60s));
        // The 2 may still be on its way from the other thread. A 3 delivered directly would
        // overtake it, so it has to line up behind.
        values.send(3);
        QTRY_COMPARE(seen, QList<int>({ 1, 2, 3 }));
    }
};

QTEST_GUILESS_MAIN(RxStateTest)
#include "RxStateTest.moc"
