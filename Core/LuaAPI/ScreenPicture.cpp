/*
 * A plugin's options become a picture of a display or a part of it, and what is refused here comes
 * back as a null QImage.
 */
#include "Core/LuaAPI/ScreenPicture.h"

#include "Platform/Desktop/Devices/Displays.h"
#include "Platform/Desktop/Devices/PrivacyState.h"

#include <limits>

std::optional<QRectF> rectOption(const LuaOptions& options)
{
    const auto rect = options.options("rect");
    const auto x = rect.number("x");
    const auto y = rect.number("y");
    const auto width = rect.number("w");
    const auto height = rect.number("h");
    // A rect that lacks one of its numbers counts as none, so the whole display is taken.
    return x && y && width && height ? std::optional(QRectF(*x, *y, *width, *height))
                                     : std::nullopt;
}

QImage screenPicture(const LuaOptions& options)
{
    if (!PrivacyState::shared().screenRecording().value())
        return {};
    const auto id = options.integer("displayId");
    // Checked before the cast, which would turn 4294967296 into 0 and so name another display.
    if (id && (*id < 0 || *id > std::numeric_limits<quint32>::max()))
        return {};
    const auto display = id ? std::optional(quint32(*id)) : std::nullopt;
    const auto part = rectOption(options);
    if (!part)
        return Displays::shared().picture(display);
    // Also false for what isn't a number.
    const QRectF sensible(-1e6, -1e6, 2e6, 2e6);
    // The bounds keep the rounded corners within int. Rounding goes outwards: x 0.5 with width 10
    // becomes x 0 with width 11.
    return part->width() > 0 && part->height() > 0 && sensible.contains(*part)
        ? Displays::shared().picture(display, part->toAlignedRect())
        : QImage();
}
