#pragma once

/// Lets assistive technology switch our check boxes, and all other buttons that stay down, as a
/// click does. Qt only changes the mark, and what the click is for never happens.
void installAccessibleToggles();
