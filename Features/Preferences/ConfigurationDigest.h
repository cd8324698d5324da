#pragma once

#include <QStringList>

/// Changes with everything that a backup holds: the database and what is in these folders. It says
/// nothing about other computers, where the same menus have another one. That of fewer
/// folders is its beginning.
QString configurationDigest(const QStringList& folders);
/// Unlike any other where the database is damaged: a restore, which mends that, goes on then.
QString digestForRestore(const QStringList& folders);
/// The same for a copy of the configuration that lies in a folder, with copies of these folders.
QString digestOfCopy(const QString& copy, QStringList folders);
