#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& pdfModule()
{
    static const LuaAPIModule module { .path = "app.pdf", .permission = "pdf" };
    return module;
}
