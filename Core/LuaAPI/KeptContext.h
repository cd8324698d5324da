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
    /// The form that people see meanwhile, and that this is to fill.
    void setLoadedForm(const QString& formId) { m_loadedForm = formId; }
    QString loadedForm() const { return m_loadedForm; }

private:
    QStringList m_selectedFiles;
    QString m_currentDirectory;
    QString m_loadedForm;
};
