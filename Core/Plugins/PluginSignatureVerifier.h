#pragma once

#include "Core/Plugins/PluginSignatureResult.h"

#include <mutex>
#include <QHash>
#include <QMap>

class PreferencesManager;

/// Tells whether a plugin's files are those that its signature file `plugin.sig` covers. From any
/// thread.
class PluginSignatureVerifier {
public:
    /// Checks with the key of this build.
    static PluginSignatureVerifier& shared();
    /// The key is 32 bytes in Base64.
    PluginSignatureVerifier(PreferencesManager& preferences, const QString& officialPublicKey);

    /// Looks at the listed files only. Once they were compared, the answer is kept until one of
    /// them or the folder itself changes.
    PluginSignatureResult verify(const QString& pluginDirectory);
    /// The same for a plugin whose code is to run: all of its code has to be listed.
    PluginSignatureResult verifyForLoading(const QString& pluginDirectory);
    /// Has somebody else put this file into a plugin that is signed?
    bool isForeign(const QString& file, const QString& pluginDirectory);
    /// The user may allow plugins without a good signature.
    bool canLoadPlugin(const QString& pluginDirectory);
    void clearCache();

    bool allowUnsignedPlugins() const;
    void setAllowUnsignedPlugins(bool allowed);

    /// Digests in Base64 by relative path, both in UTF-8, whose order the signature relies on.
    using FileHashes = QMap<QByteArray, QByteArray>;
    static FileHashes computeFileHashes(const QString& pluginDirectory);
    static QByteArray signaturePayload(const FileHashes& files);

    /// Writes `plugin.sig`. The key is 32 bytes in Base64.
    static bool signPlugin(const QString& pluginDirectory, const QString& privateKey);
    struct KeyPair {
        QString privateKey;
        QString publicKey;
    };
    static KeyPair generateKeyPair();

private:
    struct Verification {
        PluginSignatureResult result;
        /// What the signature covers.
        QList<QByteArray> files = {};
        /// Times of the folder and of these files, from before the check: what changes meanwhile is
        /// checked again.
        qint64 folderTime = 0;
        qint64 filesTime = 0;
    };
    void loadOfficialPublicKey(const QString& key);
    Verification verification(const QString& pluginDirectory);
    Verification verifyUncached(const QString& pluginDirectory) const;

    PreferencesManager& m_preferences;
    QByteArray m_publicKey;
    std::mutex m_mutex;
    QHash<QString, Verification> m_verifications;
};
