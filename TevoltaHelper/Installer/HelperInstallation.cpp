#include "TevoltaHelper/Installer/HelperInstallation.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RootOwned.h"
#include "Platform/Base/Files/SystemFolders.h"
#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Values/EmbeddedPropertyList.h"
#include "TevoltaHelper/Installer/HelperKeeper.h"
#include "TevoltaHelper/Protocol/HelperService.h"
#include "TevoltaHelper/Protocol/PermittedClients.h"

#include <QFileInfo>
#include <unistd.h>

namespace {

AppError failure(const QString& text) { return AppError("install-helper", 1, text); }

void installFile(const QString& path, const QByteArray& contents, int mode)
{
    Files::makeFolder(QFileInfo(path).path());
    // Renamed into place: a program that runs can't be written to.
    Files::replaceContents(path, contents, mode);
    Files::setPermissions(path, mode);
}

/// Who asked for the installation.
quint32 callingUser()
{
    bool isNumber = false;
    const auto user = qEnvironmentVariable("PKEXEC_UID").toUInt(&isNumber);
    return isNumber ? user : ::getuid();
}

QByteArray systemdUnit()
{
    return QStringLiteral(R"([Unit]
Description=Tevolta Pro privileged helper
StartLimitIntervalSec=0

[Service]
ExecStart=%1
Restart=always
RestartSec=1
KillMode=process
OOMPolicy=continue
Environment=LANG=C.UTF-8
StandardOutput=append:%2
StandardError=inherit

[Install]
WantedBy=multi-user.target
)")
        .arg(HelperService::installedPath(), HelperService::logPath())
        .toUtf8();
}

void systemctl(const QStringList& arguments)
{
    const auto result = runProcessSync("/usr/bin/systemctl", arguments);
    if (result.exitCode != 0)
        throw failure("systemctl " + arguments.join(' ') + ": " + result.output.value_or(""));
}

}

HelperInstallation::HelperInstallation(QString programs)
    : m_programs(std::move(programs))
    , m_contents(QFileInfo(m_programs + "/../..").canonicalFilePath())
    , m_application(m_contents + "/Linux/Tevolta_Pro")
{
}

void HelperInstallation::run()
{
    checkBundle();
    // They may have work running.
    if (servesOthers())
        return permitClient();
    // Without this list nothing counts as installed. It returns when all the rest is in place.
    if (Files::isTaken(HelperService::launchdListPath()))
        Files::remove(HelperService::launchdListPath());
    installProgram();
    permitClient();
    startJob();
    installLaunchdList();
}

void HelperInstallation::checkBundle() const
{
    for (const auto& path :
        { m_programs + '/' + HelperService::name, m_application, m_contents + "/Info.plist" }) {
        if (!isRootOwned(path))
            throw failure("Ordinary users can change " + path);
    }
    const auto information = EmbeddedPropertyList::read(
        m_programs + '/' + HelperService::name, EmbeddedPropertyList::information);
    const auto clients
        = information ? (*information)["SMAuthorizedClients"].textList() : std::nullopt;
    if (!clients || !clients->contains(Bundle(m_contents).identifier()))
        throw failure("The helper doesn't belong to this application");
}

bool HelperInstallation::servesOthers() const
{
    const auto clients = PermittedClients::stored();
    if (!clients || clients->application != m_application || clients->permits(callingUser()))
        return false;
    try {
        const MessageSocket answering = MessageSocket::connectTo(HelperService::socketPath());
        return Files::exists(HelperService::launchdListPath())
            && Files::contents(HelperService::installedPath())
            == Files::contents(m_programs + '/' + HelperService::name);
    } catch (const AppError&) {
        return false;
    }
}

void HelperInstallation::installProgram() const
{
    installFile(HelperService::installedPath(),
        Files::contents(m_programs + '/' + HelperService::name), 0755);
}

void HelperInstallation::permitClient() const
{
    auto clients = PermittedClients::stored().value_or(PermittedClients());
    clients.application = m_application;
    clients.permit(callingUser());
    clients.store();
}

void HelperInstallation::startJob() const
{
    // It names files in folders that only their owners may open, and systemd would let everybody
    // read it.
    Files::makeFolder(SystemFolders::logs());
    Files::appendContents(HelperService::logPath(), {});
    Files::setPermissions(HelperService::logPath(), 0600);
    installFile(SystemFolders::systemdUnits() + '/' + HelperService::name + ".service",
        systemdUnit(), 0644);
    HelperKeeper::endRunning();
    // The program systemctl may be there without the service manager.
    if (SystemFolders::areGenuine() && Files::isFolder("/run/systemd/system")) {
        systemctl({ "daemon-reload" });
        systemctl({ "enable", HelperService::name + ".service" });
        systemctl({ "restart", HelperService::name + ".service" });
    } else {
        HelperKeeper::leaveBehind();
    }
}

void HelperInstallation::installLaunchdList() const
{
    const auto list = EmbeddedPropertyList::bytes(
        HelperService::installedPath(), EmbeddedPropertyList::launchd);
    if (!list)
        throw failure("The helper carries no description of its job");
    installFile(HelperService::launchdListPath(), *list, 0644);
}
