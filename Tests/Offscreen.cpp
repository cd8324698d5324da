#include <cstdlib>

// Part of the programs whose windows nobody needs to see, on a desktop, too.
[[maybe_unused]] static const bool isOffscreen = setenv("QT_QPA_PLATFORM", "offscreen", false) == 0;
