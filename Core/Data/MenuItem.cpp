/*
 * Builds menu items, reads and writes them as rows of their table, and tidies the file extensions
 * that people type. Storing, loading and merging all walk the same list of columns, so a field
 * missing from that list is neither saved nor merged.
 */
#include "Core/Data/MenuItem.h"

#include "Core/Data/MenuRecordColumns.h"

#include <QSet>

MenuItem::MenuItem(const QString& title, const QString& actionType, const QString& location,
    bool enabled, bool builtin, int sortOrder)
    : MenuRecord(title, actionType, builtin, sortOrder)
    , menuLocation(location)
    , enabled(enabled)
{
    // Derived from the location once, here; changing menuLocation later doesn't update them.
    showInContextMenu = location == MenuLocation::context;
    showInStatusBar = location == MenuLocation::statusBar;
}

bool MenuItem::supportsExecPrivilege(
    const QString& actionType, const std::optional<QString>& actionTarget)
{
    static const QSet<QString> supported { ActionType::script, ActionType::newFile,
        ActionType::copyTo, ActionType::moveTo, ActionType::plugin };
    // Of the builtin operations only the new folder qualifies, so the target is looked at for that
    // type alone.
    return supported.contains(actionType)
        || (actionType == ActionType::builtin && actionTarget == BuiltinOperation::newFolder);
}

QString MenuItem::typedExtension(const QString& text)
{
    // Chinese input methods write the dot so, and may write all letters wide.
    auto extension = text.normalized(QString::NormalizationForm_KC).trimmed().replace(u'。', u'.');
    // Removes the star but keeps the dot.
    if (extension.startsWith("*."))
        extension.remove(0, 1);
    return extension;
}

QString MenuItem::normalizeExtension(const QString& text)
{
    auto extension = typedExtension(text);
    // Removes every leading dot but none inside: "*.Tar.GZ" becomes "tar.gz".
    while (extension.startsWith('.'))
        extension.remove(0, 1);
    return extension.toLower();
}

void MenuItem::applyChanges(const MenuItem& before, const MenuItem& after)
{
    // If only the title differs between the two, this item takes that title and keeps its own
    // other fields, even where they match neither.
    MenuRecordColumns::forEach<MenuItem>([&](const char*, auto field) {
        if (before.*field != after.*field)
            this->*field = after.*field;
    });
}

std::optional<QStringList> MenuItem::fileMatchPatternList() const
{
    return storedPatternList(fileMatchPatterns);
}
std::optional<QStringList> MenuItem::folderMatchPatternList() const
{
    return storedPatternList(folderMatchPatterns);
}
void MenuItem::setFileMatchPatternList(const std::optional<QStringList>& list)
{
    fileMatchPatterns = storedPatterns(list);
}
void MenuItem::setFolderMatchPatternList(const std::optional<QStringList>& list)
{
    folderMatchPatterns = storedPatterns(list);
}

void MenuItem::insert(SQLite::Database& database)
{
    MenuRecordColumns::insert(database, "menu_items", *this);
}

bool MenuItem::update(SQLite::Database& database) const
{
    return MenuRecordColumns::update(database, "menu_items", *this);
}

MenuItem MenuItem::fromRow(SQLite::Statement& statement)
{
    // Starts with the defaults; submenuItems stays empty, as it has no column.
    MenuItem item;
    MenuRecordColumns::read(statement, item);
    return item;
}
