#include "Core/UI/FileManagerMenu.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"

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
    question.ask(owner, [](int button) {
        if (button == 0)
            restart([] {});
    });
}
