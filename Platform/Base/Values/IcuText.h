#pragma once

#include <QString>
#include <unicode/utypes.h>

/// A text as ICU takes it, together with its length.
inline const UChar* icuCharacters(const QString& text)
{
    return reinterpret_cast<const UChar*>(text.utf16());
}
inline int32_t icuLength(const QString& text) { return static_cast<int32_t>(text.size()); }

/// The text that an ICU function writes: `call(buffer, size, &status)` answers the length that it
/// needs. Null after a failure.
template <class Call> QString icuText(Call&& call, qsizetype expectedLength = 64)
{
    QString text(expectedLength, Qt::Uninitialized);
    for (int attempt = 0; attempt < 2; ++attempt) {
        UErrorCode status = U_ZERO_ERROR;
        const int32_t length
            = call(reinterpret_cast<UChar*>(text.data()), icuLength(text), &status);
        const bool fits = status != U_BUFFER_OVERFLOW_ERROR;
        if (fits && U_FAILURE(status))
            return {};
        text.resize(length);
        if (fits)
            return text;
    }
    return {};
}
