---@meta

---Commands of the system, in Bash. Permission: `shell`.
---@class app.shell
app.shell = {}

---@class app.shell.Options
---@field env? table<string, any> variables for the command, besides the usual ones, up to 128 KB each. What is longer goes through a file

---@class app.shell.Result
---@field code integer 0 when all went well, as a rule; the number of the signal that has ended it; -1 when it couldn't start, was given up, or wrote more than 128 MB
---@field stdout string what it has written, with the line break at the end; `""` when it was given up
---@field stderr string its errors; with -1 the reason

---Runs a command and waits for its end: **for a minute**, then it is ended. A program that shall stay open gets a `&` behind it. In a function that `app.thread.create` runs it has an hour, and others go on meanwhile.
---
---It gets no input, and begins in the program's working directory, as administrator in `/`: let it `cd` into the folder that you mean.
---
---**Commands write in the person's language,** numbers too: `1,5` in Germany. Where you read them, ask for English:
---```lua
---app.shell.execute("printf %.1f 1.5", { env = { LC_ALL = "C.UTF-8", LANGUAGE = "en" } }).stdout --> "1.5"
---```
---
---Where the user runs your menu item as administrator, its function runs commands as root. `start`, functions of `app.thread.create` and later callbacks don't.
---
---A command that goes wrong is no failure here, and only the plugin's log notes that there was one. So look at `code`:
---```lua
---local result = app.shell.execute('wc -c < "$FILE"', { env = { FILE = photo } })
---if result.code ~= 0 then error(result.stderr, 0) end
---app.log.info(result.stdout)
---```
---@param command string up to 128 KB, some thousand names of files; many more need several calls. Names belong into `env`, or through `quote`: they may hold blanks and worse
---@param options? app.shell.Options
---@return app.shell.Result? result
---@return Failure? failure also beside a result, when the output isn't text; it is `""` then
function app.shell.execute(command, options) end

---Starts a command and returns at once.
---```lua
---local task = app.shell.start("sleep 0.1; echo done")
---local timer
---timer = app.timer.start(0.2, function()
---    if not task:isDone() then return end
---    timer:stop()
---    app.log.info(task:result().stdout)
---end)
---```
---**It also goes on when the program ends,** and a server would still share its folder then. This one ends, too:
---```lua
---local server = app.shell.start [[
---    python3 -m http.server --bind 127.0.0.1 8080 &
---    while kill -0 $! && kill -0 $PPID; do sleep 1; done
---    kill $!
---]]
---server:cancel()
---```
---@param command string
---@param options? app.shell.Options
---@return app.shell.Task? task
---@return Failure? failure
function app.shell.start(command, options) end

---Makes one word of a text, whatever is in it.
---```lua
---app.shell.execute("cat " .. app.shell.quote(text)).stdout --> "text"
---```
---@param str string
---@return string? word
---@return Failure? failure
function app.shell.quote(str) end

---A command in the background. It goes on when the plugin is unloaded.
---@class app.shell.Task
local ShellTask = {}

---@return boolean isDone
function ShellTask:isDone() end

---Ends the command, and what it has started. What still runs after 5 s is killed.
function ShellTask:cancel() end

---@return app.shell.Result? result `nil` before its end. **It is answered once**, then it is forgotten
---@return Failure? failure when the output isn't text
function ShellTask:result() end
