#include "Platform/Desktop/DesktopColorScheme.h"

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusVariant>

namespace {

const auto service = QStringLiteral("org.freedesktop.portal.Desktop");
const auto path = QStringLiteral("/org/freedesktop/portal/desktop");
const auto interface = QStringLiteral("org.freedesktop.portal.Settings");
const auto group = QStringLiteral("org.freedesktop.appearance");
const auto key = QStringLiteral("color-scheme");

QDBusMessage question()
{
    auto message = QDBusMessage::createMethodCall(service, path, interface, QStringLiteral("Read"));
    message << group << key;
    return message;
}

/// The number lies in a variant, often within a second one.
ColorScheme schemeIn(QVariant answer)
{
    while (answer.canConvert<QDBusVariant>())
        answer = answer.value<QDBusVariant>().variant();
    return answer.toUInt() == 1 ? ColorScheme::Dark : ColorScheme::Light;
}

std::optional<ColorScheme> schemeIn(const QDBusMessage& reply)
{
    if (reply.type() != QDBusMessage::ReplyMessage || reply.arguments().isEmpty())
        return std::nullopt;
    return schemeIn(reply.arguments().constFirst());
}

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
    }

    void take(const QDBusMessage& reply)
    {
        if (const auto scheme = schemeIn(reply))
            m_handler(*scheme);
    }

private Q_SLOTS:
    void settingChanged(
        const QString& changedGroup, const QString& changedKey, const QDBusVariant& value)
    {
        if (changedGroup == group && changedKey == key)
            m_handler(schemeIn(QVariant::fromValue(value)));
    }

private:
    std::function<void(ColorScheme)> m_handler;
};

bool portalRuns()
{
    const auto bus = QDBusConnection::sessionBus();
    return bus.isConnected() && bus.interface()->isServiceRegistered(service);
}

}

std::optional<ColorScheme> DesktopColorScheme::current()
{
    // The first window waits for this answer, so only a portal that runs already is asked.
    constexpr auto limit = 200;
    if (!portalRuns())
        return std::nullopt;
    return schemeIn(QDBusConnection::sessionBus().call(question(), QDBus::Block, limit));
}

void DesktopColorScheme::follow(std::function<void(ColorScheme)> handler)
{
    const auto bus = QDBusConnection::sessionBus();
    if (!bus.isConnected())
        return;
    static auto* follower = new Follower(std::move(handler));
    // Starts the portal where it isn't running yet, and hears what `current` had no time for.
    auto* call = new QDBusPendingCallWatcher(bus.asyncCall(question()), follower);
    QObject::connect(
        call, &QDBusPendingCallWatcher::finished, follower, [](QDBusPendingCallWatcher* finished) {
            follower->take(finished->reply());
            finished->deleteLater();
        });
}

#include "DesktopColorScheme.moc"
