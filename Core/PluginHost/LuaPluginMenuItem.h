#pragma once

#include <optional>
#include <QStringList>

class MenuTemplate;

/// A menu item that a loaded plugin contributes, and the rules that tell for which selection.
struct LuaPluginMenuItem {
    LuaPluginMenuItem() = default;
    explicit LuaPluginMenuItem(const MenuTemplate& menuTemplate);

    /// What the plugin's handler is registered under.
    QString id;
    QString title;
    std::optional<QString> iconPath;
    bool showInStatusBar = false;

    // Counts of 0 are no bound.
    bool showOnFiles = true;
    /// "extension" and "regex" narrow the selection, everything else lets it pass.
    std::optional<QString> fileMatchType;
    std::optional<QStringList> fileMatchPatterns;
    bool fileExecutableOnly = false;
    int minFiles = 0;
    int maxFiles = 0;
    bool showOnFolders = true;
    /// Only "regex" narrows the selection.
    std::optional<QString> folderMatchType;
    std::optional<QStringList> folderMatchPatterns;
    int minFolders = 0;
    int maxFolders = 0;

    /// The plugin is asked for the title whenever the menu opens.
    bool isDynamic = false;

    bool shouldShow(const QStringList& selection) const
    {
        return !matchingItems(selection).isEmpty();
    }
    /// The selected paths that it applies to, files first.
    QStringList matchingItems(const QStringList& selection) const;

private:
    QStringList matchesFiles(QStringList files) const;
    QStringList matchesFolders(QStringList folders) const;
};
