#include "Core/Actions/MenuBuilder.h"

#include "Core/Actions/DisplayRules.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/MenuTemplate.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Platform/Base/Log.h"

namespace {

constexpr int iconSize = 16;

MenuBuilder::PluginFilter& pluginFilter()
{
    static MenuBuilder::PluginFilter filter;
    return filter;
}

MenuEntry entry(MenuEntry::Kind kind, const MenuItem& item)
{
    return {
        .kind = kind,
        .title = PluginTitleLocalizer::shared().localizedTitle(item),
        .tag = item.id.value_or(0),
        .image = item.showIcon ? IconLoader::loadIcon(item, iconSize) : std::nullopt,
    };
}

bool isSeparator(const MenuEntry& entry) { return entry.kind == MenuEntry::Kind::Separator; }

}

MenuBuilder::MenuBuilder(SubmenuCache submenus, const QObject* target, Action action)
    : m_submenus(std::move(submenus))
    , m_target(target)
    , m_action(std::move(action))
{
    Log::debug("[MenuBuilder] Initialized");
}

std::optional<MenuEntry> MenuBuilder::buildMenuItem(
    const MenuItem& item, const MenuContext* context) const
{
    QList<qint64> openSubmenus;
    return build(item, context, openSubmenus);
}

std::optional<MenuEntry> MenuBuilder::build(
    const MenuItem& item, const MenuContext* context, QList<qint64>& openSubmenus) const
{
    if (item.isSeparator())
        return MenuEntry { .kind = MenuEntry::Kind::Separator };
    if (item.isSubmenu())
        return buildSubmenu(item, context, openSubmenus);
    if (!isShown(item, context))
        return std::nullopt;

    auto built = entry(MenuEntry::Kind::Action, item);
    built.action = [target = m_target, action = m_action](const MenuEntry& chosen) {
        if (target)
            action(chosen);
    };
    return built;
}

std::optional<MenuEntry> MenuBuilder::buildSubmenu(
    const MenuItem& item, const MenuContext* context, QList<qint64>& openSubmenus) const
{
    // Children read while rows change can lead back to their own parent.
    if (!item.id || openSubmenus.contains(*item.id))
        return std::nullopt;

    openSubmenus.append(*item.id);
    auto submenu = std::make_shared<Menu>();
    for (const auto& child : m_submenus.value(*item.id)) {
        if (auto built = build(child, context, openSubmenus))
            submenu->entries.append(std::move(*built));
    }
    openSubmenus.removeLast();

    removeRedundantSeparators(*submenu);
    if (submenu->entries.isEmpty())
        return std::nullopt;
    auto built = entry(MenuEntry::Kind::Submenu, item);
    built.submenu = std::move(submenu);
    return built;
}

bool MenuBuilder::isShown(const MenuItem& item, const MenuContext* context) const
{
    if (!item.showInContextMenu)
        return false;
    const auto& isActive = pluginFilter();
    const bool isFromPlugin
        = item.actionType == ActionType::plugin && item.pluginId && !item.pluginId->isEmpty();
    if (isFromPlugin && isActive && !isActive(*item.pluginId))
        return false;
    return !context || isShownFor(item, *context);
}

void MenuBuilder::removeRedundantSeparators(Menu& menu)
{
    QList<MenuEntry> kept;
    for (auto& entry : menu.entries) {
        if (!isSeparator(entry) || (!kept.isEmpty() && !isSeparator(kept.last())))
            kept.append(std::move(entry));
    }
    if (!kept.isEmpty() && isSeparator(kept.last()))
        kept.removeLast();
    menu.entries = std::move(kept);
}

std::optional<QImage> MenuBuilder::icon(const MenuTemplate& menuTemplate)
{
    return IconLoader::loadIcon(menuTemplate, iconSize);
}

void MenuBuilder::setPluginFilter(PluginFilter isActive) { pluginFilter() = std::move(isActive); }
