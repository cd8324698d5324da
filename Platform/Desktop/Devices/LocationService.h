#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <QDateTime>

/// Where the machine is.
struct Location {
    /// In degrees.
    double latitude = 0;
    double longitude = 0;
    /// In metres; 0 when it isn't known.
    double altitude = 0;
    /// The position may be wrong by that many metres.
    double accuracy = 0;
    QDateTime time {};
};

/// Follows the machine. From any thread.
class LocationService : public Service<LocationService> {
public:
    enum class Accuracy { Street, Exact };

    /// Calls for each place that is found, and when none can be, on a thread of its own.
    using Handler = std::function<void(const Outcome<Location>& location)>;
    virtual Disposable follow(Accuracy accuracy, Handler handler) = 0;

    static LocationService& real();
};
