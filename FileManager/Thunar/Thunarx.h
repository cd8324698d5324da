#pragma once

#include "FileManager/Shared/ObjectPointer.h"

#include <gtk/gtk.h>

// These headers don't say by themselves that they are C.
extern "C" {
#include <thunarx/thunarx.h>
}
