-- A timer that stops itself at its fifth call. Returns the calls and the timers left.
local calls = 0
local timer
timer = app.timer.start(0.1, function()
    calls = calls + 1
    if calls == 5 then
        timer:stop()
    end
end)

app.thread.create(function() app.thread.sleep(1000) end)

function finish()
    return { calls, #app.timer.list() }
end
