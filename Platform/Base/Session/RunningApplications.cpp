#include "Platform/Base/Session/RunningApplications.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Processes/ProcessFacts.h"

#include <algorithm>
#include <QCoreApplication>
#include <QProcess>
#include <QProcessEnvironment>

namespace {

constexpr auto containerVariable = "TEVOLTA_CONTAINER";

/// What the bus starts doesn't know the session's manager on every desktop. That one asks only who
/// knows it before it ends the session.
QProcessEnvironment sessionEnvironment()
{
    auto environment = QProcessEnvironment::systemEnvironment();
    constexpr auto manager = "SESSION_MANAGER";
    if (environment.contains(manager))
        return environment;
    for (const auto process : ProcessFacts::ofThisUser()) {
        const auto address = ProcessFacts::variable(process, manager);
        if (!address.isEmpty() && !ProcessFacts::isInOtherSession(process))
            environment.insert(manager, QString::fromLocal8Bit(address));
    }
    return environment;
}

class SystemApplications : public RunningApplications {
public:
    QList<qint64> processes(const QString& bundleIdentifier) const override
    {
        QList<qint64> found;
        const auto ownContainer = qgetenv(containerVariable);
        for (const auto process : ProcessFacts::ofThisUser()) {
            const auto bundle = Bundle::ofProgram(ProcessFacts::executable(process));
            if (bundle && bundle->identifier() == bundleIdentifier
                && ProcessFacts::variable(process, containerVariable) == ownContainer)
                found.append(process);
        }
        return found;
    }

    bool isInOtherSession(const QString& bundleIdentifier) const override
    {
        auto found = processes(bundleIdentifier);
        found.removeOne(QCoreApplication::applicationPid());
        return !found.isEmpty() && std::ranges::all_of(found, ProcessFacts::isInOtherSession);
    }

    void openInBackground(const QString& bundleFolder) override
    {
        QProcess application;
        application.setProgram(Bundle(bundleFolder + "/Contents").program());
        application.setArguments({ backgroundArgument });
        application.setProcessEnvironment(sessionEnvironment());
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
