#include "Core/LuaAPI/XmlTree.h"

#include "Core/LuaAPI/TextForm.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/TextKeys.h"

#include <algorithm>
#include <QRegularExpression>
#include <QXmlStreamReader>
#include <vector>

namespace {

// Each takes two levels of tables in Lua, which holds 200.
constexpr size_t mostLevels = 100;

struct Element {
    Value::Dictionary node;
    Value::List children;
};

class Parser {
public:
    explicit Parser(const QString& text)
        : m_reader(text)
    {
        m_reader.setNamespaceProcessing(false);
    }

    Value root()
    {
        while (!m_reader.atEnd()) {
            switch (m_reader.readNext()) {
            case QXmlStreamReader::StartElement: begin(); break;
            case QXmlStreamReader::Characters: m_text += m_reader.text(); break;
            // Only a document type on the web could explain it, such as "&nbsp;" in XHTML. It stays
            // as it is, as in attributes.
            case QXmlStreamReader::EntityReference:
                m_text += '&' + m_reader.name().toString() + ';';
                break;
            case QXmlStreamReader::EndElement: end(); break;
            default: break;
            }
        }
        if (m_reader.hasError())
            fail("Line " + QString::number(m_reader.lineNumber()) + ": " + m_reader.errorString());
        return m_root;
    }

private:
    [[noreturn]] static void fail(const QString& reason)
    {
        throw AppError("XML", 1, "XML parse error: " + reason);
    }

    void begin()
    {
        if (m_open.size() == mostLevels)
            fail("nested too deeply");
        // Of the texts between the children the first one counts, unless one follows at the end.
        const auto text = std::exchange(m_text, QString()).trimmed();
        if (!m_open.empty() && !text.isEmpty() && !m_open.back().node.contains("text"))
            m_open.back().node.insert("text", text);

        Element element;
        element.node.insert("tag", m_reader.qualifiedName().toString());
        Value::Dictionary attributes;
        for (const auto& attribute : m_reader.attributes())
            attributes.insert(attribute.qualifiedName().toString(), attribute.value().toString());
        if (!attributes.isEmpty())
            element.node.insert("attributes", attributes);
        m_open.push_back(std::move(element));
    }

    void end()
    {
        auto element = std::move(m_open.back());
        m_open.pop_back();
        const auto text = std::exchange(m_text, QString()).trimmed();
        if (!text.isEmpty())
            element.node.insert("text", text);
        if (!element.children.isEmpty())
            element.node.insert("children", element.children);
        if (m_open.empty())
            m_root = element.node;
        else
            m_open.back().children.append(element.node);
    }

    QXmlStreamReader m_reader;
    std::vector<Element> m_open;
    QString m_text;
    Value m_root;
};

[[noreturn]] void refuse(const QString& reason) { throw AppError("Xml", 1, reason); }

/// A name with anything else in it would give a document that nobody can read.
const QString& checkedName(const QString& name)
{
    static const QRegularExpression pattern(R"(\A[\p{L}_:][\p{L}\p{M}\p{N}_:.\x{B7}-]*\z)",
        QRegularExpression::UseUnicodePropertiesOption);
    if (!pattern.match(name).hasMatch())
        refuse("An element or attribute can't be called “" + name + "”");
    return name;
}

QString escaped(QString text)
{
    // XML has no way to write them.
    static const QRegularExpression unwritable(R"([\x00-\x08\x0B\x0C\x0E-\x1F\x{FFFE}\x{FFFF}])");
    if (text.contains(unwritable))
        refuse("A text holds a control character");
    return text.replace("&", "&amp;")
        .replace("<", "&lt;")
        .replace(">", "&gt;")
        // Readers take it for the end of a line.
        .replace("\r", "&#13;");
}

/// Readers take line ends and tabs for blanks there.
QString escapedAttribute(const QString& text)
{
    return escaped(text).replace("\"", "&quot;").replace("\n", "&#10;").replace("\t", "&#9;");
}

QString attributesText(const Value& attributes)
{
    if (attributes.isNull())
        return {};
    if (!hasTextKeysOnly(attributes))
        refuse("The attributes of an element must be a table with text keys");
    // By code point, as the bytes are sorted, not by UTF-16 unit.
    QMap<QByteArray, QString> sorted;
    const auto entries = *attributes.dictionary();
    for (auto entry = entries.begin(); entry != entries.end(); ++entry)
        sorted.insert(entry.key().text()->toUtf8(),
            ' ' + checkedName(*entry.key().text()) + "=\""
                + escapedAttribute(textForm(entry.value())) + '"');
    return QStringList(sorted.values()).join(QString());
}

void write(const Value& node, const QString& indent, QString& xml)
{
    const auto tag = node["tag"].text();
    if (!tag)
        refuse("An element has no tag");
    xml += indent + '<' + checkedName(*tag) + attributesText(node["attributes"]);

    const auto text = node["text"].isNull() ? QString() : escaped(textForm(node["text"]));
    const auto& below = node["children"];
    const auto children = below.list().value_or(Value::List());
    const bool isEmpty = below.isNull() || below == Value::Dictionary();
    if ((!isEmpty && children.isEmpty()) || !std::ranges::all_of(children, hasTextKeysOnly))
        refuse("The children of an element must be a list of elements");
    if (children.isEmpty()) {
        xml += text.isEmpty() ? "/>\n" : '>' + text + "</" + *tag + ">\n";
        return;
    }
    xml += ">\n";
    for (const auto& child : children)
        write(child, indent + "  ", xml);
    if (!text.isEmpty())
        xml += indent + "  " + text + '\n';
    xml += indent + "</" + *tag + ">\n";
}

}

Value XmlTree::parse(const QString& text) { return Parser(text).root(); }

QString XmlTree::text(const Value& root)
{
    QString xml = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
    write(root, QString(), xml);
    return xml;
}
