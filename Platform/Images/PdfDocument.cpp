/*
 * Answers questions about a PDF through two libraries that read the same bytes. The objects parsed
 * by qpdf give the page count, the attributes, the entries in forms and the check for missing
 * parts; a QPdfDocument, opened anew for each call of texts(), gives the printed text. There the
 * two meet: Qt's text of a page comes first, then what enteredTexts() finds in its annotations.
 * Callers count pages from 1, both libraries from 0.
 */
#include "Platform/Images/PdfDocument.h"

#include "Platform/Base/AppError.h"
#include "Platform/Images/PdfContents.h"

#include <QBuffer>
#include <qpdf/Pl_Discard.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFFormFieldObjectHelper.hh>
#include <qpdf/QPDFPageObjectHelper.hh>
#include <QPdfDocument>
#include <QPdfSelection>
#include <set>

namespace {

std::optional<QString> textOf(QPDFObjectHandle value)
{
    return value.isString() ? std::optional(QString::fromStdString(value.getUTF8Value()))
                            : std::nullopt;
}

/// The text that the form shows for a value; a field of choices may keep another one for it.
std::optional<QString> shownTextOf(const QPDFObjectHandle& value, QPDFObjectHandle choices)
{
    const auto text = textOf(value);
    for (int index = 0; choices.isArray() && index < choices.getArrayNItems(); ++index) {
        auto choice = choices.getArrayItem(index);
        // Such a pair holds the stored value, then the shown one: with the entry (2, Green), a
        // value of 2 comes out as Green. Plain entries are passed over, since the value itself is
        // then what is shown.
        if (choice.isArray() && choice.getArrayNItems() == 2
            && textOf(choice.getArrayItem(0)) == text)
            return textOf(choice.getArrayItem(1));
    }
    return text;
}

QString shownTextOf(QPDFFormFieldObjectHelper& field)
{
    auto value = field.getValue();
    // Some lists allow several choices.
    const auto values = value.isArray() ? value.getArrayAsVector() : std::vector { value };
    QStringList texts;
    for (const auto& chosen : values)
        texts.append(
            shownTextOf(chosen, field.getInheritableFieldValue("/Opt")).value_or(QString()));
    return texts.join('\n');
}

/// What people have filled into the fields of a page, or typed on it with a viewer. Qt passes it
/// over.
QStringList enteredTexts(const QPDFObjectHandle& page)
{
    QStringList texts;
    for (auto& note : QPDFPageObjectHelper(page).getAnnotations()) {
        auto object = note.getObjectHandle();
        QPDFFormFieldObjectHelper field(object);
        const bool isField = note.getSubtype() == "/Widget" && (field.isText() || field.isChoice());
        std::optional<QString> text;
        if (isField)
            text = shownTextOf(field);
        else if (note.getSubtype() == "/FreeText")
            text = textOf(object.getKey("/Contents"));
        // The pair has to be replaced first: "a\r\nb" becomes "a\nb", while the other order would
        // leave an empty line between.
        if (text && !text->isEmpty() && (note.getFlags() & an_hidden) == 0)
            texts.append(text->replace("\r\n", "\n").replace('\r', '\n'));
    }
    return texts;
}

QPDFObjectHandle attributeOf(QPDF& contents, const char* name)
{
    auto attributes = contents.getTrailer().getKey("/Info");
    return attributes.isDictionary() ? attributes.getKey(std::string("/") + name)
                                     : QPDFObjectHandle::newNull();
}

bool canBeUnpacked(QPDFObjectHandle stream)
{
    Pl_Discard nowhere;
    return stream.pipeStreamData(&nowhere, nullptr, 0, qpdf_dl_generalized, true);
}

// Leaving out /Parent keeps the walk in areWhole() from climbing into the page tree and on to
// pages that weren't asked for.
std::vector<QPDFObjectHandle> partsOf(QPDFObjectHandle object)
{
    if (object.isArray())
        return object.getArrayAsVector();
    std::vector<QPDFObjectHandle> parts;
    if (object.isStream())
        object = object.getDict();
    if (object.isDictionary()) {
        for (const auto& [key, part] : object.getDictAsMap()) {
            if (key != "/Parent")
                parts.push_back(part);
        }
    }
    return parts;
}

}

// The parameter is already moved from when readPdf() runs, so the member is passed; this relies on
// m_bytes being declared before m_contents.
PdfDocument::PdfDocument(QByteArray bytes)
    : m_bytes(std::move(bytes))
    , m_contents(readPdf(m_bytes))
{
}

int PdfDocument::pageCount() const { return int(m_contents->getAllPages().size()); }

bool PdfDocument::areWhole(const QList<int>& pages, Pictures pictures) const
{
    std::vector<QPDFObjectHandle> parts;
    for (const int number : pages) {
        auto page = m_contents->getAllPages().at(size_t(number - 1));
        if (!page.isDictionary())
            return false;
        parts.push_back(page.getKey("/Contents"));
        // Resources may be inherited from a node above the page, where getKey() wouldn't look.
        parts.push_back(QPDFPageObjectHelper(page).getAttribute("/Resources", false));
    }
    bool isAnyMissing = false;
    std::set<QPDFObjGen> known;
    while (!parts.empty()) {
        auto part = parts.back();
        parts.pop_back();
        // Loops lead through indirect objects, so remembering their numbers is enough for the walk
        // to end. Direct ones have no number of their own and would all pass for the same.
        if (part.isIndirect()) {
            if (!known.insert(part.getObjGen()).second)
                continue;
            // A reference to an absent object resolves to null. It counts at the end only if qpdf
            // has also warned about the document.
            isAnyMissing = isAnyMissing || part.isNull();
        }
        const bool isPassedOver = pictures == Pictures::PassedOver && part.isImage(false);
        if (part.isStream() && !isPassedOver && !canBeUnpacked(part))
            return false;
        const auto more = partsOf(part);
        parts.insert(parts.end(), more.begin(), more.end());
    }
    // Sound documents may also name what they don't have.
    return !isAnyMissing || !m_contents->anyWarnings();
}

std::optional<QString> PdfDocument::attribute(const char* name) const
{
    return textOf(attributeOf(*m_contents, name));
}

std::optional<QStringList> PdfDocument::attributeList(const char* name) const
{
    auto list = attributeOf(*m_contents, name);
    if (!list.isArray())
        return std::nullopt;
    QStringList texts;
    for (const auto& item : list.getArrayAsVector()) {
        const auto text = textOf(item);
        // One item that isn't a text voids the whole list, while an empty array gives an empty
        // list.
        if (!text)
            return std::nullopt;
        texts.append(*text);
    }
    return texts;
}

QStringList PdfDocument::texts(int firstPage, int lastPage) const
{
    QStringList texts;
    // Qt takes a document without pages for none.
    if (pageCount() == 0)
        return texts;
    // Declared before the document that reads from it, so that it is destroyed after it.
    QBuffer buffer;
    buffer.setData(m_bytes);
    buffer.open(QIODevice::ReadOnly);
    QPdfDocument document;
    document.load(&buffer);
    if (document.status() != QPdfDocument::Status::Ready)
        throw AppError("Pdf", 1, "The text of the document can't be read");
    for (int page = firstPage; page <= lastPage; ++page) {
        auto text = document.getAllText(page - 1).text();
        // Many fonts have signs such as © in the places of control characters.
        text.removeIf([](QChar sign) {
            // Carriage returns go as well, which turns "\r\n" into "\n". U+FFFE is no control
            // character and stays until it is replaced below.
            return sign.category() == QChar::Other_Control && sign != '\n' && sign != '\t';
        });
        // Stands for a hyphen at the end of a line.
        constexpr char16_t hyphen = 0xFFFE;
        auto parts = enteredTexts(m_contents->getAllPages().at(size_t(page - 1)));
        if (!text.isEmpty())
            parts.prepend(text.replace(hyphen, "-\n"));
        texts.append(parts.join('\n'));
    }
    return texts;
}
