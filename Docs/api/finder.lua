---@meta

---Opens files and shows them in the file manager. Permission: `finder`.
---
---None of these functions waits for the other program; `app.application.launch` does. A path with `~` isn't expanded.
---@class app.finder
app.finder = {}

---Opens a file or folder as a double click does. For web pages there is `app.application.open`.
---```lua
---app.finder.open(text) --> true
---```
---@param path string
---@return boolean isOpened
---@return Failure? failure also when no application is meant for such files
function app.finder.open(path) end

---```lua
---app.finder.openWith(text, "Mousepad") --> true
---```
---@param path string
---@param appName string as menus show it, in small or capital letters, or the id that `app.application` answers: `"org.xfce.mousepad"`
---@return boolean isOpened
---@return Failure? failure
function app.finder.openWith(path, appName) end

---Opens the folder of a file in the file manager, with the file selected.
---```lua
---app.finder.select(text) --> true
---```
---@param path string
---@return boolean isFound whether there is such a file
---@return Failure? failure
function app.finder.select(path) end

---The same as `select`.
---@param path string
---@return boolean isFound
---@return Failure? failure
function app.finder.reveal(path) end
