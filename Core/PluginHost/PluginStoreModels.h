#pragma once

#include <optional>
#include <QList>
#include <QStringList>

/// The shelves of the store. Listings name theirs as a text, see `PluginStoreItem::category`.
enum class PluginCategory { All, Image, Development, System, File, Other };

QString rawValue(PluginCategory category);
QString displayName(PluginCategory category);
/// Nothing for a text that names none.
std::optional<PluginCategory> pluginCategory(const QString& rawValue);

/// A plugin that the store offers.
struct PluginStoreItem {
    QString id;
    QString name;
    QString version;
    std::optional<QString> author = {};
    std::optional<QString> description = {};
    QString category;
    std::optional<QStringList> tags = {};
    /// Absolute, or relative to the store, like all addresses here.
    QString downloadURL;
    std::optional<QString> homepageURL = {};
    std::optional<QString> iconURL = {};
    std::optional<double> rating = {};
    std::optional<qint64> downloads = {};
    std::optional<qint64> ratingCount = {};
    std::optional<QStringList> permissions = {};
    std::optional<QStringList> screenshots = {};
    std::optional<QString> changelog = {};
    std::optional<QString> minEngineVersion = {};
    std::optional<qint64> fileSize = {};
    std::optional<double> createdAt = {};
    std::optional<double> updatedAt = {};

    /// `Other` for one that this version doesn't know.
    PluginCategory pluginCategory() const;
    std::optional<QString> formattedFileSize() const;
    std::optional<QString> formattedRating() const;

    template <class Members> void list(const Members& member)
    {
        member("id", id);
        member("name", name);
        member("version", version);
        member("author", author);
        member("description", description);
        member("category", category);
        member("tags", tags);
        member("download_url", downloadURL);
        member("homepage_url", homepageURL);
        member("icon_url", iconURL);
        member("rating", rating);
        member("downloads", downloads);
        member("rating_count", ratingCount);
        member("permissions", permissions);
        member("screenshots", screenshots);
        member("changelog", changelog);
        member("min_engine_version", minEngineVersion);
        member("file_size", fileSize);
        member("created_at", createdAt);
        member("updated_at", updatedAt);
    }
};

/// What the store knows of a newer version of an installed plugin.
struct PluginUpdateInfo {
    QString pluginId;
    QString currentVersion;
    QString latestVersion;
    QString downloadURL;
    std::optional<QString> changelog = {};
    std::optional<qint64> fileSize = {};
    std::optional<double> updatedAt = {};

    bool operator==(const PluginUpdateInfo&) const = default;

    /// The store also lists plugins that are up to date.
    bool hasUpdate() const;

    template <class Members> void list(const Members& member)
    {
        member("plugin_id", pluginId);
        member("current_version", currentVersion);
        member("latest_version", latestVersion);
        member("download_url", downloadURL);
        member("changelog", changelog);
        member("file_size", fileSize);
        member("updated_at", updatedAt);
    }
};

/// One page of the store's plugins.
struct PluginStoreListResponse {
    QList<PluginStoreItem> plugins;
    qint64 total = 0;
    std::optional<qint64> page = {};
    std::optional<qint64> pageSize = {};
    /// What the answer took.
    qint64 bytes = 0;

    template <class Members> void list(const Members& member)
    {
        member("plugins", plugins);
        member("total", total);
        member("page", page);
        member("page_size", pageSize);
    }
};

struct PluginUpdateCheckResponse {
    QList<PluginUpdateInfo> updates;
    qint64 totalUpdates = 0;

    template <class Members> void list(const Members& member)
    {
        member("updates", updates);
        member("total_updates", totalUpdates);
    }
};

/// What every answer of the store comes in.
template <class Data> struct PluginStoreAPIResponse {
    qint64 code = 0;
    QString message;
    std::optional<Data> data = {};

    bool isSuccess() const { return code == 200; }

    template <class Members> void list(const Members& member)
    {
        member("code", code);
        member("msg", message);
        member("data", data);
    }
};
