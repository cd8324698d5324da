#pragma once

#include <QString>

/// Puts the new file or folder in the place of the old one, which then lies at the new one's path.
/// The disk has all of the new one before.
/// Where the file system can't do this in one step, an interruption may leave the old one there
/// with the ending ".old".
void exchangeItems(const QString& newItem, const QString& oldItem);
