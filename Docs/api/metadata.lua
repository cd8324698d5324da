---@meta

---Details of files, and a search for files by them. Permission: `metadata`.
---@class app.metadata
app.metadata = {}

---What a file doesn't have is `nil`.
---@class app.metadata.Details
---@field kMDItemPath? string
---@field kMDItemFSName? string the name with its ending
---@field kMDItemDisplayName? string the same
---@field kMDItemKind? string such as `"JPEG image"`, in the person's language
---@field kMDItemContentType? string such as `"public.jpeg"`, for `app.uti`
---@field kMDItemContentTypeTree? string[] that type and all that it belongs to, such as `"public.image"`
---@field kMDItemFSSize? integer in bytes; `nil` for a folder
---@field kMDItemPhysicalSize? integer bytes that it takes on the disk; `nil` for a folder
---@field kMDItemFSCreationDate? number seconds since 1970, for `app.date`
---@field kMDItemContentCreationDate? number the same
---@field kMDItemFSContentChangeDate? number
---@field kMDItemContentModificationDate? number the same
---@field kMDItemFSOwnerUserID? integer
---@field kMDItemFSOwnerGroupID? integer
---@field kMDItemFSInvisible? boolean
---@field kMDItemUserTags? string[] for more see `app.xattr`
---@field kMDItemFinderComment? string
---@field kMDItemPixelWidth? integer of a picture, as stored: of a photo taken on its side, `app.image.size` answers the two the other way round
---@field kMDItemPixelHeight? integer
---@field kMDItemNumberOfPages? integer of a PDF
---@field kMDItemTitle? string of a PDF
---@field kMDItemAuthors? string[] of a PDF

---```lua
---app.metadata.get(text, { "kMDItemFSSize" }) --> { kMDItemFSSize = 4 }
---```
---@param path string of a link it tells about the link itself
---@param attributes? string[] the details to find out; all unless given
---@return app.metadata.Details? details
---@return Failure? failure
function app.metadata.get(path, attributes) end

---@class app.metadata.Match
---@field path string
---@field name string
---@field kind? string

---Searches a folder and all below it, but for what is hidden.
---
---The query compares details by `==`, `!=`, `<`, `<=`, `>` and `>=`, joined by `&&`, `||` and parentheses. **Numbers and dates stand without quotation marks;** with them nothing fits. In texts `*` stands for anything; behind the closing quotation mark, `c` means that small and capital letters, and `d` that accents don't matter. `$time.today(-7)` is the start of the day a week ago; there are `now` (in seconds), `this_week`, `this_month`, `this_year` and `iso(2026-12-25)`, too.
---```lua
---app.metadata.search('kMDItemFSName == "*.TXT"c && kMDItemFSSize < 1000', folder)[1].name --> "a.txt"
---app.metadata.search('kMDItemContentTypeTree == "public.image"', folder) --> {}
---app.metadata.search("kMDItemFSContentChangeDate >= $time.today", folder, 5)
---```
---A backslash makes `*`, quotation marks and itself ordinary characters. Names from elsewhere need it:
---```lua
---app.file.write(folder .. "/5* Hotel.txt", "Rome")
---local name = ("5* Hotel.txt"):gsub('[\\"*]', "\\%0")
---app.metadata.search('kMDItemFSName == "' .. name .. '"', folder)[1].name --> "5* Hotel.txt"
---```
---@param query string
---@param scope? string a folder, `"kMDQueryScopeHome"` (unless given) or `"kMDQueryScopeComputer"`
---@param limit? integer **the search ends at so many files: 100 unless given, one at least**
---@return app.metadata.Match[]? matches in no certain order; empty when the folder can't be read
---@return Failure? failure also beside the empty list then, and beside one that lacks what lies on a disk that fails, but not for `"kMDQueryScopeComputer"`
function app.metadata.search(query, scope, limit) end
