#include "Platform/Base/Files/PathBytes.h"

#include <algorithm>
#include <clocale>
#include <langinfo.h>
#include <QStringDecoder>
#include <string_view>

namespace {

// The characters U+10FE80 to U+10FEFF as UTF-16; the second unit ends with the byte.
constexpr char16_t firstUnit = 0xdbff;
constexpr char16_t secondUnit = 0xde00;

// Only 0x80 to 0xff occur, since a byte below that is valid UTF-8 by itself.
bool isByte(QStringView text)
{
    return text.size() > 1 && text[0] == firstUnit
        && (text[1].unicode() & 0xff80) == (secondUnit | 0x80);
}

QString fromUtf8(QByteArrayView bytes)
{
    using Flag = QStringDecoder::Flag;
    // A mark at the beginning has to stay as a character, or the name would lose its three bytes.
    QStringDecoder decoder(QStringDecoder::Utf8, Flag::Stateless | Flag::ConvertInitialBom);
    return decoder(bytes);
}

/// The character at the beginning, in bytes; 0 when there is none.
qsizetype characterLength(QByteArrayView bytes)
{
    const auto longest = std::min<qsizetype>(4, bytes.size());
    for (qsizetype length = 1; length <= longest; ++length) {
        if (bytes.first(length).isValidUtf8())
            return length;
    }
    return 0;
}

}

QString pathText(const QByteArray& bytes)
{
    const auto whole = fromUtf8(bytes);
    if (!whole.contains(QChar::ReplacementCharacter) && !whole.contains(QChar(firstUnit)))
        return whole;

    QString text;
    for (QByteArrayView rest = bytes; !rest.isEmpty();) {
        const auto length = characterLength(rest);
        const auto character = fromUtf8(rest.first(length));
        if (length > 0 && !isByte(character)) {
            text += character;
            rest = rest.sliced(length);
        } else {
            text += QChar(firstUnit);
            // The byte 0xe9 gives the second unit 0xdee9.
            text += QChar(secondUnit | uchar(rest.front()));
            rest = rest.sliced(1);
        }
    }
    return text;
}

QByteArray pathBytes(const QString& path)
{
    // Nothing can lie below "/dev/null", so system calls fail with this path.
    return path.contains(QChar::Null) ? QByteArrayLiteral("/dev/null/-") : textBytes(path);
}

QByteArray textBytes(const QString& text)
{
    QByteArray bytes;
    QStringView rest = text;
    for (qsizetype place = 0; (place = rest.indexOf(QChar(firstUnit), place)) >= 0;) {
        const auto found = rest.sliced(place);
        // The same first unit also begins other characters, which are left for toUtf8().
        if (!isByte(found)) {
            ++place;
            continue;
        }
        bytes += rest.first(place).toUtf8() + char(found[1].unicode() & 0xff);
        rest = found.sliced(2);
        place = 0;
    }
    return bytes + rest.toUtf8();
}

QString shownNames(const QString& text)
{
    return text.contains(QChar(firstUnit)) ? QString::fromUtf8(textBytes(text)) : text;
}

void readNamesAsUtf8()
{
    if (std::string_view(nl_langinfo(CODESET)) != "UTF-8")
        std::setlocale(LC_CTYPE, "C.UTF-8");
}
