#pragma once

#include "Platform/Base/Bundle.h"

#include <optional>
#include <QDateTime>
#include <QList>
#include <QString>

/// The extensions that the session knows. Their registrations are the bus's own list of services,
/// so an extension in use is started by the first call to it.
namespace ExtensionRegistry {

struct Registration {
    /// Also the extension's name on the bus.
    QString identifier;
    /// The folder that ends in `.appex`.
    QString path;
    bool isInUse;
    QDateTime time;
};

/// Where they lie.
QString folder();
QList<Registration> registrations();
std::optional<Registration> registration(const QString& identifier);

/// Registers the extension of this bundle and puts it in use. Throws a FileError, as all that
/// writes here.
void add(const Bundle& extension);
void setInUse(const Registration& registration, bool isInUse);
void remove(const Registration& registration);

/// Ends the process that serves this extension and waits until it has gone.
void endRunning(const QString& identifier);
/// The same when it runs another program than the registered one, such as that before an update, or
/// speaks the language of an earlier session. Its successor is ready when this returns: the start
/// takes longer than a file manager's menu may.
void replaceOutdated(const Registration& registration);

}
