/*
 * Checks the lines that the performance monitor logs and the statistics that it gathers. A
 * LogRecorder made before the calls collects the log for comparison. Blocks and finished metrics
 * lead to log lines, while trackers and recorded durations lead to statistics, which have to be
 * enabled first. Tests of statistics make a monitor of their own, so counts from the shared one
 * can't mix in.
 */
#include "Core/Actions/PerformanceMonitor.h"
#include "Tests/Support/LogRecorder.h"

#include <QTest>

using namespace std::chrono_literals;

class PerformanceMonitorTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void lines_data()
    {
        QTest::addColumn<double>("seconds");
        QTest::addColumn<double>("threshold");
        QTest::addColumn<QVariantMap>("metadata");
        QTest::addColumn<int>("level");
        QTest::addColumn<QString>("line");
        // 0.1234 s is 123.40ms, 23.40ms over the threshold of 0.1 s, which raises the level to a
        // warning.
        QTest::newRow("slow")
            << 0.1234 << 0.1 << QVariantMap() << int(Log::Warning)
            << "⏱️ [MenuLoad] 123.40ms ⚠️ SLOW (exceeded threshold by 23.40ms)";
        // A duration equal to its threshold isn't slow yet. QVariantMap sorts by key, so files
        // comes before path.
        QTest::newRow("as long as allowed")
            << 0.5 << 0.5 << QVariantMap { { "files", 3 }, { "path", "/a" } } << int(Log::Debug)
            << "⏱️ [MenuLoad] 500.00ms (files=3, path=/a)";
        QTest::newRow("no threshold")
            << 9.0 << 0.0 << QVariantMap() << int(Log::Debug) << "⏱️ [MenuLoad] 9000.00ms";
    }
    void lines()
    {
        QFETCH(double, seconds);
        QFETCH(double, threshold);
        QFETCH(QVariantMap, metadata);
        QFETCH(int, level);
        QFETCH(QString, line);
        const LogRecorder log;
        PerformanceMonitor::logMetrics({ "MenuLoad", PerformanceMonitor::Seconds(seconds),
                                           QDateTime::currentDateTime(), metadata },
            threshold > 0 ? std::optional(PerformanceMonitor::Seconds(threshold)) : std::nullopt);
        QCOMPARE(log.texts(level), QStringList { line });
    }

    void blocksAnswerTheirResultAndLogOnlySuccess()
    {
        const LogRecorder log;
        auto& monitor = PerformanceMonitor::shared();
        QCOMPARE(monitor.trackMenuBuild([] { return 5; }), 5);
        QVERIFY_EXCEPTION_THROWN(
            monitor.trackMenuLoad([]() -> int { throw std::runtime_error("no"); }),
            std::runtime_error);
        monitor.measureAsync("Async", {}, {}, [](const auto& completion) {
            completion();
            completion();
        });
        const auto texts = log.texts();
        // The total is checked too, so an additional line from any of the three calls fails the
        // test.
        QCOMPARE(texts.size(), 3);
        QVERIFY(texts[0].startsWith("⏱️ [MenuBuild] "));
        QVERIFY(texts[2].startsWith("⏱️ [Async] "));
    }

    void statisticsComeFromTrackers()
    {
        const LogRecorder log;
        auto monitor = std::make_shared<PerformanceMonitor>();
        monitor->startTracking("Off")->finish();
        monitor->enableStats();
        const auto twice = monitor->startTracking("Twice");
        twice->finish();
        twice->finish();
        // The tracker is dropped at the end of this statement without finish(), and its
        // destruction has to count as the end.
        monitor->startTracking("Dropped");
        monitor->trackMenuBuild([] {});
        QCOMPARE(monitor->getStats("Twice")->count, 1);
        QCOMPARE(monitor->getStats("Dropped")->count, 1);
        QVERIFY(!monitor->getStats("Off") && !monitor->getStats("MenuBuild"));

        const auto orphan = monitor->startTracking("Orphan");
        // The tracker outlives its monitor here. It must not keep the monitor alive, or finish()
        // would still log.
        monitor.reset();
        orphan->finish();
        QVERIFY(!log.contains("Orphan"));
    }

    void table()
    {
        PerformanceMonitor monitor;
        const LogRecorder log;
        monitor.printAllStats();
        monitor.enableStats();
        monitor.record("Quick", 2ms);
        // Both records share one row: 10ms and 30ms give a count of 2 and an average of 20.00ms.
        // The row precedes Quick, so rows aren't in the order of recording.
        monitor.record("An operation with a name that is too long", 10ms);
        monitor.record("An operation with a name that is too long", 30ms);
        monitor.printAllStats();
        const auto line = QString("─").repeated(61);
        const QString prefix = "[PerformanceMonitor] ";
        QCOMPARE(log.texts(),
            QStringList({ prefix + "No stats available", prefix + "Stats collection enabled",
                prefix + "Performance Statistics:", line,
                prefix + "Operation                         Count        Avg        Min        Max",
                line,
                prefix + "An operation with a name that         2    20.00ms    10.00ms    30.00ms",
                prefix + "Quick                                 1     2.00ms     2.00ms     2.00ms",
                line }));
    }
};

QTEST_GUILESS_MAIN(PerformanceMonitorTest)
#include "PerformanceMonitorTest.moc"
