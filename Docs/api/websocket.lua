---@meta

---Connections that stay open, over which both sides send messages. Permission: `websocket`.
---@class app.websocket
app.websocket = {}

---Each callback gets the connection's id first, as `list` names it.
---@class app.websocket.Options
---@field headers? table<string, string|number>
---@field onMessage? fun(id: string, data: string, type: "text"|"binary") binary data are Base64
---@field onError? fun(id: string, message: string) the connection couldn't be opened or was lost, **or the other side has closed it**. It is gone then. When the network goes, that takes two minutes. A server that refuses gives its status, such as `HTTP/1.1 401 Unauthorized`, and one that closes its code and reason, such as `The server closed the connection: 4001 Token expired`
---@field onClose? fun(id: string, code: integer, reason: string) only after `close`

---Opens a connection, and returns at once. What is sent before it is open waits.
---```lua
---local socket = assert(app.websocket.connect("wss://example.com/chat", {
---    onMessage = function(_, data) app.log.info(data) end,
---    onError = function(_, message) app.log.error(message) end,
---}))
---socket:send("Hello")
---```
---@param url string with `ws://` or `wss://`, and no blanks around it
---@param options? app.websocket.Options
---@return app.websocket.Socket? socket also when nobody is there: `onError` tells it
---@return Failure? failure also beyond 10 connections of one plugin
function app.websocket.connect(url, options) end

---@return true isDone
function app.websocket.closeAll() end

---@return { id: string, url: string, state: "open" }[] connections those of the plugin
function app.websocket.list() end

---A connection. It lasts until one side closes it, or until the plugin is unloaded.
---@class app.websocket.Socket
local WebSocket = {}

---@class app.websocket.SendOptions
---@field type? "text"|"binary" for `"binary"` the data are Base64, as `app.crypto.base64Encode` makes it, and others go as text; `"text"` unless given

---Sends a message, and waits until it has left, for 10 seconds at most.
---@param data string
---@param options? app.websocket.SendOptions
---@return boolean isSent
---@return Failure? failure
function WebSocket:send(data, options) end

---@class app.websocket.CloseOptions
---@field code? integer what the other side is told: 1000, the usual end, unless given
---@field reason? string

---@param options? app.websocket.CloseOptions
---@return boolean isClosed
---@return Failure? failure when it has ended already
function WebSocket:close(options) end

---@return "open"? state also while it is being opened; `nil` when it has ended
function WebSocket:state() end

---@return string? url `nil` when it has ended
function WebSocket:url() end
