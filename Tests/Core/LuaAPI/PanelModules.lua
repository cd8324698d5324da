-- Items in the panel, the badge and lists to search: a title, the code and what it returns as JSON.

---- functions without arguments
local item = app.statusbar.create()
local answers = {}
local function note(name, value, failure) answers[name] = { tostring(value), failure and failure.message } end
note("chooser.show", app.chooser.show())
note("dock.setBadge", app.dock.setBadge())
note("dock.getBadge", app.dock.getBadge())
note("dock.removeBadge", app.dock.removeBadge())
note("dock.bounce", type(app.dock.bounce()))
note("dock.cancelBounce", app.dock.cancelBounce())
for _, name in ipairs { "setTitle", "setIcon", "setTooltip", "setMenu", "delete" } do note("item." .. name, item[name](item)) end
note("statusbar.list", #app.statusbar.list())
note("statusbar.deleteAll", app.statusbar.deleteAll())
return answers
--> {"chooser.show":["nil","Missing items argument (array of {text, ...})"],"dock.bounce":["number"],"dock.cancelBounce":["false","Missing requestId argument (number)"],"dock.getBadge":[""],"dock.removeBadge":["true"],"dock.setBadge":["false","Missing text argument (string or number)"],"item.delete":["true"],"item.setIcon":["false","Invalid arguments"],"item.setMenu":["false","Invalid arguments"],"item.setTitle":["false","Invalid arguments"],"item.setTooltip":["false","Invalid arguments"],"statusbar.deleteAll":["true"],"statusbar.list":["0"]}

---- badges
local shown = {}
for _, badge in ipairs { 5, -3, 2.5, 0.1, 3e9, "new", "" } do
    app.dock.setBadge(badge)
    shown[#shown + 1] = app.dock.getBadge()
end
app.dock.setBadge(7)
for _, refused in ipairs { true, {}, 1e300 } do shown[#shown + 1] = app.dock.setBadge(refused) end
shown[#shown + 1] = app.dock.getBadge()
return shown
--> ["5","-3","2.5","0.1","3000000000","new","",false,false,false,"7"]

---- requests for attention
return { app.dock.cancelBounce(app.dock.bounce("CRITICAL")), app.dock.cancelBounce(3.9), app.dock.cancelBounce("3"),
    app.dock.cancelBounce(1e300), (app.dock.cancelBounce(0 / 0)) }
--> [true,true,false,false,false]

---- three items at most
local items = {}
for index = 1, 3 do items[index] = app.statusbar.create { title = "Item " .. index, tooltip = index == 2 and "Tip" or nil } end
local message = select(2, app.statusbar.create()).message
items[1]:delete()
local again = select(2, items[1]:delete()).message == "Status bar item not found: " .. items[1].__statusbar_id
items[3]:setTitle("New")
local fourth = app.statusbar.create("no table")
local list = app.statusbar.list()
table.sort(list, function(a, b) return (a.title or "") < (b.title or "") end)
for _, entry in ipairs(list) do entry.id = entry.id:find("^mb_%x%x%x%x%x%x%x%x$") end
return { message, again, fourth.__type, list }
--> ["Maximum status bar item limit reached (3)",true,"StatusBarItem",[{"id":1},{"id":1,"title":"Item 2","tooltip":"Tip"},{"id":1,"title":"New"}]]

---- items that can't be chosen from
local function message(...) return select(2, app.chooser.show(...)).message:sub(1, 13) end
return { message {}, message { "a" }, message { {}, "a" }, message("a"), message { { title = "a" } } }
--> ["Missing items","Missing items","Missing items","Missing items","The items hav"]

---- a menu of thousands doesn't keep the plugin waiting
local entries = {}
for number = 1, 20000 do entries[number] = { title = "Entry " .. number } end
return app.statusbar.create({ title = "Long" }):setMenu(entries)
--> true
