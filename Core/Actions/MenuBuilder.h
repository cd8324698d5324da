#pragma once

#include "Core/Data/MenuTree.h"
#include "Core/UI/Menu.h"

#include <functional>
#include <optional>
#include <QPointer>

class MenuContext;
class MenuTemplate;

/// Turns stored menu items into menu entries for one selection. Never changes after its
/// construction, so several threads may use one.
class MenuBuilder {
public:
    using Action = std::function<void(const MenuEntry&)>;

    /// `target` only proves that the receiver of the action lives; without it an entry does
    /// nothing when it is chosen.
    MenuBuilder(SubmenuCache submenus, const QObject* target, Action action);

    /// Nothing when the item isn't meant for this selection. Without a context no rule is tested.
    std::optional<MenuEntry> buildMenuItem(const MenuItem& item, const MenuContext* context) const;

    /// Removes separators at either end, and all but one of several in a row.
    static void removeRedundantSeparators(Menu& menu);
    static std::optional<QImage> icon(const MenuTemplate& menuTemplate);

    /// Without it no plugin item is dropped. Set once, before the first menu is built.
    using PluginFilter = std::function<bool(const QString& pluginId)>;
    static void setPluginFilter(PluginFilter isActive);

private:
    std::optional<MenuEntry> build(
        const MenuItem& item, const MenuContext* context, QList<qint64>& openSubmenus) const;
    std::optional<MenuEntry> buildSubmenu(
        const MenuItem& item, const MenuContext* context, QList<qint64>& openSubmenus) const;
    bool isShown(const MenuItem& item, const MenuContext* context) const;

    SubmenuCache m_submenus;
    QPointer<const QObject> m_target;
    Action m_action;
};
