/*
 * Sets the variable for the object's lifetime, only if both displays are announced and it is
 * unset, and removes only what it set itself.
 */
#include "Platform/Desktop/Windows/XwaylandPreference.h"

#include <QtGlobal>

namespace {

constexpr auto variable = "QT_QPA_PLATFORM";

}

XwaylandPreference::XwaylandPreference()
{
    const bool isThere
        = qEnvironmentVariableIsSet("WAYLAND_DISPLAY") && qEnvironmentVariableIsSet("DISPLAY");
    if (isThere && !qEnvironmentVariableIsSet(variable))
        m_isSet = qputenv(variable, "xcb;wayland");
}

XwaylandPreference::~XwaylandPreference()
{
    if (m_isSet)
        qunsetenv(variable);
}
