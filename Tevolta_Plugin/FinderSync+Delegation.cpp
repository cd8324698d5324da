/*
 * Passes a chosen entry on to the main application, which does the work in its own process. The
 * context is copied from the host, the active window is noted, the application is started if it
 * isn't running, and then a message with all of this is sent. When the application runs in another
 * session or the message can't be passed, the user is told that the click is lost.
 */
#include "Tevolta_Plugin/FinderSync.h"

#include "Core/IPC/LostClick.h"
#include "Core/IPC/Wormhole.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/RunningApplications.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <QDir>

namespace {

const QString mainApp = "net.brenlow.Tevolta.pro";

}

void FinderSync::executeMenuItem(
    qint64 tag, bool isDirectoryShown, UserRequest::Clock::time_point clicked)
{
    // A copy, to be taken while the host is still serving the request; afterwards its context is
    // empty.
    auto context = m_host.fromFinderSelection();
    context.isDirectoryShown = isDirectoryShown;
    Log::info("[FinderSync] Delegating menu item ", tag, " to MainApp");
    delegateToMainApp(tag, context, clicked);
}

void FinderSync::delegateToMainApp(
    qint64 itemId, const MenuContext& context, UserRequest::Clock::time_point clicked)
{
    // The application may have to start first, and the user go on to another window.
    const auto display = XDisplay::open();
    // Read before the application is started, which could change the active window. It is 0 when
    // no display can be opened.
    const auto window = display ? display->activeWindow() : 0;
    if (RunningApplications::shared().isInOtherSession(mainApp)) {
        tellLostClick(
            localized("Tevolta Pro 正在您的另一个会话中运行。要在这里使用，请先在那里退出它。"));
        return;
    }
    // Returns normally even if the start fails, so the message is passed in any case.
    ensureMainAppRunning();
    // An application that is only starting takes the waiting message once it listens.
    const bool isPassed = Wormhole::shared().passMessage(
        Value::dictionary({
            { "itemId", itemId },
            { "files", context.selectedItems },
            { "currentDirectory", context.currentDirectory.value_or(QString()) },
            { "isDirectoryShown", context.isDirectoryShown },
            { "clicked", qint64(clicked.time_since_epoch().count()) },
            { "window", window },
        }),
        "menuExecute");
    if (!isPassed)
        tellLostClick(localized("无法把它交给 Tevolta Pro，磁盘可能已满。"));
}

// Four steps up lead from the extension to the application: "/opt/A/Contents/PlugIns/B/Contents"
// becomes "/opt/A".
void FinderSync::ensureMainAppRunning()
{
    auto& applications = RunningApplications::shared();
    if (!applications.processes(mainApp).isEmpty())
        return;
    // The extension lies in the application's bundle: Contents/PlugIns/<extension>/Contents.
    const auto application = QDir::cleanPath(Bundle::main().path() + "/../../../..");
    Log::info("[FinderSync] Launching MainApp: ", application);
    try {
        applications.openInBackground(application);
    } catch (const std::exception& error) {
        Log::error("[FinderSync] ", error);
    }
}
