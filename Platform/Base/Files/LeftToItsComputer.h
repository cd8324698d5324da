#pragma once

class QString;

/// Locks and copies that editors put beside a file, what file managers note in a folder, and what
/// is there for a moment only. Many sync programs never bring these to another computer.
bool isLeftToItsComputer(const QString& path);
