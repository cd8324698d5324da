/*
 * Installs the privileged helper by running a bundled installer as administrator.
 * ensureInstalled() first finds out whether that is needed, then calls install(), which turns
 * every bad outcome into an InstallError. Failures are shown to the user before they are thrown
 * on, while a cancelled authorization is passed on silently.
 */
#include "Core/IPC/HelperInstaller.h"

#include "Core/IPC/HelperVersion.h"
#include "Core/IPC/RestartOffer.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/Administrator.h"
#include "Platform/Base/Processes/OwnProgram.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"

#include <QWidget>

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

void HelperInstaller::ensureInstalled()
{
    // When the program's files have been replaced, the checks are skipped: install() then refuses,
    // and presentInstallFailure() offers a restart instead of an error.
    if (!isOwnProgramReplaced()) {
        if (HelperVersion::needsUpdate()) {
            // The cheap look at the files comes first; servesThisProgram() may wait for seconds
            // and is asked only when the build is recent enough.
            Log::info("[HelperInstaller] Helper missing or outdated (installed build ",
                HelperVersion::installedBuild().value_or("none"), ", bundled ",
                HelperVersion::bundledBuild().value_or("?"), "), installing");
        } else if (HelperVersion::servesThisProgram()) {
            return;
        } else {
            // Without systemd nobody starts it again with the computer.
            Log::info("[HelperInstaller] Helper serves only others or doesn't run, installing it");
        }
    }
    try {
        install();
    } catch (const InstallError& error) {
        if (error.reason == InstallError::Failed)
            presentInstallFailure(error.message);
        throw;
    }
}

void HelperInstaller::install()
{
    using Answer = Administrator::Answer;
    // Always throws, so the code behind a call of it runs only when that check has passed.
    const auto fail
        = [](const QString& message) { throw InstallError(InstallError::Failed, message); };

    // It would serve the new program only.
    if (isOwnProgramReplaced())
        fail(localized("已经安装了新版本，请先重新打开 Tevolta Pro。"));
    const auto installer = Bundle::main().helperPrograms() + "/install-helper";
    const auto answer = Administrator::shared().run(installer);
    // These answers tell whether the installer ran at all. Only after Ran does the exit code below
    // say how it went.
    switch (answer.kind) {
    case Answer::Dismissed: throw InstallError(InstallError::Cancelled);
    case Answer::Refused: fail(localized("管理员授权失败。")); break;
    case Answer::CannotAsk: fail(localized("系统中没有 pkexec，无法请求管理员授权。")); break;
    case Answer::NobodyAsks:
        fail(localized("这个桌面没有询问管理员密码的程序。请安装一个 polkit 认证代理，例如 "
                       "policykit-1-gnome，然后重新登录。"));
        break;
    case Answer::UnsafeProgram:
        fail(localized("应用所在的文件夹可以被普通用户修改，因此不能安装 Root 权限助手。"
                       "请先把应用安装到系统文件夹。"));
        break;
    case Answer::Ran: break;
    }
    // What the installer wrote as errors becomes the message that the user reads.
    if (answer.exitCode != 0)
        fail(answer.errors);
    // An exit code of 0 isn't enough: both the helper and its launchd list must be in place.
    if (!HelperVersion::isInstalled())
        fail(localized("安装后找不到 Root 权限助手。"));
    Log::info("[HelperInstaller] Helper installed, build ",
        HelperVersion::installedBuild().value_or("?"));
}

void HelperInstaller::presentInstallFailure(const QString& message, QWidget* owner)
{
    if (isOwnProgramReplaced())
        return RestartOffer::show();
    // install() runs off the main thread, but a dialog belongs on it. The owner may be closed
    // before its turn comes; the QPointer is then null instead of dangling.
    MainQueue::post([message, owner = QPointer(owner)] {
        const Alert alert {
            .message = localized("Root 权限助手安装失败"),
            .detail = message,
            .style = Alert::Style::Critical,
            .buttons = { localized("好") },
        };
        alert.ask(owner);
    });
}
