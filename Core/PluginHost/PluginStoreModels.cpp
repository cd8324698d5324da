#include "Core/PluginHost/PluginStoreModels.h"

#include "Core/Data/VersionComparator.h"

bool PluginUpdateInfo::hasUpdate() const
{
    return VersionComparator::isLess(currentVersion, latestVersion);
}
