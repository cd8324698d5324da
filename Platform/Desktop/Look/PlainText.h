#pragma once

#include <QString>

/// Texts from outside, such as a plugin's, written so that Qt shows them exactly as they are.
namespace PlainText {

/// On buttons, check boxes and menu entries an "&" makes a shortcut.
inline QString buttonTitle(QString text) { return text.replace(u'&', QStringLiteral("&&")); }

/// In a window's title "[*]" stands for unsaved changes.
inline QString windowTitle(QString text)
{
    return text.replace(QStringLiteral("[*]"), QStringLiteral("[*][*]"));
}

/// A tool tip takes what looks like markup for markup, and breaks nothing else into lines.
QString toolTip(const QString& text);

/// Ends a longer text with "…". A label takes seconds for a million letters.
QString shortened(const QString& text, qsizetype length);

/// A name in one line of sensible length. One with many lines could push away what follows it, such
/// as the permissions that somebody has to agree to, and one that turns the writing direction
/// around would turn that, too.
QString name(const QString& text);

/// What people see of a text in a field with one line: the line breaks that were pasted along look
/// like spaces there, and those at its end like nothing.
QString onOneLine(const QString& text);

/// Does a message read from right to left? Its own words decide that, not the names in its quotes:
/// a Hebrew one at the start would turn the sentence around.
bool isRightToLeft(QString message);

/// A name before other words. One with marks that turn the writing direction around would turn
/// them, too.
QString isolated(QString name);

/// Lets long paths and addresses wrap, which a label would cut off.
QString wrapping(QString text);

}
