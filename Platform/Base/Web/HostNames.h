#pragma once

#include <QString>
#include <QStringList>

/// Names of computers and their addresses.
namespace HostNames {

/// “münchen.de” is “xn--mnchen-3ya.de” to them, and most programs ask as they are told.
QString asServersKnowIt(const QString& host);
/// Each address once, in the resolver's order. Waits as long as the resolver does. Throws what it
/// says.
QStringList addresses(const QString& host);
/// The servers that answer such questions.
QStringList servers(const QString& configuration = QStringLiteral("/etc/resolv.conf"));

}
