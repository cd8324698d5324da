/*
 * Checks the file operations on real files in temporary folders, above all what is left behind
 * when they fail. An operation reports its failure as a FileError, whose code codeOf() turns into
 * a plain number to compare. The tests then look at the folders again: sources must be whole,
 * destinations untouched and no half-written files left. Some tests change the limits, the user or
 * the environment of the whole process, and they set these back before they compare results that
 * depend on them.
 */
#include "Platform/Base/FileManager.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <functional>
#include <QFile>
#include <QTest>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

using Work = std::function<void(const QString& folder)>;
// Lets a table of test data hold functions, as QTest stores its columns as meta types.
Q_DECLARE_METATYPE(Work)

/// The code of the failure that the work ends with, 0 without one.
static int codeOf(const std::function<void()>& work)
{
    // Other exceptions pass through, so that they fail the test instead of looking like a code.
    try {
        work();
        return 0;
    } catch (const FileError& error) {
        return error.code();
    }
}

// QTest runs the private slots. One whose name ends in _data fills the table for the slot of the
// same name, which then runs once for each row.
class FileManagerTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void refusals_data()
    {
        QTest::addColumn<Work>("work");
        QTest::addColumn<int>("code");

        const auto row
            = [](const char* name, int code, Work work) { QTest::newRow(name) << work << code; };
        row("copy onto a file", 516,
            [](const QString& at) { FileManager::copy(at + "file", at + "other"); });
        row("move onto a file", 516,
            [](const QString& at) { FileManager::move(at + "file", at + "other"); });
        // A link that leads nowhere still takes its name. A check that follows links would find
        // nothing there and let the link be overwritten.
        row("copy onto a dangling link", 516,
            [](const QString& at) { FileManager::copy(at + "file", at + "dangling"); });
        row("move onto a dangling link", 516,
            [](const QString& at) { FileManager::move(at + "file", at + "dangling"); });
        // The destination lies inside the source, so a copy that went ahead would meet its own
        // output while it walks the folder.
        row("copy a folder into itself", 512,
            [](const QString& at) { FileManager::copy(at + "folder", at + "folder/inner/copy"); });
        row("move a folder into itself", 512,
            [](const QString& at) { FileManager::move(at + "folder", at + "folder/inner/copy"); });
        row("read what is missing", 260,
            [](const QString& at) { FileManager::contents(at + "missing"); });
        // The same missing file has code 4 when it is removed and 260 when it is read.
        row("remove what is missing", 4,
            [](const QString& at) { FileManager::remove(at + "missing"); });
        row("write into a missing folder", 4,
            [](const QString& at) { FileManager::replaceContents(at + "missing/file", "new"); });
        row("replace a folder", 512,
            [](const QString& at) { FileManager::replaceContents(at + "folder", "new"); });
    }
    void refusals()
    {
        QFETCH(Work, work);
        TestContainer container;
        // Ends with a slash, since the rows append bare names to it.
        const auto at = container.path() + '/';
        FileManager::replaceContents(at + "file", "file");
        FileManager::replaceContents(at + "other", "other");
        FileManager::makeFolder(at + "folder/inner");
        QFile::link("nowhere", at + "dangling");
        const auto before = FileManager::list(at);

        QTEST(codeOf([&] { work(at); }), "code");
        // The same names as before also mean that no temporary file has stayed behind.
        QCOMPARE(FileManager::list(at), before);
        QCOMPARE(FileManager::list(at + "folder/inner"), QStringList());
        QCOMPARE(FileManager::contents(at + "file"), "file");
        QCOMPARE(FileManager::contents(at + "other"), "other");
    }

    void copiesAndMovesAFolder_data()
    {
        QTest::addColumn<QString>("destination");
        QTest::newRow("same file system") << "";
        // /dev/shm is a file system in memory. A rename can't cross over to it, so the move has to
        // copy and then remove.
        QTest::newRow("another file system") << "/dev/shm";
    }
    void copiesAndMovesAFolder()
    {
        QFETCH(QString, destination);
        TestContainer container;
        QTemporaryDir elsewhere(
            destination.isEmpty() ? container.path("XXXXXX") : destination + "/XXXXXX");
        const auto source = container.path("source");
        FileManager::makeFolder(source + "/inner");
        // The leading 4 lets a program run with the rights of its owner. The checks below expect
        // it to be dropped by a copy.
        FileManager::replaceContents(source + "/inner/run 中文", "#!", 04755);
        QFile::link("inner/run 中文", source + "/link");
        // Nothing can be created in a folder with 0500, so its copy has to be filled before it
        // gets these permissions.
        chmod(QFile::encodeName(source + "/inner").constData(), 0500);

        const auto check = [&](const QString& folder) {
            const auto file = FileManager::attributes(folder + "/inner/run 中文");
            // The link is relative, so reading through it shows that it finds the file beside it
            // in the new place.
            QCOMPARE(FileManager::contents(folder + "/link"), "#!");
            QCOMPARE(FileManager::attributes(folder + "/link")->type, FileAttributes::Type::Link);
            // The mask leaves out the special bits, as this check serves both the copy and the
            // moved folder.
            QCOMPARE(file->permissions & 0777, 0755);
            QCOMPARE(FileManager::attributes(folder + "/inner")->permissions, 0500);
        };
        const auto copy = elsewhere.filePath("copy");
        FileManager::copy(source, copy);
        check(copy);
        // A copy belongs to whoever makes it and must not run with those rights.
        QCOMPARE(FileManager::attributes(copy + "/inner/run 中文")->permissions, 0755);

        const auto moved = elsewhere.filePath("moved");
        FileManager::move(source, moved);
        check(moved);
        QVERIFY(!FileManager::isTaken(source));
        for (const auto& folder : { copy, moved }) {
            // Its owner must be able to write into a folder before the file in it can be removed.
            chmod(QFile::encodeName(folder + "/inner").constData(), 0700);
            FileManager::remove(folder);
        }
        QCOMPARE(FileManager::list(elsewhere.path()), QStringList());
    }

    void removesOnlyTheLink()
    {
        TestContainer container;
        FileManager::makeFolder(container.path("folder/inner"));
        QFile::link("folder", container.path("link"));
        // With a slash at the end, the system would take the path for the folder behind the link.
        // The link itself has to go, and the folder has to stay.
        FileManager::remove(container.path("link/"));
        QCOMPARE(FileManager::list(container.path()), QStringList("folder"));
        QVERIFY(FileManager::exists(container.path("folder/inner")));
    }

    void replacesContentsBehindALink()
    {
        TestContainer container;
        const auto file = container.path("file");
        FileManager::replaceContents(file, "old", 0640);
        QFile::link("file", container.path("link"));
        // No permissions are given here, so the file behind the link keeps its 0640, and the link
        // stays a link.
        FileManager::replaceContents(container.path("link"), "new");
        QCOMPARE(FileManager::contents(file), "new");
        QCOMPARE(FileManager::attributes(file)->permissions, 0640);
        QCOMPARE(FileManager::attributes(container.path("link"))->type, FileAttributes::Type::Link);
    }

    void aFullDiskLosesNothing()
    {
        TestContainer container;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto file = container.path("file");
        const auto folder = container.path("folder");
        const QByteArray large(5000, 'x');
        FileManager::replaceContents(file, "old");
        FileManager::makeFolder(folder);
        FileManager::replaceContents(folder + "/large", large);
        // The only failure in the middle of writing that is easy to have: a limit on the size.
        rlimit limit;
        // Kept to be restored. The hard limit isn't lowered, because an ordinary user couldn't
        // raise it again.
        getrlimit(RLIMIT_FSIZE, &limit);
        const rlimit small { 1000, limit.rlim_max };
        // This signal would end the process by default. When it is ignored, the write fails with
        // an error instead.
        signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &small);
        // The codes are collected first and compared after the limit is back, since a failed
        // comparison leaves the function at once.
        const int replacing = codeOf([&] { FileManager::replaceContents(file, large); });
        const int copying = codeOf([&] { FileManager::copy(folder, container.path("copy")); });
        // Moving to another disk copies first, and the original may be removed only after that has
        // worked.
        const int moving = codeOf([&] { FileManager::move(folder, otherDisk.filePath("moved")); });
        setrlimit(RLIMIT_FSIZE, &limit);
        QCOMPARE(replacing, 512);
        QCOMPARE(copying, 512);
        QCOMPARE(moving, 512);
        QCOMPARE(FileManager::contents(file), "old");
        QCOMPARE(FileManager::contents(folder + "/large"), large);
        QCOMPARE(FileManager::list(container.path()), QStringList({ "file", "folder" }));
        QCOMPARE(FileManager::list(otherDisk.path()), QStringList());
    }

    void refusedRightsHaveTheirCodes()
    {
        const TestContainer container;
        const auto file = container.path("file");
        FileManager::replaceContents(file, "text", 0);
        // Replacing or removing a file needs the right to write into its folder, whatever the
        // permissions of the file are.
        chmod(QFile::encodeName(container.path()).constData(), 0500);
        // Nothing is refused to root.
        constexpr uid_t nobody = 65534;
        const auto user = geteuid();
        // Only the effective user changes, so that root can be taken back below, before the
        // results are compared.
        if (user == 0)
            QCOMPARE(seteuid(nobody), 0);
        const int reading = codeOf([&] { FileManager::contents(file); });
        const int writing = codeOf([&] { FileManager::replaceContents(file, "new"); });
        const int removing = codeOf([&] { FileManager::remove(file); });
        if (user == 0)
            QCOMPARE(seteuid(user), 0);
        // The container couldn't be emptied otherwise.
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
        const auto folder = FileManager::temporaryFolder();
        QCOMPARE(FileManager::attributes(folder)->permissions, 0700);
        QCOMPARE(FileManager::temporaryFolder(), folder);

        // A folder that others can look into is not used again; the next call has to give a
        // different one.
        chmod(QFile::encodeName(folder).constData(), 0755);
        QVERIFY(FileManager::temporaryFolder() != folder);
        // An empty value from before counts as none, and the variable is removed.
        previous.isEmpty() ? qunsetenv("TMPDIR") : qputenv("TMPDIR", previous);
    }
};

QTEST_GUILESS_MAIN(FileManagerTest)
#include "FileManagerTest.moc"
