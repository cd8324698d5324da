#include "Core/Actions/HelperCall.h"

#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/IPC/HelperInstaller.h"
#include "Core/IPC/XPCConnectionManager.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"

using InstallError = HelperInstaller::InstallError;

namespace {

QString refusedToAll(const QString& refusal)
{
    return refusal + "\n\n"
        + localized("管理员在那里也没有权限。有些共享和磁盘只允许连接它们的用户访问，"
                    "有些文件被锁定，任何人都不能更改。");
}

/// Still tells which file it was, so that people also read in which folder.
class FileRefusedToAll : public FileError {
public:
    explicit FileRefusedToAll(const FileError& refusal)
        : FileError(refusal)
    {
    }
    QString text() const override { return refusedToAll(FileError::text()); }
};

}

void withHelper(std::function<void(RootHelperProtocol& helper)> work,
    std::function<void(const std::exception_ptr& error)> fail)
{
    XPCConnectionManager::shared().getHelperProxy(
        fail, [=](const Outcome<std::shared_ptr<RootHelperProtocol>>& proxy) {
            if (proxy && proxy.value())
                work(*proxy.value());
            else
                fail(withoutHelper(proxy.error()));
        });
}

void requireHelper()
{
    const Answer<Outcome<void>> answer;
    XPCConnectionManager::shared().getHelperConnection(
        [answer](const Outcome<std::shared_ptr<HelperConnection>>& connection) {
            if (connection && connection.value())
                answer.give(Outcome<void>());
            else
                answer.give(withoutHelper(connection.error()));
        });
    answer.wait().value();
}

void callOffHelper(const QString& taskId)
{
    XPCConnectionManager::shared().getHelperProxy(
        {}, [taskId](const Outcome<std::shared_ptr<RootHelperProtocol>>& proxy) {
            if (proxy && proxy.value())
                proxy.value()->cancelTaskWithTaskId(taskId, [] {});
        });
}

std::exception_ptr withoutHelper(const std::exception_ptr& error)
{
    if (!error)
        return std::make_exception_ptr(MenuActionError(MenuActionError::HelperUnavailable));
    const auto installError = errorAs<InstallError>(error);
    if (installError && installError->reason == InstallError::Cancelled)
        return std::make_exception_ptr(MenuActionError(MenuActionError::Cancelled));
    return error;
}

bool isHelperMissing(const std::exception_ptr& error)
{
    const auto actionError = errorAs<MenuActionError>(error);
    return (actionError && actionError->reason == MenuActionError::HelperUnavailable)
        || errorAs<HelperLinkError>(error) || isKnownToUser(error);
}

bool isKnownToUser(const std::exception_ptr& error)
{
    const auto actionError = errorAs<MenuActionError>(error);
    return (actionError && actionError->reason == MenuActionError::Cancelled)
        || errorAs<InstallError>(error);
}

std::exception_ptr failureOfHelper(const std::exception_ptr& error)
{
    if (!isPermissionError(error))
        return error;
    if (const auto fileError = errorAs<FileError>(error))
        return std::make_exception_ptr(FileRefusedToAll(*fileError));
    return std::make_exception_ptr(
        MenuActionError(MenuActionError::OperationFailed, refusedToAll(errorText(error))));
}
