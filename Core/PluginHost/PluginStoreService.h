#pragma once

#include "Core/PluginHost/PluginStoreModels.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Service.h"
#include "Platform/Base/Values/ReadCache.h"
#include "Platform/Base/Web/HttpClient.h"

#include <QImage>

class Plugin;

/// The online store for plugins.
class PluginStoreService : public Service<PluginStoreService> {
public:
    struct Settings {
        /// With scheme and host, and without a slash at its end. Empty without a store.
        QString baseURL;
        std::optional<QString> version = {};
        std::optional<QString> build = {};
        std::chrono::milliseconds idleLimit = std::chrono::seconds(30);
        /// Of a whole answer.
        std::chrono::milliseconds totalLimit = std::chrono::seconds(60);
        /// Of a package: some people have slow lines, and it goes on only while data arrives.
        std::chrono::milliseconds packageLimit = std::chrono::hours(1);
        /// In bytes, like that of packages: far more than a page of plugins or an icon needs.
        qint64 largestAnswer = 3'000'000;
        qint64 largestPackage = 100'000'000;

        static Settings ofBundle();
    };
    class ServiceError;

    static PluginStoreService& real();
    explicit PluginStoreService(Settings settings = Settings::ofBundle());
    bool isConfigured() const { return !m_settings.baseURL.isEmpty(); }

    /// Each completes once: on the main queue, or at once when the store can't be asked.
    using ListCompletion = std::function<void(const Outcome<PluginStoreListResponse>&)>;
    void fetchPlugins(const std::optional<PluginCategory>& category, int page, int pageSize,
        const ListCompletion& completion);
    void searchPlugins(const QString& keyword, const std::optional<PluginCategory>& category,
        const ListCompletion& completion);
    /// Asks anew for each subscriber, who gets one value.
    Observable<Outcome<PluginStoreListResponse>> fetchPluginsStream(
        const std::optional<PluginCategory>& category = {}, int page = 1, int pageSize = 20);

    using UpdatesCompletion = std::function<void(const Outcome<QList<PluginUpdateInfo>>&)>;
    /// What the store knows of these plugins.
    virtual void checkUpdates(
        const QList<Plugin>& installedPlugins, const UpdatesCompletion& completion);

    // PluginStoreService+Files.cpp

    /// From 0 to 1, on the main queue; never when the size isn't known.
    using ProgressHandler = std::function<void(double fraction)>;
    using DownloadCompletion = std::function<void(const Outcome<QString>& file)>;
    /// Replaces the destination by the complete package. Completes on a background thread, or at
    /// once when the address is none.
    void downloadPlugin(const QString& downloadURL, const QString& destination,
        const ProgressHandler& progressHandler, const DownloadCompletion& completion);

    std::optional<QImage> cachedIcon(const QString& iconURL) const;
    using IconCompletion = std::function<void(const std::optional<QImage>& icon)>;
    /// On the main queue, or at once when the icon is known or its address is none.
    void loadIcon(const QString& iconURL, const IconCompletion& completion);

    /// An address that begins with a slash belongs to the store's host. Nothing when that isn't
    /// known.
    std::optional<QString> resolveURL(const QString& address) const;

    /// The language that the store is asked for, from those that the user prefers.
    static QString storeLanguage(const QStringList& preferred);

private:
    using Query = QList<std::pair<QString, QString>>;
    /// Throws when the store has no usable address.
    HttpRequest request(const QString& path, const Query& query) const;
    template <class Data>
    void performRequest(const std::function<HttpRequest()>& makeRequest,
        const std::function<void(const Outcome<Data>&)>& completion);

    const Settings m_settings;
    /// By resolved address. Requests may outlive the client.
    using IconCache = ReadCache<QString, QImage>;
    std::shared_ptr<IconCache> m_icons;
};

/// Why the store gave no usable answer. Failures of the connection are an HttpError.
class PluginStoreService::ServiceError : public AppError {
public:
    enum Reason {
        HttpError,
        ApiError,
        DecodeFailed,
        DownloadFailed,
        InvalidURL,
        InvalidResponse,
        NoData,
        NoStore,
    };

    /// The detail is what the store or the reader says.
    explicit ServiceError(Reason reason, QString detail = {}, qint64 status = 0);
    QString text() const override;

    const Reason reason;
    const QString detail;
    /// Of HTTP or of the store.
    const qint64 status;
};
