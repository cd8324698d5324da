#pragma once

#include <QMap>
#include <QString>

/// Crash reports and usage signals. Both are optional: without a configured service nothing is
/// started and nothing is sent.
class Analytics {
public:
    /// Names of the signals.
    struct Event {
        static constexpr const char* appLaunched = "app.launched";
        static constexpr const char* menuExecuted = "menu.executed";
    };

    /// The part of it that the extension wants too.
    static void startCrashReporting();
    static void signal(const QString& event, const QMap<QString, QString>& parameters = {});
};
