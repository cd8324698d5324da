#include "Core/LuaAPI/TextFile.h"

#include "Core/Lua/LuaValues.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Values/Utf8.h"

std::optional<QString> TextFile::read(const QString& path)
{
    const auto text = textIfUtf8(regularFileContents(path, mostLuaBytes));
    // Lua would get only what stands before a null character, and could write that back.
    return text && text->contains(QChar::Null) ? std::nullopt : text;
}

std::optional<QString> TextFile::readData(const QString& path)
{
    auto text = read(path);
    if (text && text->startsWith(QChar(QChar::ByteOrderMark)))
        text->remove(0, 1);
    return text;
}
