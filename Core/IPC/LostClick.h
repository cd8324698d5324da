#pragma once

#include <QString>

/// Tells the user why an item chosen in the file manager's menu doesn't run.
void tellLostClick(const QString& reason);
