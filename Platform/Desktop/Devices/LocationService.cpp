#include "Platform/Desktop/Devices/LocationService.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Base/Session/BusService.h"

#include <atomic>

namespace {

using Accuracy = LocationService::Accuracy;

const auto managerPath = QStringLiteral("/org/freedesktop/GeoClue2/Manager");
const auto managerInterface = QStringLiteral("org.freedesktop.GeoClue2.Manager");
const auto clientInterface = QStringLiteral("org.freedesktop.GeoClue2.Client");

QDateTime dateOf(const QVariant& timestamp)
{
    if (!timestamp.canConvert<QDBusArgument>())
        return QDateTime::currentDateTimeUtc();
    quint64 seconds = 0;
    quint64 microseconds = 0;
    const auto parts = timestamp.value<QDBusArgument>();
    parts.beginStructure();
    parts >> seconds >> microseconds;
    parts.endStructure();
    return QDateTime::fromMSecsSinceEpoch(qint64(seconds * 1000 + microseconds / 1000), Qt::UTC);
}

/// One client of the service. Each has its own, so that none ends the other's.
class LocationClient : public std::enable_shared_from_this<LocationClient> {
public:
    LocationClient(Accuracy accuracy, LocationService::Handler handler)
        : m_accuracy(accuracy)
        , m_handler(std::move(handler))
    {
    }

    /// The service may first ask the user, and never answers when nobody can ask.
    void start()
    {
        m_restarts = m_service.observeOwner([weak = weak_from_this()](bool isThere) {
            if (const auto client = weak.lock())
                client->connectAnew(isThere);
        });
        m_queue.post([self = shared_from_this()] { self->connect(); });
    }

    void stop()
    {
        m_isEnded = true;
        m_restarts.dispose();
        m_queue.post([self = shared_from_this()] {
            self->m_updates.dispose();
            if (self->m_path.isEmpty())
                return;
            self->m_service.send(self->m_path, clientInterface, "Stop");
            self->m_service.send(managerPath, managerInterface, "DeleteClient",
                { QVariant::fromValue(QDBusObjectPath(self->m_path)) });
        });
    }

private:
    /// A service that has gone knows its clients no more. The bus starts it when it is asked.
    void connectAnew(bool isThere)
    {
        constexpr auto pause = std::chrono::seconds(1);
        if (!isThere) {
            m_queue.post([self = shared_from_this()] {
                self->m_updates.dispose();
                self->m_path.clear();
            });
        }
        m_queue.postAfter(isThere ? std::chrono::seconds(0) : pause, [self = shared_from_this()] {
            if (!self->m_isEnded && self->m_path.isEmpty())
                self->connect();
        });
    }

    void connect()
    {
        try {
            makeClient();
        } catch (const AppError&) {
            tell(std::current_exception());
        }
    }

    void makeClient()
    {
        constexpr auto patience = std::chrono::seconds(15);
        const auto answer
            = m_service.call(managerPath, managerInterface, "CreateClient", {}, patience);
        m_path = answer.value(0).value<QDBusObjectPath>().path();
        if (m_isEnded)
            return;
        // Numbers of the service.
        const uint level = m_accuracy == Accuracy::Exact ? 8 : 6;
        m_service.setProperty(m_path, clientInterface, "DesktopId", Bundle::main().identifier());
        m_service.setProperty(m_path, clientInterface, "RequestedAccuracyLevel", level);
        m_updates = m_service.observe(m_path, clientInterface, "LocationUpdated",
            [weak = weak_from_this()](const QDBusMessage& signal) {
                if (const auto client = weak.lock())
                    client->read(signal.arguments().value(1).value<QDBusObjectPath>().path());
            });
        m_service.call(m_path, clientInterface, "Start", {}, patience);
    }

    void read(const QString& path)
    {
        m_queue.post([self = shared_from_this(), path] {
            const auto place
                = self->m_service.properties(path, "org.freedesktop.GeoClue2.Location");
            if (place.isEmpty())
                return;
            // The least of all numbers stands for an unknown one.
            constexpr auto lowest = -1e6;
            const auto altitude = place["Altitude"].toDouble();
            self->tell(Location {
                .latitude = place["Latitude"].toDouble(),
                .longitude = place["Longitude"].toDouble(),
                .altitude = altitude > lowest ? altitude : 0,
                .accuracy = place["Accuracy"].toDouble(),
                .time = dateOf(place["Timestamp"]),
            });
        });
    }

    void tell(const Outcome<Location>& location)
    {
        if (!m_isEnded)
            m_handler(location);
    }

    const BusService m_service { QDBusConnection::systemBus(), "org.freedesktop.GeoClue2" };
    const Accuracy m_accuracy;
    const LocationService::Handler m_handler;
    SerialQueue m_queue { "net.brenlow.Tevolta.location" };
    std::atomic<bool> m_isEnded = false;
    Disposable m_restarts;
    // Only on the queue.
    QString m_path;
    Disposable m_updates;
};

class DesktopLocationService : public LocationService {
public:
    Disposable follow(Accuracy accuracy, Handler handler) override
    {
        const auto client = std::make_shared<LocationClient>(accuracy, std::move(handler));
        client->start();
        return Disposable([client] { client->stop(); });
    }
};

}

LocationService& LocationService::real()
{
    static auto* service = new DesktopLocationService;
    return *service;
}
