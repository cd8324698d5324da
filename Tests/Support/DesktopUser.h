#pragma once

#include "Tests/Support/Patience.h"

#include <QStringList>

/// A person in front of the desktop, who reads what programs show, and has a pointer and a
/// keyboard. Whatever needs a window waits for it, and is false when it doesn't come.
namespace DesktopUser {

/// Lets xdotool act, and answers what it prints.
QString xdotool(const QStringList& arguments);
/// Presses keys one after the other, in xdotool's words.
void press(const QStringList& keys);
void type(const QString& text);
/// Gives the keyboard to the window that has this in its title.
bool activateWindow(const QString& title);

enum class Button { Left = 1, Right = 3 };
/// Clicks on what has this name in a window or menu of the program; the one in front when there
/// are several.
bool click(const QString& program, const QString& name, Button button = Button::Left);
/// Chooses an entry of the menu that is open in the program, or false after this time.
bool choose(const QString& program, const QString& entry, int time = patience);
/// Is it there within this time, in milliseconds?
bool sees(const QString& program, const QString& name, int time = patience);

/// The process whose icons lie below all windows, or 0.
qint64 desktopProcess();
/// Not every machine has a trash, and its icon would move those below it. Before xfdesktop starts.
bool hideTrashOfXfce();

}
