#pragma once

#include "Core/LuaAPI/LuaAPIModule.h"

// The functions of `app.file` that look for files.

LuaResult globFiles(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult findFiles(LuaPluginAPI& api, const LuaArguments& arguments);
