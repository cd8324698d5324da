#pragma once

#include <QString>

class MenuContext;

/// The folder that an action works in: the one shown, else that of the first selected item. Throws
/// when there is neither.
QString actionFolder(const MenuContext& context);
