#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PageSelection.h"
#include "Core/LuaAPI/PathText.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Digits.h"
#include "Platform/Images/PdfBuilder.h"
#include "Platform/Images/PdfContents.h"
#include "Platform/Images/PdfPictures.h"
#include "Platform/Images/PictureEncoder.h"

#include <QFileInfo>

namespace {

constexpr double usualDotsPerInch = 150;

/// Puts the step's name before the reason of its failure.
template <class Work> auto step(const QString& complaint, Work work)
{
    try {
        return work();
    } catch (const FileError& error) {
        throw AppError("Pdf", 1, complaint + error.text());
    }
}

AppError unreadable(const QString& path)
{
    return AppError("Pdf", 1, "Failed to parse PDF: " + path);
}

PdfDocument load(const QString& path)
{
    const auto bytes = step("Failed to read file: ", [&] { return regularFileContents(path); });
    try {
        return PdfDocument(bytes);
    } catch (const AppError& error) {
        Log::debug("[PDF] ", path, ": ", error);
        if (error.code() != lockedPdf)
            throw unreadable(path);
        throw AppError(
            "Pdf", 1, localized("「%@」有密码保护，无法使用。", QFileInfo(path).fileName()));
    }
}

PageSelection selectPages(const PdfDocument& document, const std::optional<QString>& pages)
{
    const auto count = document.pageCount();
    return PageSelection(pages.value_or("1-" + QString::number(count)), count);
}

/// For new files: damaged pages would be empty there, and people delete the old ones.
PdfDocument loadWhole(const QString& path, const std::optional<QString>& pages = {})
{
    const auto document = load(path);
    if (!document.areWhole(selectPages(document, pages).pages()))
        throw unreadable(path);
    return document;
}

QByteArray bytesOf(PdfBuilder& builder, const QString& complaint)
{
    try {
        return builder.bytes();
    } catch (const std::exception& error) {
        Log::debug("[PDF] ", complaint, ": ", error);
        throw AppError("Pdf", 1, complaint);
    }
}

void write(const QString& path, const QByteArray& bytes, const QString& complaint)
{
    // It may replace one of the documents that it was made of.
    step(complaint, [&] { Files::replaceContents(path, bytes); });
}

void makeOutputFolder(const QString& path)
{
    step("Failed to create output directory: ", [&] { Files::makeFolder(path); });
}

/// Such as "1,3-5" or the number 2; nothing when it is missing, which means all pages.
std::optional<QString> chosenPages(const Value& pages)
{
    if (const auto number = pages.wholeNumber())
        return QString::number(*number);
    if (pages.list())
        throw AppError("Pdf", 1, "Pages must be a string such as \"1,3-5\"");
    return pages.text();
}

/// "folder/report_page" for "report.pdf"; the number follows.
QString outputPath(const QString& folder, const QString& input, const QString& part)
{
    return joinedPath(folder, PathText(input).name() + part);
}

LuaResult info(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    const auto document = load(path);
    Value info = Value::dictionary({ { "pageCount", document.pageCount() } });
    for (const auto* name : { "Title", "Author", "Subject", "Creator" }) {
        // Many programs write empty ones. Plugins look for another title when there is none.
        if (const auto text = document.attribute(name).value_or(QString()); !text.isEmpty())
            info.insert(QString(name).toLower(), text);
    }
    if (const auto keywords = document.attributeList("Keywords"))
        info.insert("keywords", *keywords);
    return info;
}

/// The text of damaged pages is missing in it, and people delete documents whose text they have.
LuaResult textOf(
    const PdfDocument& document, const QList<int>& pages, const QString& text, const QString& path)
{
    if (document.areWhole(pages, PdfDocument::Pictures::PassedOver))
        return text;
    return LuaResult::failure("The document is damaged, so its text may not be complete: " + path,
        LuaErrorCode::OperationFailed, text);
}

LuaResult getText(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    const auto document = load(path);
    const int count = document.pageCount();
    // Also from a text field.
    const auto digits = arguments.text(1);
    const auto page = digits ? numberOfDigits(*digits) : arguments.integer(1);
    if (!page) {
        auto texts = document.texts(1, count);
        texts.removeAll(QString());
        return textOf(
            document, selectPages(document, std::nullopt).pages(), texts.join('\n'), path);
    }
    if (*page < 1 || *page > count)
        return LuaResult::failure(
            QStringLiteral("Page %1 out of range (1-%2)").arg(*page).arg(count));
    return textOf(document, { int(*page) }, document.texts(int(*page), int(*page)).first(), path);
}

LuaResult merge(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [paths, output]
        = arguments.all<QStringList, QString>("Missing paths array or outputPath argument");
    if (paths.size() < 2)
        return LuaResult::failure("Need at least 2 PDF files to merge");
    PdfBuilder builder;
    for (const auto& path : paths)
        builder.add(loadWhole(path));
    write(
        output, bytesOf(builder, "Failed to serialize merged PDF"), "Failed to write merged PDF: ");
    Log::debug("[PDF] Merged ", paths.size(), " files -> ", output);
    return true;
}

void writePart(const PdfDocument& document, const QList<int>& pages, const QString& path)
{
    PdfBuilder builder;
    builder.add(document, pages);
    write(path, bytesOf(builder, "Failed to serialize: " + path), "Failed to write: ");
}

LuaResult split(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, folder]
        = arguments.all<QString, QString>("Missing path or outputDir argument");
    const auto range = chosenPages(arguments.value(2));
    const auto document = loadWhole(path, range);
    makeOutputFolder(folder);
    if (range) {
        const auto selection = selectPages(document, range);
        if (selection.groups().isEmpty())
            return LuaResult::failure("Invalid page range: " + *range);
        int number = 0;
        for (const auto& pages : selection.groups())
            writePart(document, pages,
                outputPath(folder, path, QStringLiteral("_part%1.pdf").arg(++number)));
    } else {
        for (int page = 1; page <= document.pageCount(); ++page)
            writePart(document, { page },
                outputPath(folder, path, QStringLiteral("_page%1.pdf").arg(page)));
    }
    Log::debug("[PDF] Split ", path, " -> ", folder);
    return true;
}

LuaResult extractPages(LuaPluginAPI&, const LuaArguments& arguments)
{
    const QString usage = "Missing path, outputPath or pages argument";
    const auto [path, output] = arguments.all<QString, QString>(usage);
    const auto given = chosenPages(arguments.value(2));
    if (!given)
        return LuaResult::failure(usage);
    const auto& wanted = *given;
    const auto document = loadWhole(path, wanted);
    const auto pages = selectPages(document, wanted).pages();
    if (pages.isEmpty())
        return LuaResult::failure("Invalid page specification: " + wanted);
    PdfBuilder builder;
    builder.add(document, pages);
    write(output, bytesOf(builder, "Failed to serialize extracted PDF"),
        "Failed to write extracted PDF: ");
    Log::debug("[PDF] Extracted pages ", wanted, " from ", path, " -> ", output);
    return true;
}

/// PNG for every format that isn't one of these.
QString encoderFor(const QString& format)
{
    static const QStringList others { "jpg", "jpeg", "tif", "tiff" };
    return others.contains(format.toLower()) ? format : "png";
}

LuaResult toImages(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, folder]
        = arguments.all<QString, QString>("Missing path or outputDir argument");
    const auto options = arguments.options(2);
    const auto format = options.text("format").value_or("png");
    const auto wanted = chosenPages(options.value("pages"));
    const auto document = loadWhole(path, wanted);
    const auto dotsPerInch = options.number("dpi").value_or(usualDotsPerInch);
    makeOutputFolder(folder);

    const auto pages = selectPages(document, wanted).pages();
    if (wanted && pages.isEmpty())
        return LuaResult::failure("Invalid page specification: " + *wanted);
    const PdfPictures pictures(document);
    for (const int page : pages) {
        const auto number = QString::number(page);
        const auto picture = pictures.page(page, dotsPerInch);
        if (picture.isNull())
            return LuaResult::failure(
                "Failed to create graphics context for page " + number + ", try another dpi");
        const auto bytes = PictureEncoder::encode(picture, encoderFor(format));
        if (bytes.isEmpty())
            return LuaResult::failure("Failed to encode image for page " + number);
        write(outputPath(folder, path, "_page" + number + '.' + format), bytes,
            "Failed to write image: ");
    }
    Log::debug("[PDF] Converted ", pages.size(), " pages to images: ", path, " -> ", folder);
    return true;
}

}

const LuaAPIModule& pdfModule()
{
    static const LuaAPIModule module {
        .path = "app.pdf",
        .permission = "pdf",
        .functions = {
            { .name = "info", .handler = info },
            { .name = "getText", .handler = getText },
            { .name = "merge", .handler = merge, .failureValue = false },
            { .name = "split", .handler = split, .failureValue = false },
            { .name = "extractPages", .handler = extractPages, .failureValue = false },
            { .name = "toImages", .handler = toImages, .failureValue = false },
        },
    };
    return module;
}
