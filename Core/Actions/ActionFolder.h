#pragma once

#include <QStringList>

class MenuContext;

/// The folder that an action works in: the one shown, else that of the first selected item. Throws
/// when there is neither.
QString actionFolder(const MenuContext& context);

/// Selects what an action has made there in the window of the click, if that shows the folder.
void selectInClickedWindow(const QStringList& made, const MenuContext& context);
