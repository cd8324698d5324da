---@meta

---Parts of paths, and the person's folders. No permission needed.
---
---Most functions only look at the text and answer a whole path: a relative one begins in the program's working directory, so join it to a folder first. An empty one is a failure: in the panel's menu, say, `currentDirectory` is empty. `~` stands for the home folder in `expandTilde` and `absolute` only. An ending is what follows the last dot: `gz` in `a.tar.gz`, none in `.profile` and, since it has no blanks, in `Dr. Meier`.
---
---**A `/` in a name begins a folder.** Names from elsewhere, such as `Bill 5/2026`, need another sign there: `(name:gsub("/", "-"))`.
---@class app.path
app.path = {}

---The last name of a path.
---```lua
---app.path.basename("/photos/a.jpg") --> "a.jpg"
---```
---@param path string
---@return string? basename
---@return Failure? failure
function app.path.basename(path) end

---The last name without its ending.
---```lua
---app.path.name("/photos/a.jpg") --> "a"
---```
---@param path string
---@return string? name
---@return Failure? failure
function app.path.name(path) end

---```lua
---app.path.extension("/photos/a.JPG") --> "JPG"
---```
---@param path string
---@return string? extension without its dot, `""` when there is none
---@return Failure? failure
function app.path.extension(path) end

---The folder above.
---```lua
---app.path.dirname("/photos/a.jpg") --> "/photos"
---```
---@param path string
---@return string? dirname
---@return Failure? failure
function app.path.dirname(path) end

---An empty part adds nothing: before you delete what lies there, look whether people have typed a name at all.
---```lua
---app.path.join("/photos", "2026", "a.jpg") --> "/photos/2026/a.jpg"
---```
---@param ... string|number `nil` between others is left out
---@return string? path
---@return Failure? failure also when the first or last part is `nil`
function app.path.join(...) end

---Takes `.` and `..` away. Links aren't looked at.
---```lua
---app.path.normalize("/photos/../music/./a.mp3") --> "/music/a.mp3"
---```
---@param path string
---@return string? path
---@return Failure? failure
function app.path.normalize(path) end

---Puts the home folder in place of a `~` at the beginning.
---```lua
---app.path.expandTilde("~/a.jpg") == app.path.home() .. "/a.jpg" --> true
---```
---@param path string
---@return string? path
---@return Failure? failure
function app.path.expandTilde(path) end

---`expandTilde`, then `normalize`.
---```lua
---app.path.absolute("~/old/../a") == app.path.home() .. "/a" --> true
---```
---@param path string
---@return string? path
---@return Failure? failure
function app.path.absolute(path) end

---The way from one folder to a path.
---```lua
---app.path.relative("/photos/2026/a.jpg", "/photos/old") --> "../2026/a.jpg"
---```
---@param path string
---@param base string the folder where the way begins
---@return string? path `"."` when both are the same
---@return Failure? failure
function app.path.relative(path, base) end

---@param path string
---@return boolean isAbsolute whether it begins with `/` or `~`
---@return Failure? failure
function app.path.isAbsolute(path) end

---@param path string
---@return boolean isRelative
---@return Failure? failure
function app.path.isRelative(path) end

---```lua
---app.path.hasExtension("/photos/a.JPG", "jpg") --> true
---```
---@param path string
---@param extension? string with or without its dot, of `a.tar.gz` only `"gz"`; any ending unless given
---@return boolean hasExtension
---@return Failure? failure
function app.path.hasExtension(path, extension) end

-- These look at the disk. When it doesn't answer, a failure stands beside the `false`.

---```lua
---app.path.exists(text) --> true
---```
---@param path string
---@return boolean exists `false` for a link that leads nowhere
---@return Failure? failure
function app.path.exists(path) end

---@param path string
---@return boolean isDirectory `false` for a link to a folder
---@return Failure? failure
function app.path.isDirectory(path) end

---@param path string
---@return boolean isFile `false` for a link to a file
---@return Failure? failure
function app.path.isFile(path) end

---@param path string
---@return boolean isSymlink
---@return Failure? failure
function app.path.isSymlink(path) end

-- These answer the path with another part. Nothing is renamed.

---```lua
---app.path.withExtension("/photos/a.png", "jpg") --> "/photos/a.jpg"
---```
---@param path string
---@param extension string `""` takes the ending away
---@return string? path
---@return Failure? failure
function app.path.withExtension(path, extension) end

---```lua
---app.path.withName("/photos/a.jpg", "b") --> "/photos/b.jpg"
---```
---@param path string
---@param name string without an ending
---@return string? path
---@return Failure? failure
function app.path.withName(path, name) end

---```lua
---app.path.withBasename("/photos/a.jpg", "list.txt") --> "/photos/list.txt"
---```
---@param path string
---@param basename string with its ending
---@return string? path
---@return Failure? failure
function app.path.withBasename(path, basename) end

---```lua
---app.path.withDirname("/photos/a.jpg", "/backup") --> "/backup/a.jpg"
---```
---@param path string
---@param dirname string
---@return string? path
---@return Failure? failure
function app.path.withDirname(path, dirname) end

---```lua
---app.path.components("/photos/a.jpg") --> { "/", "photos", "a.jpg" }
---```
---@param path string
---@return string[]? names
---@return Failure? failure
function app.path.components(path) end

---```lua
---app.path.split("/photos/a.jpg") --> { dirname = "/photos", basename = "a.jpg" }
---```
---@param path string
---@return { dirname: string, basename: string }? parts
---@return Failure? failure
function app.path.split(path) end

---```lua
---app.path.splitext("/photos/a.jpg") --> { name = "a", extension = "jpg" }
---```
---@param path string
---@return { name: string, extension: string }? parts
---@return Failure? failure
function app.path.splitext(path) end

-- The person's folders. They may not exist yet.

---@return string path
function app.path.home() end

---A folder for temporary files. `app.file.temp` makes one with a free name.
---@return string path with `/` at its end
function app.path.temp() end

---@return string path
function app.path.desktop() end

---@return string path
function app.path.documents() end

---@return string path
function app.path.downloads() end

---@return string path where the entries of applications lie
function app.path.applications() end

---@return string path
function app.path.caches() end

---@return nil path there is no such folder here
---@return Failure failure
function app.path.library() end

---@return string path
function app.path.movies() end

---@return string path
function app.path.music() end

---@return string path
function app.path.pictures() end
