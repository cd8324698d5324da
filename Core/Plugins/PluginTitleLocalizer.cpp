/*
 * Titles that come with a plugin id go through the callbacks in `m_titles`: the plain translation
 * comes first and then serves as the default for a dynamic title. Titles without one go to the
 * static overload, which needs no callbacks and looks in the program's own strings, where the
 * words of a template win as long as its title is still the built-in one.
 */
#include "Core/Plugins/PluginTitleLocalizer.h"

#include "Core/Data/MenuTemplateManager.h"
#include "Platform/Base/Localized.h"

PluginTitleLocalizer& PluginTitleLocalizer::shared()
{
    // Never deleted, so it outlives the static objects that are destroyed at exit.
    static auto* localizer = new PluginTitleLocalizer;
    return *localizer;
}

void PluginTitleLocalizer::setPluginTitles(PluginTitles titles) { m_titles = std::move(titles); }

QString PluginTitleLocalizer::localizedTitle(const QString& title,
    const std::optional<QString>& pluginId, const std::optional<qint64>& templateId,
    const std::optional<QString>& menuId, bool isDynamic, const std::optional<QString>& targetedURL,
    const QStringList& selectedURLs) const
{
    if (!pluginId || pluginId->isEmpty())
        return localizedTitle(title, std::nullopt, templateId);

    const auto translated
        = m_titles.localizedString ? m_titles.localizedString(title, *pluginId) : title;
    if (!isDynamic || !menuId || menuId->isEmpty() || !m_titles.dynamicTitle)
        return translated;
    return m_titles.dynamicTitle(*pluginId, *menuId, translated, targetedURL, selectedURLs);
}

QString PluginTitleLocalizer::localizedTitle(const QString& title,
    const std::optional<QString>& pluginId, const std::optional<qint64>& templateId)
{
    const bool isFromPlugin = pluginId && !pluginId->isEmpty();
    // An empty title would otherwise be looked up under the bare prefix as its key.
    if (isFromPlugin || title.isEmpty())
        return title;
    // Other words of the same language, which nobody wants for a title of their own.
    const auto ofTemplate = localized("template.title." + title, Fallback {});
    if (!ofTemplate.isEmpty() && isFactoryTitle(title, templateId))
        return ofTemplate;
    return localized("menu.title." + title, Fallback { title });
}

bool PluginTitleLocalizer::isFactoryTitle(
    const QString& title, const std::optional<qint64>& templateId)
{
    const auto menuTemplate
        = templateId ? MenuTemplateManager::shared().fetch(*templateId) : nullptr;
    // Without a template id the pointer is null and the answer is no.
    return menuTemplate && menuTemplate->builtin && menuTemplate->title == title;
}
