#pragma once

#include <QString>

/// The service under which the user's keyring has the secrets of a plugin. No plugin can name it,
/// so none reaches what another one keeps.
inline QString keychainService(const QString& pluginId)
{
    return "net.brenlow.Tevolta.pro.plugin." + (pluginId.isEmpty() ? "unknown" : pluginId);
}
