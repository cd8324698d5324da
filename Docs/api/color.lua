---@meta

---Calculating with colours. No permission needed.
---
---`hex` is `"#3366CC"`, `"#36C"` or `"#3366CC80"`, also without `#`. Red, green and blue go from 0 to 255, hues from 0 to 360 (bring others there with `% 360`), all else in percent. Answers leave out how opaque a colour is, unless they have an `a`.
---@class app.color
app.color = {}

---@class app.color.Channels
---@field r integer
---@field g integer
---@field b integer
---@field a number from 0 for transparent to 1

---@class app.color.Color: app.color.Channels
---@field hex string

---@class app.color.Mixed
---@field r integer
---@field g integer
---@field b integer
---@field hex string

---Reads a colour from a text.
---```lua
---app.color.parse("rgba(51, 102, 204, 0.5)") --> { r = 51, g = 102, b = 204, a = 0.5, hex = "#3366CC" }
---```
---@param color string `"#3366CC"` and the like, with `#`; or as above. Names such as `"red"` aren't known
---@return app.color.Color? color
---@return Failure? failure
function app.color.parse(color) end

---```lua
---app.color.hex(51, 102, 204) --> "#3366CC"
---```
---@param r number
---@param g number
---@param b number
---@return string? hex
---@return Failure? failure
function app.color.hex(r, g, b) end

---```lua
---app.color.rgb("#3366CC") --> { r = 51, g = 102, b = 204, a = 1 }
---```
---@param hex string
---@return app.color.Channels? channels
---@return Failure? failure
function app.color.rgb(hex) end

---Hue, saturation and lightness.
---```lua
---app.color.hsl(51, 102, 204) --> { h = 220, s = 60, l = 50 }
---```
---@param r number
---@param g number
---@param b number
---@return { h: integer, s: integer, l: integer }? hsl
---@return Failure? failure
function app.color.hsl(r, g, b) end

---Hue, saturation and value.
---```lua
---app.color.hsv(51, 102, 204) --> { h = 220, s = 75, v = 80 }
---```
---@param r number
---@param g number
---@param b number
---@return { h: integer, s: integer, v: integer }? hsv
---@return Failure? failure
function app.color.hsv(r, g, b) end

---```lua
---app.color.fromHSL(220, 60, 50).hex --> "#3366CC"
---```
---@param h number
---@param s number
---@param l number
---@return app.color.Mixed? color
---@return Failure? failure
function app.color.fromHSL(h, s, l) end

---```lua
---app.color.fromHSV(220, 75, 80).hex --> "#3366CC"
---```
---@param h number
---@param s number
---@param v number
---@return app.color.Mixed? color
---@return Failure? failure
function app.color.fromHSV(h, s, v) end

---Mixes two colours.
---```lua
---app.color.blend("#000000", "#FF0000", 20).hex --> "#330000"
---```
---@param hex1 string
---@param hex2 string
---@param ratio? number how much of the second, in percent; 50 unless given
---@return app.color.Mixed? color
---@return Failure? failure
function app.color.blend(hex1, hex2, ratio) end

---```lua
---app.color.lighten("#3366CC", 20) --> "#85A3E0"
---```
---@param hex string
---@param amount? number what is added to the lightness; 10 unless given
---@return string? hex
---@return Failure? failure
function app.color.lighten(hex, amount) end

---```lua
---app.color.darken("#3366CC", 20) --> "#1F3D7A"
---```
---@param hex string
---@param amount? number what is taken from the lightness; 10 unless given
---@return string? hex
---@return Failure? failure
function app.color.darken(hex, amount) end

---How well one colour can be read on another.
---```lua
---app.color.contrast("#000000", "#FFFFFF") --> 21
---```
---@param hex1 string
---@param hex2 string
---@return number? ratio from 1 to 21; texts want 4.5 at least
---@return Failure? failure
function app.color.contrast(hex1, hex2) end

---Tells whether black is easier to read on a colour than white.
---```lua
---app.color.isLight("#FFCC00") --> true
---```
---@param hex string
---@return boolean? isLight
---@return Failure? failure
function app.color.isLight(hex) end

---Lets the person choose a colour, and waits for it. There is no cancel: closing the window takes the colour that it shows.
---```lua
---app.log.info(app.color.pick().hex)
---```
---@return app.color.Color color
function app.color.pick() end
