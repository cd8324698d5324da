#pragma once

#include "Platform/Base/Service.h"

#include <chrono>
#include <functional>
#include <QList>
#include <QPoint>

/// Hears of pointer buttons anywhere on the desktop before any other program does, and may keep
/// a press from them. On the main thread.
class PointerTap : public Service<PointerTap> {
public:
    struct Event {
        enum class Kind {
            Press,
            /// An answer came too late: presses went by unasked until now. The tap works again.
            SwitchedOff,
        };
        Kind kind = Kind::Press;
        /// 2 is the middle one, 3 the right one.
        int button = 0;
        /// From the top left, in the server's pixels.
        QPoint point {};
    };
    enum class Answer { Pass, Swallow };
    using Handler = std::function<Answer(const Event&)>;

    /// False when the buttons can't be had, as when another program holds them. The pointer of the
    /// whole session waits for the handler: it must answer at once.
    virtual bool start(const QList<int>& buttons, Handler handler) = 0;
    virtual void stop() = 0;

    /// Until the tap has answered, the pointer of the whole session stands still. A test on a busy
    /// machine allows more from the next start on.
    inline static std::chrono::milliseconds longestAnswer { 500 };

    static PointerTap& real();
};
