#include "Core/PluginHost/PluginUpdateChecker.h"

#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Clock.h"

#include <algorithm>

namespace {

using Updates = QList<PluginUpdateInfo>;

Updates newerVersions(const Updates& entries)
{
    Updates newer;
    std::ranges::copy_if(entries, std::back_inserter(newer), &PluginUpdateInfo::hasUpdate);
    return newer;
}

}

PluginUpdateChecker::PluginUpdateChecker(
    const PluginManager& plugins, PluginStoreService& store, Clock& clock)
    : m_plugins(plugins)
    , m_store(store)
    , m_clock(clock)
{
}

void PluginUpdateChecker::checkForUpdates(bool force, ListCompletion completion)
{
    if (!force && m_cache->lastUpdateCheck && !m_cache->cachedUpdates.isEmpty()) {
        const auto age = m_clock.now() - *m_cache->lastUpdateCheck;
        if (age < updateCheckInterval) {
            Log::info("[PluginManager] Using cached update info (checked ",
                std::chrono::duration_cast<std::chrono::seconds>(age).count(), "s ago)");
            completion(newerVersions(m_cache->cachedUpdates.values()));
            return;
        }
    }

    const auto installed
        = Outcome<QList<Plugin>>::of([&] { return m_plugins.getInstalledPlugins(); });
    if (!installed) {
        Log::error("[PluginManager] Failed to get installed plugins: ", installed.errorText());
        completion(installed.error());
        return;
    }
    if (installed.value().isEmpty()) {
        Log::info("[PluginManager] No plugins installed, skipping update check");
        completion(Updates());
        return;
    }

    Log::info("[PluginManager] Checking updates for ", installed.value().size(), " plugins");
    m_store.checkUpdates(installed.value(),
        [weak = std::weak_ptr(m_cache), &clock = m_clock, completion = std::move(completion)](
            const Outcome<Updates>& answer) {
            const auto cache = weak.lock();
            if (!cache)
                return;
            if (!answer) {
                Log::error("[PluginManager] Update check failed: ", answer.errorText());
                completion(answer);
                return;
            }
            cache->cachedUpdates.clear();
            for (const auto& entry : answer.value())
                cache->cachedUpdates.insert(entry.pluginId, entry);
            cache->lastUpdateCheck = clock.now();
            const auto newer = newerVersions(answer.value());
            Log::info("[PluginManager] Found ", newer.size(), " updates");
            completion(newer);
        });
}

void PluginUpdateChecker::checkForUpdate(const QString& id, EntryCompletion completion)
{
    using Entry = std::optional<PluginUpdateInfo>;
    const auto plugin = Outcome<Plugin>::of([&] {
        if (const auto installed = m_plugins.getPlugin(id))
            return *installed;
        throw PluginManager::makeError(localized("插件「%@」没有安装。", id));
    });
    if (!plugin) {
        completion(plugin.error());
        return;
    }
    m_store.checkUpdates({ plugin.value() },
        [id, completion = std::move(completion)](const Outcome<Updates>& answer) {
            completion(Outcome<Entry>::of([&]() -> Entry {
                const auto& entries = answer.value();
                const auto entry = std::ranges::find(entries, id, &PluginUpdateInfo::pluginId);
                return entry == entries.end() ? std::nullopt : Entry(*entry);
            }));
        });
}

std::optional<PluginUpdateInfo> PluginUpdateChecker::cachedUpdate(const QString& id) const
{
    const auto entry = m_cache->cachedUpdates.constFind(id);
    return entry == m_cache->cachedUpdates.cend() ? std::nullopt : std::optional(*entry);
}

void PluginUpdateChecker::clearUpdateCache()
{
    m_cache->cachedUpdates.clear();
    m_cache->lastUpdateCheck.reset();
    Log::info("[PluginManager] Update cache cleared");
}
