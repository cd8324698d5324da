#pragma once

#include "Core/Lua/LuaError.h"

/// Why a plugin that is wanted isn't loaded. Its text only tells which one; the user reads the
/// explanation.
class PluginLoadError : public LuaError {
public:
    enum Cause {
        NotInstalled,
        Disabled,
        ManifestUnusable,
        MainScriptMissing,
        SignatureInvalid,
        EngineTooOld,
        ScriptFailed,
        TookTooLong,
        /// Updated, disabled or removed while somebody waited for it.
        Changed,
    };

    /// The detail is the script's name or its failure.
    PluginLoadError(const QString& pluginId, Cause cause, QString detail = {});

    QString explanation() const;

    const Cause cause;

private:
    const QString m_detail;
};
