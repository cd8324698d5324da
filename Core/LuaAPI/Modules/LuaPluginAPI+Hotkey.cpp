#include "Core/Data/Notifications.h"
#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/Plugins/PluginConsentQuestion.h"
#include "Core/UI/GlobalHotkeys.h"
#include "Platform/Base/Values/KeyNames.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <atomic>

namespace {

const auto logTag = QStringLiteral("[LuaPluginAPI+Hotkey]");

/// What a plugin has bound; its end unbinds it.
struct Hotkey {
    LuaFunction callback;
    // As the plugin wrote them.
    QString key;
    QStringList modifiers;
    /// Written on the plugin's queue, read on the main thread.
    std::atomic<bool> isEnabled = true;
    /// Calls that wait or run.
    std::atomic<int> calls = 0;
    DisposeBag registration {};
};

HandleRegistry<Hotkey>& hotkeys()
{
    static auto* registry = new HandleRegistry<Hotkey>({
        .type = "Hotkey",
        .idKey = "__hotkey_id",
        .stopFunction = "__hotkey_unbind",
        .method = "unbind",
        .limit = 20,
        .limitMessage = "Maximum hotkey limit reached (20)",
        .notFoundMessage = "Hotkey not found: ",
        .logTag = logTag,
        .started = {},
        .stopped = "Unbound hotkey ",
        .cleanedUp = "Cleanup unbound hotkey ",
        .plural = "hotkeys",
    });
    return *registry;
}

void fire(const HandleAddress& address, const std::weak_ptr<LuaPluginAPI>& plugin, bool isRepeated)
{
    const auto hotkey = hotkeys().find(address.plugin, address.id);
    const auto api = plugin.lock();
    if (!hotkey || !hotkey->isEnabled || !api)
        return;
    // Else the calls would go on long after the keys were let go.
    if (isRepeated && hotkey->calls > 0)
        return;
    ++hotkey->calls;
    const auto work = std::make_shared<PluginWork>(api->dialogs(), api->currentPlugin());
    const auto failed = [id = address.id, plugin, work](const LuaError& error) {
        Log::error(logTag, " Callback error for ", id, ": ", error);
        if (const auto api = plugin.lock())
            api->showFailure(error);
    };
    api->postForUser([=] { hotkeys().call(address, {}, failed); });
    address.queue->post([weak = std::weak_ptr(hotkey)] {
        if (const auto hotkey = weak.lock())
            --hotkey->calls;
    });
}

Disposable observePresses(const HandleAddress& address, LuaPluginAPI& api)
{
    const auto pressed = [address, pluginId = api.pluginId(), dialogs = api.dialogs(),
                             plugin = api.weak_from_this()](const Notification& notification) {
        const auto& press = notification.info;
        if (press["hotkeyId"].text() != address.id || press["pluginId"].text() != pluginId)
            return;
        // Else its work would begin after the answer, when nobody expects it any more.
        if (!dialogs->bringToFront() && !bringPluginConsentToFront(pluginId))
            fire(address, plugin, press["isRepeated"].boolean().value_or(false));
    };
    return DistributedNotificationCenter::shared().observe(Notifications::hotkeyFired, pressed);
}

LuaResult bind(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.count() < 3)
        return LuaResult::failure("Usage: app.hotkey.bind(mods, key, callback)");
    const auto modifiers = arguments.texts(0);
    if (!modifiers)
        return LuaResult::failure("First argument must be a table of modifiers");
    const auto key = arguments.text(1);
    if (!key || key->isEmpty())
        return LuaResult::failure("Second argument must be a key string");
    if (!KeyNames::key(*key))
        return LuaResult::failure("Unknown key: " + *key);
    const auto callback = arguments.function(2);
    if (!callback)
        return LuaResult::failure("Third argument must be a function");
    if (hotkeys().isFull(api))
        return hotkeys().limitFailure();
    if (!api.currentPlugin())
        return LuaResult::failure("No plugin context");

    const auto id = GlobalHotkeys::shared().add(*key, *modifiers, api.pluginId());
    // It may have lost the others meanwhile.
    if (api.engine().isAskedToEnd()) {
        GlobalHotkeys::shared().remove(id);
        return LuaResult::failure("The plugin is being unloaded");
    }
    const HandleAddress address { api.number(), id, api.queue() };
    const auto hotkey = std::make_shared<Hotkey>(*callback, *key, *modifiers);
    hotkey->registration.insert(Disposable([id] { GlobalHotkeys::shared().remove(id); }));
    hotkey->registration.insert(observePresses(address, api));
    Log::debug(logTag, " Registered hotkey ", id, ": ", modifiers->join('+'), "+", *key);
    return hotkeys().add(address, hotkey);
}

LuaResult list(LuaPluginAPI& api, const LuaArguments&)
{
    return hotkeys().list(api, [](const QString& id, const Hotkey& hotkey) {
        return Value::dictionary({
            { "id", id },
            { "key", hotkey.key },
            { "mods", hotkey.modifiers },
            { "enabled", hotkey.isEnabled.load() },
        });
    });
}

LuaResult setEnabled(LuaPluginAPI& api, const LuaArguments& arguments, bool isEnabled)
{
    const auto [id] = arguments.all<QString>("Invalid arguments");
    const auto hotkey = hotkeys().find(api.number(), id);
    if (!hotkey)
        return LuaResult::failure("Hotkey not found: " + id);
    hotkey->isEnabled = isEnabled;
    if (!GlobalHotkeys::shared().setEnabled(id, isEnabled))
        return LuaResult::failure("Hotkey not found: " + id);
    return true;
}

LuaResult enable(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return setEnabled(api, arguments, true);
}

LuaResult disable(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return setEnabled(api, arguments, false);
}

LuaResult enabled(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto hotkey = hotkeys().find(api.number(), arguments.text(0).value_or(QString()));
    return hotkey && hotkey->isEnabled;
}

void setup(LuaPluginAPI& api)
{
    hotkeys().install(api);
    api.registerHiddenFunctions({
        { .name = "__hotkey_enable", .handler = enable, .failureValue = false },
        { .name = "__hotkey_disable", .handler = disable, .failureValue = false },
        { .name = "__hotkey_enabled", .handler = enabled },
    });
    api.engine().execute(R"lua(
        local methods = __HotkeyMT.__index
        function methods.enable(self) return __hotkey_enable(self.__hotkey_id) end
        function methods.disable(self) return __hotkey_disable(self.__hotkey_id) end
        function methods.enabled(self) return __hotkey_enabled(self.__hotkey_id) end
    )lua");
}

}

const LuaAPIModule& hotkeyModule()
{
    static const LuaAPIModule module {
        .path = "app.hotkey",
        .permission = "hotkey",
        .functions = {
            { .name = "bind", .handler = bind },
            hotkeys().stopAllFunction("unbindAll"),
            { .name = "list", .handler = list },
        },
        .setup = setup,
    };
    return module;
}
