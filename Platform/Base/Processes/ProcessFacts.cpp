#include "Platform/Base/Processes/ProcessFacts.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Session/SystemInformation.h"

#include <algorithm>
#include <fcntl.h>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <sys/stat.h>
#include <unistd.h>

namespace {

QByteArray readFile(qint64 process, const char* name)
{
    QFile file(QStringLiteral("/proc/%1/%2").arg(process).arg(name));
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

/// From its state on; what stands before is its number and its name.
QByteArrayList statusFields(qint64 process)
{
    const auto text = readFile(process, "stat");
    // The program's name stands in brackets and may hold anything.
    return text.mid(text.lastIndexOf(')') + 2).split(' ');
}

}

QList<qint64> ProcessFacts::all()
{
    QList<qint64> processes;
    for (const auto& name : QDir("/proc").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        bool isProcess = false;
        const auto process = name.toLongLong(&isProcess);
        if (isProcess)
            processes.append(process);
    }
    return processes;
}

QList<qint64> ProcessFacts::ofThisUser()
{
    auto processes = all();
    processes.removeIf([](qint64 process) {
        return QFileInfo(QStringLiteral("/proc/%1").arg(process)).ownerId() != geteuid();
    });
    return processes;
}

qint64 ProcessFacts::parent(qint64 process) { return statusFields(process).value(1).toLongLong(); }

bool ProcessFacts::isOfRoot(qint64 process)
{
    const QFileInfo facts(QStringLiteral("/proc/%1").arg(process));
    return facts.exists() && facts.ownerId() == 0;
}

QString ProcessFacts::executable(qint64 process)
{
    auto path = QFile::symLinkTarget(QStringLiteral("/proc/%1/exe").arg(process));
    const QString replaced = " (deleted)";
    if (path.endsWith(replaced))
        path.chop(replaced.size());
    return path;
}

QStringList ProcessFacts::commandLine(qint64 process)
{
    auto text = readFile(process, "cmdline");
    if (text.endsWith('\0'))
        text.chop(1);
    QStringList words;
    for (const auto& word : text.split('\0'))
        words.append(pathText(word));
    return words;
}

QStringList ProcessFacts::libraries(qint64 process)
{
    QStringList files;
    for (const auto& line : readFile(process, "maps").split('\n')) {
        if (const auto start = line.indexOf('/'); start >= 0 && line.contains(".so"))
            files.append(pathText(line.mid(start)));
    }
    files.removeDuplicates();
    return files;
}

bool ProcessFacts::isWritingFile(qint64 process)
{
    const auto folder = QStringLiteral("/proc/%1/").arg(process);
    const auto files = QDir(folder + "fd").entryList(QDir::AllEntries | QDir::System);
    return std::ranges::any_of(files, [&](const QString& number) {
        static const QByteArray label = "flags:";
        const auto facts = readFile(process, QFile::encodeName("fdinfo/" + number).constData());
        const auto start = facts.indexOf(label);
        if (start < 0 || number.toInt() <= STDERR_FILENO)
            return false;
        const auto flags
            = facts.mid(start + label.size()).split('\n').first().trimmed().toInt(nullptr, 8);
        struct stat info;
        return (flags & (O_ACCMODE | O_APPEND)) == O_WRONLY
            && stat(QFile::encodeName(folder + "fd/" + number).constData(), &info) == 0
            && S_ISREG(info.st_mode);
    });
}

QByteArray ProcessFacts::variable(qint64 process, const QByteArray& name)
{
    for (const auto& entry : readFile(process, "environ").split('\0')) {
        if (entry.startsWith(name + '='))
            return entry.mid(name.size() + 1);
    }
    return {};
}

QMap<QString, QString> ProcessFacts::environment(qint64 process)
{
    QMap<QString, QString> variables;
    for (const auto& entry : readFile(process, "environ").split('\0')) {
        if (const auto end = entry.indexOf('='); end > 0)
            variables.insert(pathText(entry.left(end)), pathText(entry.mid(end + 1)));
    }
    return variables;
}

bool ProcessFacts::isInOtherSession(qint64 process)
{
    constexpr auto busVariable = "DBUS_SESSION_BUS_ADDRESS";
    // The bus itself adds its number to the address.
    const auto place = [](const QByteArray& address) { return address.split(',').first(); };
    const auto other = place(variable(process, busVariable));
    const auto own = place(qgetenv(busVariable));
    return !other.isEmpty() && !own.isEmpty() && other != own;
}

bool ProcessFacts::hasEnded(qint64 process) { return statusFields(process).first() == "Z"; }

bool ProcessFacts::isWaiting(qint64 process) { return statusFields(process).first() == "S"; }

std::optional<double> ProcessFacts::startTime(qint64 process)
{
    const auto fields = statusFields(process);
    constexpr auto startTimeField = 19;
    if (fields.size() <= startTimeField)
        return std::nullopt;
    return fields[startTimeField].toDouble() / double(sysconf(_SC_CLK_TCK));
}

QDateTime ProcessFacts::dateOf(double secondsSinceStart)
{
    const auto age = SystemInformation::uptime() - secondsSinceStart;
    return QDateTime::currentDateTimeUtc().addMSecs(-qint64(age * 1000));
}
