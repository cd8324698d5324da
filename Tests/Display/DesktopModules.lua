-- What the functions for applications, windows, keys and the pointer answer to a call that is wrong:
-- a title, the code and what it returns as JSON. `answers` gives the first value and the message.

---- applications
local a = app.application
return answers { { a.info, 5 }, { a.path }, { a.isInstalled, 5 }, { a.isRunning }, { a.launch }, { a.open, 5 }, { a.quit },
    { a.find }, { a.defaultApp }, { a.launch, "no.such.app" }, { a.forceQuit, "no.such.app" }, { a.hide, "no.such.app" },
    { a.unhide, "no.such.app" }, { a.activate, "no.such.app" }, { a.open, "https://[" }, { a.open, "~/none" }, { a.open, "" } }
--> ["nil: Missing bundleId argument","nil: Missing bundleId argument","false: Missing bundleId argument","false: Missing bundleId argument","false: Missing bundleId argument","false: Missing path argument","false: Missing bundleId argument","nil: Missing name argument","nil: Missing extension argument","false: Application not found: no.such.app","false: Application not running: no.such.app","false: Application not running: no.such.app","false: Application not running: no.such.app","false: Application not running: no.such.app","false: Invalid URL: https://[","false: Failed to open: ~/none: 「none」不存在。","false: Failed to open: : 「」不存在。"]

---- installed applications
local a = app.application
local editor = a.info("org.xfce.mousepad")
local found = a.find("MOUSEPAD")
return { editor.name, editor.path, editor.version, #found > 0, found[1].bundleId, #a.find(""),
    a.info("none") == nil, a.path("org.xfce.mousepad") == editor.path, a.isInstalled("org.xfce.mousepad.desktop"),
    a.defaultApp("txt") == a.defaultApp(".txt"), a.defaultApp("") == nil }
--> ["Mousepad","/usr/share/applications/org.xfce.mousepad.desktop","",true,"org.xfce.mousepad",0,true,true,false,true,true]

---- applications that a terminal has started
local a = app.application
local entries = os.getenv("XDG_DATA_HOME") .. "/applications"
local entry = entries .. "/org.example.events.desktop"
app.file.mkdir(entries)
app.file.write(entry, "[Desktop Entry]\nName=Events\nExec=xev %U\n")
app.shell.execute("mousepad & xev &")
local function areRunning(expected)
    for _ = 1, 300 do
        if a.isRunning("org.xfce.mousepad") == expected and a.isRunning("org.example.events") == expected then return true end
        app.shell.execute("sleep 0.1")
    end
end
return { areRunning(true), a.launch("org.xfce.mousepad"), #app.window.list({ app = "Mousepad" }), a.quit("org.xfce.mousepad"),
    a.quit("org.example.events"), areRunning(false), app.file.delete(entry) }
--> [true,true,1,true,true,true,true]

---- watchers of applications
local a = app.application
local f = function() end
local bad = answers { { a.watch }, { a.watch, "Launch" }, { a.watch, "launch" }, { a.watch, "launch", "f" } }
local handles = {}
for i = 1, 10 do handles[i] = a.watch("launch", f) end
bad[5] = answers({ { a.watch, "quit", f }, { a.watch, "activate", f } })[2]
return { bad, #a.listWatchers(), handles[1]:stop(), (handles[1]:stop()), a.stopAllWatchers(), #a.listWatchers() }
--> [["nil: Missing event argument (launch, terminate, activate)","nil: Invalid event: Launch. Must be launch, terminate, or activate","nil: Missing callback function argument","nil: Second argument must be a function","nil: Maximum application watcher limit reached (10)"],10,true,false,true,0]

---- windows
local w = app.window
return answers { { w.move, "x", "1", 2 }, { w.resize, "x", 1 }, { w.setFrame, "x", 1, 2, 3 }, { w.minimize }, { w.maximize }, { w.close },
    { w.focus }, { w.move, "no such window", 1, 2 }, { w.close, { title = "" } }, { w.close, { pid = 2 ^ 40 } }, { w.close, { name = "Mousepad" } }, { w.focus, 5 } }
--> ["false: Usage: app.window.move(window, x, y)","false: Usage: app.window.resize(window, width, height)","false: Usage: app.window.setFrame(window, x, y, width, height)","false: Missing window argument","false: Missing window argument","false: Missing window argument","false: Missing window argument","false: Window not found","false: Window not found","false: Window not found","false: Window not found","false: Window not found"]

---- elements
local e = app.window.element
return answers { { e.tree }, { e.find, "x" }, { e.find, "no such window", {} }, { e.click, "id" }, { e.value }, { e.setValue, {}, 1 } }
--> ["nil: window argument required","nil: filter table required","nil: window not found","false: element handle invalid","nil: element handle invalid","false: Usage: element.setValue(handle, value)"]

---- keys and the pointer
local k, m = app.keyboard, app.mouse
m.move(40, 50)
local bad = answers { { k.type, {} }, { k.pressKey }, { k.pressKey, "numpad1" }, { k.hotkey, "cmd", "a" }, { k.hotkey, { "super" }, "c" },
    { k.pressKey, "c", "cmd" }, { m.click, 1 }, { m.move, "1", "2" },
    { m.drag, 1, 2, 3 }, { m.scroll, 1 }, { m.move, 0 / 0, 0 }, { m.click, 1 / 0, 0 }, { m.drag, 1, 2, 3, 4, { duration = 3601 } },
    { m.scroll, 0, 2 ^ 31 } }
return { bad, m.position() }
--> [["false: Missing text argument","false: Missing key argument","false: Unknown key: numpad1","false: Missing modifiers or key argument","false: Unknown modifier: super. There are cmd, ctrl, alt, shift and fn","false: Modifiers must be a table of names","false: Missing x, y arguments","false: Missing x, y arguments","false: Missing fromX, fromY, toX, toY arguments","false: Missing dx, dy arguments","false: Failed to create mouse event","false: Failed to create mouse event","false: Failed to create mouse event","false: Failed to create scroll event"],{"x":40,"y":50}]

---- the pointer's place right after each move
local late = 0
for place = 1, 300 do
    app.mouse.move(place, place)
    if app.mouse.position().x ~= place then late = late + 1 end
end
return late
--> 0

---- hotkeys
local h = app.hotkey
local f = function() end
local bad = answers { { h.bind, { "cmd" }, "k" }, { h.bind, {}, "k", f }, { h.bind, { "cmd" }, "", f }, { h.bind, { "cmd" }, "numpad1", f },
    { h.bind, { "cmd" }, "k", 5 }, { h.bind, { "super" }, "k", f }, { h.bind, { "fn" }, "k", f }, { __hotkey_unbind }, { __hotkey_enable, "hk_0" } }
local first = h.bind({ "cmd", "shift" }, "k", f)
bad[#bad + 1] = answers({ { h.bind, { "Shift", "command" }, "K", f } })[1]
first:disable()
local second = h.bind({ "Shift", "command" }, "K", f)
local states = { first:enabled(), second:enabled(), first:enable(), first:enabled(), #h.list(), first:unbind(), (first:unbind()), first:enabled() }
for i = 1, 19 do h.bind({ "ctrl", "alt", i > 9 and "shift" or "" }, tostring(i % 10), f) end
return { bad, states, #h.list(), answers({ { h.bind, { "alt" }, "k", f } })[1], h.unbindAll(), #h.list() }
--> [["nil: Usage: app.hotkey.bind(mods, key, callback)","nil: First argument must be a table of modifiers","nil: Second argument must be a key string","nil: Unknown key: numpad1","nil: Third argument must be a function","nil: Unknown modifier: super. There are cmd, ctrl, alt, shift and fn","nil: No keyboard here tells of fn: [\"fn\"]+k","false: Invalid arguments","false: Hotkey not found: hk_0","nil: Hotkey [\"Shift\", \"command\"]+K already registered by plugin PLUGIN"],[false,true,true,true,2,true,false,false],20,"nil: Maximum hotkey limit reached (20)",true,0]
