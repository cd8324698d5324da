---@meta

---Volume, sounds and reading aloud. Permission: `audio`.
---
---Loudness goes from 0 to 1; `math.floor(100 * volume + 0.5)` is the percentage that desktops show. It belongs to the loudspeaker in use, the default output.
---@class app.audio
app.audio = {}

---```lua
---local volume = app.audio.volume()
---if volume then app.audio.setVolume(volume / 2) end
---```
---@return number? volume
---@return Failure? failure without a loudspeaker
function app.audio.volume() end

---```lua
---app.audio.setVolume(0.3) --> true
---```
---@param volume number
---@return boolean isSet
---@return Failure? failure
function app.audio.setVolume(volume) end

---```lua
---if app.audio.isMuted() then app.audio.setMuted(false) end
---```
---@return boolean isMuted also `false` without a loudspeaker
function app.audio.isMuted() end

---```lua
---app.audio.setMuted(true) --> true
---```
---@param muted boolean
---@return boolean isSet
---@return Failure? failure
function app.audio.setMuted(muted) end

---Starts a short sound, and doesn't wait for its end.
---```lua
---app.audio.playSound("Glass") --> true
---```
---@param name string `Basso`, `Blow`, `Bottle`, `Frog`, `Funk`, `Glass`, `Hero`, `Morse`, `Ping`, `Pop`, `Purr`, `Sosumi`, `Submarine` or `Tink`; or one of the desktop's, such as `bell`
---@return boolean isPlaying
---@return Failure? failure also without a sound server
function app.audio.playSound(name) end

---Starts a sound file, and doesn't wait for its end. Nothing stops it. For a long one there is the command `paplay`, of the Debian package `pulseaudio-utils`: the task that `app.shell.start` answers has a `cancel`.
---```lua
---app.audio.playFile(app.context.pluginDirectory() .. "/done.ogg")
---```
---@param path string WAV, AIFF, FLAC, Ogg or MP3
---@return boolean isPlaying
---@return Failure? failure
function app.audio.playFile(path) end

---@class app.audio.SpeakOptions
---@field voice? string the `id` of one of `voices`. Unless given, and for any other word, one for the program's language
---@field rate? number words in a minute, from 80 to 449; 170 unless given
---@field volume? number from 0 to 1; as loud as the speech service is set unless given

---Reads a text aloud, and waits until it is read, for up to 5 minutes.
---```lua
---app.audio.speak("Your photos are ready", { voice = "English (America)", rate = 200 }) --> true
---```
---**Nothing else of the plugin runs meanwhile**, so an entry that calls `stopSpeaking` waits, too. It has its turn between the sentences when each is read by itself in a task:
---```lua
---local isStopped = false    -- the other entry sets it
---app.thread.create(function()
---    for sentence in ("Your photos are ready. Have a look."):gmatch("[^.]+") do
---        if isStopped then break end
---        app.audio.speak(sentence)
---        app.thread.sleep(1)
---    end
---end)
---```
---@param text string|number
---@param options? app.audio.SpeakOptions
---@return boolean isRead also after `stopSpeaking`
---@return Failure? failure without a speech service
function app.audio.speak(text, options) end

---Ends all reading, also that of other plugins. For the plugin's own see `speak`.
---```lua
---app.audio.stopSpeaking() --> true
---```
---@return true isDone
function app.audio.stopSpeaking() end

---```lua
---for _, voice in ipairs(app.audio.voices()) do app.log.info(voice.name) end
---```
---@return { id: string, name: string, language: string }[] voices languages are such as `"en-US"`, and `"cmn"` for Mandarin; empty without a speech service
function app.audio.voices() end

---@class app.audio.Device
---@field id integer
---@field name string
---@field isDefault boolean

---```lua
---for _, device in ipairs(app.audio.outputDevices()) do app.log.info(device.name) end
---```
---@return app.audio.Device[] devices loudspeakers and headphones
function app.audio.outputDevices() end

---```lua
---for _, device in ipairs(app.audio.inputDevices()) do app.log.info(device.name) end
---```
---@return app.audio.Device[] devices microphones
function app.audio.inputDevices() end

---```lua
---for _, device in ipairs(app.audio.outputDevices()) do
---    if device.name:find("Headphones") then app.audio.setDefaultOutputDevice(device.id) end
---end
---```
---@param deviceId integer the `id` of one of `outputDevices`
---@return boolean isSet
---@return Failure? failure
function app.audio.setDefaultOutputDevice(deviceId) end

---```lua
---local device = app.audio.inputDevices()[1]
---if device then app.audio.setDefaultInputDevice(device.id) end
---```
---@param deviceId integer the `id` of one of `inputDevices`
---@return boolean isSet
---@return Failure? failure
function app.audio.setDefaultInputDevice(deviceId) end

---@class app.audio.Event
---@field type "defaultDeviceChanged"
---@field scope "output"|"input"
---@field deviceId integer -1 when the last one has gone
---@field deviceName string

---Calls a function each time another loudspeaker or microphone is in use.
---```lua
---local watcher = app.audio.watch("defaultDeviceChanged", function(event)
---    if event.scope == "output" then app.log.info(event.deviceName) end
---end)
---watcher:stop() --> true
---```
---@param event "defaultDeviceChanged"
---@param callback fun(event: app.audio.Event)
---@return app.audio.Watcher? watcher
---@return Failure? failure also beyond 5 watchers of one plugin
function app.audio.watch(event, callback) end

---@return true isDone
function app.audio.stopAllWatchers() end

---@return { id: string, event: string }[] watchers those of the plugin
function app.audio.listWatchers() end

---It lasts until `stop`, or until the plugin is unloaded.
---@class app.audio.Watcher
local AudioWatcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function AudioWatcher:stop() end
