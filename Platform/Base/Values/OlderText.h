#pragma once

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Values/Utf8.h"

/// What another program has stored as text. Older ones write no UTF-8 but the encoding that Windows
/// has for their language.
inline QString textFromAnyProgram(QByteArrayView bytes)
{
    if (const auto text = textIfUtf8(bytes))
        return *text;
    QStringDecoder decode(Bundle::preferredLanguage() == "zh" ? "GB18030" : "windows-1252");
    return decode(bytes);
}
