#pragma once

#include "Platform/Desktop/Look/SystemColor.h"

/// Whether a theme for the desktop's programs is light or dark: by its background, or by its name
/// where its style sheet doesn't say.
ColorScheme schemeOfTheme(const QString& name);
