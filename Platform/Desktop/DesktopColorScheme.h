#pragma once

#include "Platform/Desktop/SystemColor.h"

#include <functional>

/// Whether the desktop is set to light or dark. Not every desktop says so.
namespace DesktopColorScheme {

std::optional<ColorScheme> current();

/// Calls on the main thread whenever the user changes it.
void follow(std::function<void(ColorScheme)> handler);

}
