/*
 * Finds out in two ways whether a panel can show icons: it asks a service on the session's bus for
 * a registered host, and it looks up the owner of an X selection. The bus answers later, and
 * m_asksForIcons keeps the last answer; the selection is looked up anew at each call of
 * dockingWindow(), which weighs both. nativeEventFilter() turns X events into signals, so that
 * icons can follow a panel that starts, ends or takes them in. The application object must exist
 * before the first call of shared(), since the constructor installs the filter there.
 */
#include "Platform/Desktop/Panel/PanelWatcher.h"

#include "Platform/Base/Session/CurrentDesktop.h"
#include "Platform/Desktop/Windows/XDisplay.h"
#include "Platform/Desktop/Windows/XSettings.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusServiceWatcher>
#include <QDBusVariant>

namespace {

const auto watcherName = QStringLiteral("org.kde.StatusNotifierWatcher");
const auto watcherPath = QStringLiteral("/StatusNotifierWatcher");
constexpr auto traySelection = "_NET_SYSTEM_TRAY_S0";

}

PanelWatcher& PanelWatcher::shared()
{
    static auto* watcher = new PanelWatcher;
    return *watcher;
}

PanelWatcher::PanelWatcher()
{
    QCoreApplication::instance()->installNativeEventFilter(this);
    auto bus = QDBusConnection::sessionBus();
    auto* names
        = new QDBusServiceWatcher(watcherName, bus, QDBusServiceWatcher::WatchForOwnerChange, this);
    connect(names, &QDBusServiceWatcher::serviceOwnerChanged, this, &PanelWatcher::askForHost);
    // Hosts can come and go while the service keeps its owner, so watching the name alone would
    // miss them.
    for (const auto* signal : { "StatusNotifierHostRegistered", "StatusNotifierHostUnregistered" })
        bus.connect(watcherName, watcherPath, watcherName, signal, this, SLOT(askForHost()));
    // Xfce's panel itself is silent when the user chooses another background for it.
    bus.connect({}, "/org/xfce/Xfconf", "org.xfce.Xfconf", "PropertyChanged", { "xfce4-panel" },
        "ssv", this, SIGNAL(colorsChanged()));
    // Neither does it tell another colour for texts with each theme that has another background.
    XSettings::follow([this] { Q_EMIT colorsChanged(); });
    askForHost();
}

// Returns at once; the answer sets m_asksForIcons and emits changed() even when the value is the
// same, so receivers must bear repeated calls.
void PanelWatcher::askForHost()
{
    auto question = QDBusMessage::createMethodCall(
        watcherName, watcherPath, "org.freedesktop.DBus.Properties", "Get");
    question << watcherName << "IsStatusNotifierHostRegistered";
    // The question must not start the service: when nobody runs it, an error comes back, which
    // counts as no host.
    question.setAutoStartService(false);
    auto* answer
        = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(question), this);
    connect(answer, &QDBusPendingCallWatcher::finished, this, [this, answer] {
        answer->deleteLater();
        const QDBusPendingReply<QDBusVariant> reply = *answer;
        m_asksForIcons = !reply.isError() && reply.value().variant().toBool();
        Q_EMIT changed();
    });
}

xcb_window_t PanelWatcher::dockingWindow() const
{
    // Plasma takes windows in too, but tells right clicks on an icon of its own.
    const bool isPlasma = currentDesktop().contains("KDE");
    const auto display = XDisplay::ofApplication();
    // On Plasma the selection's owner still counts until the bus has said yes. Elsewhere docking
    // goes first, even if m_asksForIcons is true.
    if (!display || (isPlasma && m_asksForIcons))
        return XCB_WINDOW_NONE;
    return display->selectionOwner(traySelection);
}

bool PanelWatcher::nativeEventFilter(const QByteArray& type, void* message, qintptr*)
{
    // The cast below holds for this type of event only; other platforms of Qt pass other
    // structures.
    if (type != "xcb_generic_event_t")
        return false;
    switch (kindOf(*static_cast<const xcb_generic_event_t*>(message))) {
    case XCB_CLIENT_MESSAGE: {
        // A new panel announces itself to the root window.
        const auto* announcement = static_cast<const xcb_client_message_event_t*>(message);
        const auto display = XDisplay::ofApplication();
        // The second number of the message names the selection that has a new owner; managers of
        // other selections are ignored.
        if (display && announcement->type == display->atom("MANAGER")
            && announcement->data.data32[1] == display->atom(traySelection))
            Q_EMIT started();
        break;
    }
    case XCB_REPARENT_NOTIFY: {
        const auto* move = static_cast<const xcb_reparent_notify_event_t*>(message);
        const auto display = XDisplay::ofApplication();
        // A window whose parent is the root again has no panel around it; any other parent counts
        // as a panel.
        if (display && move->parent == display->root())
            Q_EMIT undocked(move->window);
        else
            Q_EMIT docked(move->window);
        break;
    }
    case XCB_PROPERTY_NOTIFY: {
        const auto display = XDisplay::ofApplication();
        if (display
            && static_cast<const xcb_property_notify_event_t*>(message)->atom
                == display->atom(colorsProperty))
            Q_EMIT colorsChanged();
        break;
    }
    case XCB_CONFIGURE_NOTIFY:
        Q_EMIT moved(static_cast<const xcb_configure_notify_event_t*>(message)->window);
        break;
    case XCB_DESTROY_NOTIFY:
        Q_EMIT undocked(static_cast<const xcb_destroy_notify_event_t*>(message)->window);
        break;
    }
    // Qt must still handle these events itself, so none is held back.
    return false;
}
