---@meta

---What `plugin.json` says, with its translations. No permission needed.
---@class app.plugin
app.plugin = {}

---```lua
---app.log.info(app.plugin.id())
---```
---@return string id
function app.plugin.id() end

---```lua
---app.log.info(app.plugin.name())
---```
---@return string name
function app.plugin.name() end

---```lua
---app.log.info(app.plugin.version())
---```
---@return string version
function app.plugin.version() end

---```lua
---app.log.info(app.plugin.author() or "unknown")
---```
---@return string? author
function app.plugin.author() end

---```lua
---app.log.info(app.plugin.description() or "")
---```
---@return string? description
function app.plugin.description() end

---The plugin's folder, the same as `app.context.pluginDirectory`.
---```lua
---app.log.info(app.plugin.installPath())
---```
---@return string path
function app.plugin.installPath() end

---All of that at once.
---```lua
---app.log.info(app.plugin.metadata().name)
---```
---@return { id: string, name: string, version: string, author: string, description: string } metadata what the manifest lacks is `""`
function app.plugin.metadata() end
