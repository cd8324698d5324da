#include "App/Menus/StatusBarMenuBuilder.h"

#include "Common/Views/KeyboardShortcut.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuItem.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr int iconSize = 16;

std::optional<KeyboardShortcut> shortcut(const MenuItem& item)
{
    return KeyboardShortcut::parse(item.shortcutKey.value_or(QString()));
}

struct AskedTitle {
    MenuItem item;
    Answer<QString> answer {};
};

}

StatusBarMenuBuilder::StatusBarMenuBuilder(
    SubmenuCache submenus, const QObject* target, MenuBuilder::Action action)
    : m_submenus(std::move(submenus))
    , m_target(target)
    , m_action(std::move(action))
{
}

void StatusBarMenuBuilder::askPluginsForTitles(const QList<MenuItem>& topLevel)
{
    QMap<QString, QList<AskedTitle>> plugins;
    auto menus = m_submenus.values();
    menus.append(topLevel);
    for (const auto& items : std::as_const(menus)) {
        for (const auto& item : items) {
            if (item.id && item.pluginId && item.isDynamic)
                plugins[*item.pluginId].append({ item });
        }
    }
    for (const auto& titles : plugins) {
        GlobalQueue::post([titles] {
            for (const auto& [item, answer] : titles)
                answer.give(PluginTitleLocalizer::shared().localizedTitle(item, std::nullopt, {}));
        });
    }

    m_pluginTitles.clear();
    const auto end = steady_clock::now() + OperationTimeout::dynamicTitle;
    for (const auto& titles : plugins) {
        for (const auto& [item, answer] : titles) {
            const auto timeLeft = std::max<steady_clock::duration>(end - steady_clock::now(), 0ms);
            if (const auto title
                = answer.wait(std::chrono::ceil<std::chrono::milliseconds>(timeLeft)))
                m_pluginTitles.insert(*item.id, *title);
            else
                Log::error("[StatusBarMenuBuilder] Title of '", item.title, "' from plugin ",
                    *item.pluginId, " came too late");
        }
    }
}

QString StatusBarMenuBuilder::title(const MenuItem& item) const
{
    const auto given = m_pluginTitles.constFind(item.id.value_or(0));
    return given != m_pluginTitles.constEnd() ? *given
                                              : PluginTitleLocalizer::shared().localizedTitle(item);
}

MenuEntry StatusBarMenuBuilder::buildMenuItem(const MenuItem& item) const
{
    if (item.isSeparator())
        return { .kind = MenuEntry::Kind::Separator };
    auto built = entry(item, title(item));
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
    auto built = entry(item, localized("以管理员身份 %@", title(item)));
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
                if (target)
                    action(chosen);
            },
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
