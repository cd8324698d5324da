-- What plugins exchange with other programs: a title, the code and what it returns as JSON. `folder`
-- ends with a slash. `copy(type, contents)` lets another program fill the clipboard, and
-- `clipboard()` tells what is on it.

---- calls without arguments
local answers = {}
local function try(module, names)
    for name in names:gmatch("%a+") do
        local value, failure = app[module][name]()
        answers[#answers + 1] = name .. ": " .. tostring(value) .. ", " .. failure.message
    end
end
try("clipboard", "setText setFiles getImage setImage setHTML setRTF writeMultiple watch unwatch")
try("share", "show sendTo")
try("shortcuts", "run")
return answers
--> ["setText: false, Missing text argument","setFiles: false, Missing files argument","getImage: false, Missing savePath argument","setImage: false, Missing imagePath argument","setHTML: false, Missing html argument","setRTF: false, Missing rtf argument","writeMultiple: false, Missing items argument (array of {type, data})","watch: nil, Missing callback function argument","unwatch: false, Missing watcher id argument","show: false, Missing items argument","sendTo: false, Missing service name argument","run: nil, Missing shortcut name argument"]

---- text of another program, with the null character at its end
copy("UTF8_STRING", "你好\0")
return clipboard()
--> [{"hasImage":false,"text":"你好"},["public.utf8-plain-text"],true,false,false]

---- HTML in UTF-16
copy("text/html", "\255\254<\0b\0>\0-\78")
return clipboard()
--> [{"hasImage":false,"html":"<b>中"},["public.html"],false,false,false]

---- a file of another program
copy("text/uri-list", "file:///tmp/a%20b\r\n")
return clipboard()
--> [{"files":["/tmp/a b"],"hasImage":false},["public.file-url"],false,true,false]

---- a web address
copy("text/uri-list", "https://example.com/\r\n")
local answer = clipboard()
answer[6] = app.clipboard.getFiles() == nil
return answer
--> [{"hasImage":false},["public.url"],false,true,false,true]

---- a picture of another program
app.qrcode.generate("x", { path = folder .. "x.png" })
copy("image/png", io.open(folder .. "x.png"):read("*a"))
local answer = clipboard()
answer[6] = app.clipboard.getImage(folder .. "new/y.GIF")
answer[7] = app.image.size(folder .. "new/y.GIF").width
answer[8] = io.open(folder .. "new/y.GIF"):read(3)
return answer
--> [{"hasImage":true},["public.png"],false,false,true,true,256,"GIF"]

---- a program that doesn't answer
copy("UTF8_STRING", "late")
os.execute("kill -STOP $(cat " .. folder .. "pid)")
local start = os.time()
local contents = app.clipboard.getContents()
local isQuick = os.time() - start < 8
local _, failure = app.clipboard.getTypes()
os.execute("kill -CONT $(cat " .. folder .. "pid)")
return { contents, isQuick, failure.message, app.clipboard.getText() }
--> [{"hasImage":false},true,"Cannot read pasteboard types","late"]

---- what other programs get
local c, answers = app.clipboard, {}
local function paste(type)
    os.execute("xclip -o -selection clipboard -t " .. type .. " >" .. folder .. "pasted")
    answers[#answers + 1] = io.open(folder .. "pasted"):read("*a")
end
c.setText("你好") paste("UTF8_STRING")
c.setHTML("<i>中</i>") paste("text/html")
c.setRTF("{\\rtf1 a}") paste("text/rtf") paste("application/rtf")
c.setFiles({ "/tmp/a b", "/tmp/中" }) paste("x-special/gnome-copied-files") paste("UTF8_STRING")
-- A name that isn't UTF-8.
local old = "/tmp/\244\143\187\137"
answers[7] = c.setFiles({ old }) and c.getFiles()[1] == old
return answers
--> ["你好","<i>中</i>","{\\rtf1 a}","{\\rtf1 a}","copy\nfile:///tmp/a%20b\nfile:///tmp/%E4%B8%AD","/tmp/a b\n/tmp/中",true]

---- several kinds at once
local c = app.clipboard
app.qrcode.generate("x", { path = folder .. "x.png" })
c.writeMultiple({ { type = "text", data = "old" }, { type = "text", data = "new" }, { type = "html", data = "<p>" },
    { type = "rtf", data = "{}" }, { type = "files", data = { "/tmp" } }, { type = "image", data = folder .. "x.png" } })
local all = c.getContents()
local emptyList, none = c.writeMultiple({}), c.setFiles({ "/tmp", "" })
local refused = {}
for i, item in ipairs { { type = "sound", data = "x" }, { type = "text", data = 5 }, { data = "x" }, { type = "image", data = "/none" },
    { type = "files", data = { "" } } } do
    refused[i] = select(2, c.writeMultiple { { type = "text", data = "x" }, item }).message
end
return { all, c.getText(), emptyList, none, refused, c.getText(), c.clear() }
--> [{"files":["/tmp"],"hasImage":true,"html":"<p>","rtf":"{}","text":"new"},"new",false,false,["Unknown type of item: sound","No data that fits an item of the type text","Unknown type of item: ","Failed to load image: /none: 「none」不存在。","No data that fits an item of the type files"],"new",true]

---- a picture for others
local c = app.clipboard
app.qrcode.generate("x", { path = folder .. "x.png", size = 100 })
local answer = { c.setImage(folder .. "x.png"), c.getTypes(), c.hasImage(), c.getImage(folder .. "y.png"),
    app.image.size(folder .. "y.png").width, select(2, c.setImage("/none")).message }
c.clear()
answer[7] = select(2, c.getImage(folder .. "z.png")).message
return answer
--> [true,["public.png"],true,true,100,"Failed to load image: /none: 「none」不存在。","No image in pasteboard"]

---- too many watchers
local c = app.clipboard
local first = c.watch(print)
for _ = 2, 5 do c.watch(print) end
local answer = { select(2, c.watch(print)).message, select(2, c.watch("print")).message, #c.watchers(), c.unwatch(first),
    select(2, c.unwatch("cb_x")).message, #c.watchers(), c.unwatchAll(), #c.watchers(), #first }
return answer
--> ["Maximum clipboard watcher limit reached (5)","First argument must be a function",5,true,"Watcher not found: cb_x",4,true,0,11]

---- who takes what
local function names(items)
    local names = {}
    for _, service in ipairs(app.share.services(items)) do names[#names + 1] = service.name .. ": " .. service.title end
    return table.concat(names, ", ")
end
return { names("text"), names({ "text", folder .. "a b.txt" }), names(folder .. "a b.txt"), names(folder), names({ "x", 1 }),
    #app.share.services() }
--> ["email: 电子邮件","email: 电子邮件","email: 电子邮件, beam: Beam","","",1]

---- services that can't be had
local s = app.share
return { select(2, s.sendTo("airdrop", "x")).message, select(2, s.sendTo("Email", folder)).message,
    select(2, s.sendTo("email", {})).message, select(2, s.sendTo("email")).message, select(2, s.show({ "x", 1 })).message }
--> ["Sharing service not found: airdrop","Service cannot perform with given items","No valid items to share","Missing items argument","No valid items to share"]

---- new messages
local function message(service, items)
    os.remove(folder .. "mail")
    app.share.sendTo(service, items)
    local lines
    repeat
        os.execute("sleep 0.05")
        local file = io.open(folder .. "mail")
        lines = file and file:read("*a") or ""
    until lines:find("mailto:.*\n")
    return lines
end
local mixed = message("EMAIL", { "a & b % \\ \"中\"", folder .. "a b.txt", "https://example.com/?a=b" })
-- Thunderbird parts attachments at commas.
io.open(folder .. "b, c.txt", "w"):close()
local withComma = message("email", folder .. "b, c.txt")
return { (mixed:gsub(folder:gsub("%p", "%%%0"), "")), withComma:match("&attach=file%%3A.*%%2F(b.*)\n") }
--> ["GNOME\n--utf8\n--attach\na b.txt\nmailto:?body=a%20%26%20b%20%25%20%5C%20%22%E4%B8%AD%22%0Ahttps%3A%2F%2Fexample.com%2F%3Fa%3Db\n","b%252C%2520c.txt"]

---- shortcuts
local s = app.shortcuts
local long = ("a"):rep(3000000)
return { s.list(), s.run("a \"b\"; c"), s.run("-x", { input = { "1", "2" } }), s.run("x", { input = 5 }),
    #s.run("x", { input = long }) > #long, s.run("deaf", { input = long }), select(2, s.run("silent")).message,
    select(2, s.run("broken")).message }
--> [[{"name":"One"},{"folder":"Home","name":"Two"}],"[run][a \"b\"; c]","[run][-i][-][--][-x]1\n2","[run][x]",true,"","","Shortcut failed with exit code 3"]
