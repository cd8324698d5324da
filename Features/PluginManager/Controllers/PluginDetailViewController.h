#pragma once

#include "Common/Views/ViewController.h"
#include "Core/PluginHost/PluginDetailViewModel.h"

#include <QHash>

class BadgeView;
class FlowStackView;
class Label;
class PluginIconView;
class QCheckBox;
class QListWidget;
class QPushButton;
class QShortcut;
class QStackedWidget;
class QVBoxLayout;
class SegmentedControl;

/// Everything about the selected plugin: what it is, what it may do, which entries it brings.
class PluginDetailViewController : public ViewController {
    Q_OBJECT
public:
    PluginDetailViewModel& viewModel() { return m_viewModel; }

protected:
    QWidget* makeView() override;
    void viewDidLoad() override;

private:
    void setupUI();
    QWidget* makeOverview();
    QWidget* makeMenus();
    QWidget* makeActionBar();
    void setupBindings();

    void show(const PluginDetails& details);
    void showOverview(const PluginDetails& details);
    void showInstallation(const PluginDetails& details);
    void showChangelog();
    void showObstacles(const PluginDetails& details);
    void showMenus(const PluginDetails& details);
    void showActions(const PluginDetails& details);
    /// Checks the folder in the background, once for each row.
    void verifySignature();

    // The tab of the permissions: PluginDetailViewController+Permissions.cpp
    QWidget* makePermissions();
    void showPermissions(const PluginDetails& details);
    void showTags(const QList<PluginPermissionDef>& permissions);
    void showConsents(const QList<PluginPermissionDef>& permissions);
    void setConsent(const QString& permission, bool isAllowed);
    void refreshConsentStates();

    PluginDetailViewModel m_viewModel;
    QString m_pluginId;

    QStackedWidget* m_states = nullptr;
    SegmentedControl* m_tabs = nullptr;

    PluginIconView* m_icon = nullptr;
    Label* m_name = nullptr;
    BadgeView* m_residentBadge = nullptr;
    /// The values beside their titles.
    struct Fact {
        Label* title = nullptr;
        Label* value = nullptr;
    };
    Fact m_version;
    Fact m_author;
    Fact m_identifier;
    Fact m_signature;
    Fact m_installedAt;
    Fact m_updatedAt;
    Label* m_description = nullptr;
    /// Why the plugin can't do all of its work on this desktop.
    Label* m_obstacles = nullptr;
    Label* m_changelogTitle = nullptr;
    QVBoxLayout* m_changelog = nullptr;

    Label* m_permissionSummary = nullptr;
    QVBoxLayout* m_tags = nullptr;
    QWidget* m_consentSection = nullptr;
    QVBoxLayout* m_consents = nullptr;
    /// By the name of the permission.
    QHash<QString, QCheckBox*> m_consentBoxes;
    /// The plugin and the permissions that it asks for.
    QStringList m_shownConsents;

    QListWidget* m_menus = nullptr;

    QPushButton* m_resetButton = nullptr;
    QPushButton* m_settingsButton = nullptr;
    QPushButton* m_installButton = nullptr;
    QShortcut* m_installKeys = nullptr;
    QPushButton* m_uninstallButton = nullptr;
    QPushButton* m_updateButton = nullptr;
    QCheckBox* m_enableSwitch = nullptr;
    DisposeBag m_disposeBag;
};
