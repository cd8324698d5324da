#pragma once

#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <QDBusMessage>
#include <QSet>

/// The folders in these windows of the file manager, by address, the one used last first. Some tell
/// those of their processes also under Wayland, which names no windows. Waits for the answer, so
/// never on the main thread.
QStringList shownFolders(
    const QList<DesktopWindows::Window>& windows, const QSet<qint64>& processes);

/// Asks the running file manager for the addresses of the folders in its windows. Nautilus answers.
QDBusMessage openLocationsQuestion();
/// The same for each window.
QDBusMessage openWindowsQuestion();
/// The names of the windows with this folder, by that answer. Some may have closed since.
QStringList windowsWith(const QString& folder, const QVariant& answer);
