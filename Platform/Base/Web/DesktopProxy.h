#pragma once

#include <optional>
#include <QByteArray>
#include <QString>
#include <QUrl>

/// The proxy through which the user's network settings lead to this address, such as
/// `http://127.0.0.1:8080`. Nothing where they name none, and where the environment does: the
/// library for the web reads that itself.
std::optional<QByteArray> desktopProxy(const QString& url);

/// What the environment names for a web socket to this address. The library for sockets doesn't
/// look there.
std::optional<QByteArray> environmentProxy(const QUrl& url);

/// A proxy would look for the service on its own machine, and read what is sent.
bool isOnThisMachine(const QUrl& url);
