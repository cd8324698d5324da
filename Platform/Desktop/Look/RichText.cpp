/*
 * Turns RTF into formatted text in a single pass over the bytes. The reader keeps a position,
 * which each step moves past what it has used, and a stack of groups, whose last one holds the
 * format for the next character. Control words change that group or insert a character, and all
 * text goes through one place that drops it in hidden groups.
 */
#include "Platform/Desktop/Look/RichText.h"

#include "Platform/Desktop/Look/Appearance.h"

#include <QSet>
#include <QTextCursor>
#include <QTextDocument>
#include <vector>

namespace {

/// A word that stands for something else than text, with its number.
struct ControlWord {
    QByteArray name;
    std::optional<int> number;

    // A word without a number counts as on: "\b" starts bold and "\b0" ends it.
    bool isOn() const { return number != 0; }
};

class Reader {
public:
    Reader(const QByteArray& rtf, QTextDocument& document)
        : m_rtf(rtf)
        , m_cursor(&document)
    {
    }

    void read()
    {
        // The stack starts with one group, so that there is a last one even before the first
        // brace. A surplus closing brace empties it, and reading has to stop there.
        while (m_position < m_rtf.size() && !m_groups.empty()) {
            const char character = m_rtf[m_position++];
            if (character == '{')
                m_groups.push_back(m_groups.back());
            else if (character == '}')
                m_groups.pop_back();
            else if (character == '\\')
                readControl();
            else if (character != '\n' && character != '\r')
                insert(QChar::fromLatin1(character));
        }
    }

private:
    // An opening brace copies the group around it, so format and hiding pass on to inner groups.
    // The closing brace drops the copy, and with it all changes made inside.
    struct Group {
        QTextCharFormat format;
        /// Tables of fonts and the like.
        bool isHidden = false;
        int charactersAfterUnicode = 1;
    };

    void readControl()
    {
        // At the end of the data this gives a zero character, which counts as a symbol without
        // meaning, instead of reading beyond the array.
        const char character = m_rtf.mid(m_position, 1).append('\0')[0];
        if (!isLetter(character)) {
            ++m_position;
            return readSymbol(character);
        }
        ControlWord word;
        while (m_position < m_rtf.size() && isLetter(m_rtf[m_position]))
            word.name += m_rtf[m_position++];
        const auto start = m_position;
        if (m_position < m_rtf.size() && m_rtf[m_position] == '-')
            ++m_position;
        while (m_position < m_rtf.size() && isDigit(m_rtf[m_position]))
            ++m_position;
        if (m_position > start)
            word.number = m_rtf.mid(start, m_position - start).toInt();
        // One space after a word only ends it. A second one is text.
        if (m_position < m_rtf.size() && m_rtf[m_position] == ' ')
            ++m_position;
        apply(word);
    }

    void readSymbol(char symbol)
    {
        if (symbol == '\'') {
            insert(QChar::fromLatin1(char(m_rtf.mid(m_position, 2).toInt(nullptr, 16))));
            m_position += 2;
        } else if (symbol == '*') {
            m_groups.back().isHidden = true;
        } else if (symbol == '~') {
            insert(QChar::Nbsp);
        } else if (symbol == '\\' || symbol == '{' || symbol == '}') {
            insert(QChar::fromLatin1(symbol));
        }
    }

    // Changes only the innermost group. Sizes come in half points, so "\fs24" gives 12. Unknown
    // words do nothing, and the text after them still appears.
    void apply(const ControlWord& word)
    {
        static const QSet<QByteArray> tables { "fonttbl", "colortbl", "stylesheet", "info",
            "pict" };
        auto& group = m_groups.back();
        if (word.name == "b")
            group.format.setFontWeight(word.isOn() ? QFont::Bold : QFont::Normal);
        else if (word.name == "i")
            group.format.setFontItalic(word.isOn());
        else if (word.name == "ul" || word.name == "ulnone")
            group.format.setFontUnderline(word.name == "ul" && word.isOn());
        else if (word.name == "fs" && word.number > 0)
            group.format.setFont(
                Appearance::font(*word.number / 2.0), QTextCharFormat::FontPropertiesSpecifiedOnly);
        else if (word.name == "par")
            insert(QChar::ParagraphSeparator);
        else if (word.name == "line")
            insert(QChar::LineSeparator);
        else if (word.name == "tab")
            insert(QChar::Tabulation);
        else if (word.name == "uc")
            group.charactersAfterUnicode = word.number.value_or(1);
        else if (word.name == "u")
            insertUnicode(word.number.value_or(0));
        else if (tables.contains(word.name))
            group.isHidden = true;
    }

    /// What follows is for readers that know only the old characters.
    void insertUnicode(int number)
    {
        // Numbers above 32767 are written as negative ones, and the cast brings them back: -10179
        // becomes 55357.
        insert(QChar(char16_t(number)));
        for (int count = m_groups.back().charactersAfterUnicode; count > 0; --count) {
            // An escaped byte such as "\'e9" counts as one character but takes four bytes. Braces
            // and other backslashes stay unread, or the groups would no longer match.
            if (m_rtf.mid(m_position, 2) == "\\'")
                m_position += 4;
            else if (m_position < m_rtf.size() && !QByteArray("\\{}").contains(m_rtf[m_position]))
                ++m_position;
        }
    }

    void insert(QChar character)
    {
        if (!m_groups.back().isHidden)
            m_cursor.insertText(character, m_groups.back().format);
    }

    static bool isLetter(char character)
    {
        return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z');
    }
    static bool isDigit(char character) { return character >= '0' && character <= '9'; }

    const QByteArray m_rtf;
    qsizetype m_position = 0;
    QTextCursor m_cursor;
    std::vector<Group> m_groups { Group() };
};

}

bool RichText::read(const QByteArray& rtf, QTextDocument& document)
{
    // The old text goes even when the new one is then refused.
    document.clear();
    if (!rtf.startsWith("{\\rtf"))
        return false;
    Reader(rtf, document).read();
    return true;
}
