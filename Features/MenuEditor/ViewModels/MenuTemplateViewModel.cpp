/*
 * Keeps all templates as they were loaded and derives from them what the library shows. Loading
 * and searching both end in show, which groups the templates, sorts them by title, gathers those
 * of plugins by their plugin and then asks for a redraw. A search filters the full list each time,
 * so a shorter keyword brings templates back. What is known of the plugins is kept between
 * searches and forgotten at the next load.
 */
#include "Features/MenuEditor/ViewModels/MenuTemplateViewModel.h"

#include "Core/Data/IconLoader.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/ComposedText.h"
#include "Platform/Base/Values/SearchedText.h"

#include <QCollator>

namespace {

QString shownTitle(const MenuTemplate& menuTemplate)
{
    return PluginTitleLocalizer::localizedTitle(
        menuTemplate.title, menuTemplate.pluginId, menuTemplate.id);
}

/// By code point, which isn't the order of QString: that compares UTF-16 units.
void sortByTitle(MenuTemplateViewModel::Templates& templates)
{
    // The titles are worked out once, before sorting, not at each comparison. U+FF01 comes before
    // U+1F600 here; in UTF-16 the latter starts with D83D and would come first.
    std::vector<std::pair<std::u32string, std::shared_ptr<MenuTemplate>>> titled;
    for (const auto& menuTemplate : templates) {
        const auto title = composed(shownTitle(*menuTemplate));
        titled.emplace_back(title.toStdU32String(), menuTemplate);
    }
    std::ranges::stable_sort(titled, {}, [](const auto& entry) { return entry.first; });
    std::ranges::transform(
        titled, templates.begin(), [](const auto& entry) { return entry.second; });
}

void sortByName(QList<PluginSubGroup>& subGroups)
{
    QCollator collator;
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    // Stable, so plugins of the same name stay in the order of their ids, as the map gave them.
    std::ranges::stable_sort(subGroups,
        [&](const auto& a, const auto& b) { return collator(a.pluginName, b.pluginName); });
}

}

MenuTemplateViewModel::MenuTemplateViewModel()
{
    searchKeywordInput.subscribe([this](const QString& keyword) { search(keyword); })
        .disposedBy(m_disposeBag);
}

void MenuTemplateViewModel::loadTemplates(const Templates& templates)
{
    m_allTemplates = templates;
    // Cleared before show, which fills it again, so that names and icons of changed plugins are
    // read anew.
    m_knownPlugins.clear();
    show(templates);
    Log::info("[MenuTemplateViewModel] Loaded ", templates.size(), " templates");
}

void MenuTemplateViewModel::search(const QString& keyword)
{
    const auto found = filtered(keyword);
    show(found);
    Log::debug("[MenuTemplateViewModel] Search keyword: '", keyword, "', filtered to ",
        found.size(), " items");
}

MenuTemplateViewModel::Templates MenuTemplateViewModel::filtered(const QString& keyword) const
{
    // An empty keyword is contained in every title and so brings all templates back.
    const auto text = searched(keyword.trimmed());
    auto found = m_allTemplates;
    found.removeIf([&](const auto& menuTemplate) {
        // Both the shown title and the stored one are searched, so a template is also found by its
        // untranslated name.
        return !searched(shownTitle(*menuTemplate)).contains(text)
            && !searched(menuTemplate->title).contains(text);
    });
    return found;
}

void MenuTemplateViewModel::show(const Templates& templates)
{
    Grouping grouping;
    for (const auto& menuTemplate : templates) {
        // A template without a category, or with one that is no group, lands among the built-in
        // actions instead of vanishing.
        const auto group = menuGroup(menuTemplate->category.value_or(QString()));
        grouping[group.value_or(MenuGroup::builtinActions)].append(menuTemplate);
    }
    for (auto& group : grouping)
        sortByTitle(group);
    // Made after the sorting, so the templates within each plugin are in the order of their titles
    // too.
    m_pluginSubGroups = subGroups(grouping.value(MenuGroup::plugins));
    m_groupedMenus = grouping;
    // Sent last, when both the groups and the plugins' groups are up to date for whoever reads
    // them.
    shouldReload.send({});
}

QList<PluginSubGroup> MenuTemplateViewModel::subGroups(const Templates& templates)
{
    QMap<QString, PluginSubGroup> byPlugin;
    for (const auto& menuTemplate : templates) {
        // It gets no group of a plugin but stays in the plugins' group as a whole.
        if (!menuTemplate->pluginId)
            continue;
        const auto& pluginId = *menuTemplate->pluginId;
        if (!byPlugin.contains(pluginId))
            byPlugin.insert(pluginId, emptySubGroup(pluginId));
        byPlugin[pluginId].templates.append(menuTemplate);
    }
    auto subGroups = byPlugin.values();
    sortByName(subGroups);
    return subGroups;
}

PluginSubGroup MenuTemplateViewModel::emptySubGroup(const QString& pluginId)
{
    if (const auto known = m_knownPlugins.constFind(pluginId); known != m_knownPlugins.constEnd())
        return *known;

    PluginSubGroup subGroup { .pluginId = pluginId, .pluginName = localized("未知插件") };
    // The name comes from the plugin's configuration if there is one, else an installed plugin
    // shows its id, and any other keeps the general name set above.
    if (const auto config = PluginConfigCache::shared().config(pluginId)) {
        subGroup.pluginName = config->localized(config->metadata.name);
        if (config->metadata.icon)
            subGroup.iconPath = IconLoader::fileInside(config->installPath, *config->metadata.icon);
    } else if (Plugin::installed(pluginId)) {
        subGroup.pluginName = pluginId;
    }
    // Remembered while still without templates: the caller fills its own copy, so one search's
    // finds don't show up in the next.
    m_knownPlugins.insert(pluginId, subGroup);
    return subGroup;
}
