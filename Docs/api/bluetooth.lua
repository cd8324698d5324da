---@meta

---Bluetooth devices. Permission: `bluetooth`.
---
---Where the machine has no Bluetooth, each function fails, and the first one that an entry calls tells the person why.
---@class app.bluetooth
app.bluetooth = {}

---```lua
---if app.bluetooth.isEnabled() then app.log.info("Bluetooth is on") end
---```
---@return boolean? isEnabled `false` while it is switched off
---@return Failure? failure
function app.bluetooth.isEnabled() end

---The devices that the machine knows.
---```lua
---for _, device in ipairs(app.bluetooth.pairedDevices() or {}) do app.log.info(device.name) end
---```
---@return { name: string, address: string, isConnected: boolean }[]? devices
---@return Failure? failure
function app.bluetooth.pairedDevices() end

---```lua
---for _, device in ipairs(app.bluetooth.connectedDevices() or {}) do app.log.info(device.name) end
---```
---@return { name: string, address: string }[]? devices
---@return Failure? failure
function app.bluetooth.connectedDevices() end

---@class app.bluetooth.Event
---@field type "deviceConnected"|"deviceDisconnected"
---@field name string
---@field address string

---Calls a function each time a device connects, or each time one disconnects.
---```lua
---local watcher = assert(app.bluetooth.watch("deviceConnected", function(event)
---    app.log.info(event.name)
---end))
---watcher:stop() --> true
---```
---@param event "deviceConnected"|"deviceDisconnected"
---@param callback fun(event: app.bluetooth.Event)
---@return app.bluetooth.Watcher? watcher
---@return Failure? failure also beyond 10 watchers of one plugin
function app.bluetooth.watch(event, callback) end

---@return true? isDone
---@return Failure? failure
function app.bluetooth.stopAllWatchers() end

---@return { id: string, event: string }[]? watchers those of the plugin
---@return Failure? failure
function app.bluetooth.listWatchers() end

---It lasts until `stop`, or until the plugin is unloaded.
---@class app.bluetooth.Watcher
local BluetoothWatcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function BluetoothWatcher:stop() end
