/*
 * Writes plugin values as text and rebuilds tables with other leaves or keys. textForm handles
 * plain values itself and sends lists and tables through withTextKeys to JSON; withTextKeys in
 * turn gets its keys from textFormInWords, which falls back on textForm. Both rebuilding functions
 * walk down recursively and return new tables, leaving the given value as it was.
 */
#include "Core/LuaAPI/TextForm.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/RealText.h"

QString textForm(const Value& value)
{
    switch (value.kind()) {
    case Value::Kind::Null: return QStringLiteral("<null>");
    case Value::Kind::Boolean: return QString::number(int(*value.boolean()));
    case Value::Kind::Integer: return QString::number(*value.integer());
    case Value::Kind::Real: return realText(*value.number());
    case Value::Kind::Text: return *value.text();
    // Throws like withTextKeys when two keys are written alike, so even making a text can fail.
    default: return Json::text(withTextKeys(value));
    }
}

// Only a boolean passed by itself becomes a word; one inside a table is left to the JSON.
QString textFormInWords(const Value& value)
{
    const auto boolean = value.boolean();
    return boolean ? (*boolean ? "true" : "false") : textForm(value);
}

Value textTable(const QMap<QString, QString>& texts)
{
    Value::Dictionary table;
    for (auto entry = texts.begin(); entry != texts.end(); ++entry)
        table.insert(entry.key(), entry.value());
    return table;
}

// Keys stay as they are: in { a = 1, b = { 2 } } only 1 and 2 reach convert.
Value withLeaves(const Value& value, const std::function<Value(const Value& leaf)>& convert)
{
    if (const auto list = value.list()) {
        Value::List items;
        items.reserve(list->size());
        for (const auto& item : *list)
            items.append(withLeaves(item, convert));
        return items;
    }
    if (const auto table = value.dictionary()) {
        Value::Dictionary entries;
        for (auto entry = table->begin(); entry != table->end(); ++entry)
            entries.insert(entry.key(), withLeaves(entry.value(), convert));
        return entries;
    }
    return convert(value);
}

Value withTextKeys(const Value& value)
{
    if (const auto list = value.list()) {
        Value::List items;
        items.reserve(list->size());
        for (const auto& item : *list)
            items.append(withTextKeys(item));
        return items;
    }
    if (const auto table = value.dictionary()) {
        Value::Dictionary entries;
        for (auto entry = table->begin(); entry != table->end(); ++entry) {
            const auto key = textFormInWords(entry.key());
            // Must come before the insertion, which would replace the first value without a sign.
            if (entries.contains(key))
                throw AppError("LuaPluginAPI", 1, "Two keys of a table are written alike: " + key);
            entries.insert(key, withTextKeys(entry.value()));
        }
        return entries;
    }
    return value;
}
