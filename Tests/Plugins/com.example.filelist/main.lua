local FileList = Plugin:extend()

function FileList:init()
    self:registerHandler("add", self.add)
end

-- Adds the names of the selected items to a list beside them.
function FileList:add(context)
    local folder = app.path.dirname(context.selectedFiles[1])
    local name = app.settings.get("fileName", "")
    local path = folder .. "/" .. (name ~= "" and name or "list.txt")
    local list, problem = io.open(path, "a+")
    if not list then error(problem, 0) end
    -- Whoever has changed it may have left out the last line break.
    if list:seek("end", -1) and list:read(1) ~= "\n" then list:write("\n") end
    for _, item in ipairs(context.selectedFiles) do
        list:write(app.path.basename(item), "\n")
    end
    -- On a full disk the names are still missing.
    local isWritten, failure = list:flush()
    list:close()
    if not isWritten then error(failure, 0) end
    app.notification.show(_PLUGIN_METADATA.name, app.i18n.t("done", { app.path.basename(path) }))
    return { path = path, count = #context.selectedFiles }
end

return FileList
