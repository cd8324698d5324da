local CsvToJson = Plugin:extend()

-- "a.json" beside "a.csv", else "a 2.json" and so on.
local function freePath(csvPath)
    local path, number = app.path.withExtension(csvPath, "json"), 2
    while app.path.exists(path) do
        local name = app.path.name(csvPath) .. " " .. number .. ".json"
        path, number = app.path.withBasename(csvPath, name), number + 1
    end
    return path
end

-- Other files may be selected beside them.
local function tablesAmong(paths)
    local tables = {}
    for _, path in ipairs(paths) do
        if app.path.hasExtension(path, "csv") then tables[#tables + 1] = path end
    end
    return tables
end

function CsvToJson:init()
    self:registerHandler("convert", self.convert)
end

-- Answers the new paths.
function CsvToJson:convert(context)
    local options = { header = true, delimiter = app.settings.get("delimiter", ",") }
    local paths, names = {}, {}
    for index, csvPath in ipairs(tablesAmong(context.selectedFiles)) do
        local rows, failure = app.csv.parseFile(csvPath, options)
        if not rows then
            error(app.path.basename(csvPath) .. ": " .. failure.message, 0)
        end
        paths[index] = freePath(csvPath)
        names[index] = app.path.basename(paths[index])
        assert(app.json.writeFile(paths[index], rows, true))
    end
    app.notification.show(_PLUGIN_METADATA.name, app.i18n.t("done", { table.concat(names, ", ") }))
    return paths
end

return CsvToJson
