-- What plugins do with files and documents: a title, the code and what it returns as JSON. These
-- lines run before each case; `folder` ends with a slash.

-- What the functions answer without arguments.
function without(module, names)
    local answers = {}
    for name in names:gmatch("%a+") do
        local first, failure = app[module][name]()
        answers[#answers + 1] = tostring(first) .. (failure and " " .. failure.message or "")
    end
    return answers
end

-- Without the folder.
function short(text)
    local first, last = text:find(folder, 1, true)
    return first and text:sub(1, first - 1) .. text:sub(last + 1) or text
end

-- Writes a PDF. Each page is its text, or a table with `content`, `box` and `extra` entries.
function pdf(name, pages, info)
    local objects = { "<< /Type /Catalog /Pages 2 0 R >>", "",
        "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>", info or "<< >>" }
    local kids = {}
    for _, page in ipairs(pages) do
        if type(page) == "string" then page = { content = "BT /F 20 Tf 20 50 Td (" .. page .. ") Tj ET" } end
        objects[#objects + 1] = ("<< /Length %d >>\nstream\n%s\nendstream"):format(#page.content, page.content)
        objects[#objects + 1] = ("<< /Type /Page /Parent 2 0 R /MediaBox [%s] /Contents %d 0 R %s"
            .. " /Resources << /Font << /F 3 0 R >> >> >>"):format(page.box or "0 0 200 100", #objects, page.extra or "")
        kids[#kids + 1] = #objects .. " 0 R"
    end
    objects[2] = ("<< /Type /Pages /Count %d /Kids [%s] >>"):format(#kids, table.concat(kids, " "))
    local text, places = "%PDF-1.4\n", {}
    for number, object in ipairs(objects) do
        places[number] = ("%010d 00000 n \n"):format(#text)
        text = text .. number .. " 0 obj\n" .. object .. "\nendobj\n"
    end
    app.file.write(folder .. name, text .. ("xref\n0 %d\n0000000000 65535 f \n%strailer\n<< /Size %d /Root 1 0 R"
        .. " /Info 4 0 R >>\nstartxref\n%d\n%%%%EOF\n"):format(#objects + 1, table.concat(places), #objects + 1, #text))
    return folder .. name
end

-- The texts of a PDF's pages.
function textsOf(path)
    local texts = {}
    for page = 1, app.pdf.info(path).pageCount do texts[page] = app.pdf.getText(path, page) end
    return table.concat(texts, " ")
end

---- files without arguments
return without("file", [[read write append copy move delete mkdir size creationDate modificationDate permissions
    attributes chmod list glob find link readlink]])
--> ["nil Invalid arguments","false Invalid arguments","false Invalid arguments","false Invalid arguments","false Invalid arguments","false Invalid arguments","false Invalid arguments","nil Invalid arguments","nil Invalid arguments","nil Invalid arguments","nil Invalid arguments","nil Invalid arguments","false Invalid arguments","nil Invalid arguments","nil Invalid arguments","nil Invalid arguments","false Invalid arguments","nil Invalid arguments"]

---- the desktop and the trash without arguments
return { without("finder", "open openWith select reveal"), without("trash", "moveToTrash") }
--> [["false Missing path argument","false Missing path or appName argument","false Missing path argument","false Missing path argument"],["nil Usage: trash.moveToTrash(path) or trash.moveToTrash({path1, path2})"]]

---- documents and details without arguments
return { without("pdf", "info getText merge split extractPages toImages"), without("metadata", "get search"),
    without("xattr", "get set list remove getTags setTags addTag removeTag getComment setComment") }
--> [["nil Missing path argument","nil Missing path argument","false Missing paths array or outputPath argument","false Missing path or outputDir argument","false Missing path, outputPath or pages argument","false Missing path or outputDir argument"],["nil Missing path argument","nil Missing query argument"],["nil Usage: xattr.get(path, name)","false Usage: xattr.set(path, name, value)","nil Missing path argument","false Usage: xattr.remove(path, name)","nil Missing path argument","false Usage: xattr.setTags(path, tags)","false Usage: xattr.addTag(path, tag)","false Usage: xattr.removeTag(path, tag)","nil Missing path argument","false Usage: xattr.setComment(path, comment)"]]

---- archives and types without arguments
return { without("archive", "extract compress list"),
    without("uti", "fromExtension fromMimeType toExtension toMimeType conforms forFile description") }
--> [["false Missing archivePath or destPath argument","false Missing sourcePath or archivePath argument","nil Missing archivePath argument"],["nil Missing extension argument","nil Missing MIME type argument","nil Missing UTI argument","nil Missing UTI argument","false","nil Missing path argument","nil Missing UTI argument"]]

---- what is written comes back
local f, path = app.file, folder .. "a.txt"
local text = "\239\187\191中 😀\r\n"
f.write(path, text)
f.append(path, "1")
f.append(path, "2")
f.write(folder .. "empty", "")
return { f.read(path) == text .. "12", f.read(folder .. "empty"), f.size(path), f.write(folder .. "none/a", "x"),
    f.list(folder .. "none") == nil }
--> [true,"",15,false,true]

---- why there is no answer
local f, none, result = app.file, folder .. "none", {}
local function why(first, failure)
    result[#result + 1] = tostring(first and #first) .. (failure and #failure.message > 0 and " why" or "")
end
for _, name in ipairs { "size", "creationDate", "attributes", "list", "readlink", "find" } do why(f[name](none)) end
why(f.glob(none, "*"))
why(f.glob(folder, "$x"))
why(f.readlink(folder))
return result
--> ["nil why","nil why","nil why","nil why","nil why","0 why","0 why","nil why","nil why"]

---- what can't be looked up isn't called missing
local path, result = folder .. ("x"):rep(300), {}
for name, call in pairs {
    extract = function() return app.archive.extract(path, folder) end,
    compress = function() return app.archive.compress(path, folder .. "a.zip") end,
    list = function() return app.archive.list(path) end,
    get = function() return app.metadata.get(path) end,
    recognize = function() return app.ocr.recognize(path) end,
    playFile = function() return app.audio.playFile(path) end,
    open = function() return app.finder.open(path) end,
    watch = function() return app.watcher.watch(path, print) end,
} do
    local _, failure = call()
    if not failure.message:find("无法读取", 1, true) then result[name] = failure.message end
end
return result
--> {}

---- the reason is that of the function before
local none = folder .. "none"
return { select(2, app.json.parse(app.file.read(none))).message, select(2, app.file.read(app.file.temp { dir = none })).message,
    select(2, app.file.write(none, app.csv.generate {})).message, select(2, app.json.parse(nil, { code = 1 })).message }
--> ["「none」不存在。","「none」不存在。","Missing rows argument (expected array of arrays)","Missing JSON string argument"]

---- a folder into itself
local f, from, to = app.file, folder .. "a", folder .. "a/b/c"
f.mkdir(folder .. "a/b")
return { select(2, f.copy(from, to)).message, select(2, f.move(from, to)).message, f.list(folder .. "a/b") }
--> ["不能把「a」放进它自己里面。","不能把「a」放进它自己里面。",{}]

---- a folder whose name isn't UTF-8
local f = app.file
os.execute("cd '" .. folder .. [['; mkdir "$(printf '\311\342')"]])
local old = folder .. f.list(folder)[1] .. "/"
f.write(old .. "text", "text")
app.qrcode.generate("x", { path = old .. "x.png" })
return { f.read(app.trash.moveToTrash(old .. "text")), f.list(old), app.metadata.get(old .. "x.png", { "kMDItemPixelWidth" }),
    f.delete(old) }
--> ["text",["x.png"],{"kMDItemPixelWidth":256},true]

---- what is no text
local f = app.file
local file = io.open(folder .. "null", "wb")
file:write("a\0b")
file:close()
os.execute("printf '\\377' > '" .. folder .. "latin'")
local function why(path) return (select(2, f.read(path)).message:sub(1, 22)) end
return { why(folder .. "null"), why(folder .. "latin"), why("/dev/zero") ~= nil, why(folder) ~= nil, f.read(1) == nil }
--> ["File is not valid UTF-","File is not valid UTF-",true,true,true]

---- data that begins with a byte-order mark
local path = folder .. "a"
app.file.write(path, "\239\187\191[1]")
local json = app.json.readFile(path)
app.file.write(path, "\239\187\191<a/>")
return { json, app.xml.parseFile(path).tag }
--> [[1],"a"]

---- which data file is damaged
local path, result = folder .. "a", {}
app.file.write(path, "<a>")
for index, read in ipairs { app.json.readFile, app.xml.parseFile, app.plist.read } do
    result[index] = select(2, read(path)).message:find(path, 1, true) ~= nil
end
local file = io.open(path, "wb")
file:write("a,b\n1,2\n3\0\0\0")
file:close()
result[4] = select(2, app.csv.parseFile(path)).message:find(path, 1, true) ~= nil
return result
--> [true,true,true,true]

---- nothing is overwritten
local f, a, b = app.file, folder .. "a", folder .. "b"
f.write(a, "a")
f.write(b, "b")
return { f.copy(a, b), f.move(a, b), f.link(a, b), f.read(a), f.read(b), f.copy(a, folder .. "c"), f.move(b, folder .. "d"),
    f.read(folder .. "c") .. f.read(folder .. "d") }
--> [false,false,false,"a","b",true,true,"ab"]

---- folders and short-lived items
local f = app.file
local inner = folder .. "x/y/z"
local made = { f.mkdir(inner), f.mkdir(inner), f.delete(folder .. "x"), (f.delete(folder .. "x")) }
local path = f.temp { dir = folder .. "new/", suffix = ".d", directory = true }
return { made, f.attributes(path).isDirectory, path:match("new/tmp_[%x-]+%.d$") ~= nil, f.temp { dir = folder .. "none" },
    f.read(f.temp { prefix = "p" }), f.temp() ~= f.temp(), f.temp { dir = "" }:sub(1, 1) }
--> [[true,true,true,false],true,true,false,"",true,"/"]

---- attributes
local f, path = app.file, folder .. "a"
f.write(path, "12345")
f.link("a", folder .. "link")
local item, link = f.attributes(path), f.attributes(folder .. "link")
return { item.size, item.isFile, item.isDirectory, link.isSymbolicLink, link.isFile, f.readlink(folder .. "link"),
    f.readlink(path) == nil, math.abs(f.modificationDate(path) - os.time()) < 5, f.attributes(folder .. "none") == nil }
--> [5,true,false,true,false,"a",true,true,true]

---- permissions
local f, path = app.file, folder .. "a"
f.write(path, "")
local result = {}
for _, mode in ipairs { "750", "0755", 493, 755, "0o755", "8", "", " 7", "7 ", 1.5, 0 } do
    local done, failure = f.chmod(path, mode)
    result[#result + 1] = done and f.permissions(path) or failure.message
end
return result
--> ["750","755","755","1363","Invalid mode argument","Invalid mode argument","Invalid mode argument","Invalid mode argument","Invalid mode argument","Invalid mode argument","0"]

---- patterns for paths
local f = app.file
for _, name in ipairs { "a.txt", "b.txt", ".c.txt", "notes.md", "中.x", "e\204\129.y", "sub/deep.txt", "[a]*/in", "a" } do
    f.mkdir((folder .. name):match(".*/"))
    f.write(folder .. name, "")
end
f.link("none", folder .. "d.txt")
local result = {}
for _, pattern in ipairs { "*.txt", ".*.txt", "*.txt  *.md", "none*", "notes.md", "/sub/*", "s*/*.txt", "?.x", ".*", ".*/a.txt",
    "sub/../a.txt", "[ab].txt", "*.txt;", "$HOME", "{a,b}", "???.x s??/*" } do
    local paths = f.glob(folder, pattern)
    for index, path in ipairs(paths or {}) do paths[index] = path:sub(#folder + 2) end
    result[#result + 1] = paths and table.concat(paths, " ") or "refused"
end
result[#result + 1] = #f.glob(folder .. "[a]*", "*")
result[#result + 1] = #f.glob("", "*") + #f.glob(folder .. "a", "*")
-- Names from a Mac have the accent behind its letter.
result[#result + 1] = #f.glob(folder, "e*.y")
result[#result + 1] = f.glob("/", "et?")[1]
return result
--> ["a.txt b.txt",".c.txt","a.txt b.txt notes.md","","notes.md","sub/deep.txt","sub/deep.txt","中.x",".c.txt","","sub/../a.txt","a.txt b.txt","refused","refused","refused","sub/deep.txt",1,0,1,"/etc"]

---- searching a tree
local f = app.file
for _, name in ipairs { "a/b/photo.JPG", "a/photo.jpg", "a/.hidden/photo.jpg", "a/listed/photo.jpg", "a/x+y.txt" } do
    f.mkdir((folder .. name):match(".*/"))
    f.write(folder .. name, "")
end
f.write(folder .. "a/.hidden", "")
f.write(folder .. "a/b/.hidden", "other\n")
f.link("..", folder .. "a/b/up")
f.link(folder .. "a", folder .. "start")
local function names(path, options)
    local found = f.find(path, options)
    for index, item in ipairs(found) do found[index] = item:sub(#path + 2) end
    table.sort(found)
    return table.concat(found, " ")
end
local top = folder .. "a"
return { names(top, { name = "*.jpg" }), names(top, { name = "PHOTO.???", maxDepth = 1 }), names(top, { type = "directory" }),
    names(top, { type = "file", maxDepth = 2, name = "*u*" }), #f.find(top, { limit = 0 }), names(top, { name = "X+Y.*" }),
    names(folder .. "start", { name = "up" }), f.find(folder .. "none"), #f.find(top, 1) }
--> ["b/photo.JPG listed/photo.jpg photo.jpg","photo.jpg","b listed","b/up",1,"x+y.txt","b/up",{},7]

---- patterns in the wrong place don't find all
local find = app.file.find
return { find(folder, "*.txt") == nil, find(folder, { "*.txt" }) == nil, find(folder, { name = { "*.txt", "*.md" } }) == nil,
    #find(folder, {}) }
--> [true,true,true,0]

---- names from a Mac
app.file.write(folder .. "Gro\204\136\195\159e.txt", "")
return { #app.file.find(folder, { name = "Größe.*" }), #app.file.find(folder, { name = "GRO\204\136?E.txt" }) }
--> [1,1]

---- items that the folder lists as hidden
local f = app.file
f.mkdir(folder .. "a/secret")
f.write(folder .. "a/secret/x", "")
f.write(folder .. "a/y", "")
f.write(folder .. "a/.hidden", "secret")
return f.find(folder .. "a")[1]:sub(#folder + 1)
--> "a/y"

---- the trash
local f, trash = app.file, app.trash.moveToTrash
local function new(name) f.write(folder .. name, name) return folder .. name end
local first, second = trash(new("a%20b.txt")), trash(new("a%20b.txt"))
f.link("none", folder .. "link")
local link = trash(folder .. "link")
local moved, failure = trash { new("one"), folder .. "none", new("two") }
local info = f.read((first:gsub("/files/(.*)$", "/info/%1.trashinfo")))
local nothing, missing = trash(folder .. "none")
return { first:match("[^/]+$"), second:match("[^/]+$"), f.read(second), f.readlink(link), #moved, failure.message == missing.message,
    nothing == nil, info:match("Path=(.-)\n"):sub(-12), #f.list(folder), trash {} == nil, trash { folder .. "none" } == nil }
--> ["a%20b.txt","a%20b 2.txt","a%20b.txt","none",2,true,true,"/a%2520b.txt",0,true,true]

---- many of one name in the trash
local f, names = app.file, {}
for number = 1, 12 do
    f.write(folder .. "Thumbs.db", tostring(number))
    local path = app.trash.moveToTrash(folder .. "Thumbs.db")
    names[number] = path:match("[^/]+$") .. ": " .. f.read(path)
    -- Some have been taken back.
    if number == 8 then f.delete(path) f.delete((path:gsub("/files/(.*)$", "/info/%1.trashinfo"))) end
end
return { names[1], names[2], names[3], names[8], names[9], names[12] }
--> ["Thumbs.db: 1","Thumbs 2.db: 2","Thumbs 3.db: 3","Thumbs 8.db: 8","Thumbs 8.db: 9","Thumbs 11.db: 12"]

---- a folder takes what lies in it into the trash
local f = app.file
f.mkdir(folder .. "box")
f.write(folder .. "box/a", "text")
local moved = app.trash.moveToTrash { folder .. "box/a", folder .. "box" }
return { moved[1] == moved[2] .. "/a", f.read(moved[1]), #moved, #f.list(folder) }
--> [true,"text",2,0]

---- a list of all names in a folder takes only what is in it into the trash
app.file.mkdir(folder .. "box")
local moved = app.trash.moveToTrash { folder .. "box/.", folder .. "box/..", folder .. "box/../box/." }
return { moved == nil, app.file.list(folder) }
--> [true,["box"]]

---- names without their folder mean nothing of the same name elsewhere
local f, names = app.file, { "here" }
f.write("here", "text")
f.write(folder .. "old", "text")
return { f.delete("here"), f.move("here", folder .. "there"), f.move(folder .. "old", "new"), app.trash.moveToTrash("here") == nil,
    app.trash.moveToTrash(names) == nil, f.read("here"), f.delete(app.path.normalize("here")) }
--> [false,false,false,true,true,"text",true]

---- a folder is no name for a file
local f = app.file
f.write(folder .. "a", "text")
f.mkdir(folder .. "old")
return { f.copy(folder .. "a", folder .. "new/"), f.move(folder .. "a", folder .. "new/"),
    f.move(folder .. "old", folder .. "new/"), f.read(folder .. "a"), f.list(folder .. "new") }
--> [false,false,true,"text",{}]

---- archives there and back
local f, a = app.file, app.archive
local name = "-it's $HOME [x] 中.txt"
f.mkdir(folder .. "top")
f.write(folder .. "top/" .. name, "text")
local result = {}
for _, suffix in ipairs { "zip", "ZIP", "tar", "tar.gz", "tbz2", "7z", "other" } do
    local archive, target = folder .. "new/a." .. suffix, folder .. "out " .. suffix
    local done = a.compress(folder .. "top", archive) and a.extract(archive, target)
    result[#result + 1] = done and (f.read(target .. "/" .. name) or f.read(target .. "/top/" .. name)) .. #a.list(archive)
end
return result
--> ["text1","text1","text2","text2","text2","text2","text1"]

---- what an archive could lose
local f, a = app.file, app.archive
local text, zip = folder .. "a.txt", folder .. "a.zip"
f.write(text, "text")
f.link("a.txt", folder .. "link")
os.execute("mkfifo '" .. folder .. "pipe'; mkdir '" .. folder .. "names'; cd '" .. folder .. [[names'
    touch "$(printf '\311\342')" "$(printf '\311\343')"]])
local names = table.concat(f.list(folder .. "names"))
local function why(...) return short(select(2, a.compress(...)).message) end
local result = { why(text, zip, 1234), why(text, zip, app.path.name()), why(text, zip, "\255"),
    a.compress(text, zip, false), why(zip, zip), why(folder .. "pipe", folder .. "b.zip"),
    a.list(folder .. "pipe") == nil }
f.link("a.zip", folder .. "b.zip")
result[#result + 1] = { a.compress(zip, folder .. "b.zip"), a.list(folder .. "b.zip"), a.list(zip) }
a.compress(folder .. "link", zip)
a.extract(zip, folder .. "out")
result[#result + 1] = { f.attributes(folder .. "out/link").isFile, f.read(folder .. "out/link") }
for _, suffix in ipairs { "zip", "7z", "tar" } do
    a.compress(folder .. "names", folder .. "names." .. suffix)
    a.extract(folder .. "names." .. suffix, folder .. suffix)
    result[#result + 1] = table.concat(f.list(folder .. suffix .. (suffix == "zip" and "" or "/names"))) == names
end
return result
--> ["The password must be a string","Missing path argument","Text must be UTF-8 without null characters",true,"An archive can't hold itself: a.zip","Neither a file nor a folder: pipe",true,[false,["a.txt"],["a.txt"]],[true,"text"],true,true,true]

---- archives that fail
local f, a = app.file, app.archive
local function why(_, failure) return failure and short(failure.message) end
f.mkdir(folder .. "empty")
f.write(folder .. "file", ("text"):rep(1000))
local result = { why(a.compress(folder .. "file", folder .. "a.7z", "secret")), why(a.extract(folder .. "none", folder .. "x")),
    why(a.list(folder .. "none")), why(a.compress(folder .. "none", folder .. "a.zip")) }
a.compress(folder .. "empty", folder .. "empty.zip")
result[5] = why(a.list(folder .. "empty.zip"))
result[6] = a.extract(folder .. "empty.zip", folder .. "nothing")
result[7] = a.list(folder .. "file") == nil
result[8] = why(a.extract(folder .. "empty.zip", folder .. "file")):match("^Failed to create destination directory: ")
result[9] = f.attributes(folder .. "a.7z") == nil
return result
--> ["Password protection is not supported for this archive format","Archive file not found: none","Archive file not found: none","Source path not found: none","empty.zip: Unknown error",true,true,"Failed to create destination directory: ",true]

---- a password and a link to a folder
local f, a = app.file, app.archive
f.mkdir(folder .. "real")
f.write(folder .. "real/file", "text")
f.link("real", folder .. "link")
a.compress(folder .. "link", folder .. "plain.zip")
a.compress(folder .. "link", "beside.zip", "it's 密码")
return { a.list(folder .. "plain.zip"), a.list(folder .. "beside.zip"), a.extract(folder .. "beside.zip", folder .. "out", "wrong"),
    f.attributes(folder .. "out") == nil, a.extract(folder .. "beside.zip", folder .. "out", "it's 密码"), f.read(folder .. "out/link/file") }
--> [["file"],["link/","link/file"],false,true,true,"text"]

---- types of extensions and back
local u, result = app.uti, {}
for _, extension in ipairs { "png", "JPEG", "txt", "plist", "otf", "md", "x/y", "nothing-known", ".nothing-known", "mp4", "gz", "ics", "vcf", "ogg" } do
    local type = u.fromExtension(extension)
    result[#result + 1] = type .. " " .. tostring(u.toExtension(type)) .. " " .. tostring(u.toMimeType(type))
end
return result
--> ["public.png png image/png","public.jpeg jpeg image/jpeg","public.plain-text txt text/plain","com.apple.property-list plist nil","public.opentype-font otf font/otf","dyn.text/markdown md text/markdown","dyn.x%2Fy x/y nil","dyn.nothing-known nothing-known nil","dyn.nothing-known nothing-known nil","public.mpeg-4 mp4 video/mp4","org.gnu.gnu-zip-archive gz application/gzip","com.apple.ical.ics ics text/calendar","public.vcard vcf text/vcard","org.xiph.ogg-audio ogg audio/ogg"]

---- types of files and MIME types
local f, u = app.file, app.uti
f.write(folder .. "script", "#!/bin/sh\n")
f.write(folder .. "empty", "")
f.link("none", folder .. "link")
return { u.fromMimeType("text/html; charset=utf-8"), u.fromMimeType("image/jpg"), u.fromMimeType("image/x-canon-cr2"), (select(2, u.fromMimeType("html")).message),
    (select(2, u.fromExtension("")).message), u.forFile(folder .. "script"), u.forFile(folder .. "empty"), u.forFile(folder),
    u.forFile(folder .. "link"), u.forFile(folder .. "none") == nil, (select(2, u.toExtension("public.image")).message),
    u.description("public.png") ~= nil, u.description("public.nothing") == nil }
--> ["public.html","public.jpeg","dyn.image/x-canon-cr2","No UTI found for MIME type: html","No UTI found for extension: ","public.shell-script","public.data","public.folder","public.symlink",true,"No extension found for UTI: public.image",true,true]

---- which types conform
local c = app.uti.conforms
return { c("public.png", "public.image"), c("public.png", "public.item"), c("public.png", "public.png"), c("public.image", "public.png"),
    c("public.shell-script", "public.text"), c("dyn.text/markdown", "public.plain-text"), c("dyn.unknown", "public.data"),
    c("dyn.image/x-canon-cr2", "public.item"), c("public.none", "public.none"), c("public.png"), c("com.adobe.pdf", "public.content") }
--> [true,true,true,false,true,true,true,true,false,false,true]

---- films, sounds, pictures and archives without a type of their own
local u, result = app.uti, {}
for extension, group in pairs { mkv = "public.movie", webm = "public.movie", ogg = "public.audio", opus = "public.audio",
    avif = "public.image", cr2 = "public.image", ["tar.xz"] = "public.archive", zst = "public.archive" } do
    if not u.conforms(u.fromExtension(extension), group) then result[#result + 1] = extension end
end
for _, extension in ipairs { "odp", "cbr", "svgz" } do
    if u.conforms(u.fromExtension(extension), "public.archive") then result[#result + 1] = extension end
end
app.file.write(folder .. "film.mkv", "")
return { result, #app.metadata.search("kMDItemContentTypeTree == 'public.movie'", folder) }
--> [{},1]

---- what a PDF holds
local p = app.pdf
local path = pdf("a.pdf", { "one", "", "three" }, "<< /Title (Titel) /Author <FEFF4E2D> /Subject () /Keywords [(a) (b)] >>")
local plain, none = p.info(pdf("b.pdf", {}, "<< /Keywords (a b) >>")), p.getText(folder .. "b.pdf")
app.file.write(folder .. "c.pdf", "no PDF")
return { p.info(path), plain, none, p.getText(path), p.getText(path, "3"), p.getText(path, 2.5) == p.getText(path),
    (select(2, p.getText(path, 4)).message), short(select(2, p.info(folder .. "c.pdf")).message),
    (select(2, p.info(folder .. "none")).message:sub(1, 21)) }
--> [{"author":"中","keywords":["a","b"],"pageCount":3,"title":"Titel"},{"pageCount":0},"","one\nthree","three",true,"Page 4 out of range (1-3)","Failed to parse PDF: c.pdf","Failed to read file: "]

---- a locked PDF
local path = pdf("a.pdf", { "one" })
local key = ("k"):rep(32)
local encryption = ("/Encrypt << /Filter /Standard /V 1 /R 2 /P -4 /O (%s) /U (%s) >> /ID [(i) (i)] /Root"):format(key, key)
local text = app.file.read(path):gsub("/Root", encryption)
app.file.write(path, text)
return select(2, app.pdf.getText(path)).message
--> "「a.pdf」有密码保护，无法使用。"

---- words that go on in the next line
return app.pdf.getText(pdf("a.pdf", { { content = "BT /F 10 Tf 14 TL 20 80 Td (to manip-) Tj T* (ulate all) Tj ET" } }))
--> "to manip-\nulate all"

---- the pages that a text means
local p, result = app.pdf, {}
local path = pdf("a.pdf", { "1", "2", "3", "4", "5", "6", "7", "8", "9", "10" })
for _, pages in ipairs { " 2 , 4 - 6 ", "+2", "8-20", "0-2", "1,1", "3,1,1", "-3-5", "3--5", "1,3－4，６、8", "1～2，4–5", "1⁰", "1-2-3", "3-", "abc", "0", "11", "5-3", "",
    "2\n", "99999999999999999999" } do
    local done, failure = p.extractPages(path, folder .. "out.pdf", pages)
    result[#result + 1] = done and textsOf(folder .. "out.pdf") or failure.message:gsub(": .*", "")
end
return result
--> ["2 4 5 6","2","8 9 10","1 2","1 1","3 1 1","3 4 5","3 4 5","1 3 4 6 8","1 2 4 5","Invalid page specification","Invalid page specification","Invalid page specification","Invalid page specification","Invalid page specification","Invalid page specification","Invalid page specification","Invalid page specification","Invalid page specification","Invalid page specification"]

---- documents put together and taken apart
local p = app.pdf
local a, b = pdf("a.v2.pdf", { "a1", "a2" }), pdf("b.pdf", { "b1" })
local few = select(2, p.merge({ a }, b)).message
local missing = p.merge({ a, folder .. "none" }, folder .. "new.pdf")
local done = p.merge({ a, b }, b)
p.split(b, folder .. "all")
p.split(a, folder .. "parts", "2, 1-2")
local refused = select(2, p.split(a, folder .. "refused", "5-3")).message
return { few, missing, done, textsOf(b), app.file.list(folder .. "all"), app.file.list(folder .. "parts"),
    textsOf(folder .. "parts/a.v2_part2.pdf"), refused, app.file.list(folder .. "refused"), app.file.list(folder) }
--> ["Need at least 2 PDF files to merge",false,true,"a1 a2 b1",["b_page1.pdf","b_page2.pdf","b_page3.pdf"],["a.v2_part1.pdf","a.v2_part2.pdf"],"a1 a2","Invalid page range: 5-3",{},["a.v2.pdf","all","b.pdf","parts","refused"]]

---- damaged pages, which would be empty in new files
local p, result = app.pdf, {}
for name, damage in pairs { lost = { "5 0 obj.-endobj", "" }, packed = { "/Length", "/Filter /FlateDecode /Length", 1 },
    listless = { "/Pages 2", "/Pages 9" } } do
    local path = pdf(name .. ".pdf", { "one", "two" })
    app.file.write(path, (app.file.read(path):gsub(unpack(damage))))
    result[name] = { p.merge({ path, path }, folder .. "out.pdf"), (p.split(path, folder .. "out")),
        (p.toImages(path, folder .. "out")), (p.extractPages(path, folder .. "one.pdf", "2")),
        select(2, p.getText(path)) == nil, select(2, p.getText(path, 2)) == nil }
end
return result
--> {"listless":[false,false,false,false,false,false],"lost":[false,false,false,true,false,true],"packed":[false,false,false,true,false,true]}

---- a form that stays one
local p = app.pdf
local path = pdf("form.pdf", { { content = " ", extra = "/Annots [4 0 R]" } },
    "<< /Type /Annot /Subtype /Widget /FT /Tx /T (name) /V (Anna) /Rect [20 20 180 60] /F 4 /DA (/F 20 Tf 0 g) >>")
local text = app.file.read(path):gsub("/Type /Catalog", "/Type /Catalog /AcroForm << /NeedAppearances true"
    .. " /Fields [4 0 R] /DR << /Font << /F 3 0 R >> >> >>")
app.file.write(path, text)
p.merge({ path, path }, folder .. "out.pdf")
local file = io.open(folder .. "out.pdf", "rb")
local bytes = file:read("*a")
file:close()
return { select(2, bytes:gsub("/V %(Anna%)", "")), bytes:match("/NeedAppearances true") }
--> [2,"/NeedAppearances true"]

---- what people have filled in
local note = " /Rect [20 20 180 60] /P 6 0 R "
local path = pdf("form.pdf", { { content = "BT /F 20 Tf 20 50 Td (Name:) Tj ET", extra = "/Annots [ 4 0 R"
    .. " << /Type /Annot /Subtype /FreeText /Contents (two\\rlines)" .. note .. ">>"
    .. " << /Type /Annot /Subtype /Widget /FT /Tx /T (b) /V (hidden) /F 2" .. note .. ">>"
    .. " << /Type /Annot /Subtype /Widget /FT /Ch /T (c) /V (1) /Opt [[(0) (No)] [(1) (Yes)]]" .. note .. ">>"
    .. " << /Type /Annot /Subtype /Widget /FT /Ch /T (e) /V [(Rome) (1)] /Opt [(Rome) [(1) (Oslo)]]" .. note .. ">>"
    .. " << /Type /Annot /Subtype /Widget /FT /Btn /T (d) /V /Yes" .. note .. ">> ]" }, "last" },
    "<< /Type /Annot /Subtype /Widget /FT /Tx /T (a) /V (Anna)" .. note .. ">>")
return { app.pdf.getText(path), app.pdf.getText(path, 2) }
--> ["Name:\nAnna\ntwo\nlines\nYes\nRome\nOslo\nlast","last"]

---- links that lead to their pages
local function page(number, ...)
    local links = {}
    for index, target in ipairs { ... } do
        links[index] = "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] " .. target .. " >>"
    end
    return { content = " ", box = "0 0 200 " .. number, extra = "/Annots [" .. table.concat(links, " ") .. "]" }
end
local path = pdf("a.pdf", { page(1, "/Dest [10 0 R /XYZ 0 50 null]", "/A << /S /GoTo /D (end) >>", "/Dest /middle"),
    page(2, "/A << /S /URI /URI (x:y) >>"), page(3, "/Dest [6 0 R /Fit]") })
app.file.write(path, (app.file.read(path):gsub("/Type /Catalog", "/Type /Catalog /Dests << /middle [8 0 R /Fit] >>"
    .. " /Names << /Dests << /Names [(end) << /D [10 0 R /FitH 5] >>] >> >>")))
-- The heights of the pages, each with the pages and views that its links lead to.
local function linksOf(path)
    local file, pages = io.open(path, "rb"), {}
    local bytes = file:read("*a")
    file:close()
    local function height(object) return bytes:match("\n" .. object .. " 0 obj\n.-/MediaBox %[ 0 0 200 (%d+)") end
    for object in bytes:match("/Kids %[(.-)%]"):gmatch("(%d+) 0 R") do
        local text = height(object) .. ":"
        for link in bytes:match("\n" .. object .. " 0 obj\n(.-)endobj"):match("/Annots %[(.-)%]"):gmatch("(%d+) 0 R") do
            local target, view = bytes:match("\n" .. link .. " 0 obj\n(.-)endobj"):match("%[ (%d+) 0 R (/[^%]]+) %]")
            text = text .. " " .. (target and height(target) .. view or "-")
        end
        pages[#pages + 1] = text
    end
    return pages
end
app.pdf.merge({ pdf("b.pdf", { page(9) }), path }, folder .. "all.pdf")
app.pdf.extractPages(path, folder .. "some.pdf", "3, 1, 1")
return { linksOf(folder .. "all.pdf"), linksOf(folder .. "some.pdf") }
--> [["9:","1: 3/XYZ 0 50 null 3/FitH 5 2/Fit","2: -","3: 1/Fit"],["3: 1/Fit","1: 3/XYZ 0 50 null 3/FitH 5 -","1: 3/XYZ 0 50 null 3/FitH 5 -"]]

---- layers that stay hidden
local p, names, paths, result = app.pdf, { "shown", "off", "base" }, {}, {}
local function picture(name, page)
    p.toImages(folder .. name .. ".pdf", folder .. "out", { pages = page })
    local file = io.open(folder .. "out/" .. name .. "_page" .. page .. ".png", "rb")
    local bytes = file:read("*a")
    file:close()
    return bytes
end
for index, settings in ipairs { "", "/OFF [4 0 R]", "/BaseState /OFF" } do
    local path = pdf(names[index] .. ".pdf", { { content = "/OC /L BDC 20 20 40 40 re f EMC" } }, "<< /Type /OCG /Name (L) >>")
    app.file.write(path, (app.file.read(path):gsub("/Resources <<", "/Resources << /Properties << /L 4 0 R >>")
        :gsub("/Type /Catalog", "/Type /Catalog /OCProperties << /OCGs [4 0 R] /D << " .. settings .. " >> >>")))
    paths[index] = path
end
p.merge(paths, folder .. "all.pdf")
for page, name in ipairs(names) do result[page] = picture("all", page) == picture(name, 1) end
return { result, picture("off", 1) == picture("base", 1), picture("off", 1) == picture("shown", 1) }
--> [[true,true,true],true,false]

---- pictures of pages that can't be made
local p, path = app.pdf, pdf("a.pdf", { "one" })
local result = {}
for _, dpi in ipairs { 0.1, -1, 1 / 0, 0 / 0, 1e9 } do
    result[#result + 1] = select(2, p.toImages(path, folder .. "out", { dpi = dpi })).message
end
result[#result + 1] = p.toImages(path, folder .. "out", { format = "JPG", dpi = "x", pages = {} })
result[#result + 1] = app.file.list(folder .. "out")
result[#result + 1] = p.toImages(pdf("b.pdf", {}), folder .. "out")
return result
--> ["Failed to create graphics context for page 1, try another dpi","Failed to create graphics context for page 1, try another dpi","Failed to create graphics context for page 1, try another dpi","Failed to create graphics context for page 1, try another dpi","Failed to create graphics context for page 1, try another dpi",true,["a_page1.JPG"],true]

---- pages by number
local p, path = app.pdf, pdf("a.pdf", { "one", "two" })
p.split(path, folder .. "split", 2)
p.toImages(path, folder .. "pictures", { pages = 2 })
return { textsOf(folder .. "split/a_part1.pdf"), app.file.list(folder .. "pictures"), p.extractPages(path, folder .. "b.pdf", 1),
    select(2, p.split(path, folder .. "split", { 1, 2 })).message }
--> ["two",["a_page2.png"],true,"Pages must be a string such as \"1,3-5\""]

---- values that files carry
local x, path = app.xattr, folder .. "a"
app.file.write(path, "")
app.file.link("a", folder .. "link")
x.set(folder .. "link", "name", "中")
x.set(path, "empty", "")
local names = x.list(path)
table.sort(names)
return { names, x.get(path, "name"), x.get(path, "empty"), x.remove(path, "name"), (x.remove(path, "name")), (x.get(path, "name")) == nil,
    (x.list(folder .. "none")) == nil, x.getTags(path), x.getComment(path) == nil }
--> [["empty","name"],"中","",true,false,true,true,{},true]

---- tags and comments
local x, path, tags = app.xattr, folder .. "a", "com.apple.metadata:_kMDItemUserTags"
app.file.write(path, "")
app.file.link("a", folder .. "link")
x.setTags(path, { "red\n6", "plain" })
x.addTag(folder .. "link", "new")
x.addTag(path, "red")
-- As commands print it.
x.removeTag(path, "plain\n")
local names = x.getTags(path)
app.file.write(folder .. "b", "")
x.setTags(folder .. "b", { "red\n6", "new" })
local keepsColour = x.get(path, tags) == x.get(folder .. "b", tags)
x.removeTag(path, "red")
x.removeTag(path, "new")
local unread, why = x.addTag(folder .. "none", "tag")
x.set(path, "com.apple.metadata:kMDItemFinderComment", "plain text")
local plain = x.getComment(path)
x.setComment(path, "中文")
return { names, keepsColour, x.getTags(path), (x.setTags(path, {})), unread == nil and short(why.message):match(": .*"), plain, x.getComment(path) }
--> [["red","new"],true,{},false,": none","plain text","中文"]

---- details of files
local m = app.metadata
local path = pdf("a.pdf", { "one", "two" }, "<< /Title (Titel) /Author (Anna) >>")
app.xattr.setTags(path, { "red\n6" })
local all = m.get(path)
local some = m.get(path, { "kMDItemNumberOfPages", "kMDItemTitle", "kMDItemAuthors", "kMDItemUserTags", "kMDItemPixelWidth", "nothing" })
return { some, all.kMDItemPath == path, all.kMDItemContentType, math.abs(all.kMDItemFSContentChangeDate - os.time()) < 5,
    all.kMDItemFSInvisible, m.get(folder, { "kMDItemContentType" }), short(select(2, m.get(folder .. "none")).message) }
--> [{"kMDItemAuthors":["Anna"],"kMDItemNumberOfPages":2,"kMDItemTitle":"Titel","kMDItemUserTags":["red"]},true,"com.adobe.pdf",true,false,{"kMDItemContentType":"public.folder"},"Failed to create MDItem for path: none: 「none」不存在。"]

---- a search for which the folder is missing doesn't look through the home folder
local search, all = app.metadata.search, "kMDItemFSName == '*'"
return { (search(all, { folder })) == nil, (search(all, app.path.dirname(""))) == nil }
--> [true,true]

---- a search looks into files without an ending
app.file.write(folder .. "bill", "%PDF-1.4\n")
return #app.metadata.search("kMDItemContentType == 'com.adobe.pdf'", folder)
--> 1

---- pipes hold no search up
os.execute("mkfifo '" .. folder .. "a.png' '" .. folder .. "a.pdf'")
return app.metadata.search("kMDItemPixelWidth > 1 || kMDItemNumberOfPages > 1", folder)
--> {}

---- searches
local f, m, result = app.file, app.metadata, {}
f.write(folder .. "Résumé one.txt", ("x"):rep(2000))
f.write(folder .. "b.md", "text")
f.write(folder .. ".hidden.md", "")
f.mkdir(folder .. "sub")
f.write(folder .. "sub/C.MD", "")
f.write(folder .. "sub/d*.png", "")
app.xattr.setTags(folder .. "b.md", { "red", "blue" })
for _, query in ipairs { 'kMDItemDisplayName == "*.md"', 'kMDItemDisplayName == "*.md"c', 'kMDItemFSName=="resume*"cd && kMDItemFSSize > 1000',
    "kMDItemFSName == 'one'w", "kMDItemFSName == 'on'w", 'kMDItemFSName == "*\\**"', 'kMDItemContentTypeTree == "public.image"',
    'kMDItemUserTags == "blue"', 'kMDItemUserTags != "blue" && kMDItemContentTypeTree != "public.image"', 'kMDItemUserTags != "*" && kMDItemContentType != "public.folder" && kMDItemFSSize <= 4',
    '(kMDItemFSSize == 4 || kMDItemFSSize == 2000) && kMDItemFSName != "b*"', "InRange(kMDItemFSSize, 3, 5)", "kMDItemFSSize < 10000",
    "kMDItemFSContentChangeDate >= $time.today(-1) && kMDItemFSSize == 4", "kMDItemFSContentChangeDate < $time.iso(2020-01-01T00:00:00Z)",
    "kMDItemFSContentChangeDate > $time.now(60)", "kMDItemDisplayName ==", "kMDItemTextContent == 'x'", "kMDItemFSSize > 1 &&",
    "(kMDItemFSSize > 1", "kMDItemFSSize > 1 x", "kMDItemFSName == 'x", "kMDItemFSSize > $time.never", "", ("("):rep(100000) } do
    local found, failure = m.search(query, folder:sub(1, -2))
    local names = {}
    for index, item in ipairs(found or {}) do names[index] = item.name end
    table.sort(names)
    result[#result + 1] = failure and failure.message:match("^Failed to create MDQuery: (.*)") or table.concat(names, " ")
end
result[#result + 1] = #m.search("kMDItemFSSize >= 0", folder, 2) + #m.search("kMDItemFSSize >= 0", folder, 0)
result[#result + 1] = #m.search("kMDItemFSSize >= 0", folder .. "none")
return result
--> ["b.md","C.MD b.md","Résumé one.txt","Résumé one.txt","","d*.png","d*.png","b.md","C.MD Résumé one.txt sub","C.MD d*.png","Résumé one.txt","b.md","C.MD Résumé one.txt b.md d*.png","b.md","","","Not understood: ","No file has this attribute: kMDItemTextContent","Not understood: ",") is missing","Not understood: x","A text isn't closed","Unknown time: never","Not understood: ","Too many parentheses",3,0]
