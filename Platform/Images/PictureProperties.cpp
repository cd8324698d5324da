/*
 * Collects what a picture file tells about itself into one dictionary: size, orientation, depth,
 * colour model, resolution and the camera's details. Exiv2 reads the details, Leptonica the file's
 * head, and Qt the size, except for raw photos, whose size comes from Exiv2 as well. In read,
 * cameraNotes comes first and detailTables sorts its result into tables; the "tiff" one then helps
 * to decide orientation, resolution and colour model. The head's resolution serves only where the
 * details have none. What can't be found is left out of the dictionary.
 */
#include "Platform/Images/PictureProperties.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Values/OlderText.h"
#include "Platform/Images/HeifPictures.h"
#include "Platform/Images/PictureFile.h"

#include <exiv2/exiv2.hpp>
#include <leptonica/allheaders.h>
#include <mutex>
#include <QImageReader>
#include <QSet>

namespace {

// The static value makes this run once, even when several threads come at the same time. It also
// silences Leptonica for readHead, which doesn't call it: read has to call cameraNotes before
// that.
void prepareLibraries()
{
    static const bool isReady = [] {
        Exiv2::LogMsg::setLevel(Exiv2::LogMsg::mute);
        setMsgSeverity(L_SEVERITY_NONE);
        // Some cameras keep raw photos in files like those of films.
        Exiv2::enableBMFF();
        return true;
    }();
    Q_UNUSED(isReady);
}

// Both stay empty when nothing could be read. The size is also empty for HEIC photos, where read
// asks Qt for it.
struct CameraNotes {
    Exiv2::ExifData details;
    /// Of a raw photo, where other libraries see its small preview, if anything.
    QSize size;
};

CameraNotes cameraNotes(const QString& path)
{
    prepareLibraries();
    // The library reads one part of the data with code that isn't made for several threads.
    static std::mutex mutex;
    // Held until the function returns, so that opening, reading and decoding happen in one thread
    // at a time.
    std::scoped_lock lock(mutex);
    try {
        QFile file;
        // For HEIC the details are taken out by HeifPictures, and Exiv2 only decodes the block of
        // bytes.
        if (PictureFile::open(path, file) && QImageReader::imageFormat(&file) == "heic") {
            Exiv2::ExifData details;
            const auto bytes = HeifPictures::cameraDetails(file);
            Exiv2::ExifParser::decode(
                details, reinterpret_cast<const Exiv2::byte*>(bytes.constData()), bytes.size());
            return { details, {} };
        }
        const auto image = Exiv2::ImageFactory::open(pathBytes(path).toStdString());
        image->readMetadata();
        return { image->exifData(), { image->pixelWidth(), image->pixelHeight() } };
    } catch (const Exiv2::AnyError&) {
        // Not an error for most pictures: read then goes on with what Qt and Leptonica tell. Only
        // a raw photo without details and size is given up.
        return {};
    }
}

/// Nothing for a fraction of 0.
std::optional<double> number(const Exiv2::Exifdatum& datum, long index = 0)
{
    const auto type = datum.typeId();
    // Divided here to keep the fraction: an exposure of 1/200 becomes 0.005.
    if (type == Exiv2::unsignedRational || type == Exiv2::signedRational) {
        const auto [numerator, denominator] = datum.toRational(index);
        return denominator == 0 ? std::nullopt
                                : std::optional(double(numerator) / double(denominator));
    }
    // Floating types are asked for as such, since toLong would cut off their fraction.
    return type == Exiv2::tiffFloat || type == Exiv2::tiffDouble ? double(datum.toFloat(index))
                                                                 : double(datum.toLong(index));
}

// 300.0 becomes the integer 300, while 0.005 stays as it is. Below the limit a double holds whole
// numbers exactly and the cast can't overflow; infinity fails the limit and NaN the comparison, so
// both stay doubles.
Value numberValue(double number)
{
    return number == std::floor(number) && std::abs(number) < 1e15 ? Value(qint64(number))
                                                                   : Value(number);
}

/// A text or a number; null for lists and raw data.
Value simpleValue(const Exiv2::Exifdatum& datum)
{
    // Texts go first, because their count is that of their characters and the test for a single
    // value below would drop them.
    if (datum.typeId() == Exiv2::asciiString)
        return textFromAnyProgram(datum.toString()).trimmed();
    // Such a comment begins with a mark for its character set, which comment() leaves out. Zeros
    // that fill up the field are removed here.
    if (const auto* comment = dynamic_cast<const Exiv2::CommentValue*>(&datum.value()))
        return textFromAnyProgram(comment->comment()).remove(QChar(0)).trimmed();
    const auto value = datum.count() == 1 ? number(datum) : std::nullopt;
    return value ? numberValue(*value) : Value();
}

/// Hours, minutes and seconds, or degrees with their parts.
std::optional<std::array<double, 3>> sixtieths(const Exiv2::Exifdatum& datum)
{
    std::array<double, 3> parts {};
    for (long index = 0; index < 3; ++index) {
        // Anything but exactly three parts gives nothing, and so does one part with a denominator
        // of 0: half a place or time would be wrong.
        const auto part = datum.count() == 3 ? number(datum, index) : std::nullopt;
        if (!part)
            return {};
        parts[index] = *part;
    }
    return parts;
}

Value placeValue(const QString& name, const Exiv2::Exifdatum& datum)
{
    // Also matches "DestLatitude", but not "LatitudeRef", which goes on to simpleValue.
    if (name.endsWith("Latitude") || name.endsWith("Longitude")) {
        const auto parts = sixtieths(datum);
        // 52 degrees, 30 minutes and 36 seconds are 189036 seconds, and so 52.51 degrees. The
        // hemisphere isn't worked in; it stays in the entry with "Ref".
        return parts ? Value(((*parts)[0] * 3600 + (*parts)[1] * 60 + (*parts)[2]) / 3600)
                     : Value();
    }
    if (name == "TimeStamp") {
        const auto parts = sixtieths(datum);
        if (!parts)
            return {};
        QStringList digits;
        // Cuts off parts of a second: 9, 5 and 7.8 become "09:05:07".
        for (const auto part : *parts)
            digits.append(QString::number(int(part)).rightJustified(2, '0'));
        return digits.join(':');
    }
    return simpleValue(datum);
}

// Turns Exiv2's names into the keys used in the "exif" table. "SubSecTime" has ten letters, so
// "SubSecTimeOriginal" becomes "SubsecTimeOriginal"; a name without an entry stays the same.
QString cameraName(const QString& name)
{
    static const QMap<QString, QString> others { { "FocalLengthIn35mmFilm", "FocalLenIn35mmFilm" },
        { "SubjectDistanceRange", "SubjectDistRange" }, { "FlashpixVersion", "FlashPixVersion" } };
    return name.startsWith("SubSecTime") ? "SubsecTime" + name.sliced(10)
                                         : others.value(name, name);
}

/// The tables "exif", "tiff" and "gps".
Value::Dictionary detailTables(const Exiv2::ExifData& details)
{
    static const QSet<QString> pictureNames { "Artist", "Compression", "Copyright", "DateTime",
        "DocumentName", "HostComputer", "ImageDescription", "Make", "Model", "Orientation",
        "PhotometricInterpretation", "ResolutionUnit", "Software", "XResolution", "YResolution" };
    Value::Dictionary tables;
    // A table comes into being with its first value, so one without values is missing rather than
    // empty.
    const auto add = [&](const char* table, const QString& name, const Value& value) {
        if (!value.isNull())
            tables[table].insert(name, value);
    };
    for (const auto& datum : details) {
        const auto group = datum.groupName();
        const auto name = QString::fromStdString(datum.tagName());
        // What the library has no name for.
        if (name.startsWith("0x") || datum.count() == 0)
            continue;
        // Other groups, such as those of a camera's maker or of the thumbnail, are passed over,
        // and so are entries of "Image" outside pictureNames. The names of places lose their first
        // three letters: "GPSLatitude" becomes "Latitude".
        if (group == "Photo")
            add("exif", cameraName(name), simpleValue(datum));
        else if (group == "Image" && pictureNames.contains(name))
            add("tiff", name, simpleValue(datum));
        else if (group == "GPSInfo")
            add("gps", name.sliced(3), placeValue(name.sliced(3), datum));
    }
    return tables;
}

/// The file's own head, where the library knows the format.
struct Head {
    int format = IFF_UNKNOWN;
    int width = 0;
    int height = 0;
    int bitsPerSample = 0;
    int samples = 0;
    int hasPalette = 0;

    QString colorModel(const Value& tiff) const
    {
        constexpr qint64 separatedInks = 5;
        // One sample is grey and a second may be its opacity. A picture with a palette also has
        // one sample, but its colours are in the palette, so it counts as RGB.
        if (samples <= 2 && !hasPalette)
            return "Gray";
        // Elsewhere the fourth may tell how opaque the others are.
        const bool isForPrinters = format == IFF_JFIF_JPEG
            || tiff["PhotometricInterpretation"].integer() == separatedInks;
        // Four samples mean CMYK in a JPEG, or in a TIFF that declares separated inks; in a PNG
        // they are RGB with opacity.
        return samples == 4 && isForPrinters ? "CMYK" : "RGB";
    }
};

std::optional<Head> readHead(const QByteArray& path)
{
    Head head;
    // The library returns 0 for success. Without a head, read leaves out depth and colour model.
    const bool isRead = pixReadHeader(path.constData(), &head.format, &head.width, &head.height,
                            &head.bitsPerSample, &head.samples, &head.hasPalette)
        == 0;
    return isRead ? std::optional(head) : std::nullopt;
}

/// Dots per inch, as the camera's details declare them.
std::optional<QPair<double, double>> resolution(const Value& tiff)
{
    constexpr double centimetresPerInch = 2.54;
    constexpr qint64 withoutUnit = 1;
    constexpr qint64 perCentimetre = 3;
    const auto across = tiff["XResolution"].number();
    const auto down = tiff["YResolution"].number();
    const auto unit = tiff["ResolutionUnit"].integer();
    // Without a unit the two only tell how wide a dot is for its height.
    if (!across || !down || unit == withoutUnit)
        return std::nullopt;
    // 100 dots per centimetre are 254 per inch. A missing unit counts as inches.
    const auto factor = unit == perCentimetre ? centimetresPerInch : 1.0;
    return qMakePair(*across * factor, *down * factor);
}

/// The same as the picture's format declares them.
std::optional<QPair<double, double>> resolution(const Head& head, const QByteArray& path)
{
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.constData(), "rbe"), fclose);
    int across = 0;
    int down = 0;
    // The returned codes aren't needed: where nothing is found the numbers stay 0, and the test
    // below turns that into no resolution. Other formats get none from here.
    if (file && head.format == IFF_JFIF_JPEG)
        fgetJpegResolution(file.get(), &across, &down);
    else if (file && head.format == IFF_PNG)
        fgetPngResolution(file.get(), &across, &down);
    return across > 0 && down > 0 ? std::optional(qMakePair(double(across), double(down)))
                                  : std::nullopt;
}

}

QSize PictureProperties::size(const QString& path)
{
    QFile file;
    if (!PictureFile::open(path, file))
        return {};
    // Qt would give the size of the small preview, if it gave one.
    if (PictureFile::isRawPhoto(path))
        return cameraNotes(path).size;
    QImageReader reader(&file);
    // Must come before chooseLargestIcon, which asks the reader for its format.
    PictureFile::decideFormat(reader);
    PictureFile::chooseLargestIcon(reader);
    // The size as stored, before a photo is turned upright; read gives the orientation beside it.
    return reader.size();
}

std::optional<Value> PictureProperties::read(const QString& path)
{
    QFile file;
    if (!PictureFile::open(path, file))
        return {};
    QImageReader reader(&file);
    PictureFile::decideFormat(reader);
    const bool isRaw = PictureFile::isRawPhoto(path);
    // Qt needn't be able to read a raw photo, so there Exiv2's answer decides, further down.
    if (!isRaw && !reader.canRead())
        return {};
    const auto camera = cameraNotes(path);
    if (isRaw && camera.details.empty() && camera.size.isEmpty())
        return {};
    auto properties = detailTables(camera.details);
    const auto add = [&](const char* name, const Value& value) { properties[name] = value; };
    // Opens the file a second time, as the reader here hasn't gone to the largest icon. The class
    // name is needed, because the new variable already hides the function.
    if (const auto size = isRaw ? camera.size : PictureProperties::size(path); !size.isEmpty()) {
        add("pixelWidth", size.width());
        add("pixelHeight", size.height());
    }
    const auto tiff = properties.value("tiff");
    // The size of a HEIC photo is that after turning.
    if (const auto orientation = tiff["Orientation"].integer();
        orientation && reader.format() != "heic")
        add("orientation", *orientation);
    auto dots = resolution(tiff);
    // Skipped for raw photos, whose head might describe the preview instead.
    if (const auto head = isRaw ? std::nullopt : readHead(pathBytes(path))) {
        add("depth", head->bitsPerSample);
        add("colorModel", head->colorModel(tiff));
        if (!dots)
            dots = resolution(*head, pathBytes(path));
    }
    if (dots) {
        add("dpiWidth", numberValue(dots->first));
        add("dpiHeight", numberValue(dots->second));
    }
    return properties;
}
