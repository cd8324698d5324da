#pragma once

#include "FileManager/Shared/ObjectPointer.h"

// Nautilus, Nemo and Caja descend from one program. Their interfaces differ in names, and Nautilus
// doesn't tell the window any more.

#if defined(HOST_NAUTILUS)
// What they export is declared there without C linkage.
extern "C" {
#include <nautilus-extension.h>
}
#define HOST(name) nautilus_##name
#define HOST_WINDOW
using HostFileInfo = NautilusFileInfo;
using HostMenu = NautilusMenu;
using HostMenuItem = NautilusMenuItem;
using HostMenuProvider = NautilusMenuProvider;
using HostMenuProviderInterface = NautilusMenuProviderInterface;
#else
#include <gtk/gtk.h>
#define HOST_WINDOW GtkWidget *window,
#endif

#if defined(HOST_NEMO)
extern "C" {
#include <libnemo-extension/nemo-menu-provider.h>
}
#define HOST(name) nemo_##name
using HostFileInfo = NemoFileInfo;
using HostMenu = NemoMenu;
using HostMenuItem = NemoMenuItem;
using HostMenuProvider = NemoMenuProvider;
using HostMenuProviderInterface = NemoMenuProviderInterface;
#elif defined(HOST_CAJA)
extern "C" {
#include <libcaja-extension/caja-menu-provider.h>
}
#define HOST(name) caja_##name
using HostFileInfo = CajaFileInfo;
using HostMenu = CajaMenu;
using HostMenuItem = CajaMenuItem;
using HostMenuProvider = CajaMenuProvider;
using HostMenuProviderInterface = CajaMenuProviderIface;
#endif
