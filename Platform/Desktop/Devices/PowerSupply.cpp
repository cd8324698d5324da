/*
 * Asks UPower over the system bus what feeds the machine, and turns the bus's signals into one
 * notification for followers. Each question goes to the service anew; only the last compared state
 * is kept. Signals pass through compareSoon() to compare(), which notifies only when the state
 * differs. compare() runs on m_queue alone, so m_last needs no lock.
 */
#include "Platform/Desktop/Devices/PowerSupply.h"

#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Base/Session/BusService.h"

#include <cmath>

namespace {

const auto managerPath = QStringLiteral("/org/freedesktop/UPower");
const auto managerInterface = QStringLiteral("org.freedesktop.UPower");
const auto deviceInterface = QStringLiteral("org.freedesktop.UPower.Device");

using Battery = PowerSupply::Battery;

// A missing "State" converts to zero, so such a battery counts as not charging.
Battery describe(const QVariantMap& device)
{
    constexpr auto charging = 1;
    Battery battery { .isCharging = device["State"].toInt() == charging };
    // Zero, negative and missing values all become absent, because a missing key converts to zero
    // as well.
    const auto known = [&](const char* name) -> std::optional<double> {
        const auto value = device[name].toDouble();
        return value > 0 ? std::optional(value) : std::nullopt;
    };
    // Turns the service's Wh into mWh: 41.237 becomes 41237.
    const auto milli = [](double value) { return int(std::lround(value * 1000)); };
    if (const auto full = known("EnergyFull")) {
        // Read without known(), so that an empty battery has a charge of 0 and not an absent one.
        battery.charge = milli(device["Energy"].toDouble());
        battery.fullCharge = milli(*full);
        // With 40 Wh of 50 designed, health is 80. Without a design value it stays absent, which
        // also avoids a division by zero.
        if (const auto design = known("EnergyFullDesign"))
            battery.health = 100 * *full / *design;
    } else if (device.contains("Percentage")) {
        battery.charge = int(std::lround(device["Percentage"].toDouble()));
        // With 100 as the full charge, level() gives the percentage back unchanged.
        battery.fullCharge = 100;
    }
    if (const auto cycles = known("ChargeCycles"))
        battery.cycles = int(*cycles);
    battery.temperature = known("Temperature");
    return battery;
}

class DesktopPowerSupply : public PowerSupply {
public:
    DesktopPowerSupply()
    {
        const auto compare = [this](const QDBusMessage&) { compareSoon(); };
        m_service.observe(managerPath, managerInterface, "DeviceAdded", compare);
        m_service.observe(managerPath, managerInterface, "DeviceRemoved", compare);
        m_service.observe({}, "org.freedesktop.DBus.Properties", "PropertiesChanged", compare);
        // The answers also change when the service itself comes or goes.
        m_service.observeOwner([this](bool) { compareSoon(); });
    }

    QList<Battery> batteries() override
    {
        QList<Battery> batteries;
        for (const auto& device : devices()) {
            constexpr auto battery = 2;
            // The battery of a wireless mouse has the same type, but its "PowerSupply" is false.
            if (device["Type"].toInt() == battery && device["PowerSupply"].toBool())
                batteries.append(describe(device));
        }
        return batteries;
    }

    bool isOnMains() override
    {
        // If the answer lacks the property, it converts to false and the machine counts as running
        // on mains.
        return !m_service.properties(managerPath, managerInterface)["OnBattery"].toBool();
    }

    std::optional<std::chrono::seconds> timeRemaining() override
    {
        // The service adds up what several batteries last.
        auto longest = m_service
                           .properties(managerPath + "/devices/DisplayDevice",
                               deviceInterface)["TimeToEmpty"]
                           .toLongLong();
        // When the summary has no time, the longest of the single devices is taken: 3600 and 5400
        // give 5400 seconds.
        if (longest <= 0) {
            for (const auto& device : devices()) {
                if (device["PowerSupply"].toBool())
                    longest = std::max(longest, device["TimeToEmpty"].toLongLong());
            }
        }
        return longest > 0 ? std::optional(std::chrono::seconds(longest)) : std::nullopt;
    }

    bool canObserve() override { return m_service.isOffered(); }

    // The first comparison fills m_last. Until then compareSoon() lets every signal pass without
    // asking the service.
    Disposable observe(std::function<void()> changed) override
    {
        // Changes from before are for the others only.
        m_queue.sync([this] { compare(); });
        return m_changes.subscribe([changed = std::move(changed)](bool) { changed(); });
    }

private:
    // Followers are called for a difference in these fields only; a new remaining time alone
    // doesn't reach them.
    struct State {
        bool isOnMains;
        QList<Battery> batteries;
        bool operator==(const State&) const = default;
    };
    State state() { return { isOnMains(), batteries() }; }

    QList<QVariantMap> devices() const
    {
        QList<QVariantMap> devices;
        try {
            const auto answer = m_service.call(managerPath, managerInterface, "EnumerateDevices");
            for (const auto& path : qdbus_cast<QList<QDBusObjectPath>>(answer.value(0)))
                devices.append(m_service.properties(path.path(), deviceInterface));
        } catch (const AppError&) {
            // Without the service nothing is known of any device.
        }
        return devices;
    }

    void compareSoon()
    {
        // A battery and the summary of all batteries tell of the same change.
        constexpr auto pause = std::chrono::milliseconds(100);
        // Each signal replaces the waiting comparison, so signals at 0, 40 and 80 ms lead to a
        // single one at about 180 ms.
        m_comparison.dispose();
        m_comparison = m_queue.postAfter(pause, [this] {
            if (m_last)
                compare();
        });
    }

    void compare()
    {
        const auto now = state();
        const auto last = std::exchange(m_last, now);
        // The first state has nothing to be compared with and is only stored.
        if (last && last != now)
            m_changes.send(true);
    }

    const BusService m_service { QDBusConnection::systemBus(), "org.freedesktop.UPower" };
    SerialQueue m_queue { "net.brenlow.Tevolta.powerSupply" };
    Disposable m_comparison;
    /// Read only while somebody follows.
    std::optional<State> m_last;
    // The value sent carries no meaning; observe() drops it.
    Subject<bool> m_changes;
};

}

std::optional<double> PowerSupply::Battery::level() const
{
    // A full charge of zero gives no level instead of a division by zero. 30000 of 40000 gives 75.
    if (!charge || !fullCharge || *fullCharge <= 0)
        return std::nullopt;
    return 100.0 * *charge / *fullCharge;
}

PowerSupply& PowerSupply::real()
{
    static auto* supply = new DesktopPowerSupply;
    return *supply;
}
