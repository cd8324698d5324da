#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PictureArgument.h"
#include "Core/LuaAPI/ScreenPicture.h"
#include "Platform/Base/Localized.h"
#include "Platform/Images/TextRecognizer.h"

namespace {

LuaResult performFailure(const QString& reason)
{
    return LuaResult::failure("OCR perform failed: " + reason);
}

LuaResult textIn(const QImage& picture, const LuaOptions& options, TextRecognizer::Layout layout)
{
    QStringList languages = options.texts("language").value_or(QStringList());
    if (const auto language = options.text("language"))
        languages = { *language };
    const auto level = options.text("level") == "fast" ? TextRecognizer::Level::Fast
                                                       : TextRecognizer::Level::Accurate;
    try {
        Value::List lines;
        for (const auto& [text, confidence] :
            TextRecognizer::recognize(picture, { languages, level, layout }))
            lines.append(Value::dictionary({ { "text", text }, { "confidence", confidence } }));
        return lines;
    } catch (const AppError& error) {
        return performFailure(error.text());
    }
}

LuaResult recognize(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto picture = pictureArgument(arguments);
    const auto options = arguments.options(1);
    const auto region = rectOption(options);
    constexpr auto layout = TextRecognizer::Layout::Page;
    if (!region)
        return textIn(picture, options, layout);
    // Also false for what isn't a number.
    const bool isInside
        = region->width() > 0 && region->height() > 0 && QRectF(picture.rect()).contains(*region);
    return isInside ? textIn(picture.copy(region->toAlignedRect()), options, layout)
                    : performFailure(localized("区域超出图片范围"));
}

LuaResult recognizeFromScreen(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto options = arguments.options(0);
    const auto picture = screenPicture(options);
    if (picture.isNull())
        return LuaResult::failure("Failed to capture screen");
    return textIn(picture, options, TextRecognizer::Layout::Screen);
}

LuaResult languages(LuaPluginAPI&, const LuaArguments&) { return TextRecognizer::languages(); }

}

const LuaAPIModule& ocrModule()
{
    static const LuaAPIModule module {
        .path = "app.ocr",
        .permission = "ocr",
        .functions = {
            { .name = "recognize", .handler = recognize },
            { .name = "recognizeFromScreen", .handler = recognizeFromScreen },
            { .name = "languages", .handler = languages },
        },
    };
    return module;
}
