---@meta

---`show` tells the person something and needs no permission. The others exchange messages with other plugins and programs. Permission: `notification`.
---@class app.notification
app.notification = {}

---Shows a message beside the desktop's others. It goes away by itself; to be sure that it is read, use `app.dialog.alert`.
---```lua
---app.notification.show("Photos", "12 files copied") --> true
---```
---@param title string|number
---@param message string|number
---@return boolean isSent `true` also where the desktop shows no messages
---@return Failure? failure
function app.notification.show(title, message) end

---Calls a function whenever somebody posts a message of this name, the plugin itself included. It does so until `unobserve`, or until the plugin is unloaded.
---```lua
---local id = assert(app.notification.observe("com.example.copied", function(name, info)
---    app.log.info(name .. ": " .. info.count)
---end))
---app.notification.post("com.example.copied", { count = 12 }) --> true
---app.notification.unobserve(id) --> true
---```
---@param name string
---@param callback fun(name: string, info: table<string, any>?)
---@return string? id for `unobserve`
---@return Failure? failure also beyond 50 observers of one plugin
function app.notification.observe(name, callback) end

---@param id string
---@return boolean isEnded
---@return Failure? failure
function app.notification.unobserve(id) end

---Ends all observers of the plugin.
---@return true isDone
function app.notification.unobserveAll() end

---Sends a message to everyone who observes its name. Any program can, so put no secrets into it. Scripts send theirs so:
---```sh
---gdbus emit --session --object-path /net/brenlow/Tevolta/pro/Notifications \
---    --signal net.brenlow.Tevolta.pro.Notifications.Posted com.example.copied "''" "''" "'{\"count\":12}'"
---```
---@param name string begin it with the plugin's id, so that it stays yours
---@param info? table<string, any> no list
---@return boolean isSent
---@return Failure? failure
function app.notification.post(name, info) end
