#include "Core/LuaAPI/KeptContext.h"

#include "Core/LuaAPI/LuaPluginAPI.h"

#include <QScopeGuard>

KeptContext::KeptContext(const LuaPluginAPI& api)
    : m_selectedFiles(api.selectedFiles())
    , m_currentDirectory(api.currentDirectory())
{
}

void KeptContext::run(LuaPluginAPI& api, const std::function<void()>& code) const
{
    const KeptContext others(api);
    api.setContext(m_selectedFiles, m_currentDirectory);
    const auto end
        = qScopeGuard([&] { api.setContext(others.m_selectedFiles, others.m_currentDirectory); });
    code();
}
