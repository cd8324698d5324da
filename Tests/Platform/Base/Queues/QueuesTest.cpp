/*
 * Checks the order, lifetime and failures of tasks on the main, global and serial queues, and of
 * Answer, which hands one value from thread to thread. Several tests hold a queue or its workers
 * back with an answer not yet given, arrange what is to be observed and then release them. Tests
 * of the main queue use the QTRY macros, which run the event loop that the posted tasks need.
 */
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Tests/Support/Patience.h"

#include <numeric>
#include <QEventLoop>
#include <QTest>
#include <QThread>

using namespace std::chrono_literals;

// Long enough for a fully loaded machine; nothing here waits for it to pass.
static constexpr auto limit = 60s;

class QueuesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void aDialogLetsLaterTasksRun()
    {
        QStringList steps;
        QEventLoop dialog;
        // The first task doesn't return while its dialog is open. The later ones must run inside
        // the nested event loop, or the third could never close the dialog; so "closed" comes
        // last.
        MainQueue::post([&] {
            steps.append("opened");
            dialog.exec();
            steps.append("closed");
        });
        MainQueue::post([&] { steps.append("second"); });
        MainQueue::post([&] {
            steps.append("third");
            dialog.quit();
        });
        QTRY_COMPARE(steps, QStringList({ "opened", "second", "third", "closed" }));
    }

    void workEndsWithItsSender()
    {
        QStringList steps;
        auto sender = std::make_unique<QObject>();
        MainQueue::post(sender.get(), [&] {
            steps.append("living");
            // The sender goes away during its own task. That task still ends normally, but what
            // was posted for the same sender is dropped.
            sender.reset();
        });
        // The sender still exists here, because the first task runs only once the event loop does.
        MainQueue::post(sender.get(), [&] { steps.append("gone"); });
        MainQueue::postAfter(sender.get(), 0ms, [&] { steps.append("gone, later"); });
        // This has no sender and is due after the task with 0ms, so if that one ran, its step
        // would show up in front of "end".
        MainQueue::postAfter(1ms, [&] { steps.append("end"); });
        QTRY_COMPARE(steps, QStringList({ "living", "end" }));
    }

    void mainSyncAnswersEveryThread()
    {
        constexpr int threads = 4;
        constexpr int calls = 200;
        int sum = 0; // on the main thread only
        Answer<bool> done;
        std::atomic<int> failures = 0;
        std::atomic<int> running = threads;
        for (int thread = 0; thread < threads; ++thread) {
            GlobalQueue::post([&, done] {
                for (int call = 0; call < calls; ++call) {
                    // The task returns the new sum, which is at least 1. A 0 can only mean that it
                    // ran on another thread than the main one.
                    if (MainQueue::sync([&] { return MainQueue::isCurrent() ? ++sum : 0; }) == 0)
                        ++failures;
                }
                try {
                    // The exception must cross the threads as the type it was thrown as. If
                    // nothing is thrown, the next line counts a failure.
                    MainQueue::sync([] { throw std::out_of_range("exact type"); });
                    ++failures;
                } catch (const std::out_of_range&) {
                }
                if (--running == 0)
                    done.give(true);
            });
        }
        // 4 threads with 200 calls each make 800. The workers are stuck in sync() until the main
        // thread handles events, which happens while this macro waits.
        QTRY_COMPARE(sum, threads * calls);
        QTRY_VERIFY(done.wait(0ms).has_value());
        QCOMPARE(failures.load(), 0);
    }

    void blockedWorkersDontHoldBackTheNextTask()
    {
        constexpr int workers = 100;
        Answer<bool> release;
        Answer<bool> allBlocked;
        Answer<bool> allGone;
        // Shared by all tasks, because each of them captures its variables by value.
        auto blocked = std::make_shared<std::atomic<int>>(0);
        for (int worker = 0; worker < workers; ++worker) {
            GlobalQueue::post([=] {
                // Only when all 100 tasks are running at the same time does the count reach 100,
                // so the queue may not limit its threads to the number of processors.
                if (++*blocked == workers)
                    allBlocked.give(true);
                release.wait();
                if (--*blocked == 0)
                    allGone.give(true);
            });
        }
        QVERIFY(allBlocked.wait(limit));
        Answer<bool> next;
        // One task more, while 100 are blocked; it must get a thread without waiting for any of
        // them.
        GlobalQueue::post([next] { next.give(true); });
        QVERIFY(next.wait(limit));
        release.give(true);
        // Lets the workers leave their wait before the test ends, so that none stays behind for
        // the next one.
        QVERIFY(allGone.wait(limit));
    }

    void serialTasksKeepTheirOrder()
    {
        SerialQueue queue("order");
        QList<int> order;
        for (int number = 0; number < 1000; ++number)
            queue.post([&, number] { order.append(number); });
        // This runs behind the 1000 posted tasks. Once it returns, the list is complete and can be
        // read here without a lock.
        const auto current = queue.sync([&] { return queue.isCurrent(); });
        QVERIFY(current);
        QVERIFY(!queue.isCurrent());
        QList<int> expected(1000);
        std::iota(expected.begin(), expected.end(), 0);
        QCOMPARE(order, expected);
        QVERIFY_THROWS_EXCEPTION(
            std::out_of_range, queue.sync([] { throw std::out_of_range("exact type"); }));
    }

    void aFailedTaskDoesntStopTheQueue()
    {
        SerialQueue queue("failures");
        // Nobody waits for a posted task, so its exception has no caller to go to. The queue must
        // get over it and run the next task.
        queue.post([] { throw std::runtime_error("expected by this test"); });
        QCOMPARE(queue.sync([] { return 1; }), 1);
    }

    void aCancelledTaskNeverStarts()
    {
        SerialQueue queue("cancelled");
        Answer<bool> release;
        // Keeps the queue busy, so that the next task is certainly still waiting when it is
        // disposed of.
        queue.post([release] { release.wait(); });
        bool hasRun = false;
        const auto task = queue.post([&hasRun] { hasRun = true; });
        task.dispose();

        // What it holds isn't kept until it would have been due.
        auto captured = std::make_shared<int>();
        const std::weak_ptr<int> observed = captured;
        // The closure now has the only strong reference. When the weak one expires, the closure
        // has been destroyed, which must happen on disposal and not an hour later.
        const auto later = queue.postAfter(1h, [captured = std::move(captured)] {});
        QVERIFY(!observed.expired());
        later.dispose();
        QVERIFY(observed.expired());

        release.give(true);
        // Passes the place that the cancelled task had in the queue, so hasRun can't change any
        // more.
        queue.sync([] {});
        QVERIFY(!hasRun);
    }

    void missedTicksAreOne()
    {
        SerialQueue queue("ticks");
        Answer<int> ticks;
        int count = 0;
        const auto timer = queue.repeat(20ms, [&] { ++count; });
        // The queue is busy for many intervals; what was missed comes as one tick.
        queue.sync([&] {
            // Covers about 15 intervals of 20ms, of which a single tick may be left waiting.
            QThread::msleep(300);
            // Forgets ticks that ran before the queue was blocked.
            count = 0;
            // Lines up behind the waiting tick, so it reports a count of 1, not 0 or 15.
            queue.post([&, ticks] { ticks.give(count); });
        });
        QCOMPARE(ticks.wait(limit), 1);
        Answer<bool> ticked;
        const auto other = queue.repeat(1ms, [ticked] { ticked.give(true); });
        QVERIFY(ticked.wait(limit));

        // Disposing on the queue itself leaves no gap: a tick that is already waiting must be
        // dropped, too.
        queue.sync([&] {
            timer.dispose();
            other.dispose();
            // Both are due again by now.
            QThread::msleep(30);
            count = 0;
        });
        queue.sync([] {});
        // More than two intervals of the slower timer, enough for a tick that had survived to
        // show.
        QThread::msleep(50);
        QCOMPARE(queue.sync([&] { return count; }), 0);
    }

    void theLastTaskMayOwnTheQueue()
    {
        Answer<QStringList> answer;
        auto steps = std::make_shared<QStringList>();
        auto queue = std::make_shared<SerialQueue>("owned");
        auto* const raw = queue.get();
        Answer<bool> release;
        // Holds the queue back until the test has given up its own reference to it.
        raw->post([release, steps] {
            release.wait();
            steps->append("first");
        });
        // After the reset below, this closure is the last owner. The queue is then released on its
        // own thread, between two of its tasks, and must still run the one that follows.
        raw->post([queue, steps] { steps->append("owner"); });
        raw->post([steps, answer] {
            steps->append("after");
            answer.give(*steps);
        });
        queue.reset();
        release.give(true);
        QCOMPARE(
            answer.wait(limit).value_or(QStringList()), QStringList({ "first", "owner", "after" }));
    }

    void theFirstAnswerCounts()
    {
        const Answer<int> answer;
        // Waiting without an answer ends after the given time with nothing.
        QVERIFY(!answer.wait(1ms));
        QVERIFY(answer.give(1));
        // A later answer is refused, and the value stays as it was.
        QVERIFY(!answer.give(2));
        QCOMPARE(answer.wait(0ms), std::optional(1));
    }
};

QTEST_GUILESS_MAIN(QueuesTest)
#include "QueuesTest.moc"
