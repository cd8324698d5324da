/*
 * Reads what a package says of itself, whether it is a folder or an archive, and compares two such
 * statements. `read` picks the route: a folder is parsed where it lies, while an archive first has
 * its manifest and texts unpacked into a temporary folder, which then takes the same way through
 * `readFolder`. Names go through `PlainText::name` before they are kept. The id and version stay
 * as written, so that `requireOffered` compares the raw values and cleans its own ones just for
 * the messages.
 */
#include "Core/PluginHost/PackageManifest.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/VersionComparator.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginPackage.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/ZipArchive.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <algorithm>
#include <QDir>
#include <QRegularExpression>

namespace {

/// Of the manifest and all its texts.
constexpr qint64 mostBytes = 4'000'000;

/// The manifest or a file of texts, at the top or in a folder there.
bool isWanted(const QString& entry)
{
    // One leading folder is allowed, so "plugin.json", "demo/plugin.json" and
    // "demo/locales/en.json" match, but "a/b/plugin.json" doesn't.
    static const QRegularExpression wanted(
        R"(\A(?:[^/]+/)?(?:plugin\.json|locales/[^/]+\.json)\z)");
    const auto name = QDir::cleanPath(entry);
    // The folder part of the pattern would also accept "..". An entry "x/../../plugin.json" is
    // cleaned to "../plugin.json", which matches and would be written outside the target folder
    // without the second test.
    return wanted.match(name).hasMatch() && !name.startsWith("../");
}

void unpackManifest(const QString& archive, const QString& folder)
{
    const auto files = ZipArchive::contents(archive, isWanted, mostBytes);
    for (auto file = files.begin(); file != files.end(); ++file) {
        // Cleaned as in `isWanted`, so that the path written is the one that was judged.
        const auto path = folder + '/' + QDir::cleanPath(file.key());
        Files::makeFolder(QFileInfo(path).path());
        Files::replaceContents(path, file.value());
    }
}

// A name without placeholders is the same in every language and gives one entry. The result has at
// least one name in any case.
QStringList namesIn(const QString& folder, const QString& name)
{
    if (!name.contains("{{"))
        return { PlainText::name(name) };
    QStringList names;
    const auto languages = PluginLocalization::inAllLanguages(folder);
    // The last entry is the yardstick and has to exist. A language whose result equals it adds no
    // name, and its text is used alone when no language differs.
    const auto untranslated = languages.last().interpolate(name);
    for (const auto& texts : languages) {
        if (const auto translated = texts.interpolate(name); translated != untranslated)
            names.append(PlainText::name(translated));
    }
    return names.isEmpty() ? QStringList { PlainText::name(untranslated) } : names;
}

// Gives nothing without a "plugin.json" or when its top level isn't a dictionary. Single missing
// fields are no failure: the name becomes "Unknown", id and version become empty, and absent
// permissions stay distinct from an empty list.
std::optional<PackageManifest> readFolder(const QString& folder)
{
    const auto file = folder + "/plugin.json";
    if (!Files::exists(file))
        return std::nullopt;
    const auto manifest = Json::parse(PluginFolder::text(file));
    if (manifest.kind() != Value::Kind::Dictionary)
        return std::nullopt;
    const auto name = manifest["name"].text().value_or("Unknown");
    const PluginLocalization texts(folder, manifest["locale"].text());
    return PackageManifest { PlainText::name(texts.interpolate(name)),
        manifest["permissions"].textList(), manifest["id"].text().value_or(QString()),
        manifest["version"].text().value_or(QString()), namesIn(folder, name) };
}

std::optional<PackageManifest> readArchive(const QString& archive)
{
    // The unique part keeps two readings at the same time out of each other's folder.
    const TemporaryItem unpacked(AppPaths::tmpDirectory() + "/tvl_perm_check_" + uniqueId());
    unpacked.make([&](const QString& folder) { unpackManifest(archive, folder); });
    if (!Files::exists(unpacked.path))
        return std::nullopt;
    // A manifest at the top decides alone: if it can't be parsed, the folders below aren't tried.
    if (Files::exists(unpacked.path + "/plugin.json"))
        return readFolder(unpacked.path);
    // The first folder with a readable manifest wins. One that holds just "locales" gives nothing,
    // and the search goes on.
    for (const auto& name : Files::list(unpacked.path)) {
        if (const auto manifest = readFolder(unpacked.path + '/' + name))
            return manifest;
    }
    return std::nullopt;
}

}

std::optional<PackageManifest> PackageManifest::read(const QString& package)
{
    try {
        // A folder is read as a folder even if `isArchive` accepts its path.
        return PluginPackage::isArchive(package) && !Files::isFolder(package) ? readArchive(package)
                                                                              : readFolder(package);
    } catch (const FileError& error) {
        // On a full disk it would pass for no plugin.
        if (error.code() == FileError::WriteOutOfSpace)
            throw;
        return std::nullopt;
    } catch (const AppError&) {
        return std::nullopt;
    }
}

bool PackageManifest::sharesName(const PackageManifest& other) const
{
    // One common name is enough: { "Resize", "缩放" } and { "Zoom", "缩放" } match. An empty list
    // matches nothing.
    return std::ranges::any_of(
        names, [&](const QString& name) { return other.names.contains(name); });
}

void PackageManifest::requireOffered(const PackageManifest& offer) const
{
    // The id comes first, because versions of two different plugins say nothing about each other.
    if (id != offer.id)
        throw PluginManager::makeError(
            localized("这是另一个插件：「%@」，而不是「%@」。", PlainText::name(id), offer.id));
    // The same or a newer version passes: with 1.2.0 offered, 1.2.0 and 1.3.0 are accepted and
    // 1.1.0 throws.
    if (VersionComparator::isLess(version, offer.version))
        throw PluginManager::makeError(localized(
            "安装包中是较旧的版本 %@，而不是 %@。", PlainText::name(version), offer.version));
}
