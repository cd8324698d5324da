/*
 * Asks the file manager over the session's bus which of its windows show a folder, and acts once
 * the answer is there. One function then brings such a window to the front, the other runs a task
 * if the window concerned is the only one or the latest and active. Neither makes its caller wait.
 */
#include "Platform/Desktop/Programs/FolderWindows.h"

#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Desktop/Programs/ShownFolders.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QMap>

namespace {

/// Gets their names on the bus. Some may have closed since.
void askForWindows(
    const QString& folder, const std::function<void(const QStringList& names)>& answer)
{
    constexpr int longestAnswer = 500;
    auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(
        fileManagerQuestion("OpenWindowsWithLocations"), longestAnswer));
    // Folder and answer are references, but this captures copies of them, which it needs as it
    // runs after the caller has gone on.
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [=] {
        watcher->deleteLater();
        const QDBusPendingReply<QVariant> reply = *watcher;
        // After an error the value is empty and so is the map. The answer is still called, with no
        // names.
        const auto addresses = qdbus_cast<QMap<QString, QStringList>>(reply.value());
        QStringList names;
        for (auto window = addresses.begin(); window != addresses.end(); ++window) {
            // A window may list several locations, and one match is enough. An address without a
            // local path equals no folder.
            if (std::ranges::any_of(*window,
                    [&](const auto& address) { return FileAddress::localPath(address) == folder; }))
                names.append(window.key());
        }
        answer(names);
    });
}

/// Those that are on the display, the latest last. None of Wayland.
QList<quint32> windowsNamed(const QStringList& names, const XDisplay& display)
{
    auto windows = display.property(display.root(), "_NET_CLIENT_LIST");
    windows.removeIf([&](quint32 window) {
        return !names.contains(QString::fromUtf8(display.bytes(window, "_GTK_WINDOW_OBJECT_PATH")));
    });
    return windows;
}

/// A single one is where the user has just asked for something.
bool isLatestInUse(const QStringList& names)
{
    const auto display = XDisplay::ofApplication();
    if (!display || !XDisplay::hasAllWindows())
        return names.size() == 1;
    const auto windows = windowsNamed(names, *display);
    // With windows A and B in this order, only an active B will do. A single one needn't be
    // active, and none gives false.
    return windows.size() == 1 || (!windows.isEmpty() && windows.last() == display->activeWindow());
}

}

void bringFolderToFront(const QString& folder, xcb_timestamp_t time)
{
    askForWindows(folder, [time](const QStringList& names) {
        const auto display = XDisplay::ofApplication();
        const auto windows = display ? windowsNamed(names, *display) : QList<quint32>();
        if (!windows.isEmpty() && !windows.contains(display->activeWindow()))
            display->activateAsOf(time, windows.first());
    });
}

void ifSelectingMovesNobody(const QString& folder, const std::function<void()>& task)
{
    // Otherwise the task is dropped, not put off, and the caller isn't told.
    askForWindows(folder, [task](const QStringList& names) {
        if (isLatestInUse(names))
            task();
    });
}
