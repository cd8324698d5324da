/*
 * Stores templates through the shared list of columns and makes menu items from them. An item gets
 * the whole common part in one copy and then loses what isn't meant for it, so a field added to
 * MenuRecord reaches new items by itself.
 */
#include "Core/Data/MenuTemplate.h"

#include "Core/Data/MenuRecordColumns.h"

MenuTemplate::MenuTemplate(
    const QString& title, const QString& actionType, bool builtin, int sortOrder)
    : MenuRecord(title, actionType, builtin, sortOrder)
{
}

std::optional<QStringList> MenuTemplate::getFileMatchPatterns() const
{
    return storedPatternList(fileMatchPatterns);
}
std::optional<QStringList> MenuTemplate::getFolderMatchPatterns() const
{
    return storedPatternList(folderMatchPatterns);
}
void MenuTemplate::setFileMatchPatterns(const std::optional<QStringList>& list)
{
    // An empty list is stored as no value instead of "[]", so it reads back as none.
    fileMatchPatterns = list && !list->isEmpty() ? storedPatterns(list) : std::nullopt;
}
void MenuTemplate::setFolderMatchPatterns(const std::optional<QStringList>& list)
{
    folderMatchPatterns = list && !list->isEmpty() ? storedPatterns(list) : std::nullopt;
}

MenuItem MenuTemplate::makeMenuItem() const
{
    MenuItem item(title, actionType);
    // Saved first, because the copy below puts the template's times over the item's own.
    const auto createdAt = item.createdAt;
    // Assigns the common part only; what MenuItem adds keeps the values from its constructor.
    static_cast<MenuRecord&>(item) = *this;

    // What belongs to the template alone, or to the item's future place.
    item.id.reset();
    item.builtin = false;
    item.description.reset();
    item.parentMenuId.reset();
    // The link back to the template; none if the template itself isn't stored yet.
    item.templateId = id;
    item.createdAt = createdAt;
    item.updatedAt = createdAt;
    return item;
}

void MenuTemplate::insert(SQLite::Database& database)
{
    MenuRecordColumns::insert(database, "menu_templates", *this);
}

bool MenuTemplate::update(SQLite::Database& database) const
{
    return MenuRecordColumns::update(database, "menu_templates", *this);
}

std::shared_ptr<MenuTemplate> MenuTemplate::fromRow(SQLite::Statement& statement)
{
    auto menuTemplate = std::make_shared<MenuTemplate>();
    MenuRecordColumns::read(statement, *menuTemplate);
    return menuTemplate;
}
