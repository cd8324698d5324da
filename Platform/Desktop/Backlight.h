#pragma once

#include <optional>

/// The brightness of a built-in display, from 0 to 1. Others can't be asked.
class Backlight {
public:
    /// Of the first display that tells it.
    static std::optional<double> brightness();
    /// False when no display takes it.
    static bool setBrightness(double brightness);
};
