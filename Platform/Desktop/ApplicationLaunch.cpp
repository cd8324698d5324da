/*
 * Brings up an application on a thread of the global queue and answers whether it then has a new
 * window or at least runs. `run` is content with a running instance if it can; otherwise it notes
 * the open windows and the active one, launches through Workspace or a shell, and waits for a
 * window that isn't in the note. The note must be taken before the launch, or the new window could
 * count as an old one. For a hidden or background launch, `keepBehind` then gives the keys back to
 * the window that had them.
 */
#include "Platform/Desktop/ApplicationLaunch.h"

#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Desktop/DesktopApplications.h"
#include "Platform/Desktop/LaunchNotice.h"
#include "Platform/Desktop/WindowControl.h"
#include "Platform/Desktop/Workspace.h"

#include <algorithm>
#include <QSet>
#include <thread>

namespace {

using Window = DesktopWindows::Window;

std::optional<DesktopApplication> running(const DesktopEntry& entry)
{
    for (const auto& application : DesktopApplications::shared().running()) {
        if (application.identifier == entry.shortId())
            return application;
    }
    return std::nullopt;
}

QList<Window> ordinaryWindows()
{
    auto windows = DesktopWindows::shared().allWindows().value_or(QList<Window>());
    windows.removeIf([](const Window& window) { return window.kind != Window::Kind::Ordinary; });
    return windows;
}

// A window that names its application is judged by that name alone, against the full id. Only
// without a name is its process looked up, and that is compared with the short id.
bool belongsTo(const Window& window, const DesktopEntry& entry)
{
    if (!window.application.isEmpty())
        return window.application == entry.id;
    const auto application = DesktopApplications::shared().withProcess(window.process);
    return application && application->identifier == entry.shortId();
}

/// The variables tell the process from others of the same program; only itself knows its number.
void startWithArguments(const ApplicationLaunch& launch)
{
    // `sh` fills $0, the path is $1 and the announced id $2; after `shift 2` only the command and
    // its arguments are left. `exec` keeps the process number, so $$ is also the number of the
    // program. Passed as parameters, the values are never read as shell code.
    const auto script = QStringLiteral("export GIO_LAUNCHED_DESKTOP_FILE=\"$1\""
                                       " DESKTOP_STARTUP_ID=\"$2\""
                                       " GIO_LAUNCHED_DESKTOP_FILE_PID=$$; shift 2; exec \"$@\"");
    const auto arguments = QStringList { "-c", script, "sh", launch.application.path,
        QString::fromLatin1(announceLaunch()) }
        + launch.application.command({}) + launch.arguments;
    ChildProcess::start({ .program = "/bin/sh",
                            .arguments = arguments,
                            .capturesOutput = false,
                            .leads = ChildProcess::Options::Leads::Session },
        {});
}

// Looks every 50 milliseconds for about ten seconds and blocks its thread meanwhile. Nothing means
// that no new window of this application was seen in that time.
std::optional<Window> waitForWindow(const DesktopEntry& entry, const QSet<quint32>& known)
{
    constexpr auto longestStart = std::chrono::seconds(10);
    constexpr auto pause = std::chrono::milliseconds(50);
    const auto end = std::chrono::steady_clock::now() + longestStart;
    while (std::chrono::steady_clock::now() < end) {
        for (const auto& window : ordinaryWindows()) {
            if (!known.contains(window.id) && belongsTo(window, entry))
                return window;
        }
        std::this_thread::sleep_for(pause);
    }
    return std::nullopt;
}

/// A new window often asks for the keys once more, which would also bring it back.
void keepBehind(const Window& window, const std::optional<quint32>& inUse, bool isHidden)
{
    constexpr int looks = 10;
    constexpr auto pause = std::chrono::milliseconds(50);
    auto& desktop = DesktopWindows::shared();
    auto& control = WindowControl::shared();
    // Ten looks with 50 milliseconds between them cover about half a second. It doesn't stop at
    // the first success, since the window may come forward again.
    for (int look = 0; look < looks; ++look) {
        const auto facts = control.facts(window);
        if (isHidden && facts && !facts->isMinimized)
            control.minimize(window);
        // Without an active window before the launch there is nothing to give the keys back to.
        if (inUse && desktop.activeWindow() != inUse)
            desktop.activate(*inUse);
        std::this_thread::sleep_for(pause);
    }
}

/// For one that runs already; false when it has no window to bring to the front.
bool showRunning(const ApplicationLaunch& launch, const DesktopApplication& application)
{
    auto& applications = DesktopApplications::shared();
    if (launch.isHidden)
        return applications.hide(application);
    // In the background a running application is left as it is, which counts as success.
    return launch.isInBackground || applications.activate(application);
}

bool run(const ApplicationLaunch& launch)
{
    const auto already = running(launch.application);
    // Arguments have to be handed over, so with them even a running application is started again.
    if (already && launch.arguments.isEmpty() && showRunning(launch, *already))
        return true;

    QSet<quint32> known;
    for (const auto& window : ordinaryWindows())
        known.insert(window.id);
    // Read before the launch, because the new window may become the active one.
    const auto inUse = DesktopWindows::shared().activeWindow();
    if (launch.arguments.isEmpty())
        Workspace::shared().openWith({}, launch.application.path);
    else
        startWithArguments(launch);

    const bool keepsKeys = launch.isHidden || launch.isInBackground;
    // It may show what it was handed in the window that it has.
    if (already && !keepsKeys)
        return true;
    const auto window = waitForWindow(launch.application, known);
    if (window && keepsKeys)
        keepBehind(*window, inUse, launch.isHidden);
    // A program may run without showing a window, so after the wait a running process counts too.
    return window || running(launch.application);
}

}

Answer<Outcome<bool>> ApplicationLaunch::start() const
{
    const Answer<Outcome<bool>> answer;
    // The task holds a copy of the launch, since it may run after this object is gone.
    GlobalQueue::post(
        [launch = *this, answer] { answer.give(Outcome<bool>::of([&] { return run(launch); })); });
    return answer;
}
