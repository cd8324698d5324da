#pragma once

#include <QString>

/// Does the file manager hide the item? Its name then stands in the file `.hidden` of its folder.
bool isHiddenItem(const QString& path);

/// Throws when the list can't be written, or the name can't stand in it.
void setHiddenItem(const QString& path, bool hidden);
