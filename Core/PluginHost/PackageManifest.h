#pragma once

#include <optional>
#include <QStringList>

/// What a package says of itself before it is installed.
struct PackageManifest {
    /// In the user's language.
    QString name = {};
    std::optional<QStringList> permissions = {};
    QString id = {};
    QString version = {};
    /// The name in each language that the package has.
    QStringList names = {};
    /// Known after `PluginManager::checkPackage`: nobody vouches for what it says.
    bool isUnsigned = false;

    /// Of a folder or an archive; nothing when it has no readable manifest. Only the manifest and
    /// the texts for its name are unpacked.
    static std::optional<PackageManifest> read(const QString& package);

    /// Two versions may share their name in one language only: translations come and change.
    bool sharesName(const PackageManifest& other) const;
    /// Throws when this is another plugin than the one that was offered, or an older version.
    void requireOffered(const PackageManifest& offer) const;
};
