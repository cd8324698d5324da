#include "Core/Plugins/PluginConsentQuestion.h"

#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"

bool askForPluginConsent(const Plugin& plugin, const QString& permission)
{
    const auto definition = PluginPermissionRegistry::permissionNamed(permission);
    const Alert question {
        .message = localized("请求权限"),
        .detail = localized("「%@」想要使用「%@」能力。\n\n您可以稍后在插件管理器中更改此设置。",
            plugin.localizedName(), definition ? definition->localizedName() : permission),
        .buttons = { localized("允许"), localized("拒绝") },
        .dismissingButton = 1,
    };
    const bool isAllowed = question.ask() == 0;
    PluginConsentManager::shared().setConsent(plugin.id, permission, isAllowed);
    return isAllowed;
}
