#pragma once

class QWidget;

/// From now on a page scrolls to the control that gets the keys, be it by Tab or by the program,
/// and shows its caption, too. Qt does so only when Tab moves from one control of the page to
/// another. A click or a return to the window moves nothing.
void keepKeysInSight();
/// For a control that may have the keys already, although the user has scrolled on.
void bringIntoSight(QWidget& control);
