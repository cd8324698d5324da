---@meta

---Hands files and texts on to the services in the file manager's menu "Send To", and by mail. Permission: `share`.
---
---Items are paths, addresses or other texts; one alone needs no table. What exists on the disk counts as a file. **A path where nothing lies is sent as text**, also one with a `~`.
---@class app.share
app.share = {}

---Opens a menu of all services that take the items, where the pointer is. It doesn't wait for the choice.
---```lua
---app.share.show({ photo, text }) --> true
---```
---@param items string|string[]
---@return boolean isShown
---@return Failure? failure
function app.share.show(items) end

---The services that take all the items.
---```lua
---for _, service in ipairs(app.share.services(photo)) do app.log.info(service.title) end
---```
---@param items? string|string[] a text unless given
---@return { name: string, title: string }[] services titles are in the person's language
function app.share.services(items) end

---Starts a service. With `"email"` the person sees a new message, and sends it.
---```lua
---if app.share.services(photo)[1] then app.share.sendTo("email", { photo, "Greetings" }) end
---```
---@param serviceName string the `name` or `title` of one of `services`
---@param items string|string[]
---@return boolean isStarted
---@return Failure? failure also without a mail program
function app.share.sendTo(serviceName, items) end
