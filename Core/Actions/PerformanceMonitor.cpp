#include "Core/Actions/PerformanceMonitor.h"

#include "Platform/Base/Log.h"

#include <algorithm>
#include <numeric>

namespace {

using Seconds = PerformanceMonitor::Seconds;

QString milliseconds(Seconds duration)
{
    return QString::number(duration.count() * 1000, 'f', 2) + "ms";
}

QString metadataText(const PerformanceMonitor::Metadata& metadata)
{
    if (metadata.isEmpty())
        return {};
    QStringList entries;
    for (auto entry = metadata.begin(); entry != metadata.end(); ++entry)
        entries.append(entry.key() + '=' + entry.value().toString());
    return " (" + entries.join(", ") + ')';
}

}

QString PerformanceMonitor::Metrics::formattedDuration() const { return milliseconds(duration); }

QString PerformanceMonitor::OperationStats::formattedAverage() const
{
    return milliseconds(averageDuration);
}
QString PerformanceMonitor::OperationStats::formattedMin() const
{
    return milliseconds(minDuration);
}
QString PerformanceMonitor::OperationStats::formattedMax() const
{
    return milliseconds(maxDuration);
}

PerformanceMonitor& PerformanceMonitor::shared()
{
    // Never destroyed: trackers may end while the process exits.
    static auto* monitor = new std::shared_ptr(std::make_shared<PerformanceMonitor>());
    return **monitor;
}

void PerformanceMonitor::measureAsync(const QString& operation, const Metadata& metadata,
    Threshold threshold, const std::function<void(std::function<void()>)>& work)
{
    const auto start = std::chrono::steady_clock::now();
    work([=] { logMetrics(metricsSince(start, operation, metadata), threshold); });
}

std::unique_ptr<PerformanceTracker> PerformanceMonitor::startTracking(
    const QString& operation, const Metadata& metadata, Threshold threshold)
{
    return std::make_unique<PerformanceTracker>(operation, metadata, threshold, weak_from_this());
}

void PerformanceMonitor::enableStats()
{
    std::scoped_lock lock(m_recordsLock);
    m_isStatsEnabled = true;
    m_operationRecords.clear();
    Log::info("[PerformanceMonitor] Stats collection enabled");
}

void PerformanceMonitor::disableStats()
{
    std::scoped_lock lock(m_recordsLock);
    m_isStatsEnabled = false;
    m_operationRecords.clear();
    Log::info("[PerformanceMonitor] Stats collection disabled");
}

void PerformanceMonitor::record(const QString& operation, Seconds duration)
{
    if (!m_isStatsEnabled)
        return;
    std::scoped_lock lock(m_recordsLock);
    m_operationRecords[operation].append(duration);
}

std::optional<PerformanceMonitor::OperationStats> PerformanceMonitor::getStats(
    const QString& operation) const
{
    std::scoped_lock lock(m_recordsLock);
    const auto durations = m_operationRecords.value(operation);
    return durations.isEmpty() ? std::nullopt : std::optional(calculateStats(operation, durations));
}

QList<PerformanceMonitor::OperationStats> PerformanceMonitor::getAllStats() const
{
    QList<OperationStats> stats;
    {
        std::scoped_lock lock(m_recordsLock);
        for (auto record = m_operationRecords.begin(); record != m_operationRecords.end(); ++record)
            stats.append(calculateStats(record.key(), record.value()));
    }
    std::sort(stats.begin(), stats.end(),
        [](const auto& a, const auto& b) { return a.averageDuration > b.averageDuration; });
    return stats;
}

void PerformanceMonitor::printAllStats() const
{
    const auto allStats = getAllStats();
    if (allStats.isEmpty()) {
        Log::info("[PerformanceMonitor] No stats available");
        return;
    }
    const auto logRow = [](const QString& operation, const QString& count, const QString& average,
                            const QString& shortest, const QString& longest) {
        Log::info("[PerformanceMonitor] ", operation.leftJustified(30, ' ', true), " ",
            count.rightJustified(8), " ", average.rightJustified(10), " ",
            shortest.rightJustified(10), " ", longest.rightJustified(10));
    };
    const QString separator(61, QChar(u'─'));
    Log::info("[PerformanceMonitor] Performance Statistics:");
    Log::info(separator);
    logRow("Operation", "Count", "Avg", "Min", "Max");
    Log::info(separator);
    for (const auto& stats : allStats) {
        logRow(stats.operation, QString::number(stats.count), stats.formattedAverage(),
            stats.formattedMin(), stats.formattedMax());
    }
    Log::info(separator);
}

void PerformanceMonitor::logMetrics(const Metrics& metrics, Threshold threshold)
{
    const auto message = [&] {
        return "⏱️ [" + metrics.operation + "] " + metrics.formattedDuration()
            + metadataText(metrics.metadata);
    };
    if (threshold && metrics.duration > *threshold) {
        Log::warning(message(), " ⚠️ SLOW (exceeded threshold by ",
            milliseconds(metrics.duration - *threshold), ")");
    } else if (Log::levels() & Log::Debug) {
        Log::debug(message());
    }
}

PerformanceMonitor::Metrics PerformanceMonitor::metricsSince(
    std::chrono::steady_clock::time_point start, const QString& operation, const Metadata& metadata)
{
    const Seconds duration = std::chrono::steady_clock::now() - start;
    return { operation, duration, QDateTime::currentDateTime(), metadata };
}

PerformanceMonitor::OperationStats PerformanceMonitor::calculateStats(
    const QString& operation, const QList<Seconds>& durations)
{
    const auto total = std::accumulate(durations.begin(), durations.end(), Seconds::zero());
    const auto [shortest, longest] = std::minmax_element(durations.begin(), durations.end());
    return { operation, int(durations.size()), total, total / durations.size(), *shortest,
        *longest };
}

PerformanceTracker::PerformanceTracker(QString operation, PerformanceMonitor::Metadata metadata,
    PerformanceMonitor::Threshold threshold, std::weak_ptr<PerformanceMonitor> monitor)
    : m_operation(std::move(operation))
    , m_metadata(std::move(metadata))
    , m_threshold(threshold)
    , m_monitor(std::move(monitor))
{
}

PerformanceTracker::~PerformanceTracker() { finish(); }

void PerformanceTracker::finish()
{
    if (std::exchange(m_isFinished, true))
        return;
    const auto metrics = PerformanceMonitor::metricsSince(m_startTime, m_operation, m_metadata);
    if (const auto monitor = m_monitor.lock()) {
        monitor->logMetrics(metrics, m_threshold);
        monitor->record(m_operation, metrics.duration);
    }
}
