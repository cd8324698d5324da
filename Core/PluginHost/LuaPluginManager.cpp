#include "Core/PluginHost/LuaPluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/VersionComparator.h"
#include "Core/Logging/PluginLogger.h"
#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/PluginHost/PluginEnvironment.h"
#include "Core/PluginHost/PluginFailures.h"
#include "Core/PluginHost/PluginHostLimits.h"
#include "Core/PluginHost/PluginLoad.h"
#include "Core/PluginHost/PluginLoadError.h"
#include "Core/PluginHost/PluginScript.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/CrashNote.h"
#include "Platform/Base/Queues/GlobalQueue.h"

using namespace std::chrono_literals;

namespace {

/// Does the work for each item, some side by side, and returns when all of it is done.
template <class Item> void forEachSideBySide(std::deque<Item> items, auto work)
{
    constexpr int atOnce = 4;
    struct State {
        std::mutex mutex;
        std::deque<Item> waiting;
        int workers;
        Answer<bool> end;
    };
    const int workers = std::min(atOnce, int(items.size()));
    if (workers == 0)
        return;
    const auto state = std::make_shared<State>();
    state->waiting = std::move(items);
    state->workers = workers;
    const auto run = [state, work] {
        std::unique_lock lock(state->mutex);
        while (!state->waiting.empty()) {
            const auto item = std::move(state->waiting.front());
            state->waiting.pop_front();
            lock.unlock();
            work(item);
            lock.lock();
        }
        if (--state->workers == 0)
            state->end.give(true);
    };
    for (int started = 0; started < workers; ++started)
        GlobalQueue::post(run);
    state->end.wait();
}

}

LuaPluginManager& LuaPluginManager::shared()
{
    // Never destroyed: plugins may still run while the process exits.
    static auto* manager = new LuaPluginManager;
    return *manager;
}

LuaPluginManager::LuaPluginManager()
{
    Log::info("[LuaPluginManager] Initializing plugin manager");
    const auto changed = [this](const Notification& notification) {
        const auto [action, pluginId] = PluginChange::in(notification);
        Log::info("[LuaPluginManager] Received plugin changed: action=", action,
            ", pluginId=", pluginId.value_or("nil"));
        std::unique_lock lock(m_stateLock);
        const bool isHosting = m_hasLoadedAll;
        lock.unlock();
        if (isHosting)
            handlePluginChanged(action, pluginId);
    };
    DistributedNotificationCenter::shared()
        .observe(Notifications::pluginDidChanged, changed)
        .disposedBy(m_disposeBag);
}

LuaPluginManager::~LuaPluginManager() = default;

QString LuaPluginManager::engineVersion() { return LuaAPIRegistry::engineVersion(); }

bool LuaPluginManager::isTooNew(const PluginMetadata& metadata)
{
    return metadata.minEngineVersion
        && VersionComparator::isLess(engineVersion(), *metadata.minEngineVersion);
}

std::shared_ptr<PluginEnvironment> LuaPluginManager::environment(const QString& pluginId) const
{
    std::scoped_lock lock(m_stateLock);
    const auto entry = m_pluginEnvironments.find(pluginId);
    return entry == m_pluginEnvironments.end() ? nullptr : entry->second;
}

std::shared_ptr<PluginEnvironment> LuaPluginManager::settledEnvironment(
    const QString& pluginId) const
{
    std::unique_lock lock(m_stateLock);
    for (auto load = m_loads.find(pluginId); load != m_loads.end(); load = m_loads.find(pluginId)) {
        const auto outcome = load->second->outcome;
        lock.unlock();
        if (!outcome.wait(PluginHostLimits::load))
            return nullptr;
        lock.lock();
    }
    const auto live = m_pluginEnvironments.find(pluginId);
    return live == m_pluginEnvironments.end() ? nullptr : live->second;
}

void LuaPluginManager::check(const Plugin& plugin, const PluginMetadata& metadata) const
{
    if (!mainScriptPath(plugin.installPath, metadata)) {
        Log::error("[LuaPluginManager] Main script not found for plugin ", plugin.id, ": ",
            plugin.installPath, "/", metadata.mainScript());
        PluginLogger::shared().problem(
            plugin.id, "Main script not found: " + metadata.mainScript());
        throw PluginLoadError(plugin.id, PluginLoadError::MainScriptMissing, metadata.mainScript());
    }
    if (!PluginSignatureVerifier::shared().canLoadPlugin(plugin.installPath)) {
        Log::error(
            "[LuaPluginManager] Plugin ", plugin.id, " signature verification failed, skipping");
        PluginLogger::shared().problem(plugin.id, "Signature verification failed");
        throw PluginLoadError(plugin.id, PluginLoadError::SignatureInvalid);
    }
}

void LuaPluginManager::loadEnabledPlugins()
{
    Log::info(
        "[LuaPluginManager] Loading enabled plugins from database (read-only), engine version: ",
        engineVersion());
    const auto plugins
        = Outcome<QList<Plugin>>::of([] { return AppDatabase::shared().read(Plugin::allEnabled); });
    if (!plugins) {
        Log::error("[LuaPluginManager] Failed to query plugins from database: ", plugins.error());
        return;
    }

    const auto noteFailure = [this](const Plugin& plugin, const PluginLoadError& error) {
        // It may run on when only its files can't be read just now.
        if (!hasEnvironment(plugin.id))
            PluginFailures::note(plugin.id, error.explanation());
    };
    std::deque<std::pair<Plugin, PluginMetadata>> candidates;
    QSet<QString> residentIds;
    int skipped = 0;
    for (const auto& plugin : plugins.value()) {
        const auto metadata = plugin.metadata();
        if (!metadata) {
            Log::error("[LuaPluginManager] Failed to load plugin.json for ", plugin.id);
            noteFailure(plugin, PluginLoadError(plugin.id, PluginLoadError::ManifestUnusable));
            continue;
        }
        if (metadata->type == "resident")
            residentIds.insert(plugin.id);
        try {
            check(plugin, *metadata);
            candidates.emplace_back(plugin, *metadata);
        } catch (const PluginLoadError& error) {
            noteFailure(plugin, error);
            skipped += error.cause == PluginLoadError::SignatureInvalid;
        }
    }

    std::atomic<int> loaded = 0;
    forEachSideBySide(std::move(candidates), [&](const auto& candidate) {
        const auto& plugin = candidate.first;
        const auto& metadata = candidate.second;
        const auto outcome = Outcome<void>::of([&] { load(plugin, metadata, Existing::Kept); });
        // Reminders would stay away, and nobody would know.
        if (!outcome)
            return tellOfFailedStart(plugin, outcome.error());
        ++loaded;
        if (const auto started = environment(plugin.id))
            started->postTellingOfFailure(PluginEnvironment::Occasion::Start);
        Log::debug("[LuaPluginManager] Loaded plugin: ", plugin.id, " (", metadata.name, " v",
            plugin.version, ")");
        std::scoped_lock lock(m_stateLock);
        m_loadedPlugins.insert_or_assign(plugin.id, plugin);
    });

    {
        std::scoped_lock lock(m_stateLock);
        m_residentPluginIds = residentIds;
    }
    Log::info("[LuaPluginManager] Loaded ", loaded.load(), " enabled plugin(s), skipped ", skipped,
        " incompatible plugin(s)");
}

bool LuaPluginManager::loadPluginEnvironment(
    const Plugin& plugin, const std::optional<PluginMetadata>& metadata)
{
    return bool(Outcome<void>::of([&] { checkAndLoad(plugin, metadata, Existing::Replaced); }));
}

void LuaPluginManager::checkAndLoad(
    const Plugin& plugin, const std::optional<PluginMetadata>& given, Existing existing)
{
    const auto metadata = given ? given : plugin.metadata();
    if (!metadata) {
        Log::error("[LuaPluginManager] Failed to load metadata for ", plugin.id);
        throw PluginLoadError(plugin.id, PluginLoadError::ManifestUnusable);
    }
    check(plugin, *metadata);
    load(plugin, *metadata, existing);
}

void LuaPluginManager::load(const Plugin& plugin, const PluginMetadata& metadata, Existing existing)
{
    if (isTooNew(metadata)) {
        Log::error("[LuaPluginManager] Plugin ", plugin.id, " requires engine ",
            *metadata.minEngineVersion, ", current is ", engineVersion());
        PluginLogger::shared().problem(plugin.id,
            "Requires engine " + *metadata.minEngineVersion + ", current is " + engineVersion());
        throw PluginLoadError(plugin.id, PluginLoadError::EngineTooOld);
    }

    std::shared_ptr<Load> load;
    std::shared_ptr<PluginEnvironment> replaced;
    bool isMine = false;
    {
        std::scoped_lock lock(m_stateLock);
        if (const auto running = m_loads.find(plugin.id); running != m_loads.end()) {
            load = running->second;
        } else {
            const auto live = m_pluginEnvironments.find(plugin.id);
            if (live != m_pluginEnvironments.end() && existing == Existing::Kept)
                return;
            if (live != m_pluginEnvironments.end()) {
                replaced = live->second;
                m_pluginEnvironments.erase(live);
                retire(replaced->api(), plugin.id);
            }
            load = std::make_shared<Load>(Load { plugin, metadata });
            m_loads.emplace(plugin.id, load);
            isMine = true;
        }
    }
    if (replaced)
        replaced->cleanUpAndWait();
    if (isMine) {
        awaitUnloading(plugin.id);
        lockOutEarlier(plugin.id);
        runLoad(load);
    }

    const auto outcome = load->outcome.wait(PluginHostLimits::load);
    if (!outcome) {
        Log::error("[LuaPluginManager] loadPluginEnvironment timed out for plugin ", plugin.id);
        throw PluginLoadError(plugin.id, PluginLoadError::TookTooLong);
    }
    outcome->value();
}

void LuaPluginManager::runLoad(const std::shared_ptr<Load>& load)
{
    const auto queue = LuaEngine::makeQueue("net.brenlow.Tevolta.lua." + load->plugin.id);
    queue->post([this, load, queue] {
        const auto& plugin = load->plugin;
        CrashNote::nameThread(plugin.id, 1min);
        const auto api = PluginEnvironment::makeAPI(queue, load->metadata);
        std::unique_lock stateLock(m_stateLock);
        load->api = api;
        const bool isWanted = !load->isVoid;
        stateLock.unlock();

        std::shared_ptr<PluginEnvironment> loaded;
        Outcome<void> outcome;
        try {
            if (isWanted)
                loaded = PluginEnvironment::load(api, plugin, load->metadata);
        } catch (const std::exception& error) {
            Log::error("[LuaPluginManager] Failed to load plugin ", plugin.id, " (v",
                plugin.version, ", script: ", load->metadata.mainScript(), "): ", error);
            PluginLogger::shared().problem(plugin.id, "Loading failed: " + errorText(error));
            outcome = Outcome<void>::failure(
                PluginLoadError(plugin.id, PluginLoadError::ScriptFailed, errorText(error)));
        }

        bool isStored = false;
        {
            std::scoped_lock lock(m_stateLock);
            load->api = nullptr;
            if (!load->isVoid) {
                m_loads.erase(plugin.id);
                const auto failure = errorAs<PluginLoadError>(outcome.error());
                PluginFailures::note(
                    plugin.id, failure ? std::optional(failure->explanation()) : std::nullopt);
                if (loaded) {
                    // Before anybody's own work for the plugin, and also when nobody waits any
                    // more.
                    loaded->postOnLoad();
                    loaded->postNotedUpdate();
                    m_pluginEnvironments.insert_or_assign(plugin.id, loaded);
                }
                isStored = loaded != nullptr;
            }
        }
        if (loaded && !isStored)
            loaded->api().runCleanupHandlers();
        // Whoever has made the load void answers for it.
        if (isStored || !outcome)
            load->outcome.give(outcome);
        load->hasEnded.give(true);
    });
}

bool LuaPluginManager::ensurePluginLoaded(const QString& pluginId)
{
    return bool(Outcome<void>::of([&] { loadWhenMissing(pluginId); }));
}

void LuaPluginManager::loadWhenMissing(const QString& pluginId)
{
    if (hasEnvironment(pluginId))
        return;
    const auto plugin = Plugin::installed(pluginId);
    if (!plugin) {
        Log::error("[LuaPluginManager] Plugin not found in database: ", pluginId);
        throw PluginLoadError(pluginId, PluginLoadError::NotInstalled);
    }
    // A menu that was opened before still has its entries.
    if (!plugin->enabled)
        throw PluginLoadError(pluginId, PluginLoadError::Disabled);
    Log::info("[LuaPluginManager] On-demand loading plugin: ", pluginId);
    checkAndLoad(*plugin, std::nullopt, Existing::Kept);
}
