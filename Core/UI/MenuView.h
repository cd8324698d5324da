#pragma once

#include "Core/UI/Menu.h"
#include "Platform/Base/Service.h"

#include <optional>
#include <QPoint>

/// Shows menus on the screen. On the main thread.
class MenuView : public Service<MenuView> {
public:
    /// Opens the menu at this point, in the server's pixels, and answers the chosen entry once the
    /// menu has closed. The caller then runs its action.
    virtual std::optional<MenuEntry> popUp(const Menu& menu, const QPoint& point) = 0;

    static MenuView& real();
};
