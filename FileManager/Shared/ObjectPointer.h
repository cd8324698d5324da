#pragma once

#include <glib-object.h>
#include <memory>

struct ObjectUnref {
    void operator()(gpointer object) const { g_object_unref(object); }
};
/// A reference to a GObject that ends with its scope.
template <class T> using ObjectPointer = std::unique_ptr<T, ObjectUnref>;
