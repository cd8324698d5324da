---@meta

---Property lists, the files in which applications of Apple's systems keep settings. Permission: `plist`.
---
---Both kinds are read, XML and binary; all are written as XML. Dates come as texts, `"2026-12-25T08:00:00Z"`, and bytes as Base64. A text that is written stays a text.
---@class app.plist
app.plist = {}

---```lua
---app.plist.write(folder .. "/a.plist", { name = "Lina" })
---app.plist.read(folder .. "/a.plist") --> { name = "Lina" }
---```
---@param path string
---@return table<string, any>? data
---@return Failure? failure also for a file that holds a list
function app.plist.read(path) end

---Replaces all that the file holds, with its dates and bytes: to change one value, use `setValue`. A new file is made, its folder isn't.
---```lua
---app.plist.write(folder .. "/a.plist", { name = "Lina", sizes = { 1, 2.5 } }) --> true
---```
---@param path string
---@param data table<string, any> no list
---@return boolean isWritten
---@return Failure? failure
function app.plist.write(path, data) end

---One value of a file.
---```lua
---app.plist.write(folder .. "/a.plist", { people = { { name = "Lina" }, { name = "Otto" } } })
---app.plist.getValue(folder .. "/a.plist", { "people", 2, "name" }) --> "Otto"
---```
---@param path string
---@param keyPath string|(string|integer)[] a key, or the keys and positions that lead to the value; positions count from 1. Dots in a key have no meaning
---@return any value `nil` when there is none
---@return Failure? failure
function app.plist.getValue(path, keyPath) end

---Changes one value and keeps the others as they are. The file must exist; tables on the way are made.
---```lua
---app.plist.write(folder .. "/a.plist", { name = "Lina" })
---app.plist.setValue(folder .. "/a.plist", { "sizes", "small" }, 400) --> true
---```
---@param path string
---@param keyPath string|(string|integer)[] the position behind a list's last adds to it
---@param value any `nil` removes it
---@return boolean isSet
---@return Failure? failure
function app.plist.setValue(path, keyPath, value) end

---@param path string
---@param keyPath string|(string|integer)[]
---@return boolean isGone `true` also when there was none
---@return Failure? failure
function app.plist.removeValue(path, keyPath) end

---@param path string
---@param keyPath string|(string|integer)[]
---@return boolean exists
---@return Failure? failure when the file can't be read
function app.plist.hasKey(path, keyPath) end
