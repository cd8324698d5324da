#pragma once

#include <functional>
#include <QMap>
#include <QString>

/// A variable as people write it down, or copy it from their shell's profile:
/// `export NAME="value"`.
struct WrittenVariable {
    QString name;
    QString value;
    /// The value was written with `$NAME` in it, as in `PATH=$PATH:/folder`.
    bool holdsOldValue = false;

    /// Hands over one after the other, and passes over notes and whatever else isn't one. `~`, and
    /// `$NAME` and `${NAME}` of the known ones, are replaced, but for those in single quotes; which
    /// are known may change with each. `${NAME:+:$NAME}` adds to a list. Backslashes that only the
    /// shell needs go. No other part of its language is read.
    static void readAll(const QString& lines, const QMap<QString, QString>& known,
        const std::function<void(const WrittenVariable& variable)>& take);
};
