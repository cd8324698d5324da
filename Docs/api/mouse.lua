---@meta

---Moves the pointer and clicks as if the person did. Not under Wayland. Permission: `mouse`.
---
---Places are pixels from the upper left corner of the first screen. On a screen that enlarges everything they are the enlarged ones, as `app.screen` and `app.window` count them.
---@class app.mouse
app.mouse = {}

---@class app.mouse.ClickOptions
---@field button?
---| "left" # unless given, and for any other word
---| "right"
---| "middle"
---@field clicks? integer 2 for a double click; 1 unless given
---@field modifiers? ("cmd"|"ctrl"|"alt"|"shift"|"fn")[] keys that are held; `"cmd"` is Ctrl, and **`"ctrl"` is the Super key**; `"fn"` does nothing

---Moves the pointer and clicks there.
---```lua
---app.mouse.click(100, 200, { button = "right" }) --> true
---```
---@param x number
---@param y number
---@param options? app.mouse.ClickOptions
---@return boolean isClicked
---@return Failure? failure
function app.mouse.click(x, y, options) end

---```lua
---app.mouse.move(100, 200) --> true
---```
---@param x number
---@param y number
---@return boolean isMoved
---@return Failure? failure
function app.mouse.move(x, y) end

---@class app.mouse.DragOptions
---@field button? "left"|"right"|"middle" `"left"` unless given
---@field duration? number in seconds, 0.5 unless given

---Presses the button at one place, moves the pointer and lets go at the other. It returns when that is done.
---```lua
---app.mouse.drag(100, 200, 300, 200, { duration = 0.1 }) --> true
---```
---@param fromX number
---@param fromY number
---@param toX number
---@param toY number
---@param options? app.mouse.DragOptions
---@return boolean isDragged
---@return Failure? failure
function app.mouse.drag(fromX, fromY, toX, toY, options) end

---```lua
---local place = app.mouse.position()
---app.mouse.move(place.x + 10, place.y) --> true
---```
---@return { x: number, y: number }? position
---@return Failure? failure
function app.mouse.position() end

---Turns the wheel where the pointer is.
---```lua
----- Down by about half a page.
---app.mouse.scroll(0, -300) --> true
---```
---@param dx number pixels to the left, below 0 to the right
---@param dy number pixels up, below 0 down. A notch of the wheel is about 60; part of one counts as a whole
---@return boolean isScrolled
---@return Failure? failure
function app.mouse.scroll(dx, dy) end
