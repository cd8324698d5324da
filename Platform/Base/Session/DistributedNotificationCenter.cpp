#include "Platform/Base/Session/DistributedNotificationCenter.h"

#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Queues/TaskRunner.h"
#include "Platform/Base/Values/Json.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCall>
#include <QDeadlineTimer>
#include <QObject>
#include <sys/stat.h>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr auto path = "/net/brenlow/Tevolta/pro/Notifications";
constexpr auto interface = "net.brenlow.Tevolta.pro.Notifications";
constexpr auto signal = "Posted";
/// A connection of its own, which keeps the order. The common one holds back what comes before the
/// event loop runs, and passes on newer messages first.
constexpr auto connection = "notifications";

/// Without a bus the library would start one of its own, which stays behind.
bool hasSessionBus()
{
    if (!qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS"))
        return true;
    struct stat info;
    return stat((qgetenv("XDG_RUNTIME_DIR") + "/bus").constData(), &info) == 0
        && S_ISSOCK(info.st_mode);
}

/// Returns when the bus has dealt with all that was said to it before. The library only queues
/// messages: without this, the last ones are lost when the program ends.
void waitForBus()
{
    const auto answer = QDBusConnection(connection)
                            .asyncCall(QDBusMessage::createMethodCall("org.freedesktop.DBus",
                                "/org/freedesktop/DBus", "org.freedesktop.DBus", "GetId"));
    // A blocking call would never return from a bus that ends meanwhile, as at a logout.
    const QDeadlineTimer limit(2s);
    while (!answer.isFinished() && !limit.hasExpired())
        std::this_thread::sleep_for(100us);
}

/// Gets the signals of all processes on the main thread.
class Receiver : public QObject {
    Q_OBJECT
public:
    explicit Receiver(const Subject<Notification>& posts)
        : m_posts(posts)
    {
    }

public Q_SLOTS:
    void receive(
        const QString& name, const QString& container, const QString& sender, const QString& info)
    {
        runTask([&] {
            // Another copy of the program may run on the same desktop with its own data.
            if (container.isEmpty() || container == containerFolder())
                m_posts.send({ name, info.isEmpty() ? Value() : Json::parse(info), sender });
        });
    }

private:
    const Subject<Notification> m_posts;
};

}

struct DistributedNotificationCenter::State {
    Subject<Notification> posts;
    std::unique_ptr<Receiver> receiver;
    bool isOnBus = false;
};

DistributedNotificationCenter& DistributedNotificationCenter::shared()
{
    // Never destroyed: queues may still post while the process exits.
    static auto* center = new DistributedNotificationCenter;
    return *center;
}

DistributedNotificationCenter::DistributedNotificationCenter()
    : m_state(std::make_shared<State>())
{
    if (!hasSessionBus())
        return;
    m_state->receiver = std::make_unique<Receiver>(m_state->posts);
    if (const auto* application = QCoreApplication::instance())
        m_state->receiver->moveToThread(application->thread());
    auto bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, connection);
    // Anyone may post, and the library ends the program when it can't convert an argument.
    constexpr auto fourTexts = "ssss";
    m_state->isOnBus = bus.connect({}, path, interface, signal, {}, fourTexts,
        m_state->receiver.get(), SLOT(receive(QString, QString, QString, QString)));
    if (!m_state->isOnBus) {
        Log::warning("[Notifications] No session bus: other processes won't hear this one");
        return;
    }
    // From here on the bus passes on what others post. Who observes and then looks for what came
    // before misses nothing.
    waitForBus();
    qAddPostRoutine(waitForBus);
}

void DistributedNotificationCenter::post(
    const QString& name, const Value& info, const QString& sender)
{
    const auto contents = Json::text(info);
    if (m_state->isOnBus) {
        auto message = QDBusMessage::createSignal(path, interface, signal);
        message << name << containerFolder() << sender << contents;
        // The bus brings it back to this process, too.
        if (QDBusConnection(connection).send(message))
            return;
    }
    MainQueue::post([posts = m_state->posts, name, info, sender] {
        posts.send({ name, info, sender });
    });
}

void DistributedNotificationCenter::finishPosting() { waitForBus(); }

Disposable DistributedNotificationCenter::observe(
    const QString& name, NotificationHandler handler, const QString& sender)
{
    return m_state->posts.subscribe(
        [name, sender, handler = std::move(handler)](const auto& notification) {
            const bool isAddressed
                = notification.name == name && (sender.isEmpty() || sender == notification.sender);
            if (isAddressed)
                runTask([&] { handler(notification); });
        });
}

#include "DistributedNotificationCenter.moc"
