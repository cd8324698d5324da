local Stopwatch = Plugin:extend()

function Stopwatch:init()
    self:registerHandler("toggle", self.toggle)
end

function Stopwatch:time()
    return os.date("!%H:%M:%S", os.time() - self.startedAt)
end

function Stopwatch:toggle()
    if self.startedAt then
        app.notification.show(_PLUGIN_METADATA.name, self:time())
        self.startedAt = nil
    else
        self.startedAt = os.time()
        app.notification.show(_PLUGIN_METADATA.name, app.i18n.t("started"))
    end
end

-- Without a running time the menu keeps the stored title.
function Stopwatch:getMenuTitle()
    if self.startedAt then
        return _PLUGIN_METADATA.name .. "  " .. self:time()
    end
end

return Stopwatch
