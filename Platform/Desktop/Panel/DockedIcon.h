#pragma once

#include "Platform/Desktop/Panel/PanelDrawing.h"
#include "Platform/Desktop/Panel/StatusIcon.h"

#include <QTimer>
#include <QWidget>
#include <xcb/xcb.h>

/// A small window with an icon and a title inside a panel. Both clicks reach it, while some panels
/// keep the right ones on icons of the usual kind to themselves. Panels that give every icon a
/// square leave no room for the title; the tool tip then begins with it.
class DockedIcon : public QWidget {
public:
    DockedIcon(PanelDrawing drawing, StatusIcon::ClickHandler clicked);

    /// Asks the panel to take the window in. Shown before that has happened, it would stay hidden.
    void dock(xcb_window_t panel);
    void setDrawing(const PanelDrawing& drawing);
    void setDescription(const QString& text);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    /// Nothing when the panel doesn't tell.
    std::optional<QColor> toldTextColor() const;
    std::optional<QColor> textColor() const;
    /// In the server's pixels.
    std::optional<QPoint> placeOfCorner() const;
    /// As it lies behind the corner of this window.
    std::optional<QColor> panelColor() const;
    void compareColors();
    /// Compares the colours once a panel that hides has come onto the screen.
    void awaitPanel();
    void updateToolTip();
    /// The panel decides. A least width of the widget would count as its size also where the panel
    /// gives it less.
    void askForWidth();
    /// With larger texts Qt enlarges all windows, but the panel gives this one no more room.
    void fitIntoPanel();

    PanelDrawing m_drawing;
    QString m_description;
    xcb_window_t m_panel = XCB_WINDOW_NONE;
    /// Would hardly be seen in the colour that the panel tells.
    bool m_isUnreadable = false;
    /// The window that lies beyond the edge of the screen.
    xcb_window_t m_hiddenPanel = XCB_WINDOW_NONE;
    QTimer m_comparison;
    StatusIcon::ClickHandler m_clicked;
};
