#include "App/Menus/StatusBarMenuBuilder.h"

#include "Common/Views/KeyboardShortcut.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuItem.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

namespace {

constexpr int iconSize = 16;

std::optional<KeyboardShortcut> shortcut(const MenuItem& item)
{
    return KeyboardShortcut::parse(item.shortcutKey.value_or(QString()));
}

QString localizedTitle(const MenuItem& item)
{
    return PluginTitleLocalizer::shared().localizedTitle(item, std::nullopt, {});
}

}

StatusBarMenuBuilder::StatusBarMenuBuilder(
    SubmenuCache submenus, std::weak_ptr<void> target, MenuBuilder::Action action)
    : m_submenus(std::move(submenus))
    , m_target(std::move(target))
    , m_action(std::move(action))
{
}

MenuEntry StatusBarMenuBuilder::buildMenuItem(const MenuItem& item) const
{
    if (item.isSeparator())
        return { .kind = MenuEntry::Kind::Separator };
    auto built = entry(item, localizedTitle(item));
    if (!item.isSubmenu())
        return built;

    built.kind = MenuEntry::Kind::Submenu;
    built.action = {};
    built.submenu = std::make_shared<Menu>();
    if (item.id) {
        for (const auto& child : m_submenus.value(*item.id))
            built.submenu->entries.append(buildMenuItem(child));
    }
    return built;
}

std::optional<MenuEntry> StatusBarMenuBuilder::buildAlternateForRoot(const MenuItem& item) const
{
    if (!MenuItem::supportsExecPrivilege(item.actionType, item.actionTarget)
        || item.execPrivilege == ExecPrivilege::root)
        return std::nullopt;
    const auto keys = shortcut(item);
    if (keys && keys->keyEquivalentModifierMask() & KeyCodes::Option) {
        Log::warning("[StatusBarMenuBuilder] '", item.title,
            "' 的快捷键含 ⌥，与 alternate 冲突，跳过 ⌥-root 项");
        return std::nullopt;
    }
    auto asRoot = item;
    asRoot.execPrivilege = ExecPrivilege::root;
    auto built = entry(asRoot, localized("以管理员身份 %@", localizedTitle(item)));
    built.isAlternate = true;
    built.modifiers = (keys ? keys->keyEquivalentModifierMask() : 0) | KeyCodes::Option;
    return built;
}

MenuEntry StatusBarMenuBuilder::entry(const MenuItem& item, const QString& title) const
{
    MenuEntry built {
        .title = title,
        .tag = item.id.value_or(0),
        .image = item.showIcon ? IconLoader::loadIcon(item, iconSize) : std::nullopt,
        .enabled = item.enabled,
        .action =
            [target = m_target, action = m_action](const MenuEntry& chosen) {
                if (const auto living = target.lock())
                    action(chosen);
            },
        .item = std::make_shared<const MenuItem>(item),
    };
    if (const auto keys = shortcut(item)) {
        built.keyEquivalent = keys->keyEquivalent();
        built.modifiers = keys->keyEquivalentModifierMask();
    }
    return built;
}

void StatusBarMenuBuilder::clearIconCache()
{
    IconLoader::clearCache();
    Log::info("[StatusBarMenuBuilder] Icon cache cleared (delegated to IconLoader)");
}
