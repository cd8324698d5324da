#include "Core/Plugins/PluginSignatureResult.h"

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
    }
    Q_UNREACHABLE();
}
