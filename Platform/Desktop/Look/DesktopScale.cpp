#include "Platform/Desktop/Look/DesktopScale.h"

#include "Platform/Desktop/Windows/XSettings.h"

#include <algorithm>

namespace {

constexpr auto variable = "QT_SCALE_FACTOR";

bool isChosenForQt()
{
    return std::ranges::any_of(std::array { variable, "QT_SCREEN_SCALE_FACTORS", "QT_FONT_DPI",
                                   "QT_ENABLE_HIGHDPI_SCALING", "QT_USE_PHYSICAL_DPI" },
        [](const char* name) { return qEnvironmentVariableIsSet(name); });
}

/// How large Qt draws by itself: as the density of the fonts asks for.
double ownScale(const XDisplay& display)
{
    constexpr double usualDensity = 96;
    for (const auto& line : display.bytes(display.root(), "RESOURCE_MANAGER").split('\n')) {
        if (line.startsWith("Xft.dpi:"))
            return std::max(
                1.0, line.mid(line.indexOf(':') + 1).trimmed().toDouble() / usualDensity);
    }
    return 1;
}

}

DesktopScale::DesktopScale()
{
    // Under Wayland the compositor tells each window.
    if (isChosenForQt() || !XDisplay::hasAllWindows())
        return;
    const auto display = XDisplay::open();
    if (!display)
        return;
    const auto scale = XSettings::read(*display).number("Gdk/WindowScalingFactor").value_or(1)
        / ownScale(*display);
    // Where both are set, as on other desktops, they mean the same enlargement.
    if (scale > 1)
        m_isSet = qputenv(variable, QByteArray::number(scale));
}

DesktopScale::~DesktopScale()
{
    if (m_isSet)
        qunsetenv(variable);
}
