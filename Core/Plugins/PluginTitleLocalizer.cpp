#include "Core/Plugins/PluginTitleLocalizer.h"

#include "Platform/Base/Localized.h"

PluginTitleLocalizer& PluginTitleLocalizer::shared()
{
    static auto* localizer = new PluginTitleLocalizer;
    return *localizer;
}

void PluginTitleLocalizer::setPluginTitles(PluginTitles titles) { m_titles = std::move(titles); }

QString PluginTitleLocalizer::localizedTitle(const QString& title,
    const std::optional<QString>& pluginId, const std::optional<QString>& menuId, bool isDynamic,
    const std::optional<QString>& targetedURL, const QStringList& selectedURLs) const
{
    if (!pluginId || pluginId->isEmpty())
        return localizedTitle(title, std::nullopt);

    const auto translated
        = m_titles.localizedString ? m_titles.localizedString(title, *pluginId) : title;
    if (!isDynamic || !menuId || menuId->isEmpty() || !m_titles.dynamicTitle)
        return translated;
    return m_titles.dynamicTitle(*pluginId, *menuId, translated, targetedURL, selectedURLs);
}

QString PluginTitleLocalizer::localizedTitle(
    const QString& title, const std::optional<QString>& pluginId)
{
    const bool isFromPlugin = pluginId && !pluginId->isEmpty();
    if (isFromPlugin || title.isEmpty())
        return title;
    return localized("menu.title." + title, Fallback { title });
}
