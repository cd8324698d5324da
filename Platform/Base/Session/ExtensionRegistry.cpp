#include "Platform/Base/Session/ExtensionRegistry.h"

#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/ProcessHandle.h"
#include "Platform/Base/Processes/ShellWord.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Session/SessionService.h"

#include <algorithm>
#include <array>
#include <csignal>
#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>

namespace {

constexpr auto ending = ".service";
// The bus doesn't read files with another ending, so it doesn't start what they describe.
constexpr auto switchedOffEnding = ".service.off";

QString file(const QString& identifier, bool isInUse)
{
    return ExtensionRegistry::folder() + '/' + identifier + (isInUse ? ending : switchedOffEnding);
}

/// A text as a value of a service file.
QString escaped(QString text)
{
    return text.replace('\\', "\\\\")
        .replace('\n', "\\n")
        .replace('\t', "\\t")
        .replace('\r', "\\r");
}

QString unescaped(const QString& value)
{
    QString text;
    for (qsizetype i = 0; i < value.size(); ++i) {
        if (value[i] != '\\' || i + 1 == value.size()) {
            text += value[i];
            continue;
        }
        const auto mark = value[++i];
        text += mark == 'n' ? '\n' : mark == 't' ? '\t' : mark == 'r' ? '\r' : mark;
    }
    return text;
}

QString entry(const QString& contents, const QString& key)
{
    for (const auto& line : contents.split('\n')) {
        if (line.startsWith(key + '='))
            return unescaped(line.mid(key.size() + 1));
    }
    return {};
}

/// The bus outlives a session when the next one begins soon after, and so does what it has started.
bool isFromSessionInOtherLanguage(qint64 process)
{
    return std::ranges::any_of(
        std::array { "LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG" }, [process](const char* name) {
            return ProcessFacts::variable(process, name) != qgetenv(name);
        });
}

}

QString ExtensionRegistry::folder()
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation)
        + "/dbus-1/services";
}

QList<ExtensionRegistry::Registration> ExtensionRegistry::registrations()
{
    QList<Registration> registrations;
    for (const auto& file : QDir(folder()).entryInfoList(QDir::Files, QDir::Name)) {
        const bool isInUse = file.fileName().endsWith(ending);
        if (!isInUse && !file.fileName().endsWith(switchedOffEnding))
            continue;
        const auto bytes
            = Outcome<QByteArray>::of([&] { return Files::contents(file.filePath()); });
        // The bus can't read it either. An own one is written anew.
        if (!bytes)
            continue;
        const auto contents = QString::fromUtf8(bytes.value());
        const Registration found { entry(contents, "Name"), entry(contents, "X-Extension"), isInUse,
            file.lastModified() };
        // Services of other programs name no extension.
        if (!found.path.isEmpty() && file.fileName().startsWith(found.identifier + ending))
            registrations.append(found);
    }
    return registrations;
}

std::optional<ExtensionRegistry::Registration> ExtensionRegistry::registration(
    const QString& identifier)
{
    for (const auto& registration : registrations()) {
        if (registration.identifier == identifier)
            return registration;
    }
    return std::nullopt;
}

void ExtensionRegistry::add(const Bundle& extension)
{
    const auto contents = QString("[D-BUS Service]\nName=%1\nExec=%2\nX-Extension=%3\n")
                              .arg(extension.identifier(), escaped(shellWord(extension.program())),
                                  escaped(QFileInfo(extension.path()).path()));
    Files::makeFolder(folder());
    replaceOwnFile(file(extension.identifier(), true), contents.toUtf8());
    // The bus sees new files by itself, but not one that replaces another within a second.
    SessionService::reloadServiceFiles();
}

void ExtensionRegistry::setInUse(const Registration& registration, bool isInUse)
{
    if (registration.isInUse != isInUse)
        Files::move(file(registration.identifier, registration.isInUse),
            file(registration.identifier, isInUse));
}

void ExtensionRegistry::remove(const Registration& registration)
{
    Files::remove(file(registration.identifier, registration.isInUse));
}

void ExtensionRegistry::endRunning(const QString& identifier)
{
    const auto process = SessionService::process(identifier);
    if (!process)
        return;
    const auto handle = ProcessHandle::open(*process);
    if (!handle)
        return;
    // An extension that hangs would keep the name and with it all later calls.
    for (const int signal : { SIGTERM, SIGKILL }) {
        ProcessHandle::signal(handle, signal);
        if (ProcessHandle::hasEnded(handle, std::chrono::seconds(2)))
            break;
    }
}

void ExtensionRegistry::replaceOutdated(const Registration& registration)
{
    const auto process = SessionService::process(registration.identifier);
    if (!process)
        return;
    // The system adds " (deleted)" when the file was replaced.
    const auto running = QFile::symLinkTarget(QStringLiteral("/proc/%1/exe").arg(*process));
    const QFileInfo registered(Bundle(registration.path + "/Contents").program());
    if (running.isEmpty())
        return;
    if (running == registered.canonicalFilePath() && !isFromSessionInOtherLanguage(*process))
        return;
    endRunning(registration.identifier);
    if (registration.isInUse)
        SessionService::start(registration.identifier);
}
