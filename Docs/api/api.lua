---@meta

---Which functions this version has. No permission needed.
---@class app.api
app.api = {}

---The version of all functions together, which `minEngineVersion` in `plugin.json` asks for.
---```lua
---app.log.info(app.api.version())
---```
---@return string version such as `"1.3.0"`
function app.api.version() end

---Tells whether the plugin can call a function: this version has it, and `plugin.json` lists its permission.
---```lua
---app.api.available("app.file.read") --> true
---```
---@param name string
---@return boolean isAvailable
function app.api.available(name) end

---The version that brought a function.
---```lua
---app.api.since("app.context.dataDirectory") --> "1.3.0"
---```
---@param name string
---@return string? version `nil` for one that doesn't exist
function app.api.since(name) end
