#pragma once

#include <optional>
#include <QString>

/// Which privileged helper is installed, which one this application brings along. Read from the
/// two programs at each call.
class HelperVersion {
public:
    static bool isInstalled();
    static std::optional<QString> installedBuild();
    static std::optional<QString> bundledBuild();
    static std::optional<QString> installedVersion();
    static std::optional<QString> bundledVersion();
    /// The helper is missing or older than the bundle's.
    static bool needsUpdate();
    /// It runs, and takes calls from this account and this copy of the program. Waits for it, so
    /// never on the main thread.
    static bool servesThisProgram();
    /// Only others on this computer have set it up. Looks at the home folder, so never on the main
    /// thread.
    static bool isForOthersOnly();
};
