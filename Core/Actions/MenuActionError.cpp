#include "Core/Actions/MenuActionError.h"

#include "Platform/Base/Localized.h"

MenuActionError::MenuActionError(Reason reason, QString detail)
    : AppError("MenuActionError", reason)
    , reason(reason)
    , detail(std::move(detail))
{
}

MenuActionError MenuActionError::scriptExecutionFailed(
    qint64 exitCode, std::optional<QString> output)
{
    MenuActionError error(ScriptExecutionFailed);
    error.exitCode = exitCode;
    error.output = std::move(output);
    return error;
}

QString MenuActionError::text() const
{
    switch (reason) {
    case UnsupportedActionType: return localized("不支持的操作类型：%@", detail);
    case MissingParameter: return localized("缺少必要参数：%@", detail);
    case OperationFailed: return detail;
    case ScriptExecutionFailed: return localized("脚本执行失败，退出码：%d", exitCode);
    case ApplicationNotFound: return localized("未找到应用：%@", detail);
    case FolderNotFound:
        return localized(
            "找不到文件夹「%@」。它可能被删除或改名了，也可能在没有连接的外置磁盘上。", detail);
    case UnsupportedInSharedExecutor: return detail;
    case Cancelled: return detail.isEmpty() ? localized("已取消") : detail;
    case HelperUnavailable:
        return localized("无法连接到 Root 权限助手。请到「设置 → 诊断」重新安装。");
    }
    Q_UNREACHABLE();
}
