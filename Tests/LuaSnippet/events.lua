-- Prints what any watcher tells, for ten minutes.
local function tell(event)
    print(app.json.stringify(event))
    io.stdout:flush()
end

local watched = {
    system = { "sleep", "wake", "screenLocked", "screenUnlocked", "volumeMount", "volumeUnmount" },
    network = { "networkChanged" },
    power = { "powerSourceChanged" },
    screen = { "darkModeChanged", "displayChanged" },
    audio = { "defaultDeviceChanged" },
    location = { "locationChanged" },
    bluetooth = { "deviceConnected", "deviceDisconnected" },
}
for module, events in pairs(watched) do
    for _, event in ipairs(events) do
        local handle, failure = app[module].watch(event, tell)
        if not handle then
            print(module, event, failure.message)
        end
    end
end
local handle, failure = app.watcher.watch(".", tell)
if not handle then
    print("watcher", failure.message)
end

local task = app.thread.create(function() app.thread.sleep(600000) end)
function finish() return "ten minutes are over" end
