#include "Platform/Base/Processes/Administrator.h"

#include "Platform/Base/Files/RootOwned.h"
#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Queues/Answer.h"

#include <QFileInfo>
#include <QStandardPaths>
#include <unistd.h>

namespace {

constexpr int questionDismissed = 126;
constexpr int notAuthorized = 127;

ChildProcess::Result runToEnd(const QString& program, const QStringList& arguments)
{
    ChildProcess::Options options;
    options.program = program;
    options.arguments = arguments;
    // pkexec gives up before it asks when it finds an unusual shell or language.
    options.environment = QMap<QString, QString> {
        { "PATH", "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin" },
        { "LANG", "C.UTF-8" },
    };
    Answer<ChildProcess::Result> end;
    ChildProcess::start(
        std::move(options), [end](const ChildProcess::Result& result) { end.give(result); });
    return end.wait();
}

class RealAdministrator : public Administrator {
public:
    Answer run(const QString& path, const QStringList& arguments) override
    {
        // Without links, so that what was judged is what runs.
        const auto program = QFileInfo(path).canonicalFilePath();
        if (!isRootOwned(program))
            return { Answer::UnsafeProgram };
        try {
            // Without a system bus pkexec fails, also for root.
            return ::getuid() == 0 ? ran(runToEnd(program, arguments)) : ask(program, arguments);
        } catch (const AppError& error) {
            return { Answer::Ran, -1, error.text() };
        }
    }

private:
    static Answer ask(const QString& program, const QStringList& arguments)
    {
        const auto pkexec = QStandardPaths::findExecutable("pkexec");
        if (pkexec.isEmpty())
            return { Answer::CannotAsk };
        // Where nobody shows its question, it would ask in the terminal that this program was
        // started from, and be stopped there.
        const auto result
            = runToEnd(pkexec, QStringList { "--disable-internal-agent", program } + arguments);
        switch (result.exitCode) {
        case questionDismissed: return { Answer::Dismissed };
        case notAuthorized:
            return { result.errors.contains("No authentication agent") ? Answer::NobodyAsks
                                                                       : Answer::Refused };
        default: return ran(result);
        }
    }

    static Answer ran(const ChildProcess::Result& result)
    {
        return { Answer::Ran, result.exitCode, QString::fromUtf8(result.errors).trimmed() };
    }
};

}

Administrator& Administrator::real()
{
    static auto* administrator = new RealAdministrator;
    return *administrator;
}
