---@meta

---Types of files, as identifiers such as `"public.jpeg"`, which know what they belong to. No permission needed.
---
---Types without a name of their own get one that begins with `dyn.`, such as `"dyn.text/markdown"`.
---@class app.uti
app.uti = {}

---```lua
---app.uti.fromExtension("jpg") --> "public.jpeg"
---```
---@param ext string with or without its dot
---@return string? uti also for an ending that nobody knows: `"dyn.zzz"`
---@return Failure? failure
function app.uti.fromExtension(ext) end

---```lua
---app.uti.fromMimeType("image/png") --> "public.png"
---```
---@param mimeType string
---@return string? uti
---@return Failure? failure
function app.uti.fromMimeType(mimeType) end

---```lua
---app.uti.toExtension("public.jpeg") --> "jpeg"
---```
---@param uti string
---@return string? ext the usual one, without a dot
---@return Failure? failure also for groups such as `public.image`
function app.uti.toExtension(uti) end

---```lua
---app.uti.toMimeType("public.jpeg") --> "image/jpeg"
---```
---@param uti string
---@return string? mimeType
---@return Failure? failure also for groups such as `public.image`
function app.uti.toMimeType(uti) end

---Tells whether a type is a kind of another.
---```lua
---app.uti.conforms(app.uti.forFile(photo), "public.image") --> true
---```
---@param uti string
---@param parentUti string such as `public.image`, `public.movie`, `public.audio`, `public.text`, `public.archive` or `public.folder`
---@return boolean conforms `true` also for the same type, `false` for unknown ones
function app.uti.conforms(uti, parentUti) end

---The type of a file or folder, by its ending, and by what is in it where the ending says nothing.
---```lua
---app.uti.forFile(folder) --> "public.folder"
---```
---@param path string of a link it answers `"public.symlink"`, wherever it leads
---@return string? uti
---@return Failure? failure
function app.uti.forFile(path) end

---The type in words, in the person's language.
---```lua
---app.log.info(app.uti.description("public.jpeg"))    -- "JPEG image"
---```
---@param uti string
---@return string? description
---@return Failure? failure also for groups such as `public.image`
function app.uti.description(uti) end
