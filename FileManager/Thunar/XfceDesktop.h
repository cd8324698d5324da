#pragma once

#include "FileManager/Thunar/Thunarx.h"

/// Xfce's desktop with its icons loads this library too and asks for the same items, but it shows
/// neither submenus nor icons that are files.
namespace XfceDesktop {

/// Is it the program that has loaded this library?
bool isHost();
/// Does this icon stand for something in the desktop's folder? Others, such as those of the home
/// folder and of disks, are places.
bool isFile(ThunarxFileInfo* icon);
/// Gives a top-level item an icon that the desktop finds, and lets a click open its submenu as a
/// menu of its own.
void adapt(ThunarxMenuItem* item);

}
