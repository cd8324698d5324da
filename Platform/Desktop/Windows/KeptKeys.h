#pragma once

class QWidget;

/// For a control that is disabled while its work runs. If it has the keys, Qt would hand them to
/// the next control, which Return or Space would then press. Here they stay in the control's place,
/// and it gets them back with the end of the work, unless the user has gone elsewhere.
void setEnabledKeepingKeys(QWidget& control, bool isEnabled);
