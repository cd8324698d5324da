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
#include "Platform/Base/Session/RunningApplications.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Platform/Desktop/Windows/WebPanels.h"

#include <algorithm>
#include <QApplication>
#include <QDialog>
#include <QFileInfo>

namespace {

// Of the main thread, as the question.
bool isOpen = false;
bool isRestarting = false;
bool isEnding = false;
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
            RestartOffer::restart(true);
    });
}

/// Opens by itself, so it must not take the keys: Return, meant for a list, would end the program.
void askInPause()
{
    DesktopWindows::afterMenus([] {
        if (isRestarting || isOpen)
            return;
        if (UserRequest::isAwaited())
            MainQueue::postAfter(std::chrono::seconds(1), askInPause);
        else
            ask();
    });
}

/// The new version comes back as this one is: with its window or without. Who waits for it sees
/// that it is there.
QStringList argumentsOfNext(bool isAwaited)
{
    const auto isOpen = [](const QWidget* window) {
        return window->isVisible() && !window->isMinimized() && window->windowType() == Qt::Window
            && !(window->windowFlags() & Qt::BypassWindowManagerHint);
    };
    if (!isAwaited && std::ranges::none_of(QApplication::topLevelWidgets(), isOpen))
        return { RunningApplications::backgroundArgument };
    const bool isInUse = QApplication::activeWindow() || isAwaited;
    return isInUse ? QStringList() : QStringList(RestartOffer::withoutKeysArgument);
}

void startAgain(bool isAwaited)
{
    if (std::exchange(isEnding, true))
        return;
    startAfterThisProcess(Bundle::main().program(), argumentsOfNext(isAwaited));
    QCoreApplication::quit();
}

bool isAnythingAtWork() { return RunningCopies::exist() || isAtWork(); }

/// The next keys would go to another program, and could delete a file there.
bool isUserAtWork()
{
    constexpr auto longestThought = std::chrono::minutes(1);
    const auto* window = QApplication::activeWindow();
    return window && !qobject_cast<const QDialog*>(window) && UserRequest::pause() < longestThought;
}

/// Ending what is at work would leave half of it undone.
void startAgainWhenIdle(bool hasBeenIdle = false)
{
    const bool isIdle = !isAnythingAtWork() && !RestartOffer::isAnyDialogOpen() && !isUserAtWork();
    // The outcome of what has just ended may still be on its way. Who has just closed that waits
    // for nothing more.
    if (isIdle && hasBeenIdle)
        return startAgain(false);
    MainQueue::postAfter(std::chrono::seconds(1), [isIdle] { startAgainWhenIdle(isIdle); });
}

/// It may take hours, or never end.
void tellOfWork()
{
    if (std::exchange(isOpen, true))
        return Alert::bringOpenToFront();
    const Alert question {
        .message = localized("Tevolta Pro 稍后会重新打开"),
        .detail
        = localized("还有工作在进行。它完成后，程序会自动重新打开。现在就重新打开可能会中断它。"),
        .buttons = { localized("现在重新打开"), localized("等待") },
        .dismissingButton = 1,
        .warnsOfLoss = true,
    };
    question.ask(nullptr, [](int button) {
        isOpen = false;
        if (button == 0)
            startAgain(true);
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
        MainQueue::postAfter(untilAllIsInPlace, askInPause);
    };
    try {
        return FileWatcher::shared().watch(QFileInfo(Bundle::main().program()).path(), fileChanged);
    } catch (const std::exception& error) {
        Log::warning("[RestartOffer] New versions go unnoticed: ", error);
        return {};
    }
}

void RestartOffer::show() { MainQueue::post(ask); }

void RestartOffer::restart(bool isAwaited)
{
    const bool isWaiting = std::exchange(isRestarting, true);
    if (!isAnythingAtWork())
        return startAgain(isAwaited);
    tellOfWork();
    if (!isWaiting)
        startAgainWhenIdle();
}

bool RestartOffer::isAnyDialogOpen()
{
    const auto count
        = std::ranges::count_if(QApplication::topLevelWidgets(), [](const QWidget* window) {
              return window->isVisible() && qobject_cast<const QDialog*>(window);
          });
    return count > int(isOpen) || WebPanels::shared().isAnyOpen();
}
