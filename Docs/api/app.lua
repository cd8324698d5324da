---@meta

---Everything that a plugin can call, in modules such as `app.file`.
---
---A function that fails raises no error. It answers `nil` or `false`, and a `Failure` behind it:
---```lua
---local size, failure = app.image.size(folder .. "/missing.jpg")
---if failure then app.log.error(failure.message) end
---```
---`assert(app.image.size(photo))` ends the function that runs and shows the message to the person. `pcall` gets the `Failure`, not a text. A failure that is handed on stays the reason: `app.json.parse(app.file.read(path))` fails with that of `read`.
---
---Every function fails when it gets a text that isn't UTF-8 or holds a null character, also inside a table, or a table that is inside itself. One with more than 200 tables inside each other is an error.
---
---A module that names a permission stays closed until `plugin.json` lists it. Calling it then is an error.
---@class app
---@field errors { INVALID_ARGUMENT: string, OPERATION_FAILED: string, PERMISSION_DENIED: string, SYSTEM_PERMISSION_NOT_GRANTED: string } the values of `Failure.code`
app = {}

---@class Failure
---@field code
---| "INVALID_ARGUMENT"
---| "OPERATION_FAILED" # also for most wrong arguments
---| "PERMISSION_DENIED" # the person has refused the permission
---| "SYSTEM_PERMISSION_NOT_GRANTED" # the desktop doesn't allow it
---@field message string

---What the script returns: `local Count = Plugin:extend()` … `return Count`
---
---**Name nothing of your own `new`, `create` or `handlers`**: the program loads the plugin with them.
---@class Plugin
Plugin = {}

---The selection for which an entry was chosen.
---@class Plugin.Context
---@field selectedFiles string[] paths of all that is selected, folders too, in the order of the file manager: Thunar's is the one that is shown. Empty from the panel's menu, and on the empty space of a folder
---@field currentDirectory string the folder that is shown; empty from the panel's menu

---@return Plugin plugin one of your own, to put functions into
function Plugin:extend() end

---Runs when the plugin is loaded: the place for `registerHandler`. Functions that may ask for a permission belong in `onLoad`.
function Plugin:init() end

---Says what an entry of `menus` in `plugin.json` does.
---
---Timers, watchers, tasks and windows call their functions without `self`, so put one around yours: `app.timer.start(5, function() self:check() end)`.
---@param menuId string the entry's `id`
---@param handler fun(self: Plugin, context: Plugin.Context): any what it returns is for `trial-plugin run` alone. Write it with a colon, `function Count:count(context)`: **after a dot, `context` is the plugin**, and its `selectedFiles` are `nil`
function Plugin:registerHandler(menuId, handler) end

---The title of an entry with `"dynamic": true`, asked each time the panel's menu opens. All titles of the menu together have half a second, and what the person hasn't allowed yet counts as refused.
---@param menuId string
---@param context Plugin.Context
---@return string title
function Plugin:getMenuTitle(menuId, context) end

---Runs after loading, which is when the program starts. Timers, watchers, shortcuts and icons in the panel begin here.
---
---**Entries can be chosen also when it has failed**, so let their functions open what they need.
function Plugin:onLoad() end

---Runs before the plugin is switched off, updated or removed. **Not when the program ends**, so keep what matters with `app.settings.set` at once.
function Plugin:onUnload() end

---Runs once after the installation, following `onLoad`. **It isn't repeated when it fails,** say because a permission was refused, so let entries make what they need themselves. After `trial-plugin add` only a program that runs calls it.
function Plugin:onInstall() end

---Runs once after an update, following `onLoad`: the place to bring stored data into a new form. A plugin that is switched off meanwhile hears of it when it is loaded again.
---
---**When it fails it runs again,** before the next entry that is chosen and after the next start. The first entry that is chosen then tells people why instead of doing its work; when they choose one again, it runs on what is stored. So let it fail when a permission is refused, and delete the old data last.
---@param oldVersion string the one that ran last, also after several updates. The same one when it was installed again
function Plugin:onUpdate(oldVersion) end

---Runs before the removal. **It has 5 s, with the time in which a question waits for its answer,** so offer a copy of what people may want to keep in an entry of its own. Try it with “Uninstall” in the plugin manager: after `trial-plugin remove` only a program that runs calls it, and the settings are gone by then.
function Plugin:onUninstall() end

-- What plugin.json says, with its translations. `app.plugin` answers the same.

---@return { id: string, name: string, version: string, author: string, description: string } metadata
function Plugin:getMetadata() end

---@return string id
function Plugin:getId() end

---@return string name
function Plugin:getName() end

---@return string version
function Plugin:getVersion() end

---@return string author `"Anonymous"` when the manifest names none
function Plugin:getAuthor() end

---@return string description
function Plugin:getDescription() end

---@return string path the plugin's folder
function Plugin:getInstallPath() end
