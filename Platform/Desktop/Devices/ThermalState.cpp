/*
 * Rates the heat by the trip points of the kernel's thermal zones: the worst point reached in any
 * zone counts, which relies on the order of the enum's values. With no readable temperature the
 * result stays Unknown.
 */
#include "Platform/Desktop/Devices/ThermalState.h"

#include "Platform/Base/Files/SystemText.h"

#include <algorithm>
#include <QDir>

ThermalState thermalState(const QString& zones)
{
    auto state = ThermalState::Unknown;
    for (const auto& name : QDir(zones).entryList({ "thermal_zone*" })) {
        const auto zone = zones + '/' + name + '/';
        bool isKnown = false;
        const auto temperature = systemText(zone + "temp").toInt(&isKnown);
        if (!isKnown)
            continue;
        state = std::max(state, ThermalState::Nominal);
        for (int point = 0;; ++point) {
            const auto prefix = zone + QStringLiteral("trip_point_%1_").arg(point);
            const auto kind = systemText(prefix + "type");
            if (kind.isEmpty())
                break;
            // Both are in thousandths of a degree: 85000 with a passive point at 80000 and a
            // critical one at 100000 gives Serious.
            const auto limit = systemText(prefix + "temp").toInt();
            // Unused points lie at or below the freezing point.
            if (limit <= 0 || temperature < limit)
                continue;
            state = std::max(state,
                kind == "active"        ? ThermalState::Fair
                    : kind == "passive" ? ThermalState::Serious
                                        : ThermalState::Critical);
        }
    }
    return state;
}
