#pragma once

#include <QByteArray>

class QTextDocument;

/// Reads texts in the rich text format: paragraphs, bold, italic, underlined and the size of
/// letters. Other formats are passed over.
namespace RichText {

/// Puts the text into the document. False for what is no such text.
bool read(const QByteArray& rtf, QTextDocument& document);

}
