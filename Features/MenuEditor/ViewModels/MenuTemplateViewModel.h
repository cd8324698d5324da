#pragma once

#include "Features/MenuEditor/ViewModels/PluginSubGroup.h"
#include "Platform/Base/Queues/Rx.h"

#include <QHash>
#include <QMap>
#include <variant>

/// The template library: its groups, its plugins, its search, and what the user wants of it.
class MenuTemplateViewModel {
public:
    using Templates = MenuTemplateManager::Templates;
    /// In the order in which the groups are declared; none is empty.
    using Grouping = QMap<MenuGroup, Templates>;

    MenuTemplateViewModel();

    /// Shows the whole list, whatever was searched before.
    void loadTemplates(const Templates& templates);

    const Subject<QString> searchKeywordInput;
    const Subject<std::monostate> refreshTapped;
    const Subject<std::shared_ptr<MenuTemplate>> addToEditorTapped;
    const Subject<Templates> addTemplatesToEditor;

    Grouping groupedMenus() const { return m_groupedMenus; }
    /// The plugins of the group `MenuGroup::plugins`, by name.
    QList<PluginSubGroup> pluginSubGroups() const { return m_pluginSubGroups; }
    /// Sent after both have changed.
    const Subject<std::monostate> shouldReload;

private:
    void search(const QString& keyword);
    Templates filtered(const QString& keyword) const;
    void show(const Templates& templates);
    QList<PluginSubGroup> subGroups(const Templates& templates);
    PluginSubGroup emptySubGroup(const QString& pluginId);

    Templates m_allTemplates;
    Grouping m_groupedMenus;
    QList<PluginSubGroup> m_pluginSubGroups;
    /// Names and icons, so that a search needn't ask for them at each letter.
    QHash<QString, PluginSubGroup> m_knownPlugins;
    DisposeBag m_disposeBag;
};
