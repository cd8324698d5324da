#pragma once

#include "Core/LuaAPI/LuaPluginAPI.h"

/// `app.dialog.form` and the handles of open forms.
namespace FormModule {

LuaResult form(LuaPluginAPI& api, const LuaArguments& arguments);
/// Installs the handles' methods.
void setup(LuaPluginAPI& api);

}
