#pragma once

#include <QString>

class Label;

/// Says in the label whether the desktop grants the permission of this name.
void showPermission(Label& label, const QString& name, bool isGranted);
/// What to do for the accessibility permission, which no settings of the desktop grant.
QString wayToAccessibility();
