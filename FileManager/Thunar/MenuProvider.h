#pragma once

#include "FileManager/Thunar/Thunarx.h"

/// Makes the type known to Thunar that it asks for menu items.
GType registerMenuProvider(ThunarxProviderPlugin* plugin);
