#pragma once

#include "Common/Views/ViewController.h"
#include "Features/PluginManager/Controllers/PluginCategorySidebarViewController.h"
#include "Features/PluginManager/Controllers/PluginDetailViewController.h"
#include "Features/PluginManager/Controllers/PluginListViewController.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/Alert.h"

class PaneSplitter;
class ProgressHUD;
struct PluginChange;
struct PackageManifest;

/// The plugin manager: categories, list and details side by side. It carries out what people want
/// in the panes, and tells how it went.
class PluginManagerSplitViewController : public ViewController {
    Q_OBJECT
public:
    explicit PluginManagerSplitViewController(Clock& clock = Clock::system());

    PluginListViewController& list() { return m_list; }
    PluginDetailViewController& detail() { return m_detail; }

    void selectPlugin(const QString& id);

protected:
    QWidget* makeView() override;
    void viewDidLoad() override;
    void viewWillAppear() override;

private:
    using Item = PluginListViewModel::Item;

    void setupPanes();
    void setupBindings();
    void followList();
    void followDetail();
    void pluginDidChange(const PluginChange& change);
    void checkForUpdatesInBackground();

    // Work under way:
    void showProgressHUD(const QString& text);
    void hideProgressHUD();
    /// The log has its own words for it.
    void showFailure(const char* logText, const QString& title, const std::exception_ptr& error);
    /// Does the work on a background thread, below a text that says so.
    template <class Result>
    void perform(const QString& text, std::function<Result()> work,
        std::function<void(const Outcome<Result>&)> completion);

    // PluginManagerSplitViewController+Install.cpp
    /// The package is chosen from the start; it may be empty.
    void showInstallPanel(const QString& package);
    void installPlugin(const QString& path);
    /// An older version is updated; any other only when the user says so.
    void replacePlugin(
        const Plugin& installed, const QString& path, const PackageManifest& manifest);
    /// Asks about sensitive permissions; without any it goes on at once.
    void reviewPermissions(
        const char* logText, const PackageManifest& manifest, const std::function<void()>& install);
    void doInstallPlugin(const QString& path, const PackageManifest& manifest);
    /// Updates when the user agrees to the permissions that this version adds.
    void reviewUpdate(const Plugin& installed, const QString& path, const PackageManifest& manifest,
        const std::function<void(const Plugin&)>& completion);
    void installFromStore(const Item& item);
    void doInstallFromStore(const PackageManifest& offer, const QString& address);
    /// A complete package, which is deleted afterwards.
    class Download;
    void installDownload(
        const std::shared_ptr<const Download>& package, const PackageManifest& agreed);
    using DownloadCompletion
        = std::function<void(const std::shared_ptr<const Download>&, const PackageManifest&)>;
    /// Refuses what isn't the plugin that was offered. One that is on its way isn't asked for
    /// again.
    void download(const QString& address, const PackageManifest& offer, const QString& text,
        const DownloadCompletion& completion);
    /// The latest one, beside the list, which can be used meanwhile.
    void showDownloads();
    void showProgress(const QString& id, double fraction);
    /// Unless the user has gone elsewhere since the button was pressed.
    void returnFocusToList();

    // PluginManagerSplitViewController+Operations.cpp
    void updatePluginFromStore(const PluginUpdateInfo& update);
    void checkUpdates();
    void finishUpdateCheck(const Outcome<QList<PluginUpdateInfo>>& updates);
    void togglePlugin(const QString& id);
    void confirmUninstall(const Item& item);
    void uninstallPlugin(const Item& item);
    void showExportPanel(const Plugin& plugin);
    void exportPlugin(const Plugin& plugin, const QString& path);

    PluginListViewController m_list;
    PluginCategorySidebarViewController m_sidebar;
    PluginDetailViewController m_detail;

    QPointer<PaneSplitter> m_splitter;
    bool m_hasWidths = false;
    QPointer<ProgressHUD> m_activeHUD;
    /// Pairs of plugin and text.
    QList<std::pair<QString, QString>> m_downloads;
    QPointer<ProgressHUD> m_downloadHUD;
    DisposeBag m_disposeBag;
};

/// A file in a folder of its own, which goes with this object.
class PluginManagerSplitViewController::Download {
public:
    explicit Download(QString name);
    ~Download();
    Download(const Download&) = delete;
    Download& operator=(const Download&) = delete;

    QString path() const { return m_folder + '/' + m_name; }

private:
    const QString m_folder;
    const QString m_name;
};

template <class Result>
void PluginManagerSplitViewController::perform(const QString& text, std::function<Result()> work,
    std::function<void(const Outcome<Result>&)> completion)
{
    showProgressHUD(text);
    inBackground(this, std::move(work),
        [this, completion = std::move(completion)](const Outcome<Result>& outcome) {
            hideProgressHUD();
            completion(outcome);
        });
}
