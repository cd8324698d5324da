#pragma once

#include <QString>

/// Puts the new folder in the place of the old one, in one step where the file system can. The old
/// folder then lies at the new one's path.
void exchangeBundles(const QString& newBundle, const QString& oldBundle);

/// Ends the processes whose program lies below this folder, our own excepted.
void endProcessesIn(const QString& folder);
