#pragma once

#include <QString>

/// Names on disks that Windows can use, too, and in many clouds, can't hold these.
inline const QString lettersForLinuxOnly = QStringLiteral("\\:*?\"<>|");

bool isNameForLinuxOnly(const QString& name);

/// The name as all of them take it: it looks the same, and no other name becomes this one.
QString portableName(QString name);
