#pragma once

#include <optional>
#include <QFile>
#include <QImage>
#include <QSize>

class QImageReader;

/// Pictures in files, as the user sees them: upright, whatever the file's name says. Of several
/// pages or frames the first, of an icon's sizes the largest.
class PictureFile {
public:
    /// Qt's own limit refuses the photos of large cameras. All functions here raise it; for others
    /// that leave the reading to Qt.
    static void allowLargePictures();

    /// By the contents, whatever the file is called.
    static void decideFormat(QImageReader& reader);

    /// Icons hold one picture in several sizes, and often begin with the smallest.
    static void chooseLargestIcon(QImageReader& reader);

    /// Opens it by the name that the system knows, which needn't be UTF-8 as Qt takes for granted.
    /// False for what is no file: a pipe would make its reader wait for ever. So would some
    /// drawings.
    static bool open(const QString& path, QFile& file);

    /// Microscopes and scanners tell 65,536 shades apart.
    enum class Shades { Usual, All };
    /// In the usual colours with 32 bits a pixel, or with the file's own shades if these are finer
    /// and nothing is transparent. A null picture when it can't be read.
    static QImage load(const QString& path, Shades shades = Shades::Usual);
    /// Why there is none, for a file that can be opened.
    static QString whyUnread(const QString& path);
    /// SVGs and PDFs have no pixels: drawn in this size, they are as sharp as in their own. A null
    /// picture for all others.
    static QImage loadDrawing(const QString& path, const QSize& size);
    /// The same as `load`, made smaller until no side has more pixels than this.
    static QImage loadThumbnail(const QString& path, qint64 largestSide);
    static QImage readThumbnail(QImageReader& reader, qint64 largestSide);
    static QImage thumbnail(const QImage& picture, qint64 largestSide);
    /// Reads no more than the head of the file.
    static std::optional<QSize> size(const QString& path);
    /// Pages or frames; 0 when nobody can tell.
    static int pageCount(const QString& path);
    /// By its name. Nothing here draws what a camera's sensor has measured.
    static bool isRawPhoto(const QString& path);
    /// Of lines and texts, as in an SVG or PDF, which no pixels can replace.
    static bool isDrawing(const QString& path);

    /// Puts an encoded picture in place of the old file, which keeps its tags and its comment; a
    /// failure leaves the old one. Throws a FileError.
    static void replace(const QString& path, const QByteArray& encoded);
};
