#pragma once

#include <QStringList>

/// The rows that a query finds in the shared database, the values of each joined by blanks.
QStringList storedRows(const QString& query);
