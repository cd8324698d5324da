/*
 * Puts the value of one environment variable, read anew at each call, in front of fixed absolute
 * paths.
 */
#include "Platform/Base/Files/SystemFolders.h"

namespace {

// With /tmp/t in the variable "/run" becomes /tmp/t/run; unset, it stays "/run".
QString below(const char* folder)
{
    return qEnvironmentVariable("TEVOLTA_SYSTEM_ROOT") + QLatin1String(folder);
}

}

QString SystemFolders::application() { return below("/opt/net.brenlow.Tevolta.pro"); }

QString SystemFolders::privilegedHelperTools()
{
    return application() + "/Library/PrivilegedHelperTools";
}

QString SystemFolders::launchDaemons() { return application() + "/Library/LaunchDaemons"; }

QString SystemFolders::copyNotes() { return application() + "/Library/Copies"; }

QString SystemFolders::runtime() { return below("/run"); }

QString SystemFolders::logs() { return below("/var/log"); }

QString SystemFolders::systemdUnits() { return below("/etc/systemd/system"); }

QString SystemFolders::programs() { return below("/usr/bin"); }

// A variable that is set but empty counts as genuine, too, since below() then adds nothing.
bool SystemFolders::areGenuine() { return qEnvironmentVariableIsEmpty("TEVOLTA_SYSTEM_ROOT"); }
