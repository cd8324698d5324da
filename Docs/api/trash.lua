---@meta

---The trash, from which people can take things back. Permission: `trash`.
---@class app.trash
app.trash = {}

---Moves files and folders into the trash.
---```lua
---local path = assert(app.file.temp { dir = folder })
---assert(app.trash.moveToTrash { path })
---app.path.exists(path) --> false
---```
---@param path string|string[] whole paths, not names; a list has one at least
---@return string|string[]|nil newPath where it lies now; a list for a list, without those that failed
---@return Failure? failure of the first that couldn't be moved. The others are moved all the same
function app.trash.moveToTrash(path) end
