#pragma once

#include <optional>
#include <QString>

/// Hue in degrees; the others from 0 to 1. `level` is the lightness or the value.
struct HueColor {
    double hue;
    double saturation;
    double level;
};

/// A colour whose parts go from 0 to 1; arithmetic may lead beyond.
struct RgbColor {
    double red = 0;
    double green = 0;
    double blue = 0;
    double alpha = 1;

    /// "#RGB", "#RRGGBB" or "#RRGGBBAA", also without "#".
    static std::optional<RgbColor> fromHex(const QString& text);
    /// The same with "#", or "rgb(255, 0, 0)" and "rgba(255, 0, 0, 0.5)".
    static std::optional<RgbColor> fromText(const QString& text);
    static RgbColor fromHsl(const HueColor& color);
    static RgbColor fromHsv(const HueColor& color);

    /// "#RRGGBB"
    QString hex() const;
    HueColor hsl() const;
    HueColor hsv() const;
    /// From 0 for black to 1 for white, as eyes see it.
    double luminance() const;
    /// From 1 to 21.
    double contrast(const RgbColor& other) const;
    RgbColor blended(const RgbColor& other, double ratio) const;
};
