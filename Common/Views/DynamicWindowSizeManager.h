#pragma once

#include <QWidget>

/// The point of a window that stays where it is while the size changes.
enum class WindowAnchor { TopLeft, TopCenter, Center, BottomLeft };

/// A content that states its sizes. A widget that leaves the first to this class gets the size
/// that its own contents need.
class DynamicWindowSizeProvider {
public:
    virtual ~DynamicWindowSizeProvider() = default;

    virtual QSize preferredContentSize() const;
    virtual QSize minimumContentSize() const = 0;
    /// A width of QWIDGETSIZE_MAX stands for no limit.
    virtual QSize maximumContentSize() const = 0;
};

/// Fits windows to what they show. "Content" is the area below menu bar and toolbar.
class DynamicWindowSizeManager {
public:
    static void resize(QWidget& window, const QSize& contentSize, bool animated,
        WindowAnchor anchor = WindowAnchor::TopLeft);
    /// Sets the window's limits too.
    static void resize(QWidget& window, const DynamicWindowSizeProvider& provider, bool animated);
    /// Is the window still on its way?
    static bool isResizing(const QWidget& window);
};
