#include "Platform/Base/Values/Cbor.h"

#include "Platform/Base/AppError.h"

#include <QCborArray>
#include <QCborMap>
#include <QCborStreamReader>
#include <QCborValue>

namespace {

QCborValue encoded(const Value& value)
{
    switch (value.kind()) {
    case Value::Kind::Null: return QCborValue(nullptr);
    case Value::Kind::Boolean: return *value.boolean();
    case Value::Kind::Integer: return *value.integer();
    case Value::Kind::Real: return *value.number();
    case Value::Kind::Text: return *value.text();
    case Value::Kind::Bytes: return *value.bytes();
    case Value::Kind::Date: return QCborValue(*value.date());
    case Value::Kind::List: {
        QCborArray list;
        const auto items = *value.list();
        for (const auto& item : items)
            list.append(encoded(item));
        return list;
    }
    case Value::Kind::Dictionary: {
        QCborMap map;
        const auto entries = *value.dictionary();
        for (const auto& [key, entry] : entries.asKeyValueRange())
            map.insert(encoded(key), encoded(entry));
        return map;
    }
    }
    Q_UNREACHABLE();
}

Value decoded(const QCborValue& value)
{
    switch (value.type()) {
    case QCborValue::Null: return {};
    case QCborValue::False:
    case QCborValue::True: return value.toBool();
    case QCborValue::Integer: return value.toInteger();
    case QCborValue::Double: return value.toDouble();
    case QCborValue::String: return value.toString();
    case QCborValue::ByteArray: return value.toByteArray();
    case QCborValue::DateTime: return value.toDateTime();
    case QCborValue::Array: {
        Value::List list;
        for (const auto& item : value.toArray())
            list.append(decoded(item));
        return list;
    }
    case QCborValue::Map: {
        Value::Dictionary dictionary;
        for (const auto& [key, entry] : value.toMap())
            dictionary.insert(decoded(key), decoded(entry));
        return dictionary;
    }
    default: throw AppError("Cbor", 1, "Unknown kind of value");
    }
}

}

Value Cbor::parse(const QByteArray& bytes)
{
    QCborStreamReader reader(bytes);
    const auto value = QCborValue::fromCbor(reader);
    if (reader.lastError() != QCborError::NoError)
        throw AppError("Cbor", reader.lastError(), reader.lastError().toString());
    if (reader.currentOffset() != bytes.size())
        throw AppError("Cbor", QCborError::GarbageAtEnd, "Bytes after the value");
    return decoded(value);
}

QByteArray Cbor::bytes(const Value& value) { return encoded(value).toCbor(); }
