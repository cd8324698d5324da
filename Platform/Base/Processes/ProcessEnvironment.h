#pragma once

#include <optional>
#include <QMap>
#include <QString>

/// The variables of this process. Reading and changing share one lock, and that of Qt, which reads
/// some for each local time: the C library has none of its own.
class ProcessEnvironment {
public:
    static QMap<QString, QString> all();
    static std::optional<QString> value(const QString& name);
    /// False when the system refuses the name.
    static bool setValue(const QString& name, const QString& value);
    static void remove(const QString& name);
};
