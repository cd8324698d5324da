#pragma once

#include "Platform/Desktop/Devices/PrivacyState.h"
#include "Platform/Desktop/Programs/FileManagerProgram.h"

/// Our menu in the program that opens folders on this desktop.
namespace FileManagerMenu {

inline bool isPossible() { return FileManagerProgram::shared().loadsLibraries(); }
/// Otherwise the program may open one of its own over it, but not under Wayland.
inline bool canBeReplaced() { return PrivacyState::shared().accessibility().value(); }
/// For those in whose file manager it isn't possible.
QString wayWithoutIt();
/// It runs without the menu, as after the installation.
inline bool needsRestart() { return FileManagerProgram::shared().lacks("tevolta-menu.so"); }
/// The user decides when that would break off copies. `ended` runs on the main thread, whatever
/// came of it.
void restart(std::function<void()> ended);
/// Asks about it when it is needed.
void offerNeededRestart(QWidget* owner);

}
