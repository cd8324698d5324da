-- What plugins read of the machine and control on it: a title, the code and what it returns as JSON.
-- `folder` ends with a slash.

---- watchers
local expected = { system = { "wake", 20 }, network = { "networkChanged", 5 },
    power = { "powerSourceChanged", 5 }, screen = { "displayChanged", 10 },
    audio = { "defaultDeviceChanged", 5 }, location = { "locationChanged", 3 },
    bluetooth = { "deviceConnected", 10 } }
local results = {}
for name, row in pairs(expected) do
    local module, event, limit = app[name], row[1], row[2]
    local function message(...) return select(2, module.watch(...)).message end
    local function ring() end
    local texts = { message(), message("Wake", ring), message(event), message(event, 5) }
    local first = module.watch(event, ring)
    for _ = 2, limit do module.watch(event, ring) end
    texts[5] = message(event, ring)
    local wasStopped, again, failure = first:stop(), first:stop()
    local isSame = failure.message == "Watcher not found: " .. select(2, next({ first["__" .. (name == "bluetooth" and "bt" or name) .. "_watcher_id"] }))
    texts[6] = { wasStopped, again, isSame, #module.listWatchers() == limit - 1,
        module.listWatchers()[1].event == event, module.stopAllWatchers(), #module.listWatchers() }
    results[name] = texts
end
return results
--> {"audio":["Invalid event. Must be defaultDeviceChanged","Invalid event. Must be defaultDeviceChanged","Missing callback function argument","Second argument must be a function","Maximum audio watcher limit reached (5)",[true,false,true,true,true,true,0]],"bluetooth":["Missing event argument (deviceConnected, deviceDisconnected)","Invalid event: Wake. Must be deviceConnected or deviceDisconnected","Missing callback function argument","Second argument must be a function","Maximum bluetooth watcher limit reached (10)",[true,false,true,true,true,true,0]],"location":["Invalid event. Must be locationChanged","Invalid event. Must be locationChanged","Missing callback function argument","Second argument must be a function","Maximum location watcher limit reached (3)",[true,false,true,true,true,true,0]],"network":["Invalid event. Must be networkChanged","Invalid event. Must be networkChanged","Missing callback function argument","Second argument must be a function","Maximum network watcher limit reached (5)",[true,false,true,true,true,true,0]],"power":["Invalid event. Must be powerSourceChanged","Invalid event. Must be powerSourceChanged","Missing callback function argument","Second argument must be a function","Maximum power watcher limit reached (5)",[true,false,true,true,true,true,0]],"screen":["Missing event argument (darkModeChanged, displayChanged)","Invalid event: Wake. Must be darkModeChanged or displayChanged","Missing callback function argument","Second argument must be a function","Maximum screen watcher limit reached (10)",[true,false,true,true,true,true,0]],"system":["Missing event argument","Invalid event: Wake. Must be sleep, wake, screenLocked, screenUnlocked, volumeMount, or volumeUnmount","Missing callback function argument","Second argument must be a function","Maximum system watcher limit reached (20)",[true,false,true,true,true,true,0]]}

---- watched paths
local function ring() end
local function message(...) return (select(2, app.watcher.watch(...)).message:gsub(folder, "")) end
local texts = { message(), message(""), message("~/x", ring), message(folder), message(folder, 5) }
local first = app.watcher.watch(folder, ring)
for _ = 2, 50 do app.watcher.watch(folder, ring) end
texts[6] = message(folder, ring)
texts[7] = { first:stop(), (first:stop()), #app.watcher.list(), app.watcher.list()[1].path == folder,
    app.watcher.stopAll(), #app.watcher.list() }
return texts
--> ["Missing path argument","Missing path argument","Path not found: ~/x","Missing callback function argument","Second argument must be a function","Maximum watcher limit reached (50)",[true,false,49,true,true,0]]

---- the system
local s = app.system
local memory, disk = s.memory(), s.diskSpace(5)
local _, failure = s.setLoginItem("yes")
return { s.osName(), s.osVersion(), s.arch(), #s.uuid(), memory.used == memory.total - memory.available,
    memory.total > 0, disk.total > 0, s.env("TEVOLTA_NONE") == nil, s.setEnv("TEVOLTA_DEVICE", "a=b"),
    s.envAll().TEVOLTA_DEVICE, (s.setEnv("", "b")), select(2, s.setEnv("a")).message,
    select(2, s.env()).message, failure.code, failure.message, select(2, s.diskSerial("/none")).message,
    (select(2, s.diskSpace("/none")).message:sub(1, 26)), s.uptime() > 0, s.timestamp() > 1e9, #s.hardwareUUID() }
--> ["macOS","14.0.0","x86_64",36,true,true,true,true,true,"a=b",false,"Missing name or value argument","Missing name argument","INVALID_ARGUMENT","enable argument required (boolean)","Failed to resolve disk for path: /none","Failed to get disk space: ",true,true,36]

---- the disk of a folder whose name isn't UTF-8
local old = folder .. "M\u{10FEFC}ller"
assert(app.file.mkdir(old))
local function serial(path)
    local number, failure = app.system.diskSerial(path)
    return number or failure.message
end
return serial(old) == serial(folder)
--> true

---- the login item
local s = app.system
return { s.isLoginItem(), s.setLoginItem(true), s.isLoginItem(), s.setLoginItem(false), s.isLoginItem() }
--> [false,true,true,true,false]

---- the network
local n = app.network
local loopback = {}
for _, address in ipairs(n.interfaces()) do
    if address.ip == "127.0.0.1" then loopback = address end
end
return { loopback.type, loopback.isUp, loopback.family, loopback.mac == nil, n.resolve("127.0.0.1"),
    select(2, n.resolve("")).message, select(2, n.ping("")).code,
    n.ping("-f", { count = 100, timeout = 0.4 }) }
--> ["loopback",true,"ipv4",true,["127.0.0.1"],"hostname required","INVALID_ARGUMENT",{"count":30,"loss":100,"rtt_avg":0,"rtt_max":0,"rtt_min":0}]

---- wake locks
local w = app.wakelock
local first = w.preventSleep()
w.preventSleep { type = "system", duration = 60 }
w.preventSleep { type = "display", reason = "film", duration = 1 / 0 }
local locks = w.list()
table.sort(locks, function(a, b) return a.type < b.type end)
local results = { select(2, w.preventSleep { type = "Display" }).message }
for _, lock in ipairs(locks) do
    results[#results + 1] = { lock.type, lock.reason, (lock.createdAt:gsub("%d", "0")) }
end
results[5] = { first:release(), (first:release()), w.releaseAll(), #w.list() }
-- Also while this very function keeps the plugin busy.
w.preventSleep { duration = 0.01 }
repeat app.thread.sleep(10) until #w.list() == 0
return results
--> ["Invalid type: Display. Must be idle, display, or system",["display","film","0000-00-00T00:00:00Z"],["idle","Plugin requested sleep prevention","0000-00-00T00:00:00Z"],["system","Plugin requested sleep prevention","0000-00-00T00:00:00Z"],[true,false,true,0]]

---- applications
local p = app.process
local own = p.current().pid
local _, protected = p.kill(own)
local _, missing = p.kill()
local _, group = p.kill(-1)
return { protected.message, missing.message, group.message, p.killByName(""), p.isRunning(""),
    p.isRunning("TEVOLTA PRO"), p.isRunning("Tevolta P"), #p.find("tevolta p") > 0, p.pidOf("Tevolta Pro") ~= nil,
    p.info(own).bundleId, p.info(2 ^ 40) == nil, p.find() == nil, #p.findByPath("TEVOLTA PRO.APP") }
--> ["Cannot terminate Tevolta itself","Missing pid parameter","Process not found",0,false,true,false,true,true,"net.brenlow.Tevolta.pro",true,true,0]

---- the screen
local s = app.screen
local _, capture = s.capture("/missing/a.png")
return { select(2, s.setDarkMode("true")).message, select(2, s.setBrightness("0.5")).message,
    select(2, s.capture()).message, select(2, s.capture(folder .. "a.png", { displayId = -1 })).message,
    #s.list() }
--> ["Missing boolean argument","Missing brightness value (0.0-1.0)","Missing save path argument","Failed to capture screen",1]

---- sound without a server's help
local a = app.audio
local function message(...) return select(2, ...).message end
return { message(a.setVolume("1")), message(a.setMuted("true")), message(a.playSound()),
    message(a.playSound("../x")), message(a.playFile("/none")), message(a.playFile("/etc/passwd")):sub(1, 25),
    message(a.speak("")), message(a.setDefaultOutputDevice("1")), message(a.setDefaultInputDevice(-1)) }
--> ["Missing volume value (0.0-1.0)","Missing boolean argument","Missing sound name","Sound '../x' not found or failed to play","File not found: /none","Failed to play audio file","Missing text argument","Missing device ID argument","Failed to set default input device"]

---- places
local l = app.location
local here = l.current()
return { l.isEnabled(), l.authorizationStatus(), here.latitude, here.longitude, here.altitude, here.accuracy,
    here.timestamp, select(2, l.geocode(5)).message, select(2, l.reverseGeocode(48.85)).message,
    select(2, l.geocode("Paris")).message }
--> [true,"authorized",48.85,2.35,0,25,1700000000.5,"Missing address argument","Usage: app.location.reverseGeocode(latitude, longitude)","此版本没有地理编码服务。"]
