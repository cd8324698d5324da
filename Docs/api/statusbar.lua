---@meta

---Items of the plugin's own in the panel. Permission: `statusbar`.
---
---Where the panel shows no icons, as in GNOME without an extension for them, these aren't seen, and nothing fails.
---
---For a fixed entry there is an easier way: `"showInStatusBar": true` and `"showInContextMenu": false` in `plugin.json` put it into the program's own menu. That needs the panel's icons, too.
---@class app.statusbar
app.statusbar = {}

---@class app.statusbar.Options
---@field title? string|number beside the icon, or alone. **Many panels, such as Xfce's, have room for one of them**: with an icon it stands in the tooltip there. A title that is too long for its place ends in “…”, and the tooltip has all of it
---@field icon? string a drawing, `"sf:star"`, or the whole path of a square picture; others are squeezed into a square. **Of a picture only its shape counts**: what isn't transparent takes the panel's colour
---@field tooltip? string

---Puts an item into the panel. A click does nothing until it has a menu.
---```lua
---local item = assert(app.statusbar.create { icon = "sf:star", tooltip = "Photos" })
---item:setMenu({ { title = "Pause", id = "pause" }, { title = "Quit" } }, function(id)
---    if id == "pause" then item:setTitle("paused") else item:delete() end
---end)
---```
---@param options? app.statusbar.Options
---@return app.statusbar.Item? item
---@return Failure? failure also beyond 3 items of one plugin, and beside an item whose icon can't be found, which shows a piece of a puzzle when it has no title
function app.statusbar.create(options) end

---@return true isDone
function app.statusbar.deleteAll() end

---@return { id: string, title?: string, tooltip?: string }[] items those of the plugin
function app.statusbar.list() end

---@class app.statusbar.MenuItem
---@field title? string|number
---@field id? string|number what the callback gets, always as text; the title unless given
---@field icon? string a drawing, such as `"sf:star"`; no path
---@field enabled? boolean `true` unless given
---@field checked? boolean `false` unless given
---@field separator? boolean `{ separator = true }` is a line between others
---@field children? app.statusbar.MenuItem[] a menu below this entry

---An item in the panel. It stays until `delete`, or until the plugin is unloaded. Its functions fail once it is gone.
---@class app.statusbar.Item
local StatusBarItem = {}

---@param text string|number
---@return boolean isSet
---@return Failure? failure
function StatusBarItem:setTitle(text) end

---@param icon string as in `create`; `""` takes the icon away
---@return boolean isSet
---@return Failure? failure also for an icon that can't be found; the old one stays then
function StatusBarItem:setIcon(icon) end

---@param text string|number
---@return boolean isSet
---@return Failure? failure
function StatusBarItem:setTooltip(text) end

---The menu that a click opens. To change an entry, set the whole menu again; one that is open stays as it is, and a choice there runs its own callback. So let an `id` name the thing, such as its path, not its place in a list that may have changed by then. While a question of the plugin waits for its answer, a choice only brings that question to the front.
---@param items app.statusbar.MenuItem[] one at least. **An empty list fails, and the old menu stays**: show one such as `{ title = "Nothing", enabled = false }` then
---@param callback? fun(id: string) runs for the entry that was chosen
---@return boolean isSet
---@return Failure? failure
function StatusBarItem:setMenu(items, callback) end

---@return boolean isDeleted
---@return Failure? failure
function StatusBarItem:delete() end
