#pragma once

#include "Platform/Base/Values/Value.h"

#include <QMap>

/// Crash reports and usage signals. Both are optional: while a build setting holds its placeholder,
/// the service behind it is never started, and every call for it returns without effect. From any
/// thread.
class Analytics {
public:
    /// Names of the signals.
    struct Event {
        static constexpr const char* appLaunched = "app.launched";
        static constexpr const char* menuExecuted = "menu.executed";
        static constexpr const char* pluginInstalled = "plugin.installed";
        static constexpr const char* appUpdated = "app.updated";
        static constexpr const char* pluginUninstalled = "plugin.uninstalled";
        static constexpr const char* pluginExecuted = "plugin.executed";
        static constexpr const char* menuCreated = "menu.created";
        static constexpr const char* menuDeleted = "menu.deleted";
        static constexpr const char* icloudBackup = "feature.icloud_backup";
        static constexpr const char* icloudRestore = "feature.icloud_restore";
        static constexpr const char* statusBarMenu = "feature.statusbar_menu";
        static constexpr const char* accessibilityEnabled = "feature.accessibility_enabled";
    };
    enum class Level { Debug, Info, Warning, Error, Fatal };

    /// The application calls it first thing when it has launched.
    static void start();
    /// The extension reports crashes alone.
    static void startCrashReporting();

    static void captureError(
        const std::exception_ptr& error, const QMap<QString, Value>& context = {});
    static void captureMessage(const QString& message, Level level);
    static void addBreadcrumb(const QString& category, const QString& message, Level level);
    static void signal(const QString& event, const QMap<QString, QString>& parameters = {});
};
