#pragma once

/// Lets a program of Wayland sessions run through Xwayland, unless the user has chosen otherwise:
/// without it GNOME gives the clipboard only to the program in use, and no window can choose its
/// place. It has to be there before the application object, and can go when that has been made.
class XwaylandPreference {
public:
    XwaylandPreference();
    /// The programs that this one starts decide for themselves.
    ~XwaylandPreference();

    XwaylandPreference(const XwaylandPreference&) = delete;
    XwaylandPreference& operator=(const XwaylandPreference&) = delete;

private:
    bool m_isSet = false;
};
