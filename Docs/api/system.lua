---@meta

---The machine and the person's account. Permission: `system`.
---
---The person is asked before `serialNumber`, `hardwareUUID` and `diskSerial` answer, and before `setLoginItem` changes something.
---@class app.system
app.system = {}

---@return "macOS" name **on every machine**, for plugins that were written for a Mac. `app.shell.execute("uname")` tells the truth
function app.system.osName() end

---@return "14.0.0" version of the functions that plugins find, on every machine
function app.system.osVersion() end

---@return string build the kernel's version, such as `"6.1.0-18-amd64"`
function app.system.osBuild() end

---@return string name
function app.system.hostName() end

---@return string name with which the person logs in
function app.system.userName() end

---@return string name the same where the account has no other
function app.system.fullUserName() end

---A variable of the program's environment.
---```lua
---app.log.info(app.system.env("HOME"))
---```
---@param name string
---@return string? value
---@return Failure? failure
function app.system.env(name) end

---@return table<string, string> variables
function app.system.envAll() end

---Sets a variable **for the whole program**, other plugins and all commands too, until it ends. For one command there is `env` in `app.shell.execute`.
---@param name string
---@param value string
---@return boolean isSet
---@return Failure? failure
function app.system.setEnv(name, value) end

---@return "x86_64" arch
function app.system.arch() end

---@return integer count
function app.system.cpuCount() end

---@class app.system.Space
---@field total integer in bytes
---@field available integer
---@field used integer

---@return app.system.Space memory what the system keeps for faster reading counts as used
function app.system.memory() end

---```lua
---local space = assert(app.system.diskSpace(folder))
---if space.available < 10^9 then app.notification.show("Photos", "The disk is nearly full") end
---```
---@param path? string any on that disk; `"/"` unless given
---@return app.system.Space? space
---@return Failure? failure
function app.system.diskSpace(path) end

---@return string model `""` when the machine doesn't tell
function app.system.deviceModel() end

---@return string? number
---@return Failure? failure on most machines: only root may read it
function app.system.serialNumber() end

---@return string? uuid of the installed system, the same for all its users
---@return Failure? failure
function app.system.hardwareUUID() end

---@param path? string any on that disk; `"/"` unless given
---@return string? serial the UUID of the partition, or its device such as `"/dev/sda1"`
---@return Failure? failure
function app.system.diskSerial(path) end

---@return boolean isLoginItem whether Tevolta Pro starts when the person logs in
function app.system.isLoginItem() end

---Lets Tevolta Pro start when the person logs in, or no longer.
---@param enable boolean
---@return boolean? isSet
---@return Failure? failure
function app.system.setLoginItem(enable) end

---@return string locale the language and country of the desktop, such as `"de_DE"`; not formats that the person has chosen apart from them
function app.system.locale() end

---@return string language that the person prefers, such as `"en"`, `"de"` or `"zh-Hans"`, also where the program speaks another. `app.i18n` picks the plugin's texts
function app.system.language() end

---@return string timezone such as `"Europe/Berlin"`
function app.system.timezone() end

---@return number seconds since the machine was started
function app.system.uptime() end

---@return string uuid a new one each time
function app.system.uuid() end

---@return number seconds since 1970, for `app.date`
function app.system.timestamp() end

---@class app.system.Event
---@field type string the `event` of `watch`
---@field path? string where the disk is or was, with `volumeMount` and `volumeUnmount`
---@field name? string of the disk, with the same two

---Calls a function when something happens to the session.
---```lua
---local watcher = assert(app.system.watch("volumeMount", function(event)
---    app.notification.show("New disk", event.name)
---end))
---watcher:stop() --> true
---```
---@param event
---| "sleep" # the machine is about to fall asleep, and waits a few seconds for the callback
---| "wake"
---| "screenLocked"
---| "screenUnlocked"
---| "volumeMount" # a disk or USB stick can be used
---| "volumeUnmount"
---@param callback fun(event: app.system.Event)
---@return app.system.Watcher? watcher
---@return Failure? failure also beyond 20 watchers of one plugin
function app.system.watch(event, callback) end

---@return true isDone
function app.system.stopAllWatchers() end

---@return { id: string, event: string }[] watchers those of the plugin
function app.system.listWatchers() end

---It lasts until `stop`, or until the plugin is unloaded.
---@class app.system.Watcher
local SystemWatcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function SystemWatcher:stop() end
