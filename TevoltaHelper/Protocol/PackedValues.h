#pragma once

#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Values/Value.h"

#include <QMap>
#include <utility>

/// Arguments and replies on their way over the link: a list of plain values. An absent value is
/// null; a failure is its domain, code and text.
class PackedValues {
public:
    template <class... Items> static Value::List pack(const Items&... items)
    {
        Value::List values;
        (append(values, items), ...);
        return values;
    }

    /// Reads a list from its beginning.
    explicit PackedValues(Value::List values)
        : m_values(std::move(values))
    {
    }

    /// The next value; throws an AppError when it is of another kind.
    template <class T> T take() { return Taker<T>::take(*this); }
    /// Throws an AppError when values are left.
    void finish() const;

private:
    template <class T> struct Taker;

    template <class T> static void append(Value::List& values, const T& item)
    {
        values.append(Value(item));
    }
    static void append(Value::List& values, const QMap<QString, QString>& texts);
    template <class T> static void append(Value::List& values, const std::optional<T>& item)
    {
        item ? append(values, *item) : values.append(Value());
    }
    static void append(Value::List& values, const Outcome<void>& outcome)
    {
        values.append(packedError(outcome.error()));
    }
    template <class T> static void append(Value::List& values, const Outcome<T>& outcome)
    {
        if (outcome)
            append(values, outcome.value());
        else
            values.append(std::is_same_v<T, bool> ? Value(false) : Value());
        values.append(packedError(outcome.error()));
    }

    static Value packedError(const std::exception_ptr& error);
    std::exception_ptr takeError();
    const Value& next();
    [[noreturn]] static void refuse();

    Value::List m_values;
    qsizetype m_next = 0;
};

template <class T> struct PackedValues::Taker {
    static T take(PackedValues& values) { return unpacked(values.next()); }

    static T unpacked(const Value& value)
    {
        std::optional<T> item;
        if constexpr (std::is_same_v<T, Value>)
            item = value;
        else if constexpr (std::is_same_v<T, bool>)
            item = value.boolean();
        else if constexpr (std::is_integral_v<T>) {
            const auto number = value.integer();
            if (number && std::in_range<T>(*number))
                item = static_cast<T>(*number);
        } else if constexpr (std::is_same_v<T, QString>)
            item = value.text();
        else if constexpr (std::is_same_v<T, QByteArray>)
            item = value.bytes();
        else if constexpr (std::is_same_v<T, QStringList>)
            item = value.textList();
        else
            item = texts(value);
        return item ? std::move(*item) : (refuse(), T());
    }

    static std::optional<QMap<QString, QString>> texts(const Value& value)
    {
        const auto entries = value.dictionary();
        if (!entries)
            return std::nullopt;
        QMap<QString, QString> texts;
        for (const auto& [key, entry] : entries->asKeyValueRange())
            texts.insert(Taker<QString>::unpacked(key), Taker<QString>::unpacked(entry));
        return texts;
    }
};

template <class T> struct PackedValues::Taker<std::optional<T>> {
    static std::optional<T> take(PackedValues& values)
    {
        const auto& value = values.next();
        return value.isNull() ? std::nullopt : std::optional<T>(Taker<T>::unpacked(value));
    }
};

template <class T> struct PackedValues::Taker<Outcome<T>> {
    static Outcome<T> take(PackedValues& values)
    {
        const auto value = values.take<std::optional<T>>();
        if (auto error = values.takeError())
            return error;
        return value ? Outcome<T>(*value) : (refuse(), std::exception_ptr());
    }
};

template <> struct PackedValues::Taker<Outcome<void>> {
    static Outcome<void> take(PackedValues& values) { return values.takeError(); }
};
