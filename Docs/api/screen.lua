---@meta

---Displays: their sizes, pictures of them, light and dark. Permission: `screen`.
---
---Lengths are pixels. On a display that enlarges everything they are the enlarged ones, but in the pictures that `capture` writes.
---@class app.screen
app.screen = {}

---@class app.screen.Display
---@field id integer stays the same for a display at the same plug
---@field name string
---@field width integer
---@field height integer
---@field scaleFactor number 2 where everything is twice as large
---@field isMain boolean it shows the window in use
---@field isBuiltIn boolean

---```lua
---for _, display in ipairs(app.screen.list()) do app.log.info(display.name .. ": " .. display.width) end
---```
---@return app.screen.Display[] displays
function app.screen.list() end

---The display that shows the window in use, else the first.
---@return { id: integer, name: string, width: integer, height: integer, scaleFactor: number }? display
function app.screen.mainScreen() end

---@return boolean isDark what the desktop is set to; `false` also where it doesn't say
function app.screen.isDarkMode() end

---Sets the whole desktop to dark or light.
---```lua
---app.screen.setDarkMode(true) --> true
---```
---@param dark boolean
---@return boolean isSet
---@return Failure? failure also where the desktop's theme has only one of both forms
function app.screen.setDarkMode(dark) end

---@return number? brightness from 0 to 1; `nil` unless a display is built in
function app.screen.brightness() end

---@param level number from 0 to 1
---@return boolean isSet
---@return Failure? failure unless a display is built in that takes it
function app.screen.setBrightness(level) end

---The colour of the desktop's buttons and marks, by its nearest name.
---@return "red"|"orange"|"yellow"|"green"|"blue"|"purple"|"pink"|"graphite" name `"blue"` also where the desktop has no such colour
function app.screen.accentColor() end

---@class app.screen.CaptureOptions
---@field displayId? integer from `list`; the first display unless given

---Writes a picture of all that a display shows.
---```lua
---app.screen.capture(folder .. "/screen.png") --> true
---```
---@param path string one with `~` isn't expanded. An existing file is replaced; the ending names the format as in `app.image`
---@param options? app.screen.CaptureOptions
---@return boolean isWritten
---@return Failure? failure also under Wayland
function app.screen.capture(path, options) end

---Lets the person pick a colour from the screen, and waits for a minute.
---```lua
---local color = app.screen.colorPicker()
---if color then app.clipboard.setText(color.hex) end
---```
---@return { hex: string, r: integer, g: integer, b: integer, a: number }? color `hex` is such as `"#FFCC00"`; `nil` after Escape
---@return Failure? failure after that minute, and under Wayland
function app.screen.colorPicker() end

---@class app.screen.Event
---@field type "darkModeChanged"|"displayChanged"
---@field isDarkMode? boolean of the first
---@field displays? { id: integer, name: string, width: integer, height: integer }[] of the second: all that there are now

---Calls a function when the desktop turns dark or light, or when a display is plugged in, removed or set to another size.
---```lua
---local watcher = assert(app.screen.watch("darkModeChanged", function(event)
---    app.log.info(event.isDarkMode and "dark" or "light")
---end))
---watcher:stop() --> true
---```
---@param event "darkModeChanged"|"displayChanged"
---@param callback fun(event: app.screen.Event)
---@return app.screen.Watcher? watcher
---@return Failure? failure also beyond 10 watchers of one plugin
function app.screen.watch(event, callback) end

---@return true isDone
function app.screen.stopAllWatchers() end

---@return { id: string, event: string }[] watchers those of the plugin
function app.screen.listWatchers() end

---It lasts until `stop`, or until the plugin is unloaded.
---@class app.screen.Watcher
local ScreenWatcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function ScreenWatcher:stop() end
