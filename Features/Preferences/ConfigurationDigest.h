#pragma once

#include <QString>

/// Changes with everything that a backup holds: the database and what is in these folders. It says
/// nothing about other computers, where the same menus have another one.
QString configurationDigest(const QStringList& folders);
