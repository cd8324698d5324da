#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextForm.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/SecondsSince1970.h"

namespace {

/// Bytes as Base64, dates as seconds since 1970.
Value forLua(const Value& stored)
{
    return withLeaves(stored, [](const Value& leaf) -> Value {
        if (const auto bytes = leaf.bytes())
            return Base64::text(*bytes);
        if (const auto date = leaf.date())
            return secondsSince1970(*date);
        return leaf;
    });
}

/// Throws for the domains that are no plugin's business.
UserDefaults opened(const QString& domain)
{
    const QStringList refused { "", "NSGlobalDomain", Bundle::main().identifier() };
    if (refused.contains(domain))
        throw AppError("UserDefaults", 1, "Invalid domain: " + domain);
    return UserDefaults(domain);
}

LuaResult read(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [domain, key] = arguments.all<QString, QString>("Missing domain or key argument");
    // Not `value`, which knows of no failure: plugins would store anew what they take for missing.
    return forLua(opened(domain).entries().value(key));
}

LuaResult write(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto domain = arguments.text(0);
    const auto key = arguments.text(1);
    if (!domain || !key || arguments.count() < 3)
        return LuaResult::failure("Missing domain, key, or value argument");
    opened(*domain).store(*key, arguments.valueUnlessFailed(2));
    return true;
}

LuaResult remove(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [domain, key] = arguments.all<QString, QString>("Missing domain or key argument");
    opened(domain).store(key, Value());
    return true;
}

LuaResult readAll(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [domain] = arguments.all<QString>("Missing domain argument");
    return forLua(opened(domain).entries());
}

}

const LuaAPIModule& defaultsModule()
{
    static const LuaAPIModule module {
        .path = "app.defaults",
        .permission = "defaults",
        .functions = {
            { .name = "read", .handler = read },
            { .name = "write", .handler = write, .failureValue = false, .takesFunctions = false },
            { .name = "delete", .handler = remove, .failureValue = false },
            { .name = "readAll", .handler = readAll },
        },
    };
    return module;
}
