#pragma once

#include "Platform/Base/Service.h"

#include <QList>
#include <QString>

/// The applications that run for this user and with the same data as the asking program.
class RunningApplications : public Service<RunningApplications> {
public:
    /// The processes of the application whose bundle has this identifier.
    virtual QList<qint64> processes(const QString& bundleIdentifier) const = 0;
    /// Does it run in another session of this user? It hears nothing of this one's bus.
    virtual bool isInOtherSession(const QString& bundleIdentifier) const = 0;
    /// Starts the application of a bundle, the folder that ends in `.app`, with an argument that
    /// asks for no window. It runs on after its starter. Throws when it can't be started.
    virtual void openInBackground(const QString& bundleFolder) = 0;
    static constexpr auto backgroundArgument = "--in-background";

    static RunningApplications& real();
};
