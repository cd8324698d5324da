#pragma once

#include <QString>

/// Plugins go on writing to their databases while a folder is copied, and the copy may hold half of
/// a change. Puts whole databases in the place of those in the copy.
void copyDatabasesInUse(const QString& folder, const QString& copy);
