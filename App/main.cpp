#include "App/AppDelegate.h"
#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Processes/EndProcess.h"
#include "Platform/Base/Processes/InstanceLock.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/LoginItem.h"
#include "Platform/Desktop/Appearance.h"
#include "Platform/Images/Pictures.h"

#include <QApplication>

namespace {

int runApplication(int argc, char** argv)
{
    const auto lock = InstanceLock::take(containerFolder() + "/instance.lock");
    if (!lock) {
        QCoreApplication application(argc, argv);
        if (!application.arguments().contains(QLatin1String(LoginItem::launchArgument)))
            AppDelegate::activateRunningInstance();
        return 0;
    }

    QApplication application(argc, argv);
    application.setDesktopFileName("net.brenlow.Tevolta.pro");
    application.setQuitOnLastWindowClosed(false);
    application.setWindowIcon(Pictures::icon("AppIcon"));
    Appearance::shared().install();

    AppDelegate delegate(application.arguments());
    // From inside the event loop, so that a start that fails can end the program.
    MainQueue::post([&delegate] { delegate.applicationDidFinishLaunching(); });
    return application.exec();
}

}

int main(int argc, char** argv) { endProcess(runApplication(argc, argv)); }
