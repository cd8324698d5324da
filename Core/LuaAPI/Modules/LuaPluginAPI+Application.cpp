#include "Core/LuaAPI/ApplicationIdentity.h"
#include "Core/LuaAPI/EventWatchers.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/UniformType.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Programs/ApplicationEvents.h"
#include "Platform/Desktop/Programs/ApplicationLaunch.h"
#include "Platform/Desktop/Programs/DefaultApplication.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <QFileInfo>
#include <QUrl>

namespace {

using Kind = ApplicationEvent::Kind;

const std::array eventNames { std::pair("launch", Kind::Launched),
    std::pair("terminate", Kind::Terminated), std::pair("activate", Kind::Activated) };

EventWatchers& watchers()
{
    static auto* registry = new EventWatchers({
        .type = "AppWatcher",
        .idKey = "__app_watcher_id",
        .idPrefix = "aw_",
        .stopFunction = "__app_watcher_stop",
        .limit = 10,
        .limitMessage = "Maximum application watcher limit reached (10)",
        .logTag = "[LuaPluginAPI+Application]",
        .started = {},
    });
    return *registry;
}

QString nameOf(const DesktopApplication& application)
{
    return application.name.isEmpty() ? "Unknown" : application.name;
}

/// Throws when the first argument names no application.
QString identifierIn(const LuaArguments& arguments)
{
    const auto [identifier] = arguments.all<QString>("Missing bundleId argument");
    return identifier;
}

std::optional<DesktopApplication> runningWith(const QString& identifier)
{
    return DesktopApplications::shared().withIdentifier(identifier);
}

std::optional<DesktopEntry> entryWith(const QString& identifier)
{
    const auto entry = DesktopEntries::withId(identifier);
    return entry && entry->shortId() == identifier ? entry : std::nullopt;
}

bool isOurs(const QString& identifier) { return identifier == Bundle::main().identifier(); }

std::optional<QString> installedPath(const QString& identifier)
{
    if (isOurs(identifier))
        return QFileInfo(Bundle::main().path()).path();
    const auto entry = entryWith(identifier);
    return entry ? std::optional(entry->path) : std::nullopt;
}

void insertVersion(Value& table, const QString& identifier)
{
    // Desktop entries have none.
    const auto setting = [&](const char* key) {
        return isOurs(identifier) ? Bundle::main().setting(key).value_or(QString()) : QString();
    };
    table.insert("version", setting("CFBundleShortVersionString"));
    table.insert("build", setting("CFBundleVersion"));
}

LuaResult list(LuaPluginAPI&, const LuaArguments&)
{
    Value::List tables;
    for (const auto& application : DesktopApplications::shared().running()) {
        if (application.kind != DesktopApplication::Kind::Regular)
            continue;
        auto table = Value::dictionary({
            { "name", nameOf(application) },
            { "pid", application.process },
            { "isActive", application.isActive },
            { "isHidden", application.isHidden },
        });
        insertIdentity(table, application);
        tables.append(table);
    }
    return tables;
}

LuaResult frontmost(LuaPluginAPI&, const LuaArguments&)
{
    for (const auto& application : DesktopApplications::shared().running()) {
        if (!application.isActive)
            continue;
        auto table = Value::dictionary(
            { { "name", nameOf(application) }, { "pid", application.process } });
        insertIdentity(table, application);
        return table;
    }
    return nullptr;
}

LuaResult info(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto identifier = identifierIn(arguments);
    if (const auto application = runningWith(identifier)) {
        auto table = Value::dictionary({
            { "name", nameOf(*application) },
            { "bundleId", identifier },
            { "pid", application->process },
            { "isRunning", true },
            { "isActive", application->isActive },
            { "isHidden", application->isHidden },
            { "path", application->path },
        });
        insertVersion(table, identifier);
        return table;
    }
    const auto path = installedPath(identifier);
    if (!path)
        return LuaResult::failure("Application not found: " + identifier);
    const auto entry = entryWith(identifier);
    auto table = Value::dictionary({
        { "name",
            entry ? entry->localizedName
                  : Bundle::main().setting("CFBundleName").value_or("Unknown") },
        { "bundleId", identifier },
        { "path", *path },
        { "isRunning", false },
    });
    insertVersion(table, identifier);
    return table;
}

LuaResult path(LuaPluginAPI&, const LuaArguments& arguments)
{
    return installedPath(identifierIn(arguments));
}

LuaResult isInstalled(LuaPluginAPI&, const LuaArguments& arguments)
{
    return installedPath(identifierIn(arguments)).has_value();
}

LuaResult isRunning(LuaPluginAPI&, const LuaArguments& arguments)
{
    return runningWith(identifierIn(arguments)).has_value();
}

LuaResult launch(LuaPluginAPI&, const LuaArguments& arguments)
{
    constexpr auto timeLimit = std::chrono::seconds(5);
    const auto identifier = identifierIn(arguments);
    const auto entry = entryWith(identifier);
    if (!entry) {
        // No entry of the desktop's menus is needed for the program that is running this.
        const auto ourselves = isOurs(identifier) ? runningWith(identifier) : std::nullopt;
        if (ourselves)
            return DesktopApplications::shared().activate(*ourselves);
        Log::error("[LuaPluginAPI] Application not found: ", identifier);
        return LuaResult::failure("Application not found: " + identifier);
    }
    const auto options = arguments.options(1);
    const ApplicationLaunch launch {
        .application = *entry,
        .arguments = options.texts("arguments").value_or(QStringList()),
        .isInBackground = options.value("background").boolean() == true,
        .isHidden = options.value("hide").boolean() == true,
    };
    const auto outcome
        = LuaPluginAPI::operationWait(launch.start(), timeLimit, "application.launch");
    // A program for the panel never has a window.
    if (!outcome)
        return runningWith(identifier).has_value();
    try {
        const auto isLaunched = outcome->value();
        if (isLaunched)
            Log::debug("[LuaPluginAPI] Launched application: ", identifier);
        return isLaunched;
    } catch (const std::exception& error) {
        Log::error("[LuaPluginAPI] Failed to launch ", identifier, ": ", error);
        throw;
    }
}

LuaResult open(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [target] = arguments.all<QString>("Missing path argument");
    const auto isAddress = std::ranges::any_of(std::array { "http://", "https://", "file://" },
        [&](const char* beginning) { return target.startsWith(beginning); });
    // Escapes blanks and the like, as app.http does.
    const QUrl address(target);
    if (isAddress && !address.isValid())
        return LuaResult::failure("Invalid URL: " + target);
    auto& workspace = Workspace::shared();
    if (isAddress ? workspace.openURL(QString::fromLatin1(address.toEncoded()))
                  : workspace.open(expandingTilde(target)))
        return true;
    const auto complaint = "Failed to open: " + target + ": ";
    try {
        const auto path = isAddress ? FileAddress::localPath(target) : expandingTilde(target);
        if (path)
            Files::requiredAttributes(*path);
    } catch (const FileError& error) {
        return LuaResult::failure(complaint + error.text());
    }
    return LuaResult::failure(complaint + localized("没有应用可以打开它。"));
}

/// Under Wayland applications that run can't be found either.
LuaResult failureToControl(const QString& message)
{
    constexpr auto needed = SystemCapability::Accessibility;
    return LuaResult::failure(SystemPermissionChecker::isAuthorized(needed)
            ? message
            : message + ". " + SystemPermissionChecker::obstacle(needed));
}

/// Something that can be done to a running application, with the words for its log and failure.
struct Control {
    bool (DesktopApplications::*work)(const DesktopApplication& application);
    QString verb;
    QString past;
    bool logsFailure = false;

    LuaResult operator()(LuaPluginAPI&, const LuaArguments& arguments) const
    {
        const auto identifier = identifierIn(arguments);
        const auto applications = DesktopApplications::shared().allWithIdentifier(identifier);
        if (applications.isEmpty()) {
            Log::error("[LuaPluginAPI] Application not running: ", identifier);
            return failureToControl("Application not running: " + identifier);
        }
        // One that runs once for each document is hidden and shown one after the other.
        const bool shows = work == &DesktopApplications::show;
        const bool hides = work == &DesktopApplications::hide;
        const auto next = std::ranges::find_if(applications, [&](const auto& application) {
            return application.kind == DesktopApplication::Kind::Regular
                && (application.isHidden ? shows : hides);
        });
        const auto& meant = next == applications.end() ? applications.first() : *next;
        if (!(DesktopApplications::shared().*work)(meant)) {
            const auto message = "Failed to " + verb + " application: " + identifier;
            if (logsFailure)
                Log::error("[LuaPluginAPI] ", message);
            return failureToControl(message);
        }
        Log::debug("[LuaPluginAPI] ", past, " application: ", identifier);
        return true;
    }
};

LuaResult find(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [wanted] = arguments.all<QString>("Missing name argument");
    const auto matches = [&](const QString& text) {
        return !wanted.isEmpty() && text.contains(wanted, Qt::CaseInsensitive);
    };
    Value::List tables;
    QStringList found;
    QStringList running;
    for (const auto& application : DesktopApplications::shared().running()) {
        running.append(application.identifier);
        if (!matches(application.name) && !matches(application.identifier))
            continue;
        auto table = Value::dictionary({ { "name", application.name }, { "isRunning", true } });
        insertIdentity(table, application);
        tables.append(table);
        found.append(application.identifier);
    }
    for (const auto& entry : DesktopEntries::all()) {
        const auto identifier = entry.shortId();
        if (entry.isHiddenInMenus || found.contains(identifier)
            || (!matches(entry.localizedName) && !matches(entry.name)))
            continue;
        tables.append(Value::dictionary({
            { "name", entry.localizedName },
            { "bundleId", identifier },
            { "path", entry.path },
            // It may run under a name in the user's language that doesn't match.
            { "isRunning", running.contains(identifier) },
        }));
    }
    return tables;
}

LuaResult defaultApp(LuaPluginAPI&, const LuaArguments& arguments)
{
    auto [extension] = arguments.all<QString>("Missing extension argument");
    if (extension.startsWith('.'))
        extension.remove(0, 1);
    const auto type = UniformType::ofExtension(extension);
    const auto mimeType = type ? type->mimeType() : QString();
    const auto application = mimeType.isEmpty() ? std::nullopt : defaultApplication(mimeType);
    return application ? Value(application->path) : Value();
}

Value describe(const QString& name, const DesktopApplication& application)
{
    return Value::dictionary({
        { "type", name },
        { "name", nameOf(application) },
        { "bundleId", application.identifier },
        { "pid", application.process },
    });
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [name]
        = arguments.all<QString>("Missing event argument (launch, terminate, activate)");
    const auto* event
        = std::ranges::find_if(eventNames, [&](const auto& entry) { return name == entry.first; });
    if (event == eventNames.end()) {
        return LuaResult::failure(
            "Invalid event: " + name + ". Must be launch, terminate, or activate");
    }
    const auto callback = watcherCallback(arguments);
    return watchers().start(api, callback, name, [&](const HandleAddress& address) {
        Log::debug("[LuaPluginAPI+Application] Started watcher ", address.id, " for event: ", name);
        return ApplicationEvent::observe(
            [address, name = name, kind = event->second](const ApplicationEvent& event) {
                if (event.kind != kind)
                    return;
                watchers().deliver(
                    address, { describe(name, event.application) }, [](const LuaError& error) {
                        Log::error("[LuaPluginAPI+Application] Watch callback error: ", error);
                    });
            });
    });
}

LuaAPIFunc control(const char* name, const Control& control)
{
    return { .name = name, .handler = control, .failureValue = false };
}

}

const LuaAPIModule& applicationModule()
{
    using Applications = DesktopApplications;
    static const LuaAPIModule module {
        .path = "app.application",
        .permission = "application",
        .functions = {
            { .name = "list", .handler = list },
            { .name = "frontmost", .handler = frontmost },
            { .name = "info", .handler = info },
            { .name = "path", .handler = path },
            { .name = "isInstalled", .handler = isInstalled, .failureValue = false },
            { .name = "isRunning", .handler = isRunning, .failureValue = false },
            { .name = "launch", .handler = launch, .failureValue = false },
            { .name = "open", .handler = open, .failureValue = false },
            control("quit", { &Applications::quit, "quit", "Quit", true }),
            control("forceQuit", { &Applications::forceQuit, "quit", "Quit", true }),
            control("hide", { &Applications::hide, "hide", "Hidden" }),
            control("unhide", { &Applications::show, "unhide", "Unhidden" }),
            control("activate", { &Applications::activate, "activate", "Activated" }),
            { .name = "find", .handler = find },
            { .name = "defaultApp", .handler = defaultApp },
            { .name = "watch", .since = "1.1.0", .handler = watch },
            watchers().stopAllWatchers(),
            watchers().listWatchers(),
        },
        .setup = [](LuaPluginAPI& api) { watchers().install(api); },
    };
    return module;
}
