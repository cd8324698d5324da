/*
 * Converts values between Lua's stack and the application's `Value`. Out of Lua, a `LuaReader`
 * lives for one conversion and walks nested tables recursively; the open tables, the entry count
 * and the text size are shared by all levels. Into Lua, `push` recurses the same way and carries
 * its depth and count along as parameters. What can't be converted out of Lua is replaced and
 * noted as a loss, while exceeding a limit raises a Lua error that ends the whole conversion.
 */
#include "Core/Lua/LuaValues.h"

#include "Platform/Base/Values/Utf8.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <luajit-2.1/lua.hpp>

namespace {

// Adds to the count of the whole value, not of one table. Exactly `mostLuaEntries` still passes;
// one more raises the error.
void countEntries(lua_State* state, qint64& count, qint64 more)
{
    count += more;
    if (count > mostLuaEntries)
        luaL_error(state, "value has more than %d entries", mostLuaEntries);
}

// The metatable of type X is the global __XMT.
constexpr std::array handleTypes { "FormHandle", "ProgressHandle", "ShellTask", "WebView",
    "Database", "WebSocket", "Hotkey", "StatusBarItem", "Timer", "Watcher", "Wakelock",
    "AppWatcher", "SystemWatcher", "PowerWatcher", "NetworkWatcher", "ScreenWatcher",
    "BluetoothWatcher", "AudioWatcher", "LocationWatcher" };

bool hasHandleMetatable(const QString& type)
{
    return std::ranges::find(handleTypes, type) != handleTypes.end();
}

/// One conversion of a Lua value with all that it holds.
class LuaReader {
public:
    LuaReader(lua_State* state, const LuaFunctionMarker& markFunction)
        : m_state(state)
        , m_markFunction(markFunction)
    {
    }

    Value read(int index)
    {
        // Goes by the actual type, so `lua_tolstring` is reached for strings only. On a number it
        // would change the key on the stack into a string, and `lua_next` would lose its place.
        switch (lua_type(m_state, index)) {
        case LUA_TNIL: return {};
        case LUA_TBOOLEAN: return lua_toboolean(m_state, index) != 0;
        case LUA_TNUMBER: return number(lua_tonumber(m_state, index));
        case LUA_TSTRING: return text(index);
        case LUA_TTABLE: return table(index);
        case LUA_TFUNCTION: return function(index);
        default:
            // A userdata becomes the text "<userdata>", for example. A later loss replaces an
            // earlier one, so only the last is reported.
            m_loss = "Only texts, numbers, booleans and tables of them can be stored or sent";
            return '<' + QString(lua_typename(m_state, lua_type(m_state, index))) + '>';
        }
    }

    /// Null when the value was read whole.
    const char* loss() const { return m_loss; }

private:
    static Value number(double number)
    {
        // 2^63 itself is no 64-bit integer any more.
        const bool fits = number >= -0x1p63 && number < 0x1p63;
        // The range is checked before the cast, which would be undefined outside it. 3.0 becomes
        // the integer 3 and 2.5 stays a real; NaN and the infinities fail the range check and stay
        // reals too.
        if (fits && std::trunc(number) == number)
            return static_cast<qint64>(number);
        return number;
    }

    Value text(int index)
    {
        size_t size = 0;
        const char* bytes = lua_tolstring(m_state, index, &size);
        const QByteArrayView view(bytes, qsizetype(size));
        m_textSize += view.size();
        // A table can hold one string many times, and each becomes a text of its own.
        if (m_textSize > mostLuaBytes)
            luaL_error(m_state, "value has more than %d bytes of text", int(mostLuaBytes));
        // Many a library and file format would read only what stands before a null character.
        auto text = view.contains('\0') ? std::nullopt : textIfUtf8(view);
        if (!text)
            m_loss = "Text must be UTF-8 without null characters";
        // A text that was refused becomes null here, though its bytes have been counted.
        return Value::orNull(text);
    }

    Value function(int index) const
    {
        // The marker function expects the Lua function at the top of the stack and leaves it
        // there, so it gets a copy, which is popped afterwards.
        luaL_checkstack(m_state, 1, "too many values");
        lua_pushvalue(m_state, index);
        auto marker = m_markFunction(m_state);
        lua_pop(m_state, 1);
        return marker;
    }

    Value table(int index)
    {
        const void* identity = lua_topointer(m_state, index);
        // Only tables that are still being read count as a cycle. A table that stands twice side
        // by side has been closed in between and is simply read again.
        if (std::ranges::find(m_open, identity) != m_open.end()) {
            m_loss = "A table must not be inside itself";
            return {};
        }
        // With 200 tables open, one more inside them raises the error. This also bounds the
        // recursion of `read` and `table`.
        if (m_open.size() == mostLuaLevels)
            luaL_error(m_state, "value is nested more than %d levels", int(mostLuaLevels));
        luaL_checkstack(m_state, 3, "too many values");
        // Makes the index absolute, because the keys and values pushed below would shift a
        // relative one. With 7 values on the stack, -2 becomes 6.
        if (index < 0)
            index += lua_gettop(m_state) + 1;

        // Remembered so that a handle can take back the losses inside it without hiding one from
        // before.
        const char* const lossBefore = m_loss;
        m_open.push_back(identity);
        const auto length = static_cast<qsizetype>(lua_objlen(m_state, index));
        std::vector<std::pair<Value, Value>> entries;
        // The length of a table with holes can be far beyond its entries.
        constexpr qsizetype mostReserved = 1'000'000;
        entries.reserve(std::min(length, mostReserved));
        bool isSequence = true;
        lua_pushnil(m_state);
        while (lua_next(m_state, index)) {
            countEntries(m_state, m_count, 1);
            // The key stays on the stack below its value, because `lua_next` needs it to find the
            // next entry. Only the value is popped at the end of each round.
            auto key = read(-2);
            const auto position = key.integer();
            isSequence = isSequence && position && *position >= 1 && *position <= length;
            entries.emplace_back(std::move(key), read(-1));
            lua_pop(m_state, 1);
        }
        m_open.pop_back();

        // Keys in a table are distinct, so as many entries as the length, all at positions from 1
        // to the length, fill each place once. {10, 20} becomes a list, {10, x = 1} a dictionary.
        // An empty table becomes an empty dictionary, since Lua can't tell the two apart.
        isSequence = isSequence && length > 0 && std::ssize(entries) == length;
        if (isSequence)
            return list(std::move(entries));
        const auto table = dictionary(std::move(entries));
        // Plugins keep things of their own in handles, and nobody else looks at them.
        const auto type = m_loss != lossBefore ? table.value("__type").text() : std::nullopt;
        if (type && (hasHandleMetatable(*type) || type == "AXElement"))
            m_loss = lossBefore;
        return table;
    }

    // Needs the check for a sequence beforehand: it reads each position without testing it.
    // `lua_next` promises no order, so values go to their place by key, Lua's 1 to index 0. A lost
    // value stays as null and keeps the others in place.
    static Value list(std::vector<std::pair<Value, Value>> entries)
    {
        Value::List list(std::ssize(entries));
        for (auto& [position, value] : entries)
            list[*position.integer() - 1] = std::move(value);
        return list;
    }

    static Value::Dictionary dictionary(std::vector<std::pair<Value, Value>> entries)
    {
        Value::Dictionary dictionary;
        for (const auto& [key, value] : entries) {
            // Lua tables hold no nil, so a null stands for something that couldn't be converted,
            // such as a text that isn't UTF-8. Its entry is left out.
            if (!key.isNull() && !value.isNull())
                dictionary.insert(key, value);
        }
        return dictionary;
    }

    lua_State* m_state;
    const LuaFunctionMarker& m_markFunction;
    // The tables from the outermost to the one being read, by their address.
    std::vector<const void*> m_open;
    qint64 m_count = 0;
    qsizetype m_textSize = 0;
    const char* m_loss = nullptr;
};

const auto functionType = QStringLiteral("LuaFunction");

void pushText(lua_State* state, const QString& text)
{
    const auto bytes = text.toUtf8();
    lua_pushlstring(state, bytes.constData(), size_t(bytes.size()));
}

/// Gives the table at the top of the stack the metatable of its handle type.
void setHandleMetatable(lua_State* state, const QString& type)
{
    if (!hasHandleMetatable(type))
        return;
    luaL_checkstack(state, 3, "too many values");
    pushText(state, "__" + type + "MT");
    lua_rawget(state, LUA_GLOBALSINDEX);
    // Without such a global the value remains a plain table. The pop leaves it at the top of the
    // stack, as the caller expects.
    if (!lua_istable(state, -1))
        return lua_pop(state, 1);
    lua_setmetatable(state, -2);
    // Lets a type keep a list of its handles.
    if (luaL_getmetafield(state, -1, "__made")) {
        lua_pushvalue(state, -2);
        lua_call(state, 1, 0);
    }
}

// Answers whether items lie deeper than `levels` lists or dictionaries. With 1, [5] is within the
// limit and [[5]] is beyond it; an empty list has no items and is never too deep by itself.
bool hasLevelsBeyond(const Value& value, size_t levels)
{
    const auto isTooDeep
        = [&](const Value& item) { return levels == 0 || hasLevelsBeyond(item, levels - 1); };
    if (const auto list = value.list())
        return std::ranges::any_of(*list, isTooDeep);
    if (const auto entries = value.dictionary())
        return std::ranges::any_of(*entries, isTooDeep);
    return false;
}

void push(lua_State* state, const Value& value, size_t depth, qint64& count)
{
    // The outermost value has depth 1, and the items of a table count one deeper than the table.
    if (depth > mostLuaLevels)
        luaL_error(state, "value is nested more than %d levels", int(mostLuaLevels));
    luaL_checkstack(state, 3, "too many values");
    switch (value.kind()) {
    case Value::Kind::Null: return lua_pushnil(state);
    case Value::Kind::Boolean: return lua_pushboolean(state, *value.boolean());
    // Lua's numbers are doubles, so an integer beyond 2^53 may arrive rounded.
    case Value::Kind::Integer: return lua_pushinteger(state, *value.integer());
    case Value::Kind::Real: return lua_pushnumber(state, *value.number());
    case Value::Kind::Text: return pushText(state, *value.text());
    // Lua gets bytes as Base64 text, and reading them back gives that text, not bytes.
    case Value::Kind::Bytes: lua_pushstring(state, value.bytes()->toBase64().constData()); return;
    case Value::Kind::Date:
        // Noon at an offset of two hours east becomes 10:00:00 +0000.
        return pushText(state, value.date()->toUTC().toString("yyyy-MM-dd hh:mm:ss +0000"));
    case Value::Kind::List: {
        const auto list = *value.list();
        // Counting comes before the table is created, so an oversized list takes no memory in Lua,
        // and the size is known to fit the `int` below.
        countEntries(state, count, list.size());
        lua_createtable(state, int(list.size()), 0);
        for (qsizetype index = 0; index < list.size(); ++index) {
            push(state, list[index], depth + 1, count);
            // Lua counts from 1. A null item sets nil, which leaves a hole at its position.
            lua_rawseti(state, -2, int(index) + 1);
        }
        return;
    }
    case Value::Kind::Dictionary: {
        const auto type = value["__type"].text();
        // What stands for a function can't be called.
        if (type == functionType)
            return lua_pushnil(state);
        const auto entries = *value.dictionary();
        countEntries(state, count, entries.size());
        lua_createtable(state, 0, int(entries.size()));
        for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
            // Lua has no such keys.
            if (entry.key().isNull()
                || (entry.key().kind() == Value::Kind::Real && std::isnan(*entry.key().number())))
                continue;
            push(state, entry.key(), depth + 1, count);
            push(state, entry.value(), depth + 1, count);
            lua_rawset(state, -3);
        }
        // Comes after all entries are set, so that `__made` sees the complete handle.
        if (type)
            setHandleMetatable(state, *type);
        return;
    }
    }
}

}

bool isTooDeepForLua(const Value& value) { return hasLevelsBeyond(value, mostLuaLevels); }

Value luaFunctionMarker(qint64 reference)
{
    return Value::dictionary({ { "__lua_function_ref", reference }, { "__type", functionType } });
}

// `loss` is written only when something was lost, so the caller has to set it to null beforehand.
Value luaValueToObject(
    lua_State* state, int index, const LuaFunctionMarker& markFunction, const char** loss)
{
    LuaReader reader(state, markFunction);
    auto value = reader.read(index);
    if (loss && reader.loss())
        *loss = reader.loss();
    return value;
}

void luaPushObject(lua_State* state, const Value& value)
{
    qint64 count = 0;
    push(state, value, 1, count);
}
