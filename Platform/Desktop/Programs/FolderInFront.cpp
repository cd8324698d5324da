/*
 * Asks the file manager over the session's bus which folders its windows show, then activates one
 * that has the wanted folder. Names from the bus are matched with windows of the display by a
 * property that these carry.
 */
#include "Platform/Desktop/Programs/FolderInFront.h"

#include "Platform/Desktop/Programs/ShownFolders.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <QDBusConnection>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

QList<quint32> openWindows(const QStringList& names, const XDisplay& display)
{
    auto windows = display.property(display.root(), "_NET_CLIENT_LIST");
    windows.removeIf([&](quint32 window) {
        return !names.contains(QString::fromUtf8(display.bytes(window, "_GTK_WINDOW_OBJECT_PATH")));
    });
    return windows;
}

void bringFolderToFront(const QString& folder, xcb_timestamp_t time)
{
    constexpr int longestAnswer = 500;
    auto* watcher = new QDBusPendingCallWatcher(
        QDBusConnection::sessionBus().asyncCall(openWindowsQuestion(), longestAnswer));
    // Runs after the function has returned, with the answer or, after 500 ms at the latest, with
    // an error.
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [=] {
        watcher->deleteLater();
        const QDBusPendingReply<QVariant> reply = *watcher;
        const auto display = XDisplay::ofApplication();
        if (reply.isError() || !display)
            return;
        // The window manager lists the oldest window first, so that one is chosen among several.
        const auto windows = openWindows(windowsWith(folder, reply.value()), *display);
        // Another one may show the same folder.
        if (!windows.isEmpty() && !windows.contains(display->activeWindow()))
            display->activateAsOf(time, windows.first());
    });
}
