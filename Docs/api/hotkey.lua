---@meta

---Shortcuts that work in every program. Not under Wayland, where `bind` fails. Permission: `hotkey`.
---
---**The window in use gets the keys, too**, so take some that mean nothing there, such as Ctrl + Alt + K. At Super + V many editors write a `v`, and at Ctrl + Alt + V LibreOffice opens its menu “View”, which then gets what is typed. Nothing fires while Caps Lock is on, and Ctrl + Alt + F1 to F12 belong to the system. A press while a question of the plugin waits for its answer only brings that question to the front.
---@class app.hotkey
app.hotkey = {}

---Calls a function whenever the keys are pressed, and again and again while they are held, but not before the last call has ended.
---```lua
---local hotkey = assert(app.hotkey.bind({ "cmd", "shift" }, "k", function()
---    app.notification.show("Keys", "Ctrl + Shift + K")
---end))
---hotkey:unbind() --> true
---```
---@param mods ("cmd"|"ctrl"|"alt"|"shift"|"fn"|"")[] `"cmd"` is Ctrl, and **`"ctrl"` is the Super key**. At least one; `{ "" }` for the key alone. `"fn"` changes nothing with `f1` to `f12`, the arrows, `home`, `end`, `pageup`, `pagedown` and `forwarddelete`, and fails with all other keys
---@param key string as `app.keyboard` names it. Take a letter, a digit or an F key: keyboards of other languages may have no key for signs such as `/` and `[`, and the shortcut then never fires
---@param callback fun()
---@return app.hotkey.Hotkey? hotkey
---@return Failure? failure also beyond 20 shortcuts of one plugin, and when a plugin uses the keys already. Which of two gets them can change with each start of the program, so do the rest of `onLoad` before an `assert` ends it
function app.hotkey.bind(mods, key, callback) end

---Takes all shortcuts of the plugin away.
---@return true isDone
function app.hotkey.unbindAll() end

---@class app.hotkey.Description
---@field id string
---@field key string
---@field mods string[]
---@field enabled boolean

---The plugin's shortcuts.
---```lua
---app.hotkey.bind({ "ctrl" }, "F5", function() end)
---app.hotkey.list()[1].key --> "F5"
---```
---@return app.hotkey.Description[] hotkeys
function app.hotkey.list() end

---A shortcut. It lasts until `unbind`, or until the plugin is unloaded.
---@class app.hotkey.Hotkey
local Hotkey = {}

---@return boolean isUnbound
---@return Failure? failure when it is gone already
function Hotkey:unbind() end

---Lets it fire again after `disable`. When another shortcut has taken the keys meanwhile, both fire.
---@return boolean isEnabled
---@return Failure? failure when it is gone
function Hotkey:enable() end

---Keeps it, but lets it fire no more. Other plugins can take the keys meanwhile.
---@return boolean isDisabled
---@return Failure? failure when it is gone
function Hotkey:disable() end

---@return boolean isEnabled
function Hotkey:enabled() end
