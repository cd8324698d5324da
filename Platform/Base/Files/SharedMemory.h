#pragma once

#include <QString>

/// Can processes share memory through files like this one, also when the disk gets full?
bool canShareMemory(const QString& file);
