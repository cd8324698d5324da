/*
 * Converts between Value trees and property lists through libplist. Parsing tells the form by the
 * first bytes, checks the raw bytes for what the library can't bear, lets it build a tree of nodes
 * and then turns that into a Value. Writing goes the other way: it builds the nodes, has the
 * library serialise them and then mends and checks the XML. Faults found on the way are thrown, so
 * owning pointers hold the library's trees and buffers. Dates take a detour through small binary
 * lists.
 */
#include "Platform/Base/Values/PropertyList.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/Utf8.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <locale.h>
#include <memory>
#include <plist/plist.h>
#include <QSet>
#include <QtEndian>

namespace {

// The library frees nested data by recursion, and deep nesting would overflow its stack.
constexpr int mostLevels = 512;
// Binary lists may name one object often, and a small file can unfold to any size. Real ones stay
// far below this: no object is named more often than the file has bytes.
constexpr qint64 sizeOfObject = 64;
// A file of 1,000 bytes may unfold to 16,777,216 + 64,000 = 16,841,216.
constexpr qint64 mostUnfolded = 16 * 1024 * 1024;

// The 11,323 days from 1970, where Qt's milliseconds begin, to 2001, where the list's seconds do.
constexpr qint64 secondsTo2001 = 978'307'200;
// XML has years of four digits: from 0000-01-01 to the end of 9999, in seconds since 2001.
constexpr double firstDate = -730'851.0 * 86400;
// Excluded itself, as the first moment of the year 10000.
constexpr double endOfDates = 2'921'574.0 * 86400;

using Node = std::unique_ptr<void, void (*)(plist_t)>;
using Text = std::unique_ptr<char, void (*)(void*)>;

[[noreturn]] void fail(const char* reason)
{
    throw AppError("PropertyList", 1, QStringLiteral("Property list: ") + QLatin1String(reason));
}

/// Looks through the containers of a binary list for what would end the program in the library:
/// deep nesting, and a null character in a key.
class BinaryCheck {
public:
    // All the work happens here, so making a temporary is enough, and a fault throws. The sizes
    // and the place of the offset table must be known before the visit, which follows references
    // through them.
    explicit BinaryCheck(const QByteArray& bytes)
        : m_bytes(bytes)
        , m_unfolding(mostUnfolded + bytes.size() * sizeOfObject)
    {
        constexpr qsizetype trailer = 32;
        // Eight bytes of header and 32 of trailer are the least; with them the reads below stay
        // inside.
        if (bytes.size() < 8 + trailer)
            fail("it ends too early");
        const auto end = bytes.size() - trailer;
        m_offsetSize = static_cast<uchar>(bytes[end + 6]);
        m_referenceSize = static_cast<uchar>(bytes[end + 7]);
        m_offsets = number(end + 24, 8);
        if (m_offsetSize == 0 || m_offsetSize > 8 || m_referenceSize == 0 || m_referenceSize > 8)
            fail("it is damaged");
        visit(number(end + 16, 8), 0);
    }

private:
    enum Kind { Utf16 = 0x6, Array = 0xA, Dictionary = 0xD };
    struct Object {
        quint64 kind;
        /// Of its characters or items.
        quint64 count;
        /// Where they begin.
        quint64 position;
    };

    // Reads a big-endian number: 01 02 gives 258. The position is compared with the length first,
    // so that the subtraction can't wrap around, however large a position the file names.
    quint64 number(quint64 position, int size) const
    {
        const auto length = static_cast<quint64>(m_bytes.size());
        if (position > length || length - position < static_cast<quint64>(size))
            fail("it is damaged");
        quint64 value = 0;
        for (int index = 0; index < size; ++index)
            value = value << 8
                | static_cast<uchar>(m_bytes[static_cast<qsizetype>(position) + index]);
        return value;
    }

    Object object(quint64 index) const
    {
        // Bounds the index before it is multiplied: with at most eight bytes an entry the product
        // can't overflow.
        if (index > static_cast<quint64>(m_bytes.size()))
            fail("it is damaged");
        auto position = number(m_offsets + index * m_offsetSize, m_offsetSize);
        const auto marker = number(position++, 1);
        // The marker's high half is the kind, its low half the count: 0xA3 is an array of three.
        // 0xF means that the count follows as an integer with its own size: after 5F 10 14 come 20
        // characters, beginning three bytes after the marker's place. For numbers and dates the
        // low half is no count, but there it only adds a little to the cost.
        auto count = marker & 0xF;
        if (count == 0xF) {
            const int size = 1 << (number(position++, 1) & 0x3);
            count = number(position, size);
            position += size;
        }
        if (count > static_cast<quint64>(m_bytes.size()))
            fail("it is damaged");
        return { marker >> 4, count, position };
    }

    void visit(quint64 index, int level)
    {
        // The root is level 0. References that lead in a circle end here as well, or at the
        // budget.
        if (level > mostLevels)
            fail("it is nested too deeply");
        const auto container = object(index);
        unfold(container);
        if (container.kind != Array && container.kind != Dictionary)
            return;
        auto position = container.position;
        const auto next = [&] {
            return number(std::exchange(position, position + m_referenceSize), m_referenceSize);
        };
        // A dictionary has all its key references first and then those of its values, so the keys
        // must be read off before the loop below reaches the values.
        if (container.kind == Dictionary) {
            for (quint64 item = 0; item < container.count; ++item)
                checkKey(next());
        }
        for (quint64 item = 0; item < container.count; ++item)
            visit(next(), level + 1);
    }

    void unfold(const Object& object)
    {
        // Each mention is charged anew. An array of 1,000 references to an array of 1,000
        // references to one string comes to a million strings at 64 or more each, far beyond the
        // budget of a file of a few kilobytes.
        m_unfolding -= sizeOfObject + static_cast<qint64>(object.count);
        if (m_unfolding < 0)
            fail("it unfolds to too much");
    }

    void checkKey(quint64 index)
    {
        const auto key = object(index);
        // Charged before the test for known keys, so that repeated ones still count, though their
        // characters are looked through only once.
        unfold(key);
        // Dictionaries share their keys.
        if (m_checkedKeys.contains(index))
            return;
        m_checkedKeys.insert(index);
        // UTF-16 is compared by whole units: "A" is 00 41, whose zero byte is no null character.
        const int width = key.kind == Utf16 ? 2 : 1;
        for (quint64 character = 0; character < key.count; ++character) {
            if (number(key.position + character * width, width) == 0)
                fail("a key holds a null character");
        }
    }

    // Only a reference, so the bytes must outlive the check.
    const QByteArray& m_bytes;
    /// What is left.
    qint64 m_unfolding;
    // Bytes in each entry of the offset table, 1 to 8.
    int m_offsetSize;
    // Bytes in each reference to an object, 1 to 8.
    int m_referenceSize;
    // Where the offset table begins; its entry n holds the place of object n.
    quint64 m_offsets;
    QSet<quint64> m_checkedKeys;
};

// Counts the open arrays and dictionaries in the raw text. Tags inside comments and CDATA are mere
// text there and are skipped.
void checkXmlDepth(const QByteArray& bytes)
{
    int level = 0;
    for (qsizetype position = 0; (position = bytes.indexOf('<', position)) >= 0; ++position) {
        const auto startsWith = [&](const char* text) {
            return qstrncmp(bytes.constData() + position, text, qstrlen(text)) == 0;
        };
        // Moves the loop's own position to the end mark, so that the search goes on behind the
        // skipped part.
        const auto skipPast = [&](const char* end) {
            position = bytes.indexOf(end, position);
            if (position < 0)
                fail("it ends too early");
        };
        if (startsWith("<!--"))
            skipPast("-->");
        else if (startsWith("<![CDATA["))
            skipPast("]]>");
        else if (startsWith("</array") || startsWith("</dict"))
            --level;
        else if (startsWith("<array") || startsWith("<dict")) {
            skipPast(">");
            // "<array/>" opens nothing; the slash is tested first, so that it doesn't raise the
            // level.
            if (bytes[position - 1] != '/' && ++level > mostLevels)
                fail("it is nested too deeply");
        }
    }
}

QString textOf(plist_t node)
{
    uint64_t length = 0;
    const char* text = plist_get_string_ptr(node, &length);
    return textFromUtf8({ text, static_cast<qsizetype>(length) });
}

/// The library has -1 and 2^64 - 1 alike, but writes them differently.
bool isNegative(plist_t integer)
{
    // -1 comes out as "<integer>-1", but 2^64 - 1 as "<integer>18446744073709551615".
    const Node alone(plist_copy(integer), plist_free);
    char* xml = nullptr;
    uint32_t length = 0;
    plist_to_xml(alone.get(), &xml, &length);
    const Text owner(xml, std::free);
    return QByteArray::fromRawData(xml, length).contains("<integer>-");
}

// The library's functions for dates end in 1932 and 2069, but what it reads and writes doesn't. A
// binary list of one date has its seconds since 2001 at this place.
constexpr qsizetype placeOfSeconds = 9;

QByteArray listOfDate(plist_t date)
{
    char* bytes = nullptr;
    uint32_t length = 0;
    plist_to_bin(date, &bytes, &length);
    const Text owner(bytes, std::free);
    if (length < placeOfSeconds + sizeof(double))
        fail("a date can't be read");
    // Copies the bytes before their owner frees them.
    return { bytes, length };
}

QDateTime dateOf(plist_t node)
{
    const Node alone(plist_copy(node), plist_free);
    const auto list = listOfDate(alone.get());
    const auto seconds
        = std::bit_cast<double>(qFromBigEndian<quint64>(list.constData() + placeOfSeconds));
    // Written as a negation so that NaN, for which both comparisons are false, is refused too.
    if (!(seconds >= firstDate && seconds < endOfDates))
        fail("a date is too far away");
    return QDateTime::fromMSecsSinceEpoch(
        std::llround(seconds * 1000) + secondsTo2001 * 1000, Qt::UTC);
}

// Both answer null when it can't be read.

plist_t readBinary(const QByteArray& list)
{
    plist_t root = nullptr;
    plist_from_bin(list.constData(), uint32_t(list.size()), &root);
    return root;
}

plist_t readXml(const QByteArray& xml)
{
    // Where people write "2,75", the library would read "2.75" as 2.
    static const auto plainLocale = newlocale(LC_ALL_MASK, "C", nullptr);
    // Changes the locale of this thread only, and has to be undone before the return.
    const auto userLocale = uselocale(plainLocale);
    plist_t root = nullptr;
    plist_from_xml(xml.constData(), uint32_t(xml.size()), &root);
    uselocale(userLocale);
    return root;
}

plist_t newDate(const QDateTime& date)
{
    const auto seconds = double(date.toMSecsSinceEpoch() - secondsTo2001 * 1000) / 1000;
    if (!(seconds >= firstDate && seconds < endOfDates))
        fail("a date is too far away");
    // Merely a template: its list gets the wanted seconds, big-endian, and is read back as a new
    // node, which the caller owns.
    const Node any(plist_new_date(0, 0), plist_free);
    auto list = listOfDate(any.get());
    qToBigEndian(std::bit_cast<quint64>(seconds), list.data() + placeOfSeconds);
    return readBinary(list);
}

/// The library writes the year 1 as "1", which other programs don't read.
void fillUpYears(QByteArray& xml)
{
    const QByteArray tag = "<date>";
    for (qsizetype place = 0; (place = xml.indexOf(tag, place)) >= 0;) {
        place += tag.size();
        // "1-01-01" gets three zeros and becomes "0001-01-01". The loop relies on the hyphen after
        // the year.
        while (xml.indexOf('-', place) < place + 4)
            xml.insert(place, '0');
    }
}

Value read(plist_t node)
{
    switch (plist_get_node_type(node)) {
    case PLIST_BOOLEAN: {
        uint8_t boolean = 0;
        plist_get_bool_val(node, &boolean);
        return boolean != 0;
    }
    case PLIST_UINT: {
        uint64_t integer = 0;
        plist_get_uint_val(node, &integer);
        const auto signedInteger = static_cast<qint64>(integer);
        // From 2^63 on, the cast makes an integer negative. Only one that really is negative may
        // pass; 2^63 itself throws.
        if (signedInteger < 0 && !isNegative(node))
            fail("an integer is too large");
        return signedInteger;
    }
    case PLIST_UID: {
        uint64_t number = 0;
        plist_get_uid_val(node, &number);
        // Its form in XML.
        return Value::dictionary({ { "CF$UID", static_cast<qint64>(number) } });
    }
    case PLIST_REAL: {
        double real = 0;
        plist_get_real_val(node, &real);
        return real;
    }
    case PLIST_STRING: return textOf(node);
    case PLIST_DATE: return dateOf(node);
    case PLIST_DATA: {
        uint64_t length = 0;
        const char* bytes = plist_get_data_ptr(node, &length);
        return QByteArray(bytes, static_cast<qsizetype>(length));
    }
    case PLIST_ARRAY: {
        Value::List items;
        const auto count = plist_array_get_size(node);
        items.reserve(count);
        plist_array_iter state = nullptr;
        plist_array_new_iter(node, &state);
        // Frees the iterator even when a nested read throws. The items stay the array's own and
        // aren't freed.
        const Text owner(static_cast<char*>(state), std::free);
        for (uint32_t index = 0; index < count; ++index) {
            plist_t item = nullptr;
            plist_array_next_item(node, state, &item);
            items.append(read(item));
        }
        return items;
    }
    case PLIST_DICT: {
        Value::Dictionary entries;
        plist_dict_iter state = nullptr;
        plist_dict_new_iter(node, &state);
        const Text owner(static_cast<char*>(state), std::free);
        while (true) {
            char* key = nullptr;
            plist_t item = nullptr;
            plist_dict_next_item(node, state, &key, &item);
            const Text keyOwner(key, std::free);
            // A missing item marks the end of the dictionary.
            if (!item)
                return entries;
            entries.insert(QString::fromUtf8(key), read(item));
        }
    }
    case PLIST_KEY:
    case PLIST_NONE: break;
    }
    return {};
}

QByteArray plainText(const QString& text)
{
    const auto bytes = text.toUtf8();
    // The library would cut it off there.
    if (bytes.contains('\0'))
        fail("a text holds a null character");
    return bytes;
}

// Answers a node that the caller owns. The recursion has its own limit, since a Value hasn't gone
// through the checks for parsing.
plist_t write(const Value& value, int level)
{
    if (level > mostLevels)
        fail("data nested too deeply");
    switch (value.kind()) {
    case Value::Kind::Null: fail("it can't hold null");
    case Value::Kind::Boolean: return plist_new_bool(*value.boolean());
    // Negative numbers, too: they keep their bits.
    case Value::Kind::Integer: return plist_new_uint(static_cast<uint64_t>(*value.integer()));
    case Value::Kind::Real: return plist_new_real(*value.number());
    case Value::Kind::Text: return plist_new_string(plainText(*value.text()).constData());
    case Value::Kind::Bytes: {
        const auto bytes = *value.bytes();
        return plist_new_data(bytes.constData(), static_cast<uint64_t>(bytes.size()));
    }
    case Value::Kind::Date: return newDate(*value.date());
    case Value::Kind::List: {
        // Frees the half-built container, with what it already holds, when a nested value throws.
        // The release hands it to the caller.
        Node list(plist_new_array(), plist_free);
        const auto items = *value.list();
        // The list takes over each new node, so none is freed here.
        for (const auto& item : items)
            plist_array_append_item(list.get(), write(item, level + 1));
        return list.release();
    }
    case Value::Kind::Dictionary: {
        Node dictionary(plist_new_dict(), plist_free);
        const auto entries = *value.dictionary();
        for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
            const auto key = entry.key().text();
            if (!key)
                fail("a key isn't text");
            plist_dict_set_item(
                dictionary.get(), plainText(*key).constData(), write(entry.value(), level + 1));
        }
        return dictionary.release();
    }
    }
    Q_UNREACHABLE();
}

}

Value PropertyList::parse(const QByteArray& bytes)
{
    const bool isBinary = bytes.startsWith("bplist");
    // Both checks have to run before the library sees the bytes, since they look for what would
    // overflow its stack or end the program.
    if (isBinary)
        BinaryCheck { bytes };
    else
        checkXmlDepth(bytes);
    const Node root(isBinary ? readBinary(bytes) : readXml(bytes), plist_free);
    if (!root)
        fail("it is damaged");
    return read(root.get());
}

QByteArray PropertyList::bytes(const Value& value, Form form)
{
    const Node root(write(value, 0), plist_free);
    char* text = nullptr;
    uint32_t length = 0;
    if (form == Form::Binary)
        plist_to_bin(root.get(), &text, &length);
    else
        plist_to_xml(root.get(), &text, &length);
    const Text owner(text, std::free);
    if (!text)
        fail("it couldn't be written");
    QByteArray bytes(text, length);
    // Carriage returns must be replaced before the check below, which would refuse them.
    if (form == Form::Xml) {
        fillUpYears(bytes);
        // Readers take it for the end of a line.
        bytes.replace("\r", "&#13;");
    }
    // They go raw into the XML, and other programs then refuse all of it.
    const bool isReadable = form == Form::Binary || std::ranges::none_of(bytes, [](char byte) {
        // Without the cast, bytes of UTF-8 from 0x80 on could count as negative, and "é" would
        // pass for control characters.
        return static_cast<uchar>(byte) < ' ' && !strchr("\t\n", byte);
    });
    if (!isReadable)
        fail("a text holds a control character");
    return bytes;
}
