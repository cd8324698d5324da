#pragma once

#include <QString>
#include <QTextDocument>

/// Texts from outside, such as a plugin's, written so that Qt shows them exactly as they are.
namespace PlainText {

/// On buttons, check boxes and menu entries an "&" makes a shortcut.
inline QString buttonTitle(QString text) { return text.replace(u'&', QStringLiteral("&&")); }

/// In a window's title "[*]" stands for unsaved changes.
inline QString windowTitle(QString text)
{
    return text.replace(QStringLiteral("[*]"), QStringLiteral("[*][*]"));
}

/// A tool tip takes what looks like markup for markup.
inline QString toolTip(const QString& text)
{
    return Qt::mightBeRichText(text) ? text.toHtmlEscaped() : text;
}

/// Lets long paths and addresses wrap, which a label would cut off.
QString wrapping(QString text);

}
