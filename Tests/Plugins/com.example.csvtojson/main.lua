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
        local isTable = app.path.hasExtension(path, "csv") and not app.path.isDirectory(path)
        if isTable then tables[#tables + 1] = path end
    end
    return tables
end

-- Where commas are part of numbers, a semicolon or tab stands between the cells.
local function delimiterOf(csvPath)
    local file = io.open(csvPath, "rb")
    local start = file and file:read(10000) or ""
    if file then file:close() end
    -- Names in quotes may hold anything, line breaks too.
    local names = start:gsub('"[^"]*"', ""):match("[^\r\n]*")
    -- The chosen one may be meant for other tables.
    local chosen = app.settings.get("delimiter", "")
    if chosen ~= "" and names:find(chosen, 1, true) then return chosen end
    return names:match("[;\t]") or ","
end

-- Answers the new path, or nothing and why there is none.
local function convertFile(csvPath)
    local rows, failure = app.csv.parseFile(csvPath, { header = true, delimiter = delimiterOf(csvPath) })
    if not rows then
        -- Excel writes them in the encoding of Windows.
        return nil, failure.message:find("UTF-8", 1, true) and app.i18n.t("encoding") or failure.message
    end
    local path = freePath(csvPath)
    local isWritten, problem = app.json.writeFile(path, rows, true)
    if not isWritten then return nil, problem.message end
    return path
end

function CsvToJson:init()
    self:registerHandler("convert", self.convert)
end

-- Answers the new paths.
function CsvToJson:convert(context)
    local paths, names, problems = {}, {}, {}
    for _, csvPath in ipairs(tablesAmong(context.selectedFiles)) do
        local path, problem = convertFile(csvPath)
        if path then
            paths[#paths + 1], names[#names + 1] = path, app.path.basename(path)
        else
            problems[#problems + 1] = app.path.basename(csvPath) .. ": " .. problem
        end
    end
    if #names > 0 then
        app.notification.show(_PLUGIN_METADATA.name, app.i18n.t("done", { table.concat(names, ", ") }))
    end
    if #problems > 0 then error(table.concat(problems, "\n"), 0) end
    return paths
end

return CsvToJson
