#include "Core/Lua/LuaArguments.h"

#include "Platform/Base/Values/Flag.h"
#include "Platform/Base/Values/TextKeys.h"

namespace {

const Value null;

}

template <class Key> std::optional<bool> LuaValueReader<Key>::boolean(const Key& key) const
{
    return flagOf(value(key));
}

template <class Key>
std::optional<QMap<QString, QString>> LuaValueReader<Key>::textTable(const Key& key) const
{
    const auto table = value(key).dictionary();
    if (!table)
        return std::nullopt;
    QMap<QString, QString> texts;
    for (auto entry = table->begin(); entry != table->end(); ++entry) {
        const auto name = entry.key().text();
        const auto text = entry.value().text();
        if (!name || !text)
            return std::nullopt;
        texts.insert(*name, *text);
    }
    return texts;
}

template <class Key> LuaOptions LuaValueReader<Key>::options(const Key& key) const
{
    return LuaOptions(value(key), m_functions);
}

template <class Key>
std::optional<std::vector<LuaOptions>> LuaValueReader<Key>::optionsList(const Key& key) const
{
    const auto list = value(key).list();
    if (!list)
        return std::nullopt;
    std::vector<LuaOptions> tables;
    for (const auto& item : *list) {
        tables.emplace_back(item, m_functions);
        if (!tables.back())
            return std::nullopt;
    }
    return tables;
}

template <class Key> std::optional<LuaFunction> LuaValueReader<Key>::function(const Key& key) const
{
    if (!m_functions)
        return std::nullopt;
    // A table with the same contents is no function: only the very marker of this call is one.
    const auto& given = value(key);
    for (const auto& entry : m_functions->entries) {
        if (entry.marker.isSameObject(given))
            return entry.function;
    }
    return std::nullopt;
}

template class LuaValueReader<qsizetype>;
template class LuaValueReader<QString>;

LuaArguments::LuaArguments(
    Value::List values, std::shared_ptr<const LuaCallFunctions> functions, const char* loss)
    : LuaValueReader(std::move(functions))
    , m_values(std::move(values))
    , m_loss(loss)
{
}

const Value& LuaArguments::value(const qsizetype& index) const
{
    return index >= 0 && index < m_values.size() ? m_values[index] : null;
}

LuaOptions::LuaOptions(const Value& table, std::shared_ptr<const LuaCallFunctions> functions)
    : LuaValueReader(std::move(functions))
    , m_isPresent(hasTextKeysOnly(table))
    , m_table(m_isPresent ? table : Value())
{
}
