#include "Core/Data/ShellEnvironment.h"
#include "Core/IPC/XPCConnectionManager.h"
#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/ShellAnswer.h"
#include "Core/LuaAPI/TextForm.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Processes/ShellWord.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/UniqueId.h"
#include "TevoltaHelper/Protocol/RootHelperProtocol.h"

namespace {

const auto bash = QStringLiteral("/bin/bash");

LuaResult answerOf(const ProcessResult& result)
{
    return shellAnswer(result.exitCode, result.stdout, result.stderr);
}

/// A command in the background. Whoever finishes it first, its end or `cancel`, sets the result.
class ShellTask {
public:
    static std::shared_ptr<ShellTask> start(
        const QString& command, const ShellEnvironment::Variables& environment)
    {
        const auto task = std::make_shared<ShellTask>();
        const auto process = runProcess(bash, { "-c", command }, {}, environment,
            /*echoOutput*/ true,
            [task](const ProcessResult& result) { task->finish(answerOf(result)); });
        std::scoped_lock lock(task->m_mutex);
        task->m_process = process;
        return task;
    }

    std::optional<LuaResult> result() const
    {
        std::scoped_lock lock(m_mutex);
        return m_result;
    }

    void cancel()
    {
        if (finish(shellAnswer(-1, {}, "Cancelled")))
            m_process->terminateTree();
    }

private:
    bool finish(const LuaResult& result)
    {
        std::scoped_lock lock(m_mutex);
        if (m_result)
            return false;
        m_result = result;
        return true;
    }

    mutable std::mutex m_mutex;
    std::shared_ptr<Process> m_process;
    std::optional<LuaResult> m_result;
};

HandleRegistry<ShellTask>& shellTasks()
{
    static auto* registry = new HandleRegistry<ShellTask>({ .type = "ShellTask",
        .idKey = "__task_id",
        .logTag = "[Shell]",
        .started = "Started task ",
        .stopped = {},
        .cleanedUp = {},
        .plural = "tasks" });
    return *registry;
}

/// What the plugin adds to the usual environment. A command whose variables are missing would do
/// something else: `rm -r "$FOLDER"/*`.
ShellEnvironment::Variables ownVariables(const LuaArguments& arguments)
{
    const auto options = arguments.options(1);
    const auto given = options.options("env");
    const auto& env = options.value("env");
    if (!given && !env.isNull() && env.boolean() != false)
        throw AppError("Shell", 1, "env must be a table of names and values");
    ShellEnvironment::Variables variables;
    const auto table = given.asValue().dictionary().value_or(Value::Dictionary());
    for (auto variable = table.begin(); variable != table.end(); ++variable) {
        const auto& value = variable.value();
        variables.insert(
            *variable.key().text(), value.text() ? *value.text() : Json::text(withTextKeys(value)));
    }
    return variables;
}

LuaResult executeAsUser(const QString& command, const ShellEnvironment::Variables& environment)
{
    const double limit = std::chrono::duration<double>(OperationTimeout::shellCommand).count();
    const auto result = runProcessSync(bash, { "-c", command }, {}, environment, limit);
    Log::debug("[Shell] Direct execution completed, exit: ", result.exitCode);
    return answerOf(result);
}

LuaResult executeAsRoot(const QString& command, const ShellEnvironment::Variables& environment)
{
    // The helper may answer when nobody waits any more.
    const Answer<LuaResult> answer;
    const auto unreachable = [answer](std::exception_ptr error) {
        Log::error("[Shell] RootHelper unreachable: ", errorText(error));
        answer.give(LuaResult::failure(errorText(error)));
    };
    XPCConnectionManager::shared().getHelperProxy(unreachable,
        [answer, command, environment](const Outcome<std::shared_ptr<RootHelperProtocol>>& helper) {
            if (!helper || !helper.value()) {
                const auto reason = helper ? "XPC connection failed" : helper.errorText();
                Log::error("[Shell] Failed to get RootHelper proxy: ", reason);
                answer.give(LuaResult::failure(reason));
                return;
            }
            helper.value()->launchAtPath(bash, std::nullopt, QStringList { "-c", command },
                ShellEnvironment::forRoot(environment), /*echoOutput*/ true,
                [answer](int code, const std::optional<QString>& output,
                    const std::optional<QString>& errors) {
                    Log::debug("[Shell] RootHelper execution completed, status: ", code);
                    answer.give(shellAnswer(code, output, errors));
                });
        });
    return LuaPluginAPI::operationWait(
        answer, OperationTimeout::pluginExecution, "shell.execute via RootHelper")
        .value_or(LuaResult::failure("XPC operation timed out"));
}

LuaResult execute(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [command] = arguments.all<QString>("Missing command argument");
    Log::debug("[Shell] Executing shell command");
    const auto variables = ownVariables(arguments);
    if (api.isInCoroutine()) {
        return LuaResult::request(
            "shell.execute", { { "command", command }, { "env", textTable(variables) } });
    }
    const auto environment = ShellEnvironment::buildEnvironment(variables);
    const bool isForRoot = api.currentPrivilege() == "root";
    const auto result
        = isForRoot ? executeAsRoot(command, environment) : executeAsUser(command, environment);
    const auto& answer = result.results().first();
    if (isForRoot && answer.isNull())
        api.noteHelperFailure(result.results().last()["message"].text().value_or(QString()));
    // Many a plugin doesn't look at it. The text itself may hold secrets of the command.
    if (answer["code"].wholeNumber().value_or(0) != 0
        && !answer["stderr"].text().value_or(QString()).isEmpty())
        api.noteOnce(
            "app.shell.execute: A command has failed. The “stderr” of its result says why");
    return result;
}

LuaResult start(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [command] = arguments.all<QString>("Missing command argument");
    return shellTasks().add({ api.number(), uniqueId(), api.queue() },
        ShellTask::start(command, ShellEnvironment::buildEnvironment(ownVariables(arguments))));
}

LuaResult quote(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [text] = arguments.all<QString>("Missing string argument");
    return shellWord(text);
}

LuaResult isDone(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto id = arguments.text(0);
    if (!id)
        return false;
    const auto task = shellTasks().find(api.number(), *id);
    return !task || task->result();
}

LuaResult cancel(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (const auto id = arguments.text(0)) {
        if (const auto task = shellTasks().find(api.number(), *id))
            task->cancel();
        Log::info("[Shell] Task ", *id, " cancelled");
    }
    return LuaResult::nothing();
}

/// Once; then the task is forgotten.
LuaResult result(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto id = arguments.text(0).value_or(QString());
    const auto task = shellTasks().find(api.number(), id);
    const auto result = task ? task->result() : std::nullopt;
    if (result)
        shellTasks().take(api.number(), id);
    return result.value_or(nullptr);
}

void setup(LuaPluginAPI& api)
{
    // Tasks outlive a failed menu action, so they go with the engine and its hidden functions.
    const auto end = std::make_shared<DisposeBag>();
    end->insert(Disposable([plugin = api.number()] { shellTasks().stopAll(plugin); }));
    api.registerHiddenFunctions({
        { .name = "__shell_task_isDone",
            .handler = [end](LuaPluginAPI& api,
                           const LuaArguments& arguments) { return isDone(api, arguments); } },
        { .name = "__shell_task_cancel", .handler = cancel },
        { .name = "__shell_task_result", .handler = result },
    });
    api.engine().execute(R"lua(
        __ShellTaskMT = { __index = {
            isDone = function(self) return __shell_task_isDone(self.__task_id) end,
            cancel = function(self) return __shell_task_cancel(self.__task_id) end,
            result = function(self) return __shell_task_result(self.__task_id) end,
        } }
    )lua");
}

}

const LuaAPIModule& shellModule()
{
    static const LuaAPIModule module {
        .path = "app.shell",
        .permission = "shell",
        .functions = {
            { .name = "execute", .handler = execute },
            { .name = "start", .handler = start },
            { .name = "quote", .handler = quote },
        },
        .setup = setup,
    };
    return module;
}
