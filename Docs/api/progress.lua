---@meta

---A panel with a bar that shows how far the work has come. No permission needed.
---@class app.progress
app.progress = {}

---@class app.progress.CreateOptions
---@field title string of the window
---@field message? string one line above the bar
---@field indeterminate? boolean the bar moves by itself until the first `update`; `true` unless given
---@field cancellable? boolean shows a Cancel button; `false` unless given
---@field onCancel? fun() runs after the function that has learned of the cancel from `isCancelled`, **not by itself**

---Shows a panel. Close it at the end, also before an early `return`: only an error closes it by itself, and some seconds after the function one that no variable holds any more. Until then people are asked before they quit the program, or update or switch off the plugin. Where `app.thread` does the work, open it in that task: one from elsewhere stays when the task fails before it has used it, and until the other tasks have ended.
---```lua
---local panel = app.progress.create { title = "Photos", cancellable = true }
---local paths = { photo, text }
---for number, path in ipairs(paths) do
---    if panel:isCancelled() then return end
---    panel:update(100 * number / #paths, app.path.basename(path))
---end
---panel:close()
---```
---@param options app.progress.CreateOptions
---@return app.progress.Panel? panel
---@return Failure? failure without a title
function app.progress.create(options) end

---An open panel. Its functions do nothing once it is closed.
---@class app.progress.Panel
local ProgressHandle = {}

---@param value number from 0 to 100
---@param message? string|number the old one stays unless given
function ProgressHandle:update(value, message) end

---@param message string|number
function ProgressHandle:setMessage(message) end

function ProgressHandle:close() end

---Ask it between the steps of the work: nothing else tells of the cancel. **The panel closes at once, and the work goes on behind it until the plugin asks,** so make the steps short. **Return, not `break`,** or what follows the loop takes half of the files for all. An error of a task that has got `true` stands only in the plugin's log.
---@return boolean isCancelled `true` also after `close`, so ask before
function ProgressHandle:isCancelled() end
