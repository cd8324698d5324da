#pragma once

/// Opens the settings of the user's desktop; false when there are none.
bool openDesktopSettings();
