#pragma once

#include <optional>
#include <QMap>
#include <QString>

/// Whom the installed helper serves. Kept beside it, where only root can write.
struct PermittedClients {
    /// The application's executable.
    QString application;
    /// Everybody who has authorised an installation, by number, and the home folder that the
    /// account had then: a new account may get the number of a deleted one.
    QMap<quint32, QString> users;

    void permit(quint32 user);
    bool permits(quint32 user) const;

    /// None when the record is missing or unreadable.
    static std::optional<PermittedClients> stored();
    void store() const;
};
