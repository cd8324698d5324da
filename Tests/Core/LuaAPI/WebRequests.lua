-- Requests to the test's own server at `url`, which tells what it got. `folder` ends with a slash.

---- any status is an answer
local r = app.http.get(url .. "none", { ["X-Test"] = "a" })
return { r.status, r.body }
--> [404,"GET type: x-test: a "]

---- a table is sent as JSON
return app.http.post(url .. "echo", { a = 1 }).body
--> "POST type: application/json x-test:  {\"a\":1}"

---- a text has no type
return app.http.post(url .. "echo", "text").body
--> "POST type: x-test:  text"

---- nothing of a request gets lost
local function why(_, failure) return failure.message end
return { app.http.post(url .. "echo", { 1, "a" }, { ["X-Test"] = 5 }).body, why(app.http.post(url .. "echo", 5)),
    why(app.http.get(url, "X-Test: a")), why(app.http.get(url, { ["X-Test"] = { 1 } })), app.http.get(url .. "none", false).status,
    why(app.http.post(url .. "echo", app.json.parse(""))):sub(1, 20) }
--> ["POST type: application/json x-test: 5 [1,\"a\"]","The body must be a string or a table","headers must be a table of texts","headers must be a table of texts",404,"Failed to parse JSON"]

---- redirects can be refused
return app.http.request { url = url .. "moved", method = "get", followRedirects = false }.status
--> 302

---- no address
return { select(2, app.http.get("nowhere")).message, (select(2, app.http.request { url = "x:y" }).message) }
--> ["Invalid URL","Invalid or missing URL"]

---- a download makes its folder
return { app.http.download(url .. "echo", folder .. "new/a"), io.open(folder .. "new/a"):read("*a") }
--> [true,"GET type: x-test:  "]

---- a failed download keeps the old file
app.json.writeFile(folder .. "old", 1)
return { (app.http.download(url .. "broken", folder .. "old")), app.json.readFile(folder .. "old") }
--> [false,1]

---- only files can be uploaded
return (select(2, app.http.upload(url .. "echo", { file = "/dev/zero" })).message:sub(1, 29))
--> "Cannot read file: /dev/zero: "
