---@meta

---Packing and unpacking. Permission: `archive`.
---
---The archive's ending names its kind: `.zip`, `.tar`, `.tar.gz`, `.tgz`, `.tar.bz2`, `.tbz2` or `.7z`. Any other counts as a zip, so a `.rar` can't be read; for `.tar.xz` and the like there is the command `tar`, in `app.shell.execute`. A path with `~` isn't expanded.
---
---Windows writes names into zips in the encoding of its language. They are read as Chinese when the program speaks Chinese, else as Western European. Files beyond 2 GB it packs in a way that fails here: for these there is the command `unzip`.
---
---**Packing and unpacking fail after 5 minutes**, `list` after 30 seconds. A zip of some gigabytes is ready by then, a `.7z` of one may not be: for more there are the commands `zip` and `tar`, in `app.shell.start`.
---@class app.archive
app.archive = {}

---Unpacks into a folder, which is made when missing. **Files of the same name are replaced.**
---```lua
---app.archive.compress(text, folder .. "/a.zip")
---app.archive.extract(folder .. "/a.zip", folder .. "/unpacked") --> true
---```
---@param archivePath string
---@param destPath string
---@param password? string of a zip; a `.7z` that needs one can't be read
---@return boolean isUnpacked
---@return Failure? failure also for an entry that leads out of the folder, be it through a link that was there before, and for two names that differ only in small and capital letters, on a disk that takes them for one. Those before it stay there. The command `unzip -o`, in `app.shell.execute`, goes through such links
function app.archive.extract(archivePath, destPath, password) end

---Packs one file or folder. An existing archive is replaced.
---
---A zip without a password holds what is in the folder; every other archive holds the folder itself. To pack several files, copy them into a folder:
---```lua
---local copies = assert(app.file.temp { directory = true })
---for _, path in ipairs { text, photo } do
---    assert(app.file.copy(path, copies .. "/" .. app.path.basename(path)))
---end
---app.archive.compress(copies, folder .. "/both.zip") --> true
---app.file.delete(copies) --> true
---```
---With a password, or for another kind of archive, copy them into a folder below `copies` and pack that: people see its name when they unpack.
---
---**Links in a folder are packed as links,** without the files that they lead to, and `app.file.copy` keeps them, too. For other people the command `cp -rL`, in `app.shell.execute`, copies the files themselves.
---@param sourcePath string
---@param archivePath string its folder is made when missing
---@param password? string for `.zip` only. **With `""` or `nil` anybody can unpack it**, so look before whether the person has set one. Every program for zips understands it, and experts can break it
---@return boolean isPacked
---@return Failure? failure
function app.archive.compress(sourcePath, archivePath, password) end

---The names in an archive. Those of folders end with a slash.
---```lua
---app.archive.compress(text, folder .. "/a.tar")
---app.archive.list(folder .. "/a.tar") --> { "a.txt" }
---```
---@param archivePath string
---@param password? string
---@return string[]? names
---@return Failure? failure also for an empty archive
function app.archive.list(archivePath, password) end
