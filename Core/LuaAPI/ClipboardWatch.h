#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Values/Value.h"

/// Tells plugins of changes of the clipboard: once for all that come within half a second. Lives as
/// long as anyone holds it.
class ClipboardWatch : public std::enable_shared_from_this<ClipboardWatch> {
public:
    /// The one that all share. On the main thread.
    static std::shared_ptr<ClipboardWatch> current();

    /// Calls on the main thread with the table that plugins get, for changes from now on.
    Disposable observe(std::function<void(const Value& report)> changed);

private:
    struct Report {
        qint64 changeCount;
        Value table;
    };

    ClipboardWatch() = default;
    void start();
    void reportSoon();
    static Report report(bool isAnswering);

    Subject<Report> m_reports;
    bool m_isReporting = false;
    DisposeBag m_observation;
};
