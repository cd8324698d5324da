---@meta

---Battery and mains. Permission: `power`.
---@class app.power
app.power = {}

---What the battery doesn't tell is `nil`.
---@class app.power.Battery
---@field level? number in percent, with a fraction; `math.floor(level + 0.5)` is what desktops show
---@field currentCapacity? integer what is in it, in mWh, or in percent
---@field maxCapacity? integer what it holds when full, in the same unit
---@field isCharging? boolean
---@field cycleCount? integer how often it was charged
---@field health? number percent of what it held when it was new
---@field temperature? number in degrees Celsius

---```lua
---local battery = app.power.battery()
---if battery and (battery.level or 100) < 20 then app.notification.show("Battery", "Nearly empty") end
---```
---@return app.power.Battery? battery the first; `nil` on a machine without one
function app.power.battery() end

---@return boolean isOnAC `true` also on a machine without a battery
function app.power.isOnAC() end

---@return number minutes that the battery lasts, with a fraction; -1 while that isn't known, -2 on mains
function app.power.timeRemaining() end

---How much the heat slows the machine down.
---@return "nominal"|"fair"|"serious"|"critical"|"unknown" state
function app.power.thermalState() end

---@return number seconds since the machine was started
function app.power.uptime() end

---@class app.power.Event
---@field type "powerSourceChanged"
---@field isOnAC boolean
---@field batteryLevel number in percent, of several batteries the last one's; -1 without any

---Calls a function when the machine is put on mains or taken off, and when a battery's level changes.
---```lua
---local watcher, failure = app.power.watch("powerSourceChanged", function(event)
---    if not event.isOnAC then app.log.info("Battery: " .. event.batteryLevel) end
---end)
---```
---@param event "powerSourceChanged"
---@param callback fun(event: app.power.Event)
---@return app.power.Watcher? watcher
---@return Failure? failure also where the system has no battery service, and beyond 5 watchers of one plugin
function app.power.watch(event, callback) end

---@return true isDone
function app.power.stopAllWatchers() end

---@return { id: string, event: string }[] watchers those of the plugin
function app.power.listWatchers() end

---It lasts until `stop`, or until the plugin is unloaded.
---@class app.power.Watcher
local PowerWatcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function PowerWatcher:stop() end
