#pragma once

/// Lets assistive technology hear the number that a `NumberSlider` stands for, instead of its place
/// on the bar. The sliders call it themselves.
void makeSlidersAccessible();
