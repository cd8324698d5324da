#include "TevoltaHelper/Service/RootHelper.h"

// Programs aren't started yet: every launch fails, and there is nothing to cancel.

void RootHelper::launchAtPath(const QString&, std::optional<QString>, std::optional<QStringList>,
    std::optional<TextDictionary>, bool, LaunchReply reply)
{
    reply(-1, std::nullopt, "Failed to launch: not available");
}

void RootHelper::launchTaskWithTaskId(const QString&, const QString&, std::optional<QString>,
    std::optional<QStringList>, std::optional<TextDictionary>, bool, LaunchReply reply)
{
    reply(-1, std::nullopt, "Failed to launch: not available");
}

void RootHelper::cancelTaskWithTaskId(const QString&, Reply<> reply) { reply(); }
