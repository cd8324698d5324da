#include "Core/Actions/MenuActionExecutor.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/ScriptExecutor.h"
#include "Core/Actions/WorkElsewhere.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/ScriptEnvironment.h"
#include "Core/Data/ShellEnvironment.h"
#include "Core/Logging/ActionLogger.h"
#include "Core/Logging/ScriptLogger.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <QCoreApplication>
#include <QRegularExpression>

using namespace std::chrono_literals;

namespace {

/// Archivers step back over their percentages, also where no terminal reads them.
QString withoutStepsBack(const QString& output)
{
    QString text;
    text.reserve(output.size());
    const auto isLineEnd = [](QChar character) { return character == u'\n' || character == u'\r'; };
    qsizetype next = 0;
    for (const auto character : output) {
        if (character == u'\b') {
            if (next > 0 && !isLineEnd(text.at(next - 1)))
                --next;
        } else if (next < text.size() && !isLineEnd(character)) {
            text[next++] = character;
        } else {
            text.append(character);
            next = text.size();
        }
    }
    return text;
}

/// What a terminal would leave of it: no codes for colours, and only the last state of a progress
/// that writes over itself. All of them would push out of sight what follows.
QString asOnTerminal(QString output)
{
    static const QRegularExpression codes(QStringLiteral(
        R"(\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[()][0-9A-Z]))"));
    if (output.contains(u'\x1b'))
        output.remove(codes);
    if (output.contains(u'\b'))
        output = withoutStepsBack(output);
    if (!output.contains(u'\r'))
        return output;
    auto lines = output.split(u'\n');
    for (auto& line : lines) {
        while (line.endsWith(u'\r'))
            line.chop(1);
        line.remove(0, line.lastIndexOf(u'\r') + 1);
    }
    return lines.join(u'\n');
}

/// Most commands go through a link that they are given. With one in a shared folder, somebody else
/// could lead those of root anywhere.
void refuseLinksOfOthers(const MenuItem& item, const MenuContext& context)
{
    const auto items = chosenItems(context);
    QStringList ways;
    for (const auto& path : items)
        ways.append(path + "/.");
    const HeldFolders none { QStringList() };
    const auto check = [&] { none.refuseLinksOfOthers(ways); };
    waitForAnswer(item, [&] { requireOfAll(items, check); });
}

/// One run of a script item: whichever comes first, its end or the person's cancel, decides.
/// Lives on the main thread, but for the start of the script.
class ScriptAction : public std::enable_shared_from_this<ScriptAction> {
public:
    ScriptAction(MenuItem item, MenuContext context, ActionCompletion completion)
        : m_item(std::move(item))
        , m_script { m_item.scriptType, m_item.scriptContent.value_or(QString()),
            m_item.scriptEnvPath }
        , m_context(std::move(context))
        , m_completion(std::move(completion))
    {
    }

    void start()
    {
        // The look at its folder may never end, where that lies on a share that is gone.
        GlobalQueue::post([self = shared_from_this()] { self->startScript(); });
        // Most scripts end or show a window by then, and a panel would only flash up. Under Wayland
        // it can't know of the window, and should be there first, so that it lies behind.
        const std::chrono::milliseconds delay = XDisplay::hasAllWindows() ? 1s : 300ms;
        MainQueue::postAfter(delay, [self = shared_from_this()] { self->followLongRun(); });
    }

private:
    void startScript()
    {
        const auto run = ScriptExecutor::runCustomScript(m_script, m_context.currentDirectory,
            m_context.selectedItems, executeBlock(),
            [self = shared_from_this()](qint64 status, const std::optional<QString>& output) {
                MainQueue::post([self, status, output] { self->ended(status, output); });
            });
        MainQueue::post([self = shared_from_this(), run] { self->started(run); });
    }

    /// Starts the script with the privilege of its item, unless that was called off meanwhile.
    ScriptExecutor::ExecuteBlock executeBlock()
    {
        return
            [self = shared_from_this()](const QString& launchPath,
                const std::optional<QString>& workingDirectory, const QStringList& arguments, bool,
                ScriptExecutionService::Completion completion) -> std::shared_ptr<ScriptRun> {
                if (self->m_isDecided) {
                    completion(SIGTERM, std::nullopt);
                    return nullptr;
                }
                return DirectScriptExecutor::shared().execute(launchPath, workingDirectory,
                    arguments, ShellEnvironment::buildEnvironment(), self->m_item.execPrivilege,
                    std::move(completion));
            };
    }

    void started(const std::shared_ptr<ScriptRun>& run)
    {
        m_run = run;
        if (m_isDecided && m_run)
            m_run->terminate();
    }

    /// The script may have ended, and only its last words are waited for.
    bool isOver() const { return m_isDecided || (m_run && m_run->hasEnded()); }

    void followLongRun()
    {
        if (isOver())
            return;
        using Work = std::shared_ptr<WorkElsewhere>;
        inBackground(
            qApp, [title = displayTitle(m_item)] { return std::make_shared<WorkElsewhere>(title); },
            [self = shared_from_this()](const Outcome<Work>& work) {
                if (!self->m_isDecided)
                    self->m_work = work.value();
            });
        lookForWindows();
    }

    /// A panel would cover the question that the script asks, or the editor that it has opened.
    void lookForWindows()
    {
        if (isOver())
            return;
        inBackground(
            qApp, [run = m_run] { return run && showsWindow(*run); },
            [self = shared_from_this()](const Outcome<bool>& showsWindow) {
                if (self->isOver())
                    return;
                self->updatePanel(showsWindow && showsWindow.value());
                MainQueue::postAfter(1s, [self] { self->lookForWindows(); });
            });
    }

    static bool showsWindow(const ScriptRun& run)
    {
        const auto windows = DesktopWindows::shared().allWindows();
        return std::ranges::any_of(windows,
            [&](const DesktopWindows::Window& window) { return run.includes(window.process); });
    }

    void updatePanel(bool showsWindow)
    {
        // Between two questions there is no window for a moment.
        const bool hasJustShown = std::exchange(m_showsWindow, showsWindow);
        if (showsWindow)
            m_panel.reset();
        else if (!hasJustShown && !m_panel)
            m_panel.emplace(
                displayTitle(m_item), localized("正在执行…"), 0ms,
                [self = shared_from_this()] { self->cancelled(); },
                ProgressPanel::Cancelling::AskedFor);
    }

    void cancelled()
    {
        if (m_isDecided.exchange(true))
            return;
        m_panel.reset();
        // Its end may take some seconds, and whoever quits before should hear of it.
        if (!m_run || !m_run->mayOutliveThisProgram())
            m_work.reset();
        if (m_run)
            m_run->terminate();
        m_completion(Outcome<void>::failure(MenuActionError(MenuActionError::Cancelled)));
    }

    void ended(qint64 status, const std::optional<QString>& output)
    {
        m_work.reset();
        if (m_isDecided.exchange(true))
            return;
        m_panel.reset();
        // The output may be long, and it is written into a log and a file.
        GlobalQueue::post([self = shared_from_this(), status, output] {
            self->report(status, asOnTerminal(output.value_or(QString())));
        });
    }

    void report(qint64 status, const QString& output) const
    {
        writeScriptLog(status, output);
        if (status != 0) {
            return complete(
                Outcome<void>::failure(MenuActionError::scriptExecutionFailed(status, output)));
        }
        ActionLogger::shared().logSuccess(
            m_item.title, ScriptExecutor::interpreterName(m_script), m_context.selectedItems);
        if (m_item.notifyType == NotifyType::resultDialog)
            MenuActionExecutor::shared().showResultDialog(displayTitle(m_item), output);
        complete({});
    }

    void complete(const Outcome<void>& outcome) const
    {
        MainQueue::post([self = shared_from_this(), outcome] { self->m_completion(outcome); });
    }

    /// The error dialog looks the log up by the stored title. Of the environment only the item's
    /// own search path is written: the rest may hold passwords.
    void writeScriptLog(qint64 status, const std::optional<QString>& output) const
    {
        std::optional<QMap<QString, QString>> environment;
        const auto path = ScriptEnvironment(m_item.scriptEnvPath).searchPath();
        if (!path.isEmpty())
            environment = { { "PATH", path } };
        ScriptLogger::shared().log(m_item.title, ScriptExecutor::interpreterName(m_script),
            m_context.currentDirectory, m_context.selectedItems, environment, status, output);
    }

    const MenuItem m_item;
    const ScriptInfo m_script;
    const MenuContext m_context;
    const ActionCompletion m_completion;
    std::optional<ProgressPanel> m_panel;
    bool m_showsWindow = false;
    std::shared_ptr<WorkElsewhere> m_work;
    std::shared_ptr<ScriptRun> m_run;
    std::atomic<bool> m_isDecided = false;
};

}

void MenuActionExecutor::executeScriptAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    if (item.scriptContent.value_or(QString()).trimmed().isEmpty()) {
        completion(Outcome<void>::failure(
            MenuActionError(MenuActionError::MissingParameter, "script_content")));
        return;
    }
    if (item.execPrivilege != ExecPrivilege::root) {
        runScriptAction(item, context, std::move(completion));
        return;
    }
    const auto prepare = [=] {
        const auto items = chosenItems(context);
        requireHelperFor(item, items, HeldFolders(items));
        refuseLinksOfOthers(item, context);
    };
    inBackground(qApp, prepare, [=, this](const Outcome<void>& prepared) {
        prepared ? runScriptAction(item, context, completion) : completion(prepared);
    });
}

void MenuActionExecutor::runScriptAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    std::make_shared<ScriptAction>(item, context, std::move(completion))->start();
}

void MenuActionExecutor::executePluginAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    const auto missing = [&](const char* name) {
        completion(
            Outcome<void>::failure(MenuActionError(MenuActionError::MissingParameter, name)));
    };
    if (!item.pluginId)
        return missing("plugin_id");
    if (!item.pluginMenuId)
        return missing("plugin_menu_id");

    Log::debug(
        "[MenuActionExecutor] Executing plugin: ", *item.pluginId, ", menu: ", *item.pluginMenuId);
    GlobalQueue::post([item, context, completion = std::move(completion)] {
        const auto outcome = Outcome<void>::of([&] {
            if (item.execPrivilege == ExecPrivilege::root)
                refuseLinksOfOthers(item, context);
            LuaPluginManager::shared().executePlugin(*item.pluginId, *item.pluginMenuId,
                context.currentDirectory, context.selectedItems, item.execPrivilege);
        });
        if (outcome) {
            Log::info("[MenuActionExecutor] Plugin executed: ", *item.pluginId,
                ", menu: ", *item.pluginMenuId);
            ActionLogger::shared().logSuccess(
                item.title, *item.pluginId + '/' + *item.pluginMenuId, context.selectedItems);
        } else {
            Log::error("[MenuActionExecutor] Plugin execution failed: ", outcome.error());
        }
        completion(outcome);
    });
}
