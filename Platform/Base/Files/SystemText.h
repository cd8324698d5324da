#pragma once

#include <QString>

/// What a small file says in which the system describes itself, as in /proc, /sys and /etc, without
/// blanks around it. Empty when it can't be read.
QString systemText(const QString& path);
