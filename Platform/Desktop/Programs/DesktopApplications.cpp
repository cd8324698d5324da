/*
 * Finds the running applications by joining the windows of the desktop with the processes of the
 * user, and quits, hides, shows or activates them. Nothing is kept between calls: running() builds
 * its list anew, and the lookups by process or identifier search such a list. A DesktopApplication
 * is therefore a snapshot, so the actions look up its windows again, and signals go out only after
 * its start time has been compared. Windows of web panels count as those of this program
 * throughout.
 */
#include "Platform/Desktop/Programs/DesktopApplications.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Processes/ApplicationOfProcess.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/ProcessHandle.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Platform/Desktop/Windows/WebPanels.h"
#include "Platform/Desktop/Windows/WindowControl.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <csignal>
#include <QFileInfo>
#include <QHash>
#include <QSet>
#include <unistd.h>

namespace {

using Window = DesktopWindows::Window;

void describe(DesktopApplication& application, const Bundle& bundle)
{
    application.name = bundle.name();
    application.identifier = bundle.identifier();
    // The folder that holds the bundle, not the bundle itself.
    application.path = QFileInfo(bundle.path()).path();
}

void describe(DesktopApplication& application, const DesktopEntry& entry)
{
    application.name = entry.localizedName;
    application.identifier = entry.shortId();
    application.path = entry.path;
}

/// ":0.1" is a screen of the display ":0".
QByteArray withoutScreen(const QByteArray& display)
{
    // Searched only behind the last colon, because a host name may have dots too: "host.lan:0.1"
    // becomes "host.lan:0", and ":0" stays as it is.
    const auto dot = display.indexOf('.', display.lastIndexOf(':') + 1);
    return dot < 0 ? display : display.left(dot);
}

/// The user may have several desktops, each with a copy of the same program.
bool isOnAnotherDisplay(qint64 process)
{
    const auto display = ProcessFacts::variable(process, "DISPLAY");
    // A process without the variable counts as being on this display.
    return !display.isEmpty() && withoutScreen(display) != withoutScreen(qgetenv("DISPLAY"));
}

class RunningDesktopApplications : public DesktopApplications {
public:
    QList<DesktopApplication> running() override
    {
        auto& desktop = DesktopWindows::shared();
        QHash<qint64, QList<Window>> windows;
        // Grouped by processOf(), so that a web panel's window lands under this program and not
        // under the helper that draws it.
        for (const auto& window : desktop.allWindows())
            windows[processOf(window)].append(window);
        const auto active = desktop.activeWindow();

        const auto own = ProcessFacts::ofThisUser();
        QSet<qint64> processes(own.begin(), own.end());
        // A window may belong to a process that isn't among those of this user, so the owners of
        // windows are added. The set keeps a process that is in both from being described twice.
        for (auto entry = windows.keyBegin(); entry != windows.keyEnd(); ++entry)
            processes.insert(*entry);
        QList<DesktopApplication> applications;
        for (const auto process : processes) {
            if (auto application = describe(process, windows.value(process), active))
                applications.append(*application);
        }
        removeStarters(applications, windows);
        // The set has no order of its own. Sorting by start time, and by process number where two
        // are equal, gives the same order each time: (100, 7) comes before (100, 9).
        std::ranges::sort(applications, {}, [](const DesktopApplication& application) {
            return std::pair(application.startTime, application.process);
        });
        return applications;
    }

    // True means that the application was asked, not that it has ended; it may still show a
    // question or refuse.
    bool quit(const DesktopApplication& application) override
    {
        // It takes that as "Quit", and would stay in the panel without its window.
        if (application.identifier == Bundle::main().identifier())
            return signal(application, SIGTERM);
        // A signal would lose what isn't stored, while a closed window lets its program ask.
        bool isAsked = false;
        for (const auto& window : windowsOf(application)) {
            DesktopWindows::shared().close(window.id);
            isAsked = true;
        }
        if (isAsked)
            return true;
        // It may have some that nobody else can see, with texts that aren't stored.
        if (!XDisplay::hasAllWindows())
            throw AppError("DesktopApplications", 1,
                "Under Wayland " + application.name + " can't be asked to end");
        // Reached only when all windows can be seen and it has no ordinary one.
        return signal(application, SIGTERM);
    }

    bool forceQuit(const DesktopApplication& application) override
    {
        // The signal would take down the whole process, so one window of another application in it
        // is enough to refuse. All kinds of windows count here, dialogs too.
        for (const auto& window : DesktopWindows::shared().allWindows()) {
            if (processOf(window) != application.process || !isOfAnother(window, application))
                continue;
            const auto other = DesktopEntries::withId(window.application);
            throw AppError("DesktopApplications", 2,
                application.name + " can't be ended alone: "
                    + (other ? other->localizedName : window.application)
                    + " runs in the same process");
        }
        return signal(application, SIGKILL);
    }

    bool hide(const DesktopApplication& application) override
    {
        const auto windows = windowsOf(application);
        if (windows.isEmpty())
            return false;
        for (const auto& window : windows) {
            if (!window.isMinimized)
                WindowControl::shared().minimize(window);
        }
        // Dialogs can't be minimised. They go with the window that they belong to.
        constexpr auto longestWait = std::chrono::milliseconds(500);
        // The windows are fetched again at each look, since the list from above still holds their
        // old state. False means that one was still not minimised when the time was up.
        return waitUntil(longestWait,
            [&] { return std::ranges::all_of(windowsOf(application), &Window::isMinimized); });
    }

    bool show(const DesktopApplication& application) override
    {
        const auto windows = windowsOf(application);
        for (const auto& window : windows)
            WindowControl::shared().restore(window);
        // Tells only that there were windows to restore, not that they are visible by now.
        return !windows.isEmpty();
    }

    bool activate(const DesktopApplication& application) override
    {
        const auto windows = windowsOf(application);
        if (windows.isEmpty())
            return false;
        // Taken before the window changes, and renewed only once the new one really is active.
        const UserRequest::Kept request;
        auto& desktop = DesktopWindows::shared();
        desktop.activate(windows.first().id);
        // Keys that are pressed next are meant for it.
        constexpr auto longestWait = std::chrono::milliseconds(500);
        if (waitUntil(longestWait, [&] { return desktop.activeWindow() == windows.first().id; }))
            request.renew();
        // Also true when the window didn't become active in time; false is kept for an application
        // without windows, so that a caller can start it in another way.
        return true;
    }

private:
    using ActiveWindow = std::optional<DesktopWindows::WindowId>;

    /// That of LibreOffice goes on beside the program with the windows, as the same application.
    static void removeStarters(
        QList<DesktopApplication>& applications, const QHash<qint64, QList<Window>>& windows)
    {
        // Pairs of process and identifier. If process 120 has windows and firstProcessOf() gives
        // 100 for it, 100 is dropped when it has the same identifier and no window. A process with
        // windows of its own always stays.
        QSet<std::pair<qint64, QString>> starters;
        for (const auto& application : std::as_const(applications)) {
            if (windows.contains(application.process))
                starters.insert({ firstProcessOf(application.process), application.identifier });
        }
        applications.removeIf([&](const DesktopApplication& application) {
            return !windows.contains(application.process)
                && starters.contains({ application.process, application.identifier });
        });
    }

    // Gives nothing for a process that has ended, for a helper of web panels, for one that has
    // neither bundle, entry nor window, and for a windowless one on another display. The order
    // matters: kind and isHidden are worked out from the name and identifier set before.
    std::optional<DesktopApplication> describe(
        qint64 process, const QList<Window>& windows, const ActiveWindow& active)
    {
        const auto startTime = ProcessFacts::startTime(process);
        if (!startTime)
            return std::nullopt;
        DesktopApplication application {
            .process = process,
            .executable = ProcessFacts::executable(process),
            .startTime = *startTime,
            .launchDate = ProcessFacts::dateOf(*startTime),
        };
        if (WebPanels::isProgram(application.executable))
            return std::nullopt;
        // A program that lies in no bundle works with the one that it was told.
        const auto bundle = process == getpid() ? std::optional(Bundle::main())
                                                : Bundle::ofProgram(application.executable);
        if (bundle)
            ::describe(application, *bundle);
        else if (const auto entry = entryOf(process, windows))
            ::describe(application, *entry);
        else if (!windows.isEmpty())
            application.name = QFileInfo(application.executable).fileName();
        else
            return std::nullopt;
        // Only asked without windows, because a window that is seen here already proves the
        // display.
        if (windows.isEmpty() && process != getpid() && isOnAnotherDisplay(process))
            return std::nullopt;

        QList<Window> ordinary = windows;
        ordinary.removeIf(
            [](const Window& window) { return window.kind != Window::Kind::Ordinary; });
        // Without an ordinary window, a program from a bundle other than this one's is Background;
        // the rest keep the default kind.
        if (!ordinary.isEmpty())
            application.kind = DesktopApplication::Kind::Regular;
        else if (bundle && bundle->identifier() != Bundle::main().identifier())
            application.kind = DesktopApplication::Kind::Background;
        application.isActive = std::ranges::any_of(
            windows, [&](const Window& window) { return window.id == active; });
        // all_of is true for an empty list, so a program without ordinary windows has to be ruled
        // out first. Windows of another application in the same process don't keep this one from
        // being hidden.
        application.isHidden
            = !ordinary.isEmpty() && std::ranges::all_of(ordinary, [&](const Window& window) {
                  return window.isMinimized || isOfAnother(window, application);
              });
        return application;
    }

    static std::optional<DesktopEntry> entryOf(qint64 process, const QList<Window>& windows)
    {
        // The first window that names an application decides, even when no entry is found for that
        // name. The process itself is asked only when no window names one.
        for (const auto& window : windows) {
            if (!window.application.isEmpty())
                return DesktopEntries::withId(window.application);
        }
        return applicationOfProcess(process);
    }

    /// Office programs show several applications in one process.
    static bool isOfAnother(const Window& window, const DesktopApplication& application)
    {
        // Windows carry the full id, applications the short one: for "editor", a window of
        // "editor.desktop" is its own and one of "viewer.desktop" is not. A window that names
        // nothing is taken as its own, and so is any window of this program.
        return application.process != getpid() && !window.application.isEmpty()
            && window.application != application.identifier + ".desktop";
    }

    static QList<Window> windowsOf(const DesktopApplication& application)
    {
        auto windows = DesktopWindows::shared().allWindows();
        windows.removeIf(
            [](const Window& window) { return window.kind != Window::Kind::Ordinary; });
        // A copy, since the full list is needed again below if nothing is left in this one.
        auto own = windows;
        own.removeIf([&](const Window& window) {
            return processOf(window) != application.process || isOfAnother(window, application);
        });
        if (!own.isEmpty() || application.process == getpid())
            return own;
        // That of a script may only have started the program, and go on beside it.
        windows.removeIf([&](const Window& window) {
            return firstProcessOf(window.process) != application.process
                || isOfAnother(window, application);
        });
        return windows;
    }

    // False when the process is gone or its number now belongs to one with another start time, so
    // an old snapshot doesn't end a stranger.
    static bool signal(const DesktopApplication& application, int number)
    {
        // Held before the process is compared, it can't come to mean a later one.
        const auto process = ProcessHandle::open(application.process);
        return process && ProcessFacts::startTime(application.process) == application.startTime
            && ProcessHandle::signal(process, number);
    }
};

}

qint64 DesktopApplications::processOf(const Window& window)
{
    return WebPanels::isProgram(ProcessFacts::executable(window.process)) ? getpid()
                                                                          : window.process;
}

std::optional<DesktopApplication> DesktopApplications::withProcess(qint64 process)
{
    for (const auto& application : running()) {
        if (application.process == process)
            return application;
    }
    return std::nullopt;
}

QList<DesktopApplication> DesktopApplications::allWithIdentifier(const QString& identifier)
{
    auto found = running();
    found.removeIf([&](const DesktopApplication& application) {
        // An empty identifier means unknown, so even a search for an empty one finds nothing.
        return application.identifier.isEmpty() || application.identifier != identifier;
    });
    // With one or none there is nothing to sort, which spares asking for the windows.
    if (found.size() < 2)
        return found;
    auto windows = DesktopWindows::shared().allWindows();
    windows.removeIf([](const Window& window) { return window.kind != Window::Kind::Ordinary; });
    const auto lastUse = [&](const DesktopApplication& application) {
        // False sorts before true, so the active application comes first. The others follow by the
        // place of their first window in the list; without a window that place is the end, so they
        // come last. Equal ones keep the order of running(), the oldest first.
        return std::pair(!application.isActive,
            std::ranges::find(std::as_const(windows), application.process, processOf));
    };
    std::ranges::stable_sort(found, {}, lastUse);
    return found;
}

std::optional<DesktopApplication> DesktopApplications::withIdentifier(const QString& identifier)
{
    const auto found = allWithIdentifier(identifier);
    // With several copies this is the active one, or else the one whose window stands first.
    return found.isEmpty() ? std::nullopt : std::optional(found.first());
}

DesktopApplications& DesktopApplications::real()
{
    // Never deleted, so it can still be used while the program's other statics are destroyed.
    static auto* applications = new RunningDesktopApplications;
    return *applications;
}
