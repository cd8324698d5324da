#pragma once

#include <optional>
#include <QMap>
#include <QString>

/// The environment in which scripts and commands of the user run.
class ShellEnvironment {
public:
    using Variables = QMap<QString, QString>;

    /// This process's variables, the folders where people install programs, the variables of the
    /// preferences and `extra`, in this order.
    static Variables buildEnvironment(const std::optional<Variables>& extra = std::nullopt);
    /// The same for commands that run as root. What programs store for themselves then lies in the
    /// home folder of root: among the user's own files, only root could read it.
    static Variables forRoot(Variables environment);
};
