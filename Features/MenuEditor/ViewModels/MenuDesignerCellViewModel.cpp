/*
 * Settles a row's title and state once, in the constructor: it counts as enabled only when the
 * item, what it lies in and its plugin are all switched on. The icon is fetched separately on
 * request.
 */
#include "Features/MenuEditor/ViewModels/MenuDesignerCellViewModel.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Data/IconLoader.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginAvailabilityChecker.h"

namespace {

bool isPluginSwitchedOff(const MenuItem& item)
{
    if (item.actionType != ActionType::plugin || !item.pluginId)
        return false;
    const auto plugin = Plugin::installed(*item.pluginId);
    // A plugin that isn't installed doesn't count as switched off.
    return plugin && PluginAvailabilityChecker::disabledReason(*plugin);
}

}

MenuDesignerCellViewModel::MenuDesignerCellViewModel(
    const MenuItem& menuItem, bool parentEnabled, bool showSeparator)
    : title(displayTitle(menuItem))
    , isEnabled(menuItem.enabled && parentEnabled && !isPluginSwitchedOff(menuItem))
    , showSeparator(showSeparator)
    , m_menuItem(menuItem)
{
}

std::optional<QImage> MenuDesignerCellViewModel::icon() const
{
    return IconLoader::loadIcon(m_menuItem, 16);
}
