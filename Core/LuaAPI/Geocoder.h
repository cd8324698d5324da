#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Values/Value.h"

#include <functional>
#include <QString>

class QUrlQuery;

/// Finds places by their address and the other way round. Asks a web service that speaks as
/// Nominatim does.
class Geocoder {
public:
    /// Asks the service that this build names.
    Geocoder();
    explicit Geocoder(QString service);

    /// A table with `latitude`, `longitude` and what is known of `name`, `street`, `city`, `state`,
    /// `country`, `countryCode` and `postalCode`. Runs once, on any thread.
    using Completion = std::function<void(const Outcome<Value>& place)>;

    /// The answer cancels the question.
    Disposable find(const QString& address, Completion completion) const;
    Disposable find(double latitude, double longitude, Completion completion) const;

private:
    Disposable ask(const QString& question, QUrlQuery query, Completion completion) const;

    QString m_service;
};
