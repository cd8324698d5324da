#pragma once

#include "Platform/Base/Service.h"

#include <functional>
#include <QStringList>

/// Opens files and folders with the desktop's applications. Nothing waits for an application.
class Workspace : public Service<Workspace> {
public:
    /// With the default application; false when the desktop refuses.
    virtual bool open(const QString& path) = 0;
    /// The same for a web address.
    virtual bool openURL(const QString& url) = 0;
    /// For addresses that begin so, such as "mailto".
    virtual bool hasApplicationFor(const QString& scheme) = 0;
    /// With the application of this desktop file, or this program; false when it can't be started.
    virtual bool openWith(const QStringList& paths, const QString& application) = 0;
    /// Starts the application in this folder; false when it can't be started.
    virtual bool launchInFolder(
        const QString& application, const QString& folder, const QStringList& arguments = {})
        = 0;
    /// Shows the items selected in the file manager, one window for each folder.
    virtual void reveal(const QStringList& paths) = 0;
    /// The same for new files, in a window that shows their folder already; opens none. Asks once
    /// more before it does so late.
    virtual void selectWhereShown(
        const QStringList& paths, const std::function<bool()>& isStillWanted)
        = 0;

    static Workspace& real();
};
