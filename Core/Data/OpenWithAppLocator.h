#pragma once

#include <optional>
#include <QString>

/// Finds the application that an open-with item names.
class OpenWithAppLocator {
public:
    /// Looking for one in all languages reads the files of all applications.
    enum class Names { HereAndInEnglish, InAllLanguages };
    /// The `.desktop` file of the application; none when it isn't installed. `openType` is one of
    /// OpenType; with any other text, or none, the target is the application's name.
    static std::optional<QString> applicationURL(const std::optional<QString>& openType,
        const QString& target, Names names = Names::InAllLanguages);
    /// Does this application get a process for each file?
    static bool startsForEachFile(const QString& application);
    /// Does it open in a folder, and take no files?
    static bool isTerminal(const QString& application);
    /// How the user knows the application.
    static QString displayName(const std::optional<QString>& openType, const QString& target);
    /// A terminal service that `applicationURL` knows.
    static bool isTerminalService(const QString& target);
};
