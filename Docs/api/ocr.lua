---@meta

---Reads the text in pictures. Permission: `ocr`.
---@class app.ocr
app.ocr = {}

---@class app.ocr.RecognizeOptions
---@field language? string|string[] such as `"en"` or `{ "zh-Hans", "en" }`; English and Chinese unless given, for which a photo takes three times as long as for one
---@field level?
---| "accurate" # unless given, and for any other word
---| "fast" # reads small letters worse
---@field rect? { x: number, y: number, w: number, h: number } the part to read, in pixels from the **upper** left corner; all unless each of the four is given

---@class app.ocr.Line
---@field text string
---@field confidence number from 0 to 1

---Reads a page or photo, line by line.
---```lua
---local lines = assert(app.ocr.recognize(photo, { language = "en" }))
---for _, line in ipairs(lines) do app.log.info(line.text) end
---```
---@param path string of a picture; for a PDF see `app.pdf.getText` and `app.pdf.toImages`. **Of a scan with several pages in one TIFF only the first is read**: the command `tiffsplit`, of the Debian package `libtiff-tools`, makes a file of each
---@param options? app.ocr.RecognizeOptions
---@return app.ocr.Line[]? lines empty without text
---@return Failure? failure also for a language that isn't installed, and for a `rect` that leaves the picture
function app.ocr.recognize(path, options) end

---@class app.ocr.ScreenOptions: app.ocr.RecognizeOptions
---@field displayId? integer from `app.screen`; the first display unless given

---Reads what a display shows, from the top. Here `rect` is in the pixels of `app.screen` and `app.window`, from the display's upper left corner.
---```lua
---local lines = assert(app.ocr.recognizeFromScreen { rect = { x = 0, y = 0, w = 300, h = 100 } })
---```
---@param options? app.ocr.ScreenOptions
---@return app.ocr.Line[]? lines
---@return Failure? failure
function app.ocr.recognizeFromScreen(options) end

---The languages that are installed. Debian has a package for each: German is `tesseract-ocr-deu`.
---@return string[] codes such as `"en-US"` and `"zh-Hans"`
function app.ocr.languages() end
