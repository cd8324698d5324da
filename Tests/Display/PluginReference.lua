-- Compares the definition files in Docs/api with the program: faults(module) answers a list of
-- what differs in names, arguments, options and the answers of examples.
--
-- Knows `sources`, the folder of the sources, and what examples use: `folder`, `text`, `photo` and
-- `document`.

-- Examples with these calls are only compiled.
local untried = {
    ["app.applescript."] = "no osascript is installed",
    ["app.application.launch"] = "its window would stay for the other examples",
    ["app.audio."] = "needs loudspeakers",
    ["app.bluetooth."] = "needs a device",
    ["app.chooser."] = "waits for a person",
    ["app.color.pick"] = "waits for a person",
    ["app.dialog."] = "waits for a person",
    ["app.http."] = "needs the internet",
    ["app.keychain."] = "needs a person's keyring",
    ["app.location."] = "needs a location service",
    ["app.network.externalIP"] = "needs the internet",
    ["app.screen.colorPicker"] = "waits for a person",
    ["app.share.show"] = "its menu waits for a person",
    ["app.shortcuts."] = "no shortcuts command is installed",
    ["app.wakelock."] = "needs the login service",
    ["app.websocket."] = "needs the internet",
    ["app.webview."] = "needs the web engine",
}

-- Read from messages inside the program, from plugin.json and from answers of servers and databases,
-- not from what plugins pass.
local internal = { address = true, command = true, hotkeyId = true, isRepeated = true, key = true,
    lat = true, lon = true, ms = true, opts = true, pk = true, pluginId = true, savePath = true }

-- Read what functions of other modules hand on to the tasks of app.thread.
local relays = { ["Core/LuaAPI/CoroutineOperations"] = true, ["Core/LuaAPI/CoroutineRequests"] = true }

-- The program calls it where a plugin has one; the base class has none.
local optionalMethods = { getMenuTitle = true }
-- For the program itself, and for plugins of earlier versions.
local hiddenMethods = { __index = true, create = true, new = true, registerVisibility = true }

local function contents(path)
    local file = io.open(path)
    if not file then return nil end
    local text = file:read("*a")
    file:close()
    return text
end

-- The functions of a definition file, each with the comment above it.
local function definitions(text)
    local found, comment = {}, {}
    for line in text:gmatch("([^\n]*)\n") do
        local owner, name, arguments = line:match("^function ([%w.]+)[.:](%w+)%((.-)%) end$")
        if not owner then
            -- The name of one is a word of Lua.
            owner, name, arguments = line:match('^([%w.]+)%["(%w+)"%] = function%((.-)%) end$')
        end
        if owner then
            found[#found + 1] = { owner = owner, name = name, arguments = arguments, comment = comment }
        end
        if line:sub(1, 3) == "---" then comment[#comment + 1] = line:sub(4) else comment = {} end
    end
    return found
end

-- The options that a source file reads: options.text("title"), field["label"], { options, "onClose" }.
local readers = " shownText shownTexts text texts textList textTable number integer boolean options optionsList value table list function contains "
local function optionsRead(code)
    local options = {}
    for method, key in code:gmatch('[.>](%l%a+)%(%s*"(%a%w*)"%)') do
        options[key] = readers:find(" " .. method .. " ", 1, true) and true or options[key]
    end
    for key in code:gmatch('%l%["(%a%w*)"%]') do options[key] = true end
    for key in code:gmatch('[({] ?%l+, "(on%u%w*)"') do options[key] = true end
    return options
end

-- By the name of its header, such as "Core/UI/FormField", each source file that reads options;
-- those with a module's functions by the module.
local helpers, modules = {}, {}
for _, directory in ipairs { "Core/LuaAPI", "Core/LuaAPI/Modules", "Core/UI" } do
    for _, path in ipairs(app.file.glob(sources .. "/" .. directory, "*.cpp *.h")) do
        local code = contents(path)
        local file = { options = {}, includes = {} }
        local header = path:match("([^/]+)%.h$")
        header = header and directory .. "/" .. header or code:match('#include "([%w/+]+)%.h"')
        if code:find('.path = "app.', 1, true) then
            for module in code:gmatch('%.path = "app%.([%w.]+)"') do
                modules[module] = modules[module] or file
            end
        elseif header then
            file = helpers[header] or file
            helpers[header] = file
        end
        for key in pairs(optionsRead(code)) do file.options[key] = true end
        for include in code:gmatch('#include "(Core/[%w/]+)%.h"') do file.includes[include] = true end
    end
end

-- How many includes lie between a module and each of the files that it uses.
local function distances(module)
    local distance, queue = { [modules[module]] = 0 }, { modules[module] }
    for _, file in ipairs(queue) do
        for include in pairs(file.includes) do
            local used = helpers[include]
            if used and not distance[used] then
                distance[used] = distance[file] + 1
                queue[#queue + 1] = used
            end
        end
    end
    return distance
end
local users = {}
for module in pairs(modules) do
    for file, distance in pairs(distances(module)) do
        if not users[file] or distance < users[file].distance then users[file] = { distance = distance } end
        if distance == users[file].distance then table.insert(users[file], module) end
    end
end

local function reference(module) return contents(sources .. "/Docs/api/" .. module .. ".lua") end
local function describes(text, key)
    return text:find("@field " .. key .. "%??%s") or text:find("[{,] ?" .. key .. "%??:")
end

local function compareOptions(module, text, fault)
    for key in pairs(modules[module].options) do
        if not internal[key] and not describes(text, key) then fault("no option ", key) end
    end
    for header, file in pairs(helpers) do
        local isUser, texts = false, {}
        for _, user in ipairs(users[file] or {}) do
            isUser = isUser or user == module
            texts[#texts + 1] = reference(user)
        end
        for key in pairs(isUser and not relays[header] and file.options or {}) do
            if not internal[key] and not describes(table.concat(texts), key) then
                fault("no option ", key, ", which ", header, " reads")
            end
        end
    end

    local read, class = {}, nil
    for file in pairs(distances(module)) do
        for key in pairs(file.options) do read[key] = true end
    end
    for tag, name in text:gmatch("%-%-%-@(%l+) ([%w.]+)") do
        if tag == "class" then class = name end
        local isOption = tag == "field" and (class:find("Options$") or class:find("Field$") or class:find("Item$"))
        if isOption and not read[name] then fault("nobody reads ", name, " of ", class) end
    end
end

-- What a definition file calls app.image, Plugin or, of a handle, FormHandle.
local function actualTable(owner)
    local found = _G
    for name in owner:gmatch("%w+") do found = rawget(found, name) or {} end
    local handle = rawget(_G, "__" .. owner .. "MT")
    return handle and handle.__index or found
end

-- Classes and drawings that are named have to be there.
local function compareNames(text, fault)
    for name in text:gmatch("app%.[%w.]*%.?%u%w+") do
        local module = name:match("^app%.(.+)%.%u%w+$")
        local described = module and reference(module)
        local isThere = not described or described:find("@class " .. name .. "%f[^%w.]")
            or described:find("@alias " .. name .. "%f[^%w.]")
        if not isThere then fault("no class ", name) end
    end
    for name in text:gmatch('"sf:([%w.]+)"') do
        if not contents(sources .. "/Resources/Symbols/" .. name .. ".svg") then fault("no drawing ", name) end
    end
end

local function compareFunctions(text, fault)
    local described = {}
    for _, definition in ipairs(definitions(text)) do
        local owner, name = definition.owner, definition.name
        described[owner] = described[owner] or {}
        described[owner][name] = true
        if not rawget(actualTable(owner), name) and not (owner == "Plugin" and optionalMethods[name]) then
            fault(owner, ".", name, " doesn't exist")
        end
        local arguments = {}
        for _, line in ipairs(definition.comment) do arguments[#arguments + 1] = line:match("^@param ([%w.]+)") end
        if table.concat(arguments, ", ") ~= definition.arguments then
            fault(owner, ".", name, " has the arguments ", definition.arguments, ", but describes ",
                table.concat(arguments, ", "))
        end
    end
    for owner, names in pairs(described) do
        for name, value in pairs(actualTable(owner)) do
            local isHidden = owner == "Plugin" and hiddenMethods[name]
            if type(value) == "function" and not names[name] and not isHidden then
                fault(owner, ".", name, " isn't described")
            end
        end
    end
end

local function isSame(answer, expected)
    return type(answer) == type(expected)
        and app.json.stringify({ answer }) == app.json.stringify({ expected })
end

-- A line `call --> answer` says what the call answers.
local function tryExample(code, fault)
    local problems = {}
    local function check(expected, answer, failure)
        if not isSame(answer, expected) then
            problems[#problems + 1] = "answers " .. app.json.stringify({ answer })
                .. (failure and ": " .. tostring(failure.message) or "")
        end
    end
    local source = ("\n" .. code):gsub("\n([^\n]-)%s*%-%->%s*([^\n]+)", "\n__check(%2, %1)")
    local chunk = loadstring("return " .. source)
    local problem
    if not chunk then chunk, problem = loadstring(source) end
    if not chunk then return fault(code, problem) end
    for call in pairs(untried) do
        if code:find(call, 1, true) then return end
    end
    __check = check
    local isRun, answer, failure = pcall(chunk)
    if not isRun then fault(code, tostring(answer)) end
    if failure and type(failure) == "table" and failure.message then fault(code, failure.message) end
    for _, line in ipairs(problems) do fault(code, line) end
end

-- The types of handles whose methods stand in no definition file.
function undescribedHandles()
    local texts, found = {}, {}
    for module in pairs(modules) do texts[#texts + 1] = reference(module) end
    local all = table.concat(texts)
    for name in pairs(_G) do
        local handle = name:match("^__(%w+)MT$")
        if handle and not all:find("\nlocal " .. handle .. " = {}\n", 1, true) then found[#found + 1] = handle end
    end
    return found
end

function faults(module)
    local text = reference(module)
    if not text then return { "Docs/api/" .. module .. ".lua is missing" } end
    local found = {}
    local function fault(...) found[#found + 1] = table.concat({ ... }) end
    local chunk, problem = loadstring(text, "@" .. module .. ".lua")
    if not chunk then return { problem } end
    compareNames(text, fault)
    compareFunctions(text, fault)
    if modules[module] then compareOptions(module, text, fault) end
    for example in text:gmatch("%-%-%-```lua\n(.-)%-%-%-```") do
        tryExample(example:gsub("%-%-%-([^\n]*\n)", "%1"), fault)
    end
    return found
end
