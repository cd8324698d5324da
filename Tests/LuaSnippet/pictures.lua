-- Writes a picture for each function of app.image and app.qrcode into the current folder, and
-- "sheet.png" with all of them.

local script = app.process.current().arguments[2]
local image, photo = app.image, script:gsub("[^/]*$", "") .. "../Support/portrait.jpg"
local names = {}

local function make(name, write)
    local path = name .. ".png"
    local done, failure = write(path)
    assert(done, failure and name .. ": " .. failure.message)
    names[#names + 1] = path
end

make("convert", function(path) return image.convert(photo, path) end)
make("resize", function(path) return image.resize(photo, path, 200, 120) end)
make("scale", function(path) return image.scale(photo, path, 0.5) end)
make("rotate", function(path) return image.rotate(photo, path, 30) end)
make("crop", function(path) return image.crop(photo, path, 0, 0, 120, 100) end)
make("thumbnail", function(path) return image.thumbnail(photo, path, 100) end)
make("watermark", function(path) return image.watermark(photo, path, "水印 Mark", { opacity = 0.9 }) end)
make("flip", function(path) return image.flip(photo, path, "horizontal") end)
make("grayscale", function(path) return image.grayscale(photo, path) end)
make("composite", function(path)
    return image.composite(photo, "rotate.png", path, { x = -20, y = 40, opacity = 0.7 })
end)
make("qrcode", function(path) return app.qrcode.generate("你好 😀", { path = path, size = 200 }) end)
make("colours", function(path)
    return app.qrcode.generate("colours", { path = path, size = 200, color = "#10406A", backgroundColor = "#FFF4D6" })
end)

-- Four in a row, from the top.
local cell, columns = 300, 4
local rows = math.ceil(#names / columns)
assert(image.crop(photo, "sheet.png", 10000, 0, columns * cell, rows * cell))
for index, path in ipairs(names) do
    local column, row = (index - 1) % columns, math.floor((index - 1) / columns)
    assert(image.composite("sheet.png", path, "sheet.png", { x = column * cell, y = (rows - 1 - row) * cell }))
end
return names
