#include "App/AppDelegate.h"

#include "App/FinderExtensionRegistration.h"
#include "Core/Actions/HelperVersion.h"
#include "Core/Data/PreferencesManager.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LoginItem.h"

namespace {

void logHelperVersions()
{
    // The versions are read from two programs.
    if (!(Log::levels() & Log::Info))
        return;
    Log::info("[AppDelegate] Helper: installed=v",
        HelperVersion::installedVersion().value_or("none"), "(build ",
        HelperVersion::installedBuild().value_or("none"), "), bundled=v",
        HelperVersion::bundledVersion().value_or("?"), "(build ",
        HelperVersion::bundledBuild().value_or("?"),
        "), needsUpdate=", HelperVersion::needsUpdate());
}

}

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
    logHelperVersions();

    if (!isLoginLaunch) {
        Log::info("[AppDelegate] Manual launch detected, showing main window");
        showMainWindow();
    }
}

void AppDelegate::syncFinderSyncExtensionState()
{
    FinderExtensionRegistration::shared().syncFinderSyncExtensionState();
}
