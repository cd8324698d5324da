#include "Platform/Images/JpegFile.h"

#include <algorithm>
#include <array>
#include <QBuffer>
#include <QImageReader>
#include <QtEndian>

namespace {

/// A document with this photo as its only page. Those of print shops are full of such photos, so
/// whoever shows documents knows the inks.
QByteArray documentWith(const QByteArray& photo, const QSize& size, bool areInksInverted)
{
    const auto width = QByteArray::number(size.width());
    const auto height = QByteArray::number(size.height());
    const auto stream = [](const QByteArray& attributes, const QByteArray& contents) {
        const auto head = "<< " + attributes + " /Length " + QByteArray::number(contents.size());
        return QByteArrayList { head, " >> stream\n", contents, "\nendstream" }.join();
    };
    const std::array objects {
        QByteArray("<< /Type /Catalog /Pages 2 0 R >>"),
        QByteArray("<< /Type /Pages /Kids [ 3 0 R ] /Count 1 >>"),
        "<< /Type /Page /Parent 2 0 R /MediaBox [ 0 0 " + width + ' ' + height
            + " ] /Contents 4 0 R /Resources << /XObject << /Photo 5 0 R >> >> >>",
        stream({}, width + " 0 0 " + height + " 0 0 cm /Photo Do"),
        stream("/Type /XObject /Subtype /Image /Filter /DCTDecode /ColorSpace /DeviceCMYK"
               " /BitsPerComponent 8 /Width "
                + width + " /Height " + height
                + (areInksInverted ? " /Decode [ 1 0 1 0 1 0 1 0 ]" : ""),
            photo),
    };
    QByteArray document = "%PDF-1.4\n";
    // Without it the photo would be copied at each addition, and large ones take long.
    constexpr int roomForRest = 2000;
    document.reserve(photo.size() + roomForRest);
    QByteArray places = "xref\n0 6\n0000000000 65535 f \n";
    for (size_t index = 0; index < objects.size(); ++index) {
        places += QByteArray::number(document.size()).rightJustified(10, '0') + " 00000 n \n";
        document += QByteArray::number(index + 1) + " 0 obj\n";
        document += objects[index];
        document += "\nendobj\n";
    }
    document += places + "trailer << /Size 6 /Root 1 0 R >>\nstartxref\n"
        + QByteArray::number(document.size()) + "\n%%EOF\n";
    return document;
}

}

JpegFile::JpegFile(QByteArray bytes)
    : m_bytes(std::move(bytes))
{
    const auto byte = [&](qsizetype index) { return uchar(m_bytes[index]); };
    constexpr uchar mark = 0xff;
    constexpr uchar pixels = 0xda;
    auto& index = m_startOfPixels;
    while (index + 3 < m_bytes.size() && byte(index) == mark && byte(index + 1) != pixels) {
        const int length = byte(index + 2) * 256 + byte(index + 3);
        m_parts.insert(byte(index + 1), m_bytes.mid(index + 4, std::max(0, length - 2)));
        index += 2 + length;
    }
}

bool JpegFile::isCutOff() const
{
    // What stands before the pixels may hold a small preview with an end of its own.
    return m_startOfPixels < m_bytes.size() && m_bytes.indexOf("\xff\xd9", m_startOfPixels) < 0;
}

QImage JpegFile::inksOnPaper(const QSize& size) const
{
    QByteArray frame;
    // One for each way to store the pixels.
    for (const uchar kind : { 0xc0, 0xc1, 0xc2 })
        frame += m_parts.value(kind);
    constexpr int placeOfCount = 5;
    if (frame.size() <= placeOfCount || frame[placeOfCount] != 4)
        return {};
    const QSize ownSize(
        qFromBigEndian<quint16>(frame.data() + 3), qFromBigEndian<quint16>(frame.data() + 1));
    constexpr uchar noteOfAdobe = 0xee;
    QBuffer document;
    document.setData(documentWith(m_bytes, ownSize, m_parts.contains(noteOfAdobe)));
    // This way no program loads what shows documents before it needs it.
    QImageReader reader(&document, "pdf");
    reader.setScaledSize(size);
    const auto picture = reader.read();
    // What can't be drawn leaves the page empty.
    const QPoint middle(size.width() / 2, size.height() / 2);
    return picture.size() == size && qAlpha(picture.pixel(middle)) != 0 ? picture : QImage();
}
