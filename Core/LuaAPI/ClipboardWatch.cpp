/*
 * Gathers changes of the clipboard into reports for plugins. The first change starts a delay of
 * half a second, further ones join it, and then a background check finds out whether the
 * clipboard's owner answers before the types are read. Callbacks hold the watch weakly, so a
 * report that is due lapses once nobody holds the watch.
 */
#include "Core/LuaAPI/ClipboardWatch.h"

#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Input/ClipboardOwner.h"
#include "Platform/Desktop/Input/Pasteboard.h"

#include <QCoreApplication>

using namespace std::chrono_literals;

std::shared_ptr<ClipboardWatch> ClipboardWatch::current()
{
    static std::weak_ptr<ClipboardWatch> living;
    auto watch = living.lock();
    if (!watch) {
        watch.reset(new ClipboardWatch);
        living = watch;
        // Can't move into the constructor: `weak_from_this` works only once a shared pointer owns
        // the object.
        watch->start();
    }
    return watch;
}

Disposable ClipboardWatch::observe(std::function<void(const Value& report)> changed)
{
    // A report that is due may tell of a change from before.
    return m_reports.subscribe([since = Pasteboard::shared().changeCount(),
                                   changed = std::move(changed)](const Report& report) {
        // An observer that starts at count 7 skips a pending report of 7 and gets the one of 8.
        if (report.changeCount != since)
            changed(report.table);
    });
}

void ClipboardWatch::start()
{
    Pasteboard::shared()
        .observeChanges([weak = weak_from_this()](bool) {
            if (const auto watch = weak.lock())
                watch->reportSoon();
        })
        .disposedBy(m_observation);
}

void ClipboardWatch::reportSoon()
{
    if (std::exchange(m_isReporting, true))
        return;
    MainQueue::postAfter(500ms, [weak = weak_from_this()] {
        const auto wait = [] { return ClipboardOwner::isAnswering(); };
        inBackground(qApp, wait, [weak](const Outcome<bool>& isAnswering) {
            if (const auto watch = weak.lock()) {
                // Cleared before the clipboard is read, so a change after this plans a new report.
                watch->m_isReporting = false;
                watch->m_reports.send(report(isAnswering && isAnswering.value()));
            }
        });
    });
}

ClipboardWatch::Report ClipboardWatch::report(bool isAnswering)
{
    const auto& pasteboard = Pasteboard::shared();
    const auto changeCount = pasteboard.changeCount();
    // Without an answering owner the types stay empty and the three flags are false, but the
    // change is still reported.
    const auto types
        = isAnswering ? pasteboard.uniformTypes().value_or(QStringList()) : QStringList();
    return { changeCount,
        Value::dictionary({
            { "changeCount", changeCount },
            { "types", types },
            { "hasText", types.contains("public.utf8-plain-text") },
            { "hasFiles", types.contains("public.file-url") },
            { "hasImage", types.contains("public.tiff") || types.contains("public.png") },
        }) };
}
