/*
 * Turns JSON bytes into a Value and a Value into JSON text. Parser descends from document()
 * through value() into lists and dictionaries, moving one position forward through the bytes;
 * Writer takes the same way through a Value and appends to one string. Both count the levels of
 * nesting and throw an AppError at the first problem, with code 1 for reading and 2 for writing.
 * Each object serves a single document.
 */
#include "Platform/Base/Values/Json.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/RealText.h"
#include "Platform/Base/Values/Utf8.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

// Deeper data would overflow the stack here or at a reader.
constexpr int mostLevels = 512;

// Reads the caller's bytes in place, so they must outlive it. m_position never passes m_end and is
// compared with it before a byte is read; m_begin is kept for the line number in errors.
class Parser {
public:
    explicit Parser(const QByteArray& bytes)
        : m_begin(bytes.constData())
        , m_position(m_begin)
        , m_end(m_begin + bytes.size())
    {
    }

    Value document()
    {
        // A byte order mark is accepted at the very start only; elsewhere between values it is an
        // error.
        if (m_end - m_position >= 3 && QByteArray::fromRawData(m_position, 3) == "\xEF\xBB\xBF")
            m_position += 3;
        auto value = this->value(0);
        skipSpace();
        if (m_position != m_end)
            fail("unexpected text after the value");
        return value;
    }

private:
    [[noreturn]] void fail(const char* reason) const
    {
        throw AppError("Json", 1,
            QStringLiteral("Invalid JSON in line %1: %2")
                .arg(std::count(m_begin, m_position, '\n') + 1)
                .arg(QLatin1String(reason)));
    }

    void skipSpace()
    {
        while (isAt(' ') || isAt('\n') || isAt('\r') || isAt('\t'))
            ++m_position;
    }

    // Skips space and shows the next character without taking it. As it throws at the end of the
    // data, callers may read *m_position afterwards.
    char next()
    {
        skipSpace();
        if (m_position == m_end)
            fail("it ends too early");
        return *m_position;
    }

    // Takes the character only if it matches. Otherwise the position stays in front of it, so that
    // the caller can try something else.
    bool skip(char character)
    {
        if (next() != character)
            return false;
        ++m_position;
        return true;
    }

    Value word(const char* word, Value value)
    {
        const auto length = static_cast<ptrdiff_t>(qstrlen(word));
        // What follows the word isn't looked at: in "truex" the x fails in the caller, which
        // expects a comma, a closing bracket or the end.
        if (m_end - m_position < length || qstrncmp(m_position, word, length) != 0)
            fail("unknown word");
        m_position += length;
        return value;
    }

    Value value(int level)
    {
        // The outermost value has level 0, so level 512 still passes and 513 fails. Each list or
        // dictionary passes on its own level plus one.
        if (level > mostLevels)
            fail("nested too deeply");
        switch (next()) {
        case '{': return dictionary(level);
        case '[': return list(level);
        case '"': return text();
        case 't': return word("true", true);
        case 'f': return word("false", false);
        case 'n': return word("null", {});
        default:
            if (!isDigit(*m_position) && !isAt('-'))
                fail("a value is missing");
            return number();
        }
    }

    // Called behind an entry. Without a comma the caller checks for the closing bracket itself;
    // with one, another entry must follow, so "[1,]" fails here and not with the vaguer message
    // about a missing value.
    bool hasAnother(char end)
    {
        if (!skip(','))
            return false;
        if (next() == end)
            fail("the last entry has a comma behind it");
        return true;
    }

    Value dictionary(int level)
    {
        // value() has only looked at the bracket; here it is taken.
        ++m_position;
        Value::Dictionary entries;
        if (skip('}'))
            return entries;
        do {
            if (next() != '"')
                fail("a key must be a text");
            const auto key = text();
            if (!skip(':'))
                fail("\":\" is missing");
            entries.insert(key, value(level + 1));
        } while (hasAnother('}'));
        if (!skip('}'))
            fail("\",\" or \"}\" is missing");
        return entries;
    }

    Value list(int level)
    {
        ++m_position;
        Value::List items;
        if (skip(']'))
            return items;
        do {
            items.append(value(level + 1));
        } while (hasAnother(']'));
        if (!skip(']'))
            fail("\",\" or \"]\" is missing");
        return items;
    }

    // Converts whole runs of ordinary bytes at once, with begin at the start of the current run.
    // "ab\nc" gives the run "ab", the escaped line break and the run "c". Bytes inside a longer
    // UTF-8 character are all 0x80 or more and can't be mistaken for a quote or backslash, so no
    // run ends within a character.
    QString text()
    {
        QString text;
        const char* begin = ++m_position;
        const auto takeRun = [&] { text += textFromUtf8({ begin, m_position }); };
        while (true) {
            if (m_position == m_end)
                fail("a text doesn't end");
            const char character = *m_position;
            if (character == '"')
                break;
            // Where char is signed, bytes from 0x80 are negative and would count as control
            // characters without the cast.
            if (static_cast<unsigned char>(character) < 0x20)
                fail("control character in a text");
            if (character != '\\') {
                ++m_position;
                continue;
            }
            takeRun();
            text += escaped();
            begin = m_position;
        }
        takeRun();
        ++m_position;
        return text;
    }

    QChar escaped()
    {
        // The position is still on the backslash, so two bytes are needed: it and the letter
        // behind it.
        if (m_end - m_position < 2)
            fail("a text doesn't end");
        const char character = m_position[1];
        m_position += 2;
        switch (character) {
        case '"':
        case '\\':
        case '/': return QLatin1Char(character);
        case 'b': return u'\b';
        case 'f': return u'\f';
        case 'n': return u'\n';
        case 'r': return u'\r';
        case 't': return u'\t';
        case 'u': return codeUnit();
        default: fail("unknown escape in a text");
        }
    }

    QChar codeUnit()
    {
        ushort unit = 0;
        const char* end = m_position + 4;
        // from_chars stops at the first character that is no hexadecimal digit, so "12G4" ends
        // before the fourth and fails. For an unsigned type it takes no sign either.
        if (m_end - m_position < 4 || std::from_chars(m_position, end, unit, 16).ptr != end)
            fail("four hexadecimal digits are missing");
        m_position = end;
        return unit;
    }

    void skipDigits()
    {
        // At least one digit is required, which refuses "-", "1." and "1e".
        if (m_position == m_end || !isDigit(*m_position))
            fail("a digit is missing");
        while (m_position != m_end && isDigit(*m_position))
            ++m_position;
    }
    static bool isDigit(char character) { return character >= '0' && character <= '9'; }
    bool isAt(char character) const { return m_position != m_end && *m_position == character; }

    Value number()
    {
        const char* begin = m_position;
        if (isAt('-'))
            ++m_position;
        // A leading zero stands alone: of "012" only the 0 is taken, and the caller then fails at
        // the 1.
        if (isAt('0'))
            ++m_position;
        else
            skipDigits();
        bool isWhole = true;
        if (isAt('.')) {
            isWhole = false;
            ++m_position;
            skipDigits();
        }
        if (isAt('e') || isAt('E')) {
            isWhole = false;
            ++m_position;
            if (isAt('+') || isAt('-'))
                ++m_position;
            skipDigits();
        }
        qint64 integer;
        // "1.0" and "1e2" are real numbers even though their values are whole. 9223372036854775808
        // is one too large for qint64, so from_chars reports an error and the number is read as a
        // double below.
        if (isWhole && std::from_chars(begin, m_position, integer).ec == std::errc())
            return integer;
        // Also whole numbers beyond 64 bits.
        const auto text = QByteArray::fromRawData(begin, m_position - begin);
        bool isInRange;
        // 1e400 doesn't fit and has no "e-", so it fails; if 1e-400 is reported as out of range,
        // the "e-" lets it pass.
        const double real = text.toDouble(&isInRange);
        // One too small to tell from zero is zero.
        if (!isInRange && !text.toLower().contains("e-"))
            fail("a number is too large");
        return real;
    }

    const char* m_begin;
    const char* m_position;
    const char* m_end;
};

// Appends to m_text while it descends. When it throws, the part written so far is lost with the
// object.
class Writer {
public:
    explicit Writer(Json::Layout layout)
        : m_isIndented(layout == Json::Layout::Indented)
    {
    }

    QString document(const Value& value)
    {
        write(value, 0);
        // A member isn't moved on return by itself; without std::move the string would be shared
        // or copied. Afterwards the writer is used up.
        return std::move(m_text);
    }

private:
    [[noreturn]] static void fail(const char* reason)
    {
        throw AppError("Json", 2, QStringLiteral("Not possible in JSON: ") + QLatin1String(reason));
    }

    void write(const Value& value, int level)
    {
        // The same limit as in the parser, so nesting that can be written can also be read back.
        if (level > mostLevels)
            fail("data nested too deeply");
        switch (value.kind()) {
        case Value::Kind::Null: m_text += QLatin1String("null"); break;
        case Value::Kind::Boolean:
            m_text += QLatin1String(*value.boolean() ? "true" : "false");
            break;
        case Value::Kind::Integer: m_text += QString::number(*value.integer()); break;
        case Value::Kind::Real: writeReal(*value.number()); break;
        case Value::Kind::Text: writeText(*value.text()); break;
        case Value::Kind::List: writeList(*value.list(), level); break;
        case Value::Kind::Dictionary: writeDictionary(*value.dictionary(), level); break;
        // Bytes and dates have no form in JSON. fail() doesn't return, so these cases need no
        // break.
        case Value::Kind::Bytes: fail("bytes");
        case Value::Kind::Date: fail("a date");
        }
    }

    void writeReal(double real)
    {
        if (!std::isfinite(real))
            fail("a number that isn't finite");
        m_text += realText(real);
    }

    void writeText(const QString& text)
    {
        m_text += '"';
        for (qsizetype index = 0; index < text.size(); ++index) {
            const auto character = text[index];
            switch (character.unicode()) {
            case '"': m_text += QLatin1String("\\\""); break;
            case '\\': m_text += QLatin1String("\\\\"); break;
            // JSON allows a slash with or without the backslash, and the parser reads both alike.
            case '/': m_text += QLatin1String("\\/"); break;
            case '\b': m_text += QLatin1String("\\b"); break;
            case '\f': m_text += QLatin1String("\\f"); break;
            case '\n': m_text += QLatin1String("\\n"); break;
            case '\r': m_text += QLatin1String("\\r"); break;
            case '\t': m_text += QLatin1String("\\t"); break;
            default:
                if (character.isHighSurrogate() && index + 1 < text.size()
                    && text[index + 1].isLowSurrogate()) {
                    m_text += character;
                    m_text += text[++index];
                } else if (character < u' ' || character.isSurrogate()) {
                    // Half a surrogate pair would be lost on the way to UTF-8.
                    m_text += QStringLiteral("\\u%1").arg(
                        character.unicode(), 4, 16, QLatin1Char('0'));
                } else {
                    m_text += character;
                }
            }
        }
        m_text += '"';
    }

    // Begins a line with two spaces per level when indenting and does nothing in the compact
    // layout, so callers needn't ask.
    void startLine(int level)
    {
        if (m_isIndented)
            m_text += '\n' + QString(level * 2, ' ');
    }

    void writeList(const Value::List& items, int level)
    {
        m_text += '[';
        for (const auto& item : items) {
            // Compares addresses, not values, so an item equal to the first one still gets its
            // comma.
            if (&item != &items.first())
                m_text += ',';
            startLine(level + 1);
            write(item, level + 1);
        }
        // An empty list stays "[]". Otherwise the closing bracket gets a line of its own, indented
        // like the line on which the list began.
        if (!items.isEmpty())
            startLine(level);
        m_text += ']';
    }

    void writeDictionary(const Value::Dictionary& entries, int level)
    {
        m_text += '{';
        for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
            // Keys are Values as well and may be of another kind, while JSON knows only texts as
            // keys.
            const auto key = entry.key().text();
            if (!key)
                fail("a key that isn't text");
            if (entry != entries.begin())
                m_text += ',';
            startLine(level + 1);
            writeText(*key);
            m_text += m_isIndented ? QLatin1String(" : ") : QLatin1String(":");
            write(entry.value(), level + 1);
        }
        if (!entries.isEmpty())
            startLine(level);
        m_text += '}';
    }

    const bool m_isIndented;
    QString m_text;
};

}

Value Json::parse(const QByteArray& bytes)
{
    // Checked for the whole input in advance, as the parser looks at single bytes and wouldn't
    // notice broken sequences. Empty input passes this test and then fails in next().
    if (!bytes.isValidUtf8())
        throw AppError("Json", 1, "Invalid JSON: the text isn't UTF-8");
    return Parser(bytes).document();
}

QString Json::text(const Value& value, Layout layout) { return Writer(layout).document(value); }
