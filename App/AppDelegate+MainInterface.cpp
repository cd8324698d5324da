#include "App/AppDelegate.h"

#include "App/FinderExtensionRegistration.h"
#include "Core/Data/PreferencesManager.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LoginItem.h"

void AppDelegate::enterMainWindowController()
{
    m_hasEnteredMainUI = true;

    const auto hasArgument = m_arguments.contains(QLatin1String(LoginItem::launchArgument));
    const auto hasEvent = isLoginItemLaunch();
    const auto isLoginLaunch = hasArgument || hasEvent;
    Log::info("[AppDelegate] App launched at login: ", isLoginLaunch, " (arg=", hasArgument,
        ", appleEvent=", hasEvent, ")");
    LoginItem::setEnabled(PreferencesManager::shared().launchAtLogin());
    syncFinderSyncExtensionState();

    if (!isLoginLaunch) {
        Log::info("[AppDelegate] Manual launch detected, showing main window");
        showMainWindow();
    }
}

void AppDelegate::syncFinderSyncExtensionState()
{
    FinderExtensionRegistration::shared().syncFinderSyncExtensionState();
}
