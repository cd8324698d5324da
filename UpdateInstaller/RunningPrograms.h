#pragma once

#include <QString>

/// Ends the processes whose program lies below this folder, our own excepted.
void endProcessesIn(const QString& folder);
