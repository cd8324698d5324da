-- Sends a text and two bytes to an echo server on port 8765 of this machine, and returns what the
-- callbacks heard.
local heard = {}
local function remember(kind)
    return function(_, ...) heard[#heard + 1] = { kind, ... } end
end

local socket = app.websocket.connect("ws://127.0.0.1:8765", {
    onMessage = function(id, ...)
        remember("message")(id, ...)
        if #heard == 2 then
            socket:close()
        end
    end,
    onClose = remember("close"),
    onError = remember("error"),
})
_G.socket = socket
socket:send("hello")
socket:send("AP8=", { type = "binary" })

app.thread.create(function()
    for _ = 1, 50 do
        if #heard == 3 or heard[1] and heard[1][1] == "error" then
            return
        end
        app.thread.sleep(100)
    end
end)

function finish()
    return heard
end
