#include "Features/Preferences/Controllers/PermissionStatusText.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Localized.h"

void showPermission(Label& label, bool isGranted)
{
    label.setText(isGranted ? localized("✓ 权限已授予") : localized("✗ 需要权限"));
    label.setTextColor(isGranted ? SystemColor::Green : SystemColor::Orange);
}
