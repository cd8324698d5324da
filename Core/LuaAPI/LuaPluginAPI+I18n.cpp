#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& i18nModule()
{
    static const LuaAPIModule module { .path = "app.i18n" };
    return module;
}
