#include "Tests/Helper/HelperFixture.h"

#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/SystemFolders.h"
#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Processes/PeerProcess.h"
#include "Platform/Base/Values/Cbor.h"
#include "Platform/Base/Values/Json.h"
#include "TevoltaHelper/Installer/HelperKeeper.h"
#include "TevoltaHelper/Protocol/HelperService.h"

#include <csignal>
#include <QCoreApplication>
#include <QDir>
#include <sys/stat.h>

namespace {

constexpr auto variable = "TEVOLTA_SYSTEM_ROOT";

QString builtPrograms()
{
    return qEnvironmentVariable("TEVOLTA_BUNDLE") + "/Library/LaunchServices/";
}

}

QString HelperFixture::obstacle()
{
    if (::geteuid() != 0)
        return "needs root";
    QProcess other;
    other.start(
        "setpriv", { "--reuid", "4242", "--regid", "4242", "--clear-groups", "sleep", "60" });
    other.waitForStarted();
    // The program is in place when the new user is.
    bool isVisible = false;
    struct stat status { };
    const auto folder = QByteArray("/proc/") + QByteArray::number(other.processId());
    while (other.state() == QProcess::Running && status.st_uid != 4242)
        ::stat(folder.constData(), &status);
    isVisible = PeerProcess::find(pid_t(other.processId())).has_value();
    other.kill();
    other.waitForFinished();
    return isVisible ? QString() : "needs the capability SYS_PTRACE";
}

HelperFixture::HelperFixture()
{
    // Short, since the path of a socket has little room, and open to other users.
    char root[] = "/tmp/tevolta-XXXXXX";
    m_root = ::mkdtemp(root);
    ::chmod(root, 0755);
    qputenv(variable, root);

    const auto contents = path("Tevolta Pro.app/Contents");
    Files::makeFolder(contents + "/Linux");
    Files::makeFolder(contents + "/Library/LaunchServices");
    Files::makeFolder(SystemFolders::runtime());
    copy(qEnvironmentVariable("TEVOLTA_BUNDLE") + "/Info.plist", contents + "/Info.plist");
    copy(QCoreApplication::applicationDirPath() + "/HelperClient", application());
    for (const auto& program : { HelperService::name, QStringLiteral("install-helper") })
        copy(builtPrograms() + program, contents + "/Library/LaunchServices/" + program);
    // Before the first client looks for it.
    m_administrator = std::thread(
        [this, listener = MessageListener(SystemFolders::runtime() + "/administrator.sock")] {
            playAdministrator(listener);
        });
}

HelperFixture::~HelperFixture()
{
    // An empty question ends the administrator.
    MessageSocket::connectTo(SystemFolders::runtime() + "/administrator.sock").send({});
    m_administrator.join();
    HelperKeeper::endRunning();
    qunsetenv(variable);
    QDir(m_root).removeRecursively();
}

QString HelperFixture::bundledHelper() const
{
    return path("Tevolta Pro.app/Contents/Library/LaunchServices/") + HelperService::name;
}

QString HelperFixture::folderOf(uint user) const
{
    const auto folder = path("user-" + QString::number(user));
    Files::makeFolder(folder);
    changeOwner(folder, user, user);
    return folder;
}

void HelperFixture::setAdministratorAnswer(std::optional<Administrator::Answer::Kind> answer)
{
    std::scoped_lock lock(m_mutex);
    m_administratorAnswer = answer;
}

Administrator::Answer HelperFixture::install(uint user) const
{
    QProcess installer;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("PKEXEC_UID", QString::number(user));
    installer.setProcessEnvironment(environment);
    installer.start(QFileInfo(bundledHelper()).path() + "/install-helper", QStringList());
    installer.waitForFinished(-1);
    return { Administrator::Answer::Ran, installer.exitCode(),
        QString::fromUtf8(installer.readAllStandardError()).trimmed() };
}

void HelperFixture::setBundledBuild(const QByteArray& build)
{
    auto program = Files::contents(bundledHelper());
    const QByteArray key("<key>CFBundleVersion</key>\n\t<string>");
    const auto place = program.indexOf(key) + key.size();
    Q_ASSERT(place > key.size() && build.size() == m_build.size());
    program.replace(place, build.size(), build);
    Files::replaceContents(bundledHelper(), program);
    m_build = build;
}

QList<int> HelperFixture::helperProcesses() const
{
    QList<int> processes;
    const auto program = FileIdentity::of(HelperService::installedPath());
    for (const auto& name : QDir("/proc").entryList(QDir::Dirs)) {
        bool isNumber = false;
        const auto number = name.toInt(&isNumber);
        if (isNumber && program && FileIdentity::of("/proc/" + name + "/exe") == program)
            processes.append(number);
    }
    return processes;
}

QString HelperFixture::log() const
{
    return QString::fromUtf8(Files::contents(HelperService::logPath()));
}

std::unique_ptr<QProcess> HelperFixture::start(
    uint user, const QStringList& arguments, const QString& program) const
{
    const auto id = QString::number(user);
    auto client = std::make_unique<QProcess>();
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("TEVOLTA_CONTAINER", folderOf(user) + "/container");
    client->setProcessEnvironment(environment);
    client->setWorkingDirectory("/");
    client->setProcessChannelMode(QProcess::ForwardedErrorChannel);
    client->start("setpriv",
        QStringList { "--reuid", id, "--regid", id, "--clear-groups",
            program.isEmpty() ? application() : program }
            + arguments);
    client->waitForStarted();
    return client;
}

QList<Value> HelperFixture::answers(QProcess& client)
{
    client.waitForFinished(120'000);
    QMap<qint64, Value> answers;
    for (const auto& line : client.readAllStandardOutput().split('\n')) {
        if (line.isEmpty())
            continue;
        const auto answer = Json::parse(line);
        answers.insert(answer["call"].integer().value_or(-1), answer);
    }
    return answers.values();
}

void HelperFixture::copy(const QString& source, const QString& destination) const
{
    Files::copy(source, destination);
    Files::setPermissions(destination, 0755);
}

void HelperFixture::playAdministrator(const MessageListener& listener)
{
    while (true) {
        auto question = listener.accept();
        const auto program = question.receive();
        if (!program || program->isEmpty())
            return;
        ++m_questions;
        const auto prepared = [this] {
            std::scoped_lock lock(m_mutex);
            return m_administratorAnswer;
        }();
        const auto answer
            = prepared ? Administrator::Answer { *prepared } : install(question.peer().user);
        question.send(Cbor::bytes(Value::dictionary({
            { "kind", int(answer.kind) },
            { "exitCode", answer.exitCode },
            { "errors", answer.errors },
        })));
    }
}
