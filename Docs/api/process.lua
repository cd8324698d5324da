---@meta

---Applications that run on the desktop. Commands and services aren't among them: `app.shell` finds those. Permission: `process`.
---@class app.process
app.process = {}

---@class app.process.Process
---@field pid integer
---@field name string
---@field bundleId? string the application's id, as `app.application` takes it
---@field path? string of its entry in the applications menu
---@field executable? string

---@class app.process.Details: app.process.Process
---@field isActive boolean its window is the one in use
---@field isHidden boolean all its windows are minimised
---@field activationPolicy
---| "regular" # with ordinary windows
---| "accessory" # with panels or icons at most
---| "prohibited" # never with windows

---```lua
---for _, process in ipairs(app.process.list()) do app.log.info(process.name) end
---```
---@return app.process.Details[] processes in the order of their start
function app.process.list() end

---@class app.process.Info: app.process.Details
---@field launchDate number seconds since 1970, for `app.date`
---@field isTerminated false
---@field ownsMenuBar boolean the same as `isActive`

---@param pid integer
---@return app.process.Info? info
---@return Failure? failure also for a command or service
function app.process.info(pid) end

---@class app.process.Current
---@field pid integer
---@field name string
---@field arguments string[]
---@field environment table<string, string>
---@field hostName string
---@field userName string
---@field systemUptime number seconds since the machine was started

---About Tevolta Pro itself, in which the plugin runs.
---@return app.process.Current process
function app.process.current() end

---Finds applications whose name or id holds a text; small or capital letters don't matter.
---```lua
---app.process.find("no such program") --> {}
---app.process.find("") --> {}
---```
---@param name string
---@return app.process.Process[]? processes without `executable`
---@return Failure? failure
function app.process.find(name) end

---Finds applications by their program or entry.
---@param path string a part of it is enough: `"/usr/bin/"`. Small and capital letters differ
---@return app.process.Process[]? processes what isn't known is `""`
---@return Failure? failure
function app.process.findByPath(path) end

---```lua
---app.process.isRunning("Mousepad") --> false
---```
---@param name string the whole name or id; small or capital letters don't matter
---@return boolean isRunning
function app.process.isRunning(name) end

---@param name string as for `isRunning`
---@return integer? pid of the first that was started
function app.process.pidOf(name) end

---Asks an application to end, and doesn't wait for it. One with unsaved work may ask the person first.
---@param pid integer
---@return boolean isAsked
---@return Failure? failure also for Tevolta Pro itself, and for most under Wayland, where nobody else can close their windows
function app.process.kill(pid) end

---Does the same to all of one name.
---```lua
---app.process.killByName("no such program") --> 0
---```
---@param name string as for `isRunning`
---@return integer count
---@return Failure? failure as for `kill`
function app.process.killByName(name) end
