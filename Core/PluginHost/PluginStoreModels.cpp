/*
 * Turns the store's raw values into what people read, and categories into their texts and back.
 * The list of texts is indexed by the number of the enum's value in both directions, so the two
 * must keep the same order.
 */
#include "Core/PluginHost/PluginStoreModels.h"

#include "Core/Data/VersionComparator.h"
#include "Core/PluginHost/PluginDisplayCategory.h"

#include <QLocale>

namespace {

const QStringList& rawValues()
{
    static const auto* values
        = new QStringList { "all", "image", "development", "system", "file", "other" };
    return *values;
}

}

QString rawValue(PluginCategory category) { return rawValues()[qsizetype(category)]; }

QString displayName(PluginCategory category)
{
    return PluginDisplayCategory::fromRawValue(rawValue(category))->displayName();
}

std::optional<PluginCategory> pluginCategory(const QString& rawValue)
{
    // The comparison is exact, so "Image" is as unknown as a word that isn't in the list.
    const auto index = rawValues().indexOf(rawValue);
    return index < 0 ? std::nullopt : std::optional(PluginCategory(index));
}

PluginCategory PluginStoreItem::pluginCategory() const
{
    return ::pluginCategory(category).value_or(PluginCategory::Other);
}

std::optional<QString> PluginStoreItem::formattedFileSize() const
{
    if (!fileSize)
        return std::nullopt;
    constexpr auto kilobyte = 1e3;
    constexpr auto megabyte = 1e6;
    const QLocale numbers(QLocale::English);
    // Compares the rounded size, as it would be shown. 999,400 bytes give "999 kB", but 999,600
    // would give "1000 kB" and so become "1.0 MB".
    if (std::round(*fileSize / kilobyte) * kilobyte < megabyte)
        return numbers.toString(*fileSize / kilobyte, 'f', 0) + " kB";
    return numbers.toString(*fileSize / megabyte, 'f', 1) + " MB";
}

std::optional<QString> PluginStoreItem::formattedRating() const
{
    return rating ? std::optional(QString::number(*rating, 'f', 1)) : std::nullopt;
}

bool PluginUpdateInfo::hasUpdate() const
{
    return VersionComparator::isLess(currentVersion, latestVersion);
}
