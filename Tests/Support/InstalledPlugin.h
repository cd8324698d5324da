#pragma once

#include "Core/Plugins/Plugin.h"

#include <QByteArray>
#include <QTemporaryDir>

/// A small plugin whose row stands in the shared database. Gone at the end.
class InstalledPlugin {
public:
    /// `script` is the body of `Test:init()`; `more` are further manifest entries, such as
    /// `, "type": "resident"`.
    explicit InstalledPlugin(
        const QString& id, const QByteArray& script = {}, const QByteArray& more = {});
    ~InstalledPlugin();

    QString path(const QString& name) const { return m_folder.filePath(name); }
    void write(const QString& name, const QByteArray& contents);
    void setEnabled(bool enabled);
    /// As an uninstallation does.
    void removeRow();

    /// What the plugin's Lua has written into its file "log" with `note(text)`, a word each.
    QStringList notes() const;

    Plugin plugin;

private:
    QTemporaryDir m_folder;
};
