#include "Features/Preferences/Controllers/PermissionStatusText.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Localized.h"

void showPermission(Label& label, const QString& name, bool isGranted)
{
    // Screen readers say what the keys come to, and a granted permission has no button.
    label.setFocusPolicy(Qt::TabFocus);
    label.setContentsMargins(4, 0, 4, 0);
    label.setText(isGranted ? localized("✓ 权限已授予") : localized("✗ 需要权限"));
    label.setTextColor(isGranted ? SystemColor::Green : SystemColor::Orange);
    label.setAccessibleName(name + ": " + label.text());
}

QString wayToAccessibility()
{
    return localized("此功能需要辅助功能权限才能工作。\n\n点击\"打开设置\"后，请在\"隐私与安全"
                     "性\" > \"辅助功能\"中勾选 Tevolta Pro。\n\n授权后功能将自动生效。");
}
