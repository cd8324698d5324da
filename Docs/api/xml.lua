---@meta

---XML as tables. No permission needed.
---@class app.xml
app.xml = {}

---@class app.xml.Element
---@field tag string
---@field attributes? table<string, string> `nil` without any
---@field text? string without blanks and line breaks at its ends. Beside children only one of the texts is kept, so this doesn't suit web pages
---@field children? app.xml.Element[] `nil` without any

---```lua
---local root = app.xml.parse('<list><photo name="a.jpg">Lina</photo></list>')
---root.children[1].attributes.name --> "a.jpg"
---root.children[1].text --> "Lina"
---```
---@param text string
---@return app.xml.Element? root
---@return Failure? failure also beyond 100 levels
function app.xml.parse(text) end

---```lua
---app.file.write(folder .. "/list.xml", "<list/>")
---app.xml.parseFile(folder .. "/list.xml").tag --> "list"
---```
---@param path string of a file in UTF-8, whatever it says of itself
---@return app.xml.Element? root
---@return Failure? failure
function app.xml.parseFile(path) end

---@class app.xml.GenerateItem
---@field tag string
---@field attributes? table<string, any> `true` becomes `1`, a table JSON
---@field text? any the same; it stands behind the children
---@field children? app.xml.GenerateItem[]

---Makes a whole document, each element on its own line.
---```lua
---local photos = { { tag = "photo", attributes = { name = "a.jpg" }, text = "Lina & Otto" } }
---app.file.write(folder .. "/list.xml", app.xml.generate { tag = "list", children = photos }) --> true
---```
---@param document app.xml.GenerateItem
---@return string? xml
---@return Failure? failure when an element has no tag, and for names and control characters that XML doesn't allow
function app.xml.generate(document) end
