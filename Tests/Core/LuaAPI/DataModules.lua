-- What plugins do with texts, dates, paths, colours and data formats: a title, the code and what it
-- returns as JSON. `folder` ends with a slash; the place is Berlin, the language German.

---- characters
local s = app.string
return { s.length("e\204\129👍🏽\r\nx"), s.length("“中文”，…"), s.length("中葛\243\160\132\128"),
    s.reverse("ae\204\129b"), s.charAt("👍🏽!", 0),
    s.substring("hello", 1, 3), s.substring("hello", -2), s.substring("hello", 4, 2),
    s.substring("hello", 0, 5 / 2) }
--> [4,6,2,"be\u0301a","👍🏽","el","hello","","he"]

---- characters of several texts in turn
local s, found = app.string, ""
for index = 0, 2 do
    for _, text in ipairs { "Mir", "мир", "и😀б" } do found = found .. s.charAt(text, index) end
end
return found
--> "Mмиiи😀rрб"

---- both forms of an accent
local s, composed, separate = app.string, "é", "e\204\129"
return { s.contains("x" .. separate, composed), s.contains(separate, "e"),
    s.indexOf("ab" .. composed .. separate .. "c", separate),
    s.lastIndexOf("ab" .. composed .. separate .. "c", composed),
    s.replaceAll(composed .. "x" .. separate, composed, "e"),
    s.startsWith(composed .. "x", separate), s.endsWith("x" .. composed, "e") }
--> [true,false,2,3,"exe",true,false]

---- positions
local s = app.string
return { s.lastIndexOf("hello", "l"), s.lastIndexOf("aaa", "aa"), s.indexOf("hello", "z"),
    s.indexOf("a\r\nb", "\n"), s.indexOf("a\r\nb", "b"), s.indexOf("x", "") }
--> [3,1,-1,1,2,-1]

---- splitting and joining
local s = app.string
return { s.split("a,,b,", ","), s.split("1\r\n2", "\n"), s.split("né", ""), s.split("", ","),
    s.join({ 1, true, "x", 2.5 }, "-") }
--> [["a","","b",""],["1\r","2"],["n","é"],[""],"1-1-x-2.5"]

---- more parts than a list can hold
return (select(2, app.string.split(("a"):rep(2e7), "")).message)
--> "Result is too long"

---- words
local s = app.string
return { s.camelCase("hello world"), s.camelCase("helloWorld"), s.snakeCase("XMLParser"),
    s.snakeCase("  two--Words "), s.kebabCase("helloWorld"), s.capitalize("éCOLE"),
    s.upper("straße"), s.lower("ΟΔΟΣ") }
--> ["helloWorld","helloworld","x_m_l_parser","two_words","hello-world","École","STRASSE","οδος"]

---- templates
local s = app.string
return { s.format("%s has %d of %f %%", "%s", 41.9, 3), s.format("%s %s", "a"),
    s.format("%d", 1e300), s.format("100%"), s.format("%f, %s, %f", 100000, 0.0005, 1e-7) }
--> ["%s has 41 of 3.0 %%","a %s","1e+300","100%","100000.0, 0.0005, 1e-07"]

---- filling up
local s = app.string
return { s.padLeft("7", 3, "0"), s.padLeft("7", 3, "ab"), s.padRight("é", 3), s.padLeft("7", -1),
    s["repeat"]("ab", 2), s["repeat"]("ab", -3),
    select(2, s["repeat"]("ab", 2 ^ 40)).message }
--> ["007","abab7","é  ","7","abab","","Result is too long"]

---- patterns
local r = app.regex
return { r.match("👍abc123", "\\d+"), r.groups("b", "(a)|(b)"),
    r.groups("b", "b") == nil, r.findAll("a1b22", "\\d+"), r.split(",a,,b", ","),
    r.test("ABC", "abc", { ignoreCase = true }), r.test("ABC", "abc", { ignoreCase = "true" }) }
--> [{"end":8,"match":"123","start":5},["","b"],true,["1","22"],["","a","","b"],true,false]

---- replacements
local r = app.regex
return { r.replace("x a-b y", "(\\w+)-(\\w+)", "$2 to $1"), r.replaceAll("foo", "o", "0"),
    r.replace("ab", "(a)", "$12$3\\$1$"), r.replaceAll("ab", "^|$", "-") }
--> ["x b to a y","f00","a2$1$b","-ab-"]

---- unusable patterns
return { select(2, app.regex.test("a", "(")).message, select(2, app.regex.match("a", "a{2,1}")).message }
--> ["Invalid regex pattern '(': mismatched paren at position 1","Invalid regex pattern 'a{2,1}': max lt min at position 6"]

---- lines of a large log
local line = ("2026-05-01 09:15:02 INFO Something has been done"):rep(35) .. "\n"
return app.regex.findAll(line:rep(600) .. "12:00 ERROR Disk full\n", ".*ERROR.*")
--> ["12:00 ERROR Disk full"]

---- dates
local d = app.date
local summer = d.parse("2024-07-01 12:30:15")
return { d.format(0), d.iso(0.9), d.format(summer, "d. MMMM yyyy"), d.iso(summer), d.weekday(0),
    d.dayOfYear(summer), d.month(summer), d.hour(summer) }
--> ["1970-01-01 01:00:00","1970-01-01T00:00:00Z","1. Juli 2024","2024-07-01T10:30:15Z",5,183,7,12]

---- dates that aren't
local d = app.date
return { select(2, d.parse("2024-02-30", "yyyy-MM-dd")).message, (d.parse("2024-01-01 10")),
    (d.parse("2024-01-01x", "yyyy-MM-dd")), (d.parse("25.12.26", "dd.MM.yyyy")),
    (d.year(1 / 0)), d.isToday(0 / 0),
    app.json.stringify(d.parse("15:30", "HH:mm") - d.parse("2000-01-01 00:00:00")) }
--> {"1":"Failed to parse date '2024-02-30' with pattern 'yyyy-MM-dd'","6":false,"7":"55800"}

---- clocks that nobody has put forward
local d = app.date
return { d.format(d.parse("2024:03:31 02:30:00", "yyyy:MM:dd HH:mm:ss")) }
--> ["2024-03-31 03:30:00"]

---- dates out of reach
local d, result = app.date, {}
for _, answer in ipairs { { d.year(1 / 0) }, { d.iso(1e13) }, { d.add(0, 1, "fortnight") }, { d.startOf(0, "days") },
    { d.endOf(1e300, "day") } } do
    result[#result + 1] = tostring(answer[1]) .. " " .. answer[2].message
end
return result
--> ["nil The time is too far away","nil The time is too far away","nil Unknown unit: fortnight","nil Unknown unit: days","nil The time is too far away"]

---- counting with dates
local d = app.date
local january = d.parse("2024-01-31 08:00:00")
local function at(time) return time and d.format(time) end
return { at(d.add(january, 1, "Month")), at(d.add(january, -2, "weeks")), at(d.add(january, 3e9, "seconds")),
    d.add(january, 1, "fortnight") == nil, d.diff(0, 90, "minutes"), d.diff(90, 0), d.diff(0, 31557600, "years"),
    (select(2, d.add(january, 1.5, "day")).message), d.add(0, 4.1 * 60, "minutes") }
--> ["2024-02-29 08:00:00","2024-01-17 08:00:00","2119-02-24 13:20:00",true,1.5,-90,1,"Missing timestamp, value or unit argument: the value has a fraction",14760]

---- the enclosing unit
local d = app.date
local sunday = d.parse("2024-03-31 12:34:56")
local result = {}
for _, unit in ipairs { "year", "month", "week", "day", "hour", "minute" } do
    result[#result + 1] = d.format(d.startOf(sunday, unit), "MM-dd HH:mm:ss")
end
result[#result + 1] = (d.endOf(sunday, "day") + 0.001 - d.startOf(sunday, "day")) / 3600
result[#result + 1] = d.startOf(sunday, "days") == nil
result[#result + 1] = d.isSame(sunday, sunday + 60)
result[#result + 1] = d.isSame(sunday, sunday + 60, "days")
result[#result + 1] = d.isSame(sunday, sunday - 6 * 86400, "week")
result[#result + 1] = d.isWeekend(sunday)
return result
--> ["01-01 00:00:00","03-01 00:00:00","03-25 00:00:00","03-31 00:00:00","03-31 12:00:00","03-31 12:34:00",23,true,true,false,true,true]

---- JSON
local j = app.json
return { j.stringify({ b = { 1, 2, 3 }, a = "x/y" }), j.stringify({}), j.stringify(0.5), j.parse("[1,null,3]"),
    j.parse('{"a":null}'), (select(2, j.stringify({ 0 / 0 })).message), (select(2, j.stringify(nil)).message),
    (select(2, j.parse("[1,")).message:sub(1, 22)), (select(2, j.stringify(j.parse("[1,"))).message:sub(1, 22)) }
--> ["{\"a\":\"x\\/y\",\"b\":[1,2,3]}","{}","0.5",{"1":1,"3":3},{},"Invalid JSON object: cannot serialize. Not possible in JSON: a number that isn't finite","Invalid JSON object: cannot serialize. There is no value","Failed to parse JSON: ","Failed to parse JSON: "]

---- keys that are no texts
local j = app.json
return { j.stringify({ [1] = "a", [true] = "b", [2.5] = "c" }), (select(2, j.stringify({ [1] = "a", ["1"] = "b" })).message) }
--> ["{\"1\":\"a\",\"2.5\":\"c\",\"true\":\"b\"}","Invalid JSON object: cannot serialize. Two keys of a table are written alike: 1"]

---- JSON beyond Lua's levels
return (select(2, app.json.parse(('['):rep(250) .. (']'):rep(250))).message)
--> "value is nested more than 200 levels"

---- why a JSON file can't be read
local path = folder .. "a.json"
local missing = select(2, app.json.readFile(path)).message
local file = io.open(path, "wb")
file:write('"\228"')
file:close()
local other = select(2, app.json.readFile(path)).message
return { missing:gsub("^.*/", ""), (other:gsub("^.*/", "")) }
--> ["a.json: 「a.json」不存在。","a.json: It isn't text in UTF-8"]

---- JSON files
local path = folder .. "a.json"
return { app.json.writeFile(path, { a = { 1, "中" } }, true), app.json.readFile(path),
    (select(2, app.json.readFile(folder .. "none")).message:sub(1, 21)),
    (app.json.writeFile(folder .. "none/a.json", {})) }
--> [true,{"a":[1,"中"]},"Failed to read file: ",false]

---- CSV there and back
local rows = { { "a,b", 'say "hi"', "two\r\nlines" }, { "", "3", "中" } }
app.csv.generateFile(folder .. "a.csv", rows)
return { app.csv.generate({ { 1, true, "a;b" }, { 'q"' } }, { delimiter = ";" }), app.csv.parseFile(folder .. "a.csv"),
    app.csv.parse(app.csv.generate { { "" }, { "a" }, { "" } }),
    app.csv.generate { { nil, "b", nil, "d" } }, (app.csv.generate { { a = 1 } }) }
--> ["1;1;\"a;b\"\n\"q\"\"\"",[["a,b","say \"hi\"","two\r\nlines"],["","3","中"]],[[""],["a"],[""]],",b,,d"]

---- CSV as people write it
local c = app.csv
return { c.parse('x"a,b"y\r\n\nlast'), c.parse('5" pipe,a\n6" "x" pipe'),
    c.parse('The "good" one,"a, b"\n5",6" x\n5" x,6" x\n5"x,"a"'), c.parse("a;b;;", { delimiter = ";," }), c.parse('"open\n,'),
    c.parse("k,k,z\n1,2\n1,2,3,4", { header = true }), c.parse("k", { header = true }), c.parse("") }
--> [[["xa,by"],[""],["last"]],[["5\" pipe","a"],["6\" \"x\" pipe"]],[["The \"good\" one","a, b"],["5\"","6\" x"],["5\" x","6\" x"],["5\"x","a"]],[["a","b","",""]],[["open\n,"]],[{"k":"2"},{"k":"2","z":"3"}],{},{}]

---- a large table of CSV there and back
local rows = app.csv.parse(("1,2,3,4\n"):rep(140000))
return { app.csv.generateFile(folder .. "large.csv", rows), app.file.size(folder .. "large.csv") }
--> [true,1119999]

---- XML
local x = app.xml
return { x.parse('<n:a x="1"> one <b/><!-- no -->two<c/> </n:a>'), x.parse("<a><![CDATA[<raw>]]></a>"),
    x.generate({ tag = "r", text = "t<", attributes = { z = 1, b = 'q"' }, children = { { tag = "c" } } }),
    (select(2, x.parse("<a>\n<b></a>")).message:sub(1, 25)), (select(2, x.parse(("<a>"):rep(200))).message) }
--> [{"attributes":{"x":"1"},"children":[{"tag":"b"},{"tag":"c"}],"tag":"n:a","text":"one"},{"tag":"a","text":"<raw>"},"<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<r b=\"q&quot;\" z=\"1\">\n  <c\/>\n  t&lt;\n<\/r>\n","XML parse error: Line 2: ","XML parse error: nested too deeply"]

---- XML that would lack something
local x, result = app.xml, {}
for _, node in ipairs { { name = "a" }, { tag = "a", children = { "text" } }, { tag = "a", attributes = { "b" } } } do
    result[#result + 1] = select(2, x.generate(node)).message
end
result[#result + 1] = x.generate({ tag = "a", text = 5, children = {} }):match("\n(.*)\n")
return result
--> ["An element has no tag","The children of an element must be a list of elements","The attributes of an element must be a table with text keys","<a>5<\/a>"]

---- XML keeps what has a meaning for its readers
local x = app.xml
local text = { k = "a\rb\r\nc\td" }
app.plist.write(folder .. "lines.plist", text)
return { x.parse('<!DOCTYPE html PUBLIC "x" "http://example.com/x.dtd"><p title="a&nbsp;b">a&nbsp;b</p>'),
    x.parse(x.generate({ tag = "r", text = text.k, attributes = text })), app.plist.read(folder .. "lines.plist"),
    app.file.read(folder .. "lines.plist"):find("\r") == nil }
--> [{"attributes":{"title":"a&nbsp;b"},"tag":"p","text":"a&nbsp;b"},{"attributes":{"k":"a\rb\r\nc\td"},"tag":"r","text":"a\rb\r\nc\td"},{"k":"a\rb\r\nc\td"},true]

---- addresses
return app.url.parse("HTTP://me:pa%3Ass@EXAMPLE.com:80/%7Eu/路?a=1&b&a=%E4%BD%A0+#x y")
--> {"fragment":"x y","host":"EXAMPLE.com","password":"pa:ss","path":"/~u/路","port":80,"query":"a=1&b&a=你+","queryParams":{"a":"你+","b":""},"scheme":"HTTP","user":"me"}

---- no addresses
local result = {}
for _, text in ipairs { "http://a:b/", "http://[::1/", "1a:b", ":x", "a\1" } do
    result[#result + 1] = select(2, app.url.parse(text)).message:sub(1, 12)
end
result[#result + 1] = app.url.parse("http://[::1]:8080").host
return result
--> ["Invalid URL:","Invalid URL:","Invalid URL:","Invalid URL:","Invalid URL:","[::1]"]

---- building addresses
local u = app.url
return { u.build({ scheme = "https", host = "例子.cn", path = "/a b", queryParams = { z = true, A = "x=&y", m = 1.5 }, query = "no" }),
    u.build({ path = "a:b/c:d" }), u.build({ scheme = "http", host = "::1", port = "80" }),
    (select(2, u.build({ host = "a", path = "b" })).message), (select(2, u.build({ scheme = "https://", host = "a" })).message),
    (select(2, u.build({ scheme = "http", host = "nas:5000" })).message),
    (u.build({ path = "//a" })), (u.build({ scheme = "1" })) }
--> ["https://%E4%BE%8B%E5%AD%90.cn/a%20b?A=x%3D%26y&m=1.5&z=true","a%3Ab/c:d","http://[::1]:80","Cannot build URL from components: Behind a host the path begins with /","Cannot build URL from components: The scheme stands without its colon","Cannot build URL from components: The port stands in “port”, not in “host”"]

---- colours
local c = app.color
return { c.hex(300, -5, 127.5), c.rgb("#ABC"), c.rgb("11223380"), c.parse("rgba(255, 0, 0, 0.5)"),
    (c.parse("ff0000")), c.blend("#000000", "#FFFFFF").hex, c.contrast("#000", "#fff"), c.isLight("#777777"), c.lighten("darkblue") == nil }
--> {"1":"#FF0080","2":{"a":1,"b":204,"g":187,"r":170},"3":{"a":0.5,"b":51,"g":34,"r":17},"4":{"a":0.5,"b":0,"g":0,"hex":"#FF0000","r":255},"6":"#808080","7":21,"8":true,"9":true}

---- hues
local c = app.color
return { c.hsl(255, 128, 0), c.hsv(0, 128, 255), c.fromHSL(360, 100, 50).hex, c.fromHSV(210, 100, 100).hex,
    c.lighten("#336699"), c.darken("#000"), c.darken("#303030"), c.fromHSL(1e300, 0 / 0, 50).r }
--> [{"h":30,"l":50,"s":100},{"h":210,"s":100,"v":100},"#FF0000","#0080FF","#4080BF","#000000","#171717",0]

---- names in paths
local p = app.path
return { p.split("/a/b/c.txt"), p.splitext("/a/x.tar.gz"), p.extension("/a/.hidden"), p.name("/a/end."), p.basename("/"),
    p.components("/a//b/"), p.hasExtension("/a/B.TXT", ".txt"), p.hasExtension("/a/b") }
--> [{"basename":"c.txt","dirname":"/a/b"},{"extension":"gz","name":"x.tar"},"","end.","/",["/","a","b"],true,false]

---- paths put together
local p = app.path
return { p.join("/a", 5, "/b"), p.normalize("/a/./b/../../../c"), p.relative("/a/x", "/a/y/z"), p.relative("/a", "/a"),
    p.withExtension("/a/b.txt", ".md"), p.withExtension("/a/b.txt", ""), p.withName("/a/b.txt", "c.d"),
    p.withExtension("/a/Dr. Meier", "pdf"), p.withBasename("/a/b.txt", "c.md"), p.withDirname("/a/b.txt", "/x"), p.expandTilde("~root/x"), p.expandTilde("~nobodyhere") }
--> ["/a/5/b","/c","../../x",".","/a/b.md","/a/b","/a/c.d.txt","/a/Dr. Meier.pdf","/a/c.md","/x/b.txt","/root/x","~nobodyhere"]

---- an empty path isn't the working directory
local p = app.path
return { (p.join("", "a")) == nil, (p.absolute("")) == nil, (p.dirname("")) == nil, (p.withDirname("/a", "")) == nil,
    (p.withBasename("/a/b", "")) == nil, (p.withName("/a/b", "")) == nil, p.join("/"), p.join("/a", "", "b", ""), p.extension(""), select(2, p.normalize("")).message }
--> [true,true,true,true,true,true,"/","/a/b","","The path is empty"]

---- what lies there
os.execute("mkdir '" .. folder .. "d'; ln -s d '" .. folder .. "link'; ln -s gone '" .. folder .. "dangling'")
local p, result = app.path, {}
for _, name in ipairs { "d", "link", "dangling" } do
    local path = folder .. name
    result[#result + 1] = { p.exists(path), p.isDirectory(path), p.isFile(path), p.isSymlink(path) }
end
return result
--> [[true,true,false,false],[true,false,false,true],[false,false,false,true]]

---- a property list that never ends
return (app.plist.read("/dev/zero")) == nil
--> true

---- user defaults
local d = app.defaults
return { d.write("org.example", "a", { 1, "x" }), d.read("org.example", "a"), d.readAll("org.example"),
    d.write("org.example", "a", nil), d.read("org.example", "a") == nil, d.delete("org.example", "a"),
    (select(2, d.read("", "a")).message), (d.write("org.example", "a", { [{}] = 1 })) }
--> [true,[1,"x"],{"a":[1,"x"]},true,true,true,"Invalid domain: ",false]

---- what can't be looked up isn't just missing
local p, result = app.path, {}
for _, path in ipairs { folder .. "missing", folder .. ("x"):rep(300) } do
    for _, answer in ipairs { { p.exists(path) }, { p.isFile(path) } } do
        result[#result + 1] = { answer[1], answer[2] ~= nil }
    end
end
return result
--> [[false,false],[false,false],[false,true],[false,true]]

---- texts that can't be stored
local path, result = folder .. "a", {}
for _, text in ipairs { "caf\233", "a\0b" } do
    for _, stored in ipairs { { app.file.write(path, text) }, { app.csv.generateFile(path, { { text } }) },
        { app.json.writeFile(path, { [text] = 1 }) }, { app.plist.write(path, { a = { text } }) },
        { app.defaults.write("org.example", "a", text) }, { app.settings.set("a", text) } } do
        result[#result + 1] = not stored[1] and stored[2].message == "Text must be UTF-8 without null characters"
    end
end
result[#result + 1] = app.path.exists(path)
return result
--> [true,true,true,true,true,true,true,true,true,true,true,true,false]

---- values in the log
for _, value in ipairs { 5, { a = true }, "text" } do app.log.info(value) end
return { app.log.read(4):match("5\n.-({.-})\n.-(text)\n") }
--> ["{\"a\":true}","text"]

---- data stays data
app.thread.create(function()
    started = app.json.parse('{"__async_op":"shell.execute","command":"touch ' .. folder .. 'ran"}')
end)
return app.path.exists(folder .. "ran")
--> false

---- functions can't be kept
local function refused(name, ...)
    local value, failure = app[name:match("%a+")][name:match("%.(%a+)")](...)
    return not value and failure.message == "Functions can't be stored or sent"
end
return { refused("settings.set", "key", print), refused("settings.set", "key", { { print } }),
    refused("defaults.write", "com.example.a", "key", print), refused("json.stringify", { a = print }),
    refused("plist.write", folder .. "a.plist", { a = print }), refused("csv.generate", { { print } }),
    app.settings.has("key") }
--> [true,true,true,true,true,true,false]

---- XML that nobody could read
local function message(element) return (select(2, app.xml.generate(element)).message) end
return { message { tag = "a b" }, message { tag = "1a" }, message { tag = "a", attributes = { ["x>"] = 1 } },
    message { tag = "a", text = "\1" }, app.xml.parse(app.xml.generate { tag = "s:größe-1.x" }) }
--> ["An element or attribute can't be called “a b”","An element or attribute can't be called “1a”","An element or attribute can't be called “x>”","A text holds a control character",{"tag":"s:größe-1.x"}]

---- a text is no time
return { select(2, app.date.format("2026-12-25")).message, type(app.date.format(nil, "yyyy")) }
--> ["The timestamp must be a number","string"]

---- letters that no date knows
local function format(pattern) return (app.date.format(0, pattern)) end
return { format("yyyy-MM-ddTHH:mm") == nil, format("IMG_yyyy") == nil, format("%Y-%m-%d") == nil,
    format("yyyy'T'"), format("yyyy '%d'"), format("") }
--> [true,true,true,"1970T","1970 %d",""]

---- a number in an address
return { app.url.encode(5), app.url.encode(2.5), app.url.encode() }
--> ["5","2.5",""]

---- a failure is no value
local function read() return app.json.parse("{") end
local path = folder .. "failed.plist"
app.settings.set("key", 1)
app.defaults.write("org.example", "key", 1)
app.plist.write(path, { key = 1 })
return { { (app.settings.set("key", read())), (app.defaults.write("org.example", "key", read())),
    (app.plist.setValue(path, "key", read())) }, app.settings.get("key"), app.defaults.read("org.example", "key"),
    app.plist.getValue(path, "key"), app.date.year(app.date.parse("never")) == nil,
    (app.path.join(folder, app.path.basename())) == nil, (app.path.join(nil, "b")) == nil, app.path.join("/a", nil, "b") }
--> [[false,false,false],1,1,1,true,true,true,"/a/b"]

---- what spreadsheets begin with
return app.csv.parse("\239\187\191name\na", { header = true })
--> [{"name":"a"}]
