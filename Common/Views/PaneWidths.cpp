/*
 * Raises each width to its minimum, then takes the excess over the room from one pane after
 * another.
 */
#include "Common/Views/PaneWidths.h"

#include <algorithm>
#include <numeric>

PaneWidths fitted(PaneWidths widths, const PaneWidths& minimums, int room)
{
    std::ranges::transform(widths, minimums, widths.begin(), std::ranges::max);
    int excess = std::reduce(widths.begin(), widths.end()) - room;
    for (const size_t pane : { 1, 0, 2 }) {
        // A negative excess goes wholly to the middle pane: -50 makes it 50 wider.
        const int given = std::min(excess, widths[pane] - minimums[pane]);
        widths[pane] -= given;
        excess -= given;
    }
    return widths;
}
