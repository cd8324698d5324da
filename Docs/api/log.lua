---@meta

---The plugin's own log, a text file. No permission needed.
---
---Each of the first six writes a line with the time. A `message` may also be a number, `true` or a table, which is written as JSON. **There is only one**: join several with `..`, or write `{ name, size }`.
---@class app.log
app.log = {}

---```lua
---app.log.verbose("Looking at " .. folder)
---```
---@param message any
function app.log.verbose(message) end

---```lua
---app.log.debug { width = 160, height = 240 }
---```
---@param message any
function app.log.debug(message) end

---```lua
---app.log.info("3 photos renamed")
---```
---@param message any
function app.log.info(message) end

---Also reaches the program's log.
---```lua
---app.log.warning("No photos found")
---```
---@param message any
function app.log.warning(message) end

---The same as `warning`.
---```lua
---app.log.warn("No photos found")
---```
---@param message any
function app.log.warn(message) end

---Also reaches the program's log. The function that calls it goes on.
---```lua
---local size, failure = app.image.size(folder .. "/missing.jpg")
---if failure then app.log.error(failure.message) end
---```
---@param message any
function app.log.error(message) end

---```lua
---app.log.info(app.log.getPath())
---```
---@return string path of the log. The file may not exist yet
function app.log.getPath() end

---The end of the log.
---```lua
---app.log.info("done")
---app.log.read(2):find("done") ~= nil --> true
---```
---@param lines? integer 100 unless given, 0 for all. The end of the last line counts as one, so 2 answers the last line
---@return string text
function app.log.read(lines) end

---Empties the log.
---```lua
---app.log.clear()
---```
function app.log.clear() end
