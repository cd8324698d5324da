-- What plugins do with pictures: a title, the code and what it returns as JSON. `folder` ends with a
-- slash; in it lie "a.png" with four quarters, 40 x 20 pixels, and the photo "portrait.jpg".

---- calls without arguments
local answers = {}
for _, name in ipairs({ "size", "format", "convert", "resize", "scale", "rotate", "crop", "exif", "thumbnail",
    "watermark", "flip", "grayscale", "composite" }) do
    local value, failure = app.image[name]()
    answers[#answers + 1] = name .. ": " .. tostring(value) .. ", " .. failure.message
end
return answers
--> ["size: nil, Missing path argument","format: nil, Missing path argument","convert: false, Missing srcPath or destPath argument","resize: false, Missing srcPath, destPath, width or height argument","scale: false, Missing srcPath, destPath or factor argument","rotate: false, Missing srcPath, destPath or degrees argument","crop: false, Missing srcPath, destPath or rect arguments","exif: nil, Missing path argument","thumbnail: false, Missing srcPath, destPath or maxSize argument","watermark: false, Missing srcPath, destPath or text argument","flip: false, Missing srcPath, destPath or direction argument","grayscale: false, Missing srcPath or destPath argument","composite: false, Missing basePath, overlayPath or destPath argument"]

---- names of formats
local names = {}
for _, path in ipairs({ "a.JPG", "a.tif", "a.HEIF", "a.PSD", "a", "b.c/a" }) do names[#names + 1] = app.image.format(path) end
return names
--> ["jpeg","tiff","heic","psd","",""]

---- what can't be drawn or written
local a, answers = folder .. "a.png", {}
local before = app.crypto.md5File(a)
local function add(value, failure) answers[#answers + 1] = value == false and failure.message:gsub(folder, "") or "done" end
for _, size in ipairs({ 0, -1, 1e9, 0 / 0, 1 / 0 }) do add(app.image.resize(a, a, size, size)) end
add(app.image.scale(a, a, 0))
add(app.image.rotate(a, a, 1 / 0))
add(app.image.crop(a, a, 0 / 0, 0, 1, 1))
add(app.image.resize(a, folder .. "b.jpg", 70000, 10))
add(app.image.convert(a, folder .. "b.GIF", "none") and false, { message = "PNG" })
add(app.image.thumbnail(a, a, 0))
add(app.image.thumbnail(a, a, 1 / 0))
add(app.image.flip(a, a, "Up"))
add(app.image.flip(folder .. "none", a, "Up"))
add(app.image.composite(a, folder .. "none", a))
add(app.image.grayscale(folder, a))
add(app.image.thumbnail(folder .. "none", a, 5))
answers[#answers + 1] = tostring(app.crypto.md5File(a) == before)
answers[#answers + 1] = select(2, app.image.convert(a, folder .. "missing/b.png")).message:sub(1, 22)
return answers
--> ["Failed to create bitmap representation","Failed to create bitmap representation","Failed to create bitmap representation","Failed to create bitmap representation","Failed to create bitmap representation","Failed to create bitmap representation","Failed to create bitmap representation","Failed to create bitmap representation","Failed to create image data for format: jpg","PNG","Failed to create thumbnail","Missing srcPath, destPath or maxSize argument","Invalid direction: 'Up'. Use 'horizontal' or 'vertical'","Failed to load image: none","Failed to load overlay image: none","Failed to load image: ","Failed to open image: none","true","Failed to save image: "]

---- a photo that was taken on its side
local photo, small, same = folder .. "portrait.jpg", folder .. "small.jpg", folder .. "same.png"
app.image.thumbnail(photo, small, 60.9)
app.image.thumbnail(photo, same, 5000)
app.image.crop(photo, folder .. "top.png", 0, 230, 160, 10)
return { app.image.size(photo), app.image.size(small), app.image.size(same), app.image.size(folder .. "top.png"),
    app.image.exif(small).orientation or "upright" }
--> [{"height":240,"width":160},{"height":60,"width":40},{"height":240,"width":160},{"height":10,"width":160},"upright"]

---- details of a photo
return app.image.exif(folder .. "portrait.jpg")
--> {"colorModel":"RGB","depth":8,"dpiHeight":300,"dpiWidth":300,"exif":{"ExposureTime":0.008,"FNumber":2.8,"FocalLenIn35mmFilm":50,"ISOSpeedRatings":200,"SubsecTimeOriginal":"42","UserComment":"A tree"},"gps":{"Latitude":31.225,"LatitudeRef":"N","TimeStamp":"09:15:02"},"orientation":6,"pixelHeight":160,"pixelWidth":240,"tiff":{"DateTime":"2026:05:01 09:15:02","Make":"Tevolta","Model":"Sample Camera","Orientation":6,"ResolutionUnit":2,"XResolution":300,"YResolution":300}}

---- details of other files
return { app.image.exif(folder .. "a.png"), select(2, app.image.exif(folder .. "none")).message:sub(1, 22),
    select(2, app.image.exif("/etc/passwd")).message }
--> [{"colorModel":"RGB","depth":8,"dpiHeight":96,"dpiWidth":96,"pixelHeight":20,"pixelWidth":40},"Failed to open image: /","Failed to read image properties"]
