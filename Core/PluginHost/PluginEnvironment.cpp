/*
 * Loads a plugin's Lua from its folder and passes calls to it through a serial queue, so that they
 * run one after another. An API object from makeAPI() goes into load(), which runs the main script
 * and yields the environment. Later calls are lambdas posted to the queue; who needs a result
 * waits on an Answer that the lambda holds too, and after a timeout leaves the lambda to finish
 * alone. m_failure and m_hasWarnedOfUpdate are touched only inside such lambdas and need no lock,
 * while m_owesTitle is used from both sides and is atomic. Unloading tells the engine to end from
 * outside, then posts its last work behind what is queued.
 */
#include "Core/PluginHost/PluginEnvironment.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/MenuTemplate.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/Logging/PluginLogger.h"
#include "Core/Lua/LuaError.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/PluginHost/PluginActionDropped.h"
#include "Core/PluginHost/PluginBootstrap.h"
#include "Core/PluginHost/PluginFailures.h"
#include "Core/PluginHost/PluginHostLimits.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Core/UI/NotificationReplies.h"
#include "Core/UI/ProgressPanel.h"
#include "Core/UI/WebPages.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <QDirIterator>
#include <QLockFile>
#include <QScopeGuard>

using namespace std::chrono_literals;

namespace {

/// Runs code of the plugin.
template <class Work> auto runScript(const LuaPluginAPI& api, Work work)
{
    // Only a LuaError is replaced by its explained form; any other exception passes unchanged.
    try {
        return work();
    } catch (const LuaError& error) {
        throw api.explained(error);
    }
}

}

PluginEnvironment::PluginEnvironment(
    Plugin plugin, std::shared_ptr<LuaPluginAPI> api, CodeFiles files)
    : m_plugin(std::move(plugin))
    , m_api(std::move(api))
    , m_files(std::move(files))
{
}

// hasCurrentFiles() compares this map with the one taken at loading, so a file that was added,
// removed or changed makes them differ.
PluginEnvironment::CodeFiles PluginEnvironment::codeFiles(const QString& folder)
{
    // All other files may be the plugin's own notes.
    CodeFiles files;
    QDirIterator found(folder, { "*.lua", "*.json" }, QDir::Files, QDirIterator::Subdirectories);
    while (found.hasNext()) {
        const auto path = found.next();
        const auto name = path.sliced(folder.size() + 1);
        // The manifest counts only at the top: sub/plugin.json is left out, while a script counts
        // at any depth.
        if (name.endsWith(".lua") || name == "plugin.json" || name.startsWith("locales/"))
            files.insert(name, found.fileInfo().lastModified());
    }
    return files;
}

std::shared_ptr<LuaPluginAPI> PluginEnvironment::makeAPI(
    std::shared_ptr<SerialQueue> queue, const PluginMetadata& metadata)
{
    return LuaPluginAPI::create(
        std::move(queue), PluginPermissionRegistry::restrictedModules(metadata.permissions));
}

std::shared_ptr<PluginEnvironment> PluginEnvironment::load(
    std::shared_ptr<LuaPluginAPI> api, const Plugin& plugin, const PluginMetadata& metadata)
{
    // First of all: what changes meanwhile is loaded anew later.
    auto files = codeFiles(plugin.installPath);
    api->setCurrentPlugin(plugin);
    // Only an action asks again for what the user has refused.
    api->setRefusedPermissions(PluginConsentManager::shared().refused(plugin.id));
    // Has to come before the bootstrap, whose name, author and description go through
    // translated().
    if (PluginLocalization::exists(plugin.installPath)) {
        api->setLocalization(
            std::make_shared<PluginLocalization>(plugin.installPath, metadata.locale));
    }
    const PluginBootstrap bootstrap {
        .id = plugin.id,
        .name = api->translated(metadata.name),
        .version = plugin.version,
        .author = api->translated(metadata.author.value_or(QString())),
        .description = api->translated(metadata.description.value_or(QString())),
        .folder = plugin.installPath,
        .mainScript = plugin.installPath + '/' + metadata.mainScript(),
    };
    // No environment exists yet that could be unloaded, so a failure has to be cleaned up here
    // before it goes on to the caller.
    try {
        runScript(*api, [&] { bootstrap.run(api->engine()); });
    } catch (...) {
        // The main script may have started timers and the like before it failed.
        api->runCleanupHandlers();
        throw;
    }

    // make_shared can't reach the private constructor. A shared_ptr must own the object, because
    // post() calls shared_from_this().
    const std::shared_ptr<PluginEnvironment> environment(
        new PluginEnvironment(plugin, api, std::move(files)));
    for (const auto& menuTemplate : MenuTemplateManager::shared().fetchPlugin(plugin.id))
        environment->m_menuItems.append(LuaPluginMenuItem(*menuTemplate));
    return environment;
}

// The lambda holds a shared_ptr to the environment, which therefore lives until the work has run,
// even if its owner has let go of it meanwhile.
void PluginEnvironment::post(std::function<void(PluginEnvironment&)> work)
{
    m_api->queue()->post([self = shared_from_this(), work = std::move(work)] { work(*self); });
}

bool PluginEnvironment::postAndWait(
    std::chrono::milliseconds limit, std::function<void(PluginEnvironment&)> work)
{
    // The work has its own copy, so it can still give its answer when the caller has long stopped
    // waiting.
    const Answer<bool> end;
    post([end, work = std::move(work)](PluginEnvironment& environment) {
        work(environment);
        end.give(true);
    });
    return end.wait(limit).has_value();
}

// Anything but a plain true counts as no, and so does an error in the lookup; callers then skip
// the method without a message.
bool PluginEnvironment::hasMethod(const char* name)
{
    try {
        return m_api->engine().call("__hasMethod", { name }) == Value(true);
    } catch (const AppError&) {
        return false;
    }
}

void PluginEnvironment::postOnLoad()
{
    post([](PluginEnvironment& environment) {
        const auto& id = environment.m_plugin.id;
        if (!environment.hasMethod("onLoad"))
            return;
        try {
            runScript(*environment.m_api,
                [&] { environment.m_api->engine().execute("return _PluginInstance:onLoad()"); });
            Log::debug("[LuaPluginManager] Plugin ", id, " onLoad() called");
        } catch (const AppError& error) {
            Log::error("[LuaPluginManager] Plugin ", id, " onLoad() failed: ", error);
            PluginLogger::shared().problem(
                id, "onLoad() failed: " + environment.m_api->withOrigin(error.text()));
            // Kept for postTellingOfFailure(), which shows it later. PluginFailures hears of it
            // only when the plugin wasn't being ended, since the ending itself may be what made it
            // fail.
            environment.m_failure = localized("它的脚本出错了：%@", error.text());
            if (!environment.m_api->engine().isAskedToEnd())
                PluginFailures::note(id, environment.m_failure);
        }
    });
}

// Works only when posted after postOnLoad() and postNotedUpdate(), as the queue keeps the order.
void PluginEnvironment::postTellingOfFailure(Occasion occasion)
{
    post([occasion](PluginEnvironment& environment) {
        // Taken out even when the checks below keep it from being shown, so that one failure is
        // never told twice.
        const auto failure = std::exchange(environment.m_failure, {});
        // One that is being unloaded may fail for that reason.
        if (failure.isEmpty() || environment.m_api->engine().isAskedToEnd())
            return;
        if (occasion == Occasion::Start && environment.m_api->missingPermission())
            return;
        NotificationReplies::shared().show(
            localized("「%@」执行失败", environment.m_plugin.localizedName()), failure);
    });
}

void PluginEnvironment::postNotedUpdate()
{
    post([](PluginEnvironment& environment) {
        try {
            environment.finishNotedUpdate();
        } catch (const LuaError& error) {
            // A failure of onLoad came first and may be the cause of this one, so its text stays.
            if (environment.m_failure.isEmpty())
                environment.m_failure = error.text();
        }
    });
}

// The noted update is forgotten only after onUpdate has succeeded or the plugin turned out to have
// no such method. Every other way out leaves the note, and the next call tries again.
void PluginEnvironment::finishNotedUpdate()
{
    const auto& id = m_plugin.id;
    // Then the next one hears of it.
    if (m_api->engine().isAskedToEnd() || !Plugin::notedUpdate(id))
        return;
    // Two processes at once would spoil what it has stored.
    QLockFile turn(AppPaths::container() + "/update-" + id + ".lock");
    // With zero, age alone never makes the lock stale, so an onUpdate that takes long keeps its
    // turn.
    turn.setStaleLockTime(0ms);
    // Doesn't wait: another process is at it, which is no failure, and the caller goes on.
    if (!turn.tryLock(0ms))
        return;
    // The other may be done by now.
    const auto oldVersion = Plugin::notedUpdate(id);
    // The other process forgets the note before it releases the lock, so with the lock in hand
    // this second look is final.
    if (!oldVersion)
        return;
    const auto update = callLifecycle("onUpdate", { *oldVersion });
    if (!update)
        throw LuaError::executionFailed(localized("插件的更新没有完成：%@", update.errorText()));
    Plugin::forgetUpdate(id, m_plugin.version);
}

// Reports a failure in its result instead of throwing it. A plugin without the method counts as a
// success.
Outcome<void> PluginEnvironment::callLifecycle(const QString& method, const QStringList& arguments)
{
    const auto& id = m_plugin.id;
    // For a last question.
    m_api->dialogs()->welcome();
    if (!hasMethod(method.toUtf8().constData()))
        return {};
    try {
        // The method's name goes first, then its arguments: onUpdate with the old version 1.2
        // becomes { "onUpdate", "1.2" }.
        Value::List values { method };
        for (const auto& argument : arguments)
            values.append(argument);
        runScript(*m_api, [&] { m_api->engine().call("__callLifecycle", values); });
        Log::info("[LuaPluginManager] Plugin ", id, " ", method, "() called");
        return {};
    } catch (const AppError& error) {
        Log::error("[LuaPluginManager] Plugin ", id, " ", method, "() failed: ", error);
        PluginLogger::shared().problem(
            id, method + "() failed: " + m_api->withOrigin(error.text()));
        return std::current_exception();
    }
}

// For onUninstall, what is running is told to end here on the caller's thread; posted, the request
// would itself wait behind the busy function.
void PluginEnvironment::callLifecycleAndWait(const QString& method, const QStringList& arguments)
{
    const bool isUninstallation = method == "onUninstall";
    if (isUninstallation) {
        m_api->noteUninstallation();
        // A function that sleeps would take the time of onUninstall.
        m_api->engine().askToEnd();
        m_api->endQuestions();
    }
    const auto call = [method, arguments, isUninstallation](PluginEnvironment& environment) {
        auto& engine = environment.m_api->engine();
        if (isUninstallation)
            engine.setStage(LuaEngine::Stage::Uninstallation);
        // The outcome is only logged. As callLifecycle() returns failures of the plugin instead of
        // throwing them, the stage is set back after those too.
        environment.callLifecycle(method, arguments);
        engine.setStage(LuaEngine::Stage::Usual);
    };
    if (!postAndWait(PluginHostLimits::lifecycle, call))
        Log::error(
            "[LuaPluginManager] Plugin ", m_plugin.id, " ", method, "() timed out, but goes on");
}

// Questions are ended before the wait. The cleanup handlers run in any case: after onUnload, after
// its failure, and when it is left out.
void PluginEnvironment::unloadAndWait()
{
    const auto unload = [](PluginEnvironment& environment) {
        const auto& id = environment.m_plugin.id;
        environment.m_api->dialogs()->welcome();
        if (environment.m_api->engine().isLockedOut()) {
            PluginLogger::shared().problem(
                id, "onUnload() isn't called: a function ran on until the plugin was loaded anew");
        } else if (environment.hasMethod("onUnload")) {
            try {
                environment.m_api->engine().execute("return _PluginInstance:onUnload()");
                Log::info("[LuaPluginManager] Plugin ", id, " onUnload() called");
            } catch (const AppError& error) {
                Log::error("[LuaPluginManager] Error calling onUnload for ", id, ": ", error);
                PluginLogger::shared().problem(
                    id, "onUnload() failed: " + environment.m_api->withOrigin(error.text()));
            }
        }
        environment.m_api->runCleanupHandlers();
        Log::info("[LuaPluginManager] Plugin environment cleanup complete: ", id);
    };
    // While it waited for an answer, its shortcuts would keep the new version from taking them.
    m_api->endQuestions();
    if (!endAndWait(unload))
        tellThatItRunsOn(m_plugin);
    Log::info("[LuaPluginManager] Plugin environment unloaded: ", m_plugin.id);
}

void PluginEnvironment::tellThatItRunsOn(const Plugin& plugin)
{
    NotificationReplies::shared().show(localized("插件「%@」仍在运行", plugin.localizedName()),
        localized("如果电脑因此变慢，请重新启动 Tevolta Pro。"));
}

void PluginEnvironment::tellThatItFailed(const Plugin& plugin, const QString& explanation)
{
    PluginFailures::note(plugin.id, explanation);
    NotificationReplies::shared().show(
        localized("无法加载插件「%@」", plugin.localizedName()), explanation);
}

// Doesn't call onUnload, and the user isn't told when the plugin runs on.
void PluginEnvironment::cleanUpAndWait()
{
    endAndWait([](PluginEnvironment& environment) { environment.m_api->runCleanupHandlers(); });
}

// Begin and end are separate answers, so that time spent on earlier work isn't taken from the last
// work. Begin is given when its turn comes, end when it is done.
bool PluginEnvironment::endAndWait(std::function<void(PluginEnvironment&)> work)
{
    // Has to come from the caller's thread, since the posted work can't start before the running
    // function has ended.
    m_api->engine().askToEnd();
    const Answer<bool> begin;
    const Answer<bool> end;
    post([begin, end, work = std::move(work)](PluginEnvironment& environment) {
        environment.m_api->engine().setStage(LuaEngine::Stage::Last);
        begin.give(true);
        work(environment);
        environment.m_api->engine().setStage(LuaEngine::Stage::Over);
        end.give(true);
    });
    const bool hasEnded = endsInTime({ begin, end });
    // A busy one may save something when it has long been uninstalled.
    post([](PluginEnvironment& environment) {
        PluginManager::removeDataOfUninstalled(environment.m_plugin.id);
    });
    return hasEnded;
}

// A stage that hangs gets two rounds. If onUnload never returns, it is told to end after 5 s, and
// after 10 s the result is false. The events must come in the order in which they happen.
bool PluginEnvironment::endsInTime(const QList<Answer<bool>>& events)
{
    auto& engine = m_api->engine();
    // Outlives the single event: a stage that was told to end while the begin was awaited gets no
    // further round at the end.
    auto ended = LuaEngine::Stage::None;
    for (const auto& event : events) {
        auto running = engine.stage();
        while (!event.wait(PluginHostLimits::lifecycle)) {
            // What has begun meanwhile has as much time.
            if (std::exchange(running, engine.stage()) != running)
                continue;
            // Reached when a whole wait has passed within one stage.
            Log::error("[LuaPluginManager] Plugin ", m_plugin.id, " unload timed out after 5s");
            // One with a last question ends with the answer.
            if (m_api->dialogs()->areOpen())
                return true;
            engine.askToEnd(running);
            // This stage has had its second round already.
            if (ended == running)
                return false;
            engine.endWithNextCall(running);
            ended = running;
        }
    }
    return true;
}

// The flag belongs to the plugin, not to the entry: while one title is owed, its other entries get
// their defaults at once too.
QString PluginEnvironment::dynamicTitleAndWait(
    const QString& menuId, const QString& defaultTitle, const Selection& selection)
{
    // A plugin that still owes an answer isn't asked again: menus wait for it only once.
    if (m_owesTitle.exchange(true))
        return defaultTitle;
    const Answer<QString> title;
    post([title, menuId, defaultTitle, selection](PluginEnvironment& environment) {
        const auto& id = environment.m_plugin.id;
        environment.m_api->setContext(selection.files, selection.currentDirectory);
        // A question would close the menu, which waits for the title.
        environment.m_api->setMayAsk(false);
        // Questions are allowed again however the work ends, or later actions couldn't ask.
        const auto end = qScopeGuard([&] { environment.m_api->setMayAsk(true); });
        auto shown = defaultTitle;
        try {
            const auto answer = environment.m_api->engine().call("__getMenuTitle", { menuId });
            // Null means no title of its own and passes silently. A value that is neither text nor
            // null is noted, and an empty text is ignored; all three leave the default.
            const auto text = answer.text();
            if (!text && !answer.isNull())
                environment.m_api->noteOnce("getMenuTitle() has to return a text");
            if (text && !text->isEmpty()) {
                shown = *text;
                Log::debug("[LuaPluginManager] Plugin ", id, " menu '", menuId,
                    "' dynamicTitle = ", shown);
            }
        } catch (const AppError& error) {
            Log::error("[LuaPluginManager] Error getting dynamic title for ", id, " menu '", menuId,
                "': ", error);
            PluginLogger::shared().problem(
                id, "getMenuTitle() failed: " + environment.m_api->withOrigin(error.text()));
        }
        // Cleared before the answer is given, or a caller who asks for the next title at once
        // would still find it set. After a timeout, only this late end makes the plugin askable
        // again.
        environment.m_owesTitle = false;
        title.give(shown);
    });
    const auto answer = title.wait(OperationTimeout::dynamicTitle);
    if (!answer) {
        Log::error("[LuaPluginManager] getDynamicMenuTitle timed out for plugin ", m_plugin.id,
            " menu '", menuId, "', using default title");
    }
    return answer.value_or(defaultTitle);
}

// Waits in steps of a second, to look after the panel and the dialogs in between. Seconds with an
// open dialog aren't counted, so a question may stay as long as the person likes.
bool PluginEnvironment::awaitTurn(const Answer<bool>& begin) const
{
    std::optional<ProgressPanel> panel;
    for (auto waited = 0ms; waited < OperationTimeout::pluginExecution;) {
        if (begin.wait(1s))
            return true;
        // Then the plugin waits for the person, who sees its question.
        if (m_api->dialogs()->areOpen()) {
            panel.reset();
            continue;
        }
        waited += 1s;
        if (!panel)
            panel.emplace(m_plugin.localizedName(), localized("正在等待插件完成其他工作…"), 1s);
        // The exception also destroys the caller's click, by which the queued work sees that it
        // isn't wanted any more.
        if (panel->isCancelled())
            throw PluginActionDropped(m_plugin.id);
        // An open page of the plugin starts the count anew, so the limit runs in full once more.
        if (waited >= OperationTimeout::pluginExecution
            && WebPages::shared().isAnyOpen(m_plugin.id))
            waited = 0ms;
    }
    return false;
}

// Waits twice, each time with the full limit: first for the plugin's turn, then for the outcome.
// If the first runs out, the handler is never called; if the second does, it goes on and its
// outcome is lost.
std::optional<Outcome<Value>> PluginEnvironment::callHandlerAndWait(const QString& menuId,
    const Selection& selection, const QString& privilege, const QSet<QString>& refusedPermissions)
{
    const Answer<Outcome<Value>> outcome;
    const Answer<bool> begin;
    // Who has taken the click back, or was told that it failed, expects no more of it.
    const auto click = std::make_shared<bool>();
    // Holds the click only weakly. The one strong pointer is in the caller's frame, so it expires
    // when the caller returns or throws; a strong copy here would keep every dropped click alive.
    post([=, click = std::weak_ptr(click)](PluginEnvironment& environment) {
        if (click.expired())
            return;
        begin.give(true);
        auto& api = *environment.m_api;
        const PluginWork work(api.dialogs(), &environment.m_plugin);
        api.setContext(selection.files, selection.currentDirectory);
        api.setRefusedPermissions(refusedPermissions);
        // It may have lacked a permission, for which it can ask now.
        const auto update = Outcome<void>::of([&] { environment.finishNotedUpdate(); });
        // Only the first failed update stops an action. With the next click the update is tried
        // again, and if it fails again the handler runs all the same.
        const bool isWarning = !update && !std::exchange(environment.m_hasWarnedOfUpdate, true);
        // Set after the update, so onUpdate doesn't run with the privilege meant for this action.
        api.setPrivilege(privilege);
        api.beginRun();
        // Failures are caught in the result, so that the privilege and the refusals below are
        // always set back.
        const auto result = Outcome<Value>::of([&] {
            // The action would take what is stored in its old form for missing, and add to it. But
            // an update that never succeeds must not take the plugin away.
            if (isWarning) {
                throw LuaError::executionFailed(update.errorText() + "\n\n"
                    + localized("再次选择时它仍会运行，但可能找不到以前保存的内容。"));
            }
            return runScript(api, [&] { return api.engine().call("__callHandler", { menuId }); });
        });
        // Timers and other callbacks that come later have no part in it.
        api.setPrivilege("normal");
        api.setRefusedPermissions(PluginConsentManager::shared().refused(environment.m_plugin.id));
        if (result) {
            Log::info("[LuaPluginManager] Plugin ", environment.m_plugin.id, " menu '", menuId,
                "' executed successfully");
        } else {
            PluginLogger::shared().problem(environment.m_plugin.id,
                "Menu '" + menuId + "' failed: " + api.withOrigin(result.errorText()));
            // A handler that broke off can't close them itself any more.
            api.closeAllProgresses();
        }
        // Before the outcome is given, so that who waits for it finds the run ended.
        api.endRun();
        outcome.give(result);
    });
    if (!awaitTurn(begin))
        return std::nullopt;
    // Who has gone for lunch finds the form as it was.
    for (auto work = 0ms; work < OperationTimeout::pluginExecution;) {
        if (const auto known = outcome.wait(1s))
            return known;
        if (m_api->dialogs()->areOpen())
            continue;
        work += 1s;
        // Somebody may still write in the page whose closing the function waits for.
        if (work >= OperationTimeout::pluginExecution && WebPages::shared().isAnyOpen(m_plugin.id))
            work = 0ms;
    }
    return std::nullopt;
}
