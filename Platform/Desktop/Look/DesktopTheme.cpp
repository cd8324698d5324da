/*
 * Tells light themes from dark ones by their GTK 3 style sheet, and finds the form of a theme that
 * fits a wanted scheme. The sheet is read afresh for each question: its background colour decides,
 * or the name where no colour comes out. The search for a form puts related names through that
 * same judgement.
 */
#include "Platform/Desktop/Look/DesktopTheme.h"

#include "Platform/Base/Files/Files.h"

#include <QDir>
#include <QRegularExpression>
#include <QStandardPaths>

namespace {

QString styleSheet(const QString& theme)
{
    const auto file = theme + "/gtk-3.0/gtk.css";
    auto path = QDir::homePath() + "/.themes/" + file;
    if (!QFileInfo::exists(path))
        path = QStandardPaths::locate(QStandardPaths::GenericDataLocation, "themes/" + file);
    try {
        return path.isEmpty() ? QString() : QString::fromUtf8(Files::contents(path));
    } catch (const std::exception&) {
        return {};
    }
}

/// Invalid when the sheet doesn't tell it, or mixes it from others.
QColor definedColor(const QString& sheet, QString name)
{
    // A colour may point to another: "@define-color a @b;" leads on to b. The limit ends a circle
    // of such names.
    constexpr int longestChain = 5;
    for (int step = 0; step < longestChain; ++step) {
        const QRegularExpression definition("@define-color\\s+" + name + "\\s+([@#\\w]+)\\s*;");
        const auto value = definition.match(sheet).captured(1);
        if (!value.startsWith('@'))
            return QColor(value);
        name = value.mid(1);
    }
    return {};
}

}

ColorScheme schemeOfTheme(const QString& name)
{
    const auto background = definedColor(styleSheet(name), "theme_bg_color");
    static const QRegularExpression darkName(
        "dark|black|night|inverse", QRegularExpression::CaseInsensitiveOption);
    constexpr int middle = 128;
    const bool isDark
        = background.isValid() ? qGray(background.rgb()) < middle : name.contains(darkName);
    return isDark ? ColorScheme::Dark : ColorScheme::Light;
}

std::optional<QString> themeInScheme(const QString& name, ColorScheme scheme)
{
    static const QRegularExpression suffix("-dark\\b", QRegularExpression::CaseInsensitiveOption);
    for (const auto& form :
        { name, name + "-dark", name + "-Dark", QString(name).remove(suffix) }) {
        // A derived name needs a style sheet, or "X-dark" would pass as dark by its name alone.
        // The given one doesn't.
        if (schemeOfTheme(form) == scheme && (form == name || !styleSheet(form).isEmpty()))
            return form;
    }
    return std::nullopt;
}
