/*
 * Connects libheif to Qt's image plugins. The plugin recognises a file by its first bytes and
 * creates a handler, which loads the whole file at the first question about size or pixels and
 * keeps it for later ones. Decoding happens only when the pixels are read, so the size alone is
 * cheap. The camera's details take the same way through the main picture, without a handler.
 * Loading reads the device to its end, so the check of the first bytes has to come before it.
 */
#include "Platform/Images/HeifPictures.h"

#include <libheif/heif.h>
#include <memory>
#include <optional>
#include <QColorSpace>
#include <QImage>
#include <QtEndian>

namespace {

using Context = std::unique_ptr<heif_context, decltype(&heif_context_free)>;
using Handle = std::unique_ptr<heif_image_handle, decltype(&heif_image_handle_release)>;
using Options = std::unique_ptr<heif_decoding_options, decltype(&heif_decoding_options_free)>;
using Picture = std::unique_ptr<heif_image, decltype(&heif_image_release)>;

// Peeking leaves the device where it is, so that whoever reads next still gets these bytes. A file
// shorter than 12 bytes is refused.
bool isReadable(QIODevice& device)
{
    constexpr int head = 12;
    const auto bytes = device.peek(head);
    return bytes.size() == head
        && heif_check_filetype(reinterpret_cast<const uint8_t*>(bytes.constData()), head)
        == heif_filetype_yes_supported;
}

// An invalid colour space stands for a picture without an ICC profile, or one whose profile can't
// be read.
QColorSpace colorsOf(const heif_image_handle* handle)
{
    const auto size = heif_image_handle_get_raw_color_profile_size(handle);
    QByteArray profile(qsizetype(size), Qt::Uninitialized);
    const bool isRead = size > 0
        && heif_image_handle_get_raw_color_profile(handle, profile.data()).code == heif_error_Ok;
    return isRead ? QColorSpace::fromIccProfile(profile) : QColorSpace();
}

/// The main picture of a file, as yet encoded.
class MainPicture {
public:
    // A file of another format leaves the bytes empty. Reading them then fails, and the handle
    // stays null.
    explicit MainPicture(QIODevice& device)
        : m_bytes(isReadable(device) ? device.readAll() : QByteArray())
    {
        const auto reading = heif_context_read_from_memory_without_copy(
            m_context.get(), m_bytes.constData(), size_t(m_bytes.size()), nullptr);
        heif_image_handle* handle = nullptr;
        // What is left of a damaged file may end the program.
        if (reading.code == heif_error_Ok)
            heif_context_get_primary_image_handle(m_context.get(), &handle);
        m_handle.reset(handle);
    }

    /// Null when there is none.
    const heif_image_handle* get() const { return m_handle.get(); }

private:
    // The context uses these bytes without a copy, so they must outlive it. Members are destroyed
    // in reverse order: the handle first, then the context, then the bytes. Keep them declared in
    // this order.
    const QByteArray m_bytes;
    const Context m_context { heif_context_alloc(), heif_context_free };
    Handle m_handle { nullptr, heif_image_handle_release };
};

/// The library turns the picture upright.
class Handler : public QImageIOHandler {
public:
    // Once the picture is loaded the device has been read to its end, and its first bytes can't be
    // checked again.
    bool canRead() const override { return m_picture || isReadable(*device()); }

    bool read(QImage* image) override
    {
        const auto* handle = picture();
        if (!handle)
            return false;
        const bool hasAlpha = heif_image_handle_has_alpha_channel(handle);
        const Options options(heif_decoding_options_alloc(), heif_decoding_options_free);
        // Pictures with more than 8 bits per channel are reduced, as the formats chosen below have
        // exactly 8.
        options->convert_hdr_to_8bit = true;
        heif_image* decoded = nullptr;
        heif_decode_image(handle, &decoded, heif_colorspace_RGB,
            hasAlpha ? heif_chroma_interleaved_RGBA : heif_chroma_interleaved_RGB, options.get());
        // Stays null when decoding fails, which is how the failure is noticed below.
        const Picture owner(decoded, heif_image_release);
        int lineSize = 0;
        const auto* bytes = decoded
            ? heif_image_get_plane_readonly(decoded, heif_channel_interleaved, &lineSize)
            : nullptr;
        // The image made here only borrows the library's memory, which is freed on return, hence
        // the deep copy. The line size is passed along because rows may be longer than their
        // pixels.
        if (!bytes)
            return false;
        *image = QImage(bytes, heif_image_get_width(decoded, heif_channel_interleaved),
            heif_image_get_height(decoded, heif_channel_interleaved), lineSize,
            hasAlpha ? QImage::Format_RGBA8888 : QImage::Format_RGB888)
                     .copy();
        image->setColorSpace(colorsOf(handle));
        return !image->isNull();
    }

    bool supportsOption(ImageOption option) const override { return option == Size; }
    // Answered from the file's head, without decoding. An invalid value tells Qt that the size
    // isn't known.
    QVariant option(ImageOption option) const override
    {
        const auto* handle = option == Size ? picture() : nullptr;
        return handle
            ? QSize(heif_image_handle_get_width(handle), heif_image_handle_get_height(handle))
            : QVariant();
    }

private:
    // Loads at the first call only. A failed attempt is kept as well, since the device can't be
    // read twice.
    const heif_image_handle* picture() const
    {
        if (!m_picture)
            m_picture.emplace(*device());
        return m_picture->get();
    }

    // Qt asks for the size through a function that changes nothing.
    mutable std::optional<MainPicture> m_picture;
};

}

QImageIOPlugin::Capabilities HeifPictures::capabilities(
    QIODevice* device, const QByteArray& format) const
{
    const bool isNamed = format == "heic" || format == "heif" || format == "avif";
    // With a device its contents decide, whatever the format is called. The name counts only
    // without one.
    const bool canRead = device ? device->isReadable() && isReadable(*device) : isNamed;
    return canRead ? CanRead : Capabilities();
}

QImageIOHandler* HeifPictures::create(QIODevice* device, const QByteArray&) const
{
    auto* handler = new Handler;
    handler->setDevice(device);
    handler->setFormat("heic");
    return handler;
}

QByteArray HeifPictures::cameraDetails(QIODevice& file)
{
    const MainPicture picture(file);
    heif_item_id item = 0;
    // There is room for one block, so only the first is taken.
    if (!picture.get()
        || heif_image_handle_get_list_of_metadata_block_IDs(picture.get(), "Exif", &item, 1) != 1)
        return {};
    QByteArray block(
        qsizetype(heif_image_handle_get_metadata_size(picture.get(), item)), Qt::Uninitialized);
    heif_image_handle_get_metadata(picture.get(), item, block.data());
    // It begins with the number of bytes before the details themselves.
    constexpr qsizetype numberSize = 4;
    if (block.size() < numberSize)
        return {};
    // With a number of 0 the details begin at byte 4, with 6 at byte 10. A number beyond the end
    // gives an empty result.
    return block.mid(numberSize + qsizetype(qFromBigEndian<quint32>(block.constData())));
}
