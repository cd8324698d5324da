#pragma once

#include <QString>

/// Puts the new file or folder in the place of the old one, in one step where the file system can.
/// The old one then lies at the new one's path.
void exchangeItems(const QString& newItem, const QString& oldItem);
