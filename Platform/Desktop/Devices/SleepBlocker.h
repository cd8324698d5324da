#pragma once

#include "Platform/Base/Service.h"

#include <memory>
#include <QString>

/// Keeps the machine awake while nobody uses it. From any thread.
class SleepBlocker : public Service<SleepBlocker> {
public:
    enum class Target { Machine, Display };

    /// Ends with the last copy, and with the program. Throws an AppError whose code is -ENOSYS when
    /// the desktop has nothing to ask, and -EACCES when it refuses.
    virtual std::shared_ptr<void> block(Target target, const QString& reason) = 0;

    static SleepBlocker& real();
};
