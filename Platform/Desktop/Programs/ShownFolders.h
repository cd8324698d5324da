#pragma once

#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <QDBusMessage>
#include <QSet>

/// The folders in these windows of the file manager, by address, the one used last first. Some tell
/// those of their processes also under Wayland, which names no windows. Waits for the answer, so
/// never on the main thread.
QStringList shownFolders(
    const QList<DesktopWindows::Window>& windows, const QSet<qint64>& processes);

/// Is this folder in sight in the window? A list of found files shows none. Nothing when the file
/// manager doesn't tell. Waits, too.
std::optional<bool> isFolderShown(const QString& folder, const DesktopWindows::Window& window);

/// Asks the running file manager for a property of the interface that all of them share. Only
/// Nautilus has those that tell of its windows.
QDBusMessage fileManagerQuestion(const QString& property);
