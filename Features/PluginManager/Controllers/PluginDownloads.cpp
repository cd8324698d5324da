#include "Features/PluginManager/Controllers/PluginDownloads.h"

#include "Common/Views/ProgressHUD.h"
#include "Common/Views/ViewController.h"
#include "Core/Data/AppPaths.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Values/UniqueId.h"

#include <algorithm>
#include <utility>

namespace {

PackageManifest manifestOf(const QString& package, const PackageManifest& offer)
{
    const auto manifest = PackageManifest::read(package);
    if (!manifest)
        throw PluginManager::makeError(localized("下载的文件不是插件。"));
    manifest->requireOffered(offer);
    return *manifest;
}

auto isOf(const QString& id)
{
    return [id](const std::pair<QString, QString>& download) { return download.first == id; };
}

}

PluginDownloads::File::File(QString name)
    : m_folder(AppPaths::tmpDirectory() + "/download-" + uniqueId())
    , m_name(name.replace('/', '_'))
{
    try {
        Files::makeFolder(m_folder);
    } catch (const FileError& error) {
        // People know nothing of the folder.
        throw FileError::fromSystem(FileError::Access::Writing, error.systemError, path());
    }
}

PluginDownloads::File::~File() { PluginFolder::discard(m_folder); }

PluginDownloads::PluginDownloads(ViewController& pane)
    : m_pane(pane)
{
}

void PluginDownloads::download(const QString& address, const PackageManifest& offer,
    const QString& text, const std::function<void(const Outcome<Package>&)>& completion)
{
    if (std::ranges::any_of(m_underway, isOf(offer.id)))
        return;
    const auto name = offer.id + '_' + offer.version + ".vkx";
    const auto created = Outcome<std::shared_ptr<const File>>::of(
        [&] { return std::make_shared<const File>(name); });
    if (!created)
        return completion(created.error());
    m_underway.append({ offer.id, text });
    m_shownId = offer.id;
    show();

    const QPointer<const QObject> self(this);
    const auto open = [=, this, file = created.value()](const Outcome<QString>& path) {
        const auto package = Outcome<Package>::of([&] {
            return Package { file, manifestOf(path.value(), offer) };
        });
        MainQueue::post(self, [=, this] {
            finish(offer.id);
            completion(package);
        });
    };
    PluginStoreService::shared().downloadPlugin(
        address, created.value()->path(),
        [self, this, id = offer.id](double fraction) {
            if (self)
                showProgress(id, fraction);
        },
        open);
}

void PluginDownloads::finish(const QString& id)
{
    m_underway.removeIf(isOf(id));
    if (id == m_shownId)
        show();
}

void PluginDownloads::show()
{
    if (m_overlay)
        m_overlay->hide(false);
    const auto download = std::ranges::find_if(m_underway, isOf(m_shownId));
    if (download == m_underway.end())
        return;
    m_overlay = ProgressHUD::showHUD(m_pane.view(), false);
    m_overlay->removeFromSuperViewOnHide = true;
    m_overlay->setUserInteractionEnabled(false);
    // Below what the pane tells of most plugins.
    m_overlay->offset = { 0, 100 };
    m_overlay->setLabelText(download->second);
}

void PluginDownloads::showProgress(const QString& id, double fraction)
{
    if (!m_overlay || fraction <= 0 || id != m_shownId)
        return;
    m_overlay->setMode(ProgressHUDMode::DeterminateHorizontalBar);
    m_overlay->setProgress(fraction);
    m_overlay->setDetailsLabelText(QString::number(fraction * 100, 'f', 0) + '%');
}

void PluginDownloads::showFor(const QString& pluginId)
{
    if (std::exchange(m_shownId, pluginId) != pluginId)
        show();
    else if (m_overlay)
        m_overlay->raise();
}
