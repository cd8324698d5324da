/*
 * Lets Lua plugins list, look up and end desktop applications, and describe the process they run
 * in. Lookups by name or path go through a fresh list from running(), while info and kill ask
 * DesktopApplications for one process number; no result is kept between calls. Both ways of ending
 * an application check isProtected first, then try quit, and turn to forceQuit only when quit
 * returns false. current stands apart, since it reads facts about its own process and never
 * consults the application list.
 */
#include "Core/LuaAPI/ApplicationIdentity.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/LuaAPI/WindowDesignator.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Session/SystemInformation.h"
#include "Platform/Base/Values/SecondsSince1970.h"

#include <QCoreApplication>

namespace {

using Kind = DesktopApplication::Kind;

QList<DesktopApplication> running() { return DesktopApplications::shared().running(); }

/// Ours; no plugin ends them.
bool isProtected(const DesktopApplication& application)
{
    // Whole identifiers are compared, so with a bundle identifier of "a.b" both "a.b" and
    // "a.b.FinderSync" are protected, but "a.b.Other" is not. kill and killByName have to ask this
    // before they call quit or forceQuit.
    const auto& bundle = Bundle::main();
    return application.identifier == bundle.identifier()
        || application.identifier == bundle.identifier() + ".FinderSync";
}

QString activationPolicy(Kind kind)
{
    // There is no default branch, so a new Kind needs its own case here: a value that falls
    // through reaches Q_UNREACHABLE, and the behaviour is then undefined.
    switch (kind) {
    case Kind::Regular: return "regular";
    case Kind::Accessory: return "accessory";
    case Kind::Background: return "prohibited";
    }
    Q_UNREACHABLE();
}

Value describe(const DesktopApplication& application)
{
    // The name falls back to the identifier and then to "Unknown", so "name" is never empty in
    // this table. find and findByPath hand out the plain name, which may be empty.
    auto name = application.name.isEmpty() ? application.identifier : application.name;
    if (name.isEmpty())
        name = "Unknown";
    auto table = Value::dictionary({
        { "pid", application.process },
        { "name", name },
        { "isActive", application.isActive },
        { "isHidden", application.isHidden },
        { "activationPolicy", activationPolicy(application.kind) },
    });
    insertIdentity(table, application);
    // An empty executable leaves the key out, so Lua reads nil for it and not an empty string.
    if (!application.executable.isEmpty())
        table.insert("executable", application.executable);
    return table;
}

LuaResult list(LuaPluginAPI&, const LuaArguments&)
{
    Value::List applications;
    for (const auto& application : running())
        applications.append(describe(application));
    return applications;
}

LuaResult info(LuaPluginAPI&, const LuaArguments& arguments)
{
    // A missing process number and one that belongs to no application end in the same failure
    // below.
    const auto process = arguments.integer(0);
    const auto application
        = process ? DesktopApplications::shared().withProcess(*process) : std::nullopt;
    if (!application)
        return LuaResult::failure("Process not found");
    auto table = describe(*application);
    table.insert("launchDate", secondsSince1970(application->launchDate));
    // A constant, because only an application that withProcess has just found gets this far.
    table.insert("isTerminated", false);
    table.insert("ownsMenuBar", application->isActive);
    return table;
}

LuaResult current(LuaPluginAPI&, const LuaArguments&)
{
    const auto process = QCoreApplication::applicationPid();
    // The name is what follows the last slash of the executable's path: "/usr/bin/tool" gives
    // "tool", and a text without a slash stays whole.
    return Value::dictionary({
        { "pid", process },
        { "name", ProcessFacts::executable(process).section('/', -1) },
        // Qt takes its own options out of its list.
        { "arguments", ProcessFacts::commandLine(process) },
        { "environment", textTable(ProcessEnvironment::all()) },
        { "hostName", SystemInformation::hostName() },
        { "userName", SystemInformation::userName() },
        { "systemUptime", SystemInformation::uptime() },
    });
}

LuaResult find(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [name] = arguments.all<QString>("Missing name argument");
    Value::List found;
    for (const auto& application : running()) {
        // Either field is enough for a hit, so an application without a name can still be found by
        // its identifier.
        if (!containsText(application.name, name) && !containsText(application.identifier, name))
            continue;
        auto table
            = Value::dictionary({ { "pid", application.process }, { "name", application.name } });
        insertIdentity(table, application);
        found.append(table);
    }
    return found;
}

LuaResult findByPath(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    Value::List found;
    // Part of a path is enough, and upper and lower case differ: "/Applications/Foo" also finds
    // what lies in "/Applications/Foo Helper.app". The bundle's path and the executable are tried
    // separately, and an empty path finds nothing.
    for (const auto& application : running()) {
        // An empty one would be part of all, and somebody ends what is found.
        if (path.isEmpty()
            || (!application.path.contains(path) && !application.executable.contains(path)))
            continue;
        // All five keys are set even when a text is empty, unlike in describe, which leaves out an
        // empty executable.
        found.append(Value::dictionary({
            { "pid", application.process },
            { "name", application.name },
            { "bundleId", application.identifier },
            { "path", application.path },
            { "executable", application.executable },
        }));
    }
    return found;
}

QList<DesktopApplication> named(const std::optional<QString>& name)
{
    // An empty name would fit all that have no identifier.
    if (!name || name->isEmpty())
        return {};
    // Only whole names or identifiers count here, without regard to case: "safari" keeps "Safari"
    // but drops "Safari Helper". Several applications may share a name; pidOf then takes the first
    // of them, and killByName goes through them all.
    auto applications = running();
    applications.removeIf([&](const DesktopApplication& application) {
        return application.name.compare(*name, Qt::CaseInsensitive) != 0
            && application.identifier.compare(*name, Qt::CaseInsensitive) != 0;
    });
    return applications;
}

LuaResult isRunning(LuaPluginAPI&, const LuaArguments& arguments)
{
    // A missing or empty name gives false and no failure, because named answers it with an empty
    // list.
    return !named(arguments.text(0)).isEmpty();
}

LuaResult pidOf(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto applications = named(arguments.text(0));
    // Without a match the plugin gets nil. With several, the order of running() decides which
    // process number it gets.
    return applications.isEmpty() ? Value() : Value(applications.first().process);
}

LuaResult kill(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [process] = arguments.all<qint64>("Missing pid parameter");
    auto& applications = DesktopApplications::shared();
    // The application is looked up first because protection depends on its identifier, which the
    // process number alone doesn't tell.
    const auto application = applications.withProcess(process);
    if (!application) {
        Log::error("[LuaPluginAPI] Process not found: ", process);
        return LuaResult::failure("Process not found");
    }
    if (isProtected(*application)) {
        Log::error("[LuaPluginAPI] Cannot kill self process (pid: ", process, ")");
        return LuaResult::failure("Cannot terminate Tevolta itself");
    }
    // The gentler way comes first, and forceQuit is tried only if quit returns false. The plugin
    // gets true for either; only the log tells them apart.
    if (applications.quit(*application)) {
        Log::debug("[LuaPluginAPI] Process terminated: ", process);
        return true;
    }
    if (applications.forceQuit(*application)) {
        Log::debug("[LuaPluginAPI] Process force terminated: ", process);
        return true;
    }
    Log::error("[LuaPluginAPI] Failed to terminate process: ", process);
    return LuaResult::failure("Failed to terminate process");
}

LuaResult killByName(LuaPluginAPI&, const LuaArguments& arguments)
{
    auto& applications = DesktopApplications::shared();
    int count = 0;
    // Protected applications and those that neither call could end are passed over without
    // stopping the loop. With three matches, one of them protected and one refusing both calls,
    // the result is 1; a missing name gives 0.
    for (const auto& application : named(arguments.text(0))) {
        if (isProtected(application)) {
            Log::debug("[LuaPluginAPI] Skipping self process: ", application.identifier);
            continue;
        }
        if (!applications.quit(application) && !applications.forceQuit(application))
            continue;
        Log::debug("[LuaPluginAPI] Terminated process: ", application.name, " (",
            application.process, ")");
        ++count;
    }
    return count;
}

}

const LuaAPIModule& processModule()
{
    // Built on the first call and kept until the program ends, so the returned reference stays
    // valid. The failure values of kill and killByName have the same types as their usual results,
    // a boolean and a number.
    static const LuaAPIModule module {
        .path = "app.process",
        .permission = "process",
        .functions = {
            { .name = "list", .handler = list },
            { .name = "info", .handler = info },
            { .name = "current", .handler = current },
            { .name = "find", .handler = find },
            { .name = "findByPath", .handler = findByPath },
            { .name = "isRunning", .handler = isRunning },
            { .name = "pidOf", .handler = pidOf },
            { .name = "kill", .handler = kill, .failureValue = false },
            { .name = "killByName", .handler = killByName, .failureValue = 0 },
        },
    };
    return module;
}
