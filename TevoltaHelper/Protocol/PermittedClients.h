#pragma once

#include <optional>
#include <QList>
#include <QString>

/// Whom the installed helper serves. Kept beside it, where only root can write.
struct PermittedClients {
    /// The application's executable.
    QString application;
    /// Everybody who has authorised an installation.
    QList<quint32> users;

    /// None when the record is missing or unreadable.
    static std::optional<PermittedClients> stored();
    void store() const;
};
