#include "Platform/Desktop/Devices/Backlight.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/SystemText.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Devices/LoginService.h"

#include <algorithm>
#include <cmath>
#include <QDir>

Backlight::Backlight(QString folder)
    : m_folder(std::move(folder))
{
}

QStringList Backlight::devices() const
{
    return QDir(m_folder).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
}

std::optional<double> Backlight::number(const QString& device, const char* name) const
{
    bool isNumber = false;
    const auto value = systemText(m_folder + '/' + device + '/' + name).toDouble(&isNumber);
    return isNumber ? std::optional(value) : std::nullopt;
}

std::optional<double> Backlight::brightness() const
{
    for (const auto& device : devices()) {
        const auto value = number(device, "brightness");
        const auto largest = number(device, "max_brightness");
        if (value && largest > 0)
            return *value / *largest;
    }
    return std::nullopt;
}

bool Backlight::setBrightness(double brightness) const
{
    // Some displays go dark altogether at 0.
    constexpr auto darkest = 0.01;
    for (const auto& device : devices()) {
        const auto largest = number(device, "max_brightness").value_or(0);
        if (largest <= 0)
            continue;
        try {
            const auto steps = std::ceil(largest * std::max(brightness, darkest));
            LoginService().setBacklight(device, uint(std::min(steps, largest)));
            return true;
        } catch (const AppError& error) {
            Log::debug("[Backlight] ", device, ": ", error);
        }
    }
    return false;
}
