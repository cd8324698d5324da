#pragma once

#include "Core/UI/ProgressPanel.h"

#include <functional>
#include <QStringList>

class MenuContext;
class MenuItem;

/// The folder that an action works in: the one shown, else that of the first selected item. Throws
/// when there is neither.
QString actionFolder(const MenuContext& context);

/// What was clicked: the selected items, or the folder shown when there are none.
QStringList chosenItems(const MenuContext& context);

/// Waits until the disk of this work answers. One on a network may never do so: then the user sees
/// what is waited for, and can call the action off. Never on the main thread.
void waitForAnswer(const MenuItem& item, const MenuContext& context);
/// The same for another look at a disk.
void waitForAnswer(const MenuItem& item, const std::function<void()>& look);

/// Tells the user what an action waits for, as long as the answer lives and once that takes longer
/// than a moment: a busy disk may take half a minute for an empty file.
ProgressPanel panelForBusyDisk(const MenuItem& item,
    ProgressPanel::Cancelling cancelling = ProgressPanel::Cancelling::Impossible);

/// Selects what an action has made there in the window of the click, if that shows the folder.
void selectInClickedWindow(const QStringList& made, const MenuContext& context);

/// Selects a new item in the window of the click. One that doesn't show the folder, such as a list
/// of found files, leaves that to another window.
void showNewItem(const MenuItem& item, const QString& path, const MenuContext& context);
