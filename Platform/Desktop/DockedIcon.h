#pragma once

#include "Platform/Desktop/StatusIcon.h"

#include <QWidget>
#include <xcb/xcb.h>

/// A small window with an icon inside a panel. Both clicks reach it, while some panels keep the
/// right ones on icons of the usual kind to themselves. Of a mask the light parts are drawn, in the
/// colour of the panel's texts.
class DockedIcon : public QWidget {
public:
    DockedIcon(const QIcon& icon, std::function<void(StatusIcon::Button)> clicked);

    /// Asks the panel to take the window in. Shown before that has happened, it would stay hidden.
    void dock(xcb_window_t panel);
    void setIcon(const QIcon& icon);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    /// Nothing when the panel doesn't tell.
    std::optional<QColor> textColor() const;

    QIcon m_icon;
    xcb_window_t m_panel = XCB_WINDOW_NONE;
    std::function<void(StatusIcon::Button)> m_clicked;
};
