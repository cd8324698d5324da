local settings = {}

-- Engines without app.settings give the default.
function settings.get(key, default)
    if app.api.available("app.settings.get") then
        return app.settings.get(key, default)
    end
    return default
end

return settings
