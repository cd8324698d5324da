#pragma once

/// Lets all windows follow when the desktop makes its texts larger or smaller. Call once.
void followScaleChanges();
