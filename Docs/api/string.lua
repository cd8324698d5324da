---@meta

---Texts by the characters that people see: `é`, `中` and an emoji are one each, where Lua's own `string` counts bytes. No permission needed.
---
---**Places count from 0.** `é` is found however it is stored. Numbers become texts by `tostring` first.
---@class app.string
app.string = {}

---Takes blanks, tabs and line breaks away at both ends.
---```lua
---app.string.trim("  Lina\n") --> "Lina"
---```
---@param str string
---@return string? trimmed
---@return Failure? failure
function app.string.trim(str) end

---@param str string
---@return string? trimmed
---@return Failure? failure
function app.string.trimLeft(str) end

---@param str string
---@return string? trimmed
---@return Failure? failure
function app.string.trimRight(str) end

---The parts between separators, empty ones too.
---```lua
---app.string.split("a,b,,c", ",") --> { "a", "b", "", "c" }
---```
---@param str string
---@param separator string a plain text. `""` gives the single characters
---@return string[]? parts
---@return Failure? failure
function app.string.split(str, separator) end

---```lua
---app.string.join({ "a", "b", 3 }, ", ") --> "a, b, 3"
---```
---@param array any[] one at least
---@param separator string
---@return string? joined
---@return Failure? failure
function app.string.join(array, separator) end

---```lua
---app.string.startsWith("IMG_2026.jpg", "IMG_") --> true
---```
---@param str string
---@param prefix string
---@return boolean startsWith
---@return Failure? failure
function app.string.startsWith(str, prefix) end

---@param str string
---@param suffix string
---@return boolean endsWith
---@return Failure? failure
function app.string.endsWith(str, suffix) end

---@param str string
---@param substr string a plain text; `""` is in none
---@return boolean contains
---@return Failure? failure
function app.string.contains(str, substr) end

---@param str? string
---@return boolean isEmpty `true` also for blanks alone and `nil`
function app.string.isEmpty(str) end

---```lua
---app.string.upper("é") --> "É"
---```
---@param str string
---@return string? upper
---@return Failure? failure
function app.string.upper(str) end

---@param str string
---@return string? lower
---@return Failure? failure
function app.string.lower(str) end

---Makes the first letter large and **all others small**.
---```lua
---app.string.capitalize("new YORK") --> "New york"
---```
---@param str string
---@return string? capitalized
---@return Failure? failure
function app.string.capitalize(str) end

---```lua
---app.string.camelCase("my file-name") --> "myFileName"
---```
---@param str string words with anything between them. One that has capitals inside counts as one word: `"myFile"` becomes `"myfile"`
---@return string? name
---@return Failure? failure
function app.string.camelCase(str) end

---```lua
---app.string.snakeCase("myFile name") --> "my_file_name"
---```
---@param str string each capital begins a word
---@return string? name
---@return Failure? failure
function app.string.snakeCase(str) end

---```lua
---app.string.kebabCase("myFile name") --> "my-file-name"
---```
---@param str string each capital begins a word
---@return string? name
---@return Failure? failure
function app.string.kebabCase(str) end

---Puts values into a text. For digits and widths, such as `%.2f` and `%03d`, use Lua's own `string.format`: here they stay as they are.
---```lua
---app.string.format("%s: %d files", "Photos", 12) --> "Photos: 12 files"
---```
---@param template string `%s` and `%@` stand for any value (`true` becomes `1`), `%d` for a whole number, `%f` for a number, any other `%` for itself
---@param ... any
---@return string? text
---@return Failure? failure
function app.string.format(template, ...) end

---Fills a text up on its left side.
---```lua
---app.string.padLeft(tostring(7), 3, "0") --> "007"
---```
---@param str string
---@param length integer how many characters it shall have; a longer text stays
---@param char? string a blank unless given
---@return string? padded
---@return Failure? failure
function app.string.padLeft(str, length, char) end

---@param str string
---@param length integer how many characters it shall have; a longer text stays
---@param char? string a blank unless given
---@return string? padded
---@return Failure? failure
function app.string.padRight(str, length, char) end

---Lua wants this name in brackets, since `repeat` is one of its own words:
---```lua
---app.string["repeat"]("ab", 3) --> "ababab"
---```
---@param str string
---@param count integer
---@return string? repeated
---@return Failure? failure
app.string["repeat"] = function(str, count) end

---@param str string
---@return string? reversed
---@return Failure? failure
function app.string.reverse(str) end

---A part of a text.
---```lua
---app.string.substring("holiday", 0, 4) --> "holi"
---```
---@param str string
---@param start integer from 0
---@param endIndex? integer the first character that stays out; all to the end unless given
---@return string? part
---@return Failure? failure
function app.string.substring(str, start, endIndex) end

---```lua
---app.string.charAt("中文", 1) --> "文"
---```
---@param str string
---@param index integer from 0
---@return string? character
---@return Failure? failure when the text is shorter
function app.string.charAt(str, index) end

---```lua
---app.string.indexOf("holiday", "day") --> 4
---```
---@param str string
---@param substr string
---@return integer index from 0, where it begins; **-1 when it isn't there**
function app.string.indexOf(str, substr) end

---@param str string
---@param substr string
---@return integer index of the last one, from 0; -1 when it isn't there
function app.string.lastIndexOf(str, substr) end

---```lua
---app.string.length("中文") --> 2
---```
---@param str string
---@return integer count
function app.string.length(str) end

---Puts another text in place of the first one that is found. For patterns there is `app.regex`.
---@param str string
---@param old string a plain text
---@param new string
---@return string? result
---@return Failure? failure
function app.string.replace(str, old, new) end

---```lua
---app.string.replaceAll("a.b.c", ".", "-") --> "a-b-c"
---```
---@param str string
---@param old string a plain text
---@param new string
---@return string? result
---@return Failure? failure
function app.string.replaceAll(str, old, new) end

---Takes the first one away that is found.
---@param str string
---@param substr string
---@return string? result
---@return Failure? failure
function app.string.remove(str, substr) end

---@param str string
---@param substr string
---@return string? result
---@return Failure? failure
function app.string.removeAll(str, substr) end
