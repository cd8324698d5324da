#include "Core/IPC/RestartOffer.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileWatcher.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/OwnProgram.h"
#include "Platform/Base/Processes/PeerProcess.h"
#include "Platform/Base/Processes/Successor.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"

#include <QCoreApplication>
#include <QFileInfo>

namespace {

// Of the main thread, as the question.
bool isOpen = false;
bool isRestarting = false;
std::function<bool()> isAtWork = [] { return false; };

void ask()
{
    if (std::exchange(isOpen, true))
        return Alert::bringOpenToFront();
    const Alert question {
        .message = localized("已经安装了新版本"),
        .detail
        = localized("重新打开 Tevolta Pro 后才会使用新版本。在那之前，有些功能可能无法使用。"),
        .buttons = { localized("重新打开"), localized("稍后") },
        .dismissingButton = 1,
    };
    question.ask(nullptr, [](int button) {
        isOpen = false;
        if (button == 0)
            RestartOffer::restart();
    });
}

/// Ending what is at work would leave half of it undone.
void startAgainWhenIdle()
{
    RunningCopies::whenDone([] {
        MainQueue::post([] {
            if (isAtWork()) {
                MainQueue::postAfter(std::chrono::seconds(1), startAgainWhenIdle);
                return;
            }
            startAfterThisProcess(Bundle::main().program());
            QCoreApplication::quit();
        });
    });
}

}

Disposable RestartOffer::follow(std::function<bool()> isAtWork)
{
    ::isAtWork = std::move(isAtWork);
    // One question for each installation, which replaces its files one after the other.
    const auto announced = std::make_shared<std::optional<FileIdentity>>();
    const auto fileChanged = [announced](const QString&, const FileWatcher::Changes&) {
        if (!isOwnProgramReplaced())
            return;
        const auto installed = FileIdentity::of(Bundle::main().program());
        if (std::exchange(*announced, installed) == installed)
            return;
        Log::info("[RestartOffer] Another version was installed");
        constexpr auto untilAllIsInPlace = std::chrono::seconds(5);
        MainQueue::postAfter(untilAllIsInPlace, [] {
            if (!isRestarting)
                ask();
        });
    };
    try {
        return FileWatcher::shared().watch(QFileInfo(Bundle::main().program()).path(), fileChanged);
    } catch (const std::exception& error) {
        Log::warning("[RestartOffer] New versions go unnoticed: ", error);
        return {};
    }
}

void RestartOffer::show() { MainQueue::post(ask); }

void RestartOffer::restart()
{
    if (!std::exchange(isRestarting, true))
        startAgainWhenIdle();
}
