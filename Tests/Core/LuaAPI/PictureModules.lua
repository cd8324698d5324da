-- What plugins do with pictures: a title, the code and what it returns as JSON. `folder` ends with a
-- slash; in it lie "a.png" with four quarters, 40 x 20 pixels, the photo "portrait.jpg" and "page.png" with
-- a line of English and one of Chinese, and a pipe without a writer. The display shows that page, a code
-- below and a window from 500 on.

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
local before = io.open(a):read("*a")
local function add(value, failure)
    -- The system tells some reasons in its own language.
    answers[#answers + 1] = value == false and withoutFolder(failure.message):gsub(": 无法读取.*", "") or "done"
end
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
add(app.image.resize(folder .. "pipe", a, 5, 5))
add(app.image.thumbnail(folder .. "none", a, 5))
add(app.image.watermark(a, a, "Lina", { fontSize = 5000 }))
answers[#answers + 1] = tostring(io.open(a):read("*a") == before)
answers[#answers + 1] = select(2, app.image.convert(a, folder .. "missing/b.png")).message:sub(1, 22)
return answers
--> ["Failed to create bitmap representation, try another size","Failed to create bitmap representation, try another size","Failed to create bitmap representation, try another size","Failed to create bitmap representation, try another size","Failed to create bitmap representation, try another size","Failed to create bitmap representation, try another size","Failed to create bitmap representation, try another size","Failed to create bitmap representation, try another size","Failed to create image data for format: jpg","PNG","Failed to create thumbnail: a.png","Missing srcPath, destPath or maxSize argument","Invalid direction: 'Up'. Use 'horizontal' or 'vertical'","Failed to load image: none: 「none」不存在。","Failed to load overlay image: none: 「none」不存在。","Failed to load image: ","Failed to load image: pipe","Failed to open image: none: 「none」不存在。","The text lies outside the picture, try a smaller fontSize","true","Failed to save image: "]

---- frames aren't lost
local frame = ",\0\0\0\0\1\0\1\0\0\2\2\68\1\0"
local path = folder .. "two.gif"
local file = io.open(path, "wb")
file:write("GIF89a\1\0\1\0\128\0\0\255\0\0\0\0\255" .. frame .. frame .. ";")
file:close()
local result = {}
for _, name in ipairs({ "one.gif", "TWO.gif", "TWO.gif" }) do result[#result + 1] = app.image.convert(path, folder .. name) end
for _, done in ipairs({ app.image.resize(path, path, 5, 5), app.image.convert(path, path), app.image.thumbnail(path, path, 1),
    app.image.flip(path, path, "vertical"), (app.image.composite(path, folder .. "a.png", path)),
    (app.image.composite(folder .. "a.png", path, path)) }) do result[#result + 1] = done end
result[#result + 1] = select(2, app.image.flip(path, path, "vertical")).message
-- Nor do all names that aren't UTF-8 count as the same.
os.rename(path, folder .. "old\233.gif")
local old = app.file.glob(folder, "old*.gif")[1]
result[#result + 1] = app.image.convert(old, old .. ".png")
return result
--> [true,true,true,false,false,false,false,false,false,"「two.gif」有 2 页或帧，其中只有第一个会留下。请选择另一个目标。",true]

---- nor are animations and drawings
local function write(name, contents)
    local file = io.open(folder .. name, "wb")
    file:write(contents)
    file:close()
    return folder .. name
end
local picture = io.open(folder .. "a.png", "rb"):read("*a")
local frames = "\0\0\0\8acTL\0\0\0\2" .. ("\0"):rep(8)
local moving = write("moving.png", picture:sub(1, 33) .. frames .. picture:sub(34))
local drawing = write("figure.svg", '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
local result = { (app.image.convert(drawing, folder .. "figure.png")), (app.image.flip(folder .. "a.png", folder .. "a.png", "vertical")) }
for _, path in ipairs { moving, drawing } do result[#result + 1] = select(2, app.image.grayscale(path, path)).message end
return result
--> [true,true,"「moving.png」有 2 页或帧，其中只有第一个会留下。请选择另一个目标。","「figure.svg」是矢量图，替换后只会留下像素。请选择另一个目标。"]

---- the small preview isn't the raw photo
app.image.convert(folder .. "a.png", folder .. "preview.tif")
os.rename(folder .. "preview.tif", folder .. "raw.NEF")
local size, failure = app.image.size(folder .. "raw.NEF")
return { size == nil, failure.message:match("[^:]+$"), (app.image.convert(folder .. "raw.NEF", folder .. "raw.jpg")) }
--> [true," 相机的原始照片无法读取。请先用照片软件导出它。",false]

---- a camera's raw photos tell their own size, and are known also when they are no TIFF
local function number(value) return string.char(value % 256, math.floor(value / 256)) end
local function directory(details)
    local text = number(#details)
    for _, detail in ipairs(details) do
        local name, value = detail[1], detail[2]
        text = text .. number(name)
            .. (type(value) == "string" and "\2\0\4\0\0\0" .. value .. "\0" or "\4\0\1\0\0\0" .. number(value) .. "\0\0")
    end
    return text .. "\0\0\0\0"
end
local preview = directory { { 254, 1 }, { 256, 40 }, { 257, 30 }, { 330, 62 } }
local sizes = {}
for name, contents in pairs {
    ["a.dng"] = "II*\0\8\0\0\0" .. preview .. directory { { 254, 0 }, { 256, 400 }, { 257, 300 } },
    ["a.orf"] = "IIRO\8\0\0\0" .. directory { { 256, 400 }, { 257, 300 }, { 315, "\214\208 " } },
} do
    local file = io.open(folder .. name, "wb")
    file:write(contents)
    file:close()
    sizes[name] = { app.image.exif(folder .. name).pixelWidth, app.metadata.get(folder .. name).kMDItemPixelHeight }
end
-- Older programs write no UTF-8.
return { sizes, app.image.exif(folder .. "a.orf").tiff.Artist }
--> [{"a.dng":[400,300],"a.orf":[400,300]},"中"]

---- a photo that was taken on its side
local photo, small, same = folder .. "portrait.jpg", folder .. "small.jpg", folder .. "same.png"
app.image.thumbnail(photo, small, 60.9)
app.image.thumbnail(photo, same, 5000)
app.image.crop(photo, folder .. "top.png", 0, 230, 160, 10)
return { app.image.size(photo), app.image.size(small), app.image.size(same), app.image.size(folder .. "top.png"),
    app.image.exif(small).orientation or "upright" }
--> [{"height":240,"width":160},{"height":60,"width":40},{"height":240,"width":160},{"height":10,"width":160},"upright"]

---- a name that isn't UTF-8
-- The byte E9, as texts hold it.
local name = folder .. "caf\244\143\187\169.png"
app.image.convert(folder .. "a.png", name)
return { app.image.size(name), app.image.exif(name).pixelWidth }
--> [{"height":20,"width":40},40]

---- details of a photo
return app.image.exif(folder .. "portrait.jpg")
--> {"colorModel":"RGB","depth":8,"dpiHeight":300,"dpiWidth":300,"exif":{"ExposureTime":0.008,"FNumber":2.8,"FocalLenIn35mmFilm":50,"ISOSpeedRatings":200,"SubsecTimeOriginal":"42","UserComment":"A tree"},"gps":{"Latitude":31.225,"LatitudeRef":"N","TimeStamp":"09:15:02"},"orientation":6,"pixelHeight":160,"pixelWidth":240,"tiff":{"DateTime":"2026:05:01 09:15:02","Make":"Tevolta","Model":"Sample Camera","Orientation":6,"ResolutionUnit":2,"XResolution":300,"YResolution":300}}

---- dots without a unit are none for each inch
local photo = io.open(folder .. "portrait.jpg", "rb"):read("*a")
local changed, count = photo:gsub("%(\1\3%z\1%z%z%z\2", "(\1\3\0\1\0\0\0\1")
local file = io.open(folder .. "unitless.jpg", "wb")
file:write((changed:gsub("(JFIF%z\1\1)\1", "%1\0", 1)))
file:close()
return { count, app.image.exif(folder .. "unitless.jpg").dpiWidth or "none" }
--> [1,"none"]

---- details of other files
return { app.image.exif(folder .. "a.png"), select(2, app.image.exif(folder .. "none")).message:sub(1, 22),
    select(2, app.image.exif("/etc/passwd")).message }
--> [{"colorModel":"RGB","depth":8,"dpiHeight":96,"dpiWidth":96,"pixelHeight":20,"pixelWidth":40},"Failed to open image: ","Failed to read image properties: /etc/passwd"]

---- a photo of a phone
local i, photo = app.image, folder .. "photo.heic"
i.convert(photo, folder .. "photo.png")
i.thumbnail(photo, folder .. "small.png", 20)
local details = i.exif(photo)
return { i.size(photo), i.size(folder .. "photo.png"), i.size(folder .. "small.png"), details.tiff.Model, details.orientation or "upright" }
--> [{"height":64,"width":48},{"height":64,"width":48},{"height":20,"width":15},"Sample Camera","upright"]

---- codes written and read again
local q, path = app.qrcode, folder .. "code.png"
local function read(text, options)
    options.path = path
    if not q.generate(text, options) then return "failed" end
    local codes = q.recognize(path)
    return #codes == 1 and codes[1].type == "QRCode" and codes[1].text or "unreadable"
end
return { read("L", { correctionLevel = "L" }), read("Q", { correctionLevel = "Q" }), read("H", { correctionLevel = "H" }),
    read("https://example.com/?q=中文 😀", { size = 300 }), read("two", { color = "#103070", backgroundColor = "FFEECC" }),
    read("light", { color = "#FFFFFF", backgroundColor = "#000000" }), read("name", { color = "red" }),
    read("red", { color = "#FF000080" }), read(4012345678901, {}), app.image.size(path), read("x", { size = 29 }), read("x", { size = 99.5 }),
    app.image.size(path).width }
--> ["L","Q","H","https://example.com/?q=中文 😀","two","light","name","red","4012345678901",{"height":256,"width":256},"x","x",100]

---- where a code lies
app.qrcode.generate("x", { path = folder .. "code.png" })
app.image.crop(folder .. "code.png", folder .. "wide.png", 0, -100, 400, 356)
local bounds, answer = app.qrcode.recognize(folder .. "wide.png")[1].bounds, {}
for key, place in pairs({ x = 44, y = 144, w = 168, h = 168 }) do answer[key] = math.abs(bounds[key] - place) <= 2 end
return answer
--> {"h":true,"w":true,"x":true,"y":true}

---- codes that can't be made or found
local q, path = app.qrcode, folder .. "code.png"
local function message(_, failure) return withoutFolder(failure.message) end
return { message(q.generate("")), message(q.generate("x")), message(q.generate("x", { path = "" })),
    message(q.generate("x", { path = path, correctionLevel = "m" })), message(q.generate(("x"):rep(5000), { path = path })),
    message(q.generate("x", { path = path, size = 28 })), message(q.generate("x", { path = path, size = 1e9 })),
    message(q.generate("x", { path = folder .. "missing/x.png" })):sub(1, 22), message(q.recognize()),
    message(q.recognize(folder .. "none")), message(q.recognize("/etc/passwd")), q.recognize(folder .. "a.png") }
--> ["Missing text argument","Missing opts.path argument","Missing opts.path argument","Invalid correctionLevel: m. Must be L, M, Q, or H","Failed to generate QR code: the text is too long","Failed to render QR code image: this text needs 29 pixels at least","Failed to render QR code image","Failed to write file: ","Missing image path argument","File not found: none","Failed to load image: /etc/passwd: 这个文件不是可以读取的图片，或者已损坏。",{}]

---- text in a picture
local function read(options)
    local lines = {}
    for _, line in ipairs(app.ocr.recognize(folder .. "page.png", options)) do
        lines[#lines + 1] = line.confidence > 0.5 and line.confidence <= 1 and line.text
    end
    return lines
end
-- Some computers read more.
local languages = {}
for _, language in ipairs(app.ocr.languages()) do languages[language] = true end
return { read(), read({ level = "fast", language = "en" , rect = { x = 0, y = 0, w = 600, h = 100 } }),
    read({ language = { "zh-CN", "en-US" }, rect = { x = 0, y = 100, w = 600, h = 100 } }),
    read({ rect = { x = 0, y = 0, w = 10 } }), app.ocr.recognize(folder .. "a.png"),
    languages["zh-Hans"], languages["en-US"] }
--> [["Copied pictures","复制图中的文字"],["Copied pictures"],["复制图中的文字"],["Copied pictures","复制图中的文字"],{},true,true]

---- Chinese words beside digits
local lines = {}
for index, line in ipairs(app.ocr.recognize(folder .. "receipt.png")) do lines[index] = line.text:gsub(" ", "") end
return lines
--> ["合计128.00","Total128.00"]

---- Chinese marks
return app.ocr.recognize(folder .. "marks.png")[1].text:match("六.+")
--> "六)，开会!"

---- thick letters
local lines = {}
for _, name in ipairs { "headlines.png", "street.png" } do
    for _, line in ipairs(app.ocr.recognize(folder .. name)) do lines[#lines + 1] = line.text end
end
return lines
--> ["Invoice 2026","发票 2026","南京东路","Total 12.00"]

---- a table, row by row
local lines = app.ocr.recognize(folder .. "table.png", { language = "en" })
return { #lines, lines[3].text, lines[15].text }
--> [15,"Drill 4 7.25","Ladder 16 43.25"]

---- text without a margin
local lines = {}
for index, line in ipairs(app.ocr.recognize(folder .. "cut.png")) do lines[index] = line.text end
return lines
--> ["今天下午开会","请带上笔记本"]

---- text that can't be read
local page = folder .. "page.png"
local function message(_, failure) return withoutFolder(failure.message) end
return { message(app.ocr.recognize()), message(app.ocr.recognize(folder .. "none")), message(app.ocr.recognize("/etc/passwd")),
    message(app.ocr.recognize(page, { language = "ja-JP" })), message(app.ocr.recognize(page, { language = "nonsense" })),
    message(app.ocr.recognize(page, { rect = { x = 500, y = 0, w = 101, h = 5 } })) }
--> ["Missing image path argument","File not found: none","Failed to load image: /etc/passwd: 这个文件不是可以读取的图片，或者已损坏。","OCR perform failed: 未安装识别语言：ja-JP","OCR perform failed: 未安装识别语言：nonsense","OCR perform failed: 区域超出图片范围"]

---- the texts of a window
local texts, answer = {}, {}
for _, line in ipairs(app.ocr.recognizeFromScreen({ rect = { x = 0, y = 500, w = 600, h = 120 } })) do texts[#texts + 1] = line.text end
for _, text in ipairs({ "Tevolta Pro", "Excel Spreadsheet", "新建文件夹", "Text File" }) do
    answer[#answer + 1] = table.concat(texts, "\n"):find(text, 1, true) and text or "missing in " .. table.concat(texts, ", ")
end
return answer
--> ["Tevolta Pro","Excel Spreadsheet","新建文件夹","Text File"]

---- what the screen shows
local lines = app.ocr.recognizeFromScreen({ rect = { x = 0, y = 0, w = 600, h = 100 } })
local code = app.qrcode.recognizeFromScreen()[1]
return { lines[1].text, code.text, select(2, app.ocr.recognizeFromScreen({ displayId = -1 })).message,
    select(2, app.qrcode.recognizeFromScreen({ displayId = 5 })).message }
--> ["Copied pictures","on the screen","Failed to capture screen","Failed to capture screen"]
