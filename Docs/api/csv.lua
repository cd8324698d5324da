---@meta

---Tables as text. No permission needed.
---
---A cell with the delimiter, a quote or a line break in it stands in quotes, its own ones doubled: `"5"" pipe"`.
---@class app.csv
app.csv = {}

---@class app.csv.ParseOptions
---@field delimiter? string one character between the cells, such as `";"` or `"\t"`; `","` unless given. Where people write 12,50, Excel puts `";"`
---@field header? boolean `true` answers the other rows as tables by the names in the first; `false` unless given. Of two columns with one name the last counts, and cells beyond the names are left out. **Those that a row lacks are `nil`**: of an empty line all but the first. `generate` doesn't take such rows: who wants to write the table again leaves `header` out

---The cells of a text, all of them as texts. An empty line is a row with one empty cell.
---```lua
---app.csv.parse("name,size\na.jpg,12") --> { { "name", "size" }, { "a.jpg", "12" } }
---app.csv.parse("name,size\na.jpg,12", { header = true }) --> { { name = "a.jpg", size = "12" } }
---```
---Lua reads no numbers with a comma. `gsub` answers two values, so it needs brackets of its own:
---```lua
---local bills = app.csv.parse("sum\n1.234,50", { delimiter = ";", header = true })
---tonumber((bills[1].sum:gsub("%.", ""):gsub(",", "."))) --> 1234.5
---```
---Some files begin with a line that tells Excel the delimiter. It would count as a row:
---```lua
---local text = ("sep=;\r\nname;size\r\na.jpg;12"):gsub("^sep=.\r?\n", "")
---app.csv.parse(text, { delimiter = ";" }) --> { { "name", "size" }, { "a.jpg", "12" } }
---```
---@param text string
---@param options? app.csv.ParseOptions
---@return string[][]|table<string, string>[]|nil rows
---@return Failure? failure
function app.csv.parse(text, options) end

---```lua
---app.csv.generateFile(folder .. "/sizes.csv", { { "a.jpg", 12 } })
---app.csv.parseFile(folder .. "/sizes.csv") --> { { "a.jpg", "12" } }
---```
---Excel often writes them in the encoding of Windows, which is `GB18030` in China, and its “Unicode Text” in `UTF-16`. With the permission `shell` these can be read, too:
---```lua
---app.csv.generateFile(folder .. "/excel.csv", { { "a.jpg", 12 } }, { delimiter = ";" })
---local command = "iconv -f WINDOWS-1252 -t UTF-8 " .. app.shell.quote(folder .. "/excel.csv")
---app.csv.parse(app.shell.execute(command).stdout, { delimiter = ";" }) --> { { "a.jpg", "12" } }
---```
---@param path string
---@param options? app.csv.ParseOptions
---@return string[][]|table<string, string>[]|nil rows
---@return Failure? failure also for what isn't UTF-8
function app.csv.parseFile(path, options) end

---@class app.csv.GenerateOptions
---@field delimiter? string between the cells; `","` unless given. Where people write 12,50, Excel shows all in one column without `";"`

---Writes rows as text, with quotes where a cell needs them.
---```lua
---app.csv.generate { { "name", "size" }, { "Lina, Tom", 12 } } --> 'name,size\n"Lina, Tom",12'
---```
---@param rows (string|number)[][] one row at least, each with a cell. `true` becomes `1` and `false` `0`. **Both are texts when they are read again, and count as true**, so ask `row.done == "1"`. A table becomes JSON, and 0.1 + 0.2 has all its digits: `string.format("%.2f", sum)` rounds it. An empty cell is `""`; `nil` does as well, but at the end of a row it leaves the cell out
---@param options? app.csv.GenerateOptions
---@return string? text without a line break at the end
---@return Failure? failure
function app.csv.generate(rows, options) end

---Puts the same text in place of what a file holds.
---```lua
---app.csv.generateFile(folder .. "/sizes.csv", { { "a.jpg", 12 } }, { delimiter = ";" }) --> true
---```
---It ends without a line break, so rows that are added later begin with one:
---```lua
---app.csv.generateFile(folder .. "/visits.csv", { { "day", "visits" } })
---app.file.append(folder .. "/visits.csv", "\n" .. app.csv.generate { { "Monday", 12 } }) --> true
---app.csv.parseFile(folder .. "/visits.csv") --> { { "day", "visits" }, { "Monday", "12" } }
---```
---Excel shows letters such as `ü` and `中` rightly only behind a mark, which `parse` passes over:
---```lua
---local rows = { { "Größe", 12 } }
---app.file.write(folder .. "/excel.csv", "\239\187\191" .. app.csv.generate(rows, { delimiter = ";" })) --> true
---```
---**Where people write 12,50, it takes 12.5 for a date:**
---```lua
---local sum = string.format("%.2f", 12.5):gsub("%.", ",")
---app.csv.generate({ { "a.jpg", sum } }, { delimiter = ";" }) --> "a.jpg;12,50"
---```
---@param path string
---@param rows (string|number)[][]
---@param options? app.csv.GenerateOptions
---@return boolean isWritten
---@return Failure? failure
function app.csv.generateFile(path, rows, options) end
