#pragma once

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/Value.h"

#include <concepts>

/// A member of a record is missing or has a value of another type.
class RecordMemberError : public AppError {
public:
    /// With its way there, such as `data.plugins[2].rating`.
    explicit RecordMemberError(const QString& member);

    const QString member;
};

class RecordReader;

/// A record whose fields stand in one list, each beside the name of its member:
///
/// ```
/// template <class Members> void list(const Members& member)
/// {
///     member("id", id);
///     member("icon_url", iconURL);
/// }
/// ```
template <class T>
concept ListedRecord = requires(T& record, const RecordReader& members)
{
    record.list(members);
};

/// Reads the members of a record strictly: each has to be of its field's type. Only optional ones
/// may be missing or null.
class RecordReader {
public:
    explicit RecordReader(const Value& record, QString path = {})
        : m_record(record)
        , m_path(std::move(path))
    {
    }

    template <class T> void operator()(const char* name, T& field) const
    {
        field = decode<T>(m_record[name], m_path + name);
    }
    template <class T> void operator()(const char* name, std::optional<T>& field) const
    {
        if (m_record[name].isNull())
            field.reset();
        else
            field = decode<T>(m_record[name], m_path + name);
    }

    template <class T> static T decode(const Value& value, const QString& path)
    {
        if constexpr (std::same_as<T, QString>)
            return required(value.text(), path);
        else if constexpr (std::same_as<T, QStringList>)
            return required(value.textList(), path);
        else if constexpr (std::same_as<T, bool>)
            return required(value.boolean(), path);
        else if constexpr (std::same_as<T, double>)
            return required(value.number(), path);
        else if constexpr (std::integral<T>)
            return required(value.wholeNumber(), path);
        else if constexpr (ListedRecord<T>)
            return decodeRecord<T>(value, path);
        else
            return decodeList<T>(value, path);
    }

private:
    template <class T> static T required(std::optional<T> value, const QString& path)
    {
        if (!value)
            throw RecordMemberError(path);
        return *std::move(value);
    }
    template <class T> static T decodeRecord(const Value& value, const QString& path)
    {
        if (value.kind() != Value::Kind::Dictionary)
            throw RecordMemberError(path);
        T record;
        const RecordReader members(value, path.isEmpty() ? path : path + '.');
        record.list(members);
        return record;
    }
    template <class T> static T decodeList(const Value& value, const QString& path)
    {
        T records;
        for (const auto& item : required(value.list(), path))
            records.append(decode<typename T::value_type>(
                item, QStringLiteral("%1[%2]").arg(path).arg(records.size())));
        return records;
    }

    const Value& m_record;
    const QString m_path;
};
