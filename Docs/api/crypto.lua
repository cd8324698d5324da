---@meta

---Digests, encodings, ciphers and signatures. Permission: `crypto`.
---
---Digests are hexadecimal in small letters. Whatever is decoded or decrypted has to be text in UTF-8, else the call fails.
---@class app.crypto
app.crypto = {}

-- Digests

---Older programs want it. It protects nothing: use `sha256`.
---```lua
---app.crypto.md5("text") --> "1cb251ec0d568de6a929b520c4aed8d1"
---```
---@param data string
---@return string? digest
---@return Failure? failure
function app.crypto.md5(data) end

---As old as `md5`.
---```lua
---app.crypto.sha1("text") --> "372ea08cab33e71c02c651dbc83a474d32c676ea"
---```
---@param data string
---@return string? digest
---@return Failure? failure
function app.crypto.sha1(data) end

---```lua
---app.crypto.sha256("text") --> "982d9e3eb996f559e633f4d194def3761d909f5a3b647d1a851fead67c32c9d1"
---```
---@param data string
---@return string? digest
---@return Failure? failure
function app.crypto.sha256(data) end

---```lua
---app.crypto.sha512("text"):sub(1, 8) --> "eaf2c127"
---```
---@param data string
---@return string? digest
---@return Failure? failure
function app.crypto.sha512(data) end

---```lua
---app.crypto.md5File(text) --> "1cb251ec0d568de6a929b520c4aed8d1"
---```
---@param path string
---@return string? digest
---@return Failure? failure
function app.crypto.md5File(path) end

---```lua
---app.crypto.sha1File(text) --> "372ea08cab33e71c02c651dbc83a474d32c676ea"
---```
---@param path string
---@return string? digest
---@return Failure? failure
function app.crypto.sha1File(path) end

---Files with the same digest have the same contents.
---```lua
---app.crypto.sha256File(text) == app.crypto.sha256("text") --> true
---```
---@param path string
---@return string? digest
---@return Failure? failure
function app.crypto.sha256File(path) end

---A digest that only those can make who know the key, such as servers ask for.
---```lua
---app.crypto.hmacSHA256("text", "key"):len() --> 64
---```
---Web tokens have it in Base64. Three of its digits are two letters there:
---```lua
---local letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_"
---local function two(digits)
---    local number = tonumber(digits, 16)
---    local first, second = math.floor(number / 64) + 1, number % 64 + 1
---    return letters:sub(first, first) .. letters:sub(second, second)
---end
---(app.crypto.hmacSHA256("text", "key") .. "00"):gsub("...", two):sub(1, 43) --> "avqQRqlXnK0UOjhMG1ZLmiUNJ9b2pj-fIL86dZTJ4sY"
---```
---@param data string
---@param key string for one that isn't text see `hmacSHA1`
---@return string? digest
---@return Failure? failure
function app.crypto.hmacSHA256(data, key) end

---```lua
---app.crypto.hmacSHA512("text", "key"):len() --> 128
---```
---@param data string
---@param key string
---@return string? digest
---@return Failure? failure
function app.crypto.hmacSHA512(data, key) end

---```lua
---app.crypto.hmacSHA1("text", "key"):len() --> 40
---```
---The keys of one-time codes aren't text, so Python makes these. The key goes through `env`, since everybody can read the command itself:
---```lua
---local command = [[python3 -c 'import base64, hmac, os, struct
---key, time = base64.b32decode(os.environ["KEY"]), int(os.environ["TIME"]) // 30
---digest = hmac.new(key, struct.pack(">Q", time), "sha1").digest()
---number, = struct.unpack_from(">I", digest, digest[19] & 15)
---print("%06d" % (number % 2**31 % 10**6), end="")']]
---local env = { KEY = "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ", TIME = 59 }    -- os.time() for now
---app.shell.execute(command, { env = env }).stdout --> "287082"
---```
---@param data string
---@param key string
---@return string? digest
---@return Failure? failure
function app.crypto.hmacSHA1(data, key) end

---Makes a key from a password, by PBKDF2 with SHA-256.
---```lua
---app.crypto.pbkdf2("password", "salt", 100000, 32):len() --> 64
---```
---`math.random` can be guessed. These digits can't, for a salt or a new password:
---```lua
---local function digits(byte) return ("%02x"):format(byte:byte()) end
---local random = io.open("/dev/urandom", "rb"):read(16):gsub(".", digits)
---random:len() --> 32
---```
---@param password string
---@param salt string another one for each password
---@param iterations integer the more, the longer it takes, also for those who guess
---@param keyLength integer in bytes, up to 1024; each is two digits of the answer
---@return string? key
---@return Failure? failure
function app.crypto.pbkdf2(password, salt, iterations, keyLength) end

-- Encodings

---```lua
---app.crypto.base64Encode("text") --> "dGV4dA=="
---```
---@param data string
---@return string? text in one line
---@return Failure? failure also for what isn't text. For pictures there is the command `base64 -w0`, in `app.shell.execute`
function app.crypto.base64Encode(data) end

---```lua
---app.crypto.base64Decode("dGV4dA==") --> "text"
---```
---@param data string without blanks and line breaks, and with each `=`
---@return string? text
---@return Failure? failure also for what isn't text. For pictures there is the command `base64 -d`, which reads the letters from a file
function app.crypto.base64Decode(data) end

---The kind of Base64 that can stand in addresses, as in web tokens.
---```lua
---app.crypto.base64UrlEncode("text") --> "dGV4dA"
---```
---@param data string
---@return string? text
---@return Failure? failure
function app.crypto.base64UrlEncode(data) end

---```lua
---app.crypto.base64UrlDecode("dGV4dA") --> "text"
---```
---@param string string
---@return string? text
---@return Failure? failure
function app.crypto.base64UrlDecode(string) end

---Escapes blanks, letters beyond ASCII and the like for an address. **`&`, `=`, `+`, `/` and `?` stay**: for values in a query there is `app.url.encodeQuery`.
---```lua
---app.crypto.urlEncode("a b&c") --> "a%20b&c"
---```
---@param string string
---@return string? text
---@return Failure? failure
function app.crypto.urlEncode(string) end

---```lua
---app.crypto.urlDecode("a%20b") --> "a b"
---```
---@param string string a `+` stays one
---@return string? text
---@return Failure? failure
function app.crypto.urlDecode(string) end

---```lua
---app.crypto.hexEncode("text") --> "74657874"
---```
---@param data string
---@return string? digits
---@return Failure? failure
function app.crypto.hexEncode(data) end

---```lua
---app.crypto.hexDecode("74657874") --> "text"
---```
---@param hex string without blanks; an odd digit at the end is left out
---@return string? text
---@return Failure? failure
function app.crypto.hexDecode(hex) end

---Makes a text safe to stand in a web page.
---```lua
---app.crypto.htmlEncode("<Lina & Tom>") --> "&lt;Lina &amp; Tom&gt;"
---```
---@param string string
---@return string? html
---@return Failure? failure
function app.crypto.htmlEncode(string) end

---```lua
---app.crypto.htmlDecode("Lina &amp; Tom") --> "Lina & Tom"
---```
---Of the names only `amp`, `lt`, `gt`, `quot`, `apos` and `nbsp` are known. Others stay, for Lua itself:
---```lua
---local letters = { auml = "ä", ouml = "ö", uuml = "ü", szlig = "ß", euro = "€" }
---(("5 &euro; f&uuml;r Tom"):gsub("&(%a+);", letters)) --> "5 € für Tom"
---```
---Numbers from 128 to 159 become signs that nobody sees. Older pages mean quotes and dashes by them, such as `&#146;` for ’: replace these before.
---@param string string
---@return string? text
---@return Failure? failure
function app.crypto.htmlDecode(string) end

-- Ciphers

---@class app.crypto.AesOptions
---@field mode?
---| "cbc" # unless given, and for any other word
---| "gcm" # also notices when somebody has changed the data: the best choice
---| "ecb" # for older programs; it shows where parts are alike
---@field keySize? 128|192|256 bits of the key, 256 unless given
---@field iv? string 16 bytes, of which `gcm` takes 12; random unless given, which is best

---Encrypts a text with AES.
---```lua
---local key = app.crypto.pbkdf2("password", "salt", 100000, 16)
---local secret = app.crypto.aesEncrypt("text", key, { mode = "gcm" })
---app.crypto.aesDecrypt(secret, key, { mode = "gcm" }) --> "text"
---```
---Photos and other files that aren't text need a command. With `-d` behind `enc` it decrypts them:
---```lua
---local command = 'openssl enc -aes-256-cbc -pbkdf2 -pass env:KEY -in "$FROM" -out "$TO"'
---local env = { KEY = "password", FROM = photo, TO = folder .. "/photo.secret" }
---app.shell.execute(command, { env = env }).code --> 0
---```
---@param data string
---@param key string **its first 32 bytes count**, and a shorter one is filled up with zeros. So don't take a password itself
---@param options? app.crypto.AesOptions
---@return string? encrypted in Base64; it begins with the `iv`
---@return Failure? failure
function app.crypto.aesEncrypt(data, key, options) end

---```lua
---local secret = app.crypto.aesEncrypt("text", "0123456789abcdef0123456789abcdef")
---app.crypto.aesDecrypt(secret, "0123456789abcdef0123456789abcdef") --> "text"
---```
---@param encrypted string in Base64
---@param key string
---@param options? app.crypto.AesOptions the same `mode` and `keySize` as before. Give an `iv` only when `encrypted` doesn't begin with it, as other programs have it
---@return string? data
---@return Failure? failure also for a wrong key
function app.crypto.aesDecrypt(encrypted, key, options) end

---Makes two keys that belong together. The public one is for others: with it they encrypt what only you can read, and verify what you have signed.
---```lua
---local keys = assert(app.crypto.rsaGenerateKeyPair())
---app.file.write(folder .. "/public.pem", keys.publicKey) --> true
---```
---@param bits? integer from 1024 to 8192, 2048 unless given. Large ones take many seconds
---@return { publicKey: string, privateKey: string }? keys in PEM. **Many other programs read the public one only after** `openssl pkey -pubin -in public.pem -out theirs.pem`
---@return Failure? failure
function app.crypto.rsaGenerateKeyPair(bits) end

---Encrypts a short text, such as a key for `aesEncrypt`, with OAEP and SHA-256.
---```lua
---local keys = assert(app.crypto.rsaGenerateKeyPair())
---local secret = app.crypto.rsaEncrypt("text", keys.publicKey)
---app.crypto.rsaDecrypt(secret, keys.privateKey) --> "text"
---```
---@param data string with 2048 bits up to 190 bytes
---@param publicKey string in PEM
---@return string? encrypted in Base64
---@return Failure? failure
function app.crypto.rsaEncrypt(data, publicKey) end

---Decrypts what `rsaEncrypt` has answered.
---@param encrypted string in Base64
---@param privateKey string in PEM
---@return string? data
---@return Failure? failure
function app.crypto.rsaDecrypt(encrypted, privateKey) end

---Signs a text, by PKCS #1 v1.5 with SHA-256.
---```lua
---local keys = assert(app.crypto.rsaGenerateKeyPair())
---local signature = app.crypto.rsaSign("text", keys.privateKey)
---app.crypto.rsaVerify("text", signature, keys.publicKey) --> true
---```
---@param data string
---@param privateKey string in PEM
---@return string? signature in Base64
---@return Failure? failure
function app.crypto.rsaSign(data, privateKey) end

---Checks a signature that `rsaSign` has made.
---@param data string
---@param signature string in Base64
---@param publicKey string in PEM
---@return boolean isValid
---@return Failure? failure when the key or the signature can't be read
function app.crypto.rsaVerify(data, signature, publicKey) end

---Signs a text with a key on the curve P-256. Such keys are made elsewhere:
---```lua
---app.shell.execute("cd " .. app.shell.quote(folder) .. [[ &&
---    openssl ecparam -name prime256v1 -genkey -noout -out private.pem &&
---    openssl ec -in private.pem -pubout -out public.pem]])
---local signature = app.crypto.ecdsaSign("text", app.file.read(folder .. "/private.pem"))
---app.crypto.ecdsaVerify("text", signature, app.file.read(folder .. "/public.pem")) --> true
---```
---@param data string
---@param privateKey string in PEM, without a password
---@return string? signature in DER, as Base64
---@return Failure? failure
function app.crypto.ecdsaSign(data, privateKey) end

---Checks a signature that `ecdsaSign` has made.
---@param data string
---@param signature string in DER, as Base64
---@param publicKey string in PEM
---@return boolean isValid
---@return Failure? failure when the key or the signature can't be read
function app.crypto.ecdsaVerify(data, signature, publicKey) end
