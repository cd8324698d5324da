#include "Core/PluginHost/PluginLoadError.h"

#include "Core/Plugins/PluginSignatureResult.h"
#include "Platform/Base/Localized.h"

PluginLoadError::PluginLoadError(const QString& pluginId, Cause cause, QString detail)
    : LuaError(executionFailed("Plugin environment not found: " + pluginId))
    , cause(cause)
    , m_detail(std::move(detail))
{
    this->pluginId = pluginId;
}

QString PluginLoadError::explanation() const
{
    switch (cause) {
    case NotInstalled: return localized("它没有安装。");
    case Disabled: return localized("它已被禁用。您可以在插件管理器中启用它。");
    case ManifestUnusable: return localized("它的 plugin.json 缺失或有错误。");
    case MainScriptMissing: return localized("它的脚本「%@」不存在。", m_detail);
    case SignatureInvalid:
        return localized("它的签名无效。") + "\n\n" + PluginSignatureResult::wayOut();
    case EngineTooOld: return localized("它需要更新版本的 Tevolta Pro。");
    case ScriptFailed: return localized("它的脚本出错了：%@", m_detail);
    case TookTooLong: return localized("它的脚本运行了太久。");
    case Changed: return localized("它刚刚被更新、禁用或卸载。");
    }
    Q_UNREACHABLE();
}
