#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"

#include <functional>

/// What happens to the whole session. From any thread; handlers run on the main thread.
class SystemEvents : public Service<SystemEvents> {
public:
    enum class Event { Sleep, Wake, ScreenLocked, ScreenUnlocked };

    /// The machine falls asleep only when the last copy of `delay` has gone, though it doesn't wait
    /// longer than a few seconds. Null for all other events.
    using Handler = std::function<void(const std::shared_ptr<void>& delay)>;
    virtual Disposable observe(Event event, Handler handler) = 0;

    static SystemEvents& real();
};
