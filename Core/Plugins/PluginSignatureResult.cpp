/*
 * Puts the outcome of a signature check into words, once in English for the log and once localized
 * for the user. The user's text is a reason followed, for nearly all kinds, by advice on what to
 * do. Both switches name each kind and have no default, so a new kind needs a case in both.
 */
#include "Core/Plugins/PluginSignatureResult.h"

#include "Platform/Base/Localized.h"

namespace {

QString reason(const PluginSignatureResult& result)
{
    switch (result.kind) {
    case PluginSignatureResult::MissingFiles:
        return localized("缺少已签名的文件：%@", result.detail);
    case PluginSignatureResult::UnsupportedVersion:
        return localized("它的签名需要更新版本的 Tevolta Pro。");
    case PluginSignatureResult::Error:
    case PluginSignatureResult::Pending: return localized("无法检查它的签名：%@", result.detail);
    case PluginSignatureResult::Valid: return {};
    case PluginSignatureResult::Unsigned: return localized("它没有签名。");
    case PluginSignatureResult::InvalidSignature:
        return localized("它的签名不属于此应用，或者文件在签名后被改动过。");
    case PluginSignatureResult::CorruptedSignatureFile: return localized("它的签名文件已损坏。");
    case PluginSignatureResult::MissingFolder:
        return localized("找不到它的文件。它们可能在没有连接的磁盘上。如果不再需要它，请卸载。");
    }
    // Reaching this is undefined behaviour, so `kind` must hold one of the named values.
    Q_UNREACHABLE();
}

}

QString PluginSignatureResult::description() const
{
    switch (kind) {
    case MissingFiles: return "Missing signed files: " + detail;
    case UnsupportedVersion: return "Unsupported signature version: " + detail;
    case Error: return "Signature verification error: " + detail;
    case Pending: return "Signature verification pending";
    case Valid: return "Plugin signature is valid";
    case Unsigned: return "Plugin is not signed";
    case InvalidSignature: return "Plugin signature is invalid (files may have been tampered)";
    case CorruptedSignatureFile: return "plugin.sig file is corrupted";
    case MissingFolder: return "Plugin folder is missing";
    }
    Q_UNREACHABLE();
}

QString PluginSignatureResult::explanation() const
{
    // This reason already ends with advice, and allowing unsigned plugins wouldn't bring the
    // folder back.
    if (kind == MissingFolder)
        return reason(*this);
    // Half a plugin doesn't work without a check either.
    return reason(*this) + "\n\n"
        + (kind == MissingFiles ? localized("请重新下载并安装它。") : wayOut());
}

QString PluginSignatureResult::wayOut()
{
    // Quotes a switch and its place in the settings, so the words have to follow when those are
    // renamed.
    return localized(
        "如果您信任它的来源，可以在「设置 → 高级」中打开「允许安装未签名的插件」，然后重试。");
}
