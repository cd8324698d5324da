local WordCount = Plugin:extend()

local text = app.i18n.t

local function occurrences(content, pattern)
    return select(2, content:gsub(pattern, ""))
end

local units = {
    {
        title = text("words"),
        count = function(content) return occurrences(content, "%S+") end,
    },
    {
        title = text("lines"),
        count = function(content)
            -- The last line may end without a line break.
            return occurrences(content, "\n") + (content:find("[^\n]$") and 1 or 0)
        end,
    },
    {
        title = text("characters"),
        -- Without line breaks. In UTF-8 every character has one byte that doesn't continue another;
        -- other texts have no length.
        count = function(content)
            return app.string.length(content) and occurrences(content, "[^\128-\191\r\n]")
        end,
    },
}

-- Whatever else is selected beside them has no words.
local function textsAmong(paths)
    local texts = {}
    for _, path in ipairs(paths) do
        local isText = app.path.hasExtension(path, "txt") or app.path.hasExtension(path, "md")
        if isText and not app.path.isDirectory(path) then
            texts[#texts + 1] = path
        end
    end
    return texts
end

-- Answers the content, or nothing and why there is none.
local function read(path)
    local file, problem = io.open(path, "rb")
    if not file then return nil, problem end
    local content, failure = file:read("*a")
    file:close()
    -- Its disk may be damaged.
    if not content then return nil, path .. ": " .. failure end
    -- Windows begins texts with a mark that nobody sees.
    return content:find("^\239\187\191") and content:sub(4) or content
end

local function askForUnit()
    local titles = {}
    for index, unit in ipairs(units) do
        titles[index] = unit.title
    end
    local answer = app.dialog.form {
        title = _PLUGIN_METADATA.name,
        width = 360,
        fields = {
            { type = "label", text = text("question") },
            { type = "select", id = "unit", label = text("unit"), options = titles,
                default = text("usual") },
        },
    }
    for _, unit in ipairs(units) do
        if answer and answer.unit == unit.title then
            return unit
        end
    end
end

function WordCount:init()
    self:registerHandler("count", self.count)
end

function WordCount:count(context)
    local unit = askForUnit()
    if not unit then
        return
    end
    local files = textsAmong(context.selectedFiles)
    local panel = app.progress.create {
        title = _PLUGIN_METADATA.name,
        message = text("counting"),
        cancellable = true,
    }
    local sum, lines, problems = 0, {}, {}
    for index, path in ipairs(files) do
        local name = path:match("[^/]+$")
        panel:update((index - 1) / #files * 100, name)
        local content, problem = read(path)
        local number = content and unit.count(content)
        if number then
            sum = sum + number
            lines[#lines + 1] = number .. "\t" .. name
        else
            problems[#problems + 1] = problem or text("encoding", { name })
        end
        if panel:isCancelled() then
            app.notification.show(_PLUGIN_METADATA.name, text("cancelled"))
            return
        end
    end
    panel:close()
    if #lines > 0 then
        app.dialog.alert {
            title = unit.title .. ": " .. sum,
            message = _PLUGIN_METADATA.name,
            detail = table.concat(lines, "\n"),
        }
    end
    if #problems > 0 then error(table.concat(problems, "\n"), 0) end
    return sum
end

return WordCount
