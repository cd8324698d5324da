#include "Core/Updates/UpdateError.h"

#include "Platform/Base/Localized.h"

UpdateError::UpdateError(Reason reason, QString detail)
    : AppError("Updates", reason)
    , reason(reason)
    , detail(std::move(detail))
{
}

QString UpdateError::text() const
{
    switch (reason) {
    case NotConfigured: return localized("此版本没有设置软件更新。");
    case InvalidFeed: return localized("更新信息无法读取。");
    case NotVerified: return localized("更新没有通过验证。");
    case NoPermission: return localized("没有权限替换应用程序。");
    case ServerFailed: return localized("更新服务器出错（%@）。", detail);
    case NoRoom: return localized("个人文件夹中的空间不足，无法下载更新（%@）。", detail);
    case InstallationFailed: return localized("更新无法安装：%@", detail);
    }
    Q_UNREACHABLE();
}
