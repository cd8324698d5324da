#pragma once

#include "Core/Data/StoredTexts.h"

#include <QStringList>

/// What a menu item and a template of the library have in common. A pointer to one of these
/// fields converts to a pointer to a member of either record.
struct MenuRecord {
    /// None until the record is stored.
    std::optional<qint64> id;
    QString title;
    /// One of ActionType.
    QString actionType;
    /// Shipped with the application.
    bool builtin = false;
    std::optional<QString> description;

    /// One of IconType, and what it needs to find the picture.
    std::optional<QString> iconType;
    std::optional<QString> iconPath;
    bool showIcon = true;

    // What the action works with.
    std::optional<QString> targetPath;
    std::optional<QString> actionTarget;
    std::optional<QString> scriptType;
    std::optional<QString> scriptContent;
    std::optional<QString> scriptEnvPath;
    /// One of OpenType.
    std::optional<QString> openType;
    std::optional<QString> fileExtension;
    bool openAfterCreate = false;
    /// One of ExecPrivilege.
    QString execPrivilege = ExecPrivilege::user;
    bool requireConfirm = false;

    // The plugin behind it, and its name for the action.
    std::optional<QString> pluginId;
    std::optional<QString> pluginMenuId;
    /// The plugin is asked for the title whenever the menu opens.
    bool isDynamic = false;

    std::optional<QString> shortcutKey;
    /// One of NotifyType.
    QString notifyType = NotifyType::notification;
    bool playSound = false;
    std::optional<QString> soundPath;

    /// Of the scripts, only these go into the factory menus.
    bool primaryMenu = false;
    int sortOrder = 0;
    /// None at the top level.
    std::optional<qint64> parentMenuId;

    // The selections it is shown for. Patterns are a JSON array of texts; a count of 0 is no bound.
    bool showOnFiles = true;
    QString fileMatchType = MatchType::none;
    std::optional<QString> fileMatchPatterns;
    bool fileExecutableOnly = false;
    int minFiles = 0;
    int maxFiles = 0;
    bool showOnFolders = true;
    QString folderMatchType = MatchType::none;
    std::optional<QString> folderMatchPatterns;
    int minFolders = 0;
    int maxFolders = 0;
    bool showInContextMenu = true;
    bool showInStatusBar = false;

    /// Seconds since 1970.
    double createdAt = 0;
    double updatedAt = 0;

    bool operator==(const MenuRecord&) const = default;

protected:
    MenuRecord() = default;
    MenuRecord(QString title, QString actionType, bool builtin, int sortOrder);
};

/// The texts of a stored JSON array; none for any other text.
std::optional<QStringList> storedPatternList(const std::optional<QString>& patterns);
/// The JSON array of these texts, none for no list.
std::optional<QString> storedPatterns(const std::optional<QStringList>& list);

/// Seconds since 1970, now.
double currentTime();
