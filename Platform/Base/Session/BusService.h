#pragma once

#include "Platform/Base/Queues/Disposable.h"

#include <chrono>
#include <functional>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QMap>
#include <QVariant>

/// A service of the system or the desktop, as others reach it over a bus. Questions wait for the
/// answer, usually at most five seconds. From any thread.
class BusService {
public:
    using Interfaces = QMap<QString, QVariantMap>;
    using Objects = QMap<QDBusObjectPath, Interfaces>;

    BusService(QDBusConnection bus, QString name);

    /// Runs, or would be started by a question.
    bool isOffered() const;
    /// A question needn't wait for its start.
    bool isRunning() const;

    /// Throws what the service answers instead of values.
    QVariantList call(const QString& path, const QString& interface, const QString& method,
        const QVariantList& arguments = {},
        std::chrono::milliseconds timeLimit = std::chrono::seconds(5)) const;
    /// Nobody hears of a failure.
    void send(const QString& path, const QString& interface, const QString& method,
        const QVariantList& arguments = {}) const;
    /// Empty when the service doesn't answer.
    QVariantMap properties(const QString& path, const QString& interface) const;
    void setProperty(const QString& path, const QString& interface, const QString& property,
        const QVariant& value) const;
    /// All objects of a service that lists them.
    Objects objects() const;

    /// Calls on the main thread, also after the service has been started anew. An empty path means
    /// every object.
    using Handler = std::function<void(const QDBusMessage& signal)>;
    Disposable observe(const QString& path, const QString& interface, const QString& signal,
        Handler handler) const;
    /// After the service has gone or come.
    Disposable observeOwner(std::function<void(bool isThere)> handler) const;

private:
    QDBusMessage message(const QString& path, const QString& interface, const QString& method,
        const QVariantList& arguments) const;

    QDBusConnection m_bus;
    QString m_name;
};

/// The same for a signal that any program may send.
Disposable observeBus(QDBusConnection bus, const QString& interface, const QString& signal,
    BusService::Handler handler);
