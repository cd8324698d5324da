#pragma once

#include <optional>
#include <QString>

class GlobalContextMenu;
class MenuItem;

/// The application's windows and its place on the desktop, for code that is part of none of them.
class ApplicationShell {
public:
    /// Null in programs without one, such as tests; callers then do nothing.
    static ApplicationShell* current();

    // These bring the window to the front. Before the start has ended they do nothing.
    virtual void showMainWindow() = 0;
    virtual void showPreferencesWindow() = 0;
    virtual void showAdvancedPreferences() = 0;
    virtual void showDataPreferences() = 0;
    virtual void showAboutWindow() = 0;
    /// With an id that plugin gets selected.
    virtual void showPluginManagerWindow(const std::optional<QString>& pluginId = std::nullopt) = 0;

    /// As the editor does, where it can be undone.
    virtual void removeMenuItem(const MenuItem& item) = 0;

    /// Ends the program, with a question first when something is at work or would be lost.
    virtual void quit() = 0;

    /// Shows or removes the icon in the panel; the caller keeps the preference.
    virtual void setStatusBarIconVisible(bool isVisible) = 0;
    /// Brings the registration of the file manager's extension in line with its preference.
    virtual void syncFinderSyncExtensionState() = 0;
    virtual GlobalContextMenu& globalContextMenu() = 0;

protected:
    ApplicationShell();
    virtual ~ApplicationShell();
};
