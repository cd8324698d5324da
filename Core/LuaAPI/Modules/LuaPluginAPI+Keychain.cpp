#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/Plugins/PluginKeychain.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Devices/SecretStore.h"

namespace {

QString service(const LuaPluginAPI& api) { return keychainService(api.pluginId()); }

/// Logs how it went, without the secret.
template <class Work> LuaResult perform(const QString& task, const QString& key, Work&& work)
{
    try {
        auto result = LuaResult(work());
        Log::debug("[LuaPluginAPI+Keychain] Keychain operation");
        return result;
    } catch (const SecretStoreError& error) {
        Log::error("[LuaPluginAPI+Keychain] Failed to ", task, " key '", key, "': ", error);
        throw;
    }
}

LuaResult set(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [key, value]
        = arguments.all<QString, QString>("Usage: app.keychain.set(key, value)");
    return perform("set", key, [&] {
        SecretStore::shared().set(service(api), key, value);
        return true;
    });
}

LuaResult get(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [key] = arguments.all<QString>("Usage: app.keychain.get(key)");
    return perform("get", key, [&] { return SecretStore::shared().get(service(api), key); });
}

LuaResult remove(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [key] = arguments.all<QString>("Usage: app.keychain.delete(key)");
    return perform("delete", key, [&] {
        SecretStore::shared().remove(service(api), key);
        return true;
    });
}

LuaResult has(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto key = arguments.text(0);
    try {
        return key && SecretStore::shared().has(service(api), *key);
    } catch (const SecretStoreError&) {
        return false;
    }
}

}

const LuaAPIModule& keychainModule()
{
    static const LuaAPIModule module {
        .path = "app.keychain",
        .permission = "keychain",
        .functions = {
            { .name = "set", .handler = set, .failureValue = false },
            { .name = "get", .handler = get },
            { .name = "delete", .handler = remove, .failureValue = false },
            { .name = "has", .handler = has },
        },
    };
    return module;
}
