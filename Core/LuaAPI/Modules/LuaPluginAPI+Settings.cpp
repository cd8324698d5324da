#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginSettings.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"

namespace {

/// Does something with the plugin's settings. The task completes the log's sentences, such as
/// "set setting".
template <class Work>
LuaResult withSettings(LuaPluginAPI& api, const QString& task, const QString& failure, Work&& work)
{
    if (!api.currentPlugin()) {
        Log::error("[LuaPluginAPI] No current plugin, cannot ", task);
        return LuaResult::failure("No active plugin");
    }
    try {
        auto settings = api.currentPlugin()->settings();
        return work(settings);
    } catch (const std::exception& error) {
        Log::error("[LuaPluginAPI] Failed to ", task, ": ", error);
        return LuaResult::failure(failure + errorText(error));
    }
}

LuaResult missingKey() { return LuaResult::failure("Missing key argument"); }

LuaResult get(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto key = arguments.text(0);
    if (!key)
        return missingKey();
    const auto& defaultValue = arguments.value(1);
    LuaResult result(defaultValue);
    withSettings(api, "get setting", {}, [&](PluginSettings& settings) {
        try {
            result = settings.value(*key).value_or(defaultValue);
        } catch (const FileError& error) {
            // The disk may answer again when the plugin stores what it has made of the default.
            result = LuaResult::failure(
                error.text(), LuaErrorCode::OperationFailed, /*failureValue*/ defaultValue);
            throw;
        }
        return LuaResult(true);
    });
    return result;
}

LuaResult set(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto key = arguments.text(0);
    if (!key || arguments.count() < 2)
        return missingKey();
    const auto& value = arguments.valueUnlessFailed(1);
    return withSettings(
        api, "set setting", "Failed to set setting: ", [&](PluginSettings& settings) {
            settings.setValue(value.isNull() ? std::nullopt : std::optional(value), *key);
            return LuaResult(true);
        });
}

LuaResult remove(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto key = arguments.text(0);
    if (!key)
        return missingKey();
    return withSettings(
        api, "remove setting", "Failed to remove setting: ", [&](PluginSettings& settings) {
            settings.setValue(std::nullopt, *key);
            return LuaResult(true);
        });
}

LuaResult has(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto key = arguments.text(0);
    if (!key)
        return missingKey();
    return withSettings(api, "check setting", "Failed to check setting: ",
        [&](PluginSettings& settings) { return LuaResult(settings.value(*key).has_value()); });
}

LuaResult clear(LuaPluginAPI& api, const LuaArguments&)
{
    return withSettings(
        api, "clear settings", "Failed to clear settings: ", [](PluginSettings& settings) {
            settings.removeAll();
            return LuaResult(true);
        });
}

LuaResult getAll(LuaPluginAPI& api, const LuaArguments&)
{
    return withSettings(api, "get all settings", "Failed to load settings: ",
        [](PluginSettings& settings) { return LuaResult(settings.loadAll()); });
}

}

const LuaAPIModule& settingsModule()
{
    static const LuaAPIModule module {
        .path = "app.settings",
        .functions = {
            { .name = "get", .handler = get },
            { .name = "set", .handler = set, .failureValue = false, .takesFunctions = false },
            { .name = "remove", .handler = remove, .failureValue = false },
            { .name = "has", .handler = has, .failureValue = false },
            { .name = "clear", .handler = clear, .failureValue = false },
            { .name = "getAll", .handler = getAll },
        },
    };
    return module;
}
