#include "TevoltaHelper/Protocol/HelperService.h"

#include "Platform/Base/Files/SystemFolders.h"

QString HelperService::socketPath() { return SystemFolders::runtime() + '/' + name + ".sock"; }

QString HelperService::installedPath()
{
    return SystemFolders::privilegedHelperTools() + '/' + name;
}

QString HelperService::launchdListPath()
{
    return SystemFolders::launchDaemons() + '/' + name + ".plist";
}

QString HelperService::logPath() { return SystemFolders::logs() + '/' + name + ".log"; }
