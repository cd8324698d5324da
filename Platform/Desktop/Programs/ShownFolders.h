#pragma once

#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <QDBusMessage>
#include <QSet>

/// A question to our library in Thunar, which nobody answers where it isn't loaded.
QDBusMessage questionToThunar(const QString& method);

/// The folders in these windows of the file manager, by address, the one used last first. Some tell
/// those of their processes also under Wayland, which names no windows. Waits for the answer, so
/// never on the main thread.
QStringList shownFolders(
    const QList<DesktopWindows::Window>& windows, const QSet<qint64>& processes);
