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

/// The key under which a plugin gets the `windowId` of a window.
inline const auto windowIdKey = QStringLiteral("__window_id");
/// No other window has it, also after the next login.
QString windowId(const ApplicationWindow& window);

/// Those of the running applications, each application's from front to back.
QList<ApplicationWindow> applicationWindows();

/// The window that a plugin means: by a table that `app.window` has answered, by one with `pid`,
/// `app` or `title`, or by a part of its title alone. The first that fits.
std::optional<ApplicationWindow> findWindow(const Value& designator);

/// Ignores case. An empty text is in none.
bool containsText(const QString& text, const QString& part);
