---@meta

---Requests to the web, by http and https. Permission: `http`.
---
---Every status is an answer, 404 too: look at `status`. A `Failure` means that no complete answer came. Only of servers that send neither `Content-Length` nor chunks, mostly small ones, nobody can tell whether they have broken off: there half a page counts as the whole one. Redirects are followed. Cookies are kept until the program ends, and **all plugins share them:** what one has logged in to, the requests of others reach, too. A request with a `Cookie` among its headers sends that one alone, and its answer leaves none. Where a server wants a login, user and password stand in the address: `app.url.build` puts them there. Without `https` others in the network can read them.
---
---Servers at home often have a certificate that nobody vouches for, and are refused. The machine trusts one that lies as `.crt` file in `/usr/local/share/ca-certificates`, after `sudo update-ca-certificates`.
---
---There are no callbacks: the plugin waits for the answer, and nothing else of it runs meanwhile. In a function that `app.thread.create` runs, others have their turn. **There a failure may be only its text**, so take `failure.message or failure`; and the time limits, except that of `upload`, are for silence: a server that goes on sending may take longer.
---@class app.http
app.http = {}

---@class app.http.Response
---@field status integer such as 200 or 404
---@field body string `""` when it isn't text in UTF-8, with a `Failure` behind the table: use `download`. For pages in an older encoding, such as GBK, `app.csv.parseFile` shows how to read them then
---@field headers table<string, string> only the first letter of each word is large, however the server writes them: `headers["Content-Type"]`, `headers["Etag"]`

---Gets a page, in 30 seconds at most.
---```lua
---local answer = assert(app.http.get("https://example.com/list.json", { Accept = "application/json" }))
---if answer.status == 200 then app.log.info(answer.body) end
---```
---@param url string with `http://` or `https://`, here and below. Blanks around it make it invalid, so `app.string.trim` what people have typed
---@param headers? table<string, string|number>
---@return app.http.Response? response
---@return Failure? failure
function app.http.get(url, headers) end

---Sends data, in 30 seconds at most.
---```lua
---local answer = assert(app.http.post("https://example.com/notes", { title = "Photos" }))
---```
---Some servers want what the form of a web page sends:
---```lua
---local form = app.url.encodeQuery({ user = "lina", sum = "1 + 1" }):gsub("%+", "%%2B")
---app.http.post("https://example.com/login", form, { ["Content-Type"] = "application/x-www-form-urlencoded" })
---```
---@param url string
---@param data string|table a table is sent as JSON. A text goes as it is and without a type, so name one: `{ ["Content-Type"] = "text/plain" }`. `""` when there is nothing to send. **`nil` sends nothing, too**, so a file goes as `assert(app.file.read(path))`: without `assert`, one that can't be read would replace what the server has
---@param headers? table<string, string|number>
---@return app.http.Response? response
---@return Failure? failure
function app.http.post(url, data, headers) end

---@class app.http.RequestOptions
---@field url string
---@field method? string such as `"PUT"`, `"GET"` unless given
---@field headers? table<string, string|number>
---@field body? string|table a table is sent as JSON, a text in UTF-8. Photos and the like go by `upload`
---@field timeout? number in seconds, 30 unless given
---@field followRedirects? boolean `true` unless given

---Any other request.
---```lua
---local answer = assert(app.http.request { url = "https://example.com/notes/5", method = "DELETE" })
---```
---Servers that want a photo alone and no form, as WebDAV does, get it by `curl`. A login goes through `env`, since everybody can read the command itself:
---```lua
---local login = "Authorization: Basic " .. app.crypto.base64Encode("lina:secret")
---local env = { FILE = photo, LOGIN = login, URL = "http://localhost/photos/a.jpg" }
---local result = app.shell.execute('curl -sSfT "$FILE" -H @<(echo "$LOGIN") "$URL"', { env = env })
---if result.code ~= 0 then app.log.error(result.stderr) end
---```
---@param opts app.http.RequestOptions
---@return app.http.Response? response
---@return Failure? failure
function app.http.request(opts) end

---Saves what an address holds, in 5 minutes at most. Missing folders are made, **except in a function that `app.thread.create` runs**, and an existing file is replaced when all has come.
---```lua
---app.http.download("https://example.com/photo.jpg", folder .. "/photo.jpg")
---```
---@param url string
---@param savePath string the file itself, not its folder. One with `~` isn't expanded
---@param headers? table<string, string|number>
---@return boolean isSaved **`true` also for the page that tells of an error**, such as 404. When `headers` ask for a newer file, as `If-None-Match` does, and there is none, the old one stays; it's a failure when that is gone
---@return Failure? failure
function app.http.download(url, savePath, headers) end

---@class app.http.UploadOptions
---@field file string path of the file
---@field fieldName? string the file's field in the form, `"file"` unless given
---@field fileName? string the name that the server gets, the file's own unless given
---@field mimeType? string found by the file's ending unless given
---@field fields? table<string, string|number> other fields of the form
---@field method? string `"POST"` unless given
---@field headers? table<string, string|number>
---@field timeout? number in seconds, 300 unless given

---Sends a file as the form of a web page does.
---```lua
---local answer = assert(app.http.upload("https://example.com/photos", { file = photo, fields = { album = "May" } }))
---```
---@param url string
---@param opts app.http.UploadOptions
---@return app.http.Response? response
---@return Failure? failure
function app.http.upload(url, opts) end
