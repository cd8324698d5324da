/*
 * Keeps one value of nine kinds in a variant, answers typed questions about it, and compares and
 * orders it. Lists and dictionaries sit behind shared pointers to constant contents, so copying a
 * value copies a pointer, and `insert` puts new contents in place of the old without changing what
 * other copies see. The accessors answer nothing for another kind, apart from the conversions
 * between integers and reals. Equality and order look at the kinds first and then at the contents.
 * Dictionaries use that order for their keys, so `find` and `insert` depend on it.
 */
#include "Platform/Base/Values/Value.h"

#include <algorithm>
#include <cmath>

namespace {

// Builds a three-way answer from `<` alone. Both sides must hold a `T`, or `std::get` throws;
// `operator<=>` has compared the kinds before.
template <class T, class Data> std::weak_ordering orderOf(const Data& left, const Data& right)
{
    const auto& value = std::get<T>(left);
    const auto& other = std::get<T>(right);
    return value < other ? std::weak_ordering::less
        : other < value  ? std::weak_ordering::greater
                         : std::weak_ordering::equivalent;
}

}

Value::Value() = default;
Value::Value(const Value& other) = default;
// A list or dictionary that was moved from keeps its kind but has a null pointer. It may only be
// assigned to or destroyed.
Value::Value(Value&& other) noexcept = default;
Value& Value::operator=(const Value& other) = default;
Value& Value::operator=(Value&& other) noexcept = default;
Value::~Value() = default;

Value::Value(Number, bool boolean)
    : m_data(boolean)
{
}
Value::Value(Number, qint64 integer)
    : m_data(integer)
{
}
Value::Value(Number, double real)
    : m_data(real)
{
}
Value::Value(QString text)
    : m_data(std::move(text))
{
}
// A null `const char*` gives a text, not the kind Null.
Value::Value(const char* text)
    : m_data(QString::fromUtf8(text))
{
}
Value::Value(QByteArray bytes)
    : m_data(std::move(bytes))
{
}
Value::Value(QDateTime date)
    : m_data(std::move(date))
{
}
// Each call makes a new shared object, so two values made from one list are equal but not the same
// object.
Value::Value(const List& list)
    : m_data(std::make_shared<const List>(list))
{
}

Value::Value(const QStringList& texts)
{
    List list;
    list.reserve(texts.size());
    for (const auto& text : texts)
        list.append(text);
    m_data = std::make_shared<const List>(std::move(list));
}

Value::Value(const Dictionary& dictionary)
    : m_data(std::make_shared<const Dictionary>(dictionary))
{
}

// When a key occurs twice, the later entry wins.
Value Value::dictionary(std::initializer_list<std::pair<Value, Value>> entries)
{
    return Value(Dictionary(entries));
}

Value Value::list(std::initializer_list<Value> items) { return Value(List(items)); }

// The enumerators of `Kind` must stand in the order of the variant's alternatives: `QByteArray`
// has index 5, and so has `Bytes`. A new kind goes into the same place in both.
Value::Kind Value::kind() const { return static_cast<Kind>(m_data.index()); }

std::optional<bool> Value::boolean() const
{
    const auto* boolean = std::get_if<bool>(&m_data);
    return boolean ? std::optional(*boolean) : std::nullopt;
}

std::optional<qint64> Value::integer() const
{
    const auto* integer = std::get_if<qint64>(&m_data);
    return integer ? std::optional(*integer) : std::nullopt;
}

std::optional<double> Value::number() const
{
    if (const auto* real = std::get_if<double>(&m_data))
        return *real;
    // Beyond 2^53 not every integer has a double of its own: 9007199254740993 becomes
    // 9007199254740992.
    if (const auto whole = integer())
        return static_cast<double>(*whole);
    return std::nullopt;
}

std::optional<qint64> Value::wholeNumber() const
{
    if (const auto* real = std::get_if<double>(&m_data)) {
        // 2^63 itself is no 64-bit integer any more.
        const bool fits = *real >= -0x1p63 && *real < 0x1p63;
        // The range is checked before the cast, which is undefined for a double that doesn't fit.
        // So 2.0 gives 2 and 2.5 nothing; NaN fails both comparisons and gives nothing either.
        return fits && std::trunc(*real) == *real ? std::optional(static_cast<qint64>(*real))
                                                  : std::nullopt;
    }
    return integer();
}

std::optional<QString> Value::text() const
{
    const auto* text = std::get_if<QString>(&m_data);
    return text ? std::optional(*text) : std::nullopt;
}

std::optional<QByteArray> Value::bytes() const
{
    const auto* bytes = std::get_if<QByteArray>(&m_data);
    return bytes ? std::optional(*bytes) : std::nullopt;
}

std::optional<QDateTime> Value::date() const
{
    const auto* date = std::get_if<QDateTime>(&m_data);
    return date ? std::optional(*date) : std::nullopt;
}

std::optional<Value::List> Value::list() const
{
    const auto* list = std::get_if<ListData>(&m_data);
    return list ? std::optional(**list) : std::nullopt;
}

std::optional<Value::Dictionary> Value::dictionary() const
{
    const auto* dictionary = std::get_if<DictionaryData>(&m_data);
    return dictionary ? std::optional(**dictionary) : std::nullopt;
}

// One element of another kind spoils the whole answer, while an empty list gives an empty one.
std::optional<QStringList> Value::textList() const
{
    const auto* list = std::get_if<ListData>(&m_data);
    if (!list)
        return std::nullopt;
    QStringList texts;
    for (const auto& item : **list) {
        const auto text = item.text();
        if (!text)
            return std::nullopt;
        texts.append(*text);
    }
    return texts;
}

const Value* Value::find(const Value& key) const
{
    const auto* dictionary = std::get_if<DictionaryData>(&m_data);
    if (!dictionary)
        return nullptr;
    // Keys are found by `operator<=>`, so 1 doesn't find an entry stored under 1.0. The pointer
    // leads into the shared contents and mustn't be used after they are released, as by an
    // `insert` into this value.
    const auto entry = (*dictionary)->constFind(key);
    return entry == (*dictionary)->constEnd() ? nullptr : &*entry;
}

const Value& Value::operator[](const Value& key) const
{
    // Never destroyed: other threads may read on while the program ends.
    static const auto& null = *new Value;
    const auto* value = find(key);
    return value ? *value : null;
}

// Contents of another kind are dropped, and an entry with an equal key is replaced. Copies made
// earlier keep the old entries, and `identity` changes. Neither argument may be this value itself,
// which is already null when they are stored.
void Value::insert(const Value& key, const Value& value)
{
    auto entries = dictionary().value_or(Dictionary());
    // Lets go of the shared data first, so that the insertion needn't copy all entries.
    m_data = Null();
    entries.insert(key, value);
    m_data = std::make_shared<const Dictionary>(std::move(entries));
}

bool Value::operator==(const Value& other) const
{
    if (kind() != other.kind())
        return false;
    // Comparing the variants would compare the pointers, and two equal lists made apart would
    // differ.
    if (const auto* list = std::get_if<ListData>(&m_data))
        return **list == **std::get_if<ListData>(&other.m_data);
    if (const auto* dictionary = std::get_if<DictionaryData>(&m_data))
        return **dictionary == **std::get_if<DictionaryData>(&other.m_data);
    return m_data == other.m_data;
}

bool Value::isSameObject(const Value& other) const
{
    // Without the first check two numbers would pass for one object, as both have a null identity.
    return identity() && identity() == other.identity();
}

const void* Value::identity() const
{
    if (const auto* list = std::get_if<ListData>(&m_data))
        return list->get();
    if (const auto* dictionary = std::get_if<DictionaryData>(&m_data))
        return dictionary->get();
    return nullptr;
}

std::weak_ordering Value::operator<=>(const Value& other) const
{
    // Between kinds the order of the enumerators decides, not the amount: the integer 5 comes
    // before the real 1.0.
    if (kind() != other.kind())
        return kind() <=> other.kind();
    switch (kind()) {
    case Kind::Null: return std::weak_ordering::equivalent;
    case Kind::Boolean: return *boolean() <=> *other.boolean();
    case Kind::Integer: return *integer() <=> *other.integer();
    // Plain `<=>` leaves NaN unordered, which the keys of a map can't bear. Here NaN has a fixed
    // place and is equivalent to itself, though `==` says it isn't equal. 0.0 and -0.0 count as
    // one key.
    case Kind::Real: return std::weak_order(*number(), *other.number());
    case Kind::Text: return orderOf<QString>(m_data, other.m_data);
    case Kind::Bytes: return orderOf<QByteArray>(m_data, other.m_data);
    case Kind::Date: return orderOf<QDateTime>(m_data, other.m_data);
    // Each element is looked at once. With `<` both ways the time would double with each level.
    case Kind::List: {
        const auto& left = *std::get<ListData>(m_data);
        const auto& right = *std::get<ListData>(other.m_data);
        // The first difference decides, and a list comes before a longer one that begins with it:
        // [1, 2] before [1, 2, 0].
        return std::lexicographical_compare_three_way(
            left.begin(), left.end(), right.begin(), right.end());
    }
    case Kind::Dictionary: {
        const auto& left = *std::get<DictionaryData>(m_data);
        const auto& right = *std::get<DictionaryData>(other.m_data);
        // Entries are compared in the order of their keys. {a: 1, b: 2} comes before {a: 1, c: 0},
        // since b comes before c and the values are then not looked at.
        return std::lexicographical_compare_three_way(left.constKeyValueBegin(),
            left.constKeyValueEnd(), right.constKeyValueBegin(), right.constKeyValueEnd(),
            [](const auto& entry, const auto& otherEntry) {
                const auto order = entry.first <=> otherEntry.first;
                return order != 0 ? order : entry.second <=> otherEntry.second;
            });
    }
    }
    Q_UNREACHABLE();
}
