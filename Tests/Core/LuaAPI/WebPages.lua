-- What scripts in a page answer: a title, the code and what it returns as JSON. `page` is an open panel.

---- values
local results = {}
for _, script in ipairs { "document.title", "[1,{a:2}]", "1+1", "0.1", "1e21", "1e-7", "Date.UTC(2024,0)", "true", "false", "null",
    "undefined", "const a = 5; a", "a + 1", "({a:[1.5,null]})", "[]" } do
    results[#results + 1] = page:eval(script) or "nil"
end
return results
--> ["Hi","[1,{\"a\":2}]","2","0.1","1e+21","1e-7","1704067200000","1","0","nil","nil","5","6","{\"a\":[1.5,null]}","[]"]

---- failures
local results = {}
for _, script in ipairs { "foo()", "throw new Error('x')", "(", "void 0" } do
    local value, failure = page:eval(script)
    results[#results + 1] = failure and failure.message or "none"
end
return results
--> ["ReferenceError: foo is not defined","Error: x","SyntaxError: Unexpected end of input","none"]

---- large Chinese pages
page:loadHTML("<title>大</title><body>" .. ("中文"):rep(500000))
return { page:eval("document.title"), page:eval("document.body.textContent.length") }
--> ["大","1000000"]

---- without arguments
local answers = {}
for _, name in ipairs { "eval", "loadHTML", "loadURL" } do answers[#answers + 1] = select(2, page[name](page)).message end
answers[4] = select(2, page:loadURL("no address")).message
answers[5] = select(2, app.webview.open()).message
answers[7] = select(2, app.webview.open { url = "example.com" }).message
answers[6] = { page:close(), (select(2, page:close()).message:gsub(":.*", "")) }
return answers
--> ["Invalid arguments","Invalid arguments","Invalid arguments","Invalid URL: no address","Missing opts argument",[true,"WebView not found"],"Invalid URL: example.com"]

---- an address with blanks
page:loadURL("data:text/html,<title>Two words</title>")
return page:eval("document.title")
--> "Two words"

---- a page for a bad address
return app.webview.open { url = "example.com", html = "<title>Own</title>" }:eval("document.title")
--> "Own"

---- five at most
for _ = 1, 4 do app.webview.open {} end
local message = select(2, app.webview.open {}).message
return { message, app.webview.closeAll(), app.webview.open {}.__type }
--> ["Too many webview windows (max 5)",true,"WebView"]

---- crashes last until something is loaded
page:eval("1")
page:loadURL("chrome://crash")
local first, second = select(2, page:eval("1")), select(2, page:eval("2"))
page:loadHTML("<title>Back</title>")
return { first.message, second.message, page:eval("document.title") }
--> ["The web page has crashed","The web page has crashed","Back"]

---- questions of the page hold nothing up
page:loadHTML("<script>alert('x'); alert('y'); document.title = confirm('?') + ' ' + prompt('?')</script>")
return { page:eval("document.title"), app.webview.open { html = "<title>Other</title>" }:eval("document.title") }
--> ["false null","Other"]

---- errors of the page itself
page:loadHTML("<script>setInterval(() => { throw new Error('own') }, 0)</script>")
local results = {}
for index = 1, 20 do
    local value, failure = page:eval("void 0")
    results[1] = results[1] or failure and failure.message
end
return { results[1] or "none", (select(2, page:eval("foo()")).message) }
--> ["none","ReferenceError: foo is not defined"]

---- a text stays when a link within it was used before it is loaded again
page:loadHTML("<a href='#part'>Part</a>")
page:eval("document.links[0].click(); old = true; location.reload()")
while page:eval("window.old") do end
return page:eval("location.hash + document.links.length")
--> "#part1"

---- sounds play without a click
page:loadHTML("<audio src='data:,'></audio>")
page:eval("document.querySelector('audio').play().catch(error => window.problem = error.name); 1")
local problem
repeat problem = page:eval("window.problem") until problem
return problem
--> "NotSupportedError"

---- forms leave only for a server
page:loadHTML("<dialog open><form><button></button><button formmethod=dialog></button></form></dialog>")
return page:eval([[(() => {
    let stays
    addEventListener("submit", event => stays = event.defaultPrevented)
    const [ok, cancel] = document.querySelectorAll("button")
    const submit = action => { ok.form.setAttribute("action", action); ok.click(); return stays }
    const answers = ["", "/next", "http://127.0.0.1:9/"].map(submit)
    cancel.click()
    return [...answers, document.querySelector("dialog").open]
})()]])
--> "[true,true,false,false]"

---- a search leaves what was written beside it
page:loadHTML([[<input id=name>
    <form action="http://127.0.0.1:9/"><input></form>
    <form action="http://127.0.0.1:9/" method=post><input></form>]])
return page:eval([[(() => {
    const [search, report] = document.forms
    const write = field => { field.focus(); document.execCommand("insertText", false, "x") }
    const submit = form => {
        addEventListener("submit", event => event.preventDefault(), { once: true })
        form.requestSubmit()
        return form.target
    }
    write(search[0])
    const alone = submit(search)
    write(document.getElementById("name"))
    return [alone, submit(search), submit(report)]
})()]])
--> "[\"\",\"_blank\",\"\"]"

---- other links and forms lead on as ever beside what was written
page:loadHTML([[<input id=name> <p id=step><input></p> <iframe name=part></iframe>
    <a href="http://127.0.0.1:9/" onclick="event.stopPropagation(); event.preventDefault()">web</a> <a href="http://127.0.0.1:9/" target=part>frame</a> <a href="#part">part</a>
    <form action="javascript:next()"></form> <form action="http://127.0.0.1:9/" target=part></form>]])
return page:eval([[(() => {
    const write = field => { field.focus(); document.execCommand("insertText", false, "x") }
    for (const type of ["click", "submit"]) addEventListener(type, event => event.preventDefault())
    write(step.firstChild)
    step.innerHTML = "<form action='http://127.0.0.1:9/'><input></form>"
    document.forms[0].requestSubmit()
    const afterStep = document.forms[0].target
    write(document.getElementById("name"))
    for (const link of document.links) link.click()
    for (const form of [...document.forms].slice(1)) form.requestSubmit()
    return [afterStep, ...[...document.links, ...document.forms].map(element => element.target)]
})()]])
--> "[\"\",\"_blank\",\"part\",\"\",\"\",\"\",\"part\"]"

---- a script leads on from what was written, as to a login
page:loadHTML("<input>")
page:eval([[document.querySelector("input").focus(); document.execCommand("insertText", false, "Lina")]])
app.thread.sleep(100)
page:eval("location.href = 'http://127.0.0.1:9/'")
app.thread.sleep(300)
return page:eval("location.protocol")
--> "chrome-error:"

---- in a file, too, they leave only for what they name
local file = app.file.temp { suffix = ".html", dir = "/tmp" }
app.file.write(file, "<form><button></button></form>")
app.file.chmod(file, "644")
page:loadURL("file://" .. file)
return { page:eval([[(() => {
    const answers = []
    addEventListener("submit", event => answers.push(event.defaultPrevented))
    const form = document.forms[0]
    form.elements[0].click()
    for (form.action of ["#", "next.html"]) form.elements[0].click()
    return answers
})()]]), app.file.delete(file) }
--> ["[true,true,false]",true]

---- nobody goes back from a text, and loses what they wrote there
local file = app.file.temp { suffix = ".html", dir = "/tmp" }
app.file.chmod(file, "644")
page:loadURL("file://" .. file)
page:eval("1")
page:loadHTML("<input>")
return { page:eval("history.length"), app.file.delete(file) }
--> ["1",true]

---- nor forward
local file = app.file.temp { suffix = ".html", dir = "/tmp" }
app.file.chmod(file, "644")
page:loadHTML("<input id=name>")
page:eval("1")
page:loadURL("file://" .. file)
page:eval("history.back()")
while page:eval("document.getElementById('name') == null") == "1" do end
page:eval([[
    document.getElementById("name").focus();
    document.execCommand("insertText", false, "Lina");
]])
app.thread.sleep(100)
page:eval("history.forward()")
app.thread.sleep(300)
return { page:eval("document.getElementById('name').value"), app.file.delete(file) }
--> ["Lina",true]

---- texts can offer a copy, and not unasked
page:loadHTML("<script>navigator.clipboard.writeText('x').catch(error => document.title = error.name)</script>")
return page:eval("document.title")
--> "NotAllowedError"

---- a page can close itself, unless only the plugin may
local kept = app.webview.open { html = "<title>Kept</title>", closable = false }
kept:eval("close()")
page:eval("location.hash = 'part'; setTimeout(close)")
while page:eval("1") do end
return kept:eval("document.title")
--> "Kept"

---- a larger page leaves an edge of the first one free
local small = app.webview.open { width = 200, height = 100 }
local large = app.webview.open { width = 300, height = 200 }
return large:eval("screenX") - small:eval("screenX") > 30
--> true
