/*
 * Finds an SVG file in a bundle and draws it as a square image, through a cache that all threads
 * share. image() asks the cache first and calls render() only on a miss; render() takes the file's
 * text from markup(). The lock is held for a lookup or an insertion, not while drawing, so two
 * threads may draw the same image, and the later insertion replaces the earlier.
 */
#include "Platform/Images/SvgDrawing.h"

#include <mutex>
#include <QCache>
#include <QFile>
#include <QPainter>
#include <QSvgRenderer>

namespace {

/// Images by the text that describes how they were drawn.
class ImageCache {
public:
    static ImageCache& shared()
    {
        // Never destroyed: queues may still draw while the process exits.
        static auto* cache = new ImageCache;
        return *cache;
    }

    std::optional<QImage> find(const QString& key)
    {
        std::scoped_lock lock(m_mutex);
        const auto* image = m_images.object(key);
        // Copied under the lock, since another thread's insertion may delete the cached object.
        return image ? std::optional(*image) : std::nullopt;
    }

    void insert(const QString& key, const QImage& image)
    {
        std::scoped_lock lock(m_mutex);
        // The cache owns the new image and counts its bytes: 64 by 64 pixels cost 16384.
        m_images.insert(key, new QImage(image), image.sizeInBytes());
    }

private:
    static constexpr qsizetype maximumBytes = 8 << 20;

    std::mutex m_mutex;
    QCache<QString, QImage> m_images { maximumBytes };
};

}

std::optional<QString> SvgDrawing::find(
    const Bundle& bundle, const QString& folder, const QString& name)
{
    // Names come from stored menus and plugins too; none of them may leave the folder.
    if (name.isEmpty() || name.contains(u'/'))
        return std::nullopt;
    return bundle.resource(folder + u'/' + name + QStringLiteral(".svg"));
}

QImage SvgDrawing::image(int size, qreal devicePixelRatio) const
{
    const int pixels = qRound(size * devicePixelRatio);
    const auto key = QStringList { path, QString::number(pixels), QString::fromLatin1(strokeWidth),
        color ? color->name(QColor::HexArgb) : QString() }
                         .join(u'\n');

    auto image = ImageCache::shared().find(key);
    if (!image) {
        image = render(pixels);
        ImageCache::shared().insert(key, *image);
    }
    // Set on this copy alone. The key holds pixels, so size 16 at ratio 2 and size 32 at ratio 1
    // share one cached image.
    image->setDevicePixelRatio(devicePixelRatio);
    return *image;
}

QByteArray SvgDrawing::markup() const
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    auto markup = file.readAll();
    if (strokeWidth.isEmpty())
        return markup;

    static const QByteArray attribute = "stroke-width=\"";
    const auto start = markup.indexOf(attribute);
    if (start < 0)
        return markup;
    const auto value = start + attribute.size();
    return markup.replace(value, markup.indexOf('"', value) - value, strokeWidth);
}

QImage SvgDrawing::render(int pixels) const
{
    QSvgRenderer renderer(markup());
    if (!renderer.isValid() || pixels <= 0)
        return {};

    QImage image(pixels, pixels, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    renderer.render(&painter, image.rect());
    if (color) {
        // Keeps the alpha of what is drawn and takes only the colour from the fill, so soft edges
        // stay soft.
        painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
        painter.fillRect(image.rect(), *color);
    }
    return image;
}
