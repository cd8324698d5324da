#include "Platform/Images/CutOffPictures.h"

#include <cstdlib>
#include <QtEndian>

bool isCutOffBitmap(const QByteArray& head, qint64 fileSize)
{
    constexpr qsizetype endOfSizes = 38;
    if (head.size() < endOfSizes)
        return true;
    const auto number = [&](int place) { return qFromLittleEndian<qint32>(head.data() + place); };
    const auto shortNumber
        = [&](int place) { return qFromLittleEndian<quint16>(head.data() + place); };
    const qint64 begin = number(10);
    constexpr int oldHead = 12;
    const bool isOld = number(14) == oldHead;
    const int compression = isOld ? 0 : number(30);
    if (compression == 1 || compression == 2)
        return fileSize < begin + number(34);
    const qint64 width = isOld ? shortNumber(18) : number(18);
    const qint64 height = isOld ? shortNumber(20) : std::abs(qint64(number(22)));
    const qint64 bits = width * shortNumber(isOld ? 24 : 28);
    // Each row fills whole groups of four bytes. Some programs leave that out at the end.
    const auto row = (bits + 31) / 32 * 4;
    // What a damaged head tells may be too much for whole numbers.
    return double(fileSize - begin) < double(height - 1) * double(row) + double((bits + 7) / 8);
}

bool isCutOffGif(const QByteArray& file)
{
    const auto byte = [&](qsizetype index) { return uchar(index < file.size() ? file[index] : 0); };
    const auto sizeOfColors
        = [&](uchar kind) { return kind & 0x80 ? qsizetype(3) << ((kind & 7) + 1) : 0; };
    constexpr uchar extension = 0x21;
    constexpr uchar frame = 0x2c;
    qsizetype index = 13 + sizeOfColors(byte(10));
    while (byte(index) == extension || byte(index) == frame) {
        const bool isFrame = byte(index) == frame;
        index += isFrame ? 11 + sizeOfColors(byte(index + 9)) : 2;
        // Blocks that begin with their length, until an empty one.
        while (byte(index) > 0)
            index += 1 + byte(index);
        ++index;
        if (isFrame)
            break;
    }
    return index > file.size();
}
