#pragma once

#include "Platform/Base/Values/Value.h"
#include "Platform/Desktop/Programs/DesktopApplications.h"
#include "Platform/Desktop/Windows/WindowControl.h"

/// An ordinary window, with the application that it belongs to.
struct ApplicationWindow {
    DesktopApplication application;
    DesktopWindows::Window window;
    WindowControl::Facts facts;
};

/// Those of the running applications, each application's from front to back.
QList<ApplicationWindow> applicationWindows();

/// The window that a plugin means: by a table with `pid`, `app` or `title`, such as the functions
/// of `app.window` answer, or by a part of its title alone. The first that fits.
std::optional<ApplicationWindow> findWindow(const Value& designator);

/// Ignores case. An empty text is in none.
bool containsText(const QString& text, const QString& part);
