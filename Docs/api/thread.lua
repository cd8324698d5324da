---@meta

---Tasks that take turns with the rest of the plugin. No permission needed.
---
---Never do two of them run at once. A task lets others go on only while it waits in `app.thread.sleep`, `app.shell.execute`, `app.network.externalIP` or a function of `app.http`, also inside a `pcall`.
---
---`wait`, `waitAll` and `waitAny` only **collect** what has ended. A task can't end while they run, so ask `status` or `activeCount` before, from another task:
---```lua
---app.thread.create(function()
---    local tasks = {}
---    for number = 1, 3 do
---        tasks[number] = app.thread.create(function()
---            return app.shell.execute("sleep 0.1; echo " .. number).stdout
---        end)
---    end
---    while app.thread.activeCount() > 1 do app.thread.sleep(50) end    -- this one is left
---    for _, text in ipairs(app.thread.waitAll(tasks)) do app.log.info(text) end
---end)
---```
---@class app.thread
app.thread = {}

---Starts a task. It begins when the function that runs now has returned. What it returns stays in memory until it is collected, so return nothing that nobody wants.
---@param callback fun(): any of several values that it returns the last counts. An error ends the task, and stands in the plugin's log. The person reads it, too, when a function that they have called has begun the task, such as that of an entry, or the `onLoad` of a form that is open, and no other task collects it; else only while a progress panel is there that the task has opened or changed
---@return integer? tid for the functions below
---@return Failure? failure beyond 16 tasks that haven't ended
function app.thread.create(callback) end

---Answers what a task has returned, once; then it is forgotten. Tables are **copies**, without functions.
---@param tid integer
---@param timeout? integer without effect
---@return any result
---@return Failure? failure the error that ended the task; also **while it hasn't ended**
function app.thread.wait(tid, timeout) end

---The same for several. **For one that hasn't ended it blocks the plugin for the whole time limit,** and then drops that task.
---@param tids integer[]
---@param timeout? number milliseconds for all of them, 60000 unless given
---@return any[] results in the order of `tids`; `nil` for those that failed
function app.thread.waitAll(tids, timeout) end

---Answers the first of several that has ended. **When none has, it blocks the plugin for the whole time limit.**
---@param tids integer[]
---@param timeout? number milliseconds, 60000 unless given
---@return { tid: integer, result: any }? ended
---@return Failure? failure
function app.thread.waitAny(tids, timeout) end

---Ends a task where it waits. Its progress panels close, and an open transaction is taken back. A command or request that it has started goes on.
---@param tid integer
---@return boolean isCancelled `false` when it had ended
---@return Failure? failure
function app.thread.cancel(tid) end

---Ends all tasks of the plugin, and forgets their results.
function app.thread.cancelAll() end

---@alias app.thread.Status
---| "pending" # hasn't begun
---| "running"
---| "suspended" # waits, see above
---| "completed"
---| "failed"

---```lua
---app.thread.status(app.thread.create(function() end)) --> "pending"
---```
---@param tid integer
---@return app.thread.Status? status `nil` when the task is unknown, cancelled, or collected already
function app.thread.status(tid) end

---Waits. In a task others go on meanwhile, and the count of the instructions that one call may use begins anew; **elsewhere the whole plugin stands still.**
---@param ms number milliseconds
function app.thread.sleep(ms) end

---@return integer count of the tasks that haven't ended; in a task, itself included
function app.thread.activeCount() end
