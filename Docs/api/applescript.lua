---@meta

---AppleScript. Permission: `applescript`.
---
---Every call fails where no `osascript` is installed, as on most machines. `app.shell` runs other commands.
---@class app.applescript
app.applescript = {}

---Runs a script and waits for its end.
---```lua
---local greeting, failure = app.applescript.execute('return "Hello"')
---app.log.info(greeting or failure.message)
---```
---@param script string its source
---@return string? result as text; `""` without one
---@return Failure? failure with the script's own message
function app.applescript.execute(script) end

---Runs a script that lies in a file.
---```lua
---app.applescript.executeFile(app.context.pluginDirectory() .. "/greet.applescript")
---```
---@param path string a text in UTF-8, or a compiled `.scpt` or `.scptd`
---@return string? result as text; `""` without one
---@return Failure? failure
function app.applescript.executeFile(path) end
