/*
 * Checks the bundled drawings against the names by which the program asks for them. Images are
 * taken from the main bundle or from the extension inside it, rendered at a given size and scale,
 * and judged by their pixels: how much is painted, in which colour, and whether two names give the
 * same drawing. The last test reads the source text of the drawings instead. The tests share the
 * two lists of names but no state, so their order doesn't matter.
 */
#include "Platform/Images/Pictures.h"
#include "Platform/Images/BuiltinImages.h"
#include "Platform/Images/Symbols.h"
#include "Platform/Images/WindowsImages.h"

#include <QDirIterator>
#include <QRegularExpression>
#include <QTest>

namespace {

// Stored menus name their icons, so these names can't change.
const auto builtinNames = QStringLiteral(
    "ai AndroidStudio AppCode Atom CLion CopyPath CopyTo CotEditor css CustomScript CutFile "
    "DataGrip DataSpell docx dps Emacs et ExternalDrive FavoriteFolder FinderIcon Fleet Folder "
    "GoLand HBuilderX HexEdit HideDesktop Hyper IntelliJIDEA ITerm2 js key LovePath "
    "MakeExecutable md MoveTo NewFile NewFolder numbers OpenWith Others pages PasteFile PhpStorm "
    "plist Plugin PluginItem pptx psd py PyCharm rb ResizeIcons Rider rtf RubyMine RunScript sh "
    "ShowDesktop SourceTree Sublime3 Terminal txt Typora UltraEdit VSCode Warp WebStorm wps xlsx "
    "xml")
                              .split(u' ');
const auto windowNames = QStringLiteral("StatusBar TabFavorite TabNewFile TabOther TabPlugin "
                                        "TabScript TabSendTo TabSetting")
                             .split(u' ');

/// The share of the square that is painted.
double coverage(const QImage& image)
{
    // Opacity is summed, not colour, so a half transparent pixel counts as half. In a 16 by 16
    // image, 64 opaque pixels give 64 / 256 = 0.25.
    double sum = 0;
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x)
            sum += image.pixelColor(x, y).alphaF();
    }
    return image.isNull() ? 0 : sum / (image.width() * image.height());
}

}

class PicturesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void everyPictureIsDrawn()
    {
        // Keyed by the pixels, so that a drawing used twice is reported together with the name
        // that had it first.
        QMap<QByteArray, QString> drawn;
        for (const auto& name : builtinNames + windowNames) {
            const auto image = Pictures::image(name, 16);
            QVERIFY2(coverage(image) > 0.2, qPrintable(name));

            const QByteArray pixels(
                reinterpret_cast<const char*>(image.bits()), image.sizeInBytes());
            QVERIFY2(!drawn.contains(pixels), qPrintable(name + " looks like " + drawn[pixels]));
            drawn.insert(pixels, name);
        }
    }

    void theExtensionHoldsThePicturesOfMenuItems()
    {
        const Bundle extension(Bundle::main().path() + "/PlugIns/Tevolta Plugin.appex/Contents");
        for (const auto& name : builtinNames)
            QVERIFY2(!Pictures::image(ImageResource { name, &extension }, 16).isNull(),
                qPrintable(name));
        // Pictures of windows are looked up in the main bundle; the extension has to do without
        // this one.
        QVERIFY(Pictures::image(ImageResource { "TabSetting", &extension }, 16).isNull());
        QVERIFY(extension.resource("Symbols/plus.svg"));
    }

    void unknownNamesGiveNoImage()
    {
        // Names must match exactly, including case, without a suffix, and can't climb out of the
        // folder, even where such a path would lead to a real drawing.
        for (const auto* name :
            { "", "folder", "Folder.svg", "../Images/Builtin/Folder", "../Symbols/plus" })
            QVERIFY2(Pictures::image(name, 16).isNull() && Pictures::icon(name).isNull(), name);
        QVERIFY(Symbols::image("folder.unknown", 16, Qt::black).isNull());
        QVERIFY(!Symbols::exists("../Symbols/plus"));
    }

    void constantsNameTheirPicture()
    {
        QCOMPARE(Images::ITerm2(), (ImageResource { "ITerm2", &Bundle::main() }));
        QVERIFY(Images::ITerm2() != Images::TabSetting());
        QVERIFY(!Pictures::icon(Images::TabSetting()).pixmap(32).isNull());
    }

    void imagesFitTheScreen()
    {
        // 16 units at a scale of 1.5 are 24 pixels, and 24 / 1.5 gives the 16 back for the layout.
        const auto image = Pictures::image("Folder", 16, 1.5);
        QCOMPARE(image.size(), QSize(24, 24));
        QCOMPARE(image.deviceIndependentSize(), QSizeF(16, 16));
        QCOMPARE(Pictures::image("Folder", 24).devicePixelRatio(), 1.0);
    }

    void symbolsTakeColorAndWeight()
    {
        const auto light = Symbols::image("plus", 24, Qt::red, Symbols::Weight::Light);
        const auto regular = Symbols::image("plus", 24, Qt::red);
        const auto bold = Symbols::image("plus", 24, Qt::red, Symbols::Weight::Bold);
        QVERIFY(coverage(light) < coverage(regular) && coverage(regular) < coverage(bold));

        // The strokes of the plus cross in the middle of the 24 pixels. rgb() leaves the opacity
        // out, so this compares just the colour.
        QCOMPARE(regular.pixelColor(12, 12).rgb(), QColor(Qt::red).rgb());
        QCOMPARE(
            Symbols::image("plus", 24, Qt::blue).pixelColor(12, 12).rgb(), QColor(Qt::blue).rgb());
    }

    // The renderer skips these without a word and paints such colours black.
    void drawingsUseOnlyWhatTheRendererKnows()
    {
        // The last part finds colours of eight digits, which carry an opacity: #ff000080 matches,
        // #ff0000 doesn't.
        static const QRegularExpression unknown(
            "<(clipPath|mask|filter|text|style|image|use)\\b|rgba\\(|#[0-9a-fA-F]{8}\\b");
        int count = 0;
        for (const auto* folder : { "Images", "Symbols" }) {
            QDirIterator files(*Bundle::main().resource(folder), { "*.svg" }, QDir::Files,
                QDirIterator::Subdirectories);
            while (files.hasNext()) {
                QFile file(files.next());
                QVERIFY(file.open(QIODevice::ReadOnly));
                const auto match = unknown.match(QString::fromUtf8(file.readAll()));
                QVERIFY2(!match.hasMatch(), qPrintable(file.fileName() + ": " + match.captured()));
                ++count;
            }
        }
        // Without a file the loops above would check nothing and still pass.
        QVERIFY(count > 0);
    }
};

// Icons and pixmaps need a GUI application, which this macro creates before the tests run.
QTEST_MAIN(PicturesTest)
#include "PicturesTest.moc"
