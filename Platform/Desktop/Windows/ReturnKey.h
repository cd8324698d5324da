#pragma once

/// In GNOME and Xfce Qt gives Return to the check box or list that has the keys. From now on the
/// default button gets it there, too, as people see which one that is.
void keepReturnForDefaultButtons();
