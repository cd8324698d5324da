/*
 * Keeps a menu in memory from which requests are answered, and the set of volumes that have one.
 * The constructor fills both and then observes mounts, unmounts and changed settings. A changed
 * setting reloads the cache and goes through the volumes again; a mount or unmount touches the set
 * alone. Whenever the set changes it has to be handed to the host, which keeps its own copy and
 * decides by it which folders are served. menu() filters the cached items by the host's current
 * selection, so it belongs inside a request.
 */
#include "Tevolta_Plugin/FinderSync.h"

#include "Core/Actions/PerformanceMonitor.h"
#include "Core/Analytics/Analytics.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Core/Logging/LogManager.h"
#include "Core/Plugins/PluginAvailabilityChecker.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/DistributedNotificationCenter.h"

#include <QUrl>

namespace {

/// A folder as the log shows it.
QString address(const QString& folder)
{
    return QString::fromLatin1(QUrl::fromLocalFile(folder).toEncoded());
}

// The callback reads nothing. Its true only tells that the database was there to be read;
// otherwise the fallback false comes back.
bool canReadDatabase()
{
    return AppDatabase::shared().readOr(
        false, "[FinderSync] The menu stays as it was", [](SQLite::Database&) { return true; });
}

}

FinderSync::FinderSync(FileManagerHost& host, MenuPictures& pictures)
    : m_host(host)
    , m_pictures(pictures)
{
    Analytics::startCrashReporting();
    // The log reads the preferences, which thereby hear of a change before this object does.
    LogManager::shared().setup();

    for (const auto& volume : MountedVolumes::shared().folders()) {
        if (isServed(volume))
            m_directoryURLs.insert(volume);
    }
    // The root has a menu even if the list of volumes leaves it out.
    m_directoryURLs.insert("/");
    m_host.setDirectoryURLs(m_directoryURLs);
    Log::debug("[FinderSync] Monitoring ", m_directoryURLs.size(), " volumes");
    m_isMenuKnown = canReadDatabase();
    // Done even when the database couldn't be read, because buildMenu() uses m_cache without
    // checking that it is filled.
    loadMenuCache();

    // Observing starts once the set and the cache exist, since the handlers change both. The bag
    // is the last member and so the first to be destroyed, which ends the observers before the
    // members they use are gone.
    MountedVolumes::shared()
        .observe([this](MountedVolumes::Change change, const QString& folder) {
            if (change == MountedVolumes::Change::Mounted) {
                Log::info("[FinderSync] Received didMountNotification");
                handleDiskDidMount(folder);
            } else {
                Log::info("[FinderSync] Received didUnmountNotification");
                handleDiskDidUnmount(folder);
            }
        })
        .disposedBy(m_disposeBag);
    DistributedNotificationCenter::shared()
        .observe(Notifications::settingDidChanged,
            [this](const Notification&) {
                Log::info("[FinderSync] Received settingDidChanged notification");
                handleAppSettingChanged();
            })
        .disposedBy(m_disposeBag);
    Log::info(
        "FinderSync init success (Thread: ", MainQueue::isCurrent() ? "MAIN" : "BACKGROUND", ")");
}

QString FinderSync::toolbarItemName() const { return "Tevolta Pro"; }

QString FinderSync::toolbarItemToolTip() const
{
    return "Tevolta Pro: Click the toolbar item for a menu.";
}

// While the menu isn't known, each request posts another try at loading it. The request itself is
// answered from the cache as it is, and a later one benefits.
std::optional<Menu> FinderSync::menu()
{
    // A home folder on a server may come later. This request doesn't wait for it.
    if (!m_isMenuKnown)
        MainQueue::post(this, [this] { handleAppSettingChanged(); });
    return PerformanceMonitor::shared().trackMenuLoad([this] { return buildMenu(); });
}

std::optional<Menu> FinderSync::buildMenu() const
{
    // The preference as it was when the cache was loaded; a change shows after the next reload.
    if (!m_cache->isEnabled)
        return std::nullopt;
    const auto context = m_host.fromFinderSelection();
    const auto& items = m_cache->topLevel;
    Log::debug("[FinderSync] Building menu with ", items.size(), " cached items");

    Menu menu;
    for (const auto& item : items) {
        // Gives nothing for an item that doesn't suit the context, which is then left out.
        if (auto entry = m_cache->builder.buildMenuItem(item, &context))
            menu.entries.append(std::move(*entry));
    }
    const auto built = menu.entries.size();
    // Has to follow the filtering: items that dropped out can leave separators side by side or at
    // an end. The number logged below was taken before this and still includes them.
    MenuBuilder::removeRedundantSeparators(menu);
    Log::debug("[FinderSync] Built ", built, "/", items.size(), " menu items");
    if (menu.entries.isEmpty())
        return std::nullopt;
    return menu;
}

// Builds the new menu completely before it replaces the old one in m_cache. Pictures are forgotten
// first, so that each is looked for on disk again.
void FinderSync::loadMenuCache()
{
    auto menu = MenuManager::shared().fetchTree(MenuLocation::context);
    PluginAvailabilityChecker::removeRefused(menu);
    MenuBuilder builder(
        menu.submenus, this, [this](const MenuEntry& entry) { executeMenuItem(entry.tag); });
    // A request must not wait for the database or the disk, so every entry is built once now.
    m_pictures.clear();
    for (const auto& item : menu.topLevel) {
        if (const auto entry = builder.buildMenuItem(item, nullptr))
            writePictures(*entry);
    }
    // Logged before topLevel is moved from, as its size isn't reliable afterwards.
    Log::info("[FinderSync] Menu cache loaded: ", menu.topLevel.size(), " top-level items, ",
        menu.submenus.size(), " submenu groups");
    // The arguments fill the fields of MenuCache in the order of their declaration.
    m_cache.emplace(
        std::move(menu.topLevel), std::move(builder), Preferences::finderSyncEnabled.value());
}

// The returned path is of no use here. What counts is that m_pictures remembers it, so a later
// request for the same image needs no writing.
void FinderSync::writePictures(const MenuEntry& entry)
{
    if (entry.image)
        m_pictures.file(*entry.image);
    if (entry.submenu) {
        for (const auto& child : entry.submenu->entries)
            writePictures(child);
    }
}

// If the database can't be read, all stays as it was: cache, log levels and volumes. m_isMenuKnown
// isn't reset either, so once the menu has been read, requests stop asking for a reload.
void FinderSync::handleAppSettingChanged()
{
    Log::debug("Menu setting has change, reload");
    // It is opened anew each time. Better the menu of before than none.
    if (!canReadDatabase())
        return;
    m_isMenuKnown = true;
    // A picture may have been replaced under its old name.
    IconLoader::clearCache();
    loadMenuCache();
    Log::setLevels(mask(Preferences::logLevel.value()));

    // The set is adjusted, not built anew. "/" can't get lost here, because isServed() accepts it
    // under any setting.
    for (const auto& volume : MountedVolumes::shared().folders()) {
        if (isServed(volume)) {
            Log::debug("Add mounted volume ", address(volume));
            m_directoryURLs.insert(volume);
        } else {
            Log::debug("Disable use at external volume ", address(volume));
            m_directoryURLs.remove(volume);
        }
    }
    // Handed over once after the loop, so that listeners hear of one change and not of one for
    // each volume.
    m_host.setDirectoryURLs(m_directoryURLs);
}

void FinderSync::handleDiskDidMount(const QString& folder)
{
    const auto description = MountedVolumes::shared().description(folder);
    if (!description)
        return;
    const auto name = description->name.isEmpty() ? QString("Unknown") : description->name;
    // Leaving the volume out of the set is enough to keep menus away from it. The host goes by the
    // nearest volume, so "/" being in the set doesn't cover it.
    if (!isServed(folder)) {
        Log::debug(
            "[FinderSync] Volume mounted but external disabled: ", name, " at ", address(folder));
        return;
    }
    Log::debug("[FinderSync] Volume mounted: ", name, " at ", address(folder));
    m_directoryURLs.insert(folder);
    m_host.setDirectoryURLs(m_directoryURLs);
}

// Removing a folder that isn't in the set does nothing, so volumes that weren't served need no
// check.
void FinderSync::handleDiskDidUnmount(const QString& folder)
{
    m_directoryURLs.remove(folder);
    m_host.setDirectoryURLs(m_directoryURLs);
}

bool FinderSync::isServed(const QString& volume) const
{
    // The system may run from an external disk.
    if (volume == "/" || Preferences::externalDevicesEnabled.value())
        return true;
    // Only what is known to be external stays out; of a network share nobody knows it.
    const auto description = MountedVolumes::shared().description(volume);
    // With external devices turned off, only a volume whose isInternal is false is refused. A
    // missing description or an unset isInternal counts as internal.
    return !description || description->isInternal.value_or(true);
}
