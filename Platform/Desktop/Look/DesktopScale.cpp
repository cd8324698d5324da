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

double windowScale(const XSettings& settings, const XDisplay& display)
{
    // Under Wayland the compositor tells each window.
    if (!XDisplay::hasAllWindows())
        return 1;
    // Where both are set, as on other desktops, they mean the same enlargement.
    return std::max(
        1.0, settings.number("Gdk/WindowScalingFactor").value_or(1) / ownScale(display));
}

/// Our sizes are meant for the fonts that desktops come with. With a larger one everything grows,
/// so that each text keeps its room.
double fontScale(const XSettings& settings)
{
    constexpr double usual = 10;
    constexpr double largestUsual = 11;
    constexpr double largest = 30;
    // Such as "Sans Bold 14".
    const auto points
        = settings.text("Gtk/FontName").value_or(QString()).section(' ', -1).toDouble();
    return points > largestUsual ? std::min(points, largest) / usual : 1;
}

}

DesktopScale::DesktopScale()
{
    if (isChosenForQt())
        return;
    const auto display = XDisplay::open();
    if (!display)
        return;
    const auto settings = XSettings::read(*display);
    const auto scale = windowScale(settings, *display) * fontScale(settings);
    if (scale > 1)
        m_isSet = qputenv(variable, QByteArray::number(scale));
}

DesktopScale::~DesktopScale()
{
    if (m_isSet)
        qunsetenv(variable);
}
