#pragma once

#include <QtGlobal>

/// A process with all that descends from it. What has lost its parent was left to itself, and is no
/// part of it.
namespace ProcessTree {

/// Is this other process the root, or does it descend from it?
bool includes(qint64 root, qint64 process);

/// Asks all of them to end, and kills what still runs after some seconds. Takes as long. What has
/// begun a session of its own, as by `setsid`, was meant to stay. The root is a child of this
/// program that nobody collects meanwhile.
void end(qint64 root);

}
