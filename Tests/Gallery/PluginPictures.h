#pragma once

#include "Core/PluginHost/PluginStoreService.h"
#include "Tests/Support/StoreServer.h"
#include "Tests/Support/Substitute.h"

#include <QTemporaryDir>

/// Installed plugins and a store for the pictures of the plugin manager. Make it before anything
/// asks for plugins.
class PluginPictures {
public:
    PluginPictures();

    /// Saves the plugin manager with its details, states, questions and forms.
    void save(const QString& prefix);

private:
    QTemporaryDir m_offered;
    StoreServer m_server { m_offered.path() };
    PluginStoreService m_store { { .baseURL = m_server.address() } };
    Substitute<PluginStoreService> m_substitute { m_store };
};
