local Snap = Plugin:extend()

-- Where the window begins and how wide it gets, as parts of the free screen.
local places = {
    left = { 0, 0.5 },
    right = { 0.5, 0.5 },
    up = { 0, 1 },
}

local function put(place)
    local window = app.window.focused()
    if not window or not app.window.maximize(window) then
        return
    end
    -- Panels stay free: the window now has all the room there is.
    local room = app.window.focused()
    app.window.setFrame(room, room.x + place[1] * room.width, room.y, place[2] * room.width, room.height)
    -- Some windows don't get so narrow, and would stick out.
    local now = app.window.focused()
    local outside = now.x + now.width - room.x - room.width
    if outside > 0 then
        app.window.move(now, now.x - outside, now.y)
    end
end

function Snap:onLoad()
    for key, place in pairs(places) do
        app.hotkey.bind({ "cmd", "ctrl" }, key, function() put(place) end)
    end
end

return Snap
