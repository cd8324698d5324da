#pragma once

#include <optional>
#include <QColor>

/// How bright the desktop wants its programs.
enum class ColorScheme { Light, Dark };

/// A colour named by what it is for. Views keep the role and ask for the colour while painting;
/// one that keeps the QColor stays light when the desktop turns dark.
class SystemColor {
public:
    enum Role {
        Window,
        TextBackground,
        Label,
        SecondaryLabel,
        TertiaryLabel,
        Placeholder,
        Separator,
        Outline,
        Accent,
        Selection,
        /// Of a list that the keys don't go to.
        CalmSelection,
        Link,
        Blue,
        Red,
        Orange,
        Green,
    };

    SystemColor(Role role)
        : m_role(role)
    {
    }

    /// The same role, more or less transparent.
    SystemColor withAlpha(double alpha) const;

    /// In the scheme that the program shows now.
    QColor color() const;
    QColor color(ColorScheme scheme) const;

    bool operator==(const SystemColor&) const = default;

private:
    Role m_role;
    std::optional<double> m_alpha;
};
