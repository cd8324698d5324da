#pragma once

#include "Core/Lua/LuaValues.h"
#include "Platform/Base/AppError.h"

#include <QString>

/// Throws when there are more items than a list in any plugin's Lua can hold.
inline void checkListSize(qsizetype count)
{
    constexpr qsizetype most = 16 << 20;
    if (count > most)
        throw AppError("LuaPluginAPI", 1, "Result is too long");
}

/// Builds a text for Lua. Throws before it grows beyond what a plugin can hold at all.
class BoundedText {
public:
    void append(QStringView text) { append(text, 1); }
    void append(QStringView text, qsizetype count)
    {
        if (count <= 0 || text.isEmpty())
            return;
        if (count > (mostLuaBytes - m_text.size()) / text.size())
            throw AppError("LuaPluginAPI", 1, "Result is too long");
        if (count > 1)
            m_text.reserve(m_text.size() + count * text.size());
        for (qsizetype copy = 0; copy < count; ++copy)
            m_text.append(text);
    }

    const QString& text() const { return m_text; }

private:
    QString m_text;
};
