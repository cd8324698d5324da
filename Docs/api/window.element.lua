---@meta

---Buttons, fields and the like in the windows of all programs. Permission: `window`.
---
---Programs tell of them for people who can't see the screen, some more than others. When a window seems empty, start its program anew: many tell only what was asked for before they began. Firefox needs a second after the first question, so ask it twice. Of a spreadsheet's cells only the first 500 are told. LibreOffice tells of each entry in its menus twice, and only the second can be clicked.
---
---What nobody sees, such as the pages of other tabs, is left out; the entries of closed menus are there. **Only GNOME's newer programs, such as its Text Editor, and a minimised Firefox tell of all tabs,** and nobody can see which is shown: there `setValue` may replace a text that isn't in sight, and `app.keyboard` is the better way.
---@class app.window.element
app.window.element = {}

---Pass it to the functions below. It is good until the plugin is unloaded, or the element has gone.
---@class app.window.element.Element
---@field role string such as `"AXButton"`, `"AXTextField"`, `"AXTextArea"`, `"AXStaticText"`, `"AXCheckBox"`, `"AXRadioButton"`, `"AXPopUpButton"`, `"AXMenuItem"`, `"AXLink"` or `"AXRow"`; `"AXUnknown"` for all without a name here
---@field title string
---@field identifier string
---@field value? string|number only of `tree`
---@field children? app.window.element.Element[] only of `tree`

---@class app.window.element.TreeOptions
---@field maxDepth? integer 10 unless given, 90 at most
---@field maxChildren? integer of each element, 200 unless given

---All that is in a window. To look for something, `find` is faster.
---```lua
---local top = assert(app.window.element.tree("Thunar", { maxDepth = 3 }))
---top.title --> "Thunar"
---```
---@param window app.window.Designator
---@param options? app.window.element.TreeOptions
---@return app.window.element.Element? top
---@return Failure? failure
function app.window.element.tree(window, options) end

---@class app.window.element.FindOptions
---@field role? string
---@field title? string part of it; small or capital letters don't matter
---@field identifier? string
---@field limit? integer the search ends at so many, 50 unless given, one at least
---@field maxDepth? integer 15 unless given

---The elements for which all that is given holds. A window with a long list takes up to a minute, unless a `limit` ends the search before.
---```lua
---local buttons = assert(app.window.element.find("Thunar", { role = "AXButton", title = "Back", limit = 1 }))
---if buttons[1] then app.window.element.click(buttons[1]) end
---```
---@param window app.window.Designator
---@param filter app.window.element.FindOptions
---@return app.window.element.Element[]? elements
---@return Failure? failure
function app.window.element.find(window, filter) end

---@param handle app.window.element.Element
---@return boolean isClicked
---@return Failure? failure for what can't be clicked
function app.window.element.click(handle) end

---What is in a field, a paragraph, a terminal or the cell of a table, or how far a slider stands. A field for a date or a time answers with the text that it shows.
---@param handle app.window.element.Element
---@return string|number|nil value 1 or 0 for what can be ticked
---@return Failure? failure for elements without a value
function app.window.element.value(handle) end

---Types over the text of a field, moves a slider or ticks a box. Dates and times are set with a text that is written as the field shows them.
---
---**Firefox lets nobody set its text fields.** `click` one there, and type with `app.keyboard`. A list to choose from opens with a `click`, and another one on its `AXMenuItem` chooses that.
---@param handle app.window.element.Element
---@param value string|number|boolean
---@return boolean isSet
---@return Failure? failure also when the element stays as it was
function app.window.element.setValue(handle, value) end
