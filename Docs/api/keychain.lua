---@meta

---Passwords and other secrets, encrypted in the person's keyring. Each plugin has its own, and they go when it is uninstalled. Permission: `keychain`.
---
---A locked keyring asks the person for its password, and the plugin waits. When that is refused, the failure begins with "Keychain error: -25308"; without a keyring with "Keychain error: -25291".
---@class app.keychain
app.keychain = {}

---Keeps a secret, in place of an earlier one.
---```lua
---app.keychain.set("token", "secret") --> true
---```
---@param key string
---@param value string
---@return boolean isKept
---@return Failure? failure
function app.keychain.set(key, value) end

---```lua
---app.keychain.set("token", "secret")
---app.keychain.get("token") --> "secret"
---```
---@param key string
---@return string? value `nil` when there is none
---@return Failure? failure
function app.keychain.get(key) end

---@param key string
---@return boolean isGone `true` also when there was none
---@return Failure? failure
function app.keychain.delete(key) end

---Never asks for a password.
---@param key string
---@return boolean isKept `false` also without a keyring
function app.keychain.has(key) end
