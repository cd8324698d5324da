#pragma once

#include "Core/UI/ApplicationShell.h"

#include <QStringList>

/// Notes which windows are asked for.
class RecordingShell : public ApplicationShell {
public:
    QStringList shown;

    void showMainWindow() override { shown.append("main"); }
    void showPreferencesWindow() override { shown.append("preferences"); }
    void showAdvancedPreferences() override { shown.append("advanced"); }
    void showAboutWindow() override { shown.append("about"); }
    void showPluginManagerWindow(const std::optional<QString>&) override
    {
        shown.append("plugins");
    }
    void quit() override { shown.append("quit"); }
    void setStatusBarIconVisible(bool) override { }
    void syncFinderSyncExtensionState() override { }
};
