---@meta

---Values that stay, also through updates, until the plugin is removed. What people set in the plugin's settings window is among them; nothing tells the plugin of a change there. No permission needed.
---
---They lie in a plain file, which backups copy, so passwords belong into `app.keychain`. Only the values of `password` and `secure` fields of the settings window stay out of backups, in a plain file of their own.
---
---Each `set` writes the whole file anew. **For thousands of values make one table, and set it once.**
---@class app.settings
app.settings = {}

---```lua
---app.settings.set("folders", { "/home/lina", "/tmp" })
---app.settings.get("folders")[2] --> "/tmp"
---```
---@param key string
---@param defaultValue? any the answer when nothing is set, or when the settings can't be read. **The `default` of `plugin.json` doesn't count here**
---@return any value
---@return Failure? failure also beside the default when the disk fails: **don't store** what was made of it
function app.settings.get(key, defaultValue) end

---@param key string
---@param value any a text, number, boolean or table, without functions in it. The keys of a table are texts, or 1, 2, 3 … without a gap. `nil` removes the key
---@return boolean isSet
---@return Failure? failure also that of a function which should have given the value, as in `set("list", app.json.readFile(path))`
function app.settings.set(key, value) end

---@param key string
---@return boolean isGone `true` also when there was none
---@return Failure? failure
function app.settings.remove(key) end

---```lua
---app.settings.has("never set") --> false
---```
---@param key string
---@return boolean isSet
---@return Failure? failure
function app.settings.has(key) end

---Removes all, those of the settings window too.
---@return boolean isDone
---@return Failure? failure
function app.settings.clear() end

---@return table<string, any>? settings
---@return Failure? failure
function app.settings.getAll() end
