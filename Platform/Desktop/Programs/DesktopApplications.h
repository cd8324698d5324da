#pragma once

#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <QDateTime>

/// A program that the user has running on the desktop.
struct DesktopApplication {
    enum class Kind {
        /// With ordinary windows.
        Regular,
        /// At most panels, icons or the desktop itself.
        Accessory,
        /// Never has any.
        Background,
    };

    qint64 process = 0;
    QString name {};
    /// The id of its desktop entry without ".desktop", or the identifier of its bundle. Empty when
    /// it has neither; then it has no path.
    QString identifier {};
    /// Its desktop entry, or the folder of its bundle.
    QString path {};
    QString executable {};
    Kind kind = Kind::Accessory;
    bool isActive = false;
    /// All its windows are minimised.
    bool isHidden = false;
    /// Since the start of the machine. Tells it from a later process with the same number.
    double startTime = 0;
    QDateTime launchDate {};
};

/// What runs on the desktop: programs with windows, and those that the desktop has started.
/// Commands and services don't count. From any thread.
class DesktopApplications : public Service<DesktopApplications> {
public:
    /// In the order of their start.
    virtual QList<DesktopApplication> running() = 0;
    std::optional<DesktopApplication> withProcess(qint64 process);
    /// Document viewers run once for each document. The one whose window was used last comes first,
    /// those without any last.
    QList<DesktopApplication> allWithIdentifier(const QString& identifier);
    /// The first of these.
    std::optional<DesktopApplication> withIdentifier(const QString& identifier);
    /// That of the window's application. Our web pages run in another one.
    static qint64 processOf(const DesktopWindows::Window& window);

    /// Asks it to end; it may ask its user first. False when it has ended already. Throws where
    /// Wayland hides the windows by which it would be asked.
    virtual bool quit(const DesktopApplication& application) = 0;
    /// Ends it at once, with all that isn't stored.
    virtual bool forceQuit(const DesktopApplication& application) = 0;

    // Each is false for an application without windows.

    /// Minimises all its windows.
    virtual bool hide(const DesktopApplication& application) = 0;
    /// Shows them again, without giving them the keys.
    virtual bool show(const DesktopApplication& application) = 0;
    /// Brings the window to the front that was there last, and gives it the keys.
    virtual bool activate(const DesktopApplication& application) = 0;

    static DesktopApplications& real();
};
