#pragma once

#include "Core/UI/MenuView.h"
#include "Tests/Support/Substitute.h"

/// Keeps the menus that would open, and chooses for the user.
class ScriptedMenus : public MenuView {
public:
    /// The entry to choose from each menu or its submenus; nothing closes it, as does one that is
    /// disabled.
    QString choice;
    /// Runs while a menu is open.
    std::function<void()> whileOpen;
    QList<Menu> shown;
    QList<QPoint> points;

    std::optional<MenuEntry> popUp(const Menu& menu, const QPoint& point) override;

private:
    Substitute<MenuView> m_substitute { *this };
};

/// Opens real menus. Without `whileOpen` they close again at once, else it has to see to that.
class ObservedMenus : public MenuView {
public:
    std::function<void()> whileOpen;
    QList<Menu> shown;

    std::optional<MenuEntry> popUp(const Menu& menu, const QPoint& point) override;

private:
    Substitute<MenuView> m_substitute { *this };
};

/// The titles of a menu, with "-" for separators; entries of submenus follow in brackets.
QStringList titles(const Menu& menu);
