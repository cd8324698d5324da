#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& notificationModule()
{
    static const LuaAPIModule module { .path = "app.notification" };
    return module;
}

const LuaAPIModule& notificationObserveModule()
{
    static const LuaAPIModule module {
        .path = "app.notification",
        .permission = "notification",
        .gatingPath = "app.notification.observe",
    };
    return module;
}
