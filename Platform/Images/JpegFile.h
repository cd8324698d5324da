#pragma once

#include <QByteArray>
#include <QImage>
#include <QMap>

/// What Qt's reader doesn't know of a photo in this format.
class JpegFile {
public:
    explicit JpegFile(QByteArray bytes);

    /// Whether the end is missing, as while it is copied. The decoder makes up the rest in grey.
    bool isCutOff() const;

    /// The photo in the colours that its inks have on paper, not turned upright. Null unless it has
    /// the four of print shops: Qt makes those glaring.
    QImage inksOnPaper(const QSize& size) const;

private:
    const QByteArray m_bytes;
    /// What stands before the pixels, by its kind.
    QMap<uchar, QByteArray> m_parts;
    qsizetype m_startOfPixels = 2;
};
