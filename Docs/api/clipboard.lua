---@meta

---The clipboard, for copy and paste. Permission: `clipboard`.
---
---Each function that sets something replaces all that was there. `writeMultiple` puts the same thing there in several forms.
---@class app.clipboard
app.clipboard = {}

---```lua
---app.clipboard.setText("Hello") --> true
---app.clipboard.getText() --> "Hello"
---```
---@return string? text `nil` when none was copied; of copied files their paths, a line each
function app.clipboard.getText() end

---```lua
---app.clipboard.setText("Hello") --> true
---```
---@param text string|number
---@return boolean isSet
---@return Failure? failure
function app.clipboard.setText(text) end

---Files that were copied or cut in the file manager.
---```lua
---app.clipboard.setFiles { text } --> true
---app.clipboard.getFiles() --> { text }
---```
---@return string[]? paths `nil` without any
function app.clipboard.getFiles() end

---Copies files, which the person can then paste in the file manager.
---```lua
---app.clipboard.setFiles { text, photo } --> true
---```
---@param files string[] whole paths, without `~`. Nobody checks that they exist
---@return boolean isSet
---@return Failure? failure
function app.clipboard.setFiles(files) end

---```lua
---app.clipboard.setText("Hello")
---app.clipboard.hasText() --> true
---```
---@return boolean hasText
function app.clipboard.hasText() end

---```lua
---app.clipboard.setFiles { text }
---app.clipboard.hasFiles() --> true
---```
---@return boolean hasFiles **also of a copied web address**, for which `getFiles` answers `nil`
function app.clipboard.hasFiles() end

---```lua
---app.clipboard.clear() --> true
---```
---@return boolean isCleared
function app.clipboard.clear() end

---Saves the picture that was copied. Office programs draw copied cells as one when they are asked, and a large sheet can fill their memory: better not from a `watch`.
---```lua
---app.clipboard.setImage(photo)
---app.clipboard.getImage(folder .. "/copied.png") --> true
---```
---@param savePath string a whole path, without `~`. Its ending names the format, as for `app.image`. Its folder is made when missing, an existing file is replaced
---@return boolean isSaved
---@return Failure? failure also when no picture was copied
function app.clipboard.getImage(savePath) end

---Copies the picture in a file, to be pasted into a letter or a drawing.
---```lua
---app.clipboard.setImage(photo) --> true
---```
---@param imagePath string
---@return boolean isSet
---@return Failure? failure
function app.clipboard.setImage(imagePath) end

---```lua
---app.clipboard.setImage(photo)
---app.clipboard.hasImage() --> true
---```
---@return boolean hasImage
function app.clipboard.hasImage() end

---In which forms the clipboard offers what it holds.
---```lua
---app.clipboard.setText("Hello")
---app.clipboard.getTypes() --> { "public.utf8-plain-text" }
---```
---@return string[]? types as `app.uti` names them, and by their own names what it doesn't know. Password managers mark what nobody shall keep with `"x-kde-passwordManagerHint"`
---@return Failure? failure when the program that has copied it doesn't answer
function app.clipboard.getTypes() end

---```lua
---app.clipboard.setHTML("<b>Hello</b>")
---app.clipboard.getHTML() --> "<b>Hello</b>"
---```
---@return string? html `nil` without any
function app.clipboard.getHTML() end

---Copies formatted text. Fields for plain text can't paste it: for both there is `writeMultiple`.
---```lua
---app.clipboard.setHTML("<b>Hello</b>") --> true
---```
---@param html string
---@return boolean isSet
---@return Failure? failure
function app.clipboard.setHTML(html) end

---```lua
---app.clipboard.setRTF("{\\rtf1 Hello}")
---app.clipboard.getRTF() --> "{\\rtf1 Hello}"
---```
---@return string? rtf `nil` without any
function app.clipboard.getRTF() end

---The same as `setHTML` in another form, which older programs want.
---```lua
---app.clipboard.setRTF("{\\rtf1 Hello}") --> true
---```
---@param rtf string
---@return boolean isSet
---@return Failure? failure
function app.clipboard.setRTF(rtf) end

---@class app.clipboard.Item
---@field type "text"|"html"|"rtf"|"files"|"image"
---@field data string|string[] a list of paths for `files`, the path of a picture for `image`, else the text

---Copies one thing in several forms. Each program takes the one that it can paste.
---```lua
---local items = { { type = "text", data = "Hello" }, { type = "html", data = "<b>Hello</b>" } }
---app.clipboard.writeMultiple(items) --> true
---```
---@param items app.clipboard.Item[]
---@return boolean isSet
---@return Failure? failure nothing is copied then
function app.clipboard.writeMultiple(items) end

---All forms at once. What isn't there is `nil`.
---```lua
---app.clipboard.setText("Hello")
---app.clipboard.getContents() --> { text = "Hello", hasImage = false }
---```
---@return { text?: string, html?: string, rtf?: string, files?: string[], hasImage: boolean } contents
function app.clipboard.getContents() end

---@class app.clipboard.Change
---@field changeCount integer grows with each change
---@field types string[] as `getTypes` answers them
---@field hasText boolean
---@field hasFiles boolean
---@field hasImage boolean

---Calls a function half a second after something was copied, also by the plugin itself. It does so until `unwatch`, or until the plugin is unloaded.
---```lua
---local id = app.clipboard.watch(function(change)
---    if change.hasText then app.log.info(app.clipboard.getText()) end
---end)
---app.clipboard.unwatch(id) --> true
---```
---@param callback fun(change: app.clipboard.Change) its errors stand only in the plugin's log, unless it has asked the person something or opened a progress panel
---@return string? id for `unwatch`
---@return Failure? failure also beyond 5 watchers of one plugin
function app.clipboard.watch(callback) end

---```lua
---local id = app.clipboard.watch(function() end)
---app.clipboard.unwatch(id) --> true
---```
---@param id string
---@return boolean isStopped
---@return Failure? failure
function app.clipboard.unwatch(id) end

---```lua
---app.clipboard.unwatchAll() --> true
---```
---@return boolean isDone
function app.clipboard.unwatchAll() end

---```lua
---#app.clipboard.watchers() --> 0
---```
---@return { id: string }[] watchers those of the plugin
function app.clipboard.watchers() end
