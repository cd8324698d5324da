---@meta

---Writes and reads QR codes. Permission: `qrcode`.
---@class app.qrcode
app.qrcode = {}

---@class app.qrcode.GenerateOptions
---@field path string where the picture goes. An existing file is replaced; the ending names the format as in `app.image`
---@field size? number pixels of each side, border included; 256 unless given. Too few for the text are a failure
---@field correctionLevel?
---| "L" # 7 % of the code may be covered or damaged
---| "M" # 15 %; unless given
---| "Q" # 25 %
---| "H" # 30 %
---@field color? string of the code, such as `"#000080"`; black unless given. With eight digits the last two are how opaque it is
---@field backgroundColor? string white unless given. When one of the two colours can't be read, both are black and white

---Writes a picture with a code.
---```lua
---app.qrcode.generate("https://example.com", { path = folder .. "/code.png", size = 400 }) --> true
---```
---@param text string|number
---@param opts app.qrcode.GenerateOptions
---@return boolean isWritten
---@return Failure? failure also for a text that is too long: with `"M"` a code holds 2,331 bytes
function app.qrcode.generate(text, opts) end

---@class app.qrcode.Code
---@field type "QRCode"
---@field text string
---@field bounds { x: integer, y: integer, w: integer, h: integer } where it is, in pixels from the **lower** left corner

---Reads all codes in a picture.
---```lua
---app.qrcode.generate("Lina", { path = folder .. "/lina.png" })
---app.qrcode.recognize(folder .. "/lina.png")[1].text --> "Lina"
---```
---@param path string of a picture; for all pages of a PDF see `app.pdf.toImages`
---@return app.qrcode.Code[]? codes empty without any
---@return Failure? failure
function app.qrcode.recognize(path) end

---@class app.qrcode.ScreenOptions
---@field displayId? integer from `app.screen`; the first display unless given
---@field rect? { x: number, y: number, w: number, h: number } the part to look at, in the pixels of `app.screen` from the display's **upper** left corner; all unless each of the four is given

---Reads all codes that a display shows. Their `bounds` are places in the picture of it, or of its `rect`: on a display that enlarges everything, `scaleFactor` times as many pixels as those of `app.screen`.
---```lua
---for _, code in ipairs(app.qrcode.recognizeFromScreen()) do app.clipboard.setText(code.text) end
---```
---@param options? app.qrcode.ScreenOptions
---@return app.qrcode.Code[]? codes
---@return Failure? failure
function app.qrcode.recognizeFromScreen(options) end
