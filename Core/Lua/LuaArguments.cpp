#include "Core/Lua/LuaArguments.h"

#include "Platform/Base/Values/Flag.h"
#include "Platform/Base/Values/TextKeys.h"

namespace {

const Value null;

/// The tables that stand for windows, watchers and the like keep their id under such a key.
bool isHandleKey(const Value& key) { return key.text().value_or(QString()).startsWith("__"); }

}

const LuaCall::Function* LuaCall::functionOf(const Value& marker) const
{
    const auto function = std::ranges::find_if(
        functions, [&](const Function& each) { return each.marker.isSameObject(marker); });
    return function == functions.end() ? nullptr : &*function;
}

LuaCall::Reads& LuaCall::readsOf(const Value& table) const
{
    const auto place = m_places.constFind(table.identity());
    if (place != m_places.constEnd())
        return m_reads[*place];
    m_places.insert(table.identity(), m_reads.size());
    return m_reads.emplace_back(Reads { .table = table });
}

void LuaCall::noteOption(const Value& table, const QString& key, bool isOfUse) const
{
    std::scoped_lock lock(m_mutex);
    readsOf(table).keys[key] |= isOfUse;
}

void LuaCall::noteWholeRead(const Value& table) const
{
    std::scoped_lock lock(m_mutex);
    readsOf(table).isWhole = true;
}

QMap<QString, bool> LuaCall::unreadOptions() const
{
    std::scoped_lock lock(m_mutex);
    QMap<QString, bool> unread;
    for (const auto& reads : m_reads) {
        const auto options = reads.table.dictionary().value_or(Value::Dictionary());
        if (reads.isWhole || std::ranges::any_of(options.keys(), isHandleKey))
            continue;
        for (auto option = options.begin(); option != options.end(); ++option) {
            const auto name = *option.key().text();
            // An empty table may be meant as a list.
            if (option.value() != Value::Dictionary() && !reads.keys.value(name))
                unread.insert(name, reads.keys.contains(name));
        }
    }
    return unread;
}

void LuaCall::noteArgument(qsizetype index, bool isOfUse) const
{
    if (index >= 0 && index < 64)
        (isOfUse ? m_usedArguments : m_seenArguments) |= quint64(1) << index;
}

bool LuaCall::isUnusedArgument(qsizetype index) const
{
    return index < 64 && ((m_seenArguments & ~m_usedArguments) >> index & 1) != 0;
}

template <class Key> std::optional<bool> LuaValueReader<Key>::boolean(const Key& key) const
{
    return used(key, flagOf(given(key)));
}

template <class Key>
std::optional<QMap<QString, QString>> LuaValueReader<Key>::textTable(const Key& key) const
{
    const auto table = given(key).dictionary();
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
    noteUse(key);
    return texts;
}

template <class Key> LuaOptions LuaValueReader<Key>::options(const Key& key) const
{
    // A callback in their place would be a table without any of them.
    if (m_call && m_call->functionOf(given(key)))
        return {};
    return used(key, LuaOptions(given(key), m_call));
}

template <class Key>
std::optional<std::vector<LuaOptions>> LuaValueReader<Key>::optionsList(const Key& key) const
{
    const auto list = given(key).list();
    if (!list)
        return std::nullopt;
    std::vector<LuaOptions> tables;
    for (const auto& item : *list) {
        tables.emplace_back(item, m_call);
        if (!tables.back())
            return std::nullopt;
    }
    noteUse(key);
    return tables;
}

template <class Key> std::optional<LuaFunction> LuaValueReader<Key>::function(const Key& key) const
{
    const auto* found = m_call ? m_call->functionOf(given(key)) : nullptr;
    return found ? used(key, std::optional(found->function)) : std::nullopt;
}

template class LuaValueReader<qsizetype>;
template class LuaValueReader<QString>;

LuaArguments::LuaArguments(
    Value::List values, std::shared_ptr<const LuaCall> call, const char* loss)
    : LuaValueReader(std::move(call))
    , m_values(std::move(values))
    , m_loss(loss)
{
}

const Value& LuaArguments::given(const qsizetype& index) const
{
    if (m_call)
        m_call->noteArgument(index, false);
    return index >= 0 && index < m_values.size() ? m_values[index] : null;
}

void LuaArguments::noteUse(const qsizetype& index) const
{
    if (m_call)
        m_call->noteArgument(index, true);
}

QList<qsizetype> LuaArguments::unusedPositions(bool hasEnded) const
{
    QList<qsizetype> positions;
    for (qsizetype index = 0; m_call && index < m_values.size(); ++index) {
        const auto& value = m_values[index];
        // An empty table may be meant as a list.
        const bool isEmpty = value.isNull() || value == Value::Dictionary();
        // Numbers also come unasked: `gsub` answers one behind its text.
        if (hasEnded && (value.text() || value.list()))
            m_call->noteArgument(index, false);
        if (!isEmpty && m_call->isUnusedArgument(index))
            positions.append(index);
    }
    return positions;
}

const Value& LuaArguments::valueUnlessFailed(qsizetype index) const
{
    // Only a look: what the function takes there can still be of another kind.
    const auto& next = index + 1 < count() ? m_values[index + 1] : null;
    // In a task some failures are only their text.
    const auto failure = next["code"].text() ? next["message"].text() : next.text();
    if (failure && value(index).isNull())
        throw AppError("LuaPluginAPI", 3, *failure);
    return value(index);
}

std::optional<QString> LuaArguments::handedOnFailure() const
{
    if (count() < 2)
        return std::nullopt;
    const auto& answer = m_values[count() - 2];
    const auto& failure = m_values.last();
    const bool hasFailed = (answer.isNull() || answer.boolean() == false) && failure["code"].text();
    return hasFailed ? failure["message"].text() : std::nullopt;
}

LuaOptions::LuaOptions(const Value& table, std::shared_ptr<const LuaCall> call)
    : LuaValueReader(std::move(call))
    , m_isPresent(hasTextKeysOnly(table))
    , m_table(m_isPresent ? table : Value())
{
}

const Value& LuaOptions::given(const QString& key) const
{
    if (m_isPresent && m_call)
        m_call->noteOption(m_table, key, false);
    return m_table[key];
}

void LuaOptions::noteUse(const QString& key) const
{
    if (m_isPresent && m_call)
        m_call->noteOption(m_table, key, true);
}

const Value& LuaOptions::asValue() const
{
    if (m_isPresent && m_call)
        m_call->noteWholeRead(m_table);
    return m_table;
}

const Value& LuaOptions::asValue(const QStringList& options) const
{
    for (const auto& key : options)
        value(key);
    return m_table;
}
