#include "Core/LuaAPI/TextFile.h"

#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Values/Utf8.h"

std::optional<QString> TextFile::read(const QString& path)
{
    constexpr qint64 largest = 256 * 1024 * 1024;
    const auto bytes = regularFileContents(path, largest);
    return bytes.isValidUtf8() ? std::optional(textFromUtf8(bytes)) : std::nullopt;
}
