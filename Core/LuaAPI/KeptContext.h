#pragma once

#include <functional>
#include <QStringList>

class LuaPluginAPI;

/// What a plugin works on when this is made. People may choose entries for other files before it
/// goes on.
class KeptContext {
public:
    explicit KeptContext(const LuaPluginAPI& api);
    /// On the plugin's queue: runs what goes on with that.
    void run(LuaPluginAPI& api, const std::function<void()>& code) const;

private:
    QStringList m_selectedFiles;
    QString m_currentDirectory;
};
