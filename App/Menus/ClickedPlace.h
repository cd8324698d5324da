#pragma once

#include "Platform/Desktop/Windows/DesktopWindows.h"

/// What lies under a click, as it was at one moment. The desktop is asked only once, since the
/// pointer of the whole session may be waiting.
class ClickedPlace {
public:
    explicit ClickedPlace(const QPoint& point);

    bool isFinderFrontmost() const;
    bool isInFinderWindow() const;
    /// The click counts as one on the desktop, whatever else lies there.
    bool isOnDesktop() const;
    /// The window that knows what is selected: the file manager's, or the desktop's one for a click
    /// that counts as one there.
    std::optional<DesktopWindows::WindowId> target() const;
    std::optional<DesktopWindows::WindowId> activeWindow() const { return m_active; }

private:
    std::optional<DesktopWindows::WindowId> clickedFinderWindow() const;

    const QPoint m_point;
    const bool m_isVisible;
    /// Nothing when the window manager keeps no list.
    const std::optional<QList<DesktopWindows::Window>> m_windows;
    const std::optional<DesktopWindows::WindowId> m_active;
};
