#pragma once

#include <compare>
#include <concepts>
#include <initializer_list>
#include <optional>
#include <QByteArray>
#include <QDateTime>
#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>
#include <variant>

/// What crosses between Lua, JSON, property lists, notifications and the helper.
///
/// Every kind stays what it is: true is not 1, 1 is not 1.0, a stored null differs from a missing
/// key, and dictionary keys keep their kind. Asking for another kind answers nothing.
class Value {
public:
    using List = QList<Value>;
    using Dictionary = QMap<Value, Value>;
    enum class Kind { Null, Boolean, Integer, Real, Text, Bytes, Date, List, Dictionary };

    Value();
    Value(const Value& other);
    Value(Value&& other) noexcept;
    Value& operator=(const Value& other);
    Value& operator=(Value&& other) noexcept;
    ~Value();

    Value(std::nullptr_t)
        : Value()
    {
    }
    template <std::same_as<bool> Boolean>
    Value(Boolean boolean)
        : Value(Number::Exact, boolean)
    {
    }
    template <std::integral Integer>
    requires(!std::same_as<Integer, bool>) Value(Integer integer)
        : Value(Number::Exact, static_cast<qint64>(integer))
    {
    }
    template <std::floating_point Real>
    Value(Real real)
        : Value(Number::Exact, static_cast<double>(real))
    {
    }
    Value(QString text);
    Value(const char* text);
    Value(QByteArray bytes);
    Value(QDateTime date);
    Value(const List& list);
    Value(const QStringList& texts);
    Value(const Dictionary& dictionary);

    /// `Value::dictionary({{"name", name}, {"size", 12}})`
    static Value dictionary(std::initializer_list<std::pair<Value, Value>> entries);
    static Value list(std::initializer_list<Value> items);
    /// The value, or null for an empty optional.
    template <class T> static Value orNull(const std::optional<T>& value)
    {
        return value ? Value(*value) : Value();
    }

    Kind kind() const;
    bool isNull() const { return kind() == Kind::Null; }

    std::optional<bool> boolean() const;
    std::optional<qint64> integer() const;
    /// Integer or real.
    std::optional<double> number() const;
    /// An integer, or a real without fraction such as 2.0.
    std::optional<qint64> wholeNumber() const;
    std::optional<QString> text() const;
    std::optional<QByteArray> bytes() const;
    std::optional<QDateTime> date() const;
    std::optional<List> list() const;
    std::optional<Dictionary> dictionary() const;
    /// A list whose elements are all texts.
    std::optional<QStringList> textList() const;

    /// The entry of a dictionary; null pointer when the key is missing or this is no dictionary.
    const Value* find(const Value& key) const;
    /// The same for callers to whom missing and null are one.
    const Value& operator[](const Value& key) const;
    const Value& operator[](const char* key) const { return (*this)[Value(key)]; }
    /// Stores an entry; a value that is no dictionary becomes one.
    void insert(const Value& key, const Value& value);

    bool operator==(const Value& other) const;
    /// The very same list or dictionary, passed on or copied, not one with equal contents.
    bool isSameObject(const Value& other) const;
    /// What copies of one list or dictionary share; a null pointer for all other kinds.
    const void* identity() const;
    /// An order over all kinds, for dictionary keys.
    std::weak_ordering operator<=>(const Value& other) const;

private:
    // All that touches the variant stands in the source file: it is slow to compile, and nearly
    // every file uses values.
    enum class Number { Exact };
    Value(Number, bool boolean);
    Value(Number, qint64 integer);
    Value(Number, double real);

    struct Null {
        bool operator==(const Null&) const = default;
    };
    using ListData = std::shared_ptr<const List>;
    using DictionaryData = std::shared_ptr<const Dictionary>;

    std::variant<Null, bool, qint64, double, QString, QByteArray, QDateTime, ListData,
        DictionaryData>
        m_data;
};
