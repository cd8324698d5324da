#pragma once

#include "Platform/Base/Values/Value.h"

#include <QTemporaryDir>

/// A small plugin that somebody offers for installation, signed with the key of this build. It has
/// one menu entry, "go".
class PluginSource {
public:
    explicit PluginSource(const QString& id = "com.example.tool");

    QString folder() const { return m_folder.filePath("plugin"); }
    /// Something beside the plugin's folder.
    QString path(const QString& name) const { return m_folder.filePath(name); }

    /// Changes the manifest, and signs.
    void set(const QString& key, const Value& value);
    /// Doesn't sign.
    void write(const QString& name, const QByteArray& contents) const;
    void sign() const;
    /// An archive of the folder as it is now.
    QString packed() const;

private:
    QTemporaryDir m_folder;
    Value m_manifest;
};
