---@meta

---Tags, comments and other values that files carry with them. Permission: `xattr`.
---
---They get lost on many disks and on the way through mail and archives. Disks that know none, such as most USB sticks, answer a failure. Of a link the file counts that it leads to. Names lack the `user.` with which other programs show them: `xdg.origin.url` tells where some browsers got a file.
---@class app.xattr
app.xattr = {}

---```lua
---app.xattr.set(text, "com.example.source", "https://example.com")
---app.xattr.get(text, "com.example.source") --> "https://example.com"
---```
---@param path string
---@param name string
---@return string? value in Base64 when it isn't text
---@return Failure? failure also when the file has no such value
function app.xattr.get(path, name) end

---@param path string
---@param name string begin it with the plugin's id, so that it stays yours
---@param value string most disks take no more than 4 KB for all values of a file, and say “No space left on device” beyond that
---@return boolean isSet
---@return Failure? failure
function app.xattr.set(path, name, value) end

---@param path string
---@return string[]? names tags and comment are among them
---@return Failure? failure
function app.xattr.list(path) end

---@param path string
---@param name string
---@return boolean isRemoved
---@return Failure? failure also when the file has no such value
function app.xattr.remove(path, name) end

---```lua
---app.xattr.setTags(text, { "Holiday", "Lina" })
---app.xattr.getTags(text) --> { "Holiday", "Lina" }
---```
---@param path string
---@return string[]? tags empty without any
---@return Failure? failure
function app.xattr.getTags(path) end

---Puts these tags in place of all others. The file manager doesn't show them.
---@param path string
---@param tags string[] one at least: the last goes with `removeTag`
---@return boolean isSet
---@return Failure? failure
function app.xattr.setTags(path, tags) end

---```lua
---app.xattr.addTag(text, "Holiday") --> true
---```
---@param path string
---@param tag string
---@return boolean isThere `true` also when the file had it
---@return Failure? failure
function app.xattr.addTag(path, tag) end

---@param path string
---@param tag string
---@return boolean isGone `true` also when the file didn't have it
---@return Failure? failure
function app.xattr.removeTag(path, tag) end

---```lua
---app.xattr.setComment(text, "Ask Otto") --> true
---app.xattr.getComment(text) --> "Ask Otto"
---```
---@param path string
---@return string? comment
---@return Failure? failure
function app.xattr.getComment(path) end

---@param path string
---@param comment string
---@return boolean isSet
---@return Failure? failure
function app.xattr.setComment(path, comment) end
