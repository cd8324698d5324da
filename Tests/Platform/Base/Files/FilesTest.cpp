#include "Platform/Base/Files/Files.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <functional>
#include <QFile>
#include <QTest>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

using Work = std::function<void(const QString& folder)>;
Q_DECLARE_METATYPE(Work)

/// The code of the failure that the work ends with, 0 without one.
static int codeOf(const std::function<void()>& work)
{
    try {
        work();
        return 0;
    } catch (const FileError& error) {
        return error.code();
    }
}

class FilesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void refusals_data()
    {
        QTest::addColumn<Work>("work");
        QTest::addColumn<int>("code");

        const auto row
            = [](const char* name, int code, Work work) { QTest::newRow(name) << work << code; };
        row("copy onto a file", 516,
            [](const QString& at) { Files::copy(at + "file", at + "other"); });
        row("move onto a file", 516,
            [](const QString& at) { Files::move(at + "file", at + "other"); });
        row("copy onto a dangling link", 516,
            [](const QString& at) { Files::copy(at + "file", at + "dangling"); });
        row("move onto a dangling link", 516,
            [](const QString& at) { Files::move(at + "file", at + "dangling"); });
        row("copy a folder into itself", 512,
            [](const QString& at) { Files::copy(at + "folder", at + "folder/inner/copy"); });
        row("move a folder into itself", 512,
            [](const QString& at) { Files::move(at + "folder", at + "folder/inner/copy"); });
        row("read what is missing", 260,
            [](const QString& at) { Files::contents(at + "missing"); });
        row("remove what is missing", 4, [](const QString& at) { Files::remove(at + "missing"); });
        row("write into a missing folder", 4,
            [](const QString& at) { Files::replaceContents(at + "missing/file", "new"); });
        row("replace a folder", 512,
            [](const QString& at) { Files::replaceContents(at + "folder", "new"); });
    }
    void refusals()
    {
        QFETCH(Work, work);
        TestContainer container;
        const auto at = container.path() + '/';
        Files::replaceContents(at + "file", "file");
        Files::replaceContents(at + "other", "other");
        Files::makeFolder(at + "folder/inner");
        QFile::link("nowhere", at + "dangling");
        const auto before = Files::list(at);

        QTEST(codeOf([&] { work(at); }), "code");
        QCOMPARE(Files::list(at), before);
        QCOMPARE(Files::list(at + "folder/inner"), QStringList());
        QCOMPARE(Files::contents(at + "file"), "file");
        QCOMPARE(Files::contents(at + "other"), "other");
    }

    void copiesAndMovesAFolder_data()
    {
        QTest::addColumn<QString>("destination");
        QTest::newRow("same file system") << "";
        QTest::newRow("another file system") << "/dev/shm";
    }
    void copiesAndMovesAFolder()
    {
        QFETCH(QString, destination);
        TestContainer container;
        QTemporaryDir elsewhere(
            destination.isEmpty() ? container.path("XXXXXX") : destination + "/XXXXXX");
        const auto source = container.path("source");
        Files::makeFolder(source + "/inner");
        Files::replaceContents(source + "/inner/run 中文", "#!", 04755);
        QFile::link("inner/run 中文", source + "/link");
        chmod(QFile::encodeName(source + "/inner").constData(), 0500);

        const auto check = [&](const QString& folder) {
            const auto file = Files::attributes(folder + "/inner/run 中文");
            QCOMPARE(Files::contents(folder + "/link"), "#!");
            QCOMPARE(Files::attributes(folder + "/link")->type, FileAttributes::Type::Link);
            QCOMPARE(file->permissions & 0777, 0755);
            QCOMPARE(Files::attributes(folder + "/inner")->permissions, 0500);
        };
        const auto copy = elsewhere.filePath("copy");
        Files::copy(source, copy);
        check(copy);
        // A copy belongs to whoever makes it and must not run with those rights.
        QCOMPARE(Files::attributes(copy + "/inner/run 中文")->permissions, 0755);

        const auto moved = elsewhere.filePath("moved");
        Files::move(source, moved);
        check(moved);
        QVERIFY(!Files::isTaken(source));
        for (const auto& folder : { copy, moved }) {
            chmod(QFile::encodeName(folder + "/inner").constData(), 0700);
            Files::remove(folder);
        }
        QCOMPARE(Files::list(elsewhere.path()), QStringList());
    }

    void removesOnlyTheLink()
    {
        TestContainer container;
        Files::makeFolder(container.path("folder/inner"));
        QFile::link("folder", container.path("link"));
        Files::remove(container.path("link/"));
        QCOMPARE(Files::list(container.path()), QStringList("folder"));
        QVERIFY(Files::exists(container.path("folder/inner")));
    }

    void replacesContentsBehindALink()
    {
        TestContainer container;
        const auto file = container.path("file");
        Files::replaceContents(file, "old", 0640);
        QFile::link("file", container.path("link"));
        Files::replaceContents(container.path("link"), "new");
        QCOMPARE(Files::contents(file), "new");
        QCOMPARE(Files::attributes(file)->permissions, 0640);
        QCOMPARE(Files::attributes(container.path("link"))->type, FileAttributes::Type::Link);
    }

    void aFullDiskLosesNothing()
    {
        TestContainer container;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto file = container.path("file");
        const auto folder = container.path("folder");
        const QByteArray large(5000, 'x');
        Files::replaceContents(file, "old");
        Files::makeFolder(folder);
        Files::replaceContents(folder + "/large", large);
        // The only failure in the middle of writing that is easy to have: a limit on the size.
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        const rlimit small { 1000, limit.rlim_max };
        signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &small);
        const int replacing = codeOf([&] { Files::replaceContents(file, large); });
        const int copying = codeOf([&] { Files::copy(folder, container.path("copy")); });
        const int moving = codeOf([&] { Files::move(folder, otherDisk.filePath("moved")); });
        setrlimit(RLIMIT_FSIZE, &limit);
        QCOMPARE(replacing, 512);
        QCOMPARE(copying, 512);
        QCOMPARE(moving, 512);
        QCOMPARE(Files::contents(file), "old");
        QCOMPARE(Files::contents(folder + "/large"), large);
        QCOMPARE(Files::list(container.path()), QStringList({ "file", "folder" }));
        QCOMPARE(Files::list(otherDisk.path()), QStringList());
    }

    void refusedRightsHaveTheirCodes()
    {
        const TestContainer container;
        const auto file = container.path("file");
        Files::replaceContents(file, "text", 0);
        chmod(QFile::encodeName(container.path()).constData(), 0500);
        // Nothing is refused to root.
        constexpr uid_t nobody = 65534;
        const auto user = geteuid();
        if (user == 0)
            QCOMPARE(seteuid(nobody), 0);
        const int reading = codeOf([&] { Files::contents(file); });
        const int writing = codeOf([&] { Files::replaceContents(file, "new"); });
        const int removing = codeOf([&] { Files::remove(file); });
        if (user == 0)
            QCOMPARE(seteuid(user), 0);
        chmod(QFile::encodeName(container.path()).constData(), 0700);
        QCOMPARE(reading, 257);
        QCOMPARE(writing, 513);
        QCOMPARE(removing, 513);
    }

    void temporaryFolderIsPrivate()
    {
        TestContainer container;
        const auto previous = qgetenv("TMPDIR");
        qputenv("TMPDIR", container.path().toLocal8Bit());
        const auto folder = Files::temporaryFolder();
        QCOMPARE(Files::attributes(folder)->permissions, 0700);
        QCOMPARE(Files::temporaryFolder(), folder);

        chmod(QFile::encodeName(folder).constData(), 0755);
        QVERIFY(Files::temporaryFolder() != folder);
        previous.isEmpty() ? qunsetenv("TMPDIR") : qputenv("TMPDIR", previous);
    }
};

QTEST_GUILESS_MAIN(FilesTest)
#include "FilesTest.moc"
