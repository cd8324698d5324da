#include "Core/Actions/DisplayTitle.h"

#include "Core/Data/MenuItem.h"
#include "Core/Plugins/PluginTitleLocalizer.h"

QString displayTitle(const MenuItem& item)
{
    return PluginTitleLocalizer::localizedTitle(item.title, item.pluginId, item.templateId);
}
