#pragma once

#include "Core/Lua/LuaArguments.h"

#include <QImage>

/// The picture in the file that the first argument names. Throws what a plugin is told when there
/// is none.
QImage pictureArgument(const LuaArguments& arguments);

/// "Failed to load image: /a.jpg", followed by the reason.
QString unreadPicture(const QString& path, const QString& complaint = "Failed to load image: ");
