#include "TevoltaHelper/Protocol/HelperService.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Processes/PeerProcess.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Helper/HelperFixture.h"
#include "Tests/Support/Patience.h"
#include "TevoltaHelper/Installer/HelperKeeper.h"
#include "TevoltaHelper/Protocol/PermittedClients.h"

#include <csignal>
#include <fcntl.h>
#include <QTest>
#include <sys/stat.h>

namespace {

constexpr uint user = 4242;
constexpr uint otherUser = 4343;

QString call(const char* selector, const Value::List& arguments)
{
    return Json::text(Value(Value::List { selector } + arguments));
}

QString existenceCall(const QString& path) { return call("fileExistsAtPath:reply:", { path }); }

QString shellCall(const QString& command)
{
    return call("launchAtPath:workingDirectory:arguments:environment:echoOutput:reply:",
        { "/bin/sh", nullptr, QStringList { "-c", command }, nullptr, true });
}

/// Has a call been answered with these values?
bool isReply(const Value& answer, const Value::List& values) { return answer["reply"] == values; }

/// Opens the pipe for writing once the helper reads at the other end; -1 when the client has ended
/// without that.
int openWhenRead(const QByteArray& pipe, QProcess& client)
{
    int writing = -1;
    while (writing < 0 && !client.waitForFinished(10))
        writing = ::open(pipe.constData(), O_WRONLY | O_NONBLOCK);
    return writing;
}

}

/// The application and its helper, each with its own rights, as on a machine of their own.
class HelperServiceTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        const auto obstacle = HelperFixture::obstacle();
        if (!obstacle.isEmpty())
            QSKIP(qPrintable(obstacle));
    }

    void installsOnceForCallsAtTheSameTime()
    {
        HelperFixture machine;
        const auto client = machine.start(
            user, { existenceCall("/"), existenceCall("/missing"), existenceCall("/etc") });
        const auto answers = HelperFixture::answers(*client);
        QCOMPARE(answers.size(), 3);
        QVERIFY(isReply(answers[0], { true }));
        QVERIFY(isReply(answers[1], { false }));
        QVERIFY(isReply(answers[2], { true }));
        QCOMPARE(machine.questions(), 1);
        // It names files of all users.
        QCOMPARE(Files::attributes(HelperService::logPath())->permissions, 0600);
        // Nothing is asked again while the helper is there.
        QCOMPARE(HelperFixture::answers(*machine.start(user, { existenceCall("/") })).size(), 1);
        QCOMPARE(machine.questions(), 1);
    }

    void aRefusalAnswersAllCallsAndShowsNothing()
    {
        HelperFixture machine;
        machine.setAdministratorAnswer(Administrator::Answer::Dismissed);
        const auto answers = HelperFixture::answers(
            *machine.start(user, { existenceCall("/"), existenceCall("/etc") }));
        QCOMPARE(answers.size(), 2);
        for (const auto& answer : answers)
            QCOMPARE(answer["error"], Value("没有获得管理员授权，操作已取消"));
        QCOMPARE(machine.questions(), 1);
        QVERIFY(machine.helperProcesses().isEmpty());
    }

    void isInstalledForEachUserAtTheFirstNeed()
    {
        HelperFixture machine;
        QCOMPARE(machine.install(user).exitCode, 0);
        QList<int> helper;
        QTRY_VERIFY((helper = machine.helperProcesses()).size() == 1);
        for (const auto caller : { user, otherUser, user }) {
            const auto client = machine.start(caller, { existenceCall("/") });
            QVERIFY(isReply(HelperFixture::answers(*client).value(0), { true }));
        }
        QCOMPARE(machine.questions(), 1);
        // It may be at work for the first one.
        QTRY_COMPARE(machine.helperProcesses(), helper);
    }

    void isInstalledAgainWhenNothingHasStartedIt()
    {
        HelperFixture machine;
        QCOMPARE(machine.install(user).exitCode, 0);
        HelperKeeper::endRunning();
        const auto client = machine.start(user, { existenceCall("/") });
        QVERIFY(isReply(HelperFixture::answers(*client).value(0), { true }));
        QCOMPARE(machine.questions(), 1);
    }

    void copiesForTheUserWhereOnlyRootMayWrite()
    {
        HelperFixture machine;
        Files::makeFolder(machine.path("protected"));
        Files::replaceContents(machine.folderOf(user) + "/a.txt", "text");
        const auto copy = call("copyItemsAtPaths:toDirectory:ownerUID:ownerGID:reply:",
            { QStringList { machine.folderOf(user) + "/a.txt" }, machine.path("protected"), user,
                user });
        const auto answers = HelperFixture::answers(*machine.start(user, { copy, "then", copy }));
        QCOMPARE(answers.size(), 2);
        QVERIFY(isReply(answers[0], { nullptr }));
        for (const auto* name : { "protected/a.txt", "protected/a 2.txt" })
            QCOMPARE(Files::attributes(machine.path(name))->owner, user);
    }

    void runsProgramsAsRootBesideQuickCalls()
    {
        HelperFixture machine;
        const auto answers = HelperFixture::answers(*machine.start(user,
            { shellCall("while ! test -e " + machine.path("go") + "; do sleep 0.1; done; id -u"),
                // Answered while the program waits for what this call makes.
                call("createSymbolicLinkAtPath:withDestinationPath:reply:",
                    { machine.path("go"), "/" }),
                Json::text(Value::dictionary({ { "script", "id -u" } })) }));
        QCOMPARE(answers.size(), 3);
        QVERIFY(isReply(answers[0], { 0, "0\n", "" }));
        QVERIFY(isReply(answers[2], { 0, "0\n" }));
    }

    void aLargeFolderHoldsNobodyUp_data()
    {
        QTest::addColumn<bool>("isOneOfSeveral");
        QTest::newRow("by itself") << false;
        QTest::newRow("one of several") << true;
    }
    void aLargeFolderHoldsNobodyUp()
    {
        QFETCH(bool, isOneOfSeveral);
        HelperFixture machine;
        const auto source = machine.path("source");
        Files::makeFolder(source);
        for (int number = 0; number < 5000; ++number)
            Files::createFile(source + '/' + QString::number(number), {});
        const auto other = machine.path("other");
        Files::makeFolder(other);
        const auto target = machine.path("target");
        Files::makeFolder(target);
        const auto copy = isOneOfSeveral
            ? call("copyItemsAtPaths:toDirectory:ownerUID:ownerGID:reply:",
                { QStringList { source }, target, nullptr, nullptr })
            : call("copyItemAtPath:toPath:modifyDate:ownerUID:ownerGID:reply:",
                { source, target + "/source", false, nullptr, nullptr });
        const auto client = machine.start(user,
            { copy, call("removeItemAtPath:reply:", { other }),
                existenceCall(target + "/source") });
        client->waitForFinished(120'000);
        const auto replies = client->readAllStandardOutput().trimmed().split('\n');
        QCOMPARE(replies.size(), 3);
        QCOMPARE(Json::parse(replies.last())["call"], Value(0));
        QVERIFY(Files::exists(target + "/source/0"));
        QVERIFY(!Files::exists(other));
    }

    void copiesAtTheSameTimeGetNamesOfTheirOwn()
    {
        HelperFixture machine;
        const auto source = machine.path("source");
        const auto target = machine.path("target");
        Files::makeFolder(source);
        Files::makeFolder(target);
        constexpr int count = 1000;
        for (int number = 0; number < count; ++number)
            Files::createFile(source + '/' + QString::number(number), {});
        const auto copy = call("copyItemsAtPaths:toDirectory:ownerUID:ownerGID:reply:",
            { QStringList { source }, target, nullptr, nullptr });
        const auto answers = HelperFixture::answers(*machine.start(user, { copy, copy }));
        QCOMPARE(answers.size(), 2);
        for (const auto& answer : answers)
            QVERIFY(isReply(answer, { nullptr }));
        for (const auto* name : { "/source", "/source 2" })
            QCOMPARE(Files::list(target + name).size(), count);
    }

    void largeContentsAndAbsentValues()
    {
        HelperFixture machine;
        constexpr qint64 size = 10'000'000;
        const auto file = machine.path("large");
        const auto answers = HelperFixture::answers(*machine.start(user,
            {
                call("writeDataAtPath:data:reply:",
                    { file, Value::dictionary({ { "bytes", size } }) }),
                call("readDataAtPath:reply:", { file }),
                call("readDataAtPath:reply:", { machine.path("missing") }),
                call("findFilesInDirectory:namePattern:typeFilter:maxDepth:limit:reply:",
                    { machine.path("run"), nullptr, "file", 0, 1 }),
            }));
        QCOMPARE(answers.size(), 4);
        QVERIFY(isReply(answers[0], { nullptr }));
        QVERIFY(isReply(answers[1], { Value::dictionary({ { "bytes", size } }), nullptr }));
        QVERIFY(answers[2]["reply"].list()->first().isNull());
        QCOMPARE(answers[2]["reply"].list()->last().list()->first(), Value("NSCocoaErrorDomain"));
        QCOMPARE(answers[3]["reply"].list()->first().list()->size(), 1);
    }

    void replacesOnlyALowerBuild()
    {
        HelperFixture machine;
        const auto connect = [&] {
            QCOMPARE(
                HelperFixture::answers(*machine.start(user, { existenceCall("/") })).size(), 1);
        };
        connect();
        const auto first = machine.helperProcesses();
        QCOMPARE(first.size(), 1);
        machine.setBundledBuild("10");
        connect();
        QCOMPARE(machine.helperProcesses(), first);

        machine.setBundledBuild("99");
        connect();
        QCOMPARE(machine.questions(), 2);
        const auto second = machine.helperProcesses();
        QCOMPARE(second.size(), 1);
        QVERIFY(second != first);
    }

    void aKilledHelperFailsItsCallsOnceAndComesBack()
    {
        HelperFixture machine;
        const auto pipe = machine.path("pipe").toUtf8();
        QCOMPARE(::mkfifo(pipe.constData(), 0600), 0);
        const auto client = machine.start(
            user, { shellCall("cat " + machine.path("pipe")), "then", existenceCall("/") });
        const int writing = openWhenRead(pipe, *client);
        QVERIFY2(writing >= 0, client->readAllStandardOutput().constData());
        ::kill(machine.helperProcesses().value(0), SIGKILL);
        const auto answers = HelperFixture::answers(*client);
        ::close(writing);
        QCOMPARE(answers.size(), 2);
        QVERIFY(answers[0]["error"].text().value_or("").contains("意外退出"));
        QVERIFY(isReply(answers[1], { true }));
    }

    void aKilledHelperLeavesNoPartOfACopy()
    {
        HelperFixture machine;
        const auto source = machine.path("source");
        const auto folder = machine.path("protected");
        const auto copy = folder + "/copy";
        Files::makeFolder(source);
        Files::makeFolder(folder);
        constexpr int count = 5000;
        for (int number = 0; number < count; ++number)
            Files::createFile(source + '/' + QString::number(number), {});
        const auto isComplete
            = [&] { return Files::isTaken(copy) && Files::list(copy).size() == count; };
        do {
            // A busy machine has let it finish before the end of the helper.
            if (isComplete())
                Files::remove(copy);
            const auto client = machine.start(user,
                { call("copyItemAtPath:toPath:modifyDate:ownerUID:ownerGID:reply:",
                    { source, copy, false, nullptr, nullptr }) });
            QTRY_VERIFY_WITH_TIMEOUT(!machine.helperProcesses().isEmpty(), patience);
            // Looking for it again would take longer than the copy.
            const auto helper = machine.helperProcesses().value(0);
            QTRY_VERIFY_WITH_TIMEOUT(!Files::list(folder).isEmpty(), patience);
            ::kill(helper, SIGKILL);
            QCOMPARE(HelperFixture::answers(*client).size(), 1);
        } while (isComplete());
        QTRY_COMPARE_WITH_TIMEOUT(Files::list(folder), QStringList(), patience);
    }

    /// The helper would refuse it until its user starts it again.
    void aReplacedProgramAsksToStartAgain()
    {
        HelperFixture machine;
        const auto pipe = machine.path("pipe").toUtf8();
        QCOMPARE(::mkfifo(pipe.constData(), 0600), 0);
        const auto client = machine.start(
            user, { shellCall("cat " + machine.path("pipe")), "then", existenceCall("/") });
        const int writing = openWhenRead(pipe, *client);
        QVERIFY2(writing >= 0, client->readAllStandardOutput().constData());
        const auto program = machine.application();
        Files::copy(program, program + ".new");
        // Linkers, too, move the old one away first.
        QCOMPARE(::rename(qPrintable(program), qPrintable(program + ".old")), 0);
        QCOMPARE(::rename(qPrintable(program + ".new"), qPrintable(program)), 0);
        ::kill(machine.helperProcesses().value(0), SIGKILL);
        const auto answers = HelperFixture::answers(*client);
        ::close(writing);
        QCOMPARE(answers.size(), 3);
        QCOMPARE(answers[0]["alert"], Value("已经安装了新版本"));
        QVERIFY(answers[2]["error"].text().value_or("").contains("请先重新打开"));
        // Neither asks an administrator for what can't help.
        QCOMPARE(machine.questions(), 1);
    }

    void tellsWhomItServes()
    {
        HelperFixture machine;
        QCOMPARE(machine.install(user).exitCode, 0);
        const auto copy = machine.folderOf(user) + "/copy";
        Files::copy(machine.application(), copy);
        const auto isServed = [&](uint caller, const QString& program) {
            const auto client = machine.start(caller, { "--trick", "status" }, program);
            client->waitForFinished(patience);
            return client->readAllStandardOutput().trimmed();
        };
        QCOMPARE(isServed(user, machine.application()), "true");
        QCOMPARE(isServed(otherUser, machine.application()), "false");
        QCOMPARE(isServed(user, copy), "false");
        // A deleted account had the same number.
        auto clients = PermittedClients::stored().value();
        clients.users[user] = "/home/earlier";
        clients.store();
        QCOMPARE(isServed(user, machine.application()), "false");
    }

    void installsNothingThatOrdinaryUsersCanChange()
    {
        HelperFixture machine;
        for (const auto& program : { machine.bundledHelper(), machine.application() }) {
            changeOwner(program, user, user);
            QCOMPARE(machine.install(user).errors, "Ordinary users can change " + program);
            changeOwner(program, 0, 0);
        }
        QVERIFY(machine.helperProcesses().isEmpty());
    }

    void trustsOnlyAHelperThatRunsAsRoot()
    {
        HelperFixture machine;
        QCOMPARE(machine.install(user).exitCode, 0);
        HelperKeeper::endRunning();
        changeOwner(machine.path("run"), otherUser, otherUser);
        const auto impostor = machine.start(otherUser, { "--trick", "helper" });
        QVERIFY(impostor->waitForReadyRead(patience));
        QCOMPARE(impostor->readAllStandardOutput(), "\"listening\"\n");

        machine.setAdministratorAnswer(Administrator::Answer::Dismissed);
        const auto answers = HelperFixture::answers(*machine.start(user, { existenceCall("/") }));
        QVERIFY(answers.value(0)["error"].text());
        QVERIFY(impostor->waitForFinished(patience));
        QCOMPARE(impostor->readAllStandardOutput(), "");
    }

    void refusedConnectionsDontFillTheDisk()
    {
        HelperFixture machine;
        QCOMPARE(machine.install(user).exitCode, 0);
        const QByteArray oldLines = QByteArray(99, 'x') + '\n';
        Files::replaceContents(HelperService::logPath(), oldLines.repeated(200'000));
        HelperKeeper::endRunning();
        QCOMPARE(machine.install(user).exitCode, 0);
        // It serves the application as soon as it listens.
        QCOMPARE(HelperFixture::answers(*machine.start(user, { existenceCall("/") })).size(), 1);
        for (int count = 0; count < 500; ++count) {
            auto connection = MessageSocket::connectTo(HelperService::socketPath());
            QVERIFY(!connection.receive());
        }
        QCOMPARE(machine.log().count("REJECTED"), 10);
        QVERIFY(machine.log().size() < 10'000'000);
    }

    void servesOnlyTheApplicationOfAPermittedUser_data()
    {
        QTest::addColumn<uint>("caller");
        QTest::addColumn<bool>("isCopy");
        QTest::addColumn<QString>("trick");
        QTest::addColumn<bool>("isServed");
        QTest::addColumn<QString>("logged");
        QTest::newRow("the application") << user << false << "" << true << "Connection accepted";
        QTest::newRow("another user") << otherUser << false << "" << false << "OSStatus=1\n";
        QTest::newRow("another program, a copy of the application")
            << user << true << "" << false << "OSStatus=13\n";
        QTest::newRow("a socket in the hands of another process")
            << user << false << "another process" << false << "OSStatus=13\n";
        QTest::newRow("a request from before the application was started")
            << user << true << "exec" << false << "OSStatus=71\n";
        QTest::newRow("an application that its user can change")
            << user << false << "owner" << false << "OSStatus=13\n";
        QTest::newRow("process numbers of its own")
            << user << false << "unshare" << false << "OSStatus=1\n";
    }
    void servesOnlyTheApplicationOfAPermittedUser()
    {
        QFETCH(uint, caller);
        QFETCH(bool, isCopy);
        QFETCH(QString, trick);
        QFETCH(bool, isServed);
        QFETCH(QString, logged);
        HelperFixture machine;
        QVERIFY(
            isReply(HelperFixture::answers(*machine.start(user, { existenceCall("/") })).value(0),
                { true }));
        machine.setAdministratorAnswer(Administrator::Answer::Dismissed);

        auto program = machine.application();
        if (isCopy) {
            program = machine.folderOf(caller) + "/copy";
            Files::copy(machine.application(), program);
        }
        QStringList arguments { existenceCall("/") };
        if (trick == "owner") {
            changeOwner(program, user, user);
        } else if (trick == "unshare") {
            const auto trial = machine.start(user, { "--user", "--pid", "--fork", "true" }, trick);
            trial->waitForFinished(patience);
            if (trial->exitCode() != 0)
                QSKIP("Users can't have process numbers of their own here");
            // The application itself would leave, since it can't see who answers.
            arguments = QStringList { "--user", "--pid", "--fork", program, "--trick", "wait" };
            program = trick;
        } else if (!trick.isEmpty()) {
            arguments = QStringList { "--trick", trick, machine.application() };
        }
        // The helper looks only after the program has become the application.
        const auto helper = machine.helperProcesses().value(0);
        if (trick == "exec")
            ::kill(helper, SIGSTOP);
        const auto client = machine.start(caller, arguments, program);
        if (trick == "exec") {
            const auto executable = QStringLiteral("/proc/%1/exe").arg(client->processId());
            QTRY_COMPARE(FileIdentity::of(executable), FileIdentity::of(machine.application()));
            ::kill(helper, SIGCONT);
        }

        const auto answers = HelperFixture::answers(*client);
        if (isServed)
            QVERIFY(isReply(answers.value(0), { true }));
        else
            QVERIFY(answers.isEmpty() || answers.value(0)["error"].text());
        QTRY_VERIFY(machine.log().contains(logged));
    }
};

QTEST_GUILESS_MAIN(HelperServiceTest)
#include "HelperServiceTest.moc"
