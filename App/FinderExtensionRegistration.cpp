/*
 * Switches the file manager's extension on or off to match the preference, by running the bundled
 * pluginkit program on a serial queue. Each run first drops a registration that points to another
 * path, then reads what is registered, and switches only when that differs from the preference.
 * Failures to switch are reported on the main queue.
 */
#include "App/FinderExtensionRegistration.h"

#include "Core/Data/Preferences.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/ExtensionRegistry.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Desktop/Dialogs/Alert.h"

namespace {

constexpr auto extensionIdentifier = "net.brenlow.Tevolta.pro.FinderSync";
constexpr double timeLimitInSeconds = 5;

ProcessResult pluginkit(
    const QStringList& arguments, std::optional<double> timeLimit = std::nullopt)
{
    return runProcessSync(Bundle::main().helperPrograms() + "/pluginkit", arguments, std::nullopt,
        std::nullopt, timeLimit);
}

/// Else people would look for a menu that never comes, or wonder why it stays.
void tellFailure(const QString& reason)
{
    MainQueue::post([reason] {
        const auto place = localized("文件管理器根据文件夹「%@」显示它，您需要有修改它的权限。",
            abbreviatingWithTilde(ExtensionRegistry::folder()));
        Alert::tell(nullptr, localized("没能设置文件管理器中的菜单"), reason + "\n\n" + place,
            Alert::Style::Warning);
    });
}

/// The path in the first line that ends in one.
std::optional<QString> registeredPath(const QString& listing)
{
    for (const auto& line : listing.split('\n')) {
        // The path is the last field between tabs, so spaces in it do no harm: "id, tab, 1.0, tab,
        // /opt/T/Tevolta Plugin.appex" gives "/opt/T/Tevolta Plugin.appex". A line without tabs is
        // tested whole.
        const auto path = line.section('\t', -1).trimmed();
        if (path.startsWith('/') && path.contains(".appex"))
            return path;
    }
    return std::nullopt;
}

}

FinderExtensionRegistration& FinderExtensionRegistration::shared()
{
    static auto* registration = new FinderExtensionRegistration;
    return *registration;
}

void FinderExtensionRegistration::syncFinderSyncExtensionState()
{
    // The preference is read when the task runs, not here. After two quick changes, a later run
    // that finds the state already right does nothing.
    m_queue.post([this] { sync(); });
}

void FinderExtensionRegistration::waitUntilDone()
{
    m_queue.sync([] {});
}

void FinderExtensionRegistration::sync()
{
    // Has to come before the registration is read, or the decision below would rest on an entry
    // that is about to go.
    resetStaleExtensionIfNeeded();

    const auto registration = ExtensionRegistry::registration(extensionIdentifier);
    if (registration)
        ExtensionRegistry::replaceOutdated(*registration);
    // No registration counts as switched off: with the preference off nothing happens, with it on
    // "use" is tried.
    const bool isEnabled = registration && registration->isInUse;
    const bool shallBeEnabled = Preferences::finderSyncEnabled.value();
    if (shallBeEnabled == isEnabled)
        return;
    const auto result
        = pluginkit({ "-e", shallBeEnabled ? "use" : "ignore", "-i", extensionIdentifier });
    Log::info("[AppDelegate] ", shallBeEnabled ? "Enabled" : "Disabled",
        " FinderSync extension, status: ", result.exitCode);
    if (result.exitCode != 0)
        return tellFailure(result.stderr.value_or(QString()).trimmed());
    // An open file manager keeps the menu of its selection until it hears the extension come.
    if (shallBeEnabled)
        SessionService::start(extensionIdentifier);
}

void FinderExtensionRegistration::resetStaleExtensionIfNeeded()
{
    const auto listing = pluginkit({ "-m", "-v", "-i", extensionIdentifier }, timeLimitInSeconds);
    const auto registered = registeredPath(listing.output.value_or(QString()));
    const auto expected = Bundle::main().path() + "/PlugIns/Tevolta Plugin.appex";
    // A listing without a path, as when the helper gave no output, leaves everything as it is.
    // Only a path that was read and differs is removed.
    if (!registered || *registered == expected)
        return;
    Log::warning("[AppDelegate] FinderSync registered at wrong path: ", *registered,
        ", expected: ", expected, ", resetting...");
    pluginkit({ "-r", *registered }, timeLimitInSeconds);
}
