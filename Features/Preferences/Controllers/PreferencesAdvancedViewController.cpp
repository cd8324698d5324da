#include "Features/Preferences/Controllers/PreferencesAdvancedViewController.h"

#include "Common/Views/PlaceholderTextView.h"
#include "Core/Data/Notifications.h"
#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/UI/ApplicationShell.h"
#include "Core/UI/FormControls.h"
#include "Core/UI/GlobalContextMenu.h"
#include "Features/Preferences/Controllers/PermissionStatusText.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <algorithm>
#include <QCheckBox>

using namespace std::chrono_literals;

namespace {

constexpr auto timeAfterLastKey = 500ms;

GlobalContextMenu* globalContextMenu()
{
    auto* shell = ApplicationShell::current();
    return shell ? &shell->globalContextMenu() : nullptr;
}

bool hasAccessibilityPermission()
{
    const auto* menu = globalContextMenu();
    return menu && menu->hasAccessibilityPermission();
}

}

PreferencesAdvancedViewController::PreferencesAdvancedViewController(Clock& clock)
    : m_clock(clock)
{
}

void PreferencesAdvancedViewController::setupUI()
{
    addAccessibilityControls();
    addSeparator();
    addPluginControls();
    addSeparator();
    addEnvironmentEditor();
}

void PreferencesAdvancedViewController::addAccessibilityControls()
{
    m_accessibilityStatus = new Label({}, 12);
    addRow(20, 11, { makeTitle(localized("辅助功能模式")), m_accessibilityStatus });
    addText(6, localized("这些功能需要系统辅助功能权限才能工作。"));
    m_middleButton = addCheckBox(16, localized("启用鼠标中键菜单"),
        localized("点击鼠标中键时显示自定义菜单。需要辅助功能权限。"));
    m_rightClick = addCheckBox(12, localized("覆盖系统右键菜单"),
        localized("在 Finder 中替换系统右键菜单。用于绕过 iCloud 目录限制。需要辅助功能权限。"));
    for (auto* trigger : { m_middleButton, m_rightClick }) {
        connect(trigger, &QCheckBox::clicked, this,
            [this, trigger](bool isOn) { triggerClicked(*trigger, isOn); });
    }

    m_systemMenuPosition = new ChoiceBox;
    m_systemMenuPosition->addItem(localized("不显示"), int(SystemMenuPosition::None));
    m_systemMenuPosition->addItem(localized("在上方"), int(SystemMenuPosition::Top));
    m_systemMenuPosition->addItem(localized("在下方"), int(SystemMenuPosition::Bottom));
    m_systemMenuPosition->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    connect(m_systemMenuPosition, &QComboBox::activated, this,
        &PreferencesAdvancedViewController::applyAccessibilitySettings);
    auto* label = new Label(localized("系统菜单位置："));
    label->setBuddy(m_systemMenuPosition);
    addRow(12, 8, { label, m_systemMenuPosition });

    SystemPermissionChecker::statusChanges(SystemCapability::Accessibility)
        .bind([this](SystemPermissionStatus) { updateAccessibilityStatus(); })
        .disposedBy(disposeBag);
}

void PreferencesAdvancedViewController::addPluginControls()
{
    add(15, makeTitle(localized("插件安全")));
    m_unsignedPlugins = addCheckBox(12, localized("允许安装未签名的插件"),
        localized("⚠️ "
                  "安全风险：未签名的插件可能包含恶意代码。仅在您信任插件来源时启用此选项。"),
        0, SystemColor::Orange);
    connect(m_unsignedPlugins, &QCheckBox::clicked, this,
        &PreferencesAdvancedViewController::allowUnsignedPluginsClicked);
}

void PreferencesAdvancedViewController::addEnvironmentEditor()
{
    add(15, makeTitle(localized("脚本环境")));
    m_environment = new PlaceholderTextView;
    m_environment->setFont(Appearance::monospacedFont(12));
    m_environment->setFixedHeight(80);
    m_environment->setTabChangesFocus(true);
    m_environment->setAccessibleName(localized("脚本环境"));
    m_environment->setPlaceholderString(
        localized("PATH=/opt/mytools/bin\nJAVA_HOME=/Library/Java/Home\nLANG=en_US.UTF-8"));
    add(8, m_environment);
    const auto* help = addText(4,
        localized("自定义环境变量，每行一个（格式：KEY=VALUE）。PATH "
                  "的值会追加到默认路径后，其他变量直接覆盖。"));
    m_environment->setAccessibleDescription(help->text());

    connect(m_environment, &QTextEdit::textChanged, this,
        &PreferencesAdvancedViewController::environmentEdited);
    m_environmentEdits.asObservable()
        .debounce(timeAfterLastKey, m_clock)
        .subscribe([this](bool) { saveEnvironment(); })
        .disposedBy(disposeBag);
}

void PreferencesAdvancedViewController::loadSettings()
{
    m_middleButton->setChecked(Preferences::middleButtonMenu.value());
    m_rightClick->setChecked(Preferences::overrideRightClick.value());
    m_systemMenuPosition->setCurrentIndex(
        m_systemMenuPosition->findData(int(Preferences::systemMenuPosition.value())));
    m_unsignedPlugins->setChecked(PluginSignatureVerifier::shared().allowUnsignedPlugins());
    if (!m_hasNewEnvironment) {
        m_isLoading = true;
        m_environment->setPlainText(Preferences::shellEnvironment.value());
        m_isLoading = false;
    }
    updateAccessibilityStatus();
}

void PreferencesAdvancedViewController::triggerClicked(QCheckBox& trigger, bool isOn)
{
    if (isOn && !hasAccessibilityPermission()) {
        trigger.setChecked(false);
        return showAccessibilityPermissionAlert();
    }
    if (applyAccessibilitySettings() || !isOn)
        return;
    // The other button goes on working.
    trigger.setChecked(false);
    applyAccessibilitySettings();
    Alert::tell(view(), localized("另一个程序占用了这个鼠标按键"),
        localized("请先退出那个程序，然后再打开这个选项。"), Alert::Style::Warning);
}

bool PreferencesAdvancedViewController::applyAccessibilitySettings()
{
    auto* menu = globalContextMenu();
    const bool works = !menu
        || menu->updateSettings(m_middleButton->isChecked(), m_rightClick->isChecked(),
            SystemMenuPosition(m_systemMenuPosition->currentData().toInt()));
    Log::info("[Preferences] Global context menu settings updated");
    return works;
}

void PreferencesAdvancedViewController::updateAccessibilityStatus()
{
    showPermission(*m_accessibilityStatus, displayName(SystemCapability::Accessibility),
        hasAccessibilityPermission());
}

void PreferencesAdvancedViewController::showAccessibilityPermissionAlert()
{
    Alert::tell(view(), localized("需要辅助功能权限"), wayToAccessibility());
}

void PreferencesAdvancedViewController::allowUnsignedPluginsClicked(bool isOn)
{
    if (!isOn)
        return refuseUnsignedPlugins();
    const Alert question {
        .message = localized("安全警告"),
        .detail = localized("未签名的插件可能包含恶意代码，可能会：\n\n• 访问您的文件和数据\n• "
                            "执行任意系统命令\n• "
                            "窃取敏感信息\n\n仅当您完全信任插件来源时才启用此选项。\n\n确定要允许安"
                            "装未签名的插件吗？"),
        .style = Alert::Style::Critical,
        .buttons = { localized("允许"), localized("取消") },
        .warnsOfLoss = true,
    };
    question.ask(view(), [this](int button) {
        if (button == 0)
            setAllowUnsignedPlugins(true);
        else
            loadSettings();
    });
}

void PreferencesAdvancedViewController::refuseUnsignedPlugins()
{
    const auto enabled = Outcome<QList<Plugin>>::of(
        [] { return PluginManager::shared().getInstalledPlugins(true); });
    const auto plugins = enabled ? enabled.value() : QList<Plugin>();
    const auto working = std::ranges::find_if(plugins, [](const Plugin& plugin) {
        return !LuaPluginManager::shared().lossAtEnd(plugin.id).isEmpty()
            && !PluginSignatureVerifier::shared().verifyForLoading(plugin.installPath).isValid();
    });
    if (working == plugins.end())
        return setAllowUnsignedPlugins(false);
    const Alert question {
        .message = localized("「%@」正在工作，要禁用吗？", working->localizedName()),
        .detail = LuaPluginManager::shared().lossAtEnd(working->id),
        .style = Alert::Style::Warning,
        .buttons = { localized("禁用"), localized("取消") },
        .warnsOfLoss = true,
    };
    question.ask(view(), [this](int button) {
        if (button == 0)
            setAllowUnsignedPlugins(false);
        else
            loadSettings();
    });
}

void PreferencesAdvancedViewController::setAllowUnsignedPlugins(bool isAllowed)
{
    PluginSignatureVerifier::shared().setAllowUnsignedPlugins(isAllowed);
    Log::info("[Preferences] Allow unsigned plugins: ", isAllowed);
    LuaPluginManager::shared().reloadAllPluginsAsync();
    NotificationCenter::shared().post(Notifications::pluginDidChanged,
        PluginChange { PluginNotification::policyChanged }.contents());
}

void PreferencesAdvancedViewController::environmentEdited()
{
    if (m_isLoading)
        return;
    m_hasNewEnvironment = true;
    m_environmentEdits.send(true);
}

void PreferencesAdvancedViewController::commitPendingEdits()
{
    if (m_hasNewEnvironment)
        saveEnvironment();
}

void PreferencesAdvancedViewController::saveEnvironment()
{
    const auto text = m_environment->toPlainText().trimmed();
    if (text.isEmpty())
        PreferencesManager::shared().remove(Preferences::shellEnvironment.key);
    else
        Preferences::shellEnvironment.setValue(text);
    // What was typed on a full disk stays, and is stored when the window closes.
    m_hasNewEnvironment = !text.isEmpty() && Preferences::shellEnvironment.value() != text;
    Log::info("[Preferences] Shell environment updated");
}
