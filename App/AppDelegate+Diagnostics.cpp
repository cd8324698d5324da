#include "App/AppDelegate.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ApplicationOfProcess.h"
#include "Platform/Base/Session/LoginItem.h"
#include "Platform/Base/Session/RunningApplications.h"

#include <QCoreApplication>
#include <unistd.h>

namespace {

/// Four letters as one number, as launch events name things.
constexpr quint32 code(const char (&letters)[5])
{
    return quint32(letters[0]) << 24 | quint32(letters[1]) << 16 | quint32(letters[2]) << 8
        | quint32(letters[3]);
}

QString description(const QStringList& texts)
{
    QStringList quoted;
    for (auto text : texts)
        quoted << '"' + text.replace('\\', "\\\\").replace('"', "\\\"") + '"';
    return '[' + quoted.join(", ") + ']';
}

QString orUnknown(const QString& text) { return text.isEmpty() ? QStringLiteral("?") : text; }

}

bool AppDelegate::isBackgroundStart(const QStringList& arguments)
{
    return arguments.contains(QLatin1String(LoginItem::launchArgument))
        || arguments.contains(QLatin1String(RunningApplications::backgroundArgument));
}

bool AppDelegate::isLoginItemLaunch() const
{
    return m_launchEvent && m_launchEvent->eventId == code("oapp")
        && m_launchEvent->launchReason == code("lgit");
}

QString AppDelegate::fourCharCodeString(quint32 code)
{
    QString text;
    for (const auto shift : { 24, 16, 8, 0 }) {
        const auto byte = code >> shift & 0xff;
        if (byte > 127)
            return QStringLiteral("?");
        text += QChar(byte);
    }
    return text;
}

void AppDelegate::logLaunchDiagnostics() const
{
    if (!(Log::levels() & Log::Info))
        return;
    const qint64 parentId = getppid();

    Log::info("[AppDelegate] === Launch diagnostics ===");
    Log::info("[AppDelegate] launchedAsLoginItem (AppleEvent flag): ", isLoginItemLaunch());
    Log::info("[AppDelegate] CommandLine.arguments: ", description(m_arguments));
    Log::info(
        "[AppDelegate] PID: ", QCoreApplication::applicationPid(), ", Parent PID: ", parentId);
    if (const auto parent = applicationOfProcess(parentId))
        Log::info("[AppDelegate] Parent: bundleId=", orUnknown(parent->id),
            " name=", orUnknown(parent->localizedName));
    else
        Log::info("[AppDelegate] Parent: <pid ", parentId,
            " is not a tracked NSRunningApplication, likely launchd/system>");

    if (!m_launchEvent) {
        Log::info(
            "[AppDelegate] AppleEvent: nil (no current event captured in willFinishLaunching)");
    } else {
        Log::info("[AppDelegate] AppleEvent: class=", fourCharCodeString(m_launchEvent->eventClass),
            " id=", fourCharCodeString(m_launchEvent->eventId));
        if (const auto reason = m_launchEvent->launchReason)
            Log::info("[AppDelegate] AppleEvent propData enumCode: ", fourCharCodeString(*reason),
                " (raw: 0x", QString::number(*reason, 16).rightJustified(8, '0'), ")");
        else
            Log::info("[AppDelegate] AppleEvent propData: nil");
    }
    Log::info("[AppDelegate] === End diagnostics ===");
}
