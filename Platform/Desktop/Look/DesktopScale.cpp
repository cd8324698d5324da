#include "Platform/Desktop/Look/DesktopScale.h"

#include "Platform/Base/Session/CurrentDesktop.h"
#include "Platform/Desktop/Windows/XSettings.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr auto factorName = "QT_SCALE_FACTOR";
constexpr auto densityName = "QT_FONT_DPI";
constexpr double usualDensity = 96;

/// MATE gives both to all that it starts. Qt would keep to them when somebody chooses another
/// scale, and they leave out larger fonts.
bool areOfSession()
{
    return currentDesktop().contains("MATE") && qEnvironmentVariableIsSet(factorName)
        && qEnvironmentVariableIsSet(densityName);
}

void restore(const char* name, const QByteArray& value)
{
    if (value.isNull())
        qunsetenv(name);
    else
        qputenv(name, value);
}

bool isChosenForQt()
{
    return std::ranges::any_of(std::array { factorName, densityName, "QT_SCREEN_SCALE_FACTORS",
                                   "QT_ENABLE_HIGHDPI_SCALING", "QT_USE_PHYSICAL_DPI" },
        [](const char* name) { return qEnvironmentVariableIsSet(name); });
}

/// That of the fonts. Xfce tells it in one place only once somebody has chosen none.
double density(const XSettings& settings, const XDisplay& display)
{
    for (const auto& line : display.bytes(display.root(), "RESOURCE_MANAGER").split('\n')) {
        if (line.startsWith("Xft.dpi:"))
            return line.mid(line.indexOf(':') + 1).trimmed().toDouble();
    }
    constexpr double unit = 1024;
    return settings.number("Xft/DPI").value_or(0) / unit;
}

/// Some screens ask for 4 % more, say. Nobody sees that, but everything would lie between the
/// pixels, and Qt leaves black lines beside menus then.
double wholeIfClose(double scale)
{
    constexpr double visible = 0.05;
    const auto whole = std::round(scale);
    return std::abs(scale / whole - 1) < visible ? whole : scale;
}

double windowScale(const XSettings& settings, const XDisplay& display)
{
    // Under Wayland the compositor tells each window.
    if (!XDisplay::hasAllWindows())
        return 1;
    // How large Qt draws by itself.
    const auto asked = std::max(1.0, density(settings, display) / usualDensity);
    const auto own = wholeIfClose(asked);
    // Not by a factor below one: Qt cuts off all controls when it then finds a lower density than
    // this, as after a change in the desktop's settings.
    if (own != asked)
        qputenv(densityName, QByteArray::number(std::lround(usualDensity * own)));
    // Where both are set, as on other desktops, they mean the same enlargement.
    return std::max(own, double(settings.number("Gdk/WindowScalingFactor").value_or(1))) / own;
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
    : m_factorBefore(qgetenv(factorName))
    , m_densityBefore(qgetenv(densityName))
{
    if (areOfSession()) {
        qunsetenv(factorName);
        qunsetenv(densityName);
    }
    if (isChosenForQt())
        return;
    const auto display = XDisplay::open();
    if (!display)
        return;
    const auto settings = XSettings::read(*display);
    const auto scale = windowScale(settings, *display) * fontScale(settings);
    if (scale != 1)
        qputenv(factorName, QByteArray::number(scale, 'g', 15));
}

DesktopScale::~DesktopScale()
{
    restore(factorName, m_factorBefore);
    restore(densityName, m_densityBefore);
}
