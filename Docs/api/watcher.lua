---@meta

---Tells of changes to files and folders. Permission: `watcher`.
---@class app.watcher
app.watcher = {}

---@class app.watcher.Event
---@field path string
---@field flags ("created"|"removed"|"modified"|"renamed"|"metadata")[] all that has happened to it in half a second. **What is moved or renamed has two events**, one for its old path and one for the new, as far as they lie in the watched folder: `app.path.exists` tells them apart. **A new file may only be `"renamed"`**: browsers and copies write under another name first. `"metadata"` are rights, owner and dates

---Calls a function when a file changes, or anything in a folder and those below it. **A file that is still being written has events, too**: read it when its size stays the same. Firefox even begins with an empty one, which the download replaces at its end. **What lies in a moved folder has no events**: look through a folder that has arrived, for example with `app.file.find`. **Of a network disk it hears only what this machine changes:** a timer can look there for what others do.
---```lua
---local watcher = assert(app.watcher.watch(folder, function(event)
---    app.log.info(event.path .. ": " .. table.concat(event.flags, ", "))
---end))
---watcher:stop() --> true
---```
---@param path string a link tells of the file or folder that it leads to
---@param callback fun(event: app.watcher.Event) its errors stand only in the plugin's log, unless it has asked the person something or opened a progress panel
---@return app.watcher.Watcher? watcher
---@return Failure? failure also when the folder can't be read, or there is too much in it for the system, and beyond 50 watchers of one plugin
function app.watcher.watch(path, callback) end

---@return true isDone
function app.watcher.stopAll() end

---@return { id: string, path: string }[] watchers those of the plugin
function app.watcher.list() end

---It lasts until `stop`, or until the plugin is unloaded. What is deleted and made again is watched again, **but not when the folder around it goes, too**, as with a disk that is taken out: start anew at `volumeMount` of `app.system.watch`.
---@class app.watcher.Watcher
local Watcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function Watcher:stop() end
