/*
 * Shows a row for each system capability with its status and a button for when it doesn't work.
 * setupUI() adds a row, follows the checker's changes and fills the row in once. Both ways of
 * updating end in updateStatus(), which finds the widgets in m_rows, so a row must be added before
 * its first update. What the button says and what it does both hang on canSettingsHelp().
 */
#include "Features/Preferences/Controllers/PreferencesPermissionsViewController.h"

#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Features/Preferences/Controllers/PermissionStatusText.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <QGridLayout>
#include <QPushButton>

namespace {

QString description(SystemCapability capability)
{
    // A new capability needs a case here: the end of the function counts as unreachable, so
    // getting there is undefined behaviour.
    switch (capability) {
    case SystemCapability::Accessibility:
        return localized("窗口管理、键盘模拟、鼠标控制、全局快捷键");
    case SystemCapability::Location: return localized("地理位置获取、地理编码");
    case SystemCapability::ScreenRecording: return localized("屏幕截图、屏幕文字识别、二维码识别");
    case SystemCapability::Bluetooth: return localized("蓝牙设备查询和监听");
    }
    Q_UNREACHABLE();
}

/// Does what the row describes work? Under Wayland plugins learn the sizes and colours of the
/// screens, but get no pictures of them.
bool isUsable(SystemCapability capability)
{
    // Being authorized isn't enough for ScreenRecording: while hasAllWindows() is false, its row
    // counts as not granted and keeps its button.
    return SystemPermissionChecker::isAuthorized(capability)
        && (capability != SystemCapability::ScreenRecording || XDisplay::hasAllWindows());
}

/// Not where the computer or the desktop lacks what is needed.
bool canSettingsHelp(SystemCapability capability)
{
    // The first two are ruled out whatever their status, so Restricted decides only for Location
    // and Bluetooth.
    return capability != SystemCapability::Accessibility
        && capability != SystemCapability::ScreenRecording
        && SystemPermissionChecker::status(capability) != SystemPermissionStatus::Restricted;
}

}

void PreferencesPermissionsViewController::setupUI()
{
    addText(16,
        localized("部分插件功能依赖 macOS "
                  "系统权限。未授权的权限不影响其他功能，您可以在需要时再授权。"));
    for (const auto capability : allSystemCapabilities) {
        addPermissionRow(capability);
        // The callback holds this pane, so the binding goes into its disposeBag.
        SystemPermissionChecker::statusChanges(capability)
            .bind([this, capability](SystemPermissionStatus) { updateStatus(capability); })
            .disposedBy(disposeBag);
        // Shows the present state without relying on a change to come.
        updateStatus(capability);
    }
}

void PreferencesPermissionsViewController::addPermissionRow(SystemCapability capability)
{
    auto* status = new Label({}, 12);
    auto* settings = makeButton({});
    connect(settings, &QPushButton::clicked, this, [this, capability] {
        // Must be asked first: canSettingsHelp() is false for Accessibility too, which would then
        // get the general text about an obstacle.
        if (capability == SystemCapability::Accessibility)
            Alert::tell(view(), localized("需要辅助功能权限"), wayToAccessibility());
        else if (!canSettingsHelp(capability))
            Alert::tell(view(), localized("「%@」不可用", displayName(capability)),
                SystemPermissionChecker::obstacle(capability));
        else
            SystemPermissionChecker::openSettings(capability);
    });
    // The texts keep their places when it comes and goes.
    auto policy = settings->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    settings->setSizePolicy(policy);
    auto* details
        = new Label(description(capability), 11, QFont::Normal, SystemColor::SecondaryLabel);
    details->setWordWrap(true);

    auto* row = new QWidget;
    auto* grid = new QGridLayout(row);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(8);
    grid->setVerticalSpacing(2);
    // The status column takes the spare width, which pushes the buttons to the right edge.
    grid->setColumnStretch(1, 1);
    grid->addWidget(makeTitle(displayName(capability)), 0, 0);
    grid->addWidget(status, 0, 1, Qt::AlignLeft);
    grid->addWidget(details, 1, 0, 1, 2);
    grid->addWidget(settings, 0, 2, 2, 1, Qt::AlignVCenter);
    add(14, row);
    // The map only borrows the two widgets. The grid has made them children of the row, which owns
    // them.
    m_rows.emplace(capability, Row { status, settings });
}

void PreferencesPermissionsViewController::updateStatus(SystemCapability capability)
{
    const bool isGranted = isUsable(capability);
    const auto& row = m_rows.at(capability);
    showPermission(*row.status, displayName(capability), isGranted);
    row.settings->setText(
        canSettingsHelp(capability) ? localized("打开系统设置") : localized("了解原因"));
    // Buttons in several rows have the same text, so a screen reader needs the capability with it.
    // Comes after setText(), since it reads the new text.
    row.settings->setAccessibleName(row.settings->text() + ": " + displayName(capability));
    row.settings->setVisible(!isGranted);
}
