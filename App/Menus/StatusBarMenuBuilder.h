#pragma once

#include "Core/Actions/MenuBuilder.h"

/// Turns the stored items of the tray menu into menu entries. Every item becomes one: there is no
/// selection that it might not fit.
class StatusBarMenuBuilder {
public:
    /// `target` only proves that the receiver of the action lives.
    StatusBarMenuBuilder(SubmenuCache submenus, const QObject* target, MenuBuilder::Action action);

    /// Asks the plugins what they call their entries now, for one opening of the menu. All plugins
    /// answer at the same time; one that is late gets the stored titles.
    void askPluginsForTitles(const QList<MenuItem>& topLevel);

    MenuEntry buildMenuItem(const MenuItem& item) const;
    /// The entry that stands in its place while Option is held and runs it as administrator.
    std::optional<MenuEntry> buildAlternateForRoot(const MenuItem& item) const;

    static void clearIconCache();

private:
    QString title(const MenuItem& item) const;
    MenuEntry entry(const MenuItem& item, const QString& title) const;

    SubmenuCache m_submenus;
    QPointer<const QObject> m_target;
    MenuBuilder::Action m_action;
    /// By the ids of their items.
    QHash<qint64, QString> m_pluginTitles;
};
