/*
 * Runs the Lua functions for pictures, text recognition and metadata on real files and compares
 * what comes out with what Qt reads back. Before a test, the container's folder is filled with
 * pictures painted here, and a plugin sandbox gets short Lua names for that folder, its first
 * picture and the image module. A test then usually saves a source, lets the sandbox run one line
 * of Lua, and loads the written file to check its pixels, resolution, depth or bytes. Lua answers
 * come back as JSON-like text, so success reads "true" and lists stand in brackets. For reading
 * from the screen, a made-up display takes the place of the real one as long as it lives.
 */
#include "Platform/Base/Files/Files.h"
#include "Platform/Desktop/Devices/Displays.h"
#include "Platform/Images/QRCode.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/TestContainer.h"

#include <QBuffer>
#include <QColorSpace>
#include <QDataStream>
#include <QImage>
#include <QPainter>
#include <QProcess>
#include <QTest>
#include <sys/stat.h>

namespace {

/// Red and green above, blue and nothing below.
QImage quarters(int dotsPerInch)
{
    // Each quarter is 20 by 10, and no two are alike, so a look at the four corners tells apart
    // turns, flips and crops.
    QImage picture(40, 20, QImage::Format_ARGB32);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.fillRect(0, 0, 20, 10, Qt::red);
    painter.fillRect(20, 0, 20, 10, Qt::green);
    painter.fillRect(0, 10, 20, 10, Qt::blue);
    painter.end();
    // Qt keeps whole dots per metre: 96 per inch become 3780 and 300 become 11811. Multiplied by
    // 0.0254 and rounded, they give 96 and 300 again, which is how the tests compare them.
    picture.setDotsPerMeterX(qRound(dotsPerInch / 0.0254));
    picture.setDotsPerMeterY(qRound(dotsPerInch / 0.0254));
    return picture;
}

/// As people cut a text out of a window: nothing is around it.
QImage cutOut(const QStringList& lines)
{
    QFont font("Noto Sans CJK SC");
    font.setPixelSize(21);
    const QFontMetrics metrics(font);
    // The width is that of the first line alone, so no later line may be wider. The two lines used
    // in init() have six full-width characters each.
    QImage picture(metrics.horizontalAdvance(lines.first()), metrics.height() * int(lines.size()),
        QImage::Format_RGB32);
    picture.fill(Qt::white);
    QPainter painter(&picture);
    painter.setFont(font);
    painter.drawText(picture.rect(), Qt::AlignLeft | Qt::AlignTop, lines.join('\n'));
    return picture;
}

/// Two lines of large text.
QImage page(
    const char* first, const char* second, int size = 36, QFont::Weight weight = QFont::Normal)
{
    QImage picture(600, 200, QImage::Format_RGB32);
    picture.fill(Qt::white);
    QPainter painter(&picture);
    QFont font("Noto Sans CJK SC");
    font.setPixelSize(size);
    font.setWeight(weight);
    painter.setFont(font);
    // The point given is the left end of the baseline, not a corner of the text, so the letters
    // stand above 65 and 165. An empty second text leaves the lower half white.
    painter.drawText(30, 65, first);
    painter.drawText(30, 165, second);
    return picture;
}
QImage page() { return page("Copied pictures", "复制图中的文字"); }

/// A list of prices, with much room between its columns.
QImage table()
{
    const QStringList things { "Screw", "Nut", "Drill", "Hammer", "Pliers", "Wire", "Cable", "Lamp",
        "Plug", "Switch", "Socket", "Paint", "Brush", "Bucket", "Ladder" };
    constexpr int rowHeight = 86;
    // One row more than there are things gives 16 * 86 = 1376 pixels of height. The last text
    // begins at 14 * 86 + 50 = 1254 and so stays inside.
    QImage picture(1650, rowHeight * int(things.size() + 1), QImage::Format_RGB32);
    picture.fill(Qt::white);
    QPainter painter(&picture);
    QFont font("Noto Sans CJK SC");
    font.setPixelSize(33);
    painter.setFont(font);
    for (int row = 0; row < things.size(); ++row) {
        const QRect line(160, row * rowHeight + 50, 1410, 50);
        painter.drawText(line, Qt::AlignLeft, things[row]);
        // Numbers end at x = 1290 and prices at 1570, as both are aligned to the right of their
        // part of the line. The first row reads "Screw", 2 and 1.25, the last one "Ladder", 16 and
        // 43.25.
        painter.drawText(line.adjusted(0, 0, -280, 0), Qt::AlignRight, QString::number(row + 2));
        painter.drawText(line, Qt::AlignRight, QString::number(row * 3 + 1.25, 'f', 2));
    }
    return picture;
}

/// Parts of a window, each with a ground of its own.
QImage window()
{
    QImage picture(600, 120, QImage::Format_RGB32);
    picture.fill("#2b2c30");
    QPainter painter(&picture);
    QFont font("Noto Sans CJK SC");
    // Fills the part before it writes, so a later part covers an earlier one where they overlap.
    // The font is shared between the calls, and only its size changes.
    const auto write = [&](const QRect& part, const char* ground, const char* color, int size,
                           const char* text) {
        painter.fillRect(part, ground);
        font.setPixelSize(size);
        painter.setFont(font);
        painter.setPen(color);
        painter.drawText(part, Qt::AlignCenter, text);
    };
    write({ 0, 0, 600, 20 }, "#7a9fd0", "#ffffff", 13, "Tevolta Pro");
    write({ 0, 20, 200, 100 }, "#ffffff", "#202020", 14, "Excel Spreadsheet");
    write({ 250, 40, 200, 20 }, "#2b2c30", "#e0e0e0", 14, "新建文件夹");
    write({ 400, 80, 150, 20 }, "#2b2c30", "#e0e0e0", 14, "Text File");
    return picture;
}

/// One display that shows the page, a code and a window.
class PicturedDisplay : public Displays {
public:
    PicturedDisplay()
        : m_picture(600, 620, QImage::Format_RGB32)
    {
        // The page takes the rows from 0 to 199 and the window the last 120 from 500 on, which
        // leaves 300 rows for the code. Moving one of them means changing the height of 620 and
        // the places the Lua cases rely on.
        const auto modules = QRCode::modules("on the screen", QRCode::Correction::Medium);
        QPainter painter(&m_picture);
        painter.drawImage(0, 0, page());
        painter.drawImage(0, 200, QRCode::draw(modules, 300, Qt::black, Qt::white));
        painter.drawImage(0, 500, window());
    }

    // No display is listed and none is the main one, so a picture is only to be had by asking
    // without an id.
    QList<Description> all() override { return {}; }
    std::optional<Description> main() override { return std::nullopt; }
    QImage picture(std::optional<quint32> id, const QRect& part) override
    {
        // A null picture stands for a display that can't be captured. Without an id, a null part
        // means the whole picture, and any other part is cut out of it.
        if (id)
            return {};
        return part.isNull() ? m_picture : m_picture.copy(part);
    }
    Observable<QList<Description>> changes() override { return m_changes.asObservable(); }

private:
    QImage m_picture;
    Subject<QList<Description>> m_changes;
    // Declared last, it is constructed after the other members and destroyed before them, so the
    // picture outlives the substitution.
    Substitute<Displays> m_substitute { *this };
};

// Names only exact, opaque colours: a red that is off by one or half transparent becomes "other".
// Full transparency is looked at first, as the colour beneath it doesn't matter. "gray" asks only
// for equal red and blue, so black gets that name, too.
QString colorName(QRgb color)
{
    static const QMap<QRgb, QString> names { { 0xffff0000, "red" }, { 0xff00ff00, "green" },
        { 0xff0000ff, "blue" }, { 0xffffffff, "white" } };
    if (qAlpha(color) == 0)
        return "clear";
    return names.value(color, qRed(color) == qBlue(color) ? "gray" : "other");
}

/// The size and the colours of the corners, line by line.
QString summary(const QImage& picture)
{
    // The corners follow as top left, top right, bottom left and bottom right. The picture of
    // quarters() thus gives "40x20 red green blue clear", the form in which drawing_data() writes
    // its results.
    const int right = picture.width() - 1;
    const int bottom = picture.height() - 1;
    QStringList words { QString("%1x%2").arg(picture.width()).arg(picture.height()) };
    for (const auto& corner :
        { QPoint(0, 0), QPoint(right, 0), QPoint(0, bottom), QPoint(right, bottom) })
        words.append(colorName(picture.pixel(corner)));
    return words.join(' ');
}

}

/// What plugins do with pictures, and with the text and codes in them. Most cases stand in
/// PictureModules.lua.
class PictureModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls this before each test and each of its data rows, so a test may overwrite a.png
    // or any other file without harm to the next.
    void init()
    {
        m_container = std::make_unique<TestContainer>();
        m_sandbox = std::make_unique<PluginSandbox>();
        m_folder = m_container->path() + '/';
        // Defines globals that later runs in the same sandbox use. withoutFolder() puts a % before
        // each punctuation mark of the folder, so that "/a-b/" becomes "%/a%-b%/" and is matched
        // literally. The outer parentheses drop the count that gsub returns as its second value.
        m_sandbox->run("folder = '" + m_folder
            + "' a = folder .. 'a.png' i = app.image"
              " function withoutFolder(text)"
              " return (text:gsub(folder:gsub('%p', '%%%0'), '')) end");
        QVERIFY(quarters(96).save(m_folder + "a.png"));
        QVERIFY(page().save(m_folder + "page.png"));
        QVERIFY(page("合计 128.00", "Total 128.00").save(m_folder + "receipt.png"));
        QVERIFY(page("今天（星期六），开会！", "").save(m_folder + "marks.png"));
        QVERIFY(table().save(m_folder + "table.png"));
        QVERIFY(
            page("Invoice 2026", "发票 2026", 60, QFont::Black).save(m_folder + "headlines.png"));
        QVERIFY(page("南京东路", "Total 12.00", 40, QFont::Bold).save(m_folder + "street.png"));
        QVERIFY(cutOut({ "今天下午开会", "请带上笔记本" }).save(m_folder + "cut.png"));
        // These two can't be painted here and come from the source tree, so the environment
        // variable has to name it.
        for (const QString photo : { "portrait.jpg", "photo.heic" })
            Files::copy(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/Support/" + photo,
                m_folder + photo);
        // Nobody writes to this pipe, so opening it for reading would block.
        // drawingsLeadIntoNoTrap() links to it.
        QCOMPARE(mkfifo(qPrintable(m_folder + "pipe"), 0600), 0);
    }
    void cleanup()
    {
        // In the reverse order of init(): the sandbox goes while the folder it works in still
        // exists.
        m_sandbox.reset();
        m_container.reset();
    }

    // Supplies the columns "code" and "result" that results() fetches, one row for each Lua case.
    void results_data() { addLuaCases("Core/LuaAPI/PictureModules.lua"); }

    void results()
    {
        // Both stay in force until the function ends, so they have to be made before the code
        // runs.
        const GrantedPrivacy privacy;
        const PicturedDisplay display;
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    void theScreenIsOnlyReadWithTheRight()
    {
        const ScriptedPrivacy privacy;
        const PicturedDisplay display;
        // The display is the one that results() reads from, so only the kind of privacy differs.
        // select(2, ...) skips the first value returned and takes the error that follows it. The
        // quotes belong to the text form of a string.
        QCOMPARE(m_sandbox->result("return select(2, app.ocr.recognizeFromScreen()).message"),
            "\"Failed to capture screen\"");
    }

    // The name of a row is the Lua call itself, which drawing() runs after "return i.". The
    // expected text has the form made by summary().
    void drawing_data()
    {
        QTest::addColumn<QString>("result");
        const auto add
            = [](const char* call, const char* result) { QTest::newRow(call) << result; };
        add("resize(a, a, 10, 10)", "10x10 red green blue clear");
        add("scale(a, a, 0.5)", "20x10 red green blue clear");
        // Positive angles turn against the clock: the green corner from the top right arrives at
        // the top left, the clear one at the top right.
        add("rotate(a, a, 90)", "20x40 green clear red blue");
        add("rotate(a, a, -90)", "20x40 blue red clear green");
        add("rotate(a, a, 360)", "40x20 red green blue clear");
        // A turned picture is as wide as (40 + 20) * 0.707 = 42.4, rounded up to 43. The corners
        // it doesn't reach are clear.
        add("rotate(a, a, 45)", "43x43 clear clear clear clear");
        // Heights count from the bottom, so the part at 0, 0 is the blue quarter and not the red
        // one.
        add("crop(a, a, 0, 0, 20, 10)", "20x10 blue blue blue blue");
        // Only 10 of the 20 columns and 10 of the 20 rows lie within the picture. As y points
        // upwards, the green piece ends up at the bottom left, and the rest is filled with clear
        // pixels.
        add("crop(a, a, 30, 10, 20, 20)", "20x20 clear clear green clear");
        add("flip(a, a, 'Horizontal')", "40x20 green red clear blue");
        add("flip(a, a, 'vertical')", "40x20 blue clear red green");
        add("grayscale(a, a)", "40x20 gray gray gray clear");
        // The upper layer moves 20 to the right and 10 up, so its blue quarter covers the green
        // one. With the opacity below zero in the next row, nothing is covered.
        add("composite(a, a, a, { x = 20, y = 10 })", "40x20 red blue blue clear");
        add("composite(a, a, a, { x = 20, y = 10, opacity = -1 })", "40x20 red green blue clear");
        add("watermark(a, a, '')", "40x20 red green blue clear");
    }

    /// Each onto its own source.
    void drawing()
    {
        for (const int dotsPerInch : { 96, 300 }) {
            // The call overwrites its source, so the second round needs a new one. Pixels have to
            // come out alike at both resolutions, and the resolution itself has to survive.
            QVERIFY(quarters(dotsPerInch).save(m_folder + "a.png"));
            QCOMPARE(m_sandbox->result("return i." + QString(QTest::currentDataTag())), "true");
            const QImage picture(m_folder + "a.png");
            QTEST(summary(picture), "result");
            QCOMPARE(qRound(picture.dotsPerMeterX() * 0.0254), dotsPerInch);
        }
    }

    /// Microscopes and scanners tell more of them apart than a screen can show.
    void allShadesStay_data()
    {
        QTest::addColumn<QImage::Format>("format");
        QTest::addColumn<QColorSpace>("colors");
        QTest::newRow("grey") << QImage::Format_Grayscale16 << QColorSpace();
        QTest::newRow("grey with a profile")
            << QImage::Format_Grayscale16 << QColorSpace(QColorSpace::AdobeRgb);
        QTest::newRow("colours") << QImage::Format_RGBX64 << QColorSpace();
        QTest::newRow("colours in other words")
            << QImage::Format_RGBX64 << QColorSpace(QColorSpace::Primaries::SRgb, 2.2F);
        QTest::newRow("transparent") << QImage::Format_RGBA64 << QColorSpace();
    }
    void allShadesStay()
    {
        QFETCH(const QImage::Format, format);
        QFETCH(const QColorSpace, colors);
        QImage picture(40, 20, format);
        for (int y = 0; y < picture.height(); ++y) {
            for (int x = 0; x < picture.width(); ++x) {
                // Shades run from 1000 to 1799 in steps of one. With 8 bits a step is 257 wide, so
                // the 800 shades would shrink to about four.
                const auto shade = quint16(1000 + y * picture.width() + x);
                // Red, green and blue are equal, so even grayscale() has nothing to change.
                picture.setPixelColor(x, y, QRgba64::fromRgba64(shade, shade, shade, 65535));
            }
        }
        picture.setColorSpace(colors);
        for (const QString name : { "fine.png", "fine.tif" }) {
            m_sandbox->run("p = folder .. '" + name + "'");
            // Each entry should leave the picture as it was. Turns and flips are therefore done
            // and undone, and "and" makes the answer true only if both calls succeed.
            for (const QString call : { "rotate(p, p, 90) and i.rotate(p, p, -90)",
                     "flip(p, p, 'vertical') and i.flip(p, p, 'vertical')",
                     "crop(p, p, 0, 0, 40, 20)", "convert(p, p)", "resize(p, p, 40, 20)",
                     "grayscale(p, p)", "watermark(p, p, '')",
                     "composite(p, folder .. 'dot.png', p)" }) {
                // Saved again for each call, or a shade lost by one of them would be blamed on the
                // next.
                QVERIFY(picture.save(m_folder + name));
                QVERIFY(QImage(1, 1, QImage::Format_ARGB32).save(m_folder + "dot.png"));
                QCOMPARE(m_sandbox->result("return i." + call), "true");
                const QImage result(m_folder + name);
                // The last two places are neighbours with the shades 1039 and 1038, which would
                // become one if the picture went through 8 bits.
                for (const auto& place : { QPoint(5, 5), QPoint(39, 0), QPoint(38, 0) })
                    QCOMPARE(result.pixelColor(place), picture.pixelColor(place));
            }
        }
    }

    void fineTransparentPicturesKeepTheirColors()
    {
        QImage picture(90, 60, QImage::Format_RGBA64);
        picture.fill(QColor(200, 100, 50, 60));
        QVERIFY(picture.save(m_folder + "fine.png"));
        QImage canvas(90, 60, QImage::Format_ARGB32);
        canvas.fill(Qt::transparent);
        QVERIFY(canvas.save(m_folder + "canvas.png"));
        // Composite takes the ground, then the layer above it, then the target. Here the fine
        // picture lies on an empty canvas, so its colour has to come through unmixed.
        for (const QString call : { "resize(p, q, 20, 20)", "thumbnail(p, q, 20)",
                 "watermark(p, q, '')", "composite(folder .. 'canvas.png', p, q)" }) {
            m_sandbox->run("p, q = folder .. 'fine.png', folder .. 'result.png'");
            QCOMPARE(m_sandbox->result("return i." + call), "true");
            // The thumbnail is the smallest result, 20 wide and about 13 high, and still contains
            // this place. Small differences are allowed, since at an alpha of 60 premultiplied
            // colours are rounded coarsely: 50 is kept as 12 and comes back as 51.
            const auto color = QImage(m_folder + "result.png").pixelColor(9, 9);
            QVERIFY2(qAbs(color.red() - 200) < 5 && qAbs(color.blue() - 50) < 5
                    && qAbs(color.alpha() - 60) < 2,
                qPrintable(color.name(QColor::HexArgb)));
        }
    }

    /// Qt would take for the other colours what lies in the memory.
    void colorsThatLieApartAreRefused()
    {
        QImage picture(40, 20, QImage::Format_RGBX64);
        picture.fill(Qt::red);
        QVERIFY(picture.save(m_folder + "apart.tif"));
        auto bytes = Files::contents(m_folder + "apart.tif");
        // The length is given because the bytes contain zeros, at which a plain string would end.
        const QByteArray together("\x1c\x01\x03\0\x01\0\0\0\x01", 9);
        // Without this check, a different layout of the file would make the replacement do
        // nothing, and the test would run on an unchanged picture.
        QVERIFY(bytes.contains(together));
        // Only the last of the nine bytes changes, so the file keeps its length and all places
        // noted in it stay right.
        Files::writeContents(
            m_folder + "apart.tif", bytes.replace(together, together.chopped(1) + '\x02'));
        QCOMPARE(m_sandbox->result("return (i.convert(folder .. 'apart.tif', folder .. 'b.png'))"),
            "false");
    }

    void linearGreyStaysAsBright()
    {
        QImage picture(2, 2, QImage::Format_Grayscale16);
        picture.fill(QColor(128, 128, 128));
        // This only labels the values and leaves 128 in the pixels. As linear light that is 128 /
        // 255 = 0.502, which sRGB writes as 0.737, or 188 of 255. A result near 128 would mean
        // that the label was ignored.
        picture.setColorSpace(QColorSpace::SRgbLinear);
        QVERIFY(picture.save(m_folder + "linear.tif"));
        for (const QString name : { "usual.png", "usual.jpg" }) {
            QCOMPARE(m_sandbox->result(
                         "return i.convert(folder .. 'linear.tif', folder .. '" + name + "')"),
                "true");
            QVERIFY(qAbs(qGray(QImage(m_folder + name).pixel(0, 0)) - 188) < 3);
        }
    }

    /// Whatever the original was.
    void thumbnailsAreSmallOnPaper()
    {
        for (const QString name : { "a.png", "a.jpg" }) {
            QVERIFY(quarters(300).save(m_folder + name));
            QCOMPARE(m_sandbox->result(
                         "return i.thumbnail(folder .. '" + name + "', folder .. 'small.png', 10)"),
                "true");
            // The source has 300 dots per inch in both rounds, but the thumbnail has to say 72.
            const QImage picture(m_folder + "small.png");
            QCOMPARE(picture.width(), 10);
            QCOMPARE(qRound(picture.dotsPerMeterX() * 0.0254), 72);
        }
    }

    /// Their middle lies within a pixel.
    void halvesOfOddPictures()
    {
        QImage picture(201, 101, QImage::Format_RGB32);
        picture.fill(Qt::red);
        QVERIFY(picture.save(m_folder + "a.png"));
        // Each half ends at 50.5 or 100.5, in the midst of a pixel. Blending that pixel with
        // nothing would bring in an alpha channel or a paler edge, so the first and the last pixel
        // must be pure red.
        for (const QString half : { "0, 50.5, 201, 50.5", "100.5, 0, 100.5, 101" }) {
            QCOMPARE(
                m_sandbox->result("return i.crop(a, folder .. 'half.png', " + half + ")"), "true");
            const QImage result(m_folder + "half.png");
            QVERIFY(!result.hasAlphaChannel());
            QCOMPARE(result.pixelColor(0, 0), Qt::red);
            QCOMPARE(result.pixelColor(result.width() - 1, result.height() - 1), Qt::red);
        }
    }

    void drawingsAreSharpInAnySize()
    {
        Files::replaceContents(m_folder + "a.svg",
            "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 2 2'>"
            "<path fill='#f00' d='M0 0h1v2H0z'/><path fill='#0f0' d='M1 0h1v2H1z'/></svg>");
        // The drawing is only 2 by 2 units, so both calls make it 200 wide. The border between red
        // and green then lies at x = 100, and pure colours at 98 and 101 show that it was drawn at
        // this size. Enlarging a small picture would blur the border over many pixels.
        for (const QString call : { "resize(svg, a, 200, 100)", "scale(svg, a, 100)" }) {
            QCOMPARE(m_sandbox->result("local svg = folder .. 'a.svg' return i." + call), "true");
            const QImage picture(m_folder + "a.png");
            QCOMPARE(picture.width(), 200);
            QCOMPARE(picture.pixelColor(98, 50), Qt::red);
            QCOMPARE(picture.pixelColor(101, 50), Qt::green);
        }
    }

    /// Qt would read the pipe for ever, and the drawing in the drawing until it crashes. The packed
    /// one has more text than many machines have memory.
    void drawingsLeadIntoNoTrap()
    {
        // After "-c" and the script, the next argument becomes $0, so the path needs no quoting of
        // its own. The status of the pipeline is that of gzip.
        QCOMPARE(
            QProcess::execute("sh",
                { "-c",
                    "(echo '<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"8\" height=\"8\">';"
                    " yes '<g/>' | head -c 101M; echo '</svg>') | gzip -1 > \"$0\"",
                    m_folder + "long.svgz" }),
            0);
        QCOMPARE(m_sandbox->result("return (i.convert(folder .. 'long.svgz', folder .. 'a.png'))"),
            "false");
        const auto call = "return (i.convert(folder .. 'links.svg', folder .. 'links.png'))";
        // The drawing is written anew with a link to each file in turn. Linked pictures that exist
        // or are missing don't hinder the conversion, while a link to the pipe or to the drawing
        // itself makes it fail.
        for (const QString name : { "a.png", "pipe", "links.svg", "missing.png" }) {
            Files::replaceContents(m_folder + "links.svg",
                "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink'"
                " width='8' height='8'><image width='8' height='8' xlink:href='"
                    + (m_folder + name).toUtf8() + "'/></svg>");
            QCOMPARE(m_sandbox->result(call), name.endsWith("png") ? "true" : "false");
        }
    }

    void ofIconsTheLargestSizeWithMostColours()
    {
        // Each picture's entry tells where it begins.
        constexpr quint32 pictures = 6 + 3 * 16;
        QByteArray entries;
        QByteArray contents;
        QDataStream stream(&entries, QIODevice::WriteOnly);
        stream.setByteOrder(QDataStream::LittleEndian);
        stream << quint16(0) << quint16(1) << quint16(3);
        // Writes the entry and the picture side by side: entries go to the stream, pictures to
        // contents. The entry is written before the picture is appended, so contents.size() is
        // still the place where this picture begins, counted after the 54 bytes of the head and
        // three entries.
        const auto add = [&](int side, int depth, QImage::Format format) {
            QBuffer file;
            file.open(QIODevice::WriteOnly);
            QVERIFY(quarters(96).scaled(side, side).convertToFormat(format).save(&file, "BMP"));
            constexpr int fileHead = 14;
            // Icons hold bitmaps without the head that a BMP file starts with.
            auto bitmap = file.data().mid(fileHead);
            // The height counts the mask, too, which follows the colours and covers nothing here.
            constexpr int placeOfHeight = 8;
            // Only the lowest byte of the height is set, which is enough for 2 * 48 = 96. The
            // higher bytes are zero already.
            bitmap[placeOfHeight] = char(2 * side);
            // A row of the mask has one bit per pixel and is padded to four bytes. At 48 pixels
            // that makes 8 bytes for each of the 48 rows; at 16 pixels 4 would do, and the rest is
            // surplus.
            bitmap.append(side * 8, '\0');
            stream << quint8(side) << quint8(side) << quint16(0) << quint16(1) << quint16(depth)
                   << quint32(bitmap.size()) << quint32(pictures + contents.size());
            contents += bitmap;
        };
        add(16, 24, QImage::Format_RGB32);
        add(48, 1, QImage::Format_Mono);
        add(48, 24, QImage::Format_RGB32);
        Files::replaceContents(m_folder + "a.ico", entries + contents);
        // The order of the entries matters: the picture wanted is neither the first one nor the
        // first of the largest size. All readers have to agree on 48, and the thumbnail of 32 is
        // made from it.
        QCOMPARE(m_sandbox->result("local icon = folder .. 'a.ico' i.convert(icon, a)"
                                   " i.thumbnail(icon, folder .. 'small.png', 32)"
                                   " return { i.size(icon).width, i.exif(icon).pixelWidth,"
                                   " app.metadata.get(icon).kMDItemPixelWidth,"
                                   " i.size(a).width, i.size(folder .. 'small.png').width }"),
            "[48,48,48,48,32]");
        // The picture with one bit per pixel could only show black or white here, so pure red
        // proves that the one with 24 bits was taken.
        QCOMPARE(QImage(m_folder + "a.png").pixelColor(5, 5), Qt::red);
    }

    void aTargaPictureIsNoIcon()
    {
        constexpr char head[] { 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 9, 0, 24, 0 };
        // Three bytes for each of the nine pixels, with blue first and red last.
        const auto red = QByteArray("\0\0\xff", 3).repeated(9);
        // The text shows 25 bytes; the 26th is the zero that ends the literal.
        const QByteArray end("\0\0\0\0\0\0\0\0TRUEVISION-XFILE.", 26);
        Files::replaceContents(m_folder + "x.tga", QByteArray(head, sizeof head) + red + end);
        QCOMPARE(m_sandbox->result("i.convert(folder .. 'x.tga', a) return i.size(a)"),
            "{\"height\":9,\"width\":1}");
        QCOMPARE(m_sandbox->result("return app.metadata.get(folder .. 'x.tga').kMDItemPixelHeight"),
            "9");
        QCOMPARE(QImage(m_folder + "a.png").pixelColor(0, 0), Qt::red);
    }

    void formats_data()
    {
        QTest::addColumn<QString>("target");
        QTest::addColumn<QByteArray>("beginning");
        QTest::addColumn<QString>("lastCorner");
        // The targets bring their closing quote along, so that a row can add another argument:
        // "x.png', 'JPG'" turns the call into convert(a, folder .. 'x.png', 'JPG').
        QTest::newRow("PNG") << "x.png'" << QByteArray("\x89PNG") << "clear";
        // An ending that isn't supported as a target gives a PNG under the name asked for.
        QTest::newRow("any other") << "x.webp'" << QByteArray("\x89PNG") << "clear";
        QTest::newRow("JPEG") << "x.JPG'" << QByteArray("\xff\xd8\xff") << "white";
        QTest::newRow("by name") << "x.png', 'JPG'" << QByteArray("\xff\xd8\xff") << "white";
        QTest::newRow("GIF") << "x.gif'" << QByteArray("GIF89a") << "clear";
        QTest::newRow("TIFF") << "x.tif'" << QByteArray("II*") << "clear";
        QTest::newRow("BMP") << "x.bmp'" << QByteArray("BM") << "white";
    }

    void formats()
    {
        QFETCH(QString, target);
        QFETCH(QByteArray, beginning);
        QCOMPARE(m_sandbox->result("return i.convert(a, folder .. '" + target + ")"), "true");
        // The name of the file is what stands before the first quote. Reading by content then
        // matters, as x.png may hold a JPEG and x.webp a PNG.
        const auto bytes = Files::contents(m_folder + target.section('\'', 0, 0));
        QCOMPARE(bytes.left(beginning.size()), beginning);
        const auto picture = QImage::fromData(bytes);
        // The clear quarter tells whether the format keeps transparency. Where it can't, the
        // quarter has to be white and not black.
        QTEST(colorName(picture.pixel(39, 19)), "lastCorner");
    }

    /// In full colour a scanned book would take gigabytes.
    void scannedPagesStaySmall()
    {
        QImage page(2000, 3000, QImage::Format_RGB32);
        page.fill(Qt::white);
        QPainter(&page).fillRect(100, 200, 900, 30, Qt::black);
        auto gray = page;
        // A single pixel decides the depth, so the whole picture has to be searched before a
        // smaller one is chosen.
        gray.setPixelColor(5, 5, Qt::darkGray);
        auto colored = page;
        colored.setPixelColor(5, 5, Qt::red);
        for (const auto& picture : { page, gray, colored }) {
            QVERIFY(picture.save(m_folder + "a.png"));
            QCOMPARE(m_sandbox->result("return i.rotate(a, folder .. 'a.tif', 180)"), "true");
            const QImage result(m_folder + "a.tif");
            // A turn by 180 degrees equals mirroring both ways. Converting first lets pictures of
            // different depth be compared.
            QCOMPARE(result.convertToFormat(page.format()), picture.mirrored(true, true));
            const auto bitsOfPixel = picture == page ? 1 : picture == gray ? 8 : 32;
            QCOMPARE(result.depth(), bitsOfPixel);
            constexpr qint64 megabyte = 1 << 20;
            // Unpacked, the page takes 2000 * 3000 / 8 = 750,000 bytes with one bit per pixel, but
            // 6 million with 8 bits. The limit therefore also demands compression for the grey and
            // the coloured one.
            QCOMPARE_LT(QFileInfo(m_folder + "a.tif").size(), megabyte);
        }
    }

    /// It tells of red, green and blue.
    void onlyColorsHaveAProfile()
    {
        for (const auto color : { Qt::red, Qt::darkGray, Qt::white }) {
            QImage picture(10, 10, QImage::Format_RGB32);
            picture.fill(color);
            picture.setColorSpace(QColorSpace::SRgb);
            QVERIFY(picture.save(m_folder + "a.png"));
            QCOMPARE(m_sandbox->result("return i.convert(a, folder .. 'a.tif')"), "true");
            // All three sources are saved with a profile, but only the red one may pass it on.
            // After grayscale() it is gone for red as well.
            QCOMPARE(QImage(m_folder + "a.tif").colorSpace().isValid(), color == Qt::red);
            QCOMPARE(m_sandbox->result("return i.grayscale(a, a)"), "true");
            QVERIFY(!QImage(m_folder + "a.png").colorSpace().isValid());
        }
    }

    /// Most PNGs name them in numbers of their own.
    void usualColorsStayTheSame()
    {
        QImage picture(10, 10, QImage::Format_RGB32);
        picture.fill(QColor(0x11, 0x11, 0x13));
        // The colours are those of sRGB, but with a plain gamma of 2.2, which differs most in dark
        // shades. Converting 0x11, which is 17, exactly to sRGB would give about 9, so the test
        // demands that such values are left alone.
        picture.setColorSpace(QColorSpace(QColorSpace::Primaries::SRgb, 2.2F));
        QVERIFY(picture.save(m_folder + "dark.png"));
        QCOMPARE(m_sandbox->result("return i.convert(folder .. 'dark.png', a)"), "true");
        QCOMPARE(QImage(m_folder + "a.png").pixelColor(0, 0), picture.pixelColor(0, 0));
    }

    /// Such as that of a picture for printers, of which red, green and blue are read.
    void unsuitableProfilesStayOut()
    {
        const QByteArray profile(1000, 'x');
        QImage picture(10, 10, QImage::Format_RGB32);
        picture.fill(Qt::red);
        picture.setColorSpace(QColorSpace::fromIccProfile(profile));
        QVERIFY(picture.save(m_folder + "a.jpg"));
        // Shows that the profile really got into the source, without which its absence from the
        // result would mean nothing.
        QVERIFY(Files::contents(m_folder + "a.jpg").contains(profile));
        QCOMPARE(
            m_sandbox->result("return i.scale(folder .. 'a.jpg', folder .. 'b.jpg', 1)"), "true");
        QVERIFY(!Files::contents(m_folder + "b.jpg").contains(profile));
    }

    /// Taken for red, green and blue, its green would be as glaring as a marker's.
    void photosForPrintersKeepTheirColours()
    {
        const QByteArray photo
            = "/9j/7gAOQWRvYmUAZAAAAAAA/9sAQwAQCwwODAoQDg0OEhEQExgoGhgWFhgxIyUdKDozPTw5Mzg3QEhcTkBE"
              "V0U3OFBtUVdfYmdoZz5NcXlwZHhcZWdj/8AAFAgACAAIBEMRAE0RAFkRAEsRAP/EABUAAQEAAAAAAAAAAAAA"
              "AAAAAAcG/8QAFBABAAAAAAAAAAAAAAAAAAAAAP/aAA4EQwBNAFkASwAAPwCfIA/ID//Z";
        Files::writeContents(m_folder + "a.jpg", QByteArray::fromBase64(photo));
        QCOMPARE(
            m_sandbox->result("return i.convert(folder .. 'a.jpg', folder .. 'b.png')"), "true");
        const auto green = QImage(m_folder + "b.png").pixelColor(4, 4);
        // The upper limit rules out a full green of 255, and the blue demanded below rules out a
        // green without any other colour.
        QVERIFY2(green.green() > 150 && green.green() < 210, qPrintable(green.name()));
        QVERIFY2(green.blue() > 50, qPrintable(green.name()));
    }

    void picturesForPrintersAreTold()
    {
        QByteArray picture("II*\0\x08\0\0\0", 8);
        // Appending puts the directory right behind the 8 bytes of the head, which is where those
        // bytes say it begins.
        QDataStream stream(&picture, QIODevice::Append);
        stream.setByteOrder(QDataStream::LittleEndian);
        // A pixel of four inks.
        const QMap<quint16, quint32> tags { { 256, 1 }, { 257, 1 }, { 258, 8 }, { 259, 1 },
            { 262, 5 }, { 273, 8 }, { 277, 4 }, { 278, 1 }, { 279, 4 } };
        stream << quint16(tags.size());
        for (const auto& [tag, value] : tags.asKeyValueRange())
            stream << tag << quint16(4) << quint32(1) << value;
        // No further directory follows.
        stream << quint32(0);
        Files::writeContents(m_folder + "inks.tif", picture);
        QCOMPARE(m_sandbox->result("return i.exif(folder .. 'inks.tif').colorModel"), "\"CMYK\"");
    }

    void photosAreReadWhenTheyAreComplete()
    {
        const auto photo = Files::contents(m_folder + "portrait.jpg");
        // Answers for the thumbnail and the conversion together, as "[true,true]" or with "false"
        // for what failed. The file is always called part.jpg, so the bytes of a BMP or GIF given
        // below have to be recognised by their content.
        const auto works = [&](const QByteArray& contents) {
            Files::writeContents(m_folder + "part.jpg", contents);
            return m_sandbox->result("return { i.thumbnail(folder .. 'part.jpg', folder .. "
                                     "'b.jpg', 20), i.convert(folder .. 'part.jpg', folder .. "
                                     "'b.png') }");
        };
        // A quarter is missing at the end. Qt may still deliver a picture with an unfinished lower
        // part, but both calls have to refuse it.
        QCOMPARE(works(photo.chopped(photo.size() / 4)).count("false"), 2);
        constexpr int withinHead = 200;
        QCOMPARE(works(photo.first(withinHead)).count("false"), 2);
        // Some phones add a film.
        QCOMPARE(works(photo + "film \xff\xda film"), "[true,true]");

        for (const auto* name : { "a.bmp", "a.gif" }) {
            QCOMPARE(m_sandbox->result(QString("return i.convert(a, folder .. '%1')").arg(name)),
                "true");
            const auto picture = Files::contents(m_folder + name);
            QCOMPARE(works(picture), "[true,true]");
            QCOMPARE(works(picture.chopped(picture.size() / 4)).count("false"), 2);
        }
    }

    void colorsOfGif()
    {
        QImage picture(300, 100, QImage::Format_ARGB32);
        picture.fill("#f3f3f6");
        QPainter painter(&picture);
        QLinearGradient gradient(0, 0, 100, 100);
        gradient.setColorAt(0, Qt::red);
        gradient.setColorAt(1, Qt::blue);
        painter.fillRect(0, 0, 100, 100, gradient);
        // In this mode the colour of the brush is ignored, and the right third becomes fully
        // transparent.
        painter.setCompositionMode(QPainter::CompositionMode_Clear);
        painter.fillRect(200, 0, 100, 100, Qt::black);
        painter.end();
        QVERIFY(picture.save(m_folder + "a.png"));
        QCOMPARE(m_sandbox->result("return i.convert(a, folder .. 'a.gif')"), "true");

        const auto result = QImage(m_folder + "a.gif").convertToFormat(picture.format());
        // A GIF has at most 256 colours, and the gradient could use them all up. The flat middle
        // third still has to keep its exact colour, while the gradient may be off by less than 16
        // in red and blue together.
        QCOMPARE(result.copy(100, 0, 100, 100), picture.copy(100, 0, 100, 100));
        QCOMPARE(result.pixelColor(250, 50).alpha(), 0);
        const auto found = result.pixelColor(50, 50);
        const auto wanted = picture.pixelColor(50, 50);
        QVERIFY(qAbs(found.red() - wanted.red()) + qAbs(found.blue() - wanted.blue()) < 16);
    }

    /// Large white letters on a grey ground: their middle lies where the position says.
    void labels_data()
    {
        QTest::addColumn<QPoint>("corner");
        // The name of a row is passed on as the position, in letters of any case. In the corner, 1
        // stands for the right or the lower half.
        QTest::newRow("topLEFT") << QPoint(0, 0);
        QTest::newRow("topRight") << QPoint(1, 0);
        QTest::newRow("bottomLeft") << QPoint(0, 1);
        QTest::newRow("middle") << QPoint(1, 1);
    }

    void labels()
    {
        QFETCH(QPoint, corner);
        QImage ground(400, 200, QImage::Format_RGB32);
        ground.fill(Qt::darkGray);
        // These are 300 dots per inch. If the font size were taken as points, 40 would become
        // about 167 pixels, and the check of the height below would fail.
        ground.setDotsPerMeterX(11811);
        ground.setDotsPerMeterY(11811);
        QVERIFY(ground.save(m_folder + "a.png"));
        const QString position = QTest::currentDataTag();
        QCOMPARE(m_sandbox->result("return i.watermark(a, a, 'HHH', { position = '" + position
                     + "', opacity = 1, fontSize = 40 })"),
            "true");
        const QImage picture(m_folder + "a.png");
        // Grows to the smallest rectangle around all pure white pixels, leaving out the softened
        // edges of the letters. If there are none it stays empty, and its height of 0 fails the
        // first check.
        QRect letters;
        for (int y = 0; y < picture.height(); ++y) {
            for (int x = 0; x < picture.width(); ++x) {
                if (picture.pixel(x, y) == 0xffffffff)
                    letters |= QRect(x, y, 1, 1);
            }
        }
        QVERIFY(letters.height() > 20 && letters.height() < 40);
        QCOMPARE(QPoint(letters.center().x() > 200, letters.center().y() > 100), corner);
        // The label keeps at least 10 pixels away from every edge.
        QVERIFY(picture.rect().adjusted(10, 10, -10, -10).contains(letters));
    }

    void labelsOfNumbersAndLines()
    {
        // The text is Lua source, so the quotes decide between a string and a number. Each call
        // starts from a fresh ground, as the label is written onto its own source, and a failed
        // call gives a null picture.
        const auto labelled = [&](const QString& text) {
            QImage ground(400, 200, QImage::Format_RGB32);
            ground.fill(Qt::darkGray);
            ground.save(m_folder + "a.png");
            return m_sandbox->result("return i.watermark(a, a, " + text + ")") == "true"
                ? QImage(m_folder + "a.png")
                : QImage();
        };
        // Checked first, because two null pictures would count as equal in the next line.
        QVERIFY(!labelled("'2026'").isNull());
        QCOMPARE(labelled("2026"), labelled("'2026'"));
        // A line break within the label acts as a space, and one at its end leaves no trace.
        QCOMPARE(labelled("'Lina\\nTom\\n'"), labelled("'Lina Tom'"));
    }

private:
    std::unique_ptr<TestContainer> m_container;
    std::unique_ptr<PluginSandbox> m_sandbox;
    // Ends with a slash, so names can be appended directly.
    QString m_folder;
};

// Creates the application object that fonts and painted text need. The moc file is included below
// because the class with Q_OBJECT is declared in a source file and not in a header.
QTEST_MAIN(PictureModulesTest)
#include "PictureModulesTest.moc"
