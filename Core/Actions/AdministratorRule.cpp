#include "Core/Actions/AdministratorRule.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Data/MenuItem.h"
#include "Core/IPC/HelperInstaller.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Outcome.h"

#include <cerrno>

namespace {

bool isRefusal(int systemError) { return systemError == EACCES || systemError == EPERM; }

bool isHelperMissing(const std::exception_ptr& error)
{
    if (errorAs<HelperInstaller::InstallError>(error))
        return true;
    if (const auto actionError = errorAs<MenuActionError>(error))
        return actionError->reason == MenuActionError::Cancelled
            || actionError->reason == MenuActionError::HelperUnavailable;
    const auto appError = errorAs<AppError>(error);
    return appError && appError->domain() == "XPCConnectionManager";
}

}

bool isPermissionError(const std::exception_ptr& error)
{
    if (const auto fileError = errorAs<FileError>(error)) {
        return fileError->code() == FileError::WriteNoPermission
            || fileError->code() == FileError::ReadNoPermission
            || isRefusal(fileError->systemError);
    }
    const auto appError = errorAs<AppError>(error);
    if (!appError)
        return false;
    if (appError->domain() == "NSPOSIXErrorDomain")
        return isRefusal(appError->code());
    return appError->domain() == "NSCocoaErrorDomain"
        && (appError->code() == FileError::WriteNoPermission
            || appError->code() == FileError::ReadNoPermission);
}

void performWithRights(const MenuItem& item, const QStringList& paths,
    const std::function<void(const QString&)>& asUser,
    const std::function<void(const QStringList&)>& asRoot)
{
    if (item.execPrivilege == ExecPrivilege::root)
        return asRoot(paths);

    QStringList refused;
    std::exception_ptr failure;
    for (const auto& path : paths) {
        try {
            asUser(path);
        } catch (...) {
            if (isPermissionError(std::current_exception()))
                refused.append(path);
            else
                failure = std::current_exception();
        }
    }
    if (!refused.isEmpty()) {
        const auto title = displayTitle(item);
        if (MenuActionExecutor::shared().askRetryAsAdministrator(title))
            asRoot(refused);
        else if (!failure)
            throw MenuActionError(MenuActionError::Cancelled);
    }
    if (failure)
        std::rethrow_exception(failure);
}

void forEachAsRoot(const QStringList& paths, const std::function<void(const QString&)>& step)
{
    std::exception_ptr failure;
    for (const auto& path : paths) {
        try {
            step(path);
        } catch (...) {
            if (isHelperMissing(std::current_exception()))
                throw;
            failure = std::current_exception();
        }
    }
    if (failure)
        std::rethrow_exception(failure);
}
