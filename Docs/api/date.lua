---@meta

---Dates and times. No permission needed.
---
---A `timestamp` is in seconds since 1970, as `app.file.modificationDate` answers it; where it may be left out, it is now, **also for a `nil` from elsewhere**. All else goes by the person's time zone, and names by their language; years and digits are the same everywhere.
---
---Patterns: `yyyy` year, `MM` month, `dd` day, `HH` hour, `mm` minute, `ss` second (`ss.SSS` with its fraction, as programs write it), `EEEE` weekday and `MMMM` month by their names in the person's language (`EEE` and `MMM` shorter ones), `w` week of the year, `h a` hour with AM or PM, `X` time zone, which also reads `Z` and `+02:00`. Letters that mean themselves stand in `'`. Python's `%Y-%m-%d` is for Lua's own `os.date`. **`YYYY` and `DD` are something else**: the year that the week belongs to, which is the next one at the end of December, and the day of the year.
---@class app.date
app.date = {}

---@alias app.date.Unit "year"|"month"|"week"|"day"|"hour"|"minute"

---```lua
---local start = app.date.now()
---app.log.info(app.date.now() - start)
---```
---@return number timestamp with fractions of a second
function app.date.now() end

---```lua
---app.log.info(app.date.nowMs())
---```
---@return number milliseconds since 1970, with fractions
function app.date.nowMs() end

---```lua
---app.file.write(folder .. "/" .. app.date.today() .. ".md", "notes") --> true
---```
---@return string date such as `"2026-12-25"`
function app.date.today() end

---```lua
---app.log.info(app.date.time())
---```
---@return string time such as `"23:05:09"`
function app.date.time() end

---```lua
---app.date.format(app.date.parse("2026-12-25 18:30:00"), "d.M.yyyy 'at' HH:mm") --> "25.12.2026 at 18:30"
---```
---@param timestamp? number **no length of time**: 90 seconds are `string.format("%d:%02d", 90 / 60, 90 % 60)`
---@param pattern? string `"yyyy-MM-dd HH:mm:ss"` unless given
---@return string? text
---@return Failure? failure also for letters that stand for nothing, such as the `T` in `yyyy-MM-ddTHH`
function app.date.format(timestamp, pattern) end

---Reads a text that has exactly the form of the pattern. A time that summer time skips, as cameras write it whose clock nobody has put forward, is that of the right clock: 3:30 for 2:30.
---```lua
---app.date.year(app.date.parse("25.12.2026", "dd.MM.yyyy")) --> 2026
---```
---Web servers, feeds and mails name the month in English, whatever the person's language is. Put its number there first:
---```lua
---local day, month, rest = ("Fri, 25 Dec 2026 08:00:00 GMT"):match("(%d+) (%a+) (.+)")
---local number = (("JanFebMarAprMayJunJulAugSepOctNovDec"):find(month) + 2) / 3
---app.date.iso(app.date.parse(day .. " " .. number .. " " .. rest, "d M yyyy HH:mm:ss z")) --> "2026-12-25T08:00:00Z"
---```
---@param dateString string
---@param pattern? string `"yyyy-MM-dd HH:mm:ss"` unless given. **The dates of forms, settings and `today` need `"yyyy-MM-dd"`**; without it the answer is `nil`, which `format` takes for now. What a pattern leaves out is that of 1 January 2000, so put `app.date.today()` before a time such as `18:30`
---@return number? timestamp
---@return Failure? failure also for days that don't exist
function app.date.parse(dateString, pattern) end

---The form that other programs understand, in universal time.
---```lua
---app.date.iso(0) --> "1970-01-01T00:00:00Z"
---app.date.parse("1970-01-01T02:00:00+02:00", "yyyy-MM-dd'T'HH:mm:ssX") --> 0
---```
---@param timestamp? number
---@return string? text
---@return Failure? failure after the year 9999
function app.date.iso(timestamp) end

---```lua
---app.date.year(app.date.parse("2026-12-25 18:30:00")) --> 2026
---```
---@param timestamp? number
---@return integer? year
---@return Failure? failure
function app.date.year(timestamp) end

---```lua
---app.date.month(app.date.parse("2026-12-25 18:30:00")) --> 12
---```
---@param timestamp? number
---@return integer? month from 1
---@return Failure? failure
function app.date.month(timestamp) end

---```lua
---app.date.day(app.date.parse("2026-12-25 18:30:00")) --> 25
---```
---@param timestamp? number
---@return integer? day of the month, from 1
---@return Failure? failure
function app.date.day(timestamp) end

---```lua
---app.date.hour(app.date.parse("2026-12-25 18:30:00")) --> 18
---```
---@param timestamp? number
---@return integer? hour from 0 to 23
---@return Failure? failure
function app.date.hour(timestamp) end

---```lua
---app.date.minute(app.date.parse("2026-12-25 18:30:00")) --> 30
---```
---@param timestamp? number
---@return integer? minute
---@return Failure? failure
function app.date.minute(timestamp) end

---```lua
---app.date.second(app.date.parse("2026-12-25 18:30:00")) --> 0
---```
---@param timestamp? number
---@return integer? second
---@return Failure? failure
function app.date.second(timestamp) end

---```lua
---app.date.weekday(app.date.parse("2026-12-25 18:30:00")) --> 6
---```
---@param timestamp? number
---@return integer? weekday **1 is Sunday**, 7 Saturday
---@return Failure? failure
function app.date.weekday(timestamp) end

---```lua
---app.date.dayOfYear(app.date.parse("2026-02-01 18:30:00")) --> 32
---```
---@param timestamp? number
---@return integer? day from 1
---@return Failure? failure
function app.date.dayOfYear(timestamp) end

---Counts forward or back by the calendar: a month after 31 January is the last day of February.
---```lua
---local yesterday = app.date.add(app.date.now(), -1, "day")
---```
---@param timestamp number
---@param value integer negative ones count back
---@param unit app.date.Unit|"second" also in the plural
---@return number? timestamp
---@return Failure? failure
function app.date.add(timestamp, value, unit) end

---How much later the second time is. Here a day always has 24 hours, a month 30.44 days and a year 365.25. So round the days between two midnights: the day on which summer time begins is shorter.
---```lua
---app.date.diff(0, 86400 * 3, "days") --> 3
---```
---So on a birthday the years may not be full yet. These count by the calendar:
---```lua
---local born = app.date.parse("2013-12-25", "yyyy-MM-dd")
---local today = app.date.parse("2026-12-25", "yyyy-MM-dd")
---local age = app.date.year(today) - app.date.year(born)
---if app.date.add(born, age, "year") > today then age = age - 1 end
---age --> 13
---```
---@param timestamp1 number
---@param timestamp2 number
---@param unit? app.date.Unit|"second" also in the plural; seconds unless given, and for any other word
---@return number? count with its fraction; negative when the second time is earlier
---@return Failure? failure
function app.date.diff(timestamp1, timestamp2, unit) end

---The first moment of the day, month and so on.
---```lua
---app.date.format(app.date.startOf(app.date.now(), "day"), "HH:mm") --> "00:00"
---```
---@param timestamp number
---@param unit app.date.Unit a week begins as in the country whose formats the person uses
---@return number? timestamp
---@return Failure? failure
function app.date.startOf(timestamp, unit) end

---The last millisecond of the day, month and so on.
---```lua
---app.date.format(app.date.endOf(app.date.now(), "day"), "HH:mm") --> "23:59"
---```
---@param timestamp number
---@param unit app.date.Unit
---@return number? timestamp
---@return Failure? failure
function app.date.endOf(timestamp, unit) end

---```lua
---app.date.isBefore(0, app.date.now()) --> true
---```
---@param timestamp1 number
---@param timestamp2 number
---@return boolean isBefore the first is earlier
---@return Failure? failure
function app.date.isBefore(timestamp1, timestamp2) end

---```lua
---app.date.isAfter(0, app.date.now()) --> false
---```
---@param timestamp1 number
---@param timestamp2 number
---@return boolean isAfter the first is later
---@return Failure? failure
function app.date.isAfter(timestamp1, timestamp2) end

---Tells whether two times lie in the same day, month and so on.
---```lua
---app.date.isSame(0, app.date.now(), "month") --> false
---```
---@param timestamp1 number
---@param timestamp2 number
---@param unit? app.date.Unit `"day"` unless given. Any other word asks for the very same moment
---@return boolean isSame
---@return Failure? failure
function app.date.isSame(timestamp1, timestamp2, unit) end

---```lua
---app.date.isToday(app.date.now()) --> true
---```
---@param timestamp number
---@return boolean isToday
---@return Failure? failure
function app.date.isToday(timestamp) end

---```lua
---if app.date.isWeekend(app.date.now()) then app.log.info("Have a rest") end
---```
---@param timestamp number
---@return boolean isWeekend
---@return Failure? failure
function app.date.isWeekend(timestamp) end

---```lua
---app.date.isLeapYear(2028) --> true
---```
---@param year integer
---@return boolean isLeapYear
---@return Failure? failure
function app.date.isLeapYear(year) end
