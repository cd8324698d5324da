---@meta

---JSON. No permission needed.
---
---`null` becomes `nil`: such a key is missing in the table, and such an item leaves a hole in the list, behind which `ipairs` stops. Whole numbers beyond 2^53 lose their last digits. So who reads another program's file and writes it again loses its `null`, its empty lists and the order of its keys: there `app.string.replace` changes the text itself.
---@class app.json
app.json = {}

---```lua
---local data = app.json.parse('{ "names": ["Lina", "Otto"] }')
---data.names[2] --> "Otto"
---```
---@param json string
---@return table|string|number|boolean|nil data
---@return Failure? failure names the line that isn't understood
function app.json.parse(json) end

---Keys come sorted, `/` is written `\/`, which means the same, and **an empty table is always `{}`**, never `[]`.
---```lua
---app.json.stringify({ name = "Lina", sizes = { 1, 2.5 } }) --> '{"name":"Lina","sizes":[1,2.5]}'
---```
---Where others want `[]` or `null`, a word can keep the place:
---```lua
---local json = app.json.stringify({ name = "Lina", sizes = "NONE" }):gsub('"NONE"', "[]")
---json --> '{"name":"Lina","sizes":[]}'
---```
---@param data table|string|number|boolean a table is a list when its keys are 1, 2, 3 … without a gap; else its keys become texts
---@param pretty? boolean several lines, indented; `false` unless given
---@return string? json
---@return Failure? failure for `nil`, functions, numbers such as 0/0, and two keys that are written alike, such as 1 and `"1"`
function app.json.stringify(data, pretty) end

---```lua
---app.json.writeFile(folder .. "/list.json", { 1, 2, 3 })
---app.json.readFile(folder .. "/list.json") --> { 1, 2, 3 }
---```
---@param path string
---@return table|string|number|boolean|nil data
---@return Failure? failure
function app.json.readFile(path) end

---Replaces what the file holds. A new file is made, its folder isn't.
---```lua
---app.json.writeFile(folder .. "/settings.json", { size = 800 }, true) --> true
---```
---@param path string
---@param data table|string|number|boolean
---@param pretty? boolean several lines, indented; `false` unless given
---@return boolean? isWritten
---@return Failure? failure
function app.json.writeFile(path, data, pretty) end
