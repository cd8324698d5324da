#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Values/Value.h"

#include <functional>

/// Finds places by their address and the other way round. Asks the web service that this build
/// names, which speaks as Nominatim does.
namespace Geocoder {

/// A table with `latitude`, `longitude` and what is known of `name`, `street`, `city`, `state`,
/// `country`, `countryCode` and `postalCode`. Runs once, on any thread.
using Completion = std::function<void(const Outcome<Value>& place)>;

/// The answer cancels the question.
Disposable find(const QString& address, Completion completion);
Disposable find(double latitude, double longitude, Completion completion);

}
