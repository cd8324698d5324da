/*
 * Follows an update from the signed list of versions through download and installation to the
 * scheduled checks that announce it. A key pair made once for the whole run signs the items
 * through the sign-update script, and its public half is what the bundles, the list and the
 * updater check against. Installation is tried for real: a bundle made of shell scripts is
 * replaced by its own install-update helper, and running its program tells which build is in
 * place. The scheduling tests use a local server and a clock moved by hand, so hours pass at once.
 * The tests share one temporary folder and keep their files apart by name.
 */
#include "Core/Updates/Appcast.h"
#include "Core/Updates/UpdateArchive.h"
#include "Core/Updates/UpdateError.h"
#include "Core/Updates/UpdaterService.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/PropertyList.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/TestContainer.h"

#include <atomic>
#include <QProcess>
#include <QTest>

/// Updates from the list of versions to the exchanged bundle.
class UpdatesTest : public QObject {
    Q_OBJECT

    QTemporaryDir m_folder;
    // The raw public key as Base64. It is empty until initTestCase has run, and an empty key makes
    // the list throw.
    QString m_key;

    // Gives back standard output alone. A program that fails shows up through missing text in
    // whatever uses the result.
    static QByteArray run(const QString& program, const QStringList& arguments)
    {
        QProcess process;
        process.start(program, arguments);
        process.waitForFinished();
        return process.readAllStandardOutput();
    }

    /// A bundle whose program is a shell script that says its version.
    QString makeBundle(const QString& folder, const QString& build, const QString& identifier)
    {
        const auto contents = folder + "/Tevolta Pro.app/Contents";
        Files::makeFolder(contents + "/Linux");
        Files::makeFolder(contents + "/Library/LaunchServices");
        // The helper gets no key among its arguments; the bundle carries it here.
        const auto information = Value::dictionary({
            { "CFBundleIdentifier", identifier },
            { "CFBundleExecutable", "Program" },
            { "CFBundleVersion", build },
            { "TVLUpdateKey", m_key },
        });
        Files::replaceContents(
            contents + "/Info.plist", PropertyList::bytes(information, PropertyList::Form::Xml));
        // The script prints its build, so running it after an installation shows which bundle is
        // in place.
        Files::replaceContents(
            contents + "/Linux/Program", "#!/bin/sh\necho " + build.toUtf8() + '\n', 0755);
        // Each bundle has its own copy of the helper, since the test starts it from inside the
        // bundle to be replaced.
        Files::copy(Bundle::main().helperPrograms() + "/install-update",
            contents + "/Library/LaunchServices/install-update");
        return contents;
    }

    /// An archive and its item in the list.
    AppcastItem publish(const QString& name, const QString& build, const QString& signedBuild,
        const QString& identifier = "net.example.test")
    {
        const auto folder = m_folder.filePath(name);
        // The root helper would refuse a program that others can change.
        const auto contents = makeBundle(folder, build, identifier);
        // The archive takes over this mode. The installed program is later expected to have 0755,
        // so the group's right to write has to be gone by then.
        Files::setPermissions(contents + "/Linux/Program", 0775);
        const auto archive = m_folder.filePath(name + ".tar.gz");
        Archive::create(archive, folder + "/Tevolta Pro.app");
        // The item states signedBuild while the bundle inside states build. They differ in one
        // case, where the list promises 20 and the archive holds 11.
        const auto item = run(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Scripts/sign-update",
            { archive, "2.0", signedBuild, "http://example.com/a", m_folder.filePath("key.pem") });
        // The script prints a bare item, so the list is wrapped around it. Starting from build 1
        // makes each build used here count as newer, and the result is dereferenced without a
        // check.
        return *Appcast("<rss><channel>" + item + "</channel></rss>").update("1", m_key);
    }

    QByteArray offering(const QString& build) const
    {
        const auto file = m_folder.filePath("archive");
        // One byte will do as an archive, since the tests that use this list look at the offer and
        // do not install it.
        Files::replaceContents(file, "x");
        const auto item = run(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Scripts/sign-update",
            { file, "3.0", build, "https://example.com/a", m_folder.filePath("key.pem") });
        return "<rss><channel>" + item + "</channel></rss>";
    }

private Q_SLOTS:
    void initTestCase()
    {
        const auto key = m_folder.filePath("key.pem");
        run("openssl", { "genpkey", "-algorithm", "ed25519", "-out", key });
        // An Ed25519 public key in DER form is a fixed header of 12 bytes followed by the 32 bytes
        // of the key, so the last 32 are the key itself.
        m_key = Base64::text(
            run("openssl", { "pkey", "-in", key, "-pubout", "-outform", "DER" }).right(32));
    }

    void onlyTheRightArchiveIsInstalled_data()
    {
        QTest::addColumn<QString>("fault");
        QTest::addColumn<bool>("isInstalled");
        // The fault is also part of the folder and archive names, which keeps the rows apart in
        // the shared folder.
        QTest::newRow("signed and newer") << "" << true;
        QTest::newRow("one byte changed") << "byte" << false;
        QTest::newRow("signature of another item") << "signature" << false;
        QTest::newRow("older build") << "older" << false;
        QTest::newRow("another build inside") << "inside" << false;
        QTest::newRow("another program") << "identifier" << false;
        QTest::newRow("a link to the archive") << "link" << false;
    }

    void onlyTheRightArchiveIsInstalled()
    {
        QFETCH(QString, fault);
        QFETCH(bool, isInstalled);
        const auto running = m_folder.filePath("running" + fault);
        // In the "older" row build 30 is running and a correctly signed 20 is offered, so the
        // order of the builds is the one ground for refusal.
        const auto contents
            = makeBundle(running, fault == "older" ? "30" : "10", "net.example.test");
        const auto name = "new" + fault;
        // In the "inside" row the archive holds 11, which is newer than the running 10. It has to
        // be refused because the signed item says 20.
        auto item = publish(name, fault == "inside" ? "11" : "20", "20",
            fault == "identifier" ? "net.example.other" : "net.example.test");
        auto archive = m_folder.filePath(name + ".tar.gz");
        if (fault == "link") {
            const auto link = m_folder.filePath("link");
            // The link leads to the correct archive, so the refusal can come only from its being a
            // link.
            Files::makeLink(link, archive);
            archive = link;
        } else if (fault == "byte") {
            auto bytes = Files::contents(archive);
            // Flipping one bit in the middle keeps the size, so a comparison of lengths would not
            // notice it.
            bytes[bytes.size() / 2] = char(bytes[bytes.size() / 2] ^ 1);
            Files::replaceContents(archive, bytes);
        } else if (fault == "signature") {
            // This signature is valid and made with the same key, but for the archive of build 21.
            item.signature = publish("other", "21", "21").signature;
        }

        // What an installation that was killed has left.
        Files::makeFolder(running + "/.update-" + uniqueId() + "/unpacked");
        // Begins like the folder left behind but has no unique identifier after the prefix.
        // Clearing by prefix alone would delete it.
        const QString others = ".update-notifier";
        Files::makeFolder(running + '/' + others);
        const auto status = QProcess::execute(contents + "/Library/LaunchServices/install-update",
            { archive, item.update.version, item.update.build, item.signature });
        // A refusal has its own exit status, so a helper that crashed or could not start does not
        // pass for one.
        QCOMPARE(status, isInstalled ? 0 : SignedUpdate::refusalStatus);
        const auto program = run(contents + "/Linux/Program", {}).trimmed();
        // Installed gives 20. A refusal leaves the running build: 30 in the "older" row, 10 in the
        // others.
        QCOMPARE(program, isInstalled ? "20" : fault == "older" ? "30" : "10");
        QCOMPARE(Files::attributes(contents + "/Linux/Program")->permissions, 0755);
        // The leftover folder has to be gone after a refusal as well, and neither outcome may
        // leave a working folder of its own.
        QCOMPARE(Files::list(running), QStringList({ others, "Tevolta Pro.app" }));
    }

    void aFullDiskIsTold()
    {
        const TestContainer container;
        // A memory file system with a single inode spends it on its root folder, so no file can be
        // created there, whatever its size.
        const MemoryDisk disk("nr_inodes=1");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        // Has to come before the download, which then finds the full disk in the place of the
        // container's temporary folder.
        Files::makeLink(container.path("tmp"), disk.path());
        const HttpServer server([](const HttpServer::Request&) { return HttpServer::Answer(); });
        AppcastItem item;
        item.url = server.url("/update");
        item.update.length = 10'600'000;
        const Answer<QString> answer;
        const auto download = UpdateArchive::download(
            item, [](double) {}, [&](const auto& archive) { answer.give(archive.errorText()); });
        // The message gives the space needed in millions of bytes, in the user's number format:
        // 10,600,000 becomes 10.6.
        QVERIFY(answer.wait().contains(QLocale().toString(10.6)));
    }

    void theNewestSignedVersionIsOffered()
    {
        const auto item = [this](const QString& build, const QString& notes) {
            const auto file = m_folder.filePath("notes");
            Files::replaceContents(file, notes.toUtf8());
            // The notes file also stands in for the archive. Build 10 gets the version 2.10.
            return run(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Scripts/sign-update",
                { file, "2." + build, build, "https://example.com/a", m_folder.filePath("key.pem"),
                    file });
        };
        const auto feed
            = [](const QByteArray& items) { return "<rss><channel>" + items + "</channel></rss>"; };
        // The build is raised from 12 to 99 after signing, so the signature no longer fits. As the
        // highest number it would win if builds were compared before signatures.
        const auto forged = item("12", "x").replace("<tevolta:build>12", "<tevolta:build>99");
        // The added element splits the text of the notes. Its text has to be read along with the
        // rest, so that they come out as they were signed.
        const Appcast appcast(feed(item("9", "old") + forged
            + item("10", "<b>new</b> & good").replace("good", "<i>go</i>od") + item("2", "")));
        const auto update = appcast.update("9", m_key);
        // Seen from build 9, the items 9 and 2 are not newer and 99 is forged, which leaves 10.
        // The forged item does not spoil the others.
        QCOMPARE(update->update.build, "10");
        QCOMPARE(update->notes, "<b>new</b> & good");
        // Nothing newer is an empty result and no error. It is an error when the one newer item
        // has a wrong signature, when the key is empty or when the document is no list.
        QVERIFY(!appcast.update("99", m_key));
        QVERIFY_EXCEPTION_THROWN(Appcast(feed(forged)).update("9", m_key), UpdateError);
        QVERIFY_EXCEPTION_THROWN(appcast.update("9", {}), UpdateError);
        QVERIFY_EXCEPTION_THROWN(Appcast("<html></html>"), UpdateError);
        // Elements nested 300,000 deep would exhaust the stack of a reader that calls itself for
        // each level. The reading has to end in an UpdateError instead.
        const auto endless = QByteArray("<b>").repeated(300'000);
        QVERIFY_EXCEPTION_THROWN(Appcast("<rss><item><description>" + endless), UpdateError);
    }

    void scheduledUpdatesStayInTheBackground()
    {
        const TestContainer container;
        ScriptedAlerts alerts;
        RecordingNotifications notifications;
        const auto feed = offering("30");
        // Atomic because the server's handler may read it on another thread while the test changes
        // it.
        std::atomic<bool> isReachable = false;
        const HttpServer server([&](const HttpServer::Request&) {
            return HttpServer::Answer { .status = isReachable ? 200 : 503, .body = feed };
        });
        const LogRecorder log;
        ManualClock clock;
        UpdaterService updater(
            { server.url("/appcast"), m_key, std::chrono::hours(24), "2.1", "10" }, clock);
        clock.advance(std::chrono::minutes(1));
        // The first check is due within a minute of the start. Its failure goes to the log, since
        // the user did not ask for it.
        QTRY_VERIFY(log.contains("Scheduled check failed"));
        isReachable = true;
        // After a failure the next try comes within an hour and does not wait for the full 24.
        clock.advance(std::chrono::hours(1));
        QTRY_COMPARE(notifications.posted().size(), 1);
        QCOMPARE(notifications.posted().first().title, "Tevolta Pro 3.0 可安装");
        QVERIFY(alerts.asked().isEmpty());

        // The next one is due a day later.
        clock.advance(std::chrono::hours(23));
        // Real time in which an early check would show itself. Without it the count could be
        // compared before the notification arrives.
        QTest::qWait(100);
        QCOMPARE(notifications.posted().size(), 1);
        // Also when the machine has slept through most of it.
        UserDefaults::standard().setValue(
            "TVLUpdateLastCheckAt", QDateTime::currentSecsSinceEpoch() - 25 * 3600);
        // The stored time follows the real clock, which advance does not move, so it was set back
        // by hand to 25 hours ago.
        clock.advance(std::chrono::hours(1) + std::chrono::minutes(1));
        QTRY_COMPARE(notifications.posted().size(), 2);

        alerts.answerNext("好");
        // Without an address there is nothing to ask, so the alert is expected by the time the
        // call returns. That is why the next line does not retry.
        UpdaterService({}, clock).checkForUpdates();
        QCOMPARE(alerts.asked().last().detail, "此版本没有设置软件更新。");
    }

    /// Its installation would fail, since only a newer one replaces it.
    void whatIsInstalledAlreadyOnlyHasToStart()
    {
        const TestContainer container;
        ScriptedAlerts alerts;
        alerts.answerNext("稍后");
        // The list offers the build that the bundle on disk has, while the updater below is told
        // that build 1 is running. This is the state after an installation without a restart.
        const auto feed = offering(*Bundle::main().setting("CFBundleVersion"));
        const HttpServer server(
            [&](const HttpServer::Request&) { return HttpServer::Answer { .body = feed }; });
        ManualClock clock;
        UpdaterService updater(
            { server.url("/appcast"), m_key, std::chrono::hours(24), "2.0", "1" }, clock);
        updater.checkForUpdates();
        QTRY_COMPARE(alerts.asked().size(), 1);
        QCOMPARE(alerts.asked().last().message, "已经安装了新版本");
    }

    void theScheduleLeavesACheckByTheUserAlone()
    {
        const TestContainer container;
        ScriptedAlerts alerts;
        alerts.answerNext("好");
        const Answer<bool> isDue;
        const HttpServer server([isDue](const HttpServer::Request&) {
            // Holds the answer back, so the user's check is still under way when the scheduled one
            // falls due.
            isDue.wait();
            return HttpServer::Answer { .body = "<rss/>" };
        });
        ManualClock clock;
        UpdaterService updater(
            { server.url("/appcast"), m_key, std::chrono::hours(24), "2.1", "10" }, clock);
        updater.checkForUpdates();
        updater.setAutomaticallyChecksForUpdates(true);
        // Makes the scheduled check due before the server is allowed to answer. In the reverse
        // order the two would not overlap.
        clock.advance(std::chrono::hours(1));
        isDue.give(true);
        QTRY_COMPARE(alerts.asked().size(), 1);
        // An empty list is valid and means that there is no update. The user's check still has to
        // say so, once, although the schedule came in between.
        QCOMPARE(alerts.asked().last().message, "已是最新版本");
    }
};

QTEST_MAIN(UpdatesTest)
#include "UpdatesTest.moc"
