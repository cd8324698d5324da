/*
 * Passes errors, messages, breadcrumbs and usage signals on to two clients, each made at its first
 * use. Every call first compares the build setting with its placeholder, so a build without the
 * service never makes its client. Capturing works without startCrashReporting(), but the crash
 * handler, the session records and the watch on the main loop need it.
 */
#include "Core/Analytics/Analytics.h"

#include "Core/Analytics/CrashReportClient.h"
#include "Core/Analytics/SignalClient.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Queues/Outcome.h"

namespace {

// What a build without configured services carries.
const auto crashReportPlaceholder = QStringLiteral("CRASH_REPORT_DSN");
const auto analyticsPlaceholder = QStringLiteral("ANALYTICS_APP_ID");

QString setting(const char* name, const QString& placeholder)
{
    // A setting that the bundle lacks counts as its placeholder, and so as not configured.
    return Bundle::main().setting(name).value_or(placeholder);
}

bool reportsCrashes()
{
    return setting("TVLCrashReportDSN", crashReportPlaceholder) != crashReportPlaceholder;
}

bool sendsSignals()
{
    return setting("TVLAnalyticsAppID", analyticsPlaceholder) != analyticsPlaceholder;
}

/// None when the bundle doesn't say both.
std::optional<QString> releaseName()
{
    // Version 2.1 and build 57 give a name that ends in "@2.1+57".
    const auto version = Bundle::main().setting("CFBundleShortVersionString");
    const auto build = Bundle::main().setting("CFBundleVersion");
    return version && build ? std::optional("tevolta-pro@" + *version + '+' + *build)
                            : std::nullopt;
}

/// What the user has called off is no fault. A crash is one, even in a function of that name.
bool dropCancelledEvents(const CrashReportClient::Event& event)
{
    return event.type != "crash" && event.message
        && (event.message->contains("cancelled") || event.message->contains("Cancelled"));
}

CrashReportClient& crashReports()
{
    // Made once, even when several threads come first together, and never deleted: threads and
    // answers to requests may still use it while the process ends.
    static auto* client = new CrashReportClient({
        .dsn = setting("TVLCrashReportDSN", crashReportPlaceholder),
        .environment = "production",
        .release = releaseName(),
        .isDropped = dropCancelledEvents,
    });
    return *client;
}

SignalClient& signalClient()
{
    // Without an address in the bundle the client exists, but its send() does nothing.
    static auto* client
        = new SignalClient(setting("TVLAnalyticsURL", {}), setting("TVLAnalyticsAppID", {}));
    return *client;
}

}

void Analytics::start()
{
    startCrashReporting();
    if (sendsSignals())
        signalClient();
}

void Analytics::startCrashReporting()
{
    if (reportsCrashes())
        crashReports().start();
}

void Analytics::captureError(const std::exception_ptr& error, const QMap<QString, Value>& context)
{
    if (reportsCrashes())
        crashReports().capture({ .level = Level::Error, .message = errorText(error) }, context);
}

void Analytics::captureMessage(const QString& message, Level level)
{
    if (reportsCrashes())
        crashReports().capture({ .level = level, .message = message });
}

void Analytics::addBreadcrumb(const QString& category, const QString& message, Level level)
{
    if (reportsCrashes())
        crashReports().addBreadcrumb(category, message, level);
}

void Analytics::signal(const QString& event, const QMap<QString, QString>& parameters)
{
    if (sendsSignals())
        signalClient().send(event, parameters);
}
