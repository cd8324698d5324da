/*
 * Parks the keys on a control's parent while the control is disabled; a mark on the control tells
 * the enabling call to fetch them back.
 */
#include "Platform/Desktop/Windows/KeptKeys.h"

#include <QVariant>
#include <QWidget>

namespace {

constexpr auto keysWaitProperty = "keysWait";

}

void setEnabledKeepingKeys(QWidget& control, bool isEnabled)
{
    auto* place = control.parentWidget();
    // Read before the change, as disabling can move the keys; later it tells whether the user has
    // left the parent.
    const auto* focused = control.window()->focusWidget();
    if (!isEnabled && focused == &control && place) {
        control.setProperty(keysWaitProperty, true);
        // Tab goes on from there.
        place->setFocus(Qt::OtherFocusReason);
    }
    control.setEnabled(isEnabled);
    if (!isEnabled || !control.property(keysWaitProperty).toBool())
        return;
    control.setProperty(keysWaitProperty, {});
    // The page stays where the user may have scrolled meanwhile.
    if (focused == place && control.isVisibleTo(control.window()))
        control.setFocus(Qt::NoFocusReason);
}
