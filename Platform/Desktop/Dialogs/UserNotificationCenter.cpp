/*
 * Posts notifications over the session bus and reports the clicks on them. Posts and removals move
 * to the main thread, where a single object speaks with the server and maps the program's
 * identifiers to the server's numbers. A number comes only with the answer to a post, so later
 * steps for the same identifier queue until then and run in their order. Signals from the server
 * are turned back into identifiers and sent on to the observers.
 */
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Session/BusService.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <QDBusConnection>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusServiceWatcher>
#include <QHash>
#include <QObject>
#include <QSet>
#include <QUrl>

namespace {

const auto service = QStringLiteral("org.freedesktop.Notifications");
const auto path = QStringLiteral("/org/freedesktop/Notifications");
const auto clickAction = QStringLiteral("default");

/// Desktops take the direction from the first letter, also where that belongs to the name of a
/// file.
QString directed(const QString& text)
{
    // The mark is invisible but counts as a left-to-right letter. In front of the text it becomes
    // the first one, and so decides the direction.
    constexpr QChar leftToRightMark(0x200e);
    const bool isTurned = text.isRightToLeft() && !PlainText::isRightToLeft(text);
    return isTurned ? leftToRightMark + text : text;
}

/// The output of a whole command would keep the desktop busy for minutes.
QString shown(const QString& text)
{
    // Counted before the body is escaped, so the cut can't fall inside an escaped character.
    constexpr qsizetype longest = 2000;
    return directed(PlainText::shortened(text, longest));
}

// Goes to the observers for a click on the notification or on one of its buttons.
struct Click {
    QString identifier;
    QString buttonId;
};

/// The service of the desktop that shows notifications. Lives on the main thread.
class NotificationServer : public QObject {
    Q_OBJECT

public:
    NotificationServer()
    {
        auto bus = QDBusConnection::sessionBus();
        // The slots are found by their signatures as text, so these must match the declarations
        // below. The signals may also tell of notifications that other programs have posted; each
        // slot looks the number up first.
        bus.connect(
            service, path, service, "ActionInvoked", this, SLOT(actionInvoked(uint, QString)));
        bus.connect(service, path, service, "NotificationClosed", this, SLOT(closed(uint, uint)));
        // A new server counts from the start: the old numbers would name foreign notifications.
        auto* watcher
            = new QDBusServiceWatcher(service, bus, QDBusServiceWatcher::WatchForOwnerChange, this);
        connect(watcher, &QDBusServiceWatcher::serviceOwnerChanged, this, [this] {
            // What waits in the queues stays there: a pending call still finishes, if only with an
            // error, and then releases its steps.
            m_numbers.clear();
            m_closedByClick.clear();
        });
    }

    void post(const UserNotification& notification,
        const std::function<void(const Outcome<void>&)>& completion)
    {
        whenAnswered(notification.identifier,
            [this, notification, completion] { show(notification, completion); });
    }

    void remove(const QString& identifier)
    {
        // The number is looked up inside the step, not before: a post that is still on its way may
        // bring it only then. Without a number there is nothing to close.
        whenAnswered(identifier, [this, identifier] {
            if (const auto number = m_numbers.take(identifier))
                QDBusConnection::sessionBus().asyncCall(method("CloseNotification") << number);
        });
    }

    Subject<Click> clicks;

private Q_SLOTS:
    void actionInvoked(uint number, const QString& action)
    {
        // Searches the map backwards from number to identifier. A number that isn't ours gives an
        // empty identifier, and no click is sent.
        const auto identifier = m_numbers.key(number);
        // The click is told here. Without this, the closing that may follow would be told as a
        // second one.
        m_closedByClick.remove(number);
        if (!identifier.isEmpty())
            clicks.send({ identifier, action == clickAction ? QString() : action });
    }

    void closed(uint number, uint reason)
    {
        constexpr uint byUser = 2;
        const auto identifier = m_numbers.key(number);
        // Read before it is removed, since the click below still needs the identifier. For a
        // foreign number the identifier is empty, and nothing is removed.
        m_numbers.remove(identifier);
        // The number is taken out whatever the reason, as it comes first in the condition. Only a
        // closing by the user then counts as a click, not one by timeout or by a call.
        if (m_closedByClick.remove(number) && reason == byUser)
            clicks.send({ identifier, QString() });
    }

private:
    void show(const UserNotification& notification,
        const std::function<void(const Outcome<void>&)>& completion)
    {
        // The server may read markup in the body, but takes the title as plain text. So both parts
        // of the body are escaped, and the title isn't.
        auto body = shown(notification.body).toHtmlEscaped();
        if (!notification.subtitle.isEmpty())
            body.prepend(shown(notification.subtitle).toHtmlEscaped() + '\n');
        // A flat list in which each id is followed by its title. A click title "Open" and a button
        // "later" with the title "Later" give: default, Open, later, Later.
        QStringList actions { clickAction, notification.clickTitle };
        for (const auto& button : notification.buttons)
            actions << button.id << button.title;
        QVariantMap hints { { "desktop-entry", "net.brenlow.Tevolta.pro" } };
        if (!notification.staysInList)
            hints.insert("transient", true);
        if (notification.playsSound)
            hints.insert("sound-name", "message-new-instant");
        else
            hints.insert("suppress-sound", true);

        // An identifier without a number gives 0, with which the server makes a new notification;
        // any other number replaces that one. The -1 at the end leaves it to the server how long
        // it is shown.
        auto call = method("Notify");
        call << Bundle::main().name() << m_numbers.value(notification.identifier) << m_icon
             << shown(notification.title) << body << actions << hints << -1;
        // From here until the answer, whenAnswered queues what concerns this identifier. Without
        // an identifier nothing can refer to the notification later, so nothing has to wait.
        if (!notification.identifier.isEmpty())
            m_waiting.insert(notification.identifier, {});
        auto* watcher
            = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call), this);
        connect(watcher, &QDBusPendingCallWatcher::finished, this,
            [this, watcher, completion, identifier = notification.identifier,
                leadsSomewhere = !notification.clickTitle.isEmpty()] {
                const QDBusPendingReply<uint> reply = *watcher;
                watcher->deleteLater();
                // After an error the map stays as it was, so an earlier notification with this
                // identifier can still be replaced or closed.
                if (!reply.isError() && !identifier.isEmpty()) {
                    m_numbers.insert(identifier, reply.value());
                    if (leadsSomewhere)
                        learnWhatClicksDo(reply.value());
                }
                completion(Outcome<void>::of([&reply] {
                    if (reply.isError())
                        throw AppError("UserNotifications", 1, reply.error().message());
                }));
                // The list is taken out first, so the first step runs at once. If that is another
                // post, it opens a new list, and the steps after it queue there: of "post,
                // remove", the removal waits for the second answer. This happens after errors,
                // too, or the steps would never run.
                for (const auto& step : m_waiting.take(identifier))
                    whenAnswered(identifier, step);
            });
    }

    /// Xfce shows the click as a button, and closes the notification when the rest of it is
    /// clicked. It has no other way to close one, so that is the click.
    void learnWhatClicksDo(uint number)
    {
        auto* watcher = new QDBusPendingCallWatcher(
            QDBusConnection::sessionBus().asyncCall(method("GetServerInformation")), this);
        connect(watcher, &QDBusPendingCallWatcher::finished, this, [this, watcher, number] {
            watcher->deleteLater();
            // The server's name is the first value of the answer. An answer without values gives
            // an empty text, and the number isn't noted.
            const auto name = watcher->reply().arguments().value(0).toString();
            if (name == QLatin1String("Xfce Notify Daemon"))
                m_closedByClick.insert(number);
        });
    }

    /// A notification can be replaced or closed only by the number in the server's answer, so what
    /// follows on one that is still on its way has to wait.
    void whenAnswered(const QString& identifier, std::function<void()> step)
    {
        // An entry means that an answer is due, even when its list is still empty. So the test is
        // for the entry, not for steps in it.
        const auto waiting = m_waiting.find(identifier);
        if (waiting == m_waiting.end())
            step();
        else
            waiting->append(std::move(step));
    }

    static QDBusMessage method(const char* name)
    {
        return QDBusMessage::createMethodCall(service, path, service, name);
    }

    /// The file itself: the desktop's icon themes don't know it.
    const QString m_icon
        = QUrl::fromLocalFile(Bundle::main().resource("Images/AppIcon.svg").value_or(QString()))
              .toString(QUrl::FullyEncoded);
    // The server's number for each identifier, from the answer until the notification is closed or
    // removed, or the server changes.
    QHash<QString, uint> m_numbers;
    // The numbers whose closing by the user is told as a click.
    QSet<uint> m_closedByClick;
    /// What to do after the answer, for each identifier that waits for one.
    QHash<QString, QList<std::function<void()>>> m_waiting;
};

class DesktopNotifications : public UserNotificationCenter {
public:
    void post(const UserNotification& notification,
        std::function<void(const Outcome<void>&)> completion) override
    {
        // Captures copies, since the caller's notification may be gone when the main thread gets
        // to it. The completion is called there as well, after the server's answer.
        MainQueue::post([notification, completion = std::move(completion)] {
            server().post(notification, completion);
        });
    }

    void remove(const QString& identifier) override
    {
        MainQueue::post([identifier] { server().remove(identifier); });
    }

    Disposable observeClicks(ClickHandler handler) override
    {
        // Subscribes directly, without the queue, so it has to be called on the main thread: the
        // first use of the server also makes it, on the thread of the caller.
        return server().clicks.subscribe([handler = std::move(handler)](const Click& click) {
            handler(click.identifier, click.buttonId);
        });
    }

    bool isAvailable() override
    {
        return BusService(QDBusConnection::sessionBus(), service).isOffered();
    }

private:
    static NotificationServer& server()
    {
        // Made at the first use and never deleted, so the calls and signals that refer to it
        // always find it.
        static auto* server = new NotificationServer;
        return *server;
    }
};

}

UserNotificationCenter& UserNotificationCenter::real()
{
    static auto* center = new DesktopNotifications;
    return *center;
}

#include "UserNotificationCenter.moc"
