#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Session/DistributedNotificationCenter.h"

/// The names of the notifications that several parts of the system post or follow.
namespace Notifications {
/// Menus or preferences have changed. Goes to every process, without contents.
inline const QString settingDidChanged
    = QStringLiteral("net.brenlow.Tevolta.pro.settingDidChanged");
/// A backup has been restored. Inside the application, without contents.
inline const QString settingDidRestore
    = QStringLiteral("net.brenlow.Tevolta.pro.settingDidRestore");
/// A preference couldn't be stored, so it holds at most until the program ends. Inside the
/// application, on the main thread, with the reason as its contents.
inline const QString settingWasNotStored
    = QStringLiteral("net.brenlow.Tevolta.pro.settingWasNotStored");
/// A plugin has changed; carries a PluginChange.
inline const QString pluginDidChanged = QStringLiteral("net.brenlow.Tevolta.pro.pluginDidChanged");
/// A second start of the application asks the running one to show itself.
inline const QString activateInstance = QStringLiteral("net.brenlow.Tevolta.pro.activateInstance");
/// Its answer, without which it hangs.
inline const QString instanceActivated
    = QStringLiteral("net.brenlow.Tevolta.pro.instanceActivated");
/// Somebody pressed a plugin's hotkey. Holds `hotkeyId` and `pluginId`.
inline const QString hotkeyFired = QStringLiteral("net.brenlow.Tevolta.pro.hotkeyFired");
/// An entry of a plugin's menu in the panel has been chosen; see StatusBarItemClick for the
/// contents.
inline const QString statusBarItemClicked
    = QStringLiteral("net.brenlow.Tevolta.pro.statusBarItemClicked");
}

/// The keys in the contents of `statusBarItemClicked`. All values are texts.
namespace StatusBarItemClick {
inline const QString itemKey = QStringLiteral("statusBarItemId");
inline const QString menuItemKey = QStringLiteral("menuItemId");
/// Which of the item's menus it was: the plugin may have set another one since that opened.
inline const QString menuKey = QStringLiteral("menu");
inline const QString pluginIdKey = QStringLiteral("pluginId");
}

/// The keys and actions in the contents of `pluginDidChanged`, which PluginChange reads and writes.
namespace PluginNotification {
inline const QString actionKey = QStringLiteral("action");
inline const QString pluginIdKey = QStringLiteral("pluginId");

inline const QString install = QStringLiteral("install");
inline const QString uninstall = QStringLiteral("uninstall");
inline const QString update = QStringLiteral("update");
inline const QString enable = QStringLiteral("enable");
inline const QString disable = QStringLiteral("disable");
inline const QString sync = QStringLiteral("sync");
inline const QString repair = QStringLiteral("repair");
inline const QString policyChanged = QStringLiteral("policy_changed");
}

/// What has happened to the plugins.
struct PluginChange {
    /// One of PluginNotification; "unknown" when the sender has named none.
    QString action;
    /// Empty when it concerns no single plugin.
    std::optional<QString> pluginId = {};

    static PluginChange in(const Notification& notification);
    /// For a notification.
    Value contents() const;
};

/// Follows a distributed notification for as long as the object lives.
class DistributedNotificationObserver {
public:
    DistributedNotificationObserver(
        const QString& name, NotificationHandler handler, const QString& sender = {});
    ~DistributedNotificationObserver();
    DistributedNotificationObserver(const DistributedNotificationObserver&) = delete;
    DistributedNotificationObserver& operator=(const DistributedNotificationObserver&) = delete;

private:
    Disposable m_observation;
};

/// Notifications inside this process as a stream.
Observable<Notification> notificationStream(const QString& name);
/// Distributed ones; each subscription observes for itself.
Observable<Notification> distributedNotificationStream(
    const QString& name, const QString& sender = {});
