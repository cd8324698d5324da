---@meta

---SQLite, for more than `app.settings` should hold. Permission: `database`.
---@class app.database
app.database = {}

---Opens a database. A missing file is made, its folder isn't.
---```lua
---local db = assert(app.database.open(app.context.dataDirectory() .. "/photos.db"))
---assert(db:execute("CREATE TABLE IF NOT EXISTS photos (path TEXT, size INTEGER)"))
---assert(db:execute("INSERT INTO photos VALUES (?, ?)", { photo, app.file.size(photo) }))
---for _, row in ipairs(assert(db:query("SELECT * FROM photos ORDER BY size"))) do
---    app.log.info(row.path .. ": " .. row.size)
---end
---db:close() --> true
---```
---@param path string a whole one, also with `~`: `"photos.db"` alone would lie wherever the program was started. `":memory:"` is never stored
---@return app.database.Database? database
---@return Failure? failure also beyond 50 open ones
function app.database.open(path) end

---An open database. It stays so until `close`, or until the plugin is unloaded. Others that use the file may have to wait until a transaction has ended; a call fails after 5 seconds of waiting.
---@class app.database.Database
local Database = {}

---Runs one statement of SQL.
---```lua
---local db = assert(app.database.open(":memory:"))
---db:execute("CREATE TABLE notes (text, done)")
---db:execute("INSERT INTO notes VALUES (:text, :done)", { text = "Lina's birthday", done = false }) --> true
---```
---@param sql string with `?` or `:name` in place of each value. **Never join values into it**: a quote in them would change the statement
---@param params? table the values, as a list for `?`, by name for `:name`. Those that are missing are NULL, **one for which the statement has no place is a failure**; `true` is 1, a table is stored as JSON
---@return boolean isDone
---@return Failure? failure in SQLite's words
function Database:execute(sql, params) end

---Runs a statement and answers its rows.
---```lua
---local db = assert(app.database.open(":memory:"))
---db:query("SELECT ? + 1 AS sum", { 2 }) --> { { sum = 3 } }
---```
---SQL divides whole numbers without a fraction. Amounts that are calculated with belong into columns of the type `REAL`:
---```lua
---local db = assert(app.database.open(":memory:"))
---db:execute("CREATE TABLE bills (amount REAL, count INTEGER)")
---db:execute("INSERT INTO bills VALUES (?, ?)", { 5, 5 })
---db:query("SELECT amount / 2 AS half, count / 2 AS whole FROM bills") --> { { half = 2.5, whole = 2 } }
---```
---`LIKE` finds `Tom` for `tom`, but not `Özil` for `özil`, and `upper` and `lower` leave such letters alone. To search by these, store `app.string.lower(name)` in a column of its own.
---@param sql string
---@param params? table as for `execute`
---@return table<string, string|number>[]? rows by the names of the columns. `pairs` has these in no certain order, `columns` in that of the table. **Of two with one name only the last counts:** `SELECT photos.name, people.name AS person` keeps both. NULL is `nil`, a BLOB is in Base64, `false` comes back as 0. **Whole numbers beyond 2^53 lose their last digits**, so such an id would name another row: `SELECT CAST(id AS TEXT) AS id` keeps it. **In Lua 0 counts as true**, so ask `row.done == 1`
---@return Failure? failure
function Database:query(sql, params) end

---Begins a transaction: what follows is stored by `commit` all at once, which is also much faster for many rows. **Until then nothing is**, whichever function it comes from. The plugin's log tells when a later function finds it still open.
---
---An error that ends the function takes back what it has begun. A task of `app.thread` that has waited since does so itself. **While it waits between `begin` and `commit`, others that open the file can't write**: let it collect first, and store then.
---```lua
---local db = assert(app.database.open(":memory:"))
---db:execute("CREATE TABLE numbers (number)")
---db:begin()
---for number = 1, 1000 do db:execute("INSERT INTO numbers VALUES (?)", { number }) end
---db:commit() --> true
---```
---@return boolean isBegun
---@return Failure? failure
function Database:begin() end

---@return boolean isStored
---@return Failure? failure
function Database:commit() end

---Takes back all since `begin`.
---@return boolean isTakenBack
---@return Failure? failure
function Database:rollback() end

---@return integer count rows that the last INSERT, UPDATE or DELETE has changed
function Database:changes() end

---@return integer id of the row that was inserted last. Beyond 2^53 it loses its last digits
function Database:lastInsertId() end

---@param name string in small and capital letters as the table was made
---@return boolean? exists
---@return Failure? failure
function Database:tableExists(name) end

---@return string[]? names of all tables, sorted
---@return Failure? failure
function Database:tables() end

---@class app.database.Column
---@field name string
---@field type string such as `"INTEGER"`; `""` without one
---@field notnull boolean
---@field primaryKey boolean of several such columns, only the first
---@field defaultValue? string as SQL: a text stands in quotes

---@param name string of the table
---@return app.database.Column[]? columns empty without such a table
---@return Failure? failure
function Database:columns(name) end

---Closes the file. Later calls fail.
---@return boolean isClosed
---@return Failure? failure when it was closed before
function Database:close() end
