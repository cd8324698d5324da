#include "Platform/Desktop/Programs/FileManagerProgram.h"

#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/ProcessHandle.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Base/Values/KeyCodes.h"
#include "Platform/Desktop/Input/InputPoster.h"
#include "Platform/Desktop/Programs/FileManagers.h"
#include "Platform/Desktop/Programs/SessionProcesses.h"
#include "Platform/Desktop/Programs/ShownFolders.h"
#include "Platform/Desktop/Programs/ThunarLibrary.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <QDBusConnection>
#include <QDBusError>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QSet>
#include <QStandardPaths>
#include <vector>

using namespace std::chrono_literals;

namespace {

using FileManagers::Host;

std::optional<Host> currentHost()
{
    return FileManagers::hostBehind(FileManagers::ofThisDesktop());
}

/// The process that draws the desktop, where it is one of this file manager's.
std::optional<qint64> desktopProcess(const Host& host)
{
    const auto windows = DesktopWindows::shared().allWindows();
    const auto window = std::ranges::find_if(windows, [&](const auto& candidate) {
        return candidate.kind == DesktopWindows::Window::Kind::Desktop
            && QFileInfo(ProcessFacts::executable(candidate.process)).fileName() == host.desktop;
    });
    return window == windows.end() ? std::nullopt : std::optional(window->process);
}

/// Has this process started since the library is there? Then it has looked for it or soon will.
bool hasStartedSince(const Host& host, const QString& library, qint64 process)
{
    const auto start = ProcessFacts::startTime(process);
    if (!start)
        return true;
    // Below one for each kind of processor.
    const auto folders = QDir("/usr/lib").entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot);
    return std::ranges::any_of(folders, [&](const QFileInfo& folder) {
        const QFileInfo file(folder.filePath() + '/' + host.folder + '/' + library);
        return file.exists() && file.metadataChangeTime() < ProcessFacts::dateOf(*start);
    });
}

/// What the session keeps running: the desktop, and the daemon that also looks after disks.
QSet<qint64> lastingProcesses(const Host& host)
{
    QSet<qint64> processes;
    if (const auto desktop = desktopProcess(host))
        processes.insert(*desktop);
    const auto service = SessionService::process(host.service);
    if (service && ProcessFacts::commandLine(*service).contains("--daemon"))
        processes.insert(*service);
    return processes;
}

class DesktopFileManager : public FileManagerProgram {
public:
    bool owns(const DesktopWindows::Window& window) override
    {
        return window.kind != DesktopWindows::Window::Kind::Desktop
            && isFileManager(window.application);
    }

    /// Our library in Thunar does it.
    void selectFileAt(DesktopWindows::WindowId window, const QPoint& point,
        std::chrono::milliseconds longestAnswer,
        std::function<void(const std::optional<PointedFile>&)> answer) override
    {
        const auto bus = QDBusConnection::sessionBus();
        // Without a connection no watcher would ever hear anything.
        if (!bus.isConnected()) {
            answer(std::nullopt);
            return;
        }
        auto question = ThunarLibrary::question("SelectFileAt");
        question.setArguments({ window, point.x(), point.y() });
        auto* watcher
            = new QDBusPendingCallWatcher(bus.asyncCall(question, int(longestAnswer.count())));
        QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher,
            [watcher, answer = std::move(answer)] {
                watcher->deleteLater();
                const QDBusPendingReply<bool> reply = *watcher;
                // It may select the file later, when something else has been copied.
                if (reply.error().type() == QDBusError::NoReply)
                    answer(PointedFile());
                else if (reply.isError())
                    answer(std::nullopt);
                else
                    answer(PointedFile { reply.value(), selectedPaths(reply.reply()) });
            });
    }

    void askForFolder(const QString& folder, DesktopWindows::WindowId window,
        std::function<void(std::optional<bool>)> answer) override
    {
        const auto windows = DesktopWindows::shared().allWindows();
        const auto clicked = std::ranges::find(windows, window, &DesktopWindows::Window::id);
        if (clicked == windows.end()) {
            answer(std::nullopt);
            return;
        }
        GlobalQueue::post([=, clicked = *clicked, answer = std::move(answer)] {
            MainQueue::post(
                [answer, isShown = isFolderShown(folder, clicked)] { answer(isShown); });
        });
    }

    bool copySelection() override
    {
        using Kind = InputPoster::Record::Kind;
        const auto command = *KeyCodes::x11Key(KeyCodes::Command);
        constexpr quint32 letter = 'c';
        return InputPoster::shared().post({
            { .kind = Kind::KeyDown, .key = command },
            { .kind = Kind::KeyDown, .key = letter },
            { .kind = Kind::KeyUp, .key = letter },
            { .kind = Kind::KeyUp, .key = command },
        });
    }

    bool loadsLibraries() override { return currentHost().has_value(); }

    bool lacks(const QString& library) override
    {
        const auto host = currentHost();
        if (!host)
            return false;
        const auto processLacks = [&](std::optional<qint64> process) {
            if (!process)
                return false;
            const auto loaded = ProcessFacts::libraries(*process);
            // Thunar loads them, its own ones too, with its first window.
            const bool hasLoadedAny
                = host->program != "thunar" || !loaded.filter('/' + host->folder + '/').isEmpty();
            return hasLoadedAny && loaded.filter('/' + library).isEmpty()
                && !hasStartedSince(*host, library, *process);
        };
        return processLacks(SessionService::process(host->service))
            || processLacks(desktopProcess(*host));
    }

    bool isAtWork() override
    {
        QSet<qint64> processes;
        for (const auto& window : DesktopWindows::shared().allWindows()) {
            if (!owns(window))
                continue;
            // What is entered there would be lost.
            if (window.isModal || window.isDialog)
                return true;
            processes.insert(window.process);
        }
        if (const auto host = currentHost()) {
            processes.insert(SessionService::process(host->service).value_or(0));
            processes.insert(desktopProcess(*host).value_or(0));
        }
        // A disk that doesn't answer holds up whoever looks at the files on it, and then a restart
        // is what people try.
        constexpr auto longestLook = 1s;
        return answerWithin(longestLook, [processes] {
            // Between two small files it has none open.
            return waitUntil(
                200ms, [&] { return std::ranges::any_of(processes, ProcessFacts::isWritingFile); },
                1ms);
        }).value_or(true);
    }

    void restart(std::function<void()> ended) override
    {
        QSet<qint64> numbers;
        QList<DesktopWindows::Window> windows;
        auto entry = FileManagers::ofThisDesktop();
        const auto host = FileManagers::hostBehind(entry);
        for (const auto& window : DesktopWindows::shared().allWindows()) {
            if (!owns(window) || window.process <= 0)
                continue;
            const auto owner = DesktopEntries::withId(window.application);
            if (!entry)
                entry = owner;
            const auto other = host ? FileManagers::hostBehind(owner) : std::nullopt;
            if (window.application != entry->id && !(other && other->program == host->program))
                continue;
            numbers.insert(window.process);
            windows.append(window);
        }
        if (!entry) {
            ended();
            return;
        }
        // It also runs without windows, and under Wayland nobody is told of them.
        const auto service = host ? SessionService::process(host->service) : std::nullopt;
        if (service)
            numbers.insert(*service);
        const auto lasting = host ? lastingProcesses(*host) : QSet<qint64>();
        numbers.unite(lasting);
        GlobalQueue::post([=, entry = *entry, ended = std::move(ended)] {
            Processes processes;
            for (const auto number : numbers) {
                if (auto process = ProcessHandle::open(number))
                    processes.push_back(std::move(process));
            }
            auto folders = shownFolders(windows, numbers);
            // Both halves of a divided window may show one.
            folders.removeDuplicates();
            // The last one to open gets the keys.
            std::ranges::reverse(folders);
            const SessionProcesses sessionProcesses(lasting.values());
            for (const auto process : lasting) {
                if (process != service)
                    ProcessHandle::signal(ProcessHandle::open(process), SIGTERM);
            }
            const auto haveEnded = [&] {
                return std::ranges::all_of(processes,
                    [](const auto& process) { return ProcessHandle::hasEnded(process); });
            };
            constexpr auto longestEnd = 5s;
            // One that waits for a disk hears nobody, and one that asks something ends only with
            // the answer. None can start beside them.
            if (!quit(entry, processes) || !waitUntil(longestEnd, haveEnded)) {
                for (const auto& process : processes)
                    ProcessHandle::signal(process, SIGKILL);
                waitUntil(longestEnd, haveEnded);
            }
            sessionProcesses.bringBack();
            // The folders are for that process. A copy that came before it would keep its place.
            constexpr auto longestStart = 10s;
            if (service && lasting.contains(*service))
                waitUntil(longestStart,
                    [&] { return SessionService::process(host->service).has_value(); });
            MainQueue::post([=] {
                if (!windows.isEmpty() || !folders.isEmpty())
                    Workspace::shared().launchInFolder(
                        entry.path, standardFolder(StandardFolder::Home), folders);
                ended();
            });
        });
    }

private:
    using Processes = std::vector<FileDescriptor>;

    /// A library that Thunar has loaded before an update may not tell them.
    static std::optional<QStringList> selectedPaths(const QDBusMessage& answer)
    {
        const auto addresses = answer.arguments().value(1).toStringList();
        if (addresses.isEmpty())
            return std::nullopt;
        QStringList paths;
        for (const auto& address : addresses) {
            if (const auto path = FileAddress::localPath(address))
                paths.append(*path);
        }
        return paths;
    }

    bool isFileManager(const QString& application)
    {
        if (application.isEmpty())
            return false;
        auto known = m_isFileManager.constFind(application);
        if (known == m_isFileManager.constEnd()) {
            const auto entry = DesktopEntries::withId(application);
            // Not all of them say it. Their windows belong to the entry that has their name.
            known = m_isFileManager.insert(application,
                entry
                    && (entry->categories.contains("FileManager")
                        || FileManagers::hostNamed(QFileInfo(application).completeBaseName())));
        }
        return *known;
    }

    /// Has it heard?
    static bool quit(const DesktopEntry& entry, const Processes& processes)
    {
        if (!FileManagers::hostBehind(entry)) {
            for (const auto& process : processes)
                ProcessHandle::signal(process, SIGTERM);
            return true;
        }
        // This also ends the part that goes on without windows.
        const auto program = QStandardPaths::findExecutable(entry.command({}).value(0));
        try {
            const Answer<bool> hasEnded;
            const auto request = ChildProcess::start({ .program = program, .arguments = { "-q" } },
                [hasEnded](const ChildProcess::Result&) { hasEnded.give(true); });
            constexpr auto longestWait = 10s;
            if (hasEnded.wait(longestWait))
                return true;
            // The next one might hear it.
            request->terminate();
            return false;
        } catch (const std::exception& error) {
            Log::warning("[FileManagerProgram] Can't start ", program, ": ", error);
            return true;
        }
    }

    QHash<QString, bool> m_isFileManager;
};

}

FileManagerProgram& FileManagerProgram::real()
{
    static auto* program = new DesktopFileManager;
    return *program;
}
