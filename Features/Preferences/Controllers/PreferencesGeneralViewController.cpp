#include "Features/Preferences/Controllers/PreferencesGeneralViewController.h"

#include "Core/Data/Preferences.h"
#include "Core/UI/ApplicationShell.h"
#include "Core/UI/FileManagerMenu.h"
#include "Core/Updates/UpdaterService.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/LoginItem.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Panel/StatusIcon.h"

#include <QCheckBox>
#include <QPushButton>

namespace {

QString finderSyncHelp()
{
    if (!FileManagerMenu::isPossible())
        return FileManagerMenu::wayWithoutIt();
    return !Preferences::finderSyncEnabled.value() && Preferences::overrideRightClick.value()
        ? localized("「设置 → 高级」中的「覆盖系统右键菜单」仍会显示这个菜单。")
        : localized("在 Finder 中显示自定义右键菜单。关闭后右键菜单将不可用。");
}

}

void PreferencesGeneralViewController::setupUI()
{
    using Pane = PreferencesGeneralViewController;
    m_finderSync = addCheckBox(20, localized("启用 Finder 右键菜单"), finderSyncHelp());
    connect(m_finderSync, &QCheckBox::clicked, this, &Pane::finderSyncClicked);

    constexpr int indent = 20;
    m_externalDisk = addCheckBox(16, localized("在外接磁盘上启用"),
        localized("启用后，Finder中的外接磁盘图标可能会显示异常。"), indent);
    connect(m_externalDisk, &QCheckBox::clicked, this,
        [](bool isOn) { Preferences::externalDevicesEnabled.setValue(isOn); });

    m_launchAtLogin = addCheckBox(20, localized("开机时自动启动"),
        localized("建议保持开启。主程序为右键菜单和插件提供核心服务，关闭后将导致功能异常。"));
    connect(m_launchAtLogin, &QCheckBox::clicked, this, &Pane::launchAtLoginClicked);

    m_statusBarIcon = addCheckBox(20, localized("在状态栏显示图标"), {});
    StatusIcon::shared()
        .hasPanel()
        .bind([this](bool hasPanel) {
            setHelp(m_statusBarIcon,
                hasPanel ? localized("关闭后状态栏菜单将不可用。双击应用图标可重新打开主窗口。")
                         : localized("这个桌面的面板不显示图标。双击应用图标可重新打开主窗口。"));
        })
        .disposedBy(disposeBag);
    connect(m_statusBarIcon, &QCheckBox::clicked, this, &Pane::statusBarIconClicked);

    const bool canUpdate = UpdaterService::shared().isConfigured();
    m_autoUpdate = addCheckBox(20, localized("自动检查更新"),
        canUpdate ? localized("定期检查是否有新版本可用。")
                  : localized("此版本没有设置软件更新。"));
    m_autoUpdate->setEnabled(canUpdate);
    connect(m_autoUpdate, &QCheckBox::clicked, this, &Pane::autoUpdateClicked);

    auto* checkUpdate = makeButton(localized("立即检查更新"));
    checkUpdate->setMinimumWidth(120);
    checkUpdate->setEnabled(canUpdate);
    connect(checkUpdate, &QPushButton::clicked, this,
        [] { UpdaterService::shared().checkForUpdates(); });
    addRow(12, 0, { checkUpdate });
}

void PreferencesGeneralViewController::loadSettings()
{
    m_finderSync->setChecked(Preferences::finderSyncEnabled.value());
    setHelp(m_finderSync, finderSyncHelp());
    m_externalDisk->setChecked(Preferences::externalDevicesEnabled.value());
    m_externalDisk->setEnabled(Preferences::finderSyncEnabled.value());
    m_launchAtLogin->setChecked(Preferences::launchAtLogin.value() && !LoginItem::isSwitchedOff());
    m_statusBarIcon->setChecked(Preferences::showStatusBarIcon.value());
    const auto& updater = UpdaterService::shared();
    m_autoUpdate->setChecked(updater.isConfigured() && updater.automaticallyChecksForUpdates());
}

void PreferencesGeneralViewController::finderSyncClicked(bool isOn)
{
    Preferences::finderSyncEnabled.setValue(isOn);
    setHelp(m_finderSync, finderSyncHelp());
    m_externalDisk->setEnabled(isOn);
    if (auto* shell = ApplicationShell::current())
        shell->syncFinderSyncExtensionState();
    Log::info("[Preferences] FinderSync enabled: ", isOn);
    if (isOn)
        FileManagerMenu::offerNeededRestart(view());
}

void PreferencesGeneralViewController::launchAtLoginClicked(bool isOn)
{
    if (isOn)
        return setLaunchAtLogin(true);
    const Alert question {
        .message = localized("确认关闭开机启动？"),
        .detail = localized("关闭后部分功能将无法正常使用，建议保持开启。\n\n确定要关闭吗？"),
        .style = Alert::Style::Warning,
        .buttons = { localized("保持开启"), localized("关闭") },
        .dismissingButton = 0,
    };
    question.ask(view(), [this](int button) {
        if (button == 1)
            setLaunchAtLogin(false);
        else
            loadSettings();
    });
}

void PreferencesGeneralViewController::setLaunchAtLogin(bool isOn)
{
    const auto& setting = Preferences::launchAtLogin;
    const bool wasOn = setting.value();
    setting.setValue(isOn);
    // On a full disk the old choice goes on holding.
    if (store([&] { LoginItem::setEnabled(setting.value()).value(); }))
        return;
    setting.setValue(wasOn);
    Log::error("[Preferences] Failed to update login item");
}

void PreferencesGeneralViewController::statusBarIconClicked(bool isOn)
{
    if (isOn)
        return setShowStatusBarIcon(true);
    const Alert question {
        .message = localized("隐藏后将没有可见入口"),
        .detail = localized("需要打开主窗口时，双击应用图标即可。"),
        .style = Alert::Style::Warning,
        .buttons = { localized("继续"), localized("取消") },
    };
    question.ask(view(), [this](int button) {
        if (button == 0)
            setShowStatusBarIcon(false);
        else
            loadSettings();
    });
}

void PreferencesGeneralViewController::setShowStatusBarIcon(bool isOn)
{
    Preferences::showStatusBarIcon.setValue(isOn);
    if (auto* shell = ApplicationShell::current())
        shell->setStatusBarIconVisible(Preferences::showStatusBarIcon.value());
    Log::info("[Preferences] Status bar icon: ", isOn);
}

void PreferencesGeneralViewController::autoUpdateClicked(bool isOn)
{
    if (store([&] { UpdaterService::shared().setAutomaticallyChecksForUpdates(isOn); }))
        Log::info("[Preferences] Auto update check: ", isOn);
}
