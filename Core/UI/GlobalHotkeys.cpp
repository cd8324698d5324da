#include "Core/UI/GlobalHotkeys.h"

#include "Core/Data/Notifications.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/KeyNames.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Devices/PrivacyState.h"
#include "Platform/Desktop/Windows/UserRequest.h"

namespace {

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

GlobalHotkeys& GlobalHotkeys::shared()
{
    // Never destroyed: plugins may still unbind theirs while the process exits.
    static auto* hotkeys = new GlobalHotkeys;
    return *hotkeys;
}

QString GlobalHotkeys::add(
    const QString& key, const QStringList& modifiers, const QString& pluginId)
{
    Log::info("[MainAppService] registerGlobalHotkey: ", quoted(modifiers), "+", key,
        " for plugin ", pluginId);
    const auto keyCode = KeyNames::key(key);
    if (!keyCode)
        throw failure("Unknown key: " + key);
    if (!PrivacyState::shared().accessibility().value()) {
        throw failure("Accessibility permission required. "
            + localized(
                "Wayland 会话不允许程序使用其他窗口和屏幕内容。请注销，并在登录界面选择 X11 "
                "会话。"));
    }
    auto flags = KeyNames::modifiers(modifiers);
    if (impliesFunctionModifier(*keyCode))
        flags &= ~KeyNames::functionModifier;
    if (flags & KeyNames::functionModifier)
        throw failure("No keyboard here tells of fn: " + quoted(modifiers) + '+' + key);

    const auto id = "hk_" + uniqueId().left(8);
    {
        std::scoped_lock lock(m_lock);
        for (const auto& taken : std::as_const(m_registrations)) {
            if (taken.enabled && taken.keyCode == *keyCode && taken.modifierFlags == flags) {
                throw failure("Hotkey " + quoted(modifiers) + '+' + key
                    + " already registered by plugin " + taken.pluginId);
            }
        }
        m_registrations.insert(id,
            { .key = key,
                .modifiers = modifiers,
                .pluginId = pluginId,
                .keyCode = *keyCode,
                .modifierFlags = flags });
    }
    MainQueue::post([this] { setupEventMonitors(); });
    return id;
}

bool GlobalHotkeys::remove(const QString& hotkeyId)
{
    Log::debug("[MainAppService] unregisterGlobalHotkey: ", hotkeyId);
    std::scoped_lock lock(m_lock);
    if (m_registrations.remove(hotkeyId) == 0)
        return false;
    if (m_registrations.isEmpty())
        MainQueue::post([this] { teardownEventMonitors(); });
    return true;
}

void GlobalHotkeys::removeAll(const QString& pluginId)
{
    Log::info("[MainAppService] unregisterAllGlobalHotkeys: ", pluginId);
    std::scoped_lock lock(m_lock);
    m_registrations.removeIf([&](const auto& entry) { return entry->pluginId == pluginId; });
    if (m_registrations.isEmpty())
        MainQueue::post([this] { teardownEventMonitors(); });
}

bool GlobalHotkeys::setEnabled(const QString& hotkeyId, bool enabled)
{
    Log::debug("[MainAppService] setGlobalHotkeyEnabled: ", hotkeyId, " = ", int(enabled));
    std::scoped_lock lock(m_lock);
    const auto registration = m_registrations.find(hotkeyId);
    if (registration == m_registrations.end())
        return false;
    registration->enabled = enabled;
    return true;
}

void GlobalHotkeys::setupEventMonitors()
{
    if (m_keyMonitor)
        return;
    m_keyMonitor = KeyMonitor::shared().start(
        [this](const KeyMonitor::Press& press) { handleHotkeyEvent(press); });
    Log::info("[MainAppService] Global hotkey event monitors installed");
}

void GlobalHotkeys::teardownEventMonitors()
{
    {
        // Another hotkey may have come since this was asked for.
        std::scoped_lock lock(m_lock);
        if (!m_registrations.isEmpty())
            return;
    }
    if (const auto monitor = std::exchange(m_keyMonitor, std::nullopt))
        monitor->dispose();
    Log::info("[MainAppService] Global hotkey event monitors removed");
}

void GlobalHotkeys::handleHotkeyEvent(const KeyMonitor::Press& press)
{
    if (press.isCapsLockOn)
        return;
    QMap<QString, Registration> fired;
    {
        std::scoped_lock lock(m_lock);
        fired = m_registrations;
    }
    fired.removeIf([&](const auto& entry) {
        return !entry->enabled || entry->keyCode != press.key
            || entry->modifierFlags != press.modifiers;
    });
    if (!fired.isEmpty())
        UserRequest::note();
    for (auto entry = fired.cbegin(); entry != fired.cend(); ++entry) {
        Log::debug("[MainAppService] Hotkey fired: ", entry.key(), " (", quoted(entry->modifiers),
            "+", entry->key, ")");
        DistributedNotificationCenter::shared().post(Notifications::hotkeyFired,
            Value::dictionary({ { "hotkeyId", entry.key() }, { "pluginId", entry->pluginId },
                { "isRepeated", press.isRepeated } }));
    }
}
