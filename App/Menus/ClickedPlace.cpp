/*
 * Answers what lies under a clicked point from a copy of the window list, the active window and
 * the screen area, all taken in the constructor. Because of that copy the answers agree with each
 * other, even when windows move meanwhile. The public questions rest on one lookup: the first
 * listed window whose bounds contain the point. Where there is no list, the active window is all
 * there is to go by.
 */
#include "App/Menus/ClickedPlace.h"

#include "Platform/Desktop/Programs/FileManagerProgram.h"

#include <algorithm>

using Kind = DesktopWindows::Window::Kind;

ClickedPlace::ClickedPlace(const QPoint& point)
    : m_point(point)
    , m_isVisible(DesktopWindows::shared().isInVisibleArea(point))
    , m_windows(DesktopWindows::shared().visibleWindows())
    , m_active(DesktopWindows::shared().activeWindow())
{
}

bool ClickedPlace::isFinderFrontmost() const
{
    const auto windows = m_windows.value_or(QList<DesktopWindows::Window>());
    // With no active window, the absence of ordinary windows decides; an empty or missing list
    // therefore gives true.
    if (!m_active)
        return std::ranges::none_of(
            windows, [](const auto& window) { return window.kind == Kind::Ordinary; });
    // The active window has to be in the list to count. When it is known but the list is missing,
    // the answer is false.
    const auto window = std::ranges::find(windows, *m_active, &DesktopWindows::Window::id);
    return window != windows.end()
        && (window->kind == Kind::Desktop || FileManagerProgram::shared().owns(*window));
}

bool ClickedPlace::isInFinderWindow() const
{
    if (!m_isVisible)
        return false;
    return m_windows ? clickedFinderWindow().has_value() : isFinderFrontmost();
}

bool ClickedPlace::isOnDesktop() const
{
    const auto* window = clickedWindow();
    return m_isVisible && !isInFinderWindow() && isFinderFrontmost()
        && !(window && window->kind != Kind::Desktop);
}

std::optional<DesktopWindows::WindowId> ClickedPlace::target() const
{
    if (!m_windows)
        return m_active;
    if (const auto window = clickedFinderWindow())
        return window;
    // Some desktops have one such window for each screen.
    std::optional<DesktopWindows::WindowId> desktop;
    for (const auto& window : *m_windows) {
        if (window.kind != Kind::Desktop)
            continue;
        // A desktop window under the point wins at once. Otherwise the last one listed is
        // returned, or nothing when there is none.
        if (window.bounds.contains(m_point))
            return window.id;
        desktop = window.id;
    }
    return desktop;
}

const DesktopWindows::Window* ClickedPlace::clickedWindow() const
{
    if (!m_windows)
        return nullptr;
    // The pointer leads into m_windows, so it must not outlive this object.
    const auto hit = std::ranges::find_if(
        *m_windows, [&](const auto& window) { return window.bounds.contains(m_point); });
    return hit != m_windows->end() ? &*hit : nullptr;
}

std::optional<DesktopWindows::WindowId> ClickedPlace::clickedFinderWindow() const
{
    const auto* window = clickedWindow();
    return window && FileManagerProgram::shared().owns(*window) ? std::optional(window->id)
                                                                : std::nullopt;
}
