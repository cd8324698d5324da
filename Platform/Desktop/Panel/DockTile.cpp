/*
 * Shows a badge and calls for attention in two ways: by a D-Bus signal for docks and by a window
 * state for X11 window managers. Open requests are kept by number, and attention lasts while there
 * is one. They end when they are cancelled, after a second if informational, or all together once
 * a managed window gets the focus.
 */
#include "Platform/Desktop/Panel/DockTile.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QGuiApplication>
#include <QWindow>

namespace {

constexpr auto informationalTime = std::chrono::seconds(1);
const auto desktopEntry = QStringLiteral("application://net.brenlow.Tevolta.pro.desktop");

/// Menus, tool tips and icons in the panel are unknown to the window manager.
bool isManaged(const QWindow& window)
{
    return window.isVisible() && window.type() != Qt::Popup && window.type() != Qt::ToolTip
        && !window.flags().testFlag(Qt::BypassWindowManagerHint);
}

/// After a menu in the panel Qt goes on taking the application for the active one.
bool isInUse()
{
    const auto* window = QGuiApplication::focusWindow();
    return window && isManaged(*window);
}

}

DockTile& DockTile::shared()
{
    static auto* tile = new DockTile;
    return *tile;
}

DockTile::DockTile()
{
    connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, [this] {
        if (isInUse())
            endRequests();
    });
}

void DockTile::setBadge(const QString& text)
{
    m_badge = text;
    announce();
}

qint64 DockTile::requestAttention(Attention attention)
{
    const auto number = ++m_lastRequest;
    // The number is answered but not kept, so cancelling it later does nothing.
    if (isInUse())
        return number;
    m_requests.insert(number);
    showAttention(true);
    if (attention == Attention::Informational)
        MainQueue::postAfter(this, informationalTime, [this, number] { cancelRequest(number); });
    return number;
}

void DockTile::cancelRequest(qint64 number)
{
    // Of two open requests the first one cancelled changes nothing; only the last ends the call. A
    // number that is no longer kept is passed over.
    if (m_requests.remove(number) && m_requests.isEmpty())
        showAttention(false);
}

void DockTile::endRequests()
{
    if (m_requests.isEmpty())
        return;
    // Emptied first, since `announce()` reads the set for `urgent`.
    m_requests.clear();
    showAttention(false);
}

void DockTile::showAttention(bool isWanted)
{
    announce();
    const auto display = XDisplay::ofApplication();
    if (!display)
        return;
    constexpr quint32 fromApplication = 1;
    const auto state = display->atom("_NET_WM_STATE_DEMANDS_ATTENTION");
    for (const auto* window : QGuiApplication::topLevelWindows()) {
        // The first value is the action: 1 adds the state, 0 takes it away.
        if (isManaged(*window))
            display->request(
                quint32(window->winId()), "_NET_WM_STATE", { isWanted, state, 0, fromApplication });
    }
}

void DockTile::announce() const
{
    bool isNumber = false;
    // "12" gives 12 and is shown; an empty text or "new" gives 0 and hides the count.
    const qlonglong count = m_badge.toLongLong(&isNumber);
    auto message = QDBusMessage::createSignal(
        "/net/brenlow/Tevolta/pro/LauncherEntry", "com.canonical.Unity.LauncherEntry", "Update");
    message << desktopEntry
            << QVariantMap { { "count", count }, { "count-visible", isNumber },
                   { "urgent", !m_requests.isEmpty() } };
    QDBusConnection::sessionBus().send(message);
}
