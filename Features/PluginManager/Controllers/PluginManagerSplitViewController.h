#pragma once

#include "Common/Views/ViewController.h"
#include "Features/PluginManager/Controllers/PluginCategorySidebarViewController.h"
#include "Features/PluginManager/Controllers/PluginDetailViewController.h"
#include "Features/PluginManager/Controllers/PluginDownloads.h"
#include "Features/PluginManager/Controllers/PluginListViewController.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/Alert.h"

#include <chrono>
#include <optional>

class PaneSplitter;
class ProgressHUD;
struct PluginChange;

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
    /// The program may run for weeks: what the store has said counts for an hour.
    void lookAtStore();
    void checkForUpdatesInBackground();

    // Work under way:
    void showProgressHUD(const QString& text);
    void hideProgressHUD();
    /// The log has its own words for it. The plugin is named where work on several may be underway.
    void showFailure(const char* logText, const QString& title, const std::exception_ptr& error,
        const QString& plugin = {});
    /// Does the work on a background thread, below a text that says so.
    template <class Result>
    void perform(const QString& text, std::function<Result()> work,
        std::function<void(const Outcome<Result>&)> completion);

    // PluginManagerSplitViewController+Install.cpp
    /// The package is chosen from the start; it may be empty.
    void showInstallPanel(const QString& package);
    void installPlugin(const QString& path);
    /// An older version is updated; any other only when the user says so.
    void replacePlugin(const Plugin& installed, const QString& path,
        const PackageManifest& manifest, const std::function<void(const Plugin&)>& completion);
    /// Asks about sensitive permissions; without any it goes on at once.
    void reviewPermissions(
        const char* logText, const PackageManifest& manifest, const std::function<void()>& install);
    void doInstallPlugin(const QString& path, const PackageManifest& manifest);
    void tellOfSuccess(const Plugin& plugin, const QString& title, const QString& text);
    /// Updates when the user agrees to the permissions that this version adds.
    void reviewUpdate(const Plugin& installed, const QString& path, const PackageManifest& manifest,
        const std::function<void(const Plugin&)>& completion);
    /// Unless a plugin's end costs the user nothing, it goes on only with their consent.
    void askToEndWork(const QString& loss, const QString& question, const QString& button,
        const std::function<void()>& change, const std::function<void()>& cancel = {});
    void installFromStore(const Item& item);
    void doInstallFromStore(const PackageManifest& offer, const QString& address);
    void installDownload(const PluginDownloads::Package& package, const PackageManifest& agreed);
    /// Tells of a failure itself.
    void download(const QString& address, const PackageManifest& offer, const QString& text,
        const std::function<void(const PluginDownloads::Package&)>& completion);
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

    Clock& m_clock;
    PluginListViewController m_list;
    PluginCategorySidebarViewController m_sidebar;
    PluginDetailViewController m_detail;

    QPointer<PaneSplitter> m_splitter;
    bool m_hasWidths = false;
    std::optional<std::chrono::steady_clock::time_point> m_lastListing;
    QPointer<ProgressHUD> m_activeHUD;
    PluginDownloads m_downloads { m_detail };
    DisposeBag m_disposeBag;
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
