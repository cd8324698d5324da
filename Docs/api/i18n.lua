---@meta

---The plugin's translations: `locales/en.json`, `locales/zh-Hans.json` and so on, each `{ "key": "text" }`. No permission needed.
---
---The person's first language that the plugin has is used; without one the one that the manifest names as `locale`, else English, else the first by the alphabet.
---@class app.i18n
app.i18n = {}

---The text for a key.
---```lua
----- locales/en.json has "copied": "{0} of {1} files copied".
---app.i18n.t("copied", { 3, 5 })
---app.i18n.t("missing", "Nothing here") --> "Nothing here"
---```
---@param key string
---@param values? (string|number)[] the first takes the place of `{0}`, the second that of `{1}`, also within the first
---@param default? string the answer when the key has no translation, as it stands; the key itself unless given
---@return string? text
---@return Failure? failure without a key
---@overload fun(key: string, default: string): string
function app.i18n.t(key, values, default) end

---The language that is used.
---```lua
---app.i18n.locale() --> "en"
---```
---@return string locale such as `"zh-Hans"`; `"en"` for a plugin without translations
function app.i18n.locale() end

---```lua
---app.i18n.has("missing") --> false
---```
---@param key string
---@return boolean isTranslated
---@return Failure? failure without a key
function app.i18n.has(key) end

---The languages that the plugin has, sorted.
---@return string[] locales
function app.i18n.locales() end
