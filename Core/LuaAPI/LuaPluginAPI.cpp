#include "Core/LuaAPI/LuaPluginAPI.h"

#include "Common/Views/KeyboardShortcut.h"
#include "Core/Logging/PluginLogger.h"
#include "Core/LuaAPI/ThreadScheduler.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Core/UI/RemoteForms.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/TaskRunner.h"
#include "Platform/Base/Values/KeyNames.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <algorithm>
#include <atomic>
#include <QKeySequence>
#include <QRegularExpression>

namespace {

qint64 nextNumber()
{
    static std::atomic<qint64> last = 0;
    return ++last;
}

/// Plugins read of taken keys in their own words: `Hotkey ["cmd"]+b already registered by plugin
/// org.example.notes`.
QString withReadableKeys(QString text)
{
    static const QRegularExpression taken(
        R"(Hotkey \[(.*)\]\+(\S+) already registered by plugin ([\w.-]+))");
    const auto found = taken.match(text);
    if (!found.hasMatch())
        return text;
    const auto plugin = Plugin::installed(found.captured(3));
    const auto key = KeyNames::key(found.captured(2));
    const auto modifiers = Outcome<quint64>::of(
        [&] { return KeyNames::modifiers(found.captured(1).remove('"').split(", ")); });
    if (!plugin || !key || !modifiers)
        return text;
    const QKeySequence keys(KeyboardShortcut(*key, modifiers.value()).keyCombination());
    return text.replace(found.captured(),
        localized("「%@」已在使用快捷键 %@。", plugin->localizedName(),
            keys.toString(QKeySequence::NativeText)));
}

/// Other languages join texts with `+`, and have no colon.
QString withHint(const QString& text)
{
    static const QRegularExpression sum("attempt to perform arithmetic on .*string value");
    if (text.contains(sum))
        return text + " (texts are joined with ..)";
    if (text.endsWith("attempt to index local 'self' (a nil value)"))
        return text + " (call it as self:name(), and pass it on as function() self:name() end)";
    return text;
}

}

std::shared_ptr<LuaPluginAPI> LuaPluginAPI::create(
    std::shared_ptr<SerialQueue> queue, QSet<QString> gatedModules)
{
    return queue->sync([&] {
        // Always a task of its own: whoever lets go last may be a function that Lua has called.
        const auto end = [queue](LuaPluginAPI* api) { queue->post([api] { delete api; }); };
        std::shared_ptr<LuaPluginAPI> api(new LuaPluginAPI(queue, std::move(gatedModules)), end);
        // The queue's thread does nothing else.
        AwaitedDialogs::setCurrent(api->m_dialogs);
        api->registerAllAPIs();
        return api;
    });
}

LuaPluginAPI::LuaPluginAPI(std::shared_ptr<SerialQueue> queue, QSet<QString> gatedModules)
    : m_number(nextNumber())
    , m_queue(std::move(queue))
    , m_gatedModules(std::move(gatedModules))
    , m_dialogs(std::make_shared<AwaitedDialogs>())
    , m_engine(std::make_shared<LuaEngine>(m_queue))
{
    m_engine->callbackFailed = [this](const LuaError& error) {
        if (m_currentPlugin)
            PluginLogger::shared().error(
                m_currentPlugin->id, "A callback failed: " + withOrigin(explained(error).text()));
    };
    m_engine->tidyingFailed = [this](const QString& reason) { noteOnce(reason); };
}

LuaPluginAPI::~LuaPluginAPI()
{
    runCleanupHandlers();
    // Closing Lua runs the plugin's finalizers, which may still look at the rest.
    m_engine.reset();
}

void LuaPluginAPI::setCurrentPlugin(const Plugin& plugin)
{
    m_currentPlugin = std::make_shared<const Plugin>(plugin);
    const auto metadata = plugin.metadata();
    m_cachedPluginMetadata = metadata ? std::make_shared<const PluginMetadata>(*metadata) : nullptr;
}

LuaError LuaPluginAPI::explained(const LuaError& error) const
{
    const QString prefix = permissionDeniedPrefix;
    if (error.reason != LuaError::ExecutionFailed)
        return error;
    if (error.detail.startsWith(prefix))
        return LuaError::permissionDenied(pluginId(), error.detail.sliced(prefix.size()));
    static const QRegularExpression nil(R"(\bnil\b)");
    if (!error.detail.contains(nil))
        return LuaError::executionFailed(withHint(withReadableKeys(error.detail)));
    std::unique_lock lock(m_endingsMutex);
    auto reason = m_helperFailure;
    lock.unlock();
    // It may use what a refused function was to give, perhaps in `onLoad`.
    if (const auto missing = missingPermission(); missing && reason.isEmpty())
        reason = textOfMissing(*missing);
    return LuaError::executionFailed(
        reason.isEmpty() ? withHint(error.detail) : error.detail + "\n\n" + reason);
}

QString LuaPluginAPI::withOrigin(const QString& failure) const
{
    return failure == m_failure ? m_failureOrigin + ": " + failure : failure;
}

void LuaPluginAPI::noteHelperFailure(const QString& reason)
{
    std::scoped_lock lock(m_endingsMutex);
    m_helperFailure = reason;
}

bool LuaPluginAPI::isSwitchedOff() const
{
    const auto plugin = Plugin::installed(pluginId());
    return m_isUninstalled || (plugin && !plugin->enabled);
}

std::shared_ptr<LuaPluginAPI> LuaPluginAPI::keptAfterUpdate()
{
    if (m_engine->stage() != LuaEngine::Stage::Over)
        return {};
    const auto plugin = Plugin::installed(pluginId());
    return plugin && plugin->enabled ? weak_from_this().lock() : nullptr;
}

std::optional<LuaError> LuaPluginAPI::interruption() const
{
    if (!m_engine->isAskedToEnd() || isSwitchedOff() || !Plugin::installed(pluginId()))
        return std::nullopt;
    return LuaError::executionFailed(localized("插件在此期间被更新或重新启动，因此操作没有完成。"));
}

void LuaPluginAPI::showFailure(const LuaError& error)
{
    // Forms that stay open over an update call it when all else is over.
    const bool isEnding
        = (m_isGoing || m_engine->isAskedToEnd()) && m_engine->stage() != LuaEngine::Stage::Over;
    const auto failure = isEnding ? interruption() : explained(error);
    if (!m_currentPlugin || !failure)
        return;
    constexpr int mostAtOnce = 10;
    auto text = failure->text();
    std::unique_lock lock(m_endingsMutex);
    // A shortcut that is held fails again and again.
    if (m_shownFailures.size() >= mostAtOnce && !m_shownFailures.contains(text))
        text = localized("其他失败记录在插件的日志中。");
    const bool isFirst = m_shownFailures.isEmpty();
    if (!m_shownFailures.contains(text))
        m_shownFailures.append(text);
    lock.unlock();
    if (isFirst)
        return showFailures({ text });
    // The message that people have to read before may lie behind what they work with.
    MainQueue::post([] {
        if (UserRequest::isAwaited())
            DesktopWindows::afterMenus([] { Alert::bringOpenToFront(Alert::Which::WithoutOwner); });
    });
}

void LuaPluginAPI::showFailures(const QStringList& texts)
{
    const Alert alert {
        .message = localized("「%@」执行失败", m_currentPlugin->localizedName()),
        .detail = texts.join("\n\n"),
        .style = Alert::Style::Critical,
    };
    const auto wereRead = [weak = weak_from_this(), count = texts.size()](int) {
        const auto api = weak.lock();
        if (!api)
            return;
        std::unique_lock lock(api->m_endingsMutex);
        api->m_shownFailures.remove(0, count);
        const auto others = api->m_shownFailures;
        lock.unlock();
        if (!others.isEmpty())
            api->showFailures(others);
    };
    MainQueue::post([=] { DesktopWindows::afterMenus([=] { alert.ask(nullptr, wereRead); }); });
}

bool LuaPluginAPI::wasAnswered() const { return m_dialogs->lastEnd() > m_engine->lastEntry(); }

bool LuaPluginAPI::wasWatched() const
{
    return wasAnswered() || m_lastProgress > m_engine->lastEntry();
}

void LuaPluginAPI::tellWhoeverWaits(
    const LuaError& error, const QString& loadedForm, bool isAwaited)
{
    if (RemoteForms::shared().endLoading(loadedForm) || isAwaited)
        showFailure(error);
}

void LuaPluginAPI::postForUser(std::function<void()> task, ProgressPanel::Cancelling cancelling)
{
    constexpr auto longestSilence = std::chrono::seconds(2);
    auto waiting = std::make_shared<ProgressPanel>(
        m_currentPlugin ? m_currentPlugin->localizedName() : QString(),
        localized("正在等待插件完成其他工作…"), longestSilence, ProgressPanel::OnCancel(),
        cancelling);
    m_queue->post([task = std::move(task), waiting = std::move(waiting)]() mutable {
        const bool isWanted = !waiting->isCancelled();
        waiting.reset();
        if (isWanted)
            task();
    });
}

QString LuaPluginAPI::pluginId() const { return m_currentPlugin ? m_currentPlugin->id : QString(); }

void LuaPluginAPI::setLocalization(std::shared_ptr<const PluginLocalization> localization)
{
    m_localization = std::move(localization);
}

QString LuaPluginAPI::translated(const QString& text) const
{
    return m_localization ? m_localization->interpolate(text) : text;
}

void LuaPluginAPI::setContext(QStringList selectedFiles, QString currentDirectory)
{
    m_selectedFiles = std::move(selectedFiles);
    m_currentDirectory = std::move(currentDirectory);
}

void LuaPluginAPI::setRefusedPermissions(QSet<QString> permissions)
{
    m_refusedInRun = std::move(permissions);
}

void LuaPluginAPI::addCleanupHandler(std::function<void()> handler)
{
    std::scoped_lock lock(m_endingsMutex);
    m_cleanupHandlers.push_back({ std::move(handler), m_modulePermission });
}

void LuaPluginAPI::addRunEnding(std::function<void()> ending, const std::weak_ptr<void>& opened)
{
    std::scoped_lock lock(m_endingsMutex);
    if (!m_runEndings)
        return;
    m_runEndings->push_back(std::move(ending));
    m_opened.push_back(opened);
}

void LuaPluginAPI::addUndo(const QString& name, const std::function<void()>& undo)
{
    if (const auto task = threadScheduler().runningTask())
        task->undos[name] = undo;
    else
        m_engine->addUndo(undo);
}

void LuaPluginAPI::runCleanupHandlers()
{
    if (!m_queue->isCurrent()) {
        m_queue->post([weak = weak_from_this()] {
            if (const auto api = weak.lock())
                api->runCleanupHandlers();
        });
        return;
    }
    std::unique_lock lock(m_endingsMutex);
    const auto handlers = m_cleanupHandlers;
    lock.unlock();
    for (const auto& handler : handlers)
        runTask(handler.run);
}

void LuaPluginAPI::endWithdrawn()
{
    std::unique_lock lock(m_endingsMutex);
    const auto handlers = m_cleanupHandlers;
    lock.unlock();
    for (const auto& [run, permission] : handlers) {
        // These hold what people have entered, and go with the plugin.
        const bool isKept = permission == "webview" || permission == "database";
        if (permission && !isKept && !isAllowed(*permission))
            runTask(run);
    }
}

void LuaPluginAPI::beginRun()
{
    // It has waited for another function until a new version took over.
    if (m_engine->isLockedOut())
        m_wasCutShort = true;
    m_wasCancelled = false;
    m_newestFunctionBeforeRun = m_engine->newestKeptFunction();
    std::scoped_lock lock(m_endingsMutex);
    m_runEndings.emplace();
    m_toldInRun.clear();
    m_opened.clear();
    m_helperFailure.clear();
}

void LuaPluginAPI::endRun()
{
    std::scoped_lock lock(m_endingsMutex);
    m_runEndings.reset();
}

bool LuaPluginAPI::hasRunLeftWork()
{
    if (m_engine->newestKeptFunction() > m_newestFunctionBeforeRun
        || threadScheduler().activeCount() > 0)
        return true;
    std::scoped_lock lock(m_endingsMutex);
    return !std::ranges::all_of(m_opened, &std::weak_ptr<void>::expired);
}

void LuaPluginAPI::closeAllProgresses()
{
    std::unique_lock lock(m_endingsMutex);
    if (!m_runEndings)
        return;
    const auto endings = std::exchange(*m_runEndings, {});
    lock.unlock();
    for (const auto& ending : endings)
        runTask(ending);
}

QString LuaPluginAPI::withoutPrivateParts(QString text)
{
    const auto address = text.indexOf("://");
    if (address < 0)
        return text;
    const auto end = text.endsWith(')') ? text.size() - 1 : text.size();
    const auto host = address + 3;
    const auto endOf = [&](const char* marks) {
        const auto found = std::find_if(text.cbegin() + host, text.cbegin() + end,
            [marks](QChar character) { return QString(marks).contains(character); });
        return found - text.cbegin();
    };
    const auto query = endOf("?#");
    const auto user = text.lastIndexOf('@', endOf("/?#") - 1);
    text.remove(query, end - query);
    if (user >= host)
        text.remove(host, user + 1 - host);
    return text;
}

void LuaPluginAPI::logTimeout(std::chrono::milliseconds timeout, const QString& context)
{
    Log::error("[LuaPluginAPI] Operation timed out after ",
        std::chrono::duration_cast<std::chrono::seconds>(timeout).count(),
        "s: ", withoutPrivateParts(context));
}
