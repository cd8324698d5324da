#include "Core/PluginHost/PluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/FactoryMenus.h"
#include "Core/Data/Notifications.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginMenuReader.h"
#include "Core/PluginHost/PluginPackage.h"
#include "Core/PluginHost/PluginScript.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <QDir>
#include <QFileInfo>

namespace {

/// The name in the user's language. The plugin isn't installed yet, so the folder is all there is.
QString nameOf(const PluginMetadata& metadata, const QString& folder)
{
    return PlainText::name(metadata.name.contains("{{")
            ? PluginLocalization(folder, metadata.locale).interpolate(metadata.name)
            : metadata.name);
}

}

PluginPermissionError::PluginPermissionError(QStringList permissions)
    : AppError("PluginManager", 2, localized("插件包声明了未经确认的权限。"))
    , permissions(std::move(permissions))
{
}

std::optional<PackageManifest> PluginManager::checkPackage(const QString& path) const
{
    return PluginPackage::whileInReach(path, [=, this](const auto&) {
        const PluginPackage package(path);
        validatePlugin(package.folder());
        auto manifest = PackageManifest::read(path);
        if (manifest)
            manifest->isUnsigned = !m_verifier.verifyForLoading(package.folder()).isValid();
        return manifest;
    });
}

Plugin PluginManager::installPlugin(
    const QString& path, const std::optional<PackageManifest>& agreed)
{
    return PluginPackage::whileInReach(
        path, [=, this](const auto& goOn) { return install(path, agreed, goOn); });
}

Plugin PluginManager::install(const QString& path, const std::optional<PackageManifest>& agreed,
    const std::function<void()>& goOn)
{
    Log::info(
        "[PluginManager] Installing plugin from: ", QFileInfo(QDir::cleanPath(path)).fileName());
    PluginPackage package(path);
    const auto metadata = validatePlugin(package.folder());
    refuseInstalled(metadata, package.folder());
    refuseUnconfirmed(metadata, agreed);

    const Plugin plugin(metadata, pluginsDirectory + '/' + metadata.id);
    package.prepareFor(plugin.installPath);
    removeForeignSettings(package.folder());
    goOn();
    const auto templates = PluginMenuReader::parseMenuTemplatesFromPluginJson(
        package.folder() + "/plugin.json", plugin.id, package.folder());
    {
        const auto turn = lock();
        refuseInstalled(metadata, package.folder());
        noteLostPlugins();
        FolderReplacement replacement(package.folder(), replacementPaths(plugin));
        m_database.write([&](SQLite::Database& database) {
            plugin.insert(database);
            for (const auto& menuTemplate : templates)
                menuTemplate->insert(database);
            FactoryMenus::createPluginItems(database, plugin.id, true);
            replacement.makeRoom();
        });
        replacement.finish();
    }
    if (!templates.isEmpty()) {
        Log::info("[PluginManager] Inserted ", templates.size(),
            " menu templates for plugin: ", plugin.id);
        m_menus.notifyChange();
    }
    PluginConfigCache::shared().invalidate(plugin.id);
    Log::info("[PluginManager] Plugin installed successfully: ", plugin.id);
    // The host delivers what is waiting when it hears of the plugin.
    m_host.enqueuePendingLifecycle(plugin.id, "onInstall");
    postPluginChanged(PluginNotification::install, plugin.id);
    return plugin;
}

void PluginManager::removeForeignSettings(const QString& folder) const
{
    const auto settings = QStringLiteral("settings.json");
    const auto file = folder + '/' + settings;
    if (!folder.startsWith(pluginsDirectory + '/') && Files::isTaken(file)
        && m_verifier.isForeign(settings, folder))
        Files::remove(file);
}

void PluginManager::refuseUnconfirmed(
    const PluginMetadata& metadata, const std::optional<PackageManifest>& agreed)
{
    if (!agreed)
        return;
    // Without an id there was nothing to read, so nobody knows what it should be.
    if (!agreed->id.isEmpty())
        PackageManifest { .id = metadata.id, .version = metadata.version }.requireOffered(*agreed);
    auto permissions = metadata.permissions.value_or(QStringList());
    permissions.removeIf([known = agreed->permissions.value_or(QStringList())](
                             const QString& name) { return known.contains(name); });
    if (!permissions.isEmpty())
        throw PluginPermissionError(permissions);
}

void PluginManager::refuseInstalled(const PluginMetadata& metadata, const QString& folder) const
{
    if (!getPlugin(metadata.id))
        return;
    Log::warning("[PluginManager] Plugin already installed: ", metadata.id);
    throw makeError(localized("「%@」已经安装。", nameOf(metadata, folder)));
}

PluginMetadata PluginManager::validatePlugin(const QString& folder) const
{
    const auto manifest = folder + "/plugin.json";
    if (!Files::exists(manifest))
        throw makeError(localized("其中没有 plugin.json，不是插件。"));
    const auto metadata = PluginMetadata::loadFromFile(manifest);

    if (LuaPluginManager::isTooNew(metadata))
        throw makeError(localized("此插件需要更新版本的 Tevolta Pro，请先更新应用再安装。"));
    const auto script = mainScriptPath(folder, metadata);
    if (!script)
        throw makeError(localized("插件的脚本「%@」不存在。", metadata.mainScript()));
    if (!PluginMetadata::isValidId(metadata.id))
        throw makeError(localized("插件的标识「%@」无效。它应由字母、数字、点和连字符组成，并至少包"
                                  "含一个点，例如 com.example.tool。",
            metadata.id));
    // Questions about its permissions would be about nobody.
    if (metadata.name.trimmed().isEmpty())
        throw PluginMetadataError::invalidManifest("name");

    // The same question that the host asks before it loads the plugin.
    const auto signature = m_verifier.verifyForLoading(folder);
    if (signature.isValid())
        Log::info("[PluginManager] Plugin signature valid: ", metadata.id);
    else if (m_verifier.allowUnsignedPlugins())
        Log::warning(
            "[PluginManager] Installing plugin with signature issue (allowed by settings): ",
            metadata.id, " - ", signature.description());
    else
        throw makeError(
            localized("「%@」未能安装。", nameOf(metadata, folder)) + signature.explanation());
    if (const auto mistake = mistakeIn(*script))
        throw makeError(localized("插件的脚本有错误：%@", *mistake));
    Log::info("[PluginManager] Plugin validation passed: ", metadata.id);
    return metadata;
}
