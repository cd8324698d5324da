#include "Platform/Desktop/Programs/FolderInFront.h"

#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Desktop/Programs/ShownFolders.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QMap>
#include <QStringList>

namespace {

/// The addresses of the folders in each window, which has the same name on the bus and the display.
using FoldersOfWindows = QMap<QString, QStringList>;

QList<quint32> windowsWith(
    const QString& folder, const FoldersOfWindows& folders, const XDisplay& display)
{
    auto windows = display.property(display.root(), "_NET_CLIENT_LIST");
    windows.removeIf([&](quint32 window) {
        const auto name = QString::fromUtf8(display.bytes(window, "_GTK_WINDOW_OBJECT_PATH"));
        return std::ranges::none_of(folders.value(name),
            [&](const auto& address) { return FileAddress::localPath(address) == folder; });
    });
    return windows;
}

}

void bringFolderToFront(const QString& folder, xcb_timestamp_t time)
{
    constexpr int longestAnswer = 500;
    auto* watcher = new QDBusPendingCallWatcher(
        QDBusConnection::sessionBus().asyncCall(openWindowsQuestion(), longestAnswer));
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [=] {
        watcher->deleteLater();
        const QDBusPendingReply<QVariant> reply = *watcher;
        const auto display = XDisplay::ofApplication();
        if (reply.isError() || !display)
            return;
        const auto windows
            = windowsWith(folder, qdbus_cast<FoldersOfWindows>(reply.value()), *display);
        // Another one may show the same folder.
        if (!windows.isEmpty() && !windows.contains(display->activeWindow()))
            display->activateAsOf(time, windows.first());
    });
}
