#pragma once

#include <QDBusMessage>

/// Our library in Thunar, as the session's bus knows it.
namespace ThunarLibrary {

inline const QString service = QStringLiteral("org.xfce.FileManager");

/// Nobody answers it where the library isn't loaded.
inline QDBusMessage question(const QString& method)
{
    auto question = QDBusMessage::createMethodCall(
        service, "/net/brenlow/Tevolta/pro/Thunar", "net.brenlow.Tevolta.pro.Thunar", method);
    question.setAutoStartService(false);
    return question;
}

}
