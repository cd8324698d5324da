#pragma once

#include <QAbstractNativeEventFilter>
#include <QObject>
#include <xcb/xcb.h>

/// Knows which panel shows icons, also one that starts later than the program. On the main thread.
class PanelWatcher : public QObject, public QAbstractNativeEventFilter {
    Q_OBJECT

public:
    static PanelWatcher& shared();

    /// Of the docking window: four colours of three numbers each; that of texts comes first.
    static constexpr auto colorsProperty = "_NET_SYSTEM_TRAY_COLORS";

    /// The window that takes in small windows of others; none when the panel has no such place or
    /// shows icons in a better way.
    xcb_window_t dockingWindow() const;
    /// The panel asks for icons over the session's bus.
    bool asksForIcons() const { return m_asksForIcons; }

    bool nativeEventFilter(const QByteArray& type, void* message, qintptr* result) override;

Q_SIGNALS:
    void changed();
    /// A panel that takes windows in is there. Its own window may have the number of an earlier
    /// one.
    void started();
    /// A panel has taken the window in.
    void docked(quint32 window);
    /// The window has lost the panel around it.
    void undocked(quint32 window);
    /// The panel that takes windows in may have other colours now.
    void colorsChanged();
    /// This window has moved; also that of another program, when it is followed.
    void moved(quint32 window);

private Q_SLOTS:
    void askForHost();

private:
    PanelWatcher();

    bool m_asksForIcons = false;
};
