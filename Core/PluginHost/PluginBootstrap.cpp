/*
 * Sets up the Lua state for one plugin and starts its main script. `run` first defines the base
 * class and the functions that the host calls, then the globals for folder and metadata, and at
 * last runs the script, whose instance ends up in `_PluginInstance`. The order counts, since the
 * script extends `Plugin` and reads those globals while it loads. The host functions work on that
 * one instance, so handlers and titles can be asked for after `run` has succeeded. Values get into
 * the Lua source through `literal`.
 */
#include "Core/PluginHost/PluginBootstrap.h"

#include "Core/Lua/KeptNames.h"
#include "Core/Lua/LuaEngine.h"

namespace {

// Lookups go from the instance to the plugin's class and from there to `Plugin`, so a plugin
// overrides a method by defining its own. `extend` keeps the metadata in `_config`, and `create`
// hands it to `new`. There `handlers` is set before `init` is called, which is why
// `registerHandler` works inside `init` but raises an error on the class. Registering a menu id
// twice keeps the later function. The getters ask `app.plugin` and not `_metadata`, and have a
// default for each value that is nil.
const auto baseClass = QStringLiteral(R"lua(-- Tevolta Plugin Base Class
Plugin = {}
Plugin.__index = Plugin

function Plugin:new(config)
    local instance = setmetatable({}, { __index = self })
    instance._metadata = {
        id = config.id or "unknown",
        name = config.name or "Unnamed Plugin",
        version = config.version or "1.0.0",
        author = config.author or "Anonymous",
        description = config.description or "",
    }
    instance._installPath = _PLUGIN_DIR or ""
    instance.handlers = {}
    if instance.init then
        instance:init()
    end
    return instance
end

function Plugin:extend()
    if self == nil then
        error("'extend' needs a colon before it, not a dot", 2)
    end
    local class = setmetatable({}, { __index = self })
    class._config = _PLUGIN_METADATA or {}
    return class
end

function Plugin:create()
    return self:new(self._config or {})
end

-- Plugins register their handlers here.
function Plugin:init()
end

function Plugin:getMetadata() return app.plugin.metadata() or {} end
function Plugin:getId() return app.plugin.id() or "unknown" end
function Plugin:getName() return app.plugin.name() or "Unnamed Plugin" end
function Plugin:getVersion() return app.plugin.version() or "1.0.0" end
function Plugin:getAuthor() return app.plugin.author() or "Anonymous" end
function Plugin:getDescription() return app.plugin.description() or "" end
function Plugin:getInstallPath() return app.plugin.installPath() or "" end

function Plugin:registerHandler(menuId, handler)
    if type(self) ~= "table" then
        app.log.error("'registerHandler' needs a colon before it, not a dot")
        return
    end
    -- The class has none, only what is made of it.
    if not self.handlers then
        error("'registerHandler' has to be called in the plugin's function 'init'", 2)
    end
    if type(handler) ~= "function" then
        app.log.error("Handler must be a function for menu: " .. tostring(menuId))
        return
    end
    if debug.getlocal(handler, 1) == "context" then
        app.log.warn("The function of “" .. tostring(menuId)
            .. "” gets 'self' before 'context': it needs a colon before its name, not a dot")
    end
    self.handlers[menuId] = handler
end

-- Only warns, so that older plugins which call it still load.
function Plugin:registerVisibility(menuId, checkFunc)
    app.log.warn("registerVisibility 已移除（menu: " .. tostring(menuId)
        .. "）——请改用 plugin.json 的 showOnFiles / fileMatchPatterns 等声明式字段")
end

function Plugin:onLoad()
    app.log.info(string.format("[%s] Plugin loaded (v%s)", self:getName(), self:getVersion()))
end

function Plugin:onUnload()
    app.log.info(string.format("[%s] Plugin unloaded", self:getName()))
end

function Plugin:onInstall()
    app.log.info(string.format("[%s] Plugin installed", self:getName()))
end

function Plugin:onUpdate(oldVersion)
    app.log.info(string.format("[%s] Plugin updated from %s to %s", self:getName(), oldVersion,
        self:getVersion()))
end

function Plugin:onUninstall()
    app.log.info(string.format("[%s] Plugin will be uninstalled", self:getName()))
end
)lua");

// `__callHandler` passes the instance first and the context second, which is why `registerHandler`
// warns about a function whose first parameter is called "context". The context is built for each
// call, so it has the selection of that moment. Level 0 in `error` keeps Lua from putting a
// position before the message, and `isMissingEntry` relies on that. `__callLifecycle` does nothing
// without an instance or the method, while the others need an instance.
const auto hostFunctions = QStringLiteral(R"lua(
local function context()
    return {
        selectedFiles = app.context.selectedFiles(),
        currentDirectory = app.context.currentDirectory(),
    }
end

function __callHandler(menuId)
    local handler = _PluginInstance.handlers and _PluginInstance.handlers[menuId]
    if not handler then
        error("No handler registered for menu: " .. tostring(menuId), 0)
    end
    return handler(_PluginInstance, context())
end

function __getMenuTitle(menuId)
    if type(_PluginInstance.getMenuTitle) ~= "function" then
        return nil
    end
    return _PluginInstance:getMenuTitle(menuId, context())
end

function __hasMethod(name)
    return type(_PluginInstance[name]) == "function"
end

function __callLifecycle(method, ...)
    if _PluginInstance and type(_PluginInstance[method]) == "function" then
        return _PluginInstance[method](_PluginInstance, ...)
    end
end
)lua");

}

bool PluginBootstrap::isMissingEntry(const QString& failure)
{
    // Has to agree with the message in `__callHandler`. "No handler registered for menu: resize"
    // matches, but the same text after a position such as "main.lua:3: " wouldn't.
    return failure.startsWith("No handler registered for menu: ");
}

QString PluginBootstrap::literal(const QString& text)
{
    QString literal = "\"";
    for (const auto character : text) {
        const auto code = character.unicode();
        // Lua reads up to three decimal digits after a backslash, so the code is padded to three.
        // A line break before "1" becomes \0101 and is read as those two characters. Unpadded it
        // would be \101, which is the letter "e". A quotation mark becomes \034 and a backslash
        // \092.
        if (code < 0x20 || code == 0x7f || character == '"' || character == '\\')
            literal += '\\' + QString::number(code).rightJustified(3, '0');
        else
            literal += character;
    }
    return literal + '"';
}

void PluginBootstrap::run(LuaEngine& engine) const
{
    // Scripts also call an application `app`.
    const auto ownNames = keptNames + QStringLiteral("local app = app ");
    // Locals last for one chunk, so each of the two gets the names anew. The functions defined in
    // a chunk hold on to them, and a script that later assigns its own global `app` doesn't change
    // what they call.
    engine.execute(ownNames + baseClass);
    engine.execute(ownNames + hostFunctions);
    // Comes before the search path, which is built from it, and before the script, because
    // `Plugin:new` copies it into the instance.
    engine.execute("_PLUGIN_DIR = " + literal(folder));
    // Replaces the default search path. With the folder "/p/demo", `require("util")` looks for
    // "/p/demo/util.lua" and then for "/p/demo/util/init.lua".
    engine.execute("package.path = _PLUGIN_DIR .. '/?.lua;' .. _PLUGIN_DIR .. '/?/init.lua'");
    // No native modules: they would run outside all limits.
    engine.execute("package.cpath = ''");
    // `Plugin:extend` reads this table while the main script runs, so it has to be there by then.
    // As each value goes through `literal`, a quotation mark in a name stays part of the name.
    engine.execute("_PLUGIN_METADATA = { id = " + literal(id) + ", name = " + literal(name)
        + ", version = " + literal(version) + ", author = " + literal(author)
        + ", description = " + literal(description) + " }");
    // An error while the script itself loads passes straight on, but `create` runs in `pcall` so
    // that its failure can be explained. If the class has its own `create` or `new`, the likely
    // cause is that clash of names, and the message says so with the original error added. With
    // the inherited pair a success gives a table, so the last branch passes on a real failure,
    // such as one raised in `init`.
    engine.execute(
        QString(keptNames) + "local _PluginClass = dofile(" + literal(mainScript) + R"lua()
        if type(_PluginClass) ~= "table" then
            error("The script doesn't return its plugin, as in 'return MyPlugin'", 0)
        elseif not _PluginClass.create then
            error("What the script returns has to begin as 'local MyPlugin = Plugin:extend()'", 0)
        end
        local isMade, result = pcall(_PluginClass.create, _PluginClass)
        if isMade and type(result) == "table" then
            _PluginInstance = result
        elseif _PluginClass.create ~= Plugin.create or _PluginClass.new ~= Plugin.new then
            error("Functions called 'create' and 'new' load the plugin. Give yours another name"
                .. (isMade and "" or ": " .. tostring(result)), 0)
        else
            error(result, 0)
        end
    )lua");
}
