#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <QDateTime>
#include <QList>
#include <QMap>
#include <QString>
#include <QVariantMap>

class PerformanceTracker;

/// Times named operations: one log line for each measurement, a warning for the slow ones, and on
/// request statistics of what trackers measured.
class PerformanceMonitor : public std::enable_shared_from_this<PerformanceMonitor> {
public:
    using Seconds = std::chrono::duration<double>;
    using Metadata = QVariantMap;
    using Threshold = std::optional<Seconds>;

    struct Metrics {
        QString operation;
        Seconds duration;
        QDateTime timestamp;
        Metadata metadata;

        QString formattedDuration() const;
    };

    struct OperationStats {
        QString operation;
        int count;
        Seconds totalDuration;
        Seconds averageDuration;
        Seconds minDuration;
        Seconds maxDuration;

        QString formattedAverage() const;
        QString formattedMin() const;
        QString formattedMax() const;
    };

    struct Thresholds {
        static constexpr Seconds menuLoad { 0.1 };
        static constexpr Seconds menuBuild { 0.05 };
        static constexpr Seconds databaseQuery { 0.02 };
        static constexpr Seconds iconLoad { 0.01 };
        static constexpr Seconds scriptExecution { 5.0 };
    };

    static PerformanceMonitor& shared();

    /// Answers what the work returns. A failure passes and leaves no line.
    template <class Work>
    auto measure(
        const QString& operation, const Metadata& metadata, Threshold threshold, Work&& work)
    {
        const auto start = std::chrono::steady_clock::now();
        if constexpr (std::is_void_v<std::invoke_result_t<Work>>) {
            std::forward<Work>(work)();
            logMetrics(metricsSince(start, operation, metadata), threshold);
        } else {
            auto result = std::forward<Work>(work)();
            logMetrics(metricsSince(start, operation, metadata), threshold);
            return result;
        }
    }

    /// The work gets a function to call at its end.
    void measureAsync(const QString& operation, const Metadata& metadata, Threshold threshold,
        const std::function<void(std::function<void()> completion)>& work);

    std::unique_ptr<PerformanceTracker> startTracking(
        const QString& operation, const Metadata& metadata = {}, Threshold threshold = {});

    template <class Work> auto trackMenuLoad(Work&& work, const Metadata& metadata = {})
    {
        return measure("MenuLoad", metadata, Thresholds::menuLoad, std::forward<Work>(work));
    }
    template <class Work> auto trackMenuBuild(Work&& work, const Metadata& metadata = {})
    {
        return measure("MenuBuild", metadata, Thresholds::menuBuild, std::forward<Work>(work));
    }
    template <class Work> auto trackDatabaseQuery(const QString& query, Work&& work)
    {
        return measure("DatabaseQuery", { { "query", query } }, Thresholds::databaseQuery,
            std::forward<Work>(work));
    }
    template <class Work> auto trackIconLoad(const QString& path, Work&& work)
    {
        return measure(
            "IconLoad", { { "path", path } }, Thresholds::iconLoad, std::forward<Work>(work));
    }
    template <class Work> auto trackScriptExecution(Work&& work, const Metadata& metadata = {})
    {
        return measure(
            "ScriptExecution", metadata, Thresholds::scriptExecution, std::forward<Work>(work));
    }

    /// Both begin with empty statistics.
    void enableStats();
    void disableStats();
    void record(const QString& operation, Seconds duration);
    std::optional<OperationStats> getStats(const QString& operation) const;
    /// The slowest on average first.
    QList<OperationStats> getAllStats() const;
    void printAllStats() const;

    static void logMetrics(const Metrics& metrics, Threshold threshold);
    static Metrics metricsSince(std::chrono::steady_clock::time_point start,
        const QString& operation, const Metadata& metadata);

private:
    static OperationStats calculateStats(const QString& operation, const QList<Seconds>& durations);

    mutable std::mutex m_recordsLock;
    QMap<QString, QList<Seconds>> m_operationRecords;
    std::atomic<bool> m_isStatsEnabled = false;
};

/// One running measurement. Dropping it finishes it.
class PerformanceTracker {
public:
    PerformanceTracker(QString operation, PerformanceMonitor::Metadata metadata,
        PerformanceMonitor::Threshold threshold, std::weak_ptr<PerformanceMonitor> monitor);
    ~PerformanceTracker();
    PerformanceTracker(const PerformanceTracker&) = delete;
    PerformanceTracker& operator=(const PerformanceTracker&) = delete;

    void finish();

private:
    const QString m_operation;
    const PerformanceMonitor::Metadata m_metadata;
    const PerformanceMonitor::Threshold m_threshold;
    const std::weak_ptr<PerformanceMonitor> m_monitor;
    const std::chrono::steady_clock::time_point m_startTime = std::chrono::steady_clock::now();
    bool m_isFinished = false;
};
