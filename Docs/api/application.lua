---@meta

---Applications: which there are, which run, their start and end. Permission: `application`.
---
---A `bundleId` is the name of the application's desktop entry without `.desktop`, such as `"org.xfce.mousepad"`. `find` tells it.
---
---**Under Wayland the windows of most applications can't be seen.** `list`, `frontmost` and `watch` leave these out, and some count as not running. `activate`, `hide` and `quit` fail for them, and `launch` starts them once more, without waiting.
---@class app.application
app.application = {}

---@class app.application.Running
---@field name string
---@field pid integer
---@field bundleId? string `nil` for a program without a desktop entry
---@field path? string of its desktop entry
---@field isActive boolean its window has the keys
---@field isHidden boolean all its windows are minimised

---The applications with windows, in the order of their start. **Tevolta Pro is among them while it shows one.** Whoever ends them all leaves it out, or the plugin ends as well.
---
---Some run together in one process, such as LibreOffice's Writer and Calc. The functions here know only the one of them that was used last. **Others run once for each document, such as Evince:** the functions that take a `bundleId` are for the one that was used last, so `quit` leaves the rest open. `hide` and `unhide` go on with the next one when they are called again.
---```lua
---for _, application in ipairs(app.application.list()) do app.log.info(application.name) end
---```
---@return app.application.Running[] applications
function app.application.list() end

---The application in use.
---```lua
---local application = app.application.frontmost()
---if application then app.log.info(application.name) end
---```
---@return { name: string, pid: integer, bundleId?: string, path?: string }? application `nil` while no window has the keys
function app.application.frontmost() end

---@class app.application.Details
---@field name string
---@field bundleId string
---@field path string of its desktop entry
---@field isRunning boolean
---@field pid? integer while it runs
---@field isActive? boolean while it runs
---@field isHidden? boolean while it runs
---@field version string `""` except for Tevolta Pro itself, since desktop entries have none
---@field build string the same

---```lua
---local editor = app.application.info("org.xfce.mousepad")
---if editor then app.log.info(editor.name) end
---```
---@param bundleId string
---@return app.application.Details? details
---@return Failure? failure when it is neither installed nor running
function app.application.info(bundleId) end

---```lua
---app.application.path("org.xfce.mousepad")
---```
---@param bundleId string
---@return string? path of its desktop entry; `nil` when it isn't installed
function app.application.path(bundleId) end

---```lua
---app.application.isInstalled("com.example.unknown") --> false
---```
---@param bundleId string
---@return boolean isInstalled
function app.application.isInstalled(bundleId) end

---```lua
---app.application.isRunning("com.example.unknown") --> false
---```
---@param bundleId string
---@return boolean isRunning also without a window
function app.application.isRunning(bundleId) end

---@class app.application.LaunchOptions
---@field arguments? string[] for its command line, such as files to open. Without any, one that runs already comes to the front; with some it is started once more. For a program in a terminal, such as `vim`, only files. Applications from Flatpak can read most files only when there is nothing else in the list
---@field background? boolean leaves the keys to the window in use; `false` unless given
---@field hide? boolean the same, and minimises the window when it is new; `false` unless given

---Starts an application, and waits for its window for up to 5 seconds. **Office programs and browsers can take longer,** and what you type then goes to the window before: wait until `frontmost` answers the new one.
---```lua
---app.application.launch("org.xfce.mousepad", { arguments = { text }, background = true })
---```
---@param bundleId string
---@param options? app.application.LaunchOptions
---@return boolean isRunning
---@return Failure? failure
function app.application.launch(bundleId, options) end

---Opens a file, a folder or a web page with the application that the desktop has for it, and doesn't wait for its window: to type there or to place it, use `launch`.
---```lua
---app.application.open("https://example.org") --> true
---```
---@param path string also with `~`; or an address with `http://`, `https://` or `file://`
---@return boolean isOpened
---@return Failure? failure
function app.application.open(path) end

---Asks an application to end. It may still ask about unsaved texts, so `isRunning` can be `true` afterwards.
---```lua
---local id = "org.xfce.mousepad"
---if app.application.isRunning(id) then app.application.quit(id) end
---```
---Who starts it again waits for its end first, or `launch` finds the one that is ending:
---```lua
---local id = "org.xfce.mousepad"
---app.application.quit(id)
---for _ = 1, 100 do
---    if not app.application.isRunning(id) then app.application.launch(id) break end
---    app.thread.sleep(100)
---end
---```
---@param bundleId string
---@return boolean isAsked
---@return Failure? failure also when it doesn't run
function app.application.quit(bundleId) end

---Ends an application at once. **What isn't saved is lost.**
---```lua
---local id = "org.xfce.mousepad"
---if app.application.isRunning(id) then app.application.forceQuit(id) end
---```
---@param bundleId string
---@return boolean isEnded
---@return Failure? failure also when it doesn't run, or another application would end with it
function app.application.forceQuit(bundleId) end

---Minimises all windows of an application.
---```lua
---local application = app.application.frontmost()
---if application and application.bundleId then app.application.hide(application.bundleId) end
---```
---@param bundleId string
---@return boolean isHidden
---@return Failure? failure also when it has no window
function app.application.hide(bundleId) end

---Shows the windows of an application again. The keys stay where they are.
---```lua
---local id = "org.xfce.mousepad"
---if app.application.isRunning(id) then app.application.unhide(id) end
---```
---@param bundleId string
---@return boolean isShown
---@return Failure? failure also when it has no window
function app.application.unhide(bundleId) end

---Brings the window of an application that was used last to the front.
---```lua
---local id = "org.xfce.mousepad"
---if app.application.isRunning(id) then app.application.activate(id) end
---```
---@param bundleId string
---@return boolean isActive
---@return Failure? failure also when it has no window
function app.application.activate(bundleId) end

---Searches the applications, installed and running.
---```lua
---for _, application in ipairs(app.application.find("mouse")) do app.log.info(application.bundleId) end
---```
---@param name string a part of the name, in small or capital letters; `""` finds none
---@return { name: string, bundleId?: string, path?: string, isRunning: boolean }[] applications
function app.application.find(name) end

---The application that files of a type open with.
---```lua
---local path = app.application.defaultApp("txt")
---if path then app.application.info(app.path.name(path)) end
---```
---@param extension string
---@return string? path of its desktop entry; `nil` when there is none
function app.application.defaultApp(extension) end

---@class app.application.Event
---@field type "launch"|"terminate"|"activate"
---@field name string
---@field bundleId string `""` for a program without a desktop entry
---@field pid integer

---Calls a function each time an application starts, ends or comes to the front.
---```lua
---local watcher = app.application.watch("activate", function(event) app.log.info(event.name) end)
---watcher:stop() --> true
---```
---@param event
---| "launch" # its first window is there
---| "terminate" # its process has ended
---| "activate" # one of its windows is in use, and before that another application's was
---@param callback fun(event: app.application.Event)
---@return app.application.Watcher? watcher
---@return Failure? failure also beyond 10 watchers of one plugin
function app.application.watch(event, callback) end

---@return true isDone
function app.application.stopAllWatchers() end

---@return { id: string, event: string }[] watchers those of the plugin
function app.application.listWatchers() end

---It lasts until `stop`, or until the plugin is unloaded.
---@class app.application.Watcher
local AppWatcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function AppWatcher:stop() end
