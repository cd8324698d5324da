---@meta

---Values that several plugins share, and that stay. Permission: `defaults`.
---
---Each lies under a `key` in a `domain`, which is any name that the plugins agree on, such as `"com.example.photos"`. Tevolta Pro's own domain is closed, and those of other programs aren't here. What one plugin alone needs belongs to `app.settings`: **no backup holds the values here**, and they stay when their plugins have gone.
---@class app.defaults
app.defaults = {}

---```lua
---app.defaults.write("com.example.photos", "sizes", { 400, 1600 })
---app.defaults.read("com.example.photos", "sizes") --> { 400, 1600 }
---```
---@param domain string
---@param key string
---@return any value `nil` when there is none
---@return Failure? failure
function app.defaults.read(domain, key) end

---```lua
---app.defaults.write("com.example.photos", "last", photo) --> true
---```
---@param domain string
---@param key string
---@param value string|number|boolean|table|nil a list, or a table by names. `nil` removes what is there
---@return boolean isWritten
---@return Failure? failure
function app.defaults.write(domain, key, value) end

---```lua
---app.defaults.delete("com.example.photos", "last") --> true
---```
---@param domain string
---@param key string
---@return boolean isDeleted also when there was none
---@return Failure? failure
function app.defaults.delete(domain, key) end

---```lua
---for key, value in pairs(app.defaults.readAll("com.example.photos")) do app.log.info { key, value } end
---```
---@param domain string
---@return table<string, any>? values
---@return Failure? failure
function app.defaults.readAll(domain) end
