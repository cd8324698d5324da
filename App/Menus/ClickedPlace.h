#pragma once

#include "Platform/Desktop/Windows/DesktopWindows.h"

/// What lies under a click, as it was at one moment. The desktop is asked only once, since the
/// pointer of the whole session may be waiting.
class ClickedPlace {
public:
    explicit ClickedPlace(const QPoint& point);

    bool isFinderFrontmost() const;
    bool isInFinderWindow() const;
    /// And no window of another program lies there.
    bool isOnDesktop() const;
    /// The window that knows what is selected: the file manager's or the desktop's one.
    std::optional<DesktopWindows::WindowId> target() const;
    std::optional<DesktopWindows::WindowId> activeWindow() const { return m_active; }

private:
    const DesktopWindows::Window* clickedWindow() const;
    std::optional<DesktopWindows::WindowId> clickedFinderWindow() const;

    const QPoint m_point;
    const bool m_isVisible;
    /// Nothing when the window manager keeps no list.
    const std::optional<QList<DesktopWindows::Window>> m_windows;
    const std::optional<DesktopWindows::WindowId> m_active;
};
