#pragma once

#include "Core/Lua/LuaArguments.h"

#include <QImage>

/// The table `rect` of a plugin's options, when all of its four numbers are there.
std::optional<QRectF> rectOption(const LuaOptions& options);

/// What a display shows, by the options `displayId` and `rect` of a plugin. A null picture without
/// such a display or without the right to read the screen.
QImage screenPicture(const LuaOptions& options);
