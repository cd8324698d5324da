#pragma once

#include <optional>
#include <QObject>
#include <QVariant>

/// An object that every program of the user's session can call.
class SessionService : public QObject {
    Q_OBJECT

public:
    /// `name` is that of the service and of its interface.
    SessionService(QString name, QString path);

    /// Offers the object's properties and scriptable slots. False without a session bus, or when
    /// another process has the name.
    bool publish(QObject& object);
    /// Tells all who follow the object.
    void announce(const QString& property, const QVariant& value);

    /// The process that offers a service; asking starts none.
    static std::optional<qint64> process(const QString& name);
    /// Has the bus start it, and waits until it answers.
    static void start(const QString& name);
    /// Makes the bus read the files anew that say how services are started.
    static void reloadServiceFiles();

Q_SIGNALS:
    /// The session has ended.
    void closed();

private:
    QString m_name;
    QString m_path;
};
