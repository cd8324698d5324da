#pragma once

#include "Core/UI/Menu.h"
#include "Platform/Base/Values/Value.h"

/// What an entry of such a menu may say.
inline const QStringList statusBarMenuOptions { "title", "id", "icon", "enabled", "checked",
    "separator", "children" };

/// The menu that a plugin has described for its item in the panel. The symbols have the colour of
/// the moment, so make it when it opens. `chosen` gets the `id` of an entry, else its title.
Menu statusBarMenu(
    const Value::List& entries, const std::function<void(const QString& identifier)>& chosen);
