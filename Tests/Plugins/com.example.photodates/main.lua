local PhotoDates = Plugin:extend()

local text = app.i18n.t
local photoTypes = { jpg = true, jpeg = true, heic = true, tif = true, tiff = true, png = true }

-- The menu also appears when other files are selected beside the photos.
local function photosAmong(paths)
    local photos = {}
    for _, path in ipairs(paths) do
        if photoTypes[app.path.extension(path):lower()] then photos[#photos + 1] = path end
    end
    return photos
end

-- When the photo was taken; without that, when the file was changed.
local function dateOf(photo)
    local details = app.image.exif(photo) or {}
    local taken = details.exif and details.exif.DateTimeOriginal or details.tiff and details.tiff.DateTime
    return taken and app.date.parse(taken, "yyyy:MM:dd HH:mm:ss") or app.file.modificationDate(photo)
end

-- Without extension.
local function newName(photo, event)
    local date = app.date.format(dateOf(photo), app.settings.get("pattern", "yyyy-MM-dd HH.mm"))
    return (app.string.trim(date .. " " .. event):gsub("/", "-"))
end

-- Photos of the same minute get a number.
local function freePath(photo, name, isPlanned)
    local path, number = app.path.withName(photo, name), 2
    while path ~= photo and (isPlanned[path] or app.path.exists(path)) do
        path, number = app.path.withName(photo, name .. " " .. number), number + 1
    end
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
            { type = "label", text = text("example", { newName(photos[1], "") }) },
            { type = "text", id = "event", label = text("event") },
        },
    }
    if not answer then return end

    local panel = app.progress.create { title = _PLUGIN_METADATA.name, message = text("renaming"), cancellable = true }
    local plan, isPlanned = {}, {}
    for index, photo in ipairs(photos) do
        if panel:isCancelled() then
            panel:close()
            return
        end
        panel:update((index - 1) / #photos * 100, app.path.basename(photo))
        local path = freePath(photo, newName(photo, answer.event), isPlanned)
        if path ~= photo then
            plan[#plan + 1] = { from = photo, to = path }
            isPlanned[path] = true
        end
    end
    -- Even when the program ends in the middle, the photos can get their names back.
    local earlier = app.settings.get("renamed", {})
    app.settings.set("renamed", plan)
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
