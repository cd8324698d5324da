#pragma once

#include <concepts>
#include <functional>
#include <optional>
#include <QStringList>

/// A menu entry whose title can be shown in the user's language.
template <class T>
concept PluginTitleLocalizable = requires(const T& entry)
{
    {
        entry.title
        } -> std::convertible_to<QString>;
    {
        entry.pluginId
        } -> std::convertible_to<std::optional<QString>>;
    {
        entry.templateId
        } -> std::convertible_to<std::optional<qint64>>;
    {
        entry.pluginMenuId
        } -> std::convertible_to<std::optional<QString>>;
    {
        entry.isDynamic
        } -> std::convertible_to<bool>;
};

/// Finds the title that the user sees for a stored one.
class PluginTitleLocalizer {
public:
    static PluginTitleLocalizer& shared();

    /// What only the plugin host can answer. The application sets it; without it plugin titles
    /// stay as they are stored.
    struct PluginTitles {
        std::function<QString(const QString& title, const QString& pluginId)> localizedString;
        std::function<QString(const QString& pluginId, const QString& menuId,
            const QString& defaultTitle, const std::optional<QString>& targetedURL,
            const QStringList& selectedURLs)>
            dynamicTitle;
    };
    void setPluginTitles(PluginTitles titles);

    QString localizedTitle(const QString& title, const std::optional<QString>& pluginId,
        const std::optional<qint64>& templateId, const std::optional<QString>& menuId,
        bool isDynamic, const std::optional<QString>& targetedURL,
        const QStringList& selectedURLs) const;

    /// Translated, but never asked from the plugin.
    template <PluginTitleLocalizable Entry> QString localizedTitle(const Entry& entry) const
    {
        return localizedTitle(
            entry.title, entry.pluginId, entry.templateId, std::nullopt, false, std::nullopt, {});
    }

    /// Dynamic titles are asked from the plugin, which may take a moment.
    template <PluginTitleLocalizable Entry>
    QString localizedTitle(const Entry& entry, const std::optional<QString>& targetedURL,
        const QStringList& selectedURLs) const
    {
        return localizedTitle(entry.title, entry.pluginId, entry.templateId, entry.pluginMenuId,
            entry.isDynamic, targetedURL, selectedURLs);
    }

    /// The form for alerts and lists: titles of plugins stay as they are stored. The template is
    /// the one that the entry was made from, or that it is.
    static QString localizedTitle(const QString& title, const std::optional<QString>& pluginId,
        const std::optional<qint64>& templateId);

    /// Is it still the one that the program has given the entry?
    static bool isFactoryTitle(const QString& title, const std::optional<qint64>& templateId);

private:
    PluginTitles m_titles;
};
