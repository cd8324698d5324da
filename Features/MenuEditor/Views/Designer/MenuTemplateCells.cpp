/*
 * Turns the three kinds of library rows into the cells the outline paints. Depth shows only in the
 * distances from the left edge: a group's title starts at 8 and has no icon, a plugin's at 25 and
 * a template's at 30.
 */
#include "Features/MenuEditor/Views/Designer/MenuTemplateCells.h"

#include "Core/Actions/MenuBuilder.h"
#include "Core/Data/IconLoader.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Core/UI/RowIcon.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

namespace {

constexpr int iconSize = 16;

}

OutlineCell outlineCell(MenuGroup group)
{
    return { .title = displayName(group).toUpper(), .titleX = 8 };
}

OutlineCell outlineCell(const PluginSubGroup& plugin)
{
    // A missing path and a file that gives a null picture end alike, with the puzzle piece symbol.
    const auto picture = plugin.iconPath
        ? IconLoader::loadFile(expandingTilde(*plugin.iconPath), iconSize)
        : QImage();
    return {
        .title = plugin.pluginName,
        .titleX = 25,
        .icon = picture.isNull() ? symbolIcon("puzzlepiece.extension") : rowIcon(picture),
        .iconX = 4,
    };
}

OutlineCell outlineCell(const MenuTemplate& menuTemplate)
{
    return {
        .title = PluginTitleLocalizer::localizedTitle(
            menuTemplate.title, menuTemplate.pluginId, menuTemplate.id),
        .titleX = 30,
        .icon = rowIcon(MenuBuilder::icon(menuTemplate).value_or(QImage())),
        .iconX = 8,
    };
}
