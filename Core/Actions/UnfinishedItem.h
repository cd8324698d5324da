#pragma once

#include <QString>

class MenuItem;

/// What the item lacks to run, and what its user can do about it. The parameter is that of a
/// MenuActionError.
QString whatIsMissing(const MenuItem& item, const QString& parameter);
