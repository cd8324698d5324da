/*
 * Fetches files of the store: packages onto the disk, icons into a cache in memory. Both kinds of
 * address go through `resolveURL` first, and the resolved one is also the key of the cache. A
 * failed download reaches its completion as an error, a failed icon merely as nothing. Completions
 * are called before the method returns when no request is needed or possible.
 */
#include "Core/PluginHost/PluginStoreService.h"

#include "Core/Data/IconImage.h"
#include "Platform/Base/Log.h"

#include <mutex>
#include <QBuffer>
#include <QFileInfo>
#include <QImageReader>
#include <QUrl>

namespace {

constexpr int largestIcon = 256;
/// A small file can hold a picture that fills the memory.
constexpr int mostPixels = 2048 * 2048;

QImage iconOf(const QByteArray& bytes)
{
    const auto buffer = std::make_shared<QBuffer>();
    buffer->setData(bytes);
    buffer->open(QIODevice::ReadOnly);
    QImageReader reader(buffer.get());
    reader.setDecideFormatFromContent(true);
    const auto size = reader.size();
    // Multiplied in 64 bits, since 70,000 by 70,000 would overflow an int. The size is asked for
    // before the picture is decoded, so an oversized one is turned away without taking the memory.
    if (qint64(size.width()) * size.height() > mostPixels)
        return {};
    // Those of a whole list arrive together.
    static std::mutex reading;
    const std::scoped_lock lock(reading);
    // Asking for the size has read from the buffer, and the decoder has to start at the beginning.
    buffer->seek(0);
    return readIconImage(buffer, largestIcon);
}

// A failed request, a status other than 200 and a picture that can't be read all end as nothing.
std::optional<QImage> iconOf(const Outcome<HttpResponse>& answer)
{
    constexpr int found = 200;
    if (!answer || answer.value().status != found)
        return std::nullopt;
    const auto icon = iconOf(answer.value().body);
    return icon.isNull() ? std::nullopt : std::optional(icon);
}

}

// An address that begins with a slash is put behind the scheme, host and port of the store,
// without the path of the base: if that ends in "/api", "/a.zip" doesn't become "/api/a.zip".
// Other addresses are returned unchanged if they are valid.
std::optional<QString> PluginStoreService::resolveURL(const QString& address) const
{
    if (!address.startsWith('/'))
        return QUrl(address).isValid() ? std::optional(address) : std::nullopt;
    const QUrl base(m_settings.baseURL);
    if (base.scheme().isEmpty() || base.host().isEmpty())
        return std::nullopt;
    return base.toString(
               QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery | QUrl::RemoveFragment)
        + address;
}

void PluginStoreService::downloadPlugin(const QString& downloadURL, const QString& destination,
    const ProgressHandler& progressHandler, const DownloadCompletion& completion)
{
    const auto address = resolveURL(downloadURL);
    if (!address) {
        completion(Outcome<QString>::failure(ServiceError(ServiceError::InvalidURL)));
        return;
    }
    Log::info("[PluginStoreService] Downloading plugin: ", QUrl(*address).fileName());
    HttpClient::Progress progress;
    if (progressHandler) {
        progress = [progressHandler](qint64 received, qint64 expected) {
            // Without a known total there is no fraction to report, and the division would be by
            // zero. With 250 of 1000 bytes the handler gets 0.25, on the main queue.
            if (expected > 0)
                MainQueue::post([=] { progressHandler(double(received) / double(expected)); });
        };
    }
    const HttpRequest request {
        .url = *address,
        .idleLimit = m_settings.idleLimit,
        .totalLimit = m_settings.packageLimit,
        .largestBody = m_settings.largestPackage,
        .file = destination,
    };
    HttpClient::send(
        request,
        [=](const Outcome<HttpResponse>& answer) {
            // `value()` throws when the request itself failed. Raised inside `of`, that error and
            // a bad status both become the one outcome that is logged and handed on.
            const auto file = Outcome<QString>::of([&] {
                if (!answer.value().isSuccess())
                    throw ServiceError(ServiceError::HttpError, {}, answer.value().status);
                return destination;
            });
            if (file)
                Log::info("[PluginStoreService] Plugin downloaded successfully: ",
                    QFileInfo(destination).fileName());
            else
                Log::error("[PluginStoreService] Download failed: ", file.errorText());
            completion(file);
        },
        progress);
}

std::optional<QImage> PluginStoreService::cachedIcon(const QString& iconURL) const
{
    const auto address = resolveURL(iconURL);
    return address ? m_icons->value(*address, [] { return std::nullopt; }) : std::nullopt;
}

void PluginStoreService::loadIcon(const QString& iconURL, const IconCompletion& completion)
{
    const auto address = resolveURL(iconURL);
    const auto known = cachedIcon(iconURL);
    // An address that can't be resolved has no cached icon either, so `known` is empty and the
    // completion gets nothing.
    if (!address || known) {
        completion(known);
        return;
    }
    const HttpRequest request {
        .url = *address,
        .idleLimit = m_settings.idleLimit,
        .totalLimit = m_settings.totalLimit,
        .largestBody = m_settings.largestAnswer,
    };
    // The callback holds the cache and not the service, so it doesn't depend on the service still
    // being there. The icon is decoded here, and only the result goes to the main queue. A failure
    // isn't stored, so the next call asks again.
    HttpClient::send(request,
        [completion, address = *address, icons = m_icons](const Outcome<HttpResponse>& answer) {
            const auto icon = iconOf(answer);
            if (icon)
                icons->setValue(address, *icon);
            else
                Log::debug("[PluginStoreService] Icon unavailable: ", QUrl(address).path(), " ",
                    answer ? QString() : answer.errorText());
            MainQueue::post([completion, icon] { completion(icon); });
        });
}
