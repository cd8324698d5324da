#pragma once

#include <QString>

/// For a start of the program while another copy holds the lock. Asks that one to show its main
/// window, and returns when it has. One that ends instead gets a successor.
void activateRunningInstance(const QString& lockFile);
