/*
 * Pairs each reason for a failed backup or restore with the text a user reads, put together when
 * text() is called.
 */
#include "Features/Preferences/CloudStorageError.h"

#include "Platform/Base/Localized.h"

CloudStorageError::CloudStorageError(Reason reason, QString message)
    : AppError("CloudStorage", reason)
    , reason(reason)
    , message(std::move(message))
{
}

QString CloudStorageError::text() const
{
    switch (reason) {
    // The message reaches the user just for BackupFailed, RestoreFailed and Incomplete. The other
    // reasons drop it.
    case BackupFailed: return localized("备份失败：%@", message);
    case RestoreFailed: return localized("恢复失败：%@", message);
    case Unavailable: return localized("iCloud 不可用，请检查是否已登录 iCloud");
    case ContainerNotFound: return localized("无法获取 iCloud 容器路径");
    case ReadOnly: return localized("云端文件夹不可写入，请检查它的权限。");
    case NotAnswering:
        return localized("云端文件夹没有响应。请检查它的磁盘或网络，或选择另一个文件夹。");
    case Incomplete: return localized("备份还没有同步完整，缺少：%@", message);
    case Replaced:
        return localized("恢复失败：%@",
            localized("这份备份已不在云端文件夹中。再次点「从云端恢复」可以看到现有的备份。"));
    }
    // Without a default case, compilers can warn about a reason that has no text.
    Q_UNREACHABLE();
}
