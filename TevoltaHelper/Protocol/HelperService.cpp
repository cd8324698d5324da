#include "TevoltaHelper/Protocol/HelperService.h"

#include "Platform/Base/SystemFolders.h"

QString HelperService::socketPath()
{
    return SystemFolders::runtime() + '/' + name + ".sock";
}
