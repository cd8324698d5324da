#pragma once

#include <QString>

/// Where the helper is known and found, for both sides of the link.
namespace HelperService {

/// The label of its job, the name of its file and of its service.
inline const QString name = QStringLiteral("net.brenlow.Tevolta.pro.Helper");
/// The identifier of the application that it serves.
inline const QString client = QStringLiteral("net.brenlow.Tevolta.pro");
/// What the helper says first on each connection that it accepts.
inline const QString greeting = QStringLiteral("RootHelperProtocol");

/// The socket on which it listens.
QString socketPath();
/// The helper's program after its installation.
QString installedPath();
/// The description of its job. It is put in place last, so without it nothing is installed.
QString launchdListPath();
QString logPath();

}
