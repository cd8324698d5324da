#pragma once

#include "Platform/Desktop/Input/KeyMonitor.h"

#include <mutex>
#include <QMap>

/// Shortcuts of plugins that work in every program. May be called from any thread.
class GlobalHotkeys {
public:
    static GlobalHotkeys& shared();

    /// Answers the id of the new hotkey. Each press posts `Notifications::hotkeyFired`.
    QString add(const QString& key, const QStringList& modifiers, const QString& pluginId);
    // Both are false when there is no such hotkey.
    bool remove(const QString& hotkeyId);
    bool setEnabled(const QString& hotkeyId, bool enabled);
    void removeAll(const QString& pluginId);

private:
    struct Registration {
        // As the plugin wrote them.
        QString key;
        QStringList modifiers;
        QString pluginId;
        bool enabled = true;
        KeyCodes::Code keyCode;
        quint64 modifierFlags;
    };

    GlobalHotkeys() = default;

    void setupEventMonitors();
    void teardownEventMonitors();
    void handleHotkeyEvent(const KeyMonitor::Press& press);

    std::mutex m_lock;
    QMap<QString, Registration> m_registrations;
    /// Present while there are hotkeys. Used on the main thread only.
    std::optional<Disposable> m_keyMonitor;
};
