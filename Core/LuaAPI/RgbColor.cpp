/*
 * Colours are parsed from text, turned into HSL and HSV and back, compared and mixed. Both hue
 * models share one function for finding the hue and one for building a colour from it; they differ
 * in how they derive saturation, chroma and the weakest part. Parts beyond 0 to 1 pass through the
 * arithmetic and are cut to that range when they become hex digits. Alpha comes from parsing
 * alone: colours made from a hue or by blending have the default of 1.
 */
#include "Core/LuaAPI/RgbColor.h"

#include <algorithm>
#include <cmath>
#include <QRegularExpression>
#include <QStringList>

namespace {

int byteOf(double part)
{
    // Also where the part is no number.
    if (!(part < 1))
        return 255;
    // Halves round up, so 0.5 gives 127.5 and then 128. Without the lower limit a negative number
    // would print as eight hex digits.
    return static_cast<int>(std::round(std::max(part, 0.0) * 255));
}

/// The hue that HSL and HSV share.
double hueOf(const RgbColor& color, double most, double range)
{
    // Greys have no hue, and the divisions below would be by zero.
    if (range == 0)
        return 0;
    double hue;
    // Comparing exactly is right, because `most` is a copy of one of the parts. The strongest part
    // sets the sector, and the other two say how far the hue leans from it.
    if (most == color.red)
        hue = std::fmod((color.green - color.blue) / range, 6);
    else if (most == color.green)
        hue = (color.blue - color.red) / range + 2;
    else
        hue = (color.red - color.green) / range + 4;
    hue *= 60;
    // Red with some blue comes out negative: the parts 1, 0 and 0.5 give -0.5, then -30, then 330
    // degrees.
    return hue < 0 ? hue + 360 : hue;
}

/// A pure colour of this hue, with `chroma` between its strongest and its weakest part, which is
/// `least`. Hues outside of 0 to 360 count as the last sector.
RgbColor colorOfHue(double hue, double chroma, double least)
{
    const double place = hue / 60;
    // The middle part rises and falls once in two sectors. Hue 90 has place 1.5 and so half the
    // chroma; with chroma 1 and least 0 the colour is { 0.5, 1, 0 }.
    const double middle = chroma * (1 - std::abs(std::fmod(place, 2) - 1)) + least;
    const double most = chroma + least;
    // Tested before the cast, since turning NaN or a number too great for int into one is
    // undefined. The negation sends NaN this way, too.
    if (!(place > -1 && place < 5))
        return { most, least, middle };
    switch (static_cast<int>(place)) {
    case 0: return { most, middle, least };
    case 1: return { middle, most, least };
    case 2: return { least, most, middle };
    case 3: return { least, middle, most };
    case 4: return { middle, least, most };
    default: return { most, least, middle };
    }
}

std::optional<RgbColor> fromFunction(QString text)
{
    for (const auto* word : { "rgba(", "rgb(", ")" })
        text.remove(word);
    const auto fields = text.split(',', Qt::SkipEmptyParts);
    if (fields.size() < 3)
        return std::nullopt;
    double parts[3];
    for (int index = 0; index < 3; ++index) {
        bool isNumber = false;
        parts[index] = fields[index].trimmed().toDouble(&isNumber) / 255;
        if (!isNumber)
            return std::nullopt;
    }
    bool hasAlpha = false;
    // A missing fourth field reads as an empty text, which is no number, so alpha becomes 1.
    const double alpha = fields.value(3).trimmed().toDouble(&hasAlpha);
    return RgbColor { parts[0], parts[1], parts[2], hasAlpha ? alpha : 1 };
}

}

std::optional<RgbColor> RgbColor::fromHex(const QString& text)
{
    auto digits = text.trimmed();
    if (digits.startsWith('#'))
        digits.remove(0, 1);
    // Of "darkblue" the first two letters are digits, too, but no colour.
    static const QRegularExpression number("^[0-9a-fA-F]+\\z");
    // This also keeps out a sign or "0x", which toULongLong would take.
    if (!number.match(digits).hasMatch())
        return std::nullopt;
    // More than 16 digits overflow to 0, but their count leads to the default case, so the result
    // isn't used.
    const auto value = digits.toULongLong(nullptr, 16);
    // Dividing by the greatest digit value makes short and long forms agree: "8" gives 8/15 and
    // "88" gives 136/255, the same number.
    const auto part = [&](int shift, int most) { return double((value >> shift) & most) / most; };
    switch (digits.size()) {
    case 3: return RgbColor { part(8, 0xF), part(4, 0xF), part(0, 0xF) };
    case 6: return RgbColor { part(16, 0xFF), part(8, 0xFF), part(0, 0xFF) };
    case 8: return RgbColor { part(24, 0xFF), part(16, 0xFF), part(8, 0xFF), part(0, 0xFF) };
    default: return std::nullopt;
    }
}

std::optional<RgbColor> RgbColor::fromText(const QString& text)
{
    const auto trimmed = text.trimmed();
    // Hex digits need their "#" here, so a bare "abc" is no colour, although fromHex takes it.
    if (trimmed.startsWith('#'))
        return fromHex(trimmed);
    return trimmed.startsWith("rgb", Qt::CaseInsensitive) ? fromFunction(trimmed) : std::nullopt;
}

RgbColor RgbColor::fromHsl(const HueColor& color)
{
    if (color.saturation == 0)
        return { color.level, color.level, color.level };
    // Chroma is greatest at lightness 0.5 and vanishes at black and white. Lightness 0.25 with
    // saturation 1 gives 0.5, so the parts lie between 0 and 0.5, evenly around the lightness.
    const double chroma = (1 - std::abs(2 * color.level - 1)) * color.saturation;
    return colorOfHue(color.hue, chroma, color.level - chroma / 2);
}

RgbColor RgbColor::fromHsv(const HueColor& color)
{
    if (color.saturation == 0)
        return { color.level, color.level, color.level };
    // Here the level is the strongest part itself: level 0.8 with saturation 0.5 gives chroma 0.4
    // and a weakest part of 0.4.
    const double chroma = color.level * color.saturation;
    return colorOfHue(color.hue, chroma, color.level - chroma);
}

QString RgbColor::hex() const
{
    return QString::asprintf("#%02X%02X%02X", byteOf(red), byteOf(green), byteOf(blue));
}

HueColor RgbColor::hsl() const
{
    const double most = std::max({ red, green, blue });
    const double least = std::min({ red, green, blue });
    const double range = most - least;
    const double lightness = (most + least) / 2;
    // Black and white would otherwise divide zero by zero in the next step.
    if (range == 0)
        return { 0, 0, lightness };
    const double saturation = range / (lightness < 0.5 ? most + least : 2 - most - least);
    return { hueOf(*this, most, range), saturation, lightness };
}

HueColor RgbColor::hsv() const
{
    const double most = std::max({ red, green, blue });
    const double range = most - std::min({ red, green, blue });
    return { hueOf(*this, most, range), most == 0 ? 0 : range / most, most };
}

double RgbColor::luminance() const
{
    // Undoes the gamma curve of sRGB, since the weights hold for linear light. They add up to 1,
    // so white gives 1.
    const auto linear = [](double part) {
        return part <= 0.03928 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue);
}

double RgbColor::contrast(const RgbColor& other) const
{
    // The braces matter: this overload returns copies, while the one with two arguments would
    // return references to temporaries that are gone by the next line.
    const auto [darker, brighter] = std::minmax({ luminance(), other.luminance() });
    // The added 0.05 keeps the divisor above zero; black on white gives 1.05 / 0.05 = 21.
    return (brighter + 0.05) / (darker + 0.05);
}

RgbColor RgbColor::blended(const RgbColor& other, double ratio) const
{
    // A ratio of 0 keeps this colour and 1 gives the other; from 0.2 to 0.6, a ratio of 0.25 gives
    // 0.3. Ratios outside that range go beyond both colours.
    const auto mixed = [&](double from, double to) { return from + (to - from) * ratio; };
    return { mixed(red, other.red), mixed(green, other.green), mixed(blue, other.blue) };
}
