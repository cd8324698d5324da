---@meta

---Presses keys as if the person did, for the window in use. Not under Wayland. Permission: `keyboard`.
---
---When a question of the plugin has closed, that is the window from before again. **The functions don't wait until it has done what the keys ask for**: after Ctrl + V leave the clipboard alone for a second.
---
---Keys are named by what they write on an English keyboard without Shift, `"a"`, `"5"` or `"/"`, or are one of `return`, `tab`, `space`, `escape`, `delete` (to the left), `forwarddelete`, `left`, `right`, `up`, `down`, `home`, `end`, `pageup`, `pagedown` and `f1` to `f12`. Small and capital letters mean the same.
---@class app.keyboard
app.keyboard = {}

---Types a text, also characters that the keyboard lacks. A line break presses Return. A hundred characters take a second, three with an input method. **An input method that writes Chinese gets the letters first** and makes words of them; a text from the clipboard, with Ctrl + V, passes it by.
---```lua
---app.keyboard.type("Grüße 你好") --> true
---```
---@param text string|number
---@return boolean isTyped
---@return Failure? failure
function app.keyboard.type(text) end

---```lua
---app.keyboard.pressKey("right", { "shift" }) --> true
---```
---@param key string
---@param modifiers? ("cmd"|"ctrl"|"alt"|"shift"|"fn")[] held with it. `"cmd"` is Ctrl, and **`"ctrl"` is the Super key**; `"fn"` does nothing
---@return boolean isPressed
---@return Failure? failure
function app.keyboard.pressKey(key, modifiers) end

---The same with the modifiers first.
---```lua
----- Copies what is selected.
---app.keyboard.hotkey({ "cmd" }, "c") --> true
---```
---@param modifiers ("cmd"|"ctrl"|"alt"|"shift"|"fn")[] at least one
---@param key string
---@return boolean isPressed
---@return Failure? failure
function app.keyboard.hotkey(modifiers, key) end
