#include "Platform/Desktop/Programs/Workspace.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/DesktopEntries.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Desktop/Programs/FileManagers.h"
#include "Platform/Desktop/Programs/FolderWindows.h"
#include "Platform/Desktop/Programs/LaunchNotice.h"
#include "Platform/Desktop/Programs/ThunarLibrary.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <gio/gdesktopappinfo.h>
#include <gio/gio.h>
#include <memory>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDir>
#include <QFileInfo>
#include <QSet>
#include <QStandardPaths>
#include <unistd.h>

namespace {

struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};
struct FreeError {
    void operator()(GError* error) const { g_error_free(error); }
};
using Error = std::unique_ptr<GError, FreeError>;

/// Has every launch announced to the desktop.
std::unique_ptr<GAppLaunchContext, Unref> launchContext()
{
    static const auto type = g_type_register_static_simple(
        G_TYPE_APP_LAUNCH_CONTEXT, "TevoltaLaunchContext", sizeof(GAppLaunchContextClass),
        [](gpointer type, gpointer) {
            G_APP_LAUNCH_CONTEXT_CLASS(type)->get_startup_notify_id
                = [](GAppLaunchContext*, GAppInfo*, GList*) {
                      return g_strdup(announceLaunch().constData());
                  };
        },
        sizeof(GAppLaunchContext), nullptr, GTypeFlags(0));
    return std::unique_ptr<GAppLaunchContext, Unref>(
        static_cast<GAppLaunchContext*>(g_object_new(type, nullptr)));
}

QString addressOf(const QString& path) { return QString::fromLatin1(FileAddress::ofPath(path)); }

using Application = std::unique_ptr<GAppInfo, Unref>;

Application applicationForScheme(const QByteArray& scheme)
{
    return Application(g_app_info_get_default_for_uri_scheme(scheme.constData()));
}

/// Nothing without one.
Application applicationFor(const QByteArray& address)
{
    if (auto application = applicationForScheme(address.left(address.indexOf(':')).toLower()))
        return application;
    const std::unique_ptr<GFile, Unref> file(g_file_new_for_uri(address.constData()));
    return Application(g_file_query_default_handler(file.get(), nullptr, nullptr));
}

/// In a session of its own. Otherwise Ctrl+C in the terminal that this program was started in would
/// end the application, too, with all that wasn't saved.
bool launch(GAppInfo* application, const QList<QByteArray>& addresses)
{
    GList* list = nullptr;
    // From the back: to append, GLib walks through the whole list.
    for (auto address = addresses.rbegin(); address != addresses.rend(); ++address)
        list = g_list_prepend(list, const_cast<char*>(address->constData()));
    GError* failure = nullptr;
    const bool isStarted = g_desktop_app_info_launch_uris_as_manager(
        G_DESKTOP_APP_INFO(application), list, launchContext().get(), G_SPAWN_SEARCH_PATH,
        [](gpointer) { setsid(); }, nullptr, nullptr, nullptr, &failure);
    g_list_free(list);
    if (const Error error { failure })
        Log::warning(
            "[Workspace] Can't start ", g_app_info_get_name(application), ": ", error->message);
    return isStarted;
}

/// The program that shows files, such as "caja"; nothing when none runs.
QString fileManager()
{
    const auto process = SessionService::process("org.freedesktop.FileManager1");
    return process ? QFileInfo(ProcessFacts::executable(*process)).fileName() : QString();
}

QStringList addressesOf(const QStringList& paths)
{
    QStringList addresses;
    for (const auto& path : paths)
        addresses.append(addressOf(path));
    return addresses;
}

QStringList firstOfEachFolder(const QStringList& paths)
{
    QSet<QString> folders;
    QStringList first;
    for (const auto& path : paths) {
        const auto folder = QFileInfo(path).path();
        if (!folders.contains(folder))
            first.append(path);
        folders.insert(folder);
    }
    return first;
}

class DesktopWorkspace : public Workspace {
public:
    bool open(const QString& path) override
    {
        // Its address would be that of the working directory.
        if (path.isEmpty())
            return false;
        const auto fileManager
            = Files::isFolder(path) ? FileManagers::ofThisDesktop() : std::nullopt;
        return fileManager ? openWith({ path }, fileManager->path) : openURL(addressOf(path));
    }

    bool openURL(const QString& url) override
    {
        const auto address = url.toUtf8();
        const auto application = applicationFor(address);
        if (!application)
            Log::warning("[Workspace] No application for ", url);
        return application && launch(application.get(), { address });
    }

    bool hasApplicationFor(const QString& scheme) override
    {
        return applicationForScheme(scheme.toUtf8()) != nullptr;
    }

    bool openWith(const QStringList& paths, const QString& application) override
    {
        if (!application.endsWith(".desktop"))
            return start(application, paths, QFileInfo(paths.value(0)).path());
        const std::unique_ptr<GDesktopAppInfo, Unref> info(
            g_desktop_app_info_new_from_filename(application.toUtf8().constData()));
        if (!info) {
            Log::warning("[Workspace] No application in ", application);
            return false;
        }
        QList<QByteArray> addresses;
        for (const auto& path : paths)
            addresses.append(FileAddress::ofPath(path));
        return launch(G_APP_INFO(info.get()), addresses);
    }

    bool launchInFolder(
        const QString& application, const QString& folder, const QStringList& arguments) override
    {
        // GIO would start it in the entry's own folder or in ours.
        const auto entry = DesktopEntries::read(application);
        auto command = entry ? entry->command({}) : QStringList();
        if (command.isEmpty())
            return false;
        const auto program = QStandardPaths::findExecutable(command.takeFirst());
        return start(program, command + arguments, folder);
    }

    /// Our library in Thunar does it, and Nautilus itself.
    void selectWhereShown(
        const QStringList& paths, const std::function<bool()>& isStillWanted) override
    {
        selectInThunar(paths);

        // Asked to show files of other folders, it would open a window.
        const auto folder = QFileInfo(paths.first()).path();
        ifSelectingMovesNobody(
            folder, [=, this] { revealInSmallFolder(folder, paths, isStillWanted); });
    }

    void reveal(const QStringList& paths) override
    {
        if (paths.isEmpty())
            return;
        const auto display = XDisplay::ofApplication();
        const xcb_timestamp_t time = display ? display->time() : XCB_CURRENT_TIME;
        const auto program = fileManager();
        if (program != "thunar" || firstOfEachFolder(paths).size() > 1)
            return openFolders(paths, program, time);
        // Thunar would open one more window each time, and select a single file.
        constexpr int longestAnswer = 2000;
        auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(
            ThunarLibrary::question("ShowFiles") << addressesOf(paths) << time, longestAnswer));
        QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [=, this] {
            watcher->deleteLater();
            const QDBusPendingReply<bool> isDone = *watcher;
            if (isDone.isError() || !isDone.value())
                openFolders(paths, program, time);
        });
    }

private:
    static void selectInThunar(const QStringList& paths)
    {
        QDBusConnection::sessionBus().send(
            ThunarLibrary::question("SelectFiles") << addressesOf(paths));
    }

    /// The program is the file manager that runs, if any.
    void openFolders(const QStringList& paths, const QString& program, xcb_timestamp_t time)
    {
        // Others than Dolphin open a window for each item that they are to show.
        const auto addresses = addressesOf(program == "dolphin" ? paths : firstOfEachFolder(paths));

        const QString service = "org.freedesktop.FileManager1";
        // On Cinnamon the program with the desktop's icons offers it, too, but opens folders
        // instead of selecting them.
        const bool selectsInNemo = program == "nemo-desktop" && SessionService::process("org.Nemo");
        auto call = QDBusMessage::createMethodCall(selectsInNemo ? "org.Nemo" : service,
            "/org/freedesktop/FileManager1", service, "ShowItems");
        call << addresses << QString::fromLatin1(announceLaunch(program.toUtf8()));
        auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call));
        const auto folder = QFileInfo(absolutePath(paths.first())).path();
        QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [=, this] {
            watcher->deleteLater();
            // Without a file manager that selects, the folder alone has to do. When one is only
            // hanging, the folder may lie on a share that is gone.
            if (watcher->isError())
                return GlobalQueue::post([=, this] { open(folder); });
            if (paths.size() > addresses.size() && fileManager() == "thunar")
                selectInThunar(paths);
            bringFolderToFront(folder, time);
        });
    }

    static bool start(const QString& program, const QStringList& arguments, const QString& folder)
    {
        try {
            ChildProcess::start({ .program = program,
                                    .arguments = arguments,
                                    .workingDirectory = folder,
                                    .capturesOutput = false,
                                    .leads = ChildProcess::Options::Leads::Session },
                {});
            return true;
        } catch (const std::exception& error) {
            Log::warning("[Workspace] Can't start ", program, ": ", error);
            return false;
        }
    }

    /// Nautilus loads the folder again for that, and shows thousands of files only after seconds.
    void revealInSmallFolder(
        const QString& folder, const QStringList& paths, const std::function<bool()>& isStillWanted)
    {
        constexpr int mostItems = 1500;
        GlobalQueue::post([=, this] {
            if (QDir(folder, {}, QDir::Unsorted).count() <= mostItems)
                MainQueue::post([=, this] {
                    // Whoever has gone on meanwhile may be about to delete what is selected.
                    if (isStillWanted())
                        reveal(paths);
                });
        });
    }
};

}

Workspace& Workspace::real()
{
    static auto* workspace = new DesktopWorkspace;
    return *workspace;
}
