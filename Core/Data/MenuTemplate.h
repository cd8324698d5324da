#pragma once

#include "Core/Data/MenuItem.h"

#include <memory>

/// One entry of the template library: a row of the table `menu_templates`.
class MenuTemplate : public MenuRecord {
public:
    MenuTemplate() = default;
    MenuTemplate(const QString& title, const QString& actionType, bool builtin, int sortOrder);

    /// The raw value of a MenuGroup.
    std::optional<QString> category;
    /// Names a factory template in every version of the application.
    std::optional<QString> identifier;

    std::optional<QStringList> getFileMatchPatterns() const;
    std::optional<QStringList> getFolderMatchPatterns() const;
    void setFileMatchPatterns(const std::optional<QStringList>& list);
    void setFolderMatchPatterns(const std::optional<QStringList>& list);

    /// A new menu item that isn't stored yet and has no place in a menu.
    MenuItem makeMenuItem() const;

    /// A new row; the template gets its id.
    void insert(SQLite::Database& database);
    /// Writes every field; false when no row has the id any more.
    bool update(SQLite::Database& database) const;
    /// From a row of `SELECT * FROM menu_templates`.
    static std::shared_ptr<MenuTemplate> fromRow(SQLite::Statement& statement);
};
