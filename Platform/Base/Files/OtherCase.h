#pragma once

class QString;

/// Does the path differ from the item's only in case, and is nothing in its folder called exactly
/// like that? Where it leads to something nonetheless, the disk takes both names for the same.
bool isInOtherCase(const QString& path, const QString& item);
