/*
 * Stands in for the application's shell and its context menu. Requests for windows, for removing
 * an item and for quitting add a word to `shown` in the order in which they come, so that a test
 * can compare the list. The menu writes its settings to the preferences and shows nothing.
 */
#pragma once

#include "Core/Data/MenuItem.h"
#include "Core/UI/ApplicationShell.h"
#include "Core/UI/GlobalContextMenu.h"
#include "Platform/Desktop/Devices/PrivacyState.h"

#include <QStringList>

/// Only keeps its settings.
class StoredContextMenu : public GlobalContextMenu {
public:
    bool isMiddleButtonTaken = false;

    bool updateSettings(bool enableMiddleButton, bool overrideRightClick,
        SystemMenuPosition systemMenuPosition) override
    {
        Preferences::middleButtonMenu.setValue(enableMiddleButton);
        Preferences::overrideRightClick.setValue(overrideRightClick);
        Preferences::systemMenuPosition.setValue(systemMenuPosition);
        // Fails only if the button is both wanted and taken; switching it off succeeds even then.
        // The settings are stored in either case.
        return !(enableMiddleButton && isMiddleButtonTaken);
    }
    bool hasAccessibilityPermission() const override
    {
        return PrivacyState::shared().accessibility().value();
    }
    void requestAccessibilityPermission() const override { }
};

/// Notes which windows are asked for.
class RecordingShell : public ApplicationShell {
public:
    QStringList shown;
    bool hasStatusBarIcon = true;
    StoredContextMenu contextMenu;

    void showMainWindow() override { shown.append("main"); }
    void showPreferencesWindow() override { shown.append("preferences"); }
    void showAdvancedPreferences() override { shown.append("advanced"); }
    void showDataPreferences() override { shown.append("data"); }
    void showAboutWindow() override { shown.append("about"); }
    // The optional text isn't noted, so calls with and without it look alike in the list.
    void showPluginManagerWindow(const std::optional<QString>&) override
    {
        shown.append("plugins");
    }
    // An item titled "Copy" is noted as "without Copy".
    void removeMenuItem(const MenuItem& item) override { shown.append("without " + item.title); }
    void quit() override { shown.append("quit"); }
    // Kept as a state and not in `shown`, so only the last call counts.
    void setStatusBarIconVisible(bool isVisible) override { hasStatusBarIcon = isVisible; }
    void syncFinderSyncExtensionState() override { }
    GlobalContextMenu& globalContextMenu() override { return contextMenu; }
};
