#pragma once

#include "Core/PluginHost/PackageManifest.h"
#include "Platform/Base/Queues/Outcome.h"

#include <functional>
#include <memory>
#include <QObject>
#include <QPointer>

class ProgressHUD;
class ViewController;

/// Gets packages from the store. The pane with a plugin's details shows how far its package has
/// come, and can be used meanwhile.
class PluginDownloads : public QObject {
    Q_OBJECT
public:
    explicit PluginDownloads(ViewController& pane);

    /// A file in a folder of its own, which goes with this object.
    class File;
    struct Package {
        std::shared_ptr<const File> file;
        PackageManifest manifest;
    };
    /// Fails when it isn't the plugin that was offered. One that is on its way isn't asked for
    /// again.
    void download(const QString& address, const PackageManifest& offer, const QString& text,
        const std::function<void(const Outcome<Package>&)>& completion);
    /// After the pane has put this plugin in front; an empty id for none.
    void showFor(const QString& pluginId);

private:
    void show();
    void showProgress(const QString& id, double fraction);
    void finish(const QString& id);

    ViewController& m_pane;
    /// Pairs of plugin and text.
    QList<std::pair<QString, QString>> m_underway;
    QString m_shownId;
    QPointer<ProgressHUD> m_overlay;
};

class PluginDownloads::File {
public:
    explicit File(QString name);
    ~File();
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    QString path() const { return m_folder + '/' + m_name; }

private:
    const QString m_folder;
    const QString m_name;
};
