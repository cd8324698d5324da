#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <QString>

/// A window with a moving bar, for as long as this object lives. Work that ends before the delay
/// shows none. From any thread.
class ProgressPanel {
public:
    /// Called once on the main thread when the user cancels.
    using OnCancel = std::function<void()>;
    enum class Cancelling {
        Offered,
        /// Closing the window asks first: a script may show one of its own that would be lost.
        AskedFor,
        Impossible
    };

    ProgressPanel(const QString& title, const QString& message,
        std::chrono::milliseconds delay = {}, OnCancel onCancel = {},
        Cancelling cancelling = Cancelling::Offered);
    ~ProgressPanel();
    ProgressPanel(const ProgressPanel&) = delete;
    ProgressPanel& operator=(const ProgressPanel&) = delete;

    /// Takes no time, so a loop can ask at every step.
    bool isCancelled() const;
    /// How much of the work is done, from 0 to 1. As cheap as the question.
    void setPart(double part);

private:
    struct State;
    const std::shared_ptr<State> m_state;
};
