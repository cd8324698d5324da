#pragma once

#include "Core/Data/MenuRecord.h"

#include <QList>

namespace SQLite {
class Database;
class Statement;
}

/// One entry of a menu as the user has set it up: a row of the table `menu_items`.
class MenuItem : public MenuRecord {
public:
    MenuItem() = default;
    MenuItem(const QString& title, const QString& actionType,
        const QString& location = MenuLocation::context, bool enabled = true, bool builtin = false,
        int sortOrder = 0);

    /// One of MenuLocation.
    QString menuLocation = MenuLocation::context;
    bool enabled = true;
    /// Starts the application once for each selected item.
    bool openEachSeparately = false;
    bool revealAfterAction = false;
    /// The template it was made from.
    std::optional<qint64> templateId;
    /// Filled by those who build a tree; never stored.
    QList<MenuItem> submenuItems;

    bool operator==(const MenuItem&) const = default;

    bool isSubmenu() const { return actionType == ActionType::submenu; }
    bool isSeparator() const { return actionType == ActionType::separator; }
    /// The user may choose to run this action as root.
    static bool supportsExecPrivilege(
        const QString& actionType, const std::optional<QString>& actionTarget);
    /// ".txt" for "*.txt", as people write it for other programs, and "txt" for "txt".
    static QString typedExtension(const QString& text);
    /// "txt" for " .TXT".
    static QString normalizeExtension(const QString& text);

    /// Takes over the stored fields in which the two others differ, from the second.
    void applyChanges(const MenuItem& before, const MenuItem& after);

    std::optional<QStringList> fileMatchPatternList() const;
    std::optional<QStringList> folderMatchPatternList() const;
    void setFileMatchPatternList(const std::optional<QStringList>& list);
    void setFolderMatchPatternList(const std::optional<QStringList>& list);

    /// A new row. An id that is set already is kept, else it gets the new one.
    void insert(SQLite::Database& database);
    /// Writes every field; false when no row has the id any more.
    bool update(SQLite::Database& database) const;
    /// From a row of `SELECT * FROM menu_items`.
    static MenuItem fromRow(SQLite::Statement& statement);
};
