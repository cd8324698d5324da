---@meta

---Keeps the machine awake while nobody uses it. Permission: `wakelock`.
---@class app.wakelock
app.wakelock = {}

---@class app.wakelock.Options
---@field type?
---| "idle" # the machine; unless given
---| "system" # the same
---| "display" # the screen stays on, too
---@field reason? string what the desktop tells people who ask why
---@field duration? number seconds until it ends by itself; without one it lasts until `release`

---```lua
---local lock = assert(app.wakelock.preventSleep { type = "display", duration = 3600 })
---lock:release() --> true
---```
---@param options? app.wakelock.Options
---@return app.wakelock.Lock? lock
---@return Failure? failure where the system has nothing that could be asked
function app.wakelock.preventSleep(options) end

---@return true isDone
function app.wakelock.releaseAll() end

---@return { id: string, type: string, reason: string, createdAt: string }[] locks those of the plugin; times are such as `"2026-12-24T18:00:00Z"`
function app.wakelock.list() end

---It ends with `release`, when the function or the task of `app.thread` that has taken it fails, or when the plugin is unloaded.
---@class app.wakelock.Lock
local Wakelock = {}

---@return boolean isReleased
---@return Failure? failure when it has ended already
function Wakelock:release() end
