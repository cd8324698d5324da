#pragma once

class Label;

/// Says in the label whether the desktop allows something.
void showPermission(Label& label, bool isGranted);
