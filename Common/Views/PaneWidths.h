#pragma once

#include <array>

/// The widths of three panes side by side, of which the middle one holds what the window is for.
using PaneWidths = std::array<int, 3>;

/// Fits the panes into the room. The middle one takes what is left over and gives first, then the
/// left one, last the right one; none goes below its minimum.
PaneWidths fitted(PaneWidths widths, const PaneWidths& minimums, int room);
