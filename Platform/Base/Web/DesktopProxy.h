#pragma once

#include <optional>
#include <QByteArray>
#include <QString>

/// The proxy through which the user's network settings lead to this address, such as
/// `http://127.0.0.1:8080`. Nothing where they name none, and where the environment does: the
/// library for the web reads that itself.
std::optional<QByteArray> desktopProxy(const QString& url);
