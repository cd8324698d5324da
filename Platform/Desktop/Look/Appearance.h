#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <QFont>
#include <QPalette>

/// The look of all windows: one style, the desktop's font, and colours that follow its choice of
/// light or dark. Sizes are logical pixels everywhere.
class Appearance {
public:
    static Appearance& shared();

    /// Dresses the application and follows the desktop from then on. Call once, before the first
    /// window is made.
    void install();

    ColorScheme scheme() const { return m_scheme.value(); }
    /// Changes every open window at once.
    void setScheme(ColorScheme scheme);
    /// Sends the scheme now and at each change, after the windows have their new colours.
    Observable<ColorScheme> schemes() const { return m_scheme.asObservable(); }

    static QFont font(double size = 13, QFont::Weight weight = QFont::Normal);
    /// For code and paths.
    static QFont monospacedFont(double size = 12, QFont::Weight weight = QFont::Normal);

    static QPalette palette(ColorScheme scheme);

private:
    Appearance() = default;

    Relay<ColorScheme> m_scheme { ColorScheme::Light };
};
