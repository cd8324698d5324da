local PictureText = Plugin:extend()

local text = app.i18n.t

function PictureText:init()
    self:registerHandler("copy", self.copy)
end

-- Puts the text of all selected pictures on the clipboard, line by line.
function PictureText:copy(context)
    local lines = {}
    for _, path in ipairs(context.selectedFiles) do
        local found, failure = app.ocr.recognize(path)
        if not found then
            error(failure.message, 0)
        end
        for _, line in ipairs(found) do
            lines[#lines + 1] = line.text
        end
    end
    if #lines == 0 then
        app.notification.show(_PLUGIN_METADATA.name, text("none"))
        return
    end
    app.clipboard.setText(table.concat(lines, "\n"))
    app.notification.show(_PLUGIN_METADATA.name, text("copied") .. #lines)
    return #lines
end

return PictureText
