#include "App/AppDelegate.h"
#include "App/SecondStart.h"
#include "Core/Data/AppDatabase.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/EndProcess.h"
#include "Platform/Base/Processes/InstanceLock.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/LoginItem.h"
#include "Platform/Desktop/Input/CancelledWord.h"
#include "Platform/Desktop/Input/IBusStart.h"
#include "Platform/Desktop/Input/WordListPlace.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/DesktopScale.h"
#include "Platform/Desktop/Windows/XwaylandPreference.h"
#include "Platform/Images/Pictures.h"

#include <algorithm>
#include <cstdio>
#include <QApplication>
#include <QScopeGuard>
#include <string_view>
#include <tuple>

namespace {

int runApplication(int argc, char** argv)
{
    // Before the lock: who clicks in the file manager meanwhile doesn't wait.
    if (std::find(argv, argv + argc, std::string_view(LoginItem::launchArgument)) != argv + argc)
        awaitIBus(std::chrono::seconds(5));
    const auto lockFile = containerFolder() + "/instance.lock";
    const auto lock = InstanceLock::take(lockFile);
    if (!lock) {
        QCoreApplication application(argc, argv);
        if (!AppDelegate::isBackgroundStart(application.arguments()))
            activateRunningInstance(lockFile);
        return 0;
    }

    // Taskbars show it for several windows, and find the desktop entry by it.
    QCoreApplication::setApplicationName(Bundle::main().name());
    std::optional<DesktopScale> scale(std::in_place);
    std::optional<XwaylandPreference> platform(std::in_place);
    QApplication application(argc, argv);
    platform.reset();
    scale.reset();
    readNamesAsUtf8();
    application.setDesktopFileName("net.brenlow.Tevolta.pro");
    application.setQuitOnLastWindowClosed(false);
    application.setWindowIcon(Pictures::icon("AppIcon"));
    Appearance::shared().install();
    const WordListPlace wordListPlace;
    const CancelledWord cancelledWord;

    // Whoever copies the file after the program's end gets all changes with it.
    const auto letGoOfDatabase = qScopeGuard([] { AppDatabase::shared().closeUntilUsed(); });
    AppDelegate delegate(application.arguments());
    // From inside the event loop, so that a start that fails can end the program.
    MainQueue::post([&delegate] { delegate.applicationDidFinishLaunching(); });
    return application.exec();
}

}

int main(int argc, char** argv)
{
    // By this MATE and Cinnamon know what they have started at login. A file manager that we open
    // would say that it is us, and when its process ends, the session ends and restarts this one.
    qunsetenv("DESKTOP_AUTOSTART_ID");
    // Plugins read from it, and so do programs that they start. In a terminal they would wait for
    // an answer that nobody knows of, and the end of this program for them.
    std::ignore = std::freopen("/dev/null", "r", stdin);
    // When the desktop goes first, as at some logouts, Qt calls `exit`. That destroys the objects
    // of this thread before the static ones, which plugins still use.
    thread_local const auto endWithDesktop = qScopeGuard([] { endProcess(0); });
    endProcess(runApplication(argc, argv));
}
