local MergePdf = Plugin:extend()

-- As file managers sort: "Page 2" comes before "page 10".
local function sortKey(path)
    local function padded(digits) return ("0"):rep(20 - #digits) .. digits end
    return (app.path.basename(path):lower():gsub("%d+", padded))
end

-- Other files may be selected beside them.
local function documentsByName(paths)
    local sorted = {}
    for _, path in ipairs(paths) do
        local isDocument = app.path.hasExtension(path, "pdf") and not app.path.isDirectory(path)
        if isDocument then sorted[#sorted + 1] = path end
    end
    table.sort(sorted, function(a, b) return sortKey(a) < sortKey(b) end)
    return sorted
end

function MergePdf:init()
    self:registerHandler("merge", self.merge)
end

-- Answers the new path, or nothing when the user cancels.
function MergePdf:merge(context)
    local paths = documentsByName(context.selectedFiles)
    local output = app.dialog.saveFile {
        title = _PLUGIN_METADATA.name,
        directory = app.path.dirname(paths[1]),
        nameFieldValue = app.i18n.t("fileName"),
        allowedTypes = { "pdf" },
    }
    if not output then
        return
    end
    local done, failure = app.pdf.merge(paths, output)
    if not done then
        for _, path in ipairs(paths) do
            if not app.pdf.info(path) then error(app.i18n.t("unreadable", { app.path.basename(path) }), 0) end
        end
        -- The reason after the colon is in the user's language.
        error(failure.message:match(": (.+)") or failure.message, 0)
    end
    app.finder.reveal(output)
    return output
end

return MergePdf
