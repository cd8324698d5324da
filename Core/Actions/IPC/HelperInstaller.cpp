#include "Core/Actions/IPC/HelperInstaller.h"

#include "Platform/Base/Localized.h"

HelperInstaller::InstallError::InstallError(Reason reason, QString message)
    : AppError("HelperInstaller.InstallError", reason)
    , reason(reason)
    , message(std::move(message))
{
}

QString HelperInstaller::InstallError::text() const
{
    switch (reason) {
    case Failed: return localized("Root 权限助手安装失败：%@", message);
    case Cancelled: return localized("没有获得管理员授权，操作已取消");
    }
    Q_UNREACHABLE();
}
