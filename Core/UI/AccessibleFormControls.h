#pragma once

/// Lets assistive technology hear what a list of choices is for, and the number that a slider
/// shows. The controls call it themselves.
void makeFormControlsAccessible();
