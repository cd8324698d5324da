-- What plugins do with commands, timers, codes and databases: a title, the code and what it returns
-- as JSON. `folder` ends with a slash.

---- commands
local r = app.shell.execute('printf "%s" "$A$B"; printf "\\377"; echo late >&2; exit 3',
    { env = { A = 1.5, B = { x = true } } })
local ok = app.shell.execute("printf %s " .. app.shell.quote("it's $(id)\n\"x\""))
return { r.code, r.stdout, r.stderr, ok.stdout }
--> [3,"","late\n","it's $(id)\n\"x\""]

---- programs that a command leaves in the background
local begin = os.time()
local output = app.shell.execute("sleep 50 & echo started; echo $!").stdout
os.execute("kill " .. output:match("%d+"))
return { output:match("%a+"), os.time() - begin < 40 }
--> ["started",true]

---- a command in the background
local task = app.shell.start("echo done")
while not task:isDone() do end
return { task:result().stdout, task:result() == nil, task:isDone() }
--> ["done\n",true,true]

---- a cancelled command
local task = app.shell.start("sleep 60 | cat")
task:cancel()
return { task:isDone(), task:result().stderr }
--> [true,"Cancelled"]

---- digests
local c = app.crypto
return { c.md5(""), c.sha1("abc"), c.sha256("中"), #c.sha512("a"), c.hmacSHA1("Hi There", ("\11"):rep(20)),
    c.hmacSHA256("what do ya want for nothing?", "Jefe"), #c.hmacSHA512("", ""),
    c.pbkdf2("passwd", "salt", 1, 64), select(2, c.pbkdf2("a", "b", 0, 1)).message,
    (select(2, c.md5File(folder .. "none")).message:sub(1, 21)), (select(2, c.md5File("/")).message:sub(1, 23)) }
--> ["d41d8cd98f00b204e9800998ecf8427e","a9993e364706816aba3e25717850c26c9cd0d89d","a567bdaa11367f260f0708391f4d10766b5962f565d9e432f17981a3584fe1e2",128,"b617318655057264e28bc0b6fb378c8ef146be00","5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843",128,"55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783","Invalid iterations or keyLength","Failed to open file: ","Error reading file: /: "]

---- encodings
local c = app.crypto
return { c.hexDecode("414"), select(2, c.hexDecode("4g")).message, (select(2, c.hexDecode("41\n42\n")) or {}).message,
    c.hexDecode("ff") == nil, c.hexDecode("+a"),
    (select(2, c.base64Decode("YQ")).message), c.base64UrlDecode("YQ"), c.base64UrlDecode("YQ=="),
    c.base64UrlEncode("??>~"), c.urlEncode("a b&c=/?%"), c.urlDecode("a+%4") == nil,
    c.htmlEncode("<a href='x'>&lt;"), c.htmlDecode("&amp;lt; &#65;&#x41;&#xD800;&AMP;&;&nosemi &&gt;"),
    c.base64Decode(c.base64Encode("\239\187\191a")) == "\239\187\191a" }
--> ["A","Invalid hex string","Invalid hex string",true,"\n","Invalid base64 string","a","a","Pz8-fg","a%20b&c=/?%25",true,"&lt;a href=&#39;x&#39;&gt;&amp;lt;","&lt; AA&#xD800;&AMP;&;&nosemi &>",true]

---- a long text with references
return #app.crypto.htmlDecode(("&amp;"):rep(300000))
--> 300000

---- AES
local c = app.crypto
local fixed = c.aesEncrypt("hello", "abc", { iv = "0123456789abcdef" })
local sealed = c.aesEncrypt("中文", "k", { mode = "gcm", keySize = 128 })
return { fixed, c.aesDecrypt(fixed, "abc"), c.aesEncrypt("a", "k") ~= c.aesEncrypt("a", "k"),
    c.aesDecrypt(c.aesEncrypt("", "k", { mode = "ecb", keySize = 192 }), "k", { mode = "ecb", keySize = 192 }),
    c.aesDecrypt(sealed, "k", { mode = "gcm", keySize = 128 }), (select(2, c.aesDecrypt(sealed, "x", { mode = "gcm" })).message),
    (select(2, c.aesDecrypt("AAAA", "k")).message), (select(2, c.aesDecrypt("!", "k")).message) }
--> ["MDEyMzQ1Njc4OWFiY2RlZrdtiBQJKHVPDqwpX/PCIIQ=","hello",true,"","中文","AES-GCM decrypt failed: authentication failed","Encrypted data too short","Invalid base64 encoded data"]

---- RSA
local c = app.crypto
local keys = c.rsaGenerateKeyPair(1024)
local signature = c.rsaSign("text", keys.privateKey)
return { c.rsaDecrypt(c.rsaEncrypt("中", keys.publicKey), keys.privateKey), c.rsaVerify("text", signature, keys.publicKey),
    c.rsaVerify("other", signature, keys.publicKey), (select(2, c.rsaVerify("text", signature, keys.privateKey)).message),
    (select(2, c.rsaEncrypt(("a"):rep(63), keys.publicKey)).message:sub(1, 20)), (select(2, c.rsaGenerateKeyPair(10)).message) }
--> ["中",true,false,"Invalid public key PEM","RSA encrypt failed: ","RSA key generation failed: a key has 1024 to 8192 bits"]

---- ECDSA with keys of other programs
os.execute("cd '" .. folder .. "' && openssl ecparam -name prime256v1 -genkey -noout -out ec.pem"
    .. " && openssl ec -in ec.pem -pubout -out ec-public.pem 2>/dev/null")
local function read(name) return io.open(folder .. name):read("*a") end
local c = app.crypto
local signature = c.ecdsaSign("text", read("ec.pem"))
return { c.ecdsaVerify("text", signature, read("ec-public.pem")), c.ecdsaVerify("other", signature, read("ec-public.pem")),
    (select(2, c.ecdsaVerify("text", "AAAA", read("ec-public.pem"))).message), (select(2, c.ecdsaVerify("text", "!", "")).message),
    (select(2, c.ecdsaSign("text", "no key")).message:sub(1, 19)) }
--> [true,false,"ECDSA verify failed: no valid signature","Invalid Base64 signature","ECDSA sign failed: "]

---- what a command writes and gets
local s = app.shell
local output, failure = s.execute("printf 'a\\377'; echo b >&2")
return { output, failure.message:match("UTF%-8"), #s.execute("printf 'a\\0b'").stdout, (select(2, s.execute("true", { env = { "A=1" } })).message),
    s.execute("echo $A$B", { env = { A = 1, B = "b" } }).stdout }
--> [{"code":0,"stderr":"b\n","stdout":""},"UTF-8",3,"env must be a table of names and values","1b\n"]

---- databases
local db = app.database.open(folder .. "a.db")
db:execute("CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT NOT NULL DEFAULT 'x', v)")
db:begin()
db:execute("INSERT INTO t (name, v) VALUES (?, ?)", { "中", 2.5 })
db:execute("INSERT INTO t (v) VALUES (?)", { true })
db:commit()
db:begin()
db:execute("DELETE FROM t")
db:rollback()
return { db:query("SELECT * FROM t ORDER BY id"), db:lastInsertId(), db:tableExists("t"), db:tableExists("T"), db:tables(),
    db:columns("t")[2], db:columns("it's"), db:query("SELECT 1 AS x, NULL AS y, 'a' AS x") }
--> [[{"id":1,"name":"中","v":2.5},{"id":2,"name":"x","v":1}],2,true,false,["t"],{"defaultValue":"'x'","name":"name","notnull":true,"primaryKey":false,"type":"TEXT"},{},[{"x":"a"}]]

---- why there are no tables
app.file.write(folder .. "notes", "text")
local db = app.database.open(folder .. "notes")
local _, damaged = db:tables()
db:close()
return { damaged.message, select(2, db:tableExists("t")).message, select(2, db:columns("t")).message }
--> ["Failed to query tables: file is not a database","Failed to query table existence: The database is closed","Failed to query columns: The database is closed"]

---- values around an empty place
local db = app.database.open(":memory:")
return db:query("SELECT ? AS a, ? AS b, ? AS c", { 1, nil, 3 })
--> [{"a":1,"c":3}]

---- texts of an older program, which knew no UTF-8
return app.database.open(":memory:"):query("SELECT CAST(x'D6D0CEC4' AS TEXT) AS name, 'ü' AS other")
--> [{"name":"中文","other":"ü"}]

---- values that aren't one list
local db, result = app.database.open(":memory:"), {}
local sql = "SELECT :name AS a, @b AS b, ?5 AS c"
for _, values in ipairs { { 1, "x" }, { nil, "x" }, { { nme = 2 } }, { { [0] = 1 } }, { { 1 }, { 2 } }, { { 0 / 0 } } } do
    result[#result + 1] = select(2, db:query(sql, unpack(values, 1, 2))).message:match(": (.*)") or "failed"
end
result[#result + 1] = db:query(sql, { name = 1, ["@b"] = 2, [5] = 3 })
return result
--> ["the values must stand in one table","the values must stand in one table","no placeholder has the name nme","no placeholder has the name 0","the values must stand in one table","0/0 isn't a number",[{"a":1,"b":2,"c":3}]]

---- databases that nobody closes
-- A name that isn't UTF-8.
local path = folder .. "\244\143\187\137.db"
local kept = app.database.open(path)
kept:execute("CREATE TABLE t (id)")
for _ = 1, 400 do assert(app.database.open(path)):tables() end
local held, failure = {}
repeat held[#held + 1], failure = app.database.open(":memory:") until failure
return { #kept:tables(), #held, failure.message }
--> [1,49,"Maximum database limit reached (50)"]

---- databases that refuse
local db = app.database.open(":memory:")
db:execute("CREATE TABLE t (id UNIQUE); -- the end\n;")
db:execute("INSERT INTO t VALUES (1)")
local messages = {}
local function note(_, failure) messages[#messages + 1] = failure.message end
note(db:execute("DELETE FROM t; SELECT * FROM never"))
note(db:execute("INSERT INTO t VALUES (1)"))
note(db:query("INSERT INTO t VALUES (1)"))
note(db:query("SELECT * FROM never"))
db:execute("PRAGMA foreign_keys = ON")
db:execute("CREATE TABLE part (whole REFERENCES t (id) DEFERRABLE INITIALLY DEFERRED)")
note(db:execute("INSERT INTO part VALUES (5) RETURNING rowid"))
note(db:execute("INSERT INTO t VALUES (?)", { 1, 2 }))
note(db:query("WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM c) SELECT x, zeroblob(100000) FROM c"))
note(app.database.open("/dev/null/a.db"))
note(app.database.open(""))
db:close()
messages[#messages + 1] = (select(2, db:close()).message:gsub("%d+", "N"))
return messages
--> ["SQL error: only one statement can run at a time","SQL error: UNIQUE constraint failed: t.id","SQL error: UNIQUE constraint failed: t.id","SQL prepare failed: no such table: never","SQL error: FOREIGN KEY constraint failed","Failed to bind parameters: column index out of range","Query result is too large","Failed to open database: SQLite error 14: unable to open database file: /dev/null/a.db","Missing path argument","Invalid database handle: N"]

---- timers that are refused
local t, function_ = app.timer, function() end
local messages = {}
for _, arguments in ipairs { { "1" }, { 0.001, function_ }, { 1 }, { 1, "x" }, { 1 / 0, function_ } } do
    messages[#messages + 1] = select(2, t.after(unpack(arguments))).message
end
messages[#messages + 1] = select(2, t.start(0.09, function_)).message
for _ = 1, 100 do t.after(1000, function_) end
messages[#messages + 1] = select(2, t.after(1, function_)).message
messages[#messages + 1] = t.list()[1].remaining > 900
return { messages, t.stopAll(), #t.list() }
--> [["Missing seconds argument (number)","Delay must be at least 0.01 seconds","Missing callback function argument","Second argument must be a function","Delay must be at least 0.01 seconds","Interval must be at least 0.1 seconds","Maximum timer limit reached (100)",true],true,0]
