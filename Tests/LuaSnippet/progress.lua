-- Counts to 100 in about five seconds, unless Cancel is pressed.
local result

app.thread.create(function()
    local panel = app.progress.create {
        title = "Counting",
        message = "Getting ready…",
        cancellable = true,
    }
    for percent = 1, 100 do
        app.thread.sleep(50)
        if panel:isCancelled() then
            result = "cancelled"
            return
        end
        panel:update(percent, percent .. " of 100")
    end
    panel:close()
    result = "done"
end)

function finish()
    return result
end
