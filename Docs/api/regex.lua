---@meta

---Regular expressions, as ICU and Java write them. No permission needed.
---
---Write patterns in `[[…]]`, where a backslash is one: `[[\d+]]`. A search that takes longer than about a minute is given up, with a failure.
---
---In names of files from a Mac `ü` is a `u` with a sign behind it, and isn't found. `app.string.replaceAll(name, "ü", "ü")` makes it one.
---@class app.regex
app.regex = {}

---@class app.regex.Options
---@field ignoreCase? boolean `false` unless given, as the other two
---@field multiline? boolean `^` and `$` also stand for the ends of each line
---@field dotMatchesLineSeparators? boolean `.` also stands for a line break

---@class app.regex.Match
---@field match string
---@field start integer how many characters stand before it; an emoji counts as two
---@field end integer the same with the match itself. Lua wants `match["end"]`
---@field groups? string[] what the brackets have found, `""` for those without a part; `nil` when the pattern has none

---The first match.
---```lua
---app.regex.match("Lina_2026.jpg", [[(\w+)_(\d+)]]).groups --> { "Lina", "2026" }
---```
---@param str string
---@param pattern string
---@param options? app.regex.Options
---@return app.regex.Match? match
---@return Failure? failure
function app.regex.match(str, pattern, options) end

---@param str string
---@param pattern string
---@param options? app.regex.Options
---@return app.regex.Match[]? matches empty without any
---@return Failure? failure
function app.regex.matchAll(str, pattern, options) end

---Tells whether a text holds a match. For the whole text begin the pattern with `^` and end it with `$`.
---```lua
---app.regex.test("a.JPG", [[\.jpe?g$]], { ignoreCase = true }) --> true
---```
---@param str string
---@param pattern string
---@param options? app.regex.Options
---@return boolean isFound
---@return Failure? failure also beside `false`: then nobody knows
function app.regex.test(str, pattern, options) end

---The text of the first match.
---```lua
---app.regex.find("Lina 2026", [[\d+]]) --> "2026"
---```
---@param str string
---@param pattern string
---@param options? app.regex.Options
---@return string? match
---@return Failure? failure
function app.regex.find(str, pattern, options) end

---The texts of all matches.
---```lua
---app.regex.findAll("a1 b22", [[\d+]]) --> { "1", "22" }
---```
---@param str string
---@param pattern string
---@param options? app.regex.Options
---@return string[]? matches empty without any
---@return Failure? failure
function app.regex.findAll(str, pattern, options) end

---What the brackets of the pattern have found in the first match.
---```lua
---app.regex.groups("2026-12-24", [[(\d+)-(\d+)]]) --> { "2026", "12" }
---```
---@param str string
---@param pattern string
---@param options? app.regex.Options
---@return string[]? groups `nil` also for a pattern without brackets
---@return Failure? failure
function app.regex.groups(str, pattern, options) end

---Puts another text in place of the first match.
---@param str string
---@param pattern string
---@param replacement string as for `replaceAll`
---@param options? app.regex.Options
---@return string? result
---@return Failure? failure
function app.regex.replace(str, pattern, replacement, options) end

---Puts another text in place of each match.
---```lua
---app.regex.replaceAll("Lina Moor, Otto Berg", [[(\w+) (\w+)]], "$2 $1") --> "Moor Lina, Berg Otto"
---```
---@param str string
---@param pattern string
---@param replacement string `$1` stands for the first brackets, `$0` for the whole match, `\$` for a `$`, `\\` for a backslash. A function is only for Lua's own `gsub`
---@param options? app.regex.Options
---@return string? result
---@return Failure? failure
function app.regex.replaceAll(str, pattern, replacement, options) end

---The parts between the matches.
---```lua
---app.regex.split("a, b;c", [[[,;]\s*]]) --> { "a", "b", "c" }
---```
---@param str string
---@param pattern string
---@param options? app.regex.Options
---@return string[]? parts the whole text without a match
---@return Failure? failure
function app.regex.split(str, pattern, options) end
