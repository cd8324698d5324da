#pragma once

#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <QDBusMessage>

/// A question to our library in Thunar, which nobody answers where it isn't loaded.
QDBusMessage questionToThunar(const QString& method);

/// The folders in these windows of the file manager, by address, the one used last first. Waits for
/// the answer, so never on the main thread.
QStringList shownFolders(const QList<DesktopWindows::Window>& windows);
