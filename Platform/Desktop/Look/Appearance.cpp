/*
 * Gives the application its look and keeps the colours in step with the desktop. install() puts
 * translations, helpers, font and style in place, then sets the first scheme and has every later
 * change of the desktop's go through setScheme() too. That builds a whole palette for the scheme,
 * hands it to Qt and then publishes the scheme through m_scheme. The fonts and the palette are
 * made by static functions, which need no installed appearance.
 */
#include "Platform/Desktop/Look/Appearance.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Look/ApplicationStyle.h"
#include "Platform/Desktop/Look/DesktopColorScheme.h"
#include "Platform/Desktop/Look/ScaleChanges.h"
#include "Platform/Desktop/Look/ScreenReader.h"
#include "Platform/Desktop/Windows/KeysInSight.h"
#include "Platform/Desktop/Windows/ReturnKey.h"

#include <QApplication>
#include <QFontDatabase>
#include <QFontInfo>
#include <QLibraryInfo>
#include <QTranslator>

namespace {

// The order is the preference: Qt takes a character from the first family that has it. The
// desktop's family is looked up at the first call and kept, since install() then replaces the
// application's font, and a later lookup would find our own choice instead of the desktop's.
QStringList fontFamilies()
{
    // A list passes over names such as "Sans Serif"; the family that they stand for is found.
    static const auto desktopFamily = QFontInfo(QGuiApplication::font()).family();
    // Without this one Chinese text gets Japanese letter forms under an English locale.
    static const auto chineseFamily = QStringLiteral("Noto Sans CJK SC");
    return Bundle::preferredLanguage() == QStringLiteral("zh")
        ? QStringList { chineseFamily, desktopFamily }
        : QStringList { desktopFamily, chineseFamily };
}

/// Qt's Chinese texts, which call the size of a file its volume, and folders and Undo otherwise.
class QtTexts : public QTranslator {
public:
    // Two texts are replaced outright, "Size" only where the file model asks for it, as the word
    // may mean something else in other places. Everything else comes from the loaded file, with
    // one word exchanged wherever it occurs.
    QString translate(const char* context, const char* text, const char* hint, int n) const override
    {
        if (qstrcmp(context, "QFileSystemModel") == 0 && qstrcmp(text, "Size") == 0)
            return localized("大小");
        if (qstrcmp(text, "&Undo") == 0)
            return localized("撤销");
        return QTranslator::translate(context, text, hint, n).replace("目录", localized("目录"));
    }
};

/// Qt's own texts, as in file panels, in the language of all others.
void translateQt()
{
    if (Bundle::preferredLanguage() != QStringLiteral("zh"))
        return;
    // installTranslator() doesn't take ownership, so the object has to stay for as long as the
    // application asks for texts. If the file can't be loaded, nothing is installed and Qt's own
    // texts stay.
    static auto* texts = new QtTexts;
    if (texts->load(
            QStringLiteral("qtbase_zh_CN"), QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(texts);
}

}

Appearance& Appearance::shared()
{
    static auto* appearance = new Appearance;
    return *appearance;
}

void Appearance::install()
{
    // A ground darker than its text means dark: lightness 40 under 230 is dark, 240 under 30 is
    // light.
    const auto isDark = [](const QPalette& palette) {
        return palette.color(QPalette::Window).lightness()
            < palette.color(QPalette::WindowText).lightness();
    };
    // Read before setScheme() puts our palette in place of the desktop's. It counts only if the
    // desktop names no scheme itself.
    const auto initialScheme
        = isDark(QApplication::palette()) ? ColorScheme::Dark : ColorScheme::Light;

    // Where the desktop has no icon of a name, GTK's programs take this theme's, too.
    QIcon::setFallbackThemeName(QStringLiteral("Adwaita"));
    translateQt();
    installAccessibleControls();
    assistScreenReaders();
    keepReturnForDefaultButtons();
    keepKeysInSight();
    QApplication::setFont(font());
    QApplication::setStyle(new ApplicationStyle);
    setScheme(DesktopColorScheme::current().value_or(initialScheme));
    // The callback keeps a bare pointer to this object, which holds because shared() never deletes
    // it.
    DesktopColorScheme::follow([this](ColorScheme scheme) { setScheme(scheme); });
    followScaleChanges();
}

void Appearance::setScheme(ColorScheme scheme)
{
    QApplication::setPalette(palette(scheme));
    m_scheme.setValue(scheme);
}

QFont Appearance::font(double size, QFont::Weight weight)
{
    // Qt wants whole pixels, so 12.5 becomes 13. A size that rounds to 0 would not be accepted.
    QFont font(fontFamilies());
    font.setPixelSize(qRound(size));
    font.setWeight(weight);
    return font;
}

QFont Appearance::monospacedFont(double size, QFont::Weight weight)
{
    auto font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    // The fixed family leads in every language, unlike in fontFamilies(), so code looks the same
    // everywhere; the second one supplies Chinese characters that the first lacks.
    font.setFamilies({ QFontInfo(font).family(), QStringLiteral("Noto Sans Mono CJK SC") });
    font.setPixelSize(qRound(size));
    font.setWeight(weight);
    return font;
}

QPalette Appearance::palette(ColorScheme scheme)
{
    // Asks for the given scheme and not the current one, because setScheme() builds the palette
    // before m_scheme changes.
    const auto color = [scheme](SystemColor role) { return role.color(scheme); };
    const auto isDark = scheme == ColorScheme::Dark;

    QPalette palette;
    palette.setColor(QPalette::Window, color(SystemColor::Window));
    palette.setColor(QPalette::WindowText, color(SystemColor::Label));
    palette.setColor(QPalette::Base, color(SystemColor::TextBackground));
    palette.setColor(QPalette::AlternateBase, isDark ? 0x222326 : 0xf7f7f9);
    palette.setColor(QPalette::Text, color(SystemColor::Label));
    palette.setColor(QPalette::PlaceholderText, color(SystemColor::Placeholder));
    palette.setColor(QPalette::Button, isDark ? 0x3a3b40 : 0xffffff);
    palette.setColor(QPalette::ButtonText, color(SystemColor::Label));
    palette.setColor(QPalette::BrightText, Qt::white);
    palette.setColor(QPalette::Highlight, color(SystemColor::Selection));
    palette.setColor(QPalette::HighlightedText, Qt::white);
    palette.setColor(QPalette::Link, color(SystemColor::Link));
    palette.setColor(QPalette::LinkVisited, color(SystemColor::Link));
    palette.setColor(QPalette::ToolTipBase, isDark ? 0x3a3b40 : 0xffffff);
    palette.setColor(QPalette::ToolTipText, color(SystemColor::Label));
    // Fusion shades frames and grooves with these.
    palette.setColor(QPalette::Light, isDark ? 0x4a4b51 : 0xffffff);
    palette.setColor(QPalette::Midlight, isDark ? 0x3a3b40 : 0xe9e9ec);
    palette.setColor(QPalette::Mid, color(SystemColor::Outline));
    palette.setColor(QPalette::Dark, isDark ? 0x7c7d84 : 0x88888f);
    palette.setColor(QPalette::Shadow, isDark ? 0x000000 : 0x6c6c73);

    // setColor() without a group, as above, writes all groups, the disabled one included. These
    // exceptions must therefore come last, or they would be overwritten.
    const auto disabledText = isDark ? 0x6a6b72 : 0xa9a9af;
    for (const auto role : { QPalette::WindowText, QPalette::Text, QPalette::ButtonText })
        palette.setColor(QPalette::Disabled, role, disabledText);
    palette.setColor(QPalette::Disabled, QPalette::Base, color(SystemColor::Window));
    palette.setColor(QPalette::Disabled, QPalette::Button, color(SystemColor::Window));
    palette.setColor(QPalette::Disabled, QPalette::Highlight, isDark ? 0x4a4b51 : 0xd3d3d8);
    palette.setColor(QPalette::Disabled, QPalette::HighlightedText, disabledText);
    return palette;
}
