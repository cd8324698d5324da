#include "Core/LuaAPI/KeptContext.h"

#include "Core/LuaAPI/LuaPluginAPI.h"

#include <QScopeGuard>

KeptContext::KeptContext(const LuaPluginAPI& api)
    : m_selectedFiles(api.selectedFiles())
    , m_currentDirectory(api.currentDirectory())
    , m_loadedForm(api.loadedForm())
{
}

void KeptContext::run(LuaPluginAPI& api, const std::function<void()>& code) const
{
    const KeptContext others(api);
    const auto take = [&](const KeptContext& context) {
        api.setContext(context.m_selectedFiles, context.m_currentDirectory);
        api.setLoadedForm(context.m_loadedForm);
    };
    take(*this);
    const auto end = qScopeGuard([&] { take(others); });
    code();
}
