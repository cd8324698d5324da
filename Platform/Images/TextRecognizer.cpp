#include "Platform/Images/TextRecognizer.h"

#include "Platform/Base/Localized.h"
#include "Platform/Images/DarkText.h"
#include "Platform/Images/PictureDrawing.h"

#include <algorithm>
#include <functional>
#include <malloc.h>
#include <omp.h>
#include <QLocale>
#include <QPainter>
#include <QRegularExpression>
#include <QScopeGuard>
#include <tesseract/baseapi.h>
#include <tesseract/resultiterator.h>

namespace {

using Tesseract = tesseract::TessBaseAPI;

const QString usualLanguages = QStringLiteral("eng+chi_sim");

/// As the library names its data: "eng", "chi_sim".
QStringList installedData()
{
    Tesseract reader;
    std::vector<std::string> names;
    // Afterwards it knows the folder, also when this language isn't there.
    reader.Init(nullptr, "eng", tesseract::OEM_LSTM_ONLY);
    reader.GetAvailableLanguagesAsVector(&names);
    QStringList data;
    for (const auto& name : names)
        data.append(QString::fromStdString(name));
    return data;
}

/// Empty for what is no language.
QString codeOf(const QString& data)
{
    if (data == "chi_sim")
        return "zh-Hans";
    if (data == "chi_tra")
        return "zh-Hant";
    const auto language = QLocale::codeToLanguage(data);
    return language == QLocale::AnyLanguage ? QString()
                                            : QLocale(language).name().replace('_', '-');
}

/// "zh-CN" and "en" are understood as well. Empty when it isn't installed.
QString dataOf(const QString& code, const QStringList& installed)
{
    const QLocale wanted(QString(code).replace('-', '_'));
    if (wanted.language() == QLocale::C)
        return {};
    for (const auto& data : installed) {
        const QLocale locale(codeOf(data).replace('-', '_'));
        if (!codeOf(data).isEmpty() && locale.language() == wanted.language()
            && locale.script() == wanted.script())
            return data;
    }
    return {};
}

QString dataOf(const QStringList& codes)
{
    if (codes.isEmpty())
        return usualLanguages;
    const auto installed = installedData();
    QStringList data;
    for (const auto& code : codes) {
        data.append(dataOf(code, installed));
        if (data.last().isEmpty())
            throw AppError("TextRecognizer", 1, localized("未安装识别语言：%@", code));
    }
    data.removeDuplicates();
    return data.join('+');
}

/// Small letters are read better when they are enlarged.
QImage enlarged(const QImage& gray)
{
    constexpr qint64 enoughPixels = 4'000'000;
    // The library counts pixels in 16 bits.
    constexpr int longestSide = 16'000;
    const bool isSmall = qint64(gray.width()) * gray.height() < enoughPixels
        && std::max(gray.width(), gray.height()) < longestSide;
    return isSmall ? gray.scaled(gray.size() * 2, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                         .convertToFormat(QImage::Format_Grayscale8)
                   : gray;
}

/// The library takes lines at the edge of a picture for their neighbours.
QImage withMargin(const QImage& gray)
{
    constexpr int margin = 20;
    QImage page(gray.size() + QSize(2 * margin, 2 * margin), QImage::Format_Grayscale8);
    page.fill(Qt::white);
    QPainter(&page).drawImage(margin, margin, gray);
    return page;
}

void prepare(Tesseract& reader, const QString& data, tesseract::PageSegMode layout)
{
    if (reader.Init(nullptr, data.toLatin1().constData(), tesseract::OEM_LSTM_ONLY) != 0)
        throw AppError("TextRecognizer", 1, localized("未安装识别语言：%@", data));
    // Otherwise Chinese words come with blanks inside.
    reader.SetVariable("preserve_interword_spaces", "1");
    reader.SetVariable("debug_file", "/dev/null");
    reader.SetPageSegMode(layout);
}

void show(const QImage& gray, Tesseract& reader)
{
    reader.SetImage(gray.constBits(), gray.width(), gray.height(), 1, int(gray.bytesPerLine()));
}

struct FoundLine {
    TextRecognizer::Line line;
    /// Empty where it isn't known.
    QRect place;
};

QList<FoundLine> linesIn(const QImage& gray, Tesseract& reader)
{
    QList<FoundLine> lines;
    show(gray, reader);
    if (reader.Recognize(nullptr) != 0)
        throw AppError("TextRecognizer", 2, localized("图片太大"));
    const std::unique_ptr<tesseract::ResultIterator> results(reader.GetIterator());
    if (!results)
        return lines;
    constexpr auto line = tesseract::RIL_TEXTLINE;
    do {
        const std::unique_ptr<char[]> bytes(results->GetUTF8Text(line));
        // Plain areas come as lines of blanks.
        const auto text = QString::fromUtf8(bytes.get()).simplified();
        if (text.isEmpty())
            continue;
        int left = 0, top = 0, right = 0, bottom = 0;
        const bool hasPlace = results->BoundingBox(line, &left, &top, &right, &bottom);
        lines.append({ { text, double(results->Confidence(line)) / 100 },
            hasPlace ? QRect(left, top, right - left, bottom - top) : QRect() });
    } while (results->Next(line));
    return lines;
}

/// Where lines are, without reading them.
QList<QRect> placesOfLines(const QImage& gray, Tesseract& reader)
{
    QList<QRect> places;
    show(gray, reader);
    const std::unique_ptr<tesseract::PageIterator> layout(reader.AnalyseLayout());
    if (!layout)
        return places;
    constexpr auto line = tesseract::RIL_TEXTLINE;
    do {
        int left = 0, top = 0, right = 0, bottom = 0;
        if (tesseract::PTIsTextType(layout->BlockType())
            && layout->BoundingBox(line, &left, &top, &right, &bottom))
            places.append(QRect(left, top, right - left, bottom - top));
    } while (layout->Next(line));
    return places;
}

/// How many characters were read with at least this confidence.
qsizetype lengthOf(const QList<FoundLine>& lines, double confidence)
{
    qsizetype length = 0;
    for (const auto& [line, place] : lines)
        length += line.confidence >= confidence ? line.text.size() : 0;
    return length;
}

/// The library reads a page column by column. Of tables and lists it often takes some columns for
/// none, so where much is missing, the page is read row by row.
QList<FoundLine> linesOfPage(const QImage& gray, Tesseract& reader)
{
    const auto found = linesIn(gray, reader);
    // Photos and windows have no rows.
    constexpr double certain = 0.8;
    const auto length = lengthOf(found, certain);
    if (length * 5 < lengthOf(found, 0) * 4)
        return found;
    reader.SetPageSegMode(tesseract::PSM_SPARSE_TEXT);
    const auto places = placesOfLines(gray, reader);
    // A whole column may have been taken for one line.
    const auto isRead = [&](const QRect& place) {
        return std::ranges::any_of(found, [&](const FoundLine& line) {
            return line.place.intersects(place) && line.place.height() < 2 * place.height();
        });
    };
    const auto missing = std::ranges::count_if(places, std::not_fn(isRead));
    constexpr auto few = 10;
    QList<FoundLine> rows;
    if (missing * few > places.size()) {
        reader.SetPageSegMode(tesseract::PSM_SINGLE_COLUMN);
        // The library's own guess is the usual cause.
        reader.SetVariable("user_defined_dpi", "300");
        rows = linesIn(gray, reader);
    }
    reader.SetPageSegMode(tesseract::PSM_AUTO);
    return lengthOf(rows, certain) > length ? rows : found;
}

/// Reads lines once more whose places are known.
class LineReader {
public:
    LineReader(const QImage& gray, const QString& data)
        : m_picture(gray.rect())
    {
        prepare(m_reader, data, tesseract::PSM_SINGLE_LINE);
        show(gray, m_reader);
    }

    TextRecognizer::Line read(const QRect& place)
    {
        const int margin = place.height() / 5;
        const auto line = place.adjusted(-margin, -margin, margin, margin) & m_picture;
        m_reader.SetRectangle(line.x(), line.y(), line.width(), line.height());
        const std::unique_ptr<char[]> bytes(m_reader.GetUTF8Text());
        return { QString::fromUtf8(bytes.get()).simplified(),
            double(m_reader.MeanTextConf()) / 100 };
    }

private:
    const QRect m_picture;
    Tesseract m_reader;
};

/// Edges and arrows are found as strokes.
bool hasLetters(const QString& text)
{
    return std::ranges::any_of(text, [](QChar character) { return character.isLetterOrNumber(); });
}

/// Single characters are found among English words, too, where there are none.
bool isChinese(const QString& text)
{
    constexpr auto lettersOfAWord = 3;
    const auto count = [&](QChar::Script script) {
        return std::ranges::count_if(
            text, [&](QChar character) { return character.script() == script; });
    };
    const auto characters = count(QChar::Script_Han);
    return characters > 0 && characters * lettersOfAWord >= count(QChar::Script_Latin);
}

/// Together with English, Chinese characters beside digits are often taken for letters: "合计" for
/// "Git". So each line is read once more for Chinese alone. Answers the usual reading where that
/// finds another language, or what is much less certain: it makes characters of digits, too.
TextRecognizer::Line readChinese(
    LineReader& chinese, const QRect& place, const TextRecognizer::Line& usual)
{
    constexpr double muchLess = 0.25;
    auto line = chinese.read(place);
    if (!isChinese(line.text) || line.confidence < usual.confidence - muchLess)
        return usual;
    // Chinese marks are as wide as characters: their empty half is taken for a blank.
    static const QRegularExpression blankBeforeMark(
        R"( (?=[!?:;),\x{3001}\x{3002}\x{ff01}-\x{ff0f}\x{ff1a}-\x{ff1f}]))");
    line.text.remove(blankBeforeMark);
    return line;
}

}

QList<TextRecognizer::Line> TextRecognizer::recognize(const QImage& picture, const Options& options)
{
    // The program runs for days, and would keep hundreds of megabytes that are free then.
    const auto giveBack = qScopeGuard([] { malloc_trim(0); });
    // The library's helpers would only wait for each other in a loop.
    omp_set_max_active_levels(0);
    Tesseract reader;
    const auto data = dataOf(options.languages);
    prepare(reader, data,
        options.layout == Layout::Page ? tesseract::PSM_AUTO : tesseract::PSM_SPARSE_TEXT);

    const auto gray = PictureDrawing::onWhite(picture).convertToFormat(QImage::Format_Grayscale8);
    const auto page = [&](const QImage& gray) {
        return withMargin(options.level == Level::Accurate ? enlarged(gray) : gray);
    };
    const auto dark = page(darkText(gray));
    std::optional<LineReader> chinese;
    if (data == usualLanguages || data == "chi_sim+eng")
        chinese.emplace(dark, "chi_sim");

    // The thick letters of a headline count as their own ground and become hollow, so what is hard
    // to read, or isn't found, is tried as it is in the picture, too.
    constexpr double wellRead = 0.9;
    constexpr double halfCertain = 0.5;
    const auto asItIs = page(gray);
    std::optional<LineReader> unchanged;
    std::optional<LineReader> unchangedChinese;
    const auto readAsItIs = [&](const QRect& place) {
        if (!unchanged) {
            unchanged.emplace(asItIs, data);
            if (chinese)
                unchangedChinese.emplace(asItIs, "chi_sim");
        }
        const auto line = unchanged->read(place);
        return chinese ? readChinese(*unchangedChinese, place, line) : line;
    };

    auto found = options.layout == Layout::Page ? linesOfPage(dark, reader) : linesIn(dark, reader);
    for (auto& [line, place] : found) {
        if (chinese && !place.isEmpty())
            line = readChinese(*chinese, place, line);
        if (line.confidence < wellRead && !place.isEmpty()) {
            const auto again = readAsItIs(place);
            if (!again.text.isEmpty() && again.confidence > line.confidence)
                line = again;
        }
    }

    auto next = found.size();
    const auto places = placesOfLines(asItIs, reader);
    for (auto place = places.rbegin(); place != places.rend(); ++place) {
        const auto known = std::ranges::find_if(
            found, [&](const FoundLine& line) { return line.place.intersects(*place); });
        if (known != found.end()) {
            next = known - found.begin();
        } else if (const auto line = readAsItIs(*place);
                   line.confidence > halfCertain && hasLetters(line.text)) {
            found.insert(next, { line, *place });
        }
    }

    QList<Line> lines;
    for (const auto& [line, place] : found)
        lines.append(line);
    return lines;
}

QStringList TextRecognizer::languages()
{
    QStringList codes;
    for (const auto& data : installedData()) {
        if (const auto code = codeOf(data); !code.isEmpty())
            codes.append(code);
    }
    return codes;
}
