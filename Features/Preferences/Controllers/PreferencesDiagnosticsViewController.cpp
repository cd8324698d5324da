#include "Features/Preferences/Controllers/PreferencesDiagnosticsViewController.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/Preferences.h"
#include "Core/IPC/HelperInstaller.h"
#include "Core/IPC/HelperVersion.h"
#include "Core/IPC/XPCConnectionManager.h"
#include "Core/UI/FormControls.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/ZipArchive.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/OwnProgram.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/KeptKeys.h"
#include "Platform/Desktop/Windows/StrayClicks.h"

#include <QPushButton>
#include <QSysInfo>

using Pane = PreferencesDiagnosticsViewController;

namespace {

QString timeStamp() { return QDateTime::currentDateTime().toString("yyyyMMdd-HHmmss"); }

void writeSystemInfo()
{
    const auto setting
        = [](const char* key) { return Bundle::main().setting(key).value_or(QString("?")); };
    const QStringList lines {
        "Tevolta Pro 诊断信息",
        "导出时间: " + timeStamp(),
        "App 版本: " + setting("CFBundleShortVersionString") + " (build "
            + setting("CFBundleVersion") + ')',
        "系统: " + QSysInfo::prettyProductName() + " (" + QSysInfo::kernelType() + ' '
            + QSysInfo::kernelVersion() + ')',
    };
    try {
        replaceOwnFile(AppPaths::logsDirectory() + "/system-info.txt", lines.join('\n').toUtf8());
    } catch (const FileError& error) {
        Log::warning("[Preferences] ", error);
    }
}

}

void PreferencesDiagnosticsViewController::setupUI()
{
    m_helperStatus = new Label({}, 12);
    addRow(20, 15, { makeTitle(localized("Root 权限")), m_helperStatus });
    addText(6,
        localized(
            "需要 Root 权限的脚本和操作由 Root "
            "权限助手执行。第一次用到时会自动安装或更新，需要输入管理员密码。执行出错时，可以点"
            "下面的按钮重新安装。"));
    m_reinstall = makeButton(localized("重新安装"));
    connect(m_reinstall, &QPushButton::clicked, this, &Pane::reinstallHelper);
    addRow(12, 0, { m_reinstall });

    addSeparator();
    add(15, makeTitle(localized("诊断")));
    m_logLevel = new ChoiceBox;
    m_logLevel->addItems({ "OFF", "ERROR", "WARNING", "INFO", "DEBUG", "VERBOSE" });
    m_logLevel->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    connect(m_logLevel, &QComboBox::activated, this, &Pane::logLevelChosen);
    auto* label = new Label(localized("日志等级："));
    label->setBuddy(m_logLevel);
    addRow(12, 8, { label, m_logLevel });

    auto* showLogs = makeButton(localized("打开日志文件夹"));
    StrayClicks::pressOnce(*showLogs);
    connect(showLogs, &QPushButton::clicked, this, [this] {
        const auto folder = AppPaths::logsDirectory();
        if (!Workspace::shared().open(folder))
            Alert::tell(view(), localized("无法打开「%@」", "Logs"), folder, Alert::Style::Warning);
    });
    m_exportLogs = makeButton(localized("导出诊断日志"));
    connect(m_exportLogs, &QPushButton::clicked, this, &Pane::chooseArchive);
    addRow(12, 10, { showLogs, m_exportLogs });
}

void PreferencesDiagnosticsViewController::loadSettings()
{
    m_logLevel->setCurrentIndex(int(Preferences::logLevel.value()));
}

void PreferencesDiagnosticsViewController::viewWillAppear() { updateRootPermissionStatus(); }

void PreferencesDiagnosticsViewController::updateRootPermissionStatus()
{
    const auto show = [this](const QString& text, SystemColor color) {
        m_helperStatus->setText(text);
        m_helperStatus->setTextColor(color);
        m_reinstall->setAccessibleDescription(localized("Root 权限") + ": " + text);
    };
    if (!HelperVersion::isInstalled())
        return show(localized("未安装"), SystemColor::SecondaryLabel);
    const auto installed = HelperVersion::installedVersion();
    const auto bundled = HelperVersion::bundledVersion();
    if (installed && bundled && HelperVersion::needsUpdate()) {
        // Two builds of one version would look the same.
        const auto withBuild = [&](const QString& version, const std::optional<QString>& build) {
            return installed == bundled && build ? version + " (" + *build + ')' : version;
        };
        return show(localized("已安装 v%@，有新版本 v%@",
                        withBuild(*installed, HelperVersion::installedBuild()),
                        withBuild(*bundled, HelperVersion::bundledBuild())),
            SystemColor::SecondaryLabel);
    }
    show(localized("正在检查…"), SystemColor::SecondaryLabel);
    enum class Service { Works, Fails, IsForOthers };
    const auto service = [] {
        return HelperVersion::servesThisProgram() ? Service::Works
            : HelperVersion::isForOthersOnly()    ? Service::IsForOthers
                                                  : Service::Fails;
    };
    inBackground(this, service, [=](const Outcome<Service>& found) {
        if (isOwnProgramReplaced())
            show(localized("重新打开 Tevolta Pro 后可用"), SystemColor::Orange);
        else if (found.value() == Service::IsForOthers)
            show(localized("未安装"), SystemColor::SecondaryLabel);
        else if (found.value() == Service::Fails)
            show(localized("无法使用，请重新安装"), SystemColor::Orange);
        else
            show(installed ? localized("✓ 正常 (v%@)", *installed) : localized("✓ 正常"),
                SystemColor::Green);
    });
}

void PreferencesDiagnosticsViewController::reinstallHelper()
{
    setEnabledKeepingKeys(*m_reinstall, false);
    const auto install = [] {
        HelperInstaller::install();
        XPCConnectionManager::shared().invalidateAllConnections();
        if (!HelperVersion::servesThisProgram())
            throw AppError(
                "Preferences", 1, localized("Root 权限助手已安装，但没有响应，或不接受这份程序。"));
    };
    inBackground(this, install, std::bind_front(&Pane::finishReinstallation, this));
}

void PreferencesDiagnosticsViewController::finishReinstallation(const Outcome<void>& outcome)
{
    setEnabledKeepingKeys(*m_reinstall, true);
    updateRootPermissionStatus();
    if (outcome) {
        const Alert message {
            .message = localized("安装完成"),
            .detail = localized("需要管理员权限的脚本和操作现在可以正常执行了。"),
            .buttons = { localized("好") },
        };
        message.ask(view());
        return;
    }
    const auto error = errorAs<HelperInstaller::InstallError>(outcome.error());
    if (!error || error->reason == HelperInstaller::InstallError::Failed)
        HelperInstaller::presentInstallFailure(
            error ? error->message : outcome.errorText(), view());
}

void PreferencesDiagnosticsViewController::logLevelChosen(int index)
{
    Preferences::logLevel.setValue(LogLevel(index));
    Log::setLevels(mask(Preferences::logLevel.value()));
}

void PreferencesDiagnosticsViewController::chooseArchive()
{
    FilePanel {
        .kind = FilePanel::Kind::SaveFile,
        .allowedTypes = { "zip" },
        .nameFieldValue = "Tevolta-Pro-Logs-" + timeStamp() + ".zip",
    }
        .choose(view(), [this](const QStringList& paths) {
            if (!paths.isEmpty())
                exportLogs(paths.first());
        });
}

void PreferencesDiagnosticsViewController::exportLogs(const QString& archive)
{
    setEnabledKeepingKeys(*m_exportLogs, false);
    m_exportLogs->setText(localized("正在导出…"));
    const auto pack = [archive] {
        writeSystemInfo();
        ZipArchive::packFolderInUse(archive, AppPaths::logsDirectory());
    };
    inBackground(this, pack, std::bind_front(&Pane::finishExport, this, archive));
}

void PreferencesDiagnosticsViewController::finishExport(
    const QString& archive, const Outcome<void>& outcome)
{
    setEnabledKeepingKeys(*m_exportLogs, true);
    m_exportLogs->setText(localized("导出诊断日志"));
    if (outcome)
        return Workspace::shared().reveal({ archive });
    Log::error("[Preferences] Logs not exported: ", outcome.error());
    const Alert message {
        .message = localized("导出失败"),
        .detail = localized("无法打包日志文件，请重试。") + "\n\n" + outcome.errorText(),
        .style = Alert::Style::Warning,
    };
    message.ask(view());
}
