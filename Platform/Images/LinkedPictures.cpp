/*
 * Finds pictures named in an SVG drawing on which Qt would hang or crash. The drawing's text is
 * unpacked up to a limit, then searched for image elements, and each address found is judged by
 * what it leads to. A drawing embedded in an address is searched in the same way, one level deep.
 */
#include "Platform/Images/LinkedPictures.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <QBuffer>
#include <QFileDevice>
#include <QFileInfo>
#include <QImageReader>
#include <QXmlStreamReader>
#include <zlib.h>

namespace {

/// What the address itself holds.
std::optional<QByteArray> embeddedPicture(QStringView address)
{
    const auto start = QStringLiteral("base64,");
    if (!address.startsWith(u"data:") || !address.contains(start))
        return std::nullopt;
    return QByteArray::fromBase64(
        address.sliced(address.lastIndexOf(start) + start.size()).toLatin1());
}

// Judged by the contents, not by the type that the address claims. Unknown data is no photo.
bool isPhoto(QByteArray picture)
{
    QBuffer buffer(&picture);
    buffer.open(QIODevice::ReadOnly);
    const auto format = QImageReader::imageFormat(&buffer);
    return !format.isEmpty() && !format.startsWith("svg");
}

bool isTrap(const QString& address)
{
    if (const auto drawing = embeddedPicture(address))
        return !LinkedPictures::in(*drawing).isEmpty();
    const QFileInfo file(address);
    // The order matters: asking a pipe for its format would open it and wait. A missing file does
    // no harm.
    return file.exists()
        && (!file.isFile() || QImageReader::imageFormat(address).startsWith("svg"));
}

/// No drawing has that much, but a small compressed one may hold enough to fill the memory.
constexpr qsizetype longestText = 100'000'000;

/// Also of a compressed one.
QByteArray textOf(const QFileDevice& drawing)
{
    // The device stays where it is.
    const auto path = "/proc/self/fd/" + QByteArray::number(drawing.handle());
    // This opens plain files too and passes their bytes on unchanged.
    const std::unique_ptr<gzFile_s, int (*)(gzFile)> file(gzopen(path.constData(), "rb"), gzclose);
    QByteArray text;
    QByteArray piece(1 << 16, Qt::Uninitialized);
    // Stops with the first piece beyond the limit, so a text that is too long ends up slightly
    // longer than it, which areTraps() checks. An error gives a negative size and ends the loop.
    for (int size = 1; file && size > 0 && text.size() <= longestText;) {
        size = gzread(file.get(), piece.data(), uint(piece.size()));
        text.append(piece.constData(), std::max(size, 0));
    }
    return text;
}

}

QStringList LinkedPictures::in(const QByteArray& drawing)
{
    QStringList addresses;
    QXmlStreamReader reader(drawing);
    // Else it would stop at prefixes that Qt passes over.
    reader.setNamespaceProcessing(false);
    while (!reader.atEnd()) {
        // Without namespaces a prefix may be part of the name, so only its end is compared.
        if (reader.readNext() != QXmlStreamReader::StartElement
            || !reader.name().endsWith(u"image"))
            continue;
        const auto address = reader.attributes().value("xlink:href").trimmed();
        const auto embedded = embeddedPicture(address);
        if (!address.isEmpty() && !(embedded && isPhoto(*embedded)))
            addresses.append(address.toString());
    }
    return addresses;
}

bool LinkedPictures::areTraps(const QFileDevice& drawing)
{
    const auto text = textOf(drawing);
    // The length comes first, so that a text cut off at the limit isn't searched.
    return text.size() > longestText || std::ranges::any_of(in(text), isTrap);
}
