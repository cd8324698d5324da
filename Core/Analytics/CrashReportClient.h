#pragma once

#include "Core/Analytics/Analytics.h"
#include "Core/Analytics/EventSender.h"

#include <functional>
#include <optional>

/// Reports crashes, captured errors, hangs and periods of use. Names, hosts and home folders stay
/// on this machine.
class CrashReportClient {
public:
    struct Event {
        QString type = "error";
        Analytics::Level level = Analytics::Level::Error;
        std::optional<QString> message {};
    };
    struct Options {
        /// `https://KEY@HOST/PROJECT`
        QString dsn;
        QString environment;
        std::optional<QString> release {};
        /// Looks at each event before it is sent.
        std::function<bool(const Event&)> isDropped {};
        /// How long the end of the program waits for its last records.
        std::chrono::milliseconds farewellLimit = std::chrono::seconds(1);
    };

    explicit CrashReportClient(Options options);

    /// Sends the report of an earlier crash and watches this run. Once in each process.
    void start();

    void capture(const Event& event, const QMap<QString, Value>& context = {});
    void addBreadcrumb(const QString& category, const QString& message, Analytics::Level level);

private:
    void reportEarlierCrash();
    void watchMainLoop();

    const Options m_options;
    EventSender m_sender;
    std::mutex m_mutex;
    Value::List m_breadcrumbs;
    QMap<QString, Value> m_extra;
};
