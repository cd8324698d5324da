#pragma once

#include <QString>

class Label;

/// Says in the label whether the desktop allows something.
void showPermission(Label& label, bool isGranted);
/// What to do for the accessibility permission, which no settings of the desktop grant.
QString wayToAccessibility();
