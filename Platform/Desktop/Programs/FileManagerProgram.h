#pragma once

#include "Platform/Base/Service.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <chrono>
#include <functional>
#include <optional>
#include <QStringList>

/// The desktop's file manager, a program of others. On the main thread.
class FileManagerProgram : public Service<FileManagerProgram> {
public:
    /// The desktop itself is none of its windows, whichever program draws it.
    virtual bool owns(const DesktopWindows::Window& window) = 0;
    /// What lies at a point of a window.
    struct PointedFile {
        /// False when it is no file.
        bool isSelected = false;
        /// Of all files that are selected with it; nothing when the program doesn't tell them.
        /// Those in the trash have none.
        std::optional<QStringList> paths = {};
    };
    /// Selects the file there as a right click does: alone, unless it is selected already. `answer`
    /// hears of it on the main thread, or nothing when the program can't tell. One that doesn't
    /// answer in time has selected none.
    virtual void selectFileAt(DesktopWindows::WindowId window, const QPoint& point,
        std::chrono::milliseconds longestAnswer,
        std::function<void(const std::optional<PointedFile>&)> answer)
        = 0;
    /// Is this folder in sight in the window that was clicked last? `answer` hears it on the main
    /// thread, or nothing when the program can't tell.
    virtual void askForFolder(const QString& folder, DesktopWindows::WindowId window,
        std::function<void(std::optional<bool> isShown)> answer)
        = 0;
    /// Makes the active window copy what is selected in it; the clipboard has it a moment later.
    /// False when that can't be asked.
    virtual bool copySelection() = 0;
    /// Does the one that opens folders load libraries that add to its menu?
    virtual bool loadsLibraries() = 0;
    /// It has been open since before this library was there, and loads it only at its next start.
    virtual bool lacks(const QString& library) = 0;
    /// Does it write files now, or ask something? What it is at would stay incomplete if it ended.
    virtual bool isAtWork() = 0;
    /// Closes its windows and opens those folders again, or the home folder where it can't tell
    /// them. `ended` runs on the main thread, whatever came of it.
    virtual void restart(std::function<void()> ended) = 0;

    static FileManagerProgram& real();
};
