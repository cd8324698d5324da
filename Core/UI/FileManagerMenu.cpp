/*
 * Explains what to do where the file manager can't show the menu, and restarts the file manager
 * where it has yet to load it. `offerNeededRestart` asks whether to restart at all, and `restart`
 * asks again only if the program is still at work.
 */
#include "Core/UI/FileManagerMenu.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"

QString FileManagerMenu::wayWithoutIt()
{
    return canBeReplaced()
        ? localized("这个文件管理器不能显示 Tevolta Pro 的菜单。"
                    "要在其中使用，请到「设置 → 高级」打开「覆盖系统右键菜单」功能。")
        : localized(
            "这个文件管理器不能显示 Tevolta Pro 的菜单，Wayland 会话也不允许程序自己打开菜单。"
            "请注销并在登录界面选择 X11 会话，或使用另一个文件管理器。");
}

void FileManagerMenu::restart(std::function<void()> ended)
{
    if (!FileManagerProgram::shared().isAtWork())
        return FileManagerProgram::shared().restart(std::move(ended));
    const Alert question {
        .message = localized("文件管理器还在工作，要重新启动它吗？"),
        .detail = localized("没有完成的文件会残缺不全。"),
        .style = Alert::Style::Warning,
        .buttons = { localized("重新启动"), localized("取消") },
        .warnsOfLoss = true,
    };
    // Declining calls `ended` as well, so a caller that continues there isn't left waiting.
    question.ask(nullptr, [ended = std::move(ended)](int button) {
        if (button == 0)
            FileManagerProgram::shared().restart(ended);
        else
            ended();
    });
}

void FileManagerMenu::offerNeededRestart(QWidget* owner)
{
    if (!needsRestart())
        return;
    const Alert question {
        .message = localized("重新启动文件管理器？"),
        .detail = localized("它现在还没有这个菜单。"),
        .buttons = { localized("重新启动"), localized("以后") },
        .dismissingButton = 1,
    };
    // Nothing has to follow this restart, hence the empty function; `restart` calls what it gets
    // without testing it.
    question.ask(owner, [](int button) {
        if (button == 0)
            restart([] {});
    });
}
