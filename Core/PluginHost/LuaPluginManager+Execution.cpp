#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginActionDropped.h"
#include "Core/PluginHost/PluginEnvironment.h"
#include "Core/PluginHost/PluginLoad.h"
#include "Core/PluginHost/PluginLoadError.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginConsentQuestion.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Core/UI/RemoteForms.h"
#include "Core/UI/WebPages.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <QFileInfo>
#include <QScopeGuard>

bool LuaPluginManager::bringQuestionToFront(const QString& pluginId) const
{
    if (bringPluginConsentToFront(pluginId))
        return true;
    std::shared_ptr<LuaPluginAPI> loading;
    {
        std::scoped_lock lock(m_stateLock);
        if (const auto load = m_loads.find(pluginId); load != m_loads.end())
            loading = load->second->api;
    }
    if (loading)
        return loading->dialogs()->bringToFront();
    const auto loaded = environment(pluginId);
    return loaded && loaded->api().dialogs()->bringToFront();
}

Value LuaPluginManager::executePlugin(const QString& pluginId, const QString& menuId,
    const std::optional<QString>& targetedURL, const QStringList& selectedURLs,
    const QString& privilege)
{
    const auto folder = targetedURL.value_or(QString());
    // On the empty space of a folder the entry is for that.
    const auto chosen
        = selectedURLs.isEmpty() && !folder.isEmpty() ? QStringList(folder) : selectedURLs;
    refuseWhileAskingAboutOthers(pluginId, chosen);
    const bool isWaiting = bringQuestionToFront(pluginId);
    const auto click = [&] {
        std::scoped_lock lock(m_stateLock);
        const auto isSame = [&](const Click& other) {
            return other.pluginId == pluginId && other.menuId == menuId && other.files == chosen;
        };
        if (isWaiting && std::ranges::any_of(m_clicks, isSame))
            throw PluginActionDropped(pluginId);
        return m_clicks.insert(m_clicks.end(), { pluginId, menuId, chosen });
    }();
    const auto end = qScopeGuard([&] {
        std::scoped_lock lock(m_stateLock);
        m_clicks.erase(click);
    });

    const auto loadedEnvironment = [&] {
        while (true) {
            const auto load = Outcome<void>::of([&] { loadWhenMissing(pluginId); });
            // The news of an installation load the plugin anew, also when a click was quicker.
            if (const auto loaded = settledEnvironment(pluginId))
                return loaded;
            // Without a failure it has just been unloaded, to begin anew with other permissions.
            load.value();
        }
    };
    const auto asked = loadedEnvironment();
    const auto refused = preflightConsent(*asked);
    if (asked->api().lacksWhatIsAllowed() && !isInUse(*asked, 1))
        restart(pluginId, asked).wait();
    // The plugin may have been reloaded or removed while the user was thinking.
    const auto loaded = loadedEnvironment();

    const auto outcome
        = loaded->callHandlerAndWait(menuId, { selectedURLs, folder }, privilege, refused);
    if (!outcome) {
        Log::error(
            "[LuaPluginManager] executePlugin timed out: ", pluginId, " menu '", menuId, "'");
        loaded->api().closeAllProgresses();
        throw LuaError::tookTooLong("Plugin execution timed out");
    }
    if (!*outcome && loaded->api().wasCutShort()) {
        if (const auto interruption = loaded->api().interruption())
            throw *interruption;
        throw PluginActionDropped(pluginId);
    }
    // The user may have been asked meanwhile.
    loaded->api().queue()->post([this, weak = std::weak_ptr(loaded)] {
        const auto running = weak.lock();
        // All that would end, such as a timer that the action has begun.
        if (running && running->api().lacksWhatIsAllowed())
            restartWhenFree(weak, &LuaPluginAPI::hasRunLeftWork);
    });
    return outcome->value();
}

bool LuaPluginManager::wasCancelled(const QString& pluginId) const
{
    const auto loaded = environment(pluginId);
    return loaded && loaded->api().wasCancelled();
}

qsizetype LuaPluginManager::clickCount(const QString& pluginId) const
{
    std::scoped_lock lock(m_stateLock);
    return std::ranges::count(m_clicks, pluginId, &Click::pluginId);
}

void LuaPluginManager::refuseWhileAskingAboutOthers(
    const QString& pluginId, const QStringList& files) const
{
    const auto loaded = environment(pluginId);
    if (!loaded || !loaded->api().dialogs()->areOpen())
        return;
    QStringList asked;
    {
        std::scoped_lock lock(m_stateLock);
        const auto first = std::ranges::find(m_clicks, pluginId, &Click::pluginId);
        if (first != m_clicks.end())
            asked = first->files;
    }
    if (asked.isEmpty() || asked == files)
        return;
    const auto others = asked.size() > 1 ? localized("等 %d 项", asked.size()) : QString();
    const Alert message {
        .message = localized("「%@」还在等待您的回答", loaded->plugin().localizedName()),
        .detail = localized("它问的是之前选中的「%@」。请先回答，然后再选一次。",
            PlainText::name(QFileInfo(asked.first()).fileName()) + others),
    };
    message.ask();
    bringQuestionToFront(pluginId);
    throw PluginActionDropped(pluginId);
}

bool LuaPluginManager::isInUse(const PluginEnvironment& environment, qsizetype ownClicks) const
{
    const auto& id = environment.plugin().id;
    const auto& api = environment.api();
    return clickCount(id) > ownClicks || isAtWork(id) || api.dialogs()->areOpen()
        || WebPages::shared().isAnyOpen(id) || RemoteForms::shared().isAnyOpen(id);
}

QSet<QString> LuaPluginManager::preflightConsent(const PluginEnvironment& environment) const
{
    const auto& plugin = environment.plugin();
    const auto metadata = plugin.metadata();
    QStringList unanswered;
    for (const auto& name :
        metadata ? metadata->permissions.value_or(QStringList()) : QStringList()) {
        const auto permission = PluginPermissionRegistry::permissionNamed(name);
        if (permission && permission->level >= PluginPermissionLevel::Sensitive
            && !PluginConsentManager::shared().consent(plugin.id, name))
            unanswered.append(name);
    }

    // The question goes with the plugin.
    const auto isGone = [&plugin] {
        const auto now = Plugin::installed(plugin.id);
        return !now || !now->enabled;
    };
    QSet<QString> refused;
    for (const auto& name : unanswered) {
        const auto isAllowed = askForPluginConsent(plugin, name, isGone);
        if (!isAllowed)
            throw PluginActionDropped(plugin.id);
        if (!*isAllowed)
            refused.insert(name);
    }
    if (!refused.isEmpty()) {
        Log::debug("[LuaPluginManager] Preflight denied permissions for ", plugin.id, ": ",
            QStringList(refused.values()));
    }
    return refused;
}
