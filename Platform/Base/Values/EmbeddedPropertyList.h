#pragma once

#include "Platform/Base/Values/Value.h"

/// A property list that a program carries in a section of its own file.
class EmbeddedPropertyList {
public:
    static constexpr auto information = ".info_plist";
    static constexpr auto launchd = ".launchd_plist";

    /// The section's bytes; none when the file is missing, no program or without that section.
    static std::optional<QByteArray> bytes(const QString& program, const char* section);
    /// The same as a value; none also for a broken list.
    static std::optional<Value> read(const QString& program, const char* section);
};
