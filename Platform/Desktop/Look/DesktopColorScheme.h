#pragma once

#include "Platform/Desktop/Look/SystemColor.h"

#include <functional>

/// Whether the desktop is set to light or dark: as it says itself, or by its theme. Some do
/// neither.
namespace DesktopColorScheme {

std::optional<ColorScheme> current();

/// Calls on the main thread whenever the user changes it.
void follow(std::function<void(ColorScheme)> handler);

// The user's settings themselves, which take a moment to ask. Not for the main thread.

std::optional<ColorScheme> stored();
/// Throws what the settings say against it, perhaps an empty text.
void store(ColorScheme scheme);
/// The colour of buttons and marks, on desktops where the user chooses one.
std::optional<QColor> accentColor();

}
