---@meta

---Windows that show web pages, from the web or the plugin's own. Permission: `webview`.
---
---A page can't call the plugin; the plugin asks it with `eval`. Nor can it choose files, use `confirm` and `prompt`, fill the screen, print, save downloads, or learn the place and what a camera sees: `app.dialog` and `app.http` do most of that for the plugin. What opens in a window of its own, such as a link with `target="_blank"`, opens in the person's browser. A page can copy only within five seconds after the person has clicked or typed in it, and never read what was copied. PDFs are shown; at any other file that isn't shown the person reads that it can't be downloaded. Nobody is asked for the name and password of an HTTP login: they stand in the address, `https://lina:secret@example.com`.
---
---The page stays usable while a function of the plugin runs. So a function can also ask it in a loop, with `app.thread.sleep` in between, until `eval` answers a `Failure` because the window is closed. Nothing else of the plugin runs meanwhile: its other entries wait until the window is closed. When a timer of `app.timer.start` asks instead, they stay free.
---
---What a page keeps itself, such as a login or `localStorage`, is seen by no other plugin. It goes with the plugin, and no backup copies it: what people write belongs into a file in `app.context.dataDirectory()`.
---@class app.webview
app.webview = {}

---@class app.webview.Options
---@field url? string a whole address: `"https://example.com"` or `"file:///home/lina/page.html"`. Paths may hold blanks and the like, so `app.url.build { scheme = "file", path = path }` makes one of them. **A page in a file gets nothing from the web and sends nothing there,** since it can read the person's files: one that needs pictures, scripts or forms of a server goes into `html`. Its links to the web open in the person's browser, after a question. A `<form>` without an `action` stays as it is when it is sent: `eval` reads its fields. Where the program runs as root, files have to be readable by everyone
---@field html? string the page itself, unless `url` is an address. A text from elsewhere, such as the name of a file, goes into it as `app.crypto.htmlEncode(text)`. Pictures and scripts in files aren't loaded into it, and its links to files do nothing: write the page into a file beside them, and give its `url`, also for `localStorage`. A page that needs the web as well holds pictures in itself, as `data:image/png;base64,…`, which the command `base64 -w0` makes. A `<form>` that names no server stays as it is, too. A link to the web takes its place, unless it has `target="_blank"` or something was written in the page: then it opens in the person's browser. So does the answer to a `<form>` without `method="post"` when something was written beside it. A script that sets `location.href`, as for a login, always leads on in the window
---@field title? string of the window; "Tevolta Pro" unless given, whatever `<title>` the page has
---@field width? number of the page, 800 unless given
---@field height? number 600 unless given
---@field x? number from the left edge of the first screen. The window lies in the middle unless both are given, a second one a little aside
---@field y? number from the **bottom** edge of the screen to the window's own
---@field resizable? boolean `true` unless given
---@field closable? boolean `true` unless given. With `false` only the plugin can close it, so it can read first what people have written last. Whoever quits the program, or updates, switches off or removes the plugin, is asked before, and so is whoever logs out. The page needs a button for that then. When a function that has opened or asked the page fails, people can close it themselves
---@field onClose? fun(id: string) runs when the window has closed, whoever has done it, also `window.close()` in the page. The page can't be asked any more then, so a timer has to read what people write

---Opens a window, and returns when it is there.
---```lua
---local page = assert(app.webview.open { title = "Hello", html = "<h1 id=name>Lina</h1>" })
---page:eval("document.getElementById('name').textContent") --> "Lina"
---page:close() --> true
---```
---@param opts app.webview.Options
---@return app.webview.Page? page
---@return Failure? failure also beyond 5 windows of one plugin, and where the system has no web engine
function app.webview.open(opts) end

---@return true isDone
function app.webview.closeAll() end

---An open window. It closes when the plugin is unloaded, and when the menu function that has opened it fails. But one in which the person has clicked or typed stays open then, until they close it, also with `closable = false`. Its functions fail once it is closed.
---@class app.webview.Page
local WebView = {}

---Runs JavaScript in the page, once it has loaded, and waits for the end. In place of a page that can't be loaded there is a message, whose `location.protocol` is `"chrome-error:"`.
---@param script string a text from elsewhere, such as the name of a file, goes into it as `app.json.stringify(text)`
---@return string? value of the last expression, **always as text**: `"2"`, `"1"` for true and `"0"` for false, JSON for lists and objects. `nil` for `null` and `undefined`, at which `assert` fails, too; promises aren't waited for
---@return Failure? failure what the script has thrown
function WebView:eval(script) end

---Takes the place of the page, with all that was written there.
---@param html string
---@return boolean isShown
---@return Failure? failure
function WebView:loadHTML(html) end

---Takes its place in the same way.
---@param url string a whole address with its scheme
---@return boolean isLoading
---@return Failure? failure
function WebView:loadURL(url) end

---@return boolean isClosed
---@return Failure? failure
function WebView:close() end
