#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"
#include "Platform/Base/Values/KeyCodes.h"

#include <functional>

/// Hears each key press on the desktop, whichever program it is for, and takes none away.
class KeyMonitor : public Service<KeyMonitor> {
public:
    struct Press {
        KeyCodes::Code key;
        /// What is held with it, a mask of KeyCodes::Modifier.
        quint64 modifiers = 0;
        bool isCapsLockOn = false;
        /// The key has been held since an earlier press.
        bool isRepeated = false;
    };
    using Handler = std::function<void(const Press& press)>;

    /// Calls the handler on the main thread, for keys that KeyCodes names.
    virtual Disposable start(Handler handler) = 0;

    static KeyMonitor& real();
};
