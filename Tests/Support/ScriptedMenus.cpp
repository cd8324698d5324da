/*
 * Answers menus in the user's place. ScriptedMenus opens nothing and looks the wanted title up in
 * the menu, while ObservedMenus passes it to the real view and acts from a timer. Both record the
 * menu before a callback runs, so the callback already finds it in the list.
 */
#include "Tests/Support/ScriptedMenus.h"

#include <QApplication>
#include <QTimer>
#include <QWidget>

namespace {

// Searches depth first. A disabled entry hides its whole submenu, and an entry with a submenu is
// never the result itself, even if its title matches.
std::optional<MenuEntry> findEnabled(const Menu& menu, const QString& title)
{
    for (const auto& entry : menu.entries) {
        if (!entry.enabled)
            continue;
        if (entry.submenu) {
            if (const auto found = findEnabled(*entry.submenu, title))
                return found;
        } else if (entry.title == title) {
            return entry;
        }
    }
    return std::nullopt;
}

}

std::optional<MenuEntry> ScriptedMenus::popUp(const Menu& menu, const QPoint& point)
{
    shown.append(menu);
    points.append(point);
    if (whileOpen)
        whileOpen();
    // Read only after the callback, which can therefore still set the choice.
    return choice.isEmpty() ? std::nullopt : findEnabled(menu, choice);
}

std::optional<MenuEntry> ObservedMenus::popUp(const Menu& menu, const QPoint& point)
{
    shown.append(menu);
    // Runs in the menu's own event loop.
    QTimer::singleShot(0, [this] {
        if (whileOpen)
            whileOpen();
        else if (auto* popup = QApplication::activePopupWidget())
            popup->close();
    });
    return MenuView::real().popUp(menu, point);
}

QStringList titles(const Menu& menu)
{
    QStringList titles;
    for (const auto& entry : menu.entries) {
        if (entry.isHidden)
            continue;
        titles.append(entry.kind == MenuEntry::Kind::Separator ? "-" : entry.title);
        // A menu File with Open and Quit becomes "File [Open, Quit]". Hidden entries are left out
        // at each level.
        if (entry.submenu)
            titles.last() += " [" + ::titles(*entry.submenu).join(", ") + ']';
    }
    return titles;
}
