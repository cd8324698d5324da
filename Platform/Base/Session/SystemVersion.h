#pragma once

#include <compare>
#include <QString>

/// A version of the system's features. Menus, symbols and plugins ask for "13 or later", and
/// `running()` is the one answer for all of them.
struct SystemVersion {
    int major = 0;
    int minor = 0;
    int patch = 0;

    static constexpr SystemVersion running() { return { 14, 0, 0 }; }

    QString text() const { return QStringLiteral("%1.%2.%3").arg(major).arg(minor).arg(patch); }
    auto operator<=>(const SystemVersion&) const = default;
};
