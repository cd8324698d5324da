/*
 * Keeps the hotkeys of plugins and posts a notification when one is pressed. The registrations may
 * be changed from several threads and are guarded by m_hotkeyLock, while the key monitor is set up
 * and taken down on the main queue. Registering asks for the monitor, and removing the last hotkey
 * asks for its end. Each press the monitor reports is compared with a copy of the registrations.
 */
#include "Core/Data/Notifications.h"
#include "Core/UI/MainAppService.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/KeyNames.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Devices/PrivacyState.h"

namespace {

// The names "cmd" and "shift" give ["cmd", "shift"].
QString quoted(const QStringList& names)
{
    return names.isEmpty() ? "[]" : "[\"" + names.join("\", \"") + "\"]";
}

AppError failure(const QString& text) { return { "MainAppService", 0, text }; }

/// On other systems these carry "fn" by themselves, so plugins name it with them.
bool impliesFunctionModifier(KeyCodes::Code key)
{
    constexpr KeyCodes::Code firstOfThem = 96;
    return key >= firstOfThem;
}

}

QString MainAppService::registerGlobalHotkey(
    const QString& key, const QStringList& modifiers, const QString& pluginId)
{
    Log::info("[MainAppService] registerGlobalHotkey: ", quoted(modifiers), "+", key,
        " for plugin ", pluginId);
    const auto keyCode = KeyNames::key(key);
    if (!keyCode)
        throw failure("Unknown key: " + key);
    if (!PrivacyState::shared().accessibility().value()) {
        throw failure("Accessibility permission required. Open System Preferences > Privacy & "
                      "Security > Accessibility");
    }
    // "fn" is dropped before the comparison and before storing. Such a key with "fn" and the same
    // key without it are thus one hotkey, and both match a press that does not report "fn".
    auto flags = KeyNames::modifiers(modifiers);
    if (impliesFunctionModifier(*keyCode))
        flags &= ~KeyNames::functionModifier;
    if (flags & KeyNames::functionModifier)
        Log::warning("[MainAppService] No keyboard here tells of fn, which ", key, " waits for");

    const auto id = "hk_" + uniqueId().left(8);
    {
        // Search and insertion share one lock; otherwise two threads could both find the
        // combination free and both take it. The lock is also released when the search throws.
        std::scoped_lock lock(m_hotkeyLock);
        for (const auto& taken : std::as_const(m_hotkeyRegistrations)) {
            // A disabled hotkey does not block its combination for others.
            if (taken.enabled && taken.keyCode == *keyCode && taken.modifierFlags == flags) {
                throw failure("Hotkey " + quoted(modifiers) + '+' + key
                    + " already registered by plugin " + taken.pluginId);
            }
        }
        m_hotkeyRegistrations.insert(id,
            { .key = key,
                .modifiers = modifiers,
                .pluginId = pluginId,
                .keyCode = *keyCode,
                .modifierFlags = flags });
    }
    // Posted for every registration; when the monitor already runs, the call does nothing.
    MainQueue::post([this] { setupEventMonitors(); });
    return id;
}

bool MainAppService::unregisterGlobalHotkey(const QString& hotkeyId)
{
    Log::debug("[MainAppService] unregisterGlobalHotkey: ", hotkeyId);
    std::scoped_lock lock(m_hotkeyLock);
    if (m_hotkeyRegistrations.remove(hotkeyId) == 0)
        return false;
    // Only asks for the end. The monitor belongs to the main queue, and the map is looked at again
    // there.
    if (m_hotkeyRegistrations.isEmpty())
        MainQueue::post([this] { teardownEventMonitors(); });
    return true;
}

void MainAppService::unregisterAllGlobalHotkeys(const QString& pluginId)
{
    Log::info("[MainAppService] unregisterAllGlobalHotkeys: ", pluginId);
    std::scoped_lock lock(m_hotkeyLock);
    // Hotkeys of other plugins stay, and the monitor stays with them.
    m_hotkeyRegistrations.removeIf([&](const auto& entry) { return entry->pluginId == pluginId; });
    if (m_hotkeyRegistrations.isEmpty())
        MainQueue::post([this] { teardownEventMonitors(); });
}

bool MainAppService::setGlobalHotkeyEnabled(const QString& hotkeyId, bool enabled)
{
    Log::debug("[MainAppService] setGlobalHotkeyEnabled: ", hotkeyId, " = ", int(enabled));
    std::scoped_lock lock(m_hotkeyLock);
    const auto registration = m_hotkeyRegistrations.find(hotkeyId);
    if (registration == m_hotkeyRegistrations.end())
        return false;
    // Disabled hotkeys remain registered, so they keep the monitor running.
    registration->enabled = enabled;
    return true;
}

void MainAppService::setupEventMonitors()
{
    if (m_keyMonitor)
        return;
    m_keyMonitor = KeyMonitor::shared().start(
        [this](const KeyMonitor::Press& press) { handleHotkeyEvent(press); });
    Log::info("[MainAppService] Global hotkey event monitors installed");
}

// Suppose the last hotkey is removed and a new one added before this runs. The map is no longer
// empty, so the monitor stays, and the setup posted for the new hotkey finds it in place.
void MainAppService::teardownEventMonitors()
{
    {
        // Another hotkey may have come since this was asked for.
        std::scoped_lock lock(m_hotkeyLock);
        if (!m_hotkeyRegistrations.isEmpty())
            return;
    }
    // Emptied before disposal, so a second call finds nothing to dispose of and a later setup
    // starts a new monitor.
    if (const auto monitor = std::exchange(m_keyMonitor, std::nullopt))
        monitor->dispose();
    Log::info("[MainAppService] Global hotkey event monitors removed");
}

void MainAppService::handleHotkeyEvent(const KeyMonitor::Press& press)
{
    if (press.isCapsLockOn)
        return;
    QMap<QString, HotkeyRegistration> fired;
    {
        std::scoped_lock lock(m_hotkeyLock);
        // Copied so that the lock is free again before anything is posted: a receiver that
        // registers or removes a hotkey needs it. Filtering the copy leaves the registrations as
        // they are.
        fired = m_hotkeyRegistrations;
    }
    fired.removeIf([&](const auto& entry) {
        // The modifiers must be the same, not merely included: a hotkey on Ctrl+K stays quiet for
        // Ctrl+Shift+K.
        return !entry->enabled || entry->keyCode != press.key
            || entry->modifierFlags != press.modifiers;
    });
    for (auto entry = fired.cbegin(); entry != fired.cend(); ++entry) {
        Log::debug("[MainAppService] Hotkey fired: ", entry.key(), " (", quoted(entry->modifiers),
            "+", entry->key, ")");
        DistributedNotificationCenter::shared().post(Notifications::hotkeyFired,
            Value::dictionary({ { "hotkeyId", entry.key() }, { "pluginId", entry->pluginId } }));
    }
}
