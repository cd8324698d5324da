#include "FileManager/Shared/MenuService.h"
#include "FileManager/Thunar/MenuProvider.h"
#include "FileManager/Thunar/WindowService.h"

// The three functions that Thunar looks for in a library.

namespace {

GType s_types[1];

}

extern "C" {

G_MODULE_EXPORT void thunar_extension_initialize(ThunarxProviderPlugin* plugin)
{
    // An open menu still calls into this library after Thunar has let go of it.
    thunarx_provider_plugin_set_resident(plugin, TRUE);
    s_types[0] = registerMenuProvider(plugin);
    MenuService::start();
    WindowService::serve();
}

G_MODULE_EXPORT void thunar_extension_shutdown() { }

G_MODULE_EXPORT void thunar_extension_list_types(const GType** types, gint* count)
{
    *types = s_types;
    *count = G_N_ELEMENTS(s_types);
}
}
