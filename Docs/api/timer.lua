---@meta

---Functions that run later, or again and again. Permission: `timer`.
---
---A timer waits while another function of the plugin runs, and stands still while the machine sleeps. A plugin has 100 timers at most; they last until they are stopped or the plugin is unloaded.
---@class app.timer
app.timer = {}

---Calls a function once.
---```lua
---app.timer.after(60, function() app.notification.show("Tea", "It is ready") end)
---```
---@param seconds number at least 0.01
---@param callback fun()
---@return app.timer.Timer? timer
---@return Failure? failure
function app.timer.after(seconds, callback) end

---Calls a function again and again, first after one interval.
---```lua
---local timer = assert(app.timer.start(5, function() app.log.info("Still here") end))
---timer:stop() --> true
---```
---@param seconds number at least 0.1
---@param callback fun()
---@return app.timer.Timer? timer
---@return Failure? failure
function app.timer.start(seconds, callback) end

---Stops all timers of the plugin.
---@return true isDone
function app.timer.stopAll() end

---@class app.timer.Description
---@field id string
---@field type "once"|"repeating"
---@field interval number in seconds, also of one that runs once
---@field repeats boolean
---@field remaining? number seconds that are left, of one that runs once

---@return app.timer.Description[] timers those of the plugin
function app.timer.list() end

---@class app.timer.Timer
local Timer = {}

---@return boolean isStopped
---@return Failure? failure when it has run or was stopped already
function Timer:stop() end
