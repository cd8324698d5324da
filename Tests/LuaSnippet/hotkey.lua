-- Binds Ctrl+Alt+K in all programs, for a minute.
local handle, failure = app.hotkey.bind({ "cmd", "alt" }, "k", function()
    print("pressed")
    io.stdout:flush()
end)
if not handle then
    print(failure.message)
end

local task = app.thread.create(function() app.thread.sleep(60000) end)
function finish() return "a minute is over" end
