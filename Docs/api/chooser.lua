---@meta

---A long list to search and choose from. Permission: `chooser`.
---@class app.chooser
app.chooser = {}

---@class app.chooser.Item
---@field text string|number line breaks in it appear as blanks, and what is too long lacks its middle; the tooltip has more of it. The search looks through all of it
---@field subText? string|number the same, smaller below it
---@field icon? string the name of an icon of the desktop, such as `"folder"`; or a drawing: `"sf:photo"`. Paths aren't taken

---@class app.chooser.Options
---@field title? string of the window; "Tevolta Pro" unless given
---@field placeholder? string a hint in the search field; "Search..." unless given
---@field multiSelect? boolean lets several be chosen, with Ctrl or Shift, and **answers a list even for one**; `false` unless given. When a search hides some of them, OK shows all again first, so that nothing is answered unseen
---@field width? number 500 unless given, at least 240

---Shows the list and waits for the answer, for as long as it takes. Nothing is chosen at first; a search chooses the first item that it finds.
---```lua
---local items = {}
---for _, path in ipairs(app.file.find(folder)) do
---    items[#items + 1] = { text = app.path.basename(path), subText = path, path = path }
---end
---local item = app.chooser.show(items, { title = "Open" })
---if item then app.application.open(item.path) end
---```
---@generic Item: app.chooser.Item
---@param items Item[] one at least
---@param options? app.chooser.Options
---@return Item|Item[]|nil chosen **a copy** of what was passed, with its other keys but no functions; `nil` after Cancel, and when nothing is chosen
---@return Failure? failure
function app.chooser.show(items, options) end
