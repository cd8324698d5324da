/*
 * Finds out whether the desktop is dark or light, reports changes and stores a new choice.
 * schemeFor sets the order of the sources: first the portal's preference, then GNOME's own setting
 * if there was no answer, then the name of the theme. The functions for the current and the stored
 * scheme pass their findings through it, and so does Follower, which remembers the portal's last
 * answer. Storing changes the theme first, then the setting if that wasn't enough, and reads the
 * result back.
 */
#include "Platform/Desktop/Look/DesktopColorScheme.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Base/Session/BusService.h"
#include "Platform/Base/Session/CurrentDesktop.h"
#include "Platform/Desktop/Look/DesktopTheme.h"
#include "Platform/Desktop/Windows/XSettings.h"

#include <algorithm>
#include <array>
#include <gio/gio.h>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusVariant>

namespace {

const auto service = QStringLiteral("org.freedesktop.portal.Desktop");
const auto path = QStringLiteral("/org/freedesktop/portal/desktop");
const auto interface = QStringLiteral("org.freedesktop.portal.Settings");
const auto group = QStringLiteral("org.freedesktop.appearance");
// Group and key serve both to ask the portal and to pick the right change out of its signals.
const auto key = QStringLiteral("color-scheme");

QDBusMessage question()
{
    auto message = QDBusMessage::createMethodCall(service, path, interface, QStringLiteral("Read"));
    message << group << key;
    return message;
}

/// A setting lies in a variant, often within a second one.
QVariant settingIn(QVariant answer)
{
    // Takes off one shell at a time, so a value comes out the same from one variant, from two or
    // from none.
    while (answer.canConvert<QDBusVariant>())
        answer = answer.value<QDBusVariant>().variant();
    return answer;
}

/// What the portal says.
enum Preference : uint { None, Dark, Light };

/// Nothing without an answer.
std::optional<uint> preferenceIn(const QDBusMessage& reply)
{
    // A call that timed out or found no portal comes back as an error message and gives nothing.
    if (reply.type() != QDBusMessage::ReplyMessage || reply.arguments().isEmpty())
        return std::nullopt;
    // What isn't a number becomes 0, thus None. That still counts as an answer, unlike an empty
    // result.
    return settingIn(reply.arguments().constFirst()).toUInt();
}

std::optional<ColorScheme> themeScheme(const std::optional<XDisplay>& display)
{
    // A missing display and a missing theme name both give nothing.
    const auto name = display ? XSettings::read(*display).text("Net/ThemeName") : std::nullopt;
    return name ? std::optional(schemeOfTheme(*name)) : std::nullopt;
}

/// GNOME's own setting, which has the portal's numbers. Others leave it at what it once was.
GSettings* gnomeSettings()
{
    // Looked up once and kept until the program ends, also when the result is null. The signal
    // connected in Follower needs the object to stay.
    static auto* settings = []() -> GSettings* {
        auto* source = g_settings_schema_source_get_default();
        auto* schema = source && currentDesktop().contains("GNOME")
            ? g_settings_schema_source_lookup(source, "org.gnome.desktop.interface", true)
            : nullptr;
        // GLib ends the program when a setting is missing.
        if (!schema || !g_settings_schema_has_key(schema, "color-scheme"))
            return nullptr;
        return g_settings_new_full(schema, nullptr, nullptr);
    }();
    return settings;
}

/// Desktops such as Xfce have no such preference, only a theme.
std::optional<ColorScheme> schemeFor(
    std::optional<uint> preference, const std::optional<XDisplay>& display)
{
    // Small installations of GNOME lack the portal.
    if (auto* settings = preference ? nullptr : gnomeSettings())
        preference = uint(g_settings_get_enum(settings, "color-scheme"));
    // An empty preference equals neither value, so it goes on to the theme, just as None and
    // unknown numbers do.
    if (preference == Preference::Dark)
        return ColorScheme::Dark;
    if (preference == Preference::Light)
        return ColorScheme::Light;
    if (const auto scheme = themeScheme(display))
        return scheme;
    // If the portal or GNOME answered without a preference and no theme is known, light is
    // assumed. Nothing is returned only if no source said anything.
    return preference ? std::optional(ColorScheme::Light) : std::nullopt;
}

// Calls the handler when the portal, XSettings or GNOME reports a change. It doesn't compare with
// the scheme before, so the handler can get the same one several times.
class Follower : public QObject {
    Q_OBJECT
public:
    explicit Follower(std::function<void(ColorScheme)> handler)
        : m_handler(std::move(handler))
    {
        // Known only after a first answer from the bus; without it the slot can't be connected.
        qRegisterMetaType<QDBusVariant>();
        QDBusConnection::sessionBus().connect(service, path, interface,
            QStringLiteral("SettingChanged"), this,
            SLOT(settingChanged(QString, QString, QDBusVariant)));
        // This callback and the one for GLib hold a bare pointer to the follower, so it must not
        // be destroyed while they are connected.
        XSettings::follow([this] { tell(); });
        if (auto* settings = gnomeSettings())
            g_signal_connect_swapped(settings, "changed::color-scheme",
                G_CALLBACK(+[](const Follower* follower) { follower->tell(); }), this);
    }

    void take(const QDBusMessage& reply)
    {
        // A failed answer empties the preference, which lets schemeFor turn to GNOME's setting.
        m_preference = preferenceIn(reply);
        tell();
    }

private Q_SLOTS:
    void settingChanged(
        const QString& changedGroup, const QString& changedKey, const QDBusVariant& value)
    {
        // The portal reports changes of all its settings through this one signal.
        if (changedGroup != group || changedKey != key)
            return;
        m_preference = settingIn(QVariant::fromValue(value)).toUInt();
        tell();
    }

private:
    void tell() const
    {
        // With no scheme found the handler isn't called, and what it was told last stays in force.
        if (const auto scheme = schemeFor(m_preference, XDisplay::ofApplication()))
            m_handler(*scheme);
    }

    // Empty until the portal has answered. None would be an answer and keep GNOME's setting from
    // being asked.
    std::optional<uint> m_preference;
    std::function<void(ColorScheme)> m_handler;
};

std::optional<QString> themeName()
{
    const auto display = XDisplay::open();
    return display ? XSettings::read(*display).text("Net/ThemeName") : std::nullopt;
}

/// For desktops that know no preference; nothing happens on others.
void storeTheme(ColorScheme scheme)
{
    // The program comes first in each list, and the last argument, the name of the theme, is added
    // below.
    static const QMap<QString, QStringList> commands {
        { "XFCE", { "xfconf-query", "-c", "xsettings", "-p", "/Net/ThemeName", "-s" } },
        { "X-Cinnamon", { "gsettings", "set", "org.cinnamon.desktop.interface", "gtk-theme" } },
        { "MATE", { "gsettings", "set", "org.mate.interface", "gtk-theme" } },
    };
    QStringList command;
    // A desktop can go by several names. One that isn't in the table keeps the command found so
    // far, and of several known ones the last wins.
    for (const auto& desktop : currentDesktop())
        command = commands.value(desktop, command);
    const auto name = themeName();
    if (command.isEmpty() || !name)
        return;
    const auto theme = themeInScheme(*name, scheme);
    // Thrown before any command has run, so the desktop is left as it was.
    if (!theme)
        throw AppError("DesktopColorScheme", 1,
            localized("主题「%@」没有深色和浅色两种样式。请先选择另一个主题。", *name));
    command << *theme;
    constexpr auto limit = 5.0;
    // The new name can reach XSettings after the command has ended. As store reads the scheme back
    // right afterwards, it could still find the old theme without the wait below.
    runProcessSync("/usr/bin/" + command.takeFirst(), command, {}, {}, limit);
    // Another program tells it to all others.
    waitUntil(std::chrono::seconds(2), [&] { return themeName() == theme; });
}

/// The program of the desktop's settings.
ProcessResult settings(const QString& command, const QStringList& value = {})
{
    constexpr auto limit = 5.0;
    return runProcessSync("/usr/bin/gsettings",
        QStringList { command, "org.gnome.desktop.interface", "color-scheme" } + value, {}, {},
        limit);
}

}

std::optional<ColorScheme> DesktopColorScheme::current()
{
    // The first window waits for this answer, so only a portal that runs already is asked.
    constexpr auto limit = 200;
    const BusService portal(QDBusConnection::sessionBus(), service);
    // Blocks for at most 200 milliseconds. A portal that is too slow gives an error, and the other
    // sources decide.
    const auto preference = portal.isRunning()
        ? preferenceIn(QDBusConnection::sessionBus().call(question(), QDBus::Block, limit))
        : std::nullopt;
    return schemeFor(preference, XDisplay::ofApplication());
}

void DesktopColorScheme::follow(std::function<void(ColorScheme)> handler)
{
    // Made at the first call and kept for good, so the handler of that call is the one that
    // counts.
    static auto* follower = new Follower(std::move(handler));
    const auto bus = QDBusConnection::sessionBus();
    // Without a bus, changes from XSettings and GNOME are still heard, as the follower is already
    // connected to them.
    if (!bus.isConnected())
        return;
    // Starts the portal where it isn't running yet, and hears what `current` had no time for.
    auto* call = new QDBusPendingCallWatcher(bus.asyncCall(question()), follower);
    QObject::connect(
        call, &QDBusPendingCallWatcher::finished, follower, [](QDBusPendingCallWatcher* finished) {
            follower->take(finished->reply());
            // The watcher is still sending its signal here, so it can't be deleted at once.
            finished->deleteLater();
        });
}

std::optional<ColorScheme> DesktopColorScheme::stored()
{
    const auto result = settings("get");
    // Where the setting can't be read, the theme alone decides.
    if (result.exitCode != 0 || !result.stdout)
        return themeScheme(XDisplay::open());
    // The program prints the value in quotes, so it is searched for instead of compared. Any other
    // value, such as default, becomes None and leaves the choice to the theme.
    const auto preference = result.stdout->contains("prefer-dark") ? Preference::Dark
        : result.stdout->contains("prefer-light")                  ? Preference::Light
                                                                   : Preference::None;
    return schemeFor(preference, XDisplay::open());
}

void DesktopColorScheme::store(ColorScheme scheme)
{
    storeTheme(scheme);
    // On desktops that go by their theme the new one is often enough, and the setting stays
    // untouched.
    if (stored() == scheme)
        return;
    // Light is stored as default, which reads back as None. The check below then finds light
    // through the name of the theme, or because none is known.
    const auto result
        = settings("set", { scheme == ColorScheme::Dark ? "prefer-dark" : "default" });
    // The program reports success also when nothing was stored.
    if (result.exitCode != 0 || stored() != scheme)
        throw AppError("DesktopColorScheme", 1, result.stderr.value_or(QString()).trimmed());
}

std::optional<QColor> DesktopColorScheme::accentColor()
{
    const BusService portal(QDBusConnection::sessionBus(), service);
    if (!portal.isOffered())
        return std::nullopt;
    try {
        const auto answer
            = settingIn(portal.call(path, interface, "Read", { group, "accent-color" }).value(0));
        // A structure arrives from the bus still packed, as a QDBusArgument; any other kind of
        // answer is no colour.
        if (!answer.canConvert<QDBusArgument>())
            return std::nullopt;
        double red = -1;
        double green = -1;
        double blue = -1;
        const auto parts = answer.value<QDBusArgument>();
        // The three parts have to be read in the order red, green, blue, between the start and the
        // end of the structure.
        parts.beginStructure();
        parts >> red >> green >> blue;
        parts.endStructure();
        // Numbers outside 0 to 1 mean that none is chosen.
        const bool isColor = std::ranges::all_of(
            std::array { red, green, blue }, [](double part) { return part >= 0 && part <= 1; });
        return isColor ? std::optional(QColor::fromRgbF(float(red), float(green), float(blue)))
                       : std::nullopt;
    } catch (const AppError&) {
        // A failed call counts as no colour chosen, so callers have only one such case to handle.
        return std::nullopt;
    }
}

#include "DesktopColorScheme.moc"
