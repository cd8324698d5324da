#pragma once

#include "Core/Actions/MenuBuilder.h"

/// Turns the stored items of the tray menu into menu entries. Every item becomes one: there is no
/// selection that it might not fit.
class StatusBarMenuBuilder {
public:
    /// `target` only proves that the receiver of the action lives.
    StatusBarMenuBuilder(
        SubmenuCache submenus, std::weak_ptr<void> target, MenuBuilder::Action action);

    MenuEntry buildMenuItem(const MenuItem& item) const;
    /// The entry that stands in its place while Option is held and runs it as administrator.
    std::optional<MenuEntry> buildAlternateForRoot(const MenuItem& item) const;

    static void clearIconCache();

private:
    MenuEntry entry(const MenuItem& item, const QString& title) const;

    SubmenuCache m_submenus;
    std::weak_ptr<void> m_target;
    MenuBuilder::Action m_action;
};
