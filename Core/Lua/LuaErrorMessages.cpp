#include "Core/Lua/LuaErrorMessages.h"

#include <luajit-2.1/lua.hpp>
#include <QByteArray>
#include <QRegularExpression>

namespace {

constexpr qsizetype longestMessage = 1023;

/// The string at the top of the stack; null for any other value.
QByteArrayView stringAtTop(lua_State* state)
{
    size_t size = 0;
    const char* bytes
        = lua_type(state, -1) == LUA_TSTRING ? lua_tolstring(state, -1, &size) : nullptr;
    return { bytes, qsizetype(qstrnlen(bytes, size)) };
}

/// The `message` of the table at the top of the stack. Plugin code raises the error tables of the
/// API, as in `assert(app.file.read(path))`.
QByteArrayView messageOfTable(lua_State* state)
{
    QByteArrayView message;
    lua_pushnil(state);
    // Other than a look-up, a walk needs no memory, and so no protected call.
    while (lua_next(state, -2)) {
        const auto value = stringAtTop(state);
        lua_pop(state, 1);
        if (stringAtTop(state) == "message")
            message = value;
    }
    return message;
}

/// Lua puts dots into the name of a long chunk, perhaps in the middle of a character.
QByteArray withoutCutCharacters(QByteArray message)
{
    const auto continues = [&](qsizetype index) { return (message.at(index) & 0xC0) == 0x80; };
    for (qsizetype dots = 0; (dots = message.indexOf("...", dots)) >= 0; dots += 3) {
        while (dots + 3 < message.size() && continues(dots + 3))
            message.remove(dots + 3, 1);
        auto begin = dots - 1;
        while (begin > 0 && continues(begin))
            --begin;
        if (begin >= 0 && !QByteArrayView(message).sliced(begin, dots - begin).isValidUtf8()) {
            message.remove(begin, dots - begin);
            dots = begin;
        }
    }
    return message;
}

/// Lua puts the path of the script before each message, often without its beginning.
QString withoutFolders(QString message)
{
    static const QRegularExpression folders(R"(^(?:\.\.\.|/)[^\n]*?/(?=[^/\n]+\.lua:\d+: ))");
    return message.remove(folders);
}

}

QString luaPopErrorMessage(lua_State* state)
{
    auto message = lua_istable(state, -1) ? messageOfTable(state) : stringAtTop(state);
    QByteArray whole;
    if (!message.isValidUtf8())
        message = whole = withoutCutCharacters(message.toByteArray());
    // What a command has written into its errors ends with a line break, or is empty.
    message = message.trimmed();
    if (message.isEmpty() || !message.isValidUtf8())
        message = "Unknown error";
    if (message.size() > longestMessage) {
        auto end = longestMessage;
        while ((message[end] & 0xC0) == 0x80)
            --end;
        message = message.first(end);
    }
    const auto text = withoutFolders(QString::fromUtf8(message));
    lua_pop(state, 1);
    return text;
}

void luaRaise(lua_State* state, const char* message)
{
    lua_pushstring(state, message);
    lua_error(state);
    Q_UNREACHABLE();
}
