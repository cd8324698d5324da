#pragma once

#include <QString>

/// Can all processes that use files like this one share memory through them, also when the disk
/// gets full?
bool canShareMemory(const QString& file);
