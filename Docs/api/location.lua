---@meta

---Where the machine is, and where addresses are. Permission: `location`.
---
---Where the desktop has no location service, each function fails, and the first one that an entry calls tells the person why.
---@class app.location
app.location = {}

---@class app.location.Location
---@field latitude number in degrees, below 0 in the south
---@field longitude number in degrees, below 0 in the west
---@field altitude number in metres, 0 when it isn't known
---@field accuracy number the place may be wrong by that many metres
---@field timestamp number seconds since 1970, for `app.date`

---Finds the place, in 15 seconds at most.
---```lua
---local place = assert(app.location.current())
---app.log.info(place.latitude .. ", " .. place.longitude)
---```
---@return app.location.Location? location
---@return Failure? failure
function app.location.current() end

---@return true? isEnabled
---@return Failure? failure without a location service
function app.location.isEnabled() end

---@return "authorized"|nil status
---@return Failure? failure without a location service
function app.location.authorizationStatus() end

---What isn't known of an address is `nil`.
---@class app.location.Place
---@field latitude number
---@field longitude number
---@field name? string
---@field street? string
---@field city? string
---@field state? string
---@field country? string in the person's language
---@field countryCode? string such as `"DE"`
---@field postalCode? string

---Finds a place by its address, in 15 seconds at most. Builds without a service for it always fail.
---```lua
---local place = assert(app.location.geocode("Marienplatz 1, Munich"))
---```
---@param address string
---@return app.location.Place? place the first that fits
---@return Failure? failure also without a match
function app.location.geocode(address) end

---Finds the address of a place, with the same service.
---```lua
---local place = assert(app.location.reverseGeocode(48.137, 11.575))
---app.log.info(place.city or "")
---```
---@param latitude number
---@param longitude number
---@return app.location.Place? place
---@return Failure? failure
function app.location.reverseGeocode(latitude, longitude) end

---@class app.location.Event: app.location.Location
---@field type "locationChanged"

---Calls a function with the place, and again whenever the machine has moved.
---```lua
---local watcher = assert(app.location.watch("locationChanged", function(event)
---    app.log.info(event.latitude .. ", " .. event.longitude)
---end))
---watcher:stop()
---```
---@param event "locationChanged"
---@param callback fun(event: app.location.Event)
---@return app.location.Watcher? watcher
---@return Failure? failure also beyond 3 watchers of one plugin
function app.location.watch(event, callback) end

---@return true isDone
function app.location.stopAllWatchers() end

---@return { id: string, event: string }[] watchers those of the plugin
function app.location.listWatchers() end

---It lasts until `stop`, or until the plugin is unloaded.
---@class app.location.Watcher
local LocationWatcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function LocationWatcher:stop() end
