/*
 * Passes the life of a ProgressPanel on to RemoteProgressPanels through a state object that the
 * posted tasks share, so either side may end first. The constructor posts show() after the delay,
 * setPart() stores a percentage and posts showPart(), and the destructor leads to close(). Apart
 * from the two atomics, the state changes on the main thread.
 */
#include "Core/UI/ProgressPanel.h"

#include "Core/UI/RemoteProgressPanels.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"

#include <atomic>

/// The window's side, on the main thread. It may still be due when the panel object has gone.
struct ProgressPanel::State : std::enable_shared_from_this<State> {
    State(QString title, QString message, OnCancel onCancel, Cancelling cancelling)
        : title(std::move(title))
        , message(std::move(message))
        , onCancel(std::move(onCancel))
        , cancelling(cancelling)
    {
    }

    void show()
    {
        // The delayed task isn't withdrawn when the work ends early; this check is what keeps the
        // window from opening then.
        if (isClosed)
            return;
        isShown = true;
        auto& panels = RemoteProgressPanels::shared();
        panels.showUnasked(id, title, message, cancelling);
        // False means the panel was closed, which is no cancel. The handler holds the state, so it
        // works without the ProgressPanel.
        panels.setCancelHandler(id, [self = shared_from_this()](bool cancelled) {
            if (cancelled)
                self->cancel();
        });
        // Parts set during the delay were held back by isShown, so the latest one is sent now.
        showPart();
    }

    void cancel()
    {
        isCancelled = true;
        // Emptied before the call, so a second cancel finds no handler to run.
        if (const auto handler = std::exchange(onCancel, {}))
            handler();
    }

    void showPart()
    {
        if (isShown && !isClosed && percent >= 0)
            RemoteProgressPanels::shared().update(id, percent, {});
    }

    void close()
    {
        isClosed = true;
        onCancel = {};
        if (isShown)
            RemoteProgressPanels::shared().close(id);
    }

    const QString id = uniqueId();
    const QString title;
    const QString message;
    OnCancel onCancel;
    const Cancelling cancelling;
    bool isShown = false;
    bool isClosed = false;
    std::atomic<bool> isCancelled = false;
    /// Below 0 nobody knows.
    std::atomic<int> percent = -1;
};

ProgressPanel::ProgressPanel(const QString& title, const QString& message,
    std::chrono::milliseconds delay, OnCancel onCancel, Cancelling cancelling)
    : m_state(std::make_shared<State>(title, message, std::move(onCancel), cancelling))
{
    MainQueue::postAfter(delay, [state = m_state] { state->show(); });
}

ProgressPanel::~ProgressPanel()
{
    if (MainQueue::isCurrent())
        m_state->close();
    else
        MainQueue::post([state = m_state] { state->close(); });
}

bool ProgressPanel::isCancelled() const { return m_state->isCancelled; }

void ProgressPanel::setPart(double part)
{
    // Whole percents limit the posts: 0.426 and 0.429 both give 42, so the second one posts
    // nothing.
    const int percent = int(part * 100);
    if (m_state->percent.exchange(percent) != percent)
        MainQueue::post([state = m_state] { state->showPart(); });
}
