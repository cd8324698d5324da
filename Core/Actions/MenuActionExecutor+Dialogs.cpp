#include "Core/Actions/MenuActionExecutor.h"

#include "Core/Actions/Consequence.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/OutputView.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/Logging/LogManager.h"
#include "Core/Logging/PluginLogger.h"
#include "Core/Logging/ScriptLogger.h"
#include "Core/Lua/LuaError.h"
#include "Core/PluginHost/PluginBootstrap.h"
#include "Core/PluginHost/PluginLoadError.h"
#include "Core/Plugins/Plugin.h"
#include "Core/UI/ApplicationShell.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Devices/SoundPlayer.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

namespace {

const auto defaultSound = QStringLiteral("Glass.aiff");

/// Whoever has chosen another application or title wouldn't find that there.
bool isInLibrary(const MenuItem& item)
{
    const auto original
        = item.templateId ? MenuTemplateManager::shared().fetch(*item.templateId) : nullptr;
    return original && original->actionTarget == item.actionTarget && original->title == item.title;
}

/// Work may end at any time. From any thread.
void askAfterMenus(const Alert& alert, const Alert::Completion& completion)
{
    MainQueue::post([=] { DesktopWindows::afterMenus([=] { alert.ask(nullptr, completion); }); });
}

/// The log that tells most about this failure comes first.
void revealLog(const std::optional<QString>& logPath)
{
    for (const auto& path : { logPath, LogManager::shared().currentLogFilePath() }) {
        if (path && Files::exists(*path)) {
            Workspace::shared().reveal({ *path });
            return;
        }
    }
    Workspace::shared().open(AppPaths::logsDirectory());
}

}

void MenuActionExecutor::confirmExecution(const MenuItem& item,
    const std::optional<MenuContext>& context, std::function<void(bool isConfirmed)> completion)
{
    const auto items = context ? context->selectedItems : QStringList();
    const bool losesItems = isPermanentDeletion(item);
    auto detail = consequence(item, items.size());
    if (losesItems && !items.isEmpty())
        detail += "\n\n" + whichItems(items);
    if (item.execPrivilege == ExecPrivilege::root)
        detail += (detail.isEmpty() ? "" : "\n") + localized("（以管理员身份执行）");
    const Alert question {
        .message = localized("确定要执行「%@」吗？", displayTitle(item)),
        .detail = detail,
        .style = Alert::Style::Warning,
        .buttons = { localized("执行"), localized("取消") },
        .warnsOfLoss = losesItems,
    };
    question.ask(
        nullptr, [completion = std::move(completion)](int button) { completion(button == 0); });
}

void MenuActionExecutor::showAppNotFoundDialog(const MenuItem& item, const QString& appName)
{
    MainQueue::post([item, appName] {
        const Alert question {
            .message = localized("未找到应用：%@", appName),
            .detail = isInLibrary(item)
                ? localized("它可能已经被删除，或者移到了别处。可以把「%@」从菜单中移除，"
                            "以后需要时再从模板库拖回来。",
                    displayTitle(item))
                : localized("它可能已经被删除，或者移到了别处。可以把「%@」从菜单中移除。",
                    displayTitle(item)),
            .style = Alert::Style::Warning,
            .buttons = { localized("从菜单中移除"), localized("保留") },
            .dismissingButton = 1,
            .warnsOfLoss = true,
        };
        question.ask(nullptr, [item, appName](int button) {
            auto* shell = ApplicationShell::current();
            if (button != 0 || !item.id || !shell)
                return;
            shell->removeMenuItem(item);
            Log::info("[MenuActionExecutor] Removed menu item ", *item.id,
                " whose app is missing: ", appName);
        });
    });
}

void MenuActionExecutor::presentError(const std::exception_ptr& error, const MenuItem& item)
{
    const auto actionError = errorAs<MenuActionError>(error);
    const auto output = actionError ? actionError->output : std::nullopt;

    std::optional<QString> logPath;
    if (item.pluginId)
        logPath = PluginLogger::shared().logFilePath(*item.pluginId);
    else if (item.actionType == ActionType::script)
        logPath = ScriptLogger::shared().logFilePath(item.title);
    showErrorDialog(displayTitle(item), error, output, logPath);
}

void MenuActionExecutor::showErrorDialog(const QString& title, const std::exception_ptr& error,
    const std::optional<QString>& output, const std::optional<QString>& logPath)
{
    Alert alert {
        .message = localized("「%@」执行失败", title),
        .detail = errorText(error),
        .style = Alert::Style::Critical,
        .buttons = { localized("好"), localized("查看日志") },
        .dismissingButton = 0,
    };
    const auto luaError = errorAs<LuaError>(error);
    if (luaError && luaError->reason == LuaError::PermissionDenied) {
        alert.message = localized("插件权限不足");
        alert.detail = localized("插件 %@ 缺少 \"%@\" 权限声明，无法执行。请联系插件开发者更新 "
                                 "plugin.json 中的 permissions 字段。",
            luaError->pluginId, luaError->detail);
    }
    if (luaError && PluginBootstrap::isMissingEntry(luaError->detail))
        alert.detail = localized("已安装的插件版本没有这项功能。您可以把它从菜单中移除。");
    if (luaError && luaError->reason == LuaError::MemoryFull) {
        alert.message = localized("插件已停止");
        alert.detail
            = localized("它的内存已经用完。请在插件管理器中先禁用它，再重新启用，然后重试。");
    }
    if (luaError && luaError->reason == LuaError::TookTooLong) {
        alert.message = localized("插件已停止");
        alert.detail = localized("它运行了太久。请选择较少的文件再试一次，或联系插件的开发者。");
    }
    if (const auto loadError = errorAs<PluginLoadError>(error)) {
        const auto plugin = Plugin::installed(loadError->pluginId);
        alert.message = localized(
            "无法加载插件「%@」", plugin ? plugin->localizedName() : loadError->pluginId);
        alert.detail = loadError->explanation();
    }
    if (output)
        attachOutputView(alert, *output, localized("… 输出已截断，点击「查看日志」查看完整内容"));
    askAfterMenus(alert, [logPath](int button) {
        if (button == 1)
            revealLog(logPath);
    });
}

void MenuActionExecutor::showResultDialog(const QString& title, const QString& output)
{
    const auto fullOutput = isOutputCut(output) ? writeFullOutput(output) : std::nullopt;
    Alert alert {
        .message = title,
        .detail = localized("执行完成"),
        .buttons = { localized("好") },
        .dismissingButton = 0,
    };
    if (fullOutput)
        alert.buttons.append(localized("查看完整输出"));
    attachOutputView(alert, output,
        fullOutput ? localized("… 输出过长，点击「查看完整输出」查看全部")
                   : localized("… 输出过长，仅显示开头部分"));
    askAfterMenus(alert, [fullOutput](int button) {
        if (button == 1)
            Workspace::shared().open(*fullOutput);
    });
}

void MenuActionExecutor::playSound(const std::optional<QString>& soundPath)
{
    if (!MainQueue::isCurrent()) {
        MainQueue::post([this, soundPath] { playSound(soundPath); });
        return;
    }
    const auto name = soundPath && !soundPath->isEmpty() ? *soundPath : defaultSound;
    const auto userSound = AppPaths::resourcesDirectory() + "/sounds/" + name;
    const auto bundleSound = Bundle::main().resource("Sounds/" + name);
    if (Files::exists(userSound) && SoundPlayer::shared().play(userSound))
        Log::debug("[MenuActionExecutor] Playing user sound: ", name);
    else if (bundleSound && SoundPlayer::shared().play(*bundleSound))
        Log::debug("[MenuActionExecutor] Playing bundle sound: ", name);
    else
        Log::warning("[MenuActionExecutor] Sound not found: ", name);
}
