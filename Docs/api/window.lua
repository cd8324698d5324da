---@meta

---The windows of all programs. Not under Wayland. Permission: `window`.
---
---Lengths are pixels, and places count from the upper left corner of the first screen. On a screen that enlarges everything they are the enlarged ones. A minimised window can't be moved or resized until `focus` has brought it back, and one in full screen not before its user leaves that.
---@class app.window
app.window = {}

---@class app.window.Window
---@field app string the program's name
---@field bundleId string as in `app.application`
---@field title string
---@field x integer
---@field y integer
---@field width integer
---@field height integer
---@field isMinimized boolean
---@field isFullscreen boolean
---@field pid? integer the program's process; `focused` doesn't tell it

---Which window is meant: what `list` or `focused` has answered, as long as that window is open and whatever its title is now; or a part of its title, or a table with what is known of it. Small and capital letters don't matter there, and **the first that fits is taken**.
---
---A window that was closed is never found by its answer. To place those of a layout that is kept for another day, pass only `{ app = window.app, title = window.title }`.
---@alias app.window.Designator string|{ pid?: integer, app?: string, title?: string }

---@class app.window.ListOptions
---@field app? string part of the program's name

---All ordinary windows, each program's from front to back.
---```lua
---for _, window in ipairs(app.window.list()) do app.log.info(window.app .. ": " .. window.title) end
---```
---@param options? app.window.ListOptions
---@return app.window.Window[] windows
function app.window.list(options) end

---The window in use; when a question of the plugin has just closed, the one from before.
---```lua
---local window = app.window.focused()
---if window then app.window.setFrame(window, 0, 0, 800, 600) end
---```
---@return app.window.Window? window
function app.window.focused() end

---GNOME keeps windows on the screen. There one that doesn't fit in at the new place ends as near to it as it can, and one that fills the screen doesn't move: `setFrame` also makes it smaller.
---@param window app.window.Designator
---@param x number
---@param y number
---@return boolean isMoved
---@return Failure? failure
function app.window.move(window, x, y) end

---@param window app.window.Designator
---@param width number
---@param height number
---@return boolean isResized
---@return Failure? failure
function app.window.resize(window, width, height) end

---Moves and resizes at once. How much of the screen the panels leave free is seen from what `list` answers for a window after `maximize`.
---@param window app.window.Designator
---@param x number
---@param y number
---@param width number
---@param height number
---@return boolean isPlaced
---@return Failure? failure
function app.window.setFrame(window, x, y, width, height) end

---@param window app.window.Designator
---@return boolean isMinimized
---@return Failure? failure
function app.window.minimize(window) end

---Makes it as large as the screen **with the window in use**, but for the panels.
---@param window app.window.Designator
---@return boolean isMaximized
---@return Failure? failure
function app.window.maximize(window) end

---Asks the program to close it. The program may ask about unsaved changes first, and keep it.
---@param window app.window.Designator
---@return boolean isAsked
---@return Failure? failure
function app.window.close(window) end

---Brings it to the front, also when it is minimised. **The keys stay with the window in use**, and a window on another workspace stays there: `app.application.activate` gives it the keys and brings it.
---@param window app.window.Designator
---@return boolean isFocused
---@return Failure? failure
function app.window.focus(window) end
