#pragma once

#include <glib.h>
#include <string>

/// A text that the caller of a GLib function owns, and that would have to be freed.
inline std::string taken(gchar* text)
{
    std::string copy = text ? text : "";
    g_free(text);
    return copy;
}
