#include "Core/LuaAPI/EventWatchers.h"
#include "Core/LuaAPI/Geocoder.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Values/SecondsSince1970.h"
#include "Platform/Desktop/Devices/LocationService.h"
#include "Platform/Desktop/Devices/PrivacyState.h"

namespace {

constexpr auto timeLimit = std::chrono::seconds(15);
const auto locationChanged = QStringLiteral("locationChanged");

EventWatchers& watchers()
{
    static auto* registry = new EventWatchers({
        .type = "LocationWatcher",
        .idKey = "__location_watcher_id",
        .idPrefix = "loc_",
        .stopFunction = "__location_watcher_stop",
        .limit = 3,
        .limitMessage = "Maximum location watcher limit reached (3)",
        .logTag = "[LuaPluginAPI+Location]",
    });
    return *registry;
}

Value describe(const Location& location)
{
    return Value::dictionary({
        { "latitude", location.latitude },
        { "longitude", location.longitude },
        { "altitude", location.altitude },
        { "accuracy", location.accuracy },
        { "timestamp", secondsSince1970(location.time) },
    });
}

LuaResult isEnabled(LuaPluginAPI&, const LuaArguments&)
{
    const auto authorization = PrivacyState::shared().location().value();
    return authorization != LocationAuthorization::Restricted;
}

LuaResult authorizationStatus(LuaPluginAPI&, const LuaArguments&)
{
    switch (PrivacyState::shared().location().value()) {
    case LocationAuthorization::NotDetermined: return "notDetermined";
    case LocationAuthorization::Restricted: return "restricted";
    case LocationAuthorization::Denied: return "denied";
    case LocationAuthorization::Always: return "authorized";
    case LocationAuthorization::WhenInUse: return "unknown";
    }
    Q_UNREACHABLE();
}

LuaResult current(LuaPluginAPI&, const LuaArguments&)
{
    const Answer<Outcome<Location>> answer;
    const auto request = LocationService::shared().follow(LocationService::Accuracy::Exact,
        [answer](const Outcome<Location>& location) { answer.give(location); });
    const auto location = LuaPluginAPI::operationWait(answer, timeLimit, "location.current");
    request.dispose();
    if (!location)
        return LuaResult::failure("Location request timed out");
    if (!*location)
        return LuaResult::failure("Location error: " + location->errorText());
    return describe(location->value());
}

/// Waits for the place that `ask` is told of.
LuaResult findPlace(const std::function<Disposable(Geocoder::Completion)>& ask,
    const QString& context, const QString& timeoutMessage)
{
    const Answer<Outcome<Value>> answer;
    const auto request = ask([answer](const Outcome<Value>& place) { answer.give(place); });
    const auto place = LuaPluginAPI::operationWait(answer, timeLimit, context);
    if (place)
        return place->value();
    request.dispose();
    return LuaResult::failure(timeoutMessage);
}

LuaResult geocode(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [address] = arguments.all<QString>("Missing address argument");
    return findPlace([&](auto completion) { return Geocoder().find(address, completion); },
        "location.geocode", "Geocode request timed out");
}

LuaResult reverseGeocode(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [latitude, longitude]
        = arguments.all<double, double>("Usage: app.location.reverseGeocode(latitude, longitude)");
    const auto place = findPlace(
        [&](auto completion) { return Geocoder().find(latitude, longitude, completion); },
        "location.reverseGeocode", "Reverse geocode request timed out");
    if (place.isFailure())
        return place;
    // The place that was found lies beside the one that was asked for.
    auto table = place.results().first();
    table.insert("latitude", latitude);
    table.insert("longitude", longitude);
    return table;
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.text(0) != locationChanged)
        return LuaResult::failure("Invalid event. Must be locationChanged");
    const auto callback = watcherCallback(arguments);
    return watchers().start(api, callback, locationChanged, [](const HandleAddress& address) {
        return LocationService::shared().follow(
            LocationService::Accuracy::Street, [address](const Outcome<Location>& location) {
                if (!location) {
                    Log::error("[LocationWatchDelegate] Location update error: ", location.error());
                    return;
                }
                auto event = describe(location.value());
                event.insert("type", locationChanged);
                watchers().deliver(address, { event });
            });
    });
}

}

const LuaAPIModule& locationModule()
{
    static const LuaAPIModule module {
        .path = "app.location",
        .permission = "location",
        .systemCapability = SystemCapability::Location,
        .functions = {
            { .name = "isEnabled", .since = "1.1.0", .handler = isEnabled },
            { .name = "authorizationStatus", .since = "1.1.0", .handler = authorizationStatus },
            { .name = "current", .since = "1.1.0", .handler = current },
            { .name = "geocode", .since = "1.1.0", .handler = geocode },
            { .name = "reverseGeocode", .since = "1.1.0", .handler = reverseGeocode },
            { .name = "watch", .since = "1.1.0", .handler = watch },
            watchers().stopAllWatchers(),
            watchers().listWatchers(),
        },
        .setup = [](LuaPluginAPI& api) { watchers().install(api); },
    };
    return module;
}
