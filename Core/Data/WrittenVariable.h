#pragma once

#include <optional>
#include <QMap>
#include <QString>
#include <QStringList>

/// A variable as people write it down, or copy it from their shell's profile:
/// `export NAME="value"`.
struct WrittenVariable {
    QString name;
    QString value;
    /// The value was written with `$NAME` in it, as in `PATH=$PATH:/folder`.
    bool holdsOldValue = false;

    /// One for each variable, also where a single `export` names several.
    static QStringList lines(const QString& text);
    /// Nothing for notes and whatever else isn't one. `~`, and `$NAME` and `${NAME}` of the known
    /// ones, are replaced, but for those in single quotes. Backslashes that only the shell needs
    /// go. No other part of its language is read.
    static std::optional<WrittenVariable> read(
        const QString& line, const QMap<QString, QString>& known);
};
