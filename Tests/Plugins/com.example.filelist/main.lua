local settings = require("settings")

local FileList = Plugin:extend()

function FileList:init()
    self:registerHandler("add", self.add)
end

-- Adds the names of the selected items to a list beside them.
function FileList:add(context)
    local folder = context.selectedFiles[1]:match("^(.*)/")
    local path = folder .. "/" .. settings.get("fileName", "list.txt")
    local list = assert(io.open(path, "a"))
    for _, item in ipairs(context.selectedFiles) do
        list:write(item:match("[^/]+$"), "\n")
    end
    list:close()
    return { path = path, count = #context.selectedFiles }
end

return FileList
