/*
 * Makes QR codes as picture files and finds them in pictures, for Lua plugins. generate checks its
 * arguments, turns the text into modules, draws and encodes them, and writes the file last, so a
 * failure in an earlier step leaves an existing file as it was. recognize and recognizeFromScreen
 * differ only in where their picture comes from; codesIn searches it for both and builds the list.
 */
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PictureArgument.h"
#include "Core/LuaAPI/ScreenPicture.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Images/PictureEncoder.h"
#include "Platform/Images/PictureFile.h"
#include "Platform/Images/QRCode.h"

#include <cmath>
#include <QFileInfo>

namespace {

/// "#RRGGBB" or "#RRGGBBAA", with or without the "#".
std::optional<QColor> colorFromHex(const QString& text)
{
    auto digits = text.trimmed();
    if (digits.startsWith('#'))
        digits.remove(0, 1);
    bool isNumber = false;
    const auto number = digits.toUInt(&isNumber, 16);
    // The number alone isn't enough: "FFF" can be read as hexadecimal but has neither six nor
    // eight digits, so it is refused.
    if (!isNumber || (digits.size() != 6 && digits.size() != 8))
        return std::nullopt;
    // Six digits get full opacity appended, so that both forms have the same layout: "FF8000"
    // becomes 0xFF8000FF, which gives red 255, green 128, blue 0 and alpha 255.
    const auto rgba = digits.size() == 6 ? number << 8 | 0xff : number;
    const auto part = [&](int shift) { return int(rgba >> shift & 0xff); };
    return QColor(part(24), part(16), part(8), part(0));
}

/// Two colours that can be read, else black on white.
std::pair<QColor, QColor> colors(const LuaOptions& options)
{
    // One unreadable colour discards both. "red" on "#00FF00" becomes black on white, not black on
    // green, so a given colour is never paired with a default that replaced an unreadable one.
    const auto dark = colorFromHex(options.text("color").value_or("#000000"));
    const auto light = colorFromHex(options.text("backgroundColor").value_or("#FFFFFF"));
    return dark && light ? std::pair(*dark, *light)
                         : std::pair(QColor(Qt::black), QColor(Qt::white));
}

LuaResult generate(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto text = arguments.shownText(0);
    if (!text || text->isEmpty())
        return LuaResult::failure("Missing text argument");
    const auto options = arguments.options(1);
    const auto path = options.text("path");
    if (!path || path->isEmpty())
        return LuaResult::failure("Missing opts.path argument");
    using Correction = QRCode::Correction;
    static const QMap<QString, Correction> levels { { "L", Correction::Low },
        { "M", Correction::Medium }, { "Q", Correction::Quartile }, { "H", Correction::High } };
    const auto level = options.text("correctionLevel").value_or("M");
    // This has to come before levels[level], since a const QMap answers a missing key with a
    // default value and no error. Case matters: "h" is refused.
    if (!levels.contains(level))
        return LuaResult::failure("Invalid correctionLevel: " + level + ". Must be L, M, Q, or H");

    // A higher correction level leaves less room for text, so a text that fits with "L" may be too
    // long with "H".
    const auto modules = QRCode::modules(*text, levels[level]);
    if (modules.isNull())
        return LuaResult::failure("Failed to generate QR code: the text is too long");
    constexpr double usualSize = 256;
    constexpr double enough = 1 << 30;
    const auto [dark, light] = colors(options);
    const auto given = options.number("size").value_or(usualSize);
    // Part of a pixel counts as a whole one. What isn't a number is too small.
    const auto size = given > 0 ? qint64(std::ceil(std::min(given, enough))) : 0;
    if (size < QRCode::smallestSide(modules)) {
        return LuaResult::failure("Failed to render QR code image: this text needs "
            + QString::number(QRCode::smallestSide(modules)) + " pixels at least");
    }
    const auto picture = QRCode::draw(modules, size, dark, light);
    if (picture.isNull())
        return LuaResult::failure("Failed to render QR code image");
    // The file name's ending chooses the format: "code.png" passes "png", and "code.old.png" does
    // too.
    const auto encoded = PictureEncoder::encode(picture, QFileInfo(*path).suffix());
    if (encoded.isEmpty())
        return LuaResult::failure("Failed to encode image");
    try {
        PictureFile::replace(*path, encoded);
    } catch (const AppError& error) {
        return LuaResult::failure("Failed to write file: " + error.text());
    }
    return true;
}

Value codesIn(const QImage& picture)
{
    Value::List codes;
    // Rows of a picture count from the top, so y is turned round: in a picture 100 high, a code at
    // y 10 with height 20 gets 70, the distance from the bottom to its lower edge. Without any
    // code the list is empty.
    for (const auto& [text, bounds] : QRCode::find(picture)) {
        codes.append(Value::dictionary({
            { "type", "QRCode" },
            { "text", text },
            { "bounds",
                Value::dictionary({
                    { "x", bounds.x() },
                    // Counted from the bottom.
                    { "y", picture.height() - bounds.y() - bounds.height() },
                    { "w", bounds.width() },
                    { "h", bounds.height() },
                }) },
        }));
    }
    return codes;
}

LuaResult recognize(LuaPluginAPI&, const LuaArguments& arguments)
{
    return codesIn(pictureArgument(arguments));
}

LuaResult recognizeFromScreen(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto picture = screenPicture(arguments.options(0));
    // A failed capture is reported as such, so that the plugin can tell it from a screen without
    // codes, which gives an empty list.
    if (picture.isNull())
        return LuaResult::failure("Failed to capture screen");
    return codesIn(picture);
}

}

const LuaAPIModule& qrcodeModule()
{
    static const LuaAPIModule module {
        .path = "app.qrcode",
        .permission = "qrcode",
        .functions = {
            { .name = "generate", .handler = generate, .failureValue = false },
            { .name = "recognize", .handler = recognize },
            { .name = "recognizeFromScreen", .handler = recognizeFromScreen },
        },
    };
    return module;
}
