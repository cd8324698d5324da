#pragma once

#include <QString>

/// The messages between the application and the program with its web panels: dictionaries with
/// these keys.
namespace WebPanelMessage {

inline const QString kind = QStringLiteral("kind");
inline const QString panel = QStringLiteral("panel");
inline const QString text = QStringLiteral("text");
inline const QString script = QStringLiteral("script");
inline const QString error = QStringLiteral("error");
/// When the user has last asked for something, on the clock of all programs; 0 when a panel opens
/// by itself.
inline const QString requested = QStringLiteral("requested");

// To the panels.
inline const QString open = QStringLiteral("open");
inline const QString load = QStringLiteral("load");
inline const QString show = QStringLiteral("show");
inline const QString evaluate = QStringLiteral("evaluate");
inline const QString close = QStringLiteral("close");
inline const QString leave = QStringLiteral("leave");
inline const QString letUserClose = QStringLiteral("letUserClose");

// From them.
inline const QString opened = QStringLiteral("opened");
/// Its number comes with that.
inline const QString window = QStringLiteral("window");
/// Only tells when the user has asked for it, as all of these do.
inline const QString hasKeys = QStringLiteral("hasKeys");
inline const QString loaded = QStringLiteral("loaded");
inline const QString written = QStringLiteral("written");
inline const QString closed = QStringLiteral("closed");
inline const QString result = QStringLiteral("result");

}
