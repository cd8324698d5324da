#pragma once

#include "Platform/Base/Values/Value.h"
#include "Platform/Desktop/Programs/DesktopApplications.h"

/// Adds what is known of an application's identifier and path to the table that a plugin gets.
inline void insertIdentity(Value& table, const DesktopApplication& application)
{
    if (!application.identifier.isEmpty())
        table.insert("bundleId", application.identifier);
    if (!application.path.isEmpty())
        table.insert("path", application.path);
}
