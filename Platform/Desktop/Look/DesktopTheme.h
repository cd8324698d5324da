#pragma once

#include "Platform/Desktop/Look/SystemColor.h"

#include <optional>

/// Whether a theme for the desktop's programs is light or dark: by its background, or by its name
/// where its style sheet doesn't say.
ColorScheme schemeOfTheme(const QString& name);
/// The theme in its light or dark form, such as "Greybird-dark" for "Greybird"; nothing when only
/// the other one is installed.
std::optional<QString> themeInScheme(const QString& name, ColorScheme scheme);
