---@meta

---Addresses and their parts. No permission needed.
---@class app.url
app.url = {}

---What an address lacks is `nil`. Escapes such as `%20` are decoded.
---@class app.url.Parts
---@field scheme? string such as `"https"`
---@field user? string
---@field password? string
---@field host? string an IPv6 address in its brackets
---@field port? integer
---@field path? string
---@field query? string
---@field queryParams? table<string, string> the query by names. Of a name that stands there twice the last counts; a `+` stays one
---@field fragment? string behind `#`

---Takes an address apart. Any text without a scheme counts as a path, so ask for the `scheme` or `host` that you need.
---```lua
---app.url.parse("https://example.com/list?page=2").queryParams.page --> "2"
---```
---@param url string
---@return app.url.Parts? parts
---@return Failure? failure
function app.url.parse(url) end

---@class app.url.BuildOptions
---@field scheme? string without its colon
---@field user? string
---@field password? string
---@field host? string without its port
---@field port? integer|string
---@field path? string with a host it begins with `/`
---@field query? string the whole query; `=` and `&` stay as they are
---@field queryParams? table<string, any> in place of `query`, as `encodeQuery` takes it
---@field fragment? string

---Puts an address together and escapes what has to be.
---```lua
---app.url.build { scheme = "https", host = "example.com", path = "/a b", queryParams = { page = 2 } } --> "https://example.com/a%20b?page=2"
---```
---A link to a file, for a web page or a letter, has an empty host:
---```lua
---app.url.build { scheme = "file", host = "", path = "/photos/a b.jpg" } --> "file:///photos/a%20b.jpg"
---```
---@param components app.url.BuildOptions
---@return string? url
---@return Failure? failure when the parts don't fit together
function app.url.build(components) end

---Makes a query of names and values, sorted by name.
---
---**A `+` stays as it is, and most servers read it as a blank.** Where values may hold one, escape it afterwards:
---```lua
---local query = app.url.encodeQuery({ sum = "1+1 & more" }):gsub("%+", "%%2B")
---local url = "https://example.com/?" .. query
---url --> "https://example.com/?sum=1%2B1%20%26%20more"
---```
---@param params table<string, any>
---@return string query without `?`
function app.url.encodeQuery(params) end

---```lua
---app.url.decodeQuery("?page=2&name=Lina%20M") --> { page = "2", name = "Lina M" }
---```
---@param query string with or without its `?`. A `+` stays one, though many senders mean a blank
---@return table<string, string> params
function app.url.decodeQuery(query) end

---Escapes blanks, Chinese and the like. **`&`, `=`, `+`, `/` and `?` stay**, so for single values there is `encodeQuery`.
---```lua
---app.url.encode("a b&c") --> "a%20b&c"
---```
---@param str string|number
---@return string encoded
function app.url.encode(str) end

---```lua
---app.url.decode("a%20b") --> "a b"
---```
---@param str string
---@return string decoded the same text when an escape in it is wrong
function app.url.decode(str) end
