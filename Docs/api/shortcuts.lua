---@meta

---Shortcuts, which people put together on a Mac. They need a `shortcuts` command; without it both functions answer a failure. Permission: `shortcuts`.
---@class app.shortcuts
app.shortcuts = {}

---@class app.shortcuts.RunOptions
---@field input? string|string[] what the shortcut gets; of a list each text is a line

---Runs a shortcut and waits for its end, for as long as it takes.
---```lua
---local short = assert(app.shortcuts.run("Shorten", { input = "A long text" }))
---```
---@param name string
---@param options? app.shortcuts.RunOptions
---@return string? output without blanks and line breaks at its ends; `""` for what isn't text
---@return Failure? failure
function app.shortcuts.run(name, options) end

---@return { name: string, folder?: string }[]? shortcuts
---@return Failure? failure
function app.shortcuts.list() end
