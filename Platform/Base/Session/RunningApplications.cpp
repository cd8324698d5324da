#include "Platform/Base/Session/RunningApplications.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Bundle.h"

#include <QDir>
#include <QFileInfo>
#include <QProcess>
#include <unistd.h>

namespace {

constexpr auto containerVariable = "TEVOLTA_CONTAINER";

/// The value that the process was started with.
QByteArray variable(const QString& process, const QByteArray& name)
{
    QFile environment(process + "/environ");
    if (!environment.open(QIODevice::ReadOnly))
        return {};
    for (const auto& entry : environment.readAll().split('\0')) {
        if (entry.startsWith(name + '='))
            return entry.mid(name.size() + 1);
    }
    return {};
}

/// The program of the process, also when its file has been replaced since.
QString program(const QString& process)
{
    auto path = QFile::symLinkTarget(process + "/exe");
    const QString replaced = " (deleted)";
    if (path.endsWith(replaced))
        path.chop(replaced.size());
    return path;
}

class SystemApplications : public RunningApplications {
public:
    QList<qint64> processes(const QString& bundleIdentifier) const override
    {
        QList<qint64> found;
        const auto ownContainer = qgetenv(containerVariable);
        for (const auto& entry : QDir("/proc").entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
            bool isProcess = false;
            const auto id = entry.fileName().toLongLong(&isProcess);
            if (!isProcess || entry.ownerId() != geteuid())
                continue;
            // Small programs of a bundle lie elsewhere and don't count.
            const auto folder = program(entry.filePath()).section('/', 0, -2);
            if (!folder.endsWith("/Contents/Linux"))
                continue;
            const Bundle bundle(folder.section('/', 0, -2));
            if (bundle.identifier() == bundleIdentifier
                && variable(entry.filePath(), containerVariable) == ownContainer)
                found.append(id);
        }
        return found;
    }

    void open(const QString& bundleFolder) override
    {
        const Bundle bundle(bundleFolder + "/Contents");
        const auto name = bundle.setting("CFBundleExecutable").value_or(QString());
        QProcess application;
        application.setProgram(bundle.path() + "/Linux/" + name);
        application.setStandardInputFile(QProcess::nullDevice());
        application.setStandardOutputFile(QProcess::nullDevice());
        application.setStandardErrorFile(QProcess::nullDevice());
        // Detached, it leads a session of its own and leaves its exit status to the system.
        if (!application.startDetached())
            throw AppError("RunningApplications", 1,
                "Can't start " + application.program() + ": " + application.errorString());
    }
};

}

RunningApplications& RunningApplications::real()
{
    static auto* applications = new SystemApplications;
    return *applications;
}
