#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PictureArgument.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/OtherCase.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Images/PictureDrawing.h"
#include "Platform/Images/PictureEncoder.h"
#include "Platform/Images/PictureFile.h"
#include "Platform/Images/PictureProperties.h"

#include <cmath>
#include <filesystem>
#include <QFileInfo>

namespace {

QString extension(const QString& path) { return QFileInfo(path).suffix().toLower(); }

bool isReadableFile(const QString& path)
{
    QFile file;
    return PictureFile::open(path, file);
}

LuaResult loadFailure(const QString& path) { return LuaResult::failure(unreadPicture(path)); }

LuaResult save(const QImage& picture, const QString& path, const QString& format)
{
    const auto failed = [](const QString& message) {
        Log::error("[LuaPluginAPI] ", message);
        return LuaResult::failure(message);
    };
    if (picture.isNull())
        return failed("Failed to create bitmap representation, try another size");
    const auto encoded = PictureEncoder::encode(picture, format);
    if (encoded.isEmpty())
        return failed("Failed to create image data for format: " + format);
    try {
        PictureFile::replace(path, encoded);
    } catch (const AppError& error) {
        return failed("Failed to save image: " + error.text());
    }
    Log::debug("[LuaPluginAPI] Image saved: ", path);
    return true;
}

/// Only the first page or frame is read, and the others would be gone with their file. So would a
/// drawing's lines and texts.
void requireOtherTarget(const QString& source, const QString& target)
{
    std::error_code missing;
    // Qt would take all names that aren't UTF-8 for the same.
    const bool isSame = std::filesystem::equivalent(
                            pathBytes(source).constData(), pathBytes(target).constData(), missing)
        || (Files::exists(target) && isInOtherCase(target, source));
    if (!isSame)
        return;
    if (const int count = PictureFile::pageCount(source); count > 1) {
        throw AppError("Image", 2,
            localized("「%@」有 %@ 页或帧，其中只有第一个会留下。请选择另一个目标。",
                QFileInfo(source).fileName(), QString::number(count)));
    }
    if (PictureFile::isDrawing(source)) {
        throw AppError("Image", 3,
            localized("「%@」是矢量图，替换后只会留下像素。请选择另一个目标。",
                QFileInfo(source).fileName()));
    }
}

QImage load(const QString& path) { return PictureFile::load(path, PictureFile::Shades::All); }

/// Loads the first path's picture and saves what is made of it at the second.
template <class Draw> LuaResult redraw(const QString& source, const QString& target, Draw draw)
{
    requireOtherTarget(source, target);
    const auto picture = load(source);
    if (picture.isNull()) {
        Log::error("[LuaPluginAPI] Failed to load image: ", source);
        return loadFailure(source);
    }
    return save(draw(picture), target, extension(target));
}

LuaResult size(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    const auto size = PictureFile::size(path);
    if (!size) {
        Log::error("[LuaPluginAPI] Failed to load image: ", path);
        return loadFailure(path);
    }
    return Value::dictionary({ { "width", size->width() }, { "height", size->height() } });
}

LuaResult format(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    static const QMap<QString, QString> names { { "jpg", "jpeg" }, { "tif", "tiff" },
        { "heif", "heic" } };
    const auto name = extension(path);
    return names.value(name, name);
}

LuaResult convert(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [source, target]
        = arguments.all<QString, QString>("Missing srcPath or destPath argument");
    requireOtherTarget(source, target);
    const auto picture = load(source);
    if (picture.isNull()) {
        Log::error("[LuaPluginAPI] Failed to load image: ", source);
        return loadFailure(source);
    }
    return save(picture, target, arguments.text(2).value_or(extension(target)));
}

QImage resized(const QString& source, const QImage& picture, double width, double height)
{
    const auto result = PictureDrawing::resized(picture, width, height);
    const auto drawing = PictureFile::loadDrawing(source, result.size());
    return drawing.isNull() ? result : drawing;
}

LuaResult resize(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [source, target, width, height] = arguments.all<QString, QString, double, double>(
        "Missing srcPath, destPath, width or height argument");
    return redraw(source, target,
        [&](const QImage& picture) { return resized(source, picture, width, height); });
}

LuaResult scale(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [source, target, factor]
        = arguments.all<QString, QString, double>("Missing srcPath, destPath or factor argument");
    return redraw(source, target, [&](const QImage& picture) {
        return resized(source, picture, picture.width() * factor, picture.height() * factor);
    });
}

LuaResult rotate(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [source, target, degrees]
        = arguments.all<QString, QString, double>("Missing srcPath, destPath or degrees argument");
    return redraw(source, target,
        [&](const QImage& picture) { return PictureDrawing::rotated(picture, degrees); });
}

LuaResult crop(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [source, target, x, y, width, height]
        = arguments.all<QString, QString, double, double, double, double>(
            "Missing srcPath, destPath or rect arguments");
    return redraw(source, target, [&](const QImage& picture) {
        return PictureDrawing::cropped(picture, { x, y, width, height });
    });
}

LuaResult exif(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    if (!isReadableFile(path))
        return LuaResult::failure(unreadPicture(path, "Failed to open image: "));
    if (const auto properties = PictureProperties::read(path))
        return *properties;
    return LuaResult::failure("Failed to read image properties: " + path);
}

LuaResult thumbnail(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto source = arguments.text(0);
    const auto target = arguments.text(1);
    const auto largestSide = arguments.number(2);
    if (!source || !target || !largestSide || !std::isfinite(*largestSide))
        return LuaResult::failure("Missing srcPath, destPath or maxSize argument");
    requireOtherTarget(*source, *target);
    if (!isReadableFile(*source))
        return LuaResult::failure(unreadPicture(*source, "Failed to open image: "));
    constexpr double enough = 1 << 30;
    auto picture = *largestSide < 1
        ? QImage()
        : PictureFile::loadThumbnail(*source, qint64(std::min(*largestSide, enough)));
    if (picture.isNull()) {
        const QString complaint = "Failed to create thumbnail: ";
        return LuaResult::failure(
            *largestSide < 1 ? complaint + *source : unreadPicture(*source, complaint));
    }
    // With what its format makes of the original's, documents would show it as large as that one.
    constexpr int dotsPerMeter = 2835;
    picture.setDotsPerMeterX(dotsPerMeter);
    picture.setDotsPerMeterY(dotsPerMeter);
    const auto encoded = PictureEncoder::encode(picture, extension(*target));
    if (encoded.isEmpty())
        return LuaResult::failure("Failed to encode thumbnail");
    try {
        PictureFile::replace(*target, encoded);
    } catch (const AppError& error) {
        return LuaResult::failure("Failed to save thumbnail: " + error.text());
    }
    Log::debug("[Image] Thumbnail created: ", *target);
    return true;
}

double opacity(const LuaOptions& options, double usual)
{
    const auto opacity = options.number("opacity").value_or(usual);
    return std::isnan(opacity) ? usual : std::clamp(opacity, 0.0, 1.0);
}

PictureDrawing::Label label(const QString& text, const LuaOptions& options)
{
    static const QMap<QString, QColor> colors { { "black", Qt::black }, { "red", Qt::red },
        { "blue", Qt::blue }, { "green", Qt::green }, { "gray", QColor(128, 128, 128) },
        { "grey", QColor(128, 128, 128) } };
    constexpr double usualFontSize = 24;
    const auto fontSize = options.number("fontSize").value_or(usualFontSize);
    auto color = colors.value(options.text("color").value_or(QString()).toLower(), Qt::white);
    color.setAlphaF(float(opacity(options, 0.5)));
    return {
        .text = PlainText::onOneLine(text),
        .fontSize = std::isfinite(fontSize) && fontSize > 0 ? fontSize : usualFontSize,
        .color = color,
        .position = options.text("position").value_or(QString()),
    };
}

LuaResult watermark(LuaPluginAPI&, const LuaArguments& arguments)
{
    const QString usage = "Missing srcPath, destPath or text argument";
    const auto [source, target] = arguments.all<QString, QString>(usage);
    const auto text = arguments.shownText(2);
    if (!text)
        return LuaResult::failure(usage);
    return redraw(source, target, [&](const QImage& picture) {
        const auto labelled = PictureDrawing::labelled(picture, label(*text, arguments.options(3)));
        if (labelled.isNull())
            throw AppError("Image", 1, "The text lies outside the picture, try a smaller fontSize");
        return labelled;
    });
}

LuaResult flip(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [source, target, direction] = arguments.all<QString, QString, QString>(
        "Missing srcPath, destPath or direction argument");
    requireOtherTarget(source, target);
    const auto picture = load(source);
    if (picture.isNull())
        return loadFailure(source);
    const bool isHorizontal = direction.toLower() == "horizontal";
    if (!isHorizontal && direction.toLower() != "vertical")
        return LuaResult::failure(
            "Invalid direction: '" + direction + "'. Use 'horizontal' or 'vertical'");
    return save(picture.mirrored(isHorizontal, !isHorizontal), target, extension(target));
}

LuaResult grayscale(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [source, target]
        = arguments.all<QString, QString>("Missing srcPath or destPath argument");
    return redraw(source, target, PictureDrawing::grayscale);
}

LuaResult composite(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [basePath, overlayPath, target] = arguments.all<QString, QString, QString>(
        "Missing basePath, overlayPath or destPath argument");
    requireOtherTarget(basePath, target);
    requireOtherTarget(overlayPath, target);
    const auto base = load(basePath);
    if (base.isNull())
        return LuaResult::failure(unreadPicture(basePath, "Failed to load base image: "));
    const auto overlay = load(overlayPath);
    if (overlay.isNull())
        return LuaResult::failure(unreadPicture(overlayPath, "Failed to load overlay image: "));
    const auto options = arguments.options(3);
    const QPointF place(options.number("x").value_or(0), options.number("y").value_or(0));
    return save(PictureDrawing::composed(base, overlay, place, opacity(options, 1)), target,
        extension(target));
}

}

const LuaAPIModule& imageModule()
{
    static const LuaAPIModule module {
        .path = "app.image",
        .permission = "image",
        .functions = {
            { .name = "size", .handler = size },
            { .name = "format", .handler = format },
            { .name = "convert", .handler = convert, .failureValue = false },
            { .name = "resize", .handler = resize, .failureValue = false },
            { .name = "scale", .handler = scale, .failureValue = false },
            { .name = "rotate", .handler = rotate, .failureValue = false },
            { .name = "crop", .handler = crop, .failureValue = false },
            { .name = "exif", .handler = exif },
            { .name = "thumbnail", .handler = thumbnail, .failureValue = false },
            { .name = "watermark", .handler = watermark, .failureValue = false },
            { .name = "flip", .handler = flip, .failureValue = false },
            { .name = "grayscale", .handler = grayscale, .failureValue = false },
            { .name = "composite", .handler = composite, .failureValue = false },
        },
    };
    return module;
}
