local PhotoDates = Plugin:extend()

local text = app.i18n.t
local photoTypes = { jpg = true, jpeg = true, heic = true, tif = true, tiff = true, png = true }

-- The menu also appears when other files and folders are selected beside the photos.
local function photosAmong(paths)
    local photos = {}
    for _, path in ipairs(paths) do
        local isPhoto = photoTypes[app.path.extension(path):lower()] and not app.path.isDirectory(path)
        if isPhoto then photos[#photos + 1] = path end
    end
    return photos
end

-- When the photo was taken; without that, when the file was changed. One that has gone comes last.
local function dateOf(photo)
    local details = app.image.exif(photo) or {}
    local taken = details.exif and details.exif.DateTimeOriginal or details.tiff and details.tiff.DateTime
    return taken and app.date.parse(taken, "yyyy:MM:dd HH:mm:ss")
        or app.file.modificationDate(photo) or app.date.now()
end

-- Without extension. The pattern in the settings may be empty, or none: "Trip" gives no date.
local function newName(date, event)
    local day = app.string.trim(app.date.format(date, app.settings.get("pattern", "")) or "")
    if day == "" then day = app.date.format(date, "yyyy-MM-dd HH.mm") end
    return (app.string.trim(day .. " " .. event):gsub("/", "-"))
end

-- Photos of the same minute get a number.
local function hasName(photo, name)
    local own = app.path.name(photo)
    return own == name or own:sub(1, #name) == name and own:sub(#name + 1):match("^ %d+$")
end

-- `numbers` holds the last one of each name.
local function freePath(photo, name, numbers)
    local first = app.path.withName(photo, name)
    local path
    repeat
        local number = (numbers[first] or 0) + 1
        numbers[first] = number
        path = number == 1 and first or app.path.withName(photo, name .. " " .. number)
    until not app.path.exists(path)
    return path
end

-- Deleted meanwhile, or never renamed. When its disk isn't connected, the folder is missing, too.
local function isGone(photo)
    return app.path.exists(app.path.dirname(photo.to)) and not app.path.exists(photo.to)
end

function PhotoDates:init()
    self:registerHandler("rename", self.rename)
    self:registerHandler("undo", self.undo)
end

function PhotoDates:rename(context)
    local photos = photosAmong(context.selectedFiles)
    local answer = app.dialog.form {
        title = _PLUGIN_METADATA.name,
        fields = {
            { type = "label", text = text("example", { newName(dateOf(photos[1]), "") }) },
            { type = "text", id = "event", label = text("event") },
        },
    }
    if not answer then return end

    local panel = app.progress.create { title = _PLUGIN_METADATA.name, message = text("renaming"), cancellable = true }
    local dates = {}
    for index, photo in ipairs(photos) do
        panel:update((index - 1) / #photos * 100, app.path.basename(photo))
        dates[photo] = dateOf(photo)
        if panel:isCancelled() then return end
    end
    -- The selection may begin with the newest.
    table.sort(photos, function(a, b)
        return dates[a] < dates[b] or dates[a] == dates[b] and a < b
    end)
    local plan, numbers = {}, {}
    for _, photo in ipairs(photos) do
        local name = newName(dates[photo], answer.event)
        if not hasName(photo, name) then
            plan[#plan + 1] = { from = photo, to = freePath(photo, name, numbers) }
        end
    end
    -- Even when the program ends in the middle, the photos can get their names back.
    local earlier = app.settings.get("renamed", {})
    local isKept, refusal = app.settings.set("renamed", plan)
    if not isKept then error(refusal.message, 0) end
    local renamed, problem = {}, nil
    for _, photo in ipairs(plan) do
        local done, failure = app.file.move(photo.from, photo.to)
        if not done then
            problem = failure.message
            break
        end
        renamed[#renamed + 1] = photo
    end
    panel:close()
    app.settings.set("renamed", #renamed > 0 and renamed or earlier)
    if problem then error(problem, 0) end
    app.notification.show(_PLUGIN_METADATA.name, text("done", { #renamed }))
    return #renamed
end

function PhotoDates:undo()
    local undone, left, problem = 0, {}, nil
    for _, photo in ipairs(app.settings.get("renamed", {})) do
        local done, failure = app.file.move(photo.to, photo.from)
        if done then
            undone = undone + 1
        elseif not isGone(photo) then
            left[#left + 1], problem = photo, failure.message
        end
    end
    app.settings.set("renamed", left)
    if problem then error(problem, 0) end
    app.notification.show(_PLUGIN_METADATA.name, text("undone", { undone }))
    return undone
end

-- Without photos to give back, the entry keeps its title.
function PhotoDates:getMenuTitle(menuId)
    local renamed = app.settings.get("renamed", {})
    if menuId == "undo" and #renamed > 0 then return text("undoCount", { #renamed }) end
end

return PhotoDates
