#include "Platform/Desktop/Programs/ApplicationLaunch.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Desktop/Programs/DesktopApplications.h"
#include "Platform/Desktop/Programs/LaunchNotice.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Platform/Desktop/Windows/WindowControl.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <QSet>
#include <QStandardPaths>
#include <thread>

namespace {

using Window = DesktopWindows::Window;

/// Each look asks for all windows.
constexpr auto betweenLooks = std::chrono::milliseconds(50);

std::optional<DesktopApplication> running(const DesktopEntry& entry)
{
    return DesktopApplications::shared().withIdentifier(entry.shortId());
}

QList<Window> ordinaryWindows()
{
    auto windows = DesktopWindows::shared().allWindows();
    windows.removeIf([](const Window& window) { return window.kind != Window::Kind::Ordinary; });
    return windows;
}

bool belongsTo(const Window& window, const DesktopEntry& entry)
{
    if (!window.application.isEmpty())
        return window.application == entry.id;
    const auto application = DesktopApplications::shared().withProcess(window.process);
    return application && application->identifier == entry.shortId();
}

/// The desktop only logs it.
void requireProgram(const DesktopEntry& entry)
{
    const auto program = entry.command({}).value(0);
    if (!program.isEmpty() && QStandardPaths::findExecutable(program).isEmpty())
        throw AppError("ApplicationLaunch", 1, localized("未找到应用：%@", program));
}

/// Flatpak hands its applications only the files that stand where their entry wants them. Options
/// would be taken for files there.
QStringList commandOf(const ApplicationLaunch& launch)
{
    const auto& arguments = launch.arguments;
    const bool areFiles = std::ranges::all_of(
        arguments, [](const QString& argument) { return argument.startsWith('/'); });
    return areFiles ? launch.application.command(arguments)
                    : launch.application.command({}) + arguments;
}

/// The variables tell the process from others of the same program; only itself knows its number.
void startWithArguments(const ApplicationLaunch& launch)
{
    const auto script = QStringLiteral("export GIO_LAUNCHED_DESKTOP_FILE=\"$1\""
                                       " DESKTOP_STARTUP_ID=\"$2\""
                                       " GIO_LAUNCHED_DESKTOP_FILE_PID=$$; shift 2; exec \"$@\"");
    const QStringList start { "-c", script, "sh", launch.application.path,
        QString::fromLatin1(announceLaunch()) };
    const auto& folder = launch.application.folder;
    ChildProcess::start(
        { .program = "/bin/sh",
            .arguments = start + commandOf(launch),
            .workingDirectory = folder.isEmpty() ? std::nullopt : std::optional(folder),
            .capturesOutput = false,
            .leads = ChildProcess::Options::Leads::Session },
        {});
}

/// The ordinary windows that an application has opened since these were there.
QList<Window> newWindows(const DesktopEntry& entry, const QSet<quint32>& known)
{
    auto windows = ordinaryWindows();
    windows.removeIf([&](const Window& window) {
        return known.contains(window.id) || !belongsTo(window, entry);
    });
    return windows;
}

/// While an application starts, the user may go on to another window, and write there.
void followUser(const DesktopEntry& entry, std::optional<quint32>& inUse)
{
    const auto active = DesktopWindows::shared().activeWindow();
    if (active == inUse)
        return;
    const auto windows = DesktopWindows::shared().allWindows();
    const auto window = std::ranges::find(windows, active, &Window::id);
    if (window != windows.end() && !belongsTo(*window, entry))
        inUse = active;
}

bool waitForWindow(
    const DesktopEntry& entry, const QSet<quint32>& known, std::optional<quint32>& inUse)
{
    constexpr auto longestStart = std::chrono::seconds(10);
    return waitUntil(
        longestStart,
        [&] {
            followUser(entry, inUse);
            return !newWindows(entry, known).isEmpty();
        },
        betweenLooks);
}

/// A new window often asks for the keys once more, which would also bring it back, and some
/// programs open another one soon. So this goes on until all has been quiet for a while.
void keepBehind(
    const ApplicationLaunch& launch, const QSet<quint32>& known, std::optional<quint32> inUse)
{
    using Clock = std::chrono::steady_clock;
    constexpr auto quiet = std::chrono::seconds(1);
    // The user may want to see it after all.
    constexpr auto longest = std::chrono::seconds(4);
    constexpr auto pause = std::chrono::milliseconds(50);
    auto& desktop = DesktopWindows::shared();
    const auto start = Clock::now();
    auto lastChange = start;
    while (Clock::now() - lastChange < quiet && Clock::now() - start < longest) {
        followUser(launch.application, inUse);
        const auto active = desktop.activeWindow();
        bool hasKeys = !active;
        for (const auto& window : newWindows(launch.application, {})) {
            hasKeys = hasKeys || (window.id == active && active != inUse);
            if (launch.isHidden && !window.isMinimized && !known.contains(window.id)) {
                WindowControl::shared().minimize(window);
                lastChange = Clock::now();
            }
        }
        if (inUse && hasKeys) {
            desktop.activate(*inUse);
            lastChange = Clock::now();
        }
        std::this_thread::sleep_for(pause);
    }
}

/// The window in use with its title, which tells of another document in the same window.
std::pair<std::optional<quint32>, QString> shownNow()
{
    const auto active = DesktopWindows::shared().activeWindow();
    const auto windows = ordinaryWindows();
    const auto window = std::ranges::find(windows, active, &Window::id);
    const auto facts
        = window == windows.end() ? std::nullopt : WindowControl::shared().facts(*window);
    return { active, facts ? facts->title : QString() };
}

/// GNOME's editor reads its text when it has the keys already, and puts the cursor back to the
/// beginning then.
void waitForRest(qint64 process)
{
    using Clock = std::chrono::steady_clock;
    constexpr auto longest = std::chrono::seconds(2);
    constexpr auto rest = std::chrono::milliseconds(300);
    auto lastWork = Clock::now();
    waitUntil(longest, [&] {
        if (!ProcessFacts::isWaiting(process))
            lastWork = Clock::now();
        return Clock::now() - lastWork >= rest;
    });
}

/// What is typed next is meant for what the application shows then, in a new window when some are
/// known.
bool waitForKeys(const ApplicationLaunch& launch, const QSet<quint32>& known,
    const std::pair<std::optional<quint32>, QString>& before, const UserRequest::Kept& request)
{
    constexpr auto longest = std::chrono::seconds(2);
    qint64 process = 0;
    const bool hasKeys = waitUntil(
        longest,
        [&] {
            const auto now = shownNow();
            if (now == before)
                return false;
            const auto windows = newWindows(launch.application, known);
            const auto window = std::ranges::find(windows, now.first, &Window::id);
            process = window == windows.end() ? 0 : window->process;
            return process != 0;
        },
        betweenLooks);
    if (hasKeys) {
        if (!launch.isHidden && !launch.isInBackground)
            request.renew();
        waitForRest(process);
    }
    return hasKeys;
}

/// Under GNOME a program that runs already, such as an office for its other application, opens its
/// new window behind the one in use.
void bringToFront(const ApplicationLaunch& launch, const QSet<quint32>& known,
    const std::pair<std::optional<quint32>, QString>& before, const UserRequest::Kept& request)
{
    const auto windows = newWindows(launch.application, known);
    // The user may have turned to something else meanwhile.
    if (windows.isEmpty() || shownNow() != before)
        return;
    DesktopWindows::shared().activate(windows.first().id);
    waitForKeys(launch, known, before, request);
}

/// For one that runs already; false when it has no window, as a file manager that only shows the
/// desktop.
bool showRunning(const ApplicationLaunch& launch, const DesktopApplication& application)
{
    // The user may work in the windows that it has.
    if (launch.isHidden || launch.isInBackground)
        return !XDisplay::hasAllWindows() || !newWindows(launch.application, {}).isEmpty();
    return DesktopApplications::shared().activate(application);
}

bool run(const ApplicationLaunch& launch)
{
    // The window is the terminal's, and only the desktop knows how that takes a command.
    if (launch.application.needsTerminal) {
        requireProgram(launch.application);
        return Workspace::shared().openWith(launch.arguments, launch.application.path);
    }
    const auto already = running(launch.application);
    if (already && launch.arguments.isEmpty() && showRunning(launch, *already))
        return true;

    QSet<quint32> known;
    for (const auto& window : ordinaryWindows()) {
        // One that comes back with a file counts as new.
        if (!already || !window.isMinimized)
            known.insert(window.id);
    }
    const UserRequest::Kept request;
    const auto before = shownNow();
    auto inUse = before.first;
    requireProgram(launch.application);
    bool isStarted = true;
    if (launch.arguments.isEmpty())
        isStarted = Workspace::shared().openWith({}, launch.application.path);
    else
        startWithArguments(launch);
    // The window may never be seen.
    if (!XDisplay::hasAllWindows())
        return isStarted;

    const bool keepsKeys = launch.isHidden || launch.isInBackground;
    // It may show what it was handed in the window that it has.
    if (already && !launch.arguments.isEmpty()) {
        const bool isInFront = waitForKeys(launch, {}, before, request);
        if (keepsKeys)
            keepBehind(launch, known, inUse);
        // Minimised windows often stay so.
        else if (!isInFront)
            showRunning(launch, *already);
        return true;
    }
    const bool hasWindow = waitForWindow(launch.application, known, inUse);
    if (hasWindow && keepsKeys)
        keepBehind(launch, known, inUse);
    else if (hasWindow && !waitForKeys(launch, known, before, request))
        bringToFront(launch, known, before, request);
    return hasWindow || running(launch.application);
}

}

Answer<Outcome<bool>> ApplicationLaunch::start() const
{
    const Answer<Outcome<bool>> answer;
    GlobalQueue::post(
        [launch = *this, answer] { answer.give(Outcome<bool>::of([&] { return run(launch); })); });
    return answer;
}
