#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Service.h"

#include <QList>

/// What feeds the machine. From any thread; a question may wait for its service.
class PowerSupply : public Service<PowerSupply> {
public:
    /// What isn't known is absent.
    struct Battery {
        /// In mWh, or in percent when the battery doesn't tell its energy.
        std::optional<int> charge {};
        std::optional<int> fullCharge {};
        std::optional<bool> isCharging {};
        std::optional<int> cycles {};
        /// How much of its first capacity is left, in percent.
        std::optional<double> health {};
        /// In degrees Celsius.
        std::optional<double> temperature {};

        std::optional<double> level() const;
        bool operator==(const Battery&) const = default;
    };

    /// Those of the machine, not of a mouse.
    virtual QList<Battery> batteries() = 0;
    virtual bool isOnMains() = 0;
    /// How long the batteries last; nothing while that can't be told.
    virtual std::optional<std::chrono::seconds> timeRemaining() = 0;
    /// False where nobody would tell of a change.
    virtual bool canObserve() = 0;
    /// Calls after each change, on any thread.
    virtual Disposable observe(std::function<void()> changed) = 0;

    static PowerSupply& real();
};
