#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& ocrModule()
{
    static const LuaAPIModule module { .path = "app.ocr", .permission = "ocr" };
    return module;
}
