/*
 * Turns a short text into stored menu items and back again, so that a test can compare whole menus
 * as strings.
 */
#include "Tests/Support/LetteredMenu.h"

#include "Tests/Support/TestContainer.h"

LetteredMenu::LetteredMenu(const QString& letters, MenuDisplayType menu)
    : source(std::make_shared<MenuDataSource>(menuLocation(menu)))
{
    // Before loading, so that the source starts without items.
    TestContainer::emptyMenus();
    source->loadAllMenus();
    QList<MenuItem> groups;
    std::optional<MenuItem> last;
    // For "G(ab)c", G is added at the top, "(" makes it the parent of a and b, and ")" returns to
    // the top for c. A "(" needs a letter before it.
    for (const auto letter : letters) {
        if (letter == '(')
            groups.append(*last);
        else if (letter == ')')
            groups.removeLast();
        else
            last = source->addMenuItem(
                { letter, letter.isUpper() ? ActionType::submenu : ActionType::script },
                groups.isEmpty() ? std::nullopt : std::optional(groups.last()));
    }
    // A test's undo then can't take back the building of the menu.
    source->resetUndoHistory();
}

QString LetteredMenu::letters(const std::optional<qint64>& parentId) const
{
    QString letters;
    for (const auto& item : source->siblings(parentId)) {
        // A group without children is written as its letter alone, without parentheses.
        const auto children = this->letters(item.id);
        letters += item.title + (children.isEmpty() ? QString() : '(' + children + ')');
    }
    return letters;
}

std::optional<MenuItem> LetteredMenu::item(const QString& title) const
{
    const auto items = source->allMenuItems();
    const auto found = std::ranges::find(items, title, &MenuItem::title);
    return found == items.end() ? std::nullopt : std::optional(*found);
}
