/*
 * Converts, mixes and picks colours for plugins. Numbers are turned from the ranges used in Lua,
 * 0-255 and percent, into the fractions that RgbColor and HueColor hold, and results go back as
 * tables of rounded numbers, hex texts or single values. Functions on hex colours share
 * withHexColor() and withTwoHexColors(), which read the texts and refuse bad ones, so the work
 * they are given sees parsed colours only. pick() alone waits for the user and has to look whether
 * its panel was cut short.
 */
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/RgbColor.h"
#include "Platform/Desktop/Dialogs/ColorPanel.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <cmath>

namespace {

/// Half away from zero. What fits no integer becomes the nearest one, and 0 when it is no number.
qint64 rounded(double number)
{
    // Just below 2^63, about 9.223e18, where qint64 ends; casting a double from beyond that is
    // undefined. Infinity is clamped, too, but NaN would pass through std::clamp, so it is sorted
    // out first.
    constexpr double limit = 9.2e18;
    if (std::isnan(number))
        return 0;
    return static_cast<qint64>(std::round(std::clamp(number, -limit, limit)));
}

// 0.126 becomes 12.6, then 13, then 0.13.
double withTwoDecimals(double number) { return std::round(number * 100) / 100; }

Value channels(const RgbColor& color)
{
    // A channel of 0.5 gives 127.5 and so 128. Alpha stays a fraction: 128 of 255, about 0.50196,
    // is shown as 0.5.
    return Value::dictionary(
        { { "r", rounded(color.red * 255) }, { "g", rounded(color.green * 255) },
            { "b", rounded(color.blue * 255) }, { "a", withTwoDecimals(color.alpha) } });
}

Value fullColor(const RgbColor& color)
{
    auto table = channels(color);
    table.insert("hex", color.hex());
    return table;
}

Value mixedColor(const RgbColor& color)
{
    // Leaves out the alpha that channels() and fullColor() carry; fromHSL(), fromHSV() and blend()
    // answer in this shape.
    return Value::dictionary(
        { { "r", rounded(color.red * 255) }, { "g", rounded(color.green * 255) },
            { "b", rounded(color.blue * 255) }, { "hex", color.hex() } });
}

std::optional<std::array<double, 3>> threeNumbers(const LuaArguments& arguments)
{
    const auto first = arguments.number(0);
    const auto second = arguments.number(1);
    const auto third = arguments.number(2);
    // One missing number refuses all three, so no channel is silently taken as 0.
    if (!first || !second || !third)
        return std::nullopt;
    return std::array { *first, *second, *third };
}

std::optional<RgbColor> channelArguments(const LuaArguments& arguments)
{
    const auto numbers = threeNumbers(arguments);
    if (!numbers)
        return std::nullopt;
    const auto& [red, green, blue] = *numbers;
    // A channel of 51 becomes 0.2. No alpha is given, so the default of RgbColor holds.
    return RgbColor { red / 255, green / 255, blue / 255 };
}

std::optional<HueColor> hueArguments(const LuaArguments& arguments)
{
    const auto numbers = threeNumbers(arguments);
    if (!numbers)
        return std::nullopt;
    // Serves HSL and HSV alike, so the level is the lightness for one and the value for the other.
    // The hue goes on unchanged, while 50 percent becomes 0.5.
    const auto& [hue, saturation, level] = *numbers;
    return HueColor { hue, saturation / 100, level / 100 };
}

LuaResult missingChannels() { return LuaResult::failure("Missing r, g, b arguments (0-255)"); }

LuaResult parse(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [text] = arguments.all<QString>("Missing color string argument");
    const auto color = RgbColor::fromText(text);
    return color ? LuaResult(fullColor(*color))
                 : LuaResult::failure("Invalid color format: " + text);
}

LuaResult hex(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto color = channelArguments(arguments);
    return color ? LuaResult(color->hex()) : missingChannels();
}

LuaResult hsl(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto color = channelArguments(arguments);
    if (!color)
        return missingChannels();
    // Turns the fractions back into percent, the reverse of hueArguments(), so the numbers can be
    // passed to fromHSL() again; only the rounding is lost.
    const auto [hue, saturation, lightness] = color->hsl();
    return Value::dictionary({ { "h", rounded(hue) }, { "s", rounded(saturation * 100) },
        { "l", rounded(lightness * 100) } });
}

LuaResult hsv(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto color = channelArguments(arguments);
    if (!color)
        return missingChannels();
    const auto [hue, saturation, value] = color->hsv();
    return Value::dictionary({ { "h", rounded(hue) }, { "s", rounded(saturation * 100) },
        { "v", rounded(value * 100) } });
}

LuaResult fromHSL(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto color = hueArguments(arguments);
    return color ? LuaResult(mixedColor(RgbColor::fromHsl(*color)))
                 : LuaResult::failure("Missing h, s, l arguments");
}

LuaResult fromHSV(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto color = hueArguments(arguments);
    return color ? LuaResult(mixedColor(RgbColor::fromHsv(*color)))
                 : LuaResult::failure("Missing h, s, v arguments");
}

/// Calls the work with the colour that the first argument names.
template <class Work> LuaResult withHexColor(const LuaArguments& arguments, Work&& work)
{
    const auto [text] = arguments.all<QString>("Missing hex color argument");
    const auto color = RgbColor::fromHex(text);
    return color ? LuaResult(work(*color)) : LuaResult::failure("Invalid hex color: " + text);
}

template <class Work> LuaResult withTwoHexColors(const LuaArguments& arguments, Work&& work)
{
    const auto [first, second] = arguments.all<QString, QString>("Missing two hex color arguments");
    // Both texts are read before either is judged, so the failure doesn't say which one was wrong.
    const auto color = RgbColor::fromHex(first);
    const auto other = RgbColor::fromHex(second);
    return color && other ? LuaResult(work(*color, *other))
                          : LuaResult::failure("Invalid hex color");
}

LuaResult rgb(LuaPluginAPI&, const LuaArguments& arguments)
{
    // The channels without the hex, which the caller has passed itself.
    return withHexColor(arguments, channels);
}

LuaResult blend(LuaPluginAPI&, const LuaArguments& arguments)
{
    return withTwoHexColors(arguments, [&](const RgbColor& color, const RgbColor& other) {
        // In percent, 50 when missing: 25 gives 0.25, -20 gives 0 and 150 gives 1. NaN is not less
        // than 1 and so ends as 1, too, where std::clamp would let it through.
        const double ratio = arguments.number(2).value_or(50) / 100;
        return mixedColor(color.blended(other, ratio < 1 ? std::max(ratio, 0.0) : 1));
    });
}

/// In percent, like what is added to it. Many greys end halfway between two channel values, and
/// there the sum of fractions would be rounded otherwise.
double lightnessOf(const RgbColor& color) { return color.hsl().level * 100; }

QString withLightness(const RgbColor& color, double percent)
{
    // Hue and saturation stay as they are; only the level is replaced, and it goes from percent
    // back to a fraction.
    auto changed = color.hsl();
    changed.level = percent / 100;
    return RgbColor::fromHsl(changed).hex();
}

LuaResult lighten(LuaPluginAPI&, const LuaArguments& arguments)
{
    return withHexColor(arguments, [&](const RgbColor& color) {
        const double amount = arguments.number(1).value_or(10);
        // The amount is added in points, not in proportion: 40 and 10 give 50, while 95 and 10
        // stop at 100, which is white.
        return withLightness(color, std::min(lightnessOf(color) + amount, 100.0));
    });
}

LuaResult darken(LuaPluginAPI&, const LuaArguments& arguments)
{
    return withHexColor(arguments, [&](const RgbColor& color) {
        const double amount = arguments.number(1).value_or(10);
        // The mirror of lighten(): 40 less 10 gives 30, while 5 less 10 stops at 0, which is
        // black.
        return withLightness(color, std::max(lightnessOf(color) - amount, 0.0));
    });
}

LuaResult contrast(LuaPluginAPI&, const LuaArguments& arguments)
{
    return withTwoHexColors(arguments, [](const RgbColor& color, const RgbColor& other) {
        return withTwoDecimals(color.contrast(other));
    });
}

LuaResult isLight(LuaPluginAPI&, const LuaArguments& arguments)
{
    // The comparison is strict, so a luminance of exactly 0.179 counts as dark.
    return withHexColor(arguments, [](const RgbColor& color) { return color.luminance() > 0.179; });
}

LuaResult pick(LuaPluginAPI& api, const LuaArguments&)
{
    // pick() returns once the panel is closed, and only then can it be told whether the plugin
    // went away meanwhile; the check must stay behind it. As the panel offers alpha, the answer is
    // a fullColor(), which keeps it.
    const auto color = ColorPanel { .showsAlpha = true }.pick().toRgb();
    // Nobody has chosen the colour of a panel that was closed with its plugin.
    if (api.dialogs()->areUnwanted())
        return api.cutShort();
    return fullColor({ color.redF(), color.greenF(), color.blueF(), color.alphaF() });
}

}

const LuaAPIModule& colorModule()
{
    static const LuaAPIModule module {
        .path = "app.color",
        .functions = {
            { .name = "parse", .handler = parse },
            { .name = "hex", .handler = hex },
            { .name = "rgb", .handler = rgb },
            { .name = "hsl", .handler = hsl },
            { .name = "hsv", .handler = hsv },
            { .name = "fromHSL", .handler = fromHSL },
            { .name = "fromHSV", .handler = fromHSV },
            { .name = "blend", .handler = blend },
            { .name = "lighten", .handler = lighten },
            { .name = "darken", .handler = darken },
            { .name = "contrast", .handler = contrast },
            { .name = "isLight", .handler = isLight },
            { .name = "pick", .handler = pick },
        },
    };
    return module;
}
