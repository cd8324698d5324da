#pragma once

class QFile;

/// Is the open file still the one at its path? People and other programs may have deleted it, or
/// put another one there, as editors do when they save.
bool isStillAtItsPath(const QFile& file);
