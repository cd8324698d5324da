---@meta

---The machine's connections, and names and answers of others. Permission: `network`.
---@class app.network
app.network = {}

---@class app.network.Address
---@field name string of the connection, such as `"eth0"`
---@field ip string
---@field type "wifi"|"ethernet"|"loopback"|"vpn"|"bridge"|"other"
---@field isUp boolean
---@field family "ipv4"|"ipv6"
---@field mac? string the hardware's address, such as `"00:1a:2b:3c:4d:5e"`

---Every address of the machine; most connections have two or more.
---```lua
---for _, address in ipairs(app.network.interfaces()) do app.log.info(address.name .. " " .. address.ip) end
---```
---@return app.network.Address[] addresses
function app.network.interfaces() end

---The machine's address in its own network, such as `"192.168.1.20"`.
---@return string? ip the first IPv4 address of a cable or Wi-Fi
function app.network.localIP() end

---The address under which the internet sees the machine. It asks a web service, in 30 seconds at most.
---```lua
---local ip = assert(app.network.externalIP())
---```
---@return string? ip
---@return Failure? failure
function app.network.externalIP() end

---@return boolean isConnected
function app.network.isConnected() end

---@return string? name of the Wi-Fi that the machine has joined
---@return Failure? failure on a machine without Wi-Fi
function app.network.wifiSSID() end

---@return integer? dBm from about -30, very good, to -90
---@return Failure? failure on a machine without Wi-Fi
function app.network.wifiSignal() end

---The servers that know the addresses of names.
---@return string[] ips
function app.network.dns() end

---```lua
---app.network.resolve("localhost")[1] --> "127.0.0.1"
---```
---@param hostname string
---@return string[]? ips
---@return Failure? failure
function app.network.resolve(hostname) end

---@class app.network.PingOptions
---@field count? integer 4 unless given, from 1 to 30
---@field timeout? number seconds for all of them, 2 unless given, from 1 to 30. **One goes out each second**, so many need a longer one

---@class app.network.Ping
---@field loss number in percent; 100 also for a name that doesn't exist
---@field rtt_min number in milliseconds, 0 without an answer
---@field rtt_avg number
---@field rtt_max number
---@field count integer how many were wanted

---Measures how well a computer answers.
---```lua
---app.network.ping("localhost", { count = 1 }).loss --> 0
---```
---@param host string
---@param options? app.network.PingOptions
---@return app.network.Ping? ping
---@return Failure? failure
function app.network.ping(host, options) end

---@class app.network.Event
---@field type "networkChanged"
---@field isConnected boolean
---@field interfaceType "wifi"|"wired"|"cellular"|"other"|"none"
---@field isExpensive boolean the person pays for what is transferred

---Calls a function at once, and whenever the machine's way to the internet has changed.
---```lua
---local watcher = assert(app.network.watch("networkChanged", function(event)
---    if not event.isConnected then app.notification.show("Network", "Offline") end
---end))
---watcher:stop() --> true
---```
---@param event "networkChanged"
---@param callback fun(event: app.network.Event)
---@return app.network.Watcher? watcher
---@return Failure? failure also beyond 5 watchers of one plugin
function app.network.watch(event, callback) end

---@return true isDone
function app.network.stopAllWatchers() end

---@return { id: string, event: string }[] watchers those of the plugin
function app.network.listWatchers() end

---It lasts until `stop`, or until the plugin is unloaded.
---@class app.network.Watcher
local NetworkWatcher = {}

---@return boolean isStopped
---@return Failure? failure when it has ended already
function NetworkWatcher:stop() end
