/*
 * Shows each item in the panel in one of two forms: a small window docked into the panel, or a
 * QSystemTrayIcon where the panel asks for icons over the bus. appear() chooses the form, and runs
 * again whenever PanelWatcher reports a change, a new panel or a lost window. The name, drawing,
 * tool tip and click handler stay in PanelIcon, so that either form can be built afresh at any
 * time. PanelIcons hands out the items and derives from the same watcher whether there is a panel
 * at all.
 */
#include "Platform/Desktop/Panel/StatusIcon.h"

#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Panel/DockedIcon.h"
#include "Platform/Desktop/Panel/PanelWatcher.h"
#include "Platform/Desktop/Windows/PointerPlace.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <QSystemTrayIcon>

namespace {

class PanelIcon : public QObject, public StatusIcon::Item {
public:
    PanelIcon(const QString& name, const QIcon& icon, const QString& toolTip,
        StatusIcon::ClickHandler clicked)
        : m_name(name)
        , m_drawing { .icon = icon }
        , m_toolTip(toolTip)
        , m_clicked(std::move(clicked))
    {
        auto& panel = PanelWatcher::shared();
        connect(&panel, &PanelWatcher::changed, this, &PanelIcon::appear);
        connect(&panel, &PanelWatcher::started, this, [this] {
            // Noted before appear(), which may replace the window. A replacement is made before
            // the old window is deleted, so the two addresses differ, and the comparison below
            // tells whether the same window is still waiting.
            const auto* waiting = m_docked && !m_docked->isVisible() ? m_docked.get() : nullptr;
            appear();
            // It may have asked a panel that has ended, or this one a moment ago. In Xfce's a
            // window that goes before its turn keeps its number taken, also for later programs.
            if (waiting && waiting == m_docked.get())
                m_docked->dock(m_panel);
        });
        connect(&panel, &PanelWatcher::docked, this, [this](quint32 window) {
            // The signal comes for other windows too, so the number is compared. Until this moment
            // the window stays hidden, which marks it as waiting.
            if (m_docked && m_docked->internalWinId() == window)
                m_docked->show();
        });
        connect(&panel, &PanelWatcher::undocked, this, [this](quint32 window) {
            if (!m_docked || m_docked->internalWinId() != window)
                return;
            // Without its panel it would lie on the desktop. It may be handling an event itself.
            m_docked->hide();
            // Releasing it empties m_docked, so appear() makes a new window if a panel is still
            // there, even one with the same number.
            m_docked.release()->deleteLater();
            appear();
        });
        appear();
    }

    void setIcon(const QIcon& icon) override
    {
        m_drawing.icon = icon;
        updateDrawing();
    }

    void setTitle(const QString& title) override
    {
        // Measuring a whole file would take seconds.
        constexpr qsizetype longestTitle = 1000;
        m_drawing.title = PlainText::shortened(title, longestTitle).replace(u'\n', u' ');
        updateDrawing();
    }

    void setToolTip(const QString& text) override
    {
        m_toolTip = text;
        if (m_docked)
            m_docked->setDescription(text);
        if (m_notifier)
            m_notifier->setToolTip(squareToolTip());
    }

private:
    // The tool tip is renewed along with the icon, because a new title may have to move into it or
    // out of it.
    void updateDrawing()
    {
        if (m_docked)
            m_docked->setDrawing(m_drawing);
        if (m_notifier) {
            m_notifier->setIcon(squareIcon());
            m_notifier->setToolTip(squareToolTip());
        }
    }

    /// These panels show square pictures only.
    QIcon squareIcon() const
    {
        if (!m_drawing.icon.isNull() || m_drawing.title.isEmpty())
            return m_drawing.icon;
        // The title alone is drawn as a picture of 22 × 4 = 88 pixels a side, so that it stays
        // sharp on dense screens. Without a colour from the panel it gets the light look with a
        // dark edge.
        constexpr int pixelsPerPoint = 4;
        return QPixmap::fromImage(m_drawing.image(squareSize, pixelsPerPoint, std::nullopt));
    }
    QString squareToolTip() const
    {
        // A title with no room in the square goes above the tool tip: "Copying 3 files" and "Click
        // to stop" become two lines. With an empty tool tip the title stands alone.
        if (m_drawing.showsTitle(squareSize))
            return m_toolTip;
        return m_toolTip.isEmpty() ? m_drawing.title : m_drawing.title + '\n' + m_toolTip;
    }

    // Keeps at most one of the two forms, and docking goes first. When there is neither kind of
    // panel, a waiting window or an existing notifier stays as it is.
    void appear()
    {
        auto& panel = PanelWatcher::shared();
        if (const auto window = panel.dockingWindow()) {
            m_notifier.reset();
            // The exchange stores the new number in each case. A panel with the number 7 after one
            // with 5 gets a new window; 7 after 7 changes nothing while m_docked is there.
            if (window != std::exchange(m_panel, window) || !m_docked)
                dock(window);
        } else if (panel.asksForIcons() && !m_notifier) {
            m_docked.reset();
            notify();
        }
    }

    void dock(xcb_window_t window)
    {
        m_docked = std::make_unique<DockedIcon>(m_drawing, m_clicked);
        m_docked->setWindowTitle(m_name);
        m_docked->setDescription(m_toolTip);
        m_docked->dock(window);
    }

    /// Qt looks for a panel once, with the first object of this class: none is made earlier.
    void notify()
    {
        m_notifier = std::make_unique<QSystemTrayIcon>(squareIcon());
        m_notifier->setToolTip(squareToolTip());
        connect(m_notifier.get(), &QSystemTrayIcon::activated, this,
            [this](QSystemTrayIcon::ActivationReason reason) {
                UserRequest::note();
                // Other reasons, such as a double or middle click, don't reach the handler.
                if (reason == QSystemTrayIcon::Trigger)
                    m_clicked(StatusIcon::Button::Left, pointerPlace());
                else if (reason == QSystemTrayIcon::Context)
                    m_clicked(StatusIcon::Button::Right, pointerPlace());
            });
        m_notifier->show();
    }

    static constexpr QSize squareSize { PanelDrawing::usualSize, PanelDrawing::usualSize };

    const QString m_name;
    PanelDrawing m_drawing;
    QString m_toolTip;
    StatusIcon::ClickHandler m_clicked;
    // The last docking window seen. It isn't cleared when the panel goes, so appear() also has to
    // check m_docked.
    xcb_window_t m_panel = XCB_WINDOW_NONE;
    std::unique_ptr<DockedIcon> m_docked;
    std::unique_ptr<QSystemTrayIcon> m_notifier;
};

class PanelIcons : public StatusIcon {
public:
    PanelIcons()
    {
        auto& panel = PanelWatcher::shared();
        // Both signals matter: the bus's answer arrives with changed(), a new docking panel with
        // started(). The panel is the context because this class is no QObject; the object itself
        // is never deleted, so the captured pointer stays valid.
        for (const auto signal : { &PanelWatcher::changed, &PanelWatcher::started })
            QObject::connect(&panel, signal, &panel, [this, &panel] {
                m_hasPanel.setValue(
                    panel.asksForIcons() || panel.dockingWindow() != XCB_WINDOW_NONE);
            });
    }

    std::unique_ptr<Item> show(const QString& name, const QIcon& icon, const QString& toolTip,
        ClickHandler clicked) override
    {
        return std::make_unique<PanelIcon>(name, icon, toolTip, std::move(clicked));
    }

    RxStateProjection<bool> hasPanel() override { return m_hasPanel.projection(); }

private:
    /// Until the first answer nobody shall be told that there is none.
    RxState<bool> m_hasPanel { true };
};

}

StatusIcon& StatusIcon::real()
{
    static auto* icons = new PanelIcons;
    return *icons;
}
