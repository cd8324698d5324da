#pragma once

#include "Platform/Desktop/Windows/DesktopWindows.h"

/// Places, minimises, raises and closes single windows of any program, in the server's pixels. From
/// any thread.
class WindowControl : public Service<WindowControl> {
public:
    using Window = DesktopWindows::Window;

    struct Facts {
        QString title;
        /// With the frame, without the shadow that some programs draw around themselves.
        QRect bounds;
        bool isMinimized = false;
        bool isFullScreen = false;
    };
    enum class Result { Done, Gone, NotPossible };

    /// Nothing when the window has gone.
    virtual std::optional<Facts> facts(const Window& window) = 0;
    /// What is left out stays. A maximised window becomes an ordinary one first. Returns when the
    /// window is there, or after half a second.
    virtual Result place(
        const Window& window, std::optional<QPoint> position, std::optional<QSize> size)
        = 0;
    virtual Result minimize(const Window& window) = 0;
    /// Shows a minimised window again, without giving it the keys.
    virtual void restore(const Window& window) = 0;
    /// In front of all others, without giving it the keys.
    virtual Result raise(const Window& window) = 0;
    /// Asks the program to close it.
    virtual Result close(const Window& window) = 0;
    /// The part of a screen that panels leave free.
    virtual QRect freeArea(const QRect& screen) = 0;

    static WindowControl& real();
};
