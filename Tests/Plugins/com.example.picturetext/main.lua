local PictureText = Plugin:extend()

local text = app.i18n.t

local pictureTypes = { png = true, jpg = true, jpeg = true, gif = true, bmp = true, tif = true, tiff = true, webp = true }

-- Other files may be selected beside them.
local function picturesAmong(paths)
    local pictures = {}
    for _, path in ipairs(paths) do
        local isPicture = pictureTypes[app.path.extension(path):lower()] and not app.path.isDirectory(path)
        if isPicture then pictures[#pictures + 1] = path end
    end
    return pictures
end

function PictureText:init()
    self:registerHandler("copy", self.copy)
end

-- Puts the text of all selected pictures on the clipboard, line by line.
function PictureText:copy(context)
    local pictures = picturesAmong(context.selectedFiles)
    local panel = app.progress.create { title = _PLUGIN_METADATA.name, cancellable = true }
    local lines, problems = {}, {}
    for index, path in ipairs(pictures) do
        panel:update((index - 1) / #pictures * 100, app.path.basename(path))
        local found = app.ocr.recognize(path)
        if panel:isCancelled() then return end
        if not found then
            problems[#problems + 1] = text("unreadable", { app.path.basename(path) })
        end
        for _, line in ipairs(found or {}) do
            lines[#lines + 1] = line.text
        end
    end
    panel:close()
    if #lines > 0 then
        app.clipboard.setText(table.concat(lines, "\n"))
        app.notification.show(_PLUGIN_METADATA.name, text("copied") .. #lines)
    elseif #problems == 0 then
        app.notification.show(_PLUGIN_METADATA.name, text("none"))
    end
    if #problems > 0 then error(table.concat(problems, "\n"), 0) end
    return #lines
end

return PictureText
