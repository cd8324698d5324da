---@meta

---The program's icon in docks, with a badge where the dock shows one. Permission: `dock`.
---@class app.dock
app.dock = {}

---Puts a badge on the icon, in place of an earlier one, also of another plugin. It goes with the plugin.
---```lua
---app.dock.setBadge(3) --> true
---```
---@param text string|number docks show whole numbers only; `""` takes the badge away
---@return boolean isSet
---@return Failure? failure
function app.dock.setBadge(text) end

---```lua
---app.dock.setBadge(3)
---app.dock.getBadge() --> "3"
---```
---@return string text `""` without a badge
function app.dock.getBadge() end

---```lua
---app.dock.removeBadge() --> true
---```
---@return true isRemoved
function app.dock.removeBadge() end

---Asks for the person's attention: the icon moves, or the window's button in the panel blinks. While the program is in use nothing is to be seen.
---```lua
---local request = app.dock.bounce("critical")
---app.dock.cancelBounce(request) --> true
---```
---@param type?
---| "informational" # for a second; unless given, and for any other word
---| "critical" # until the person turns to the program
---@return integer requestId
function app.dock.bounce(type) end

---@param requestId integer from `bounce`
---@return boolean isCancelled `true` also for one that has ended
---@return Failure? failure
function app.dock.cancelBounce(requestId) end
