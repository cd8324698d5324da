/*
 * Checks packing, listing and unpacking of archives in several formats, mostly by going there and
 * back and comparing the files. Archive is the general way, ZipArchive the one for folders in use
 * and for exact contents, and the tar program makes the archives that the tests need to be
 * unusual. Failures are provoked with wrong passwords, cut or changed bytes, limits and hostile
 * names; after them the old files must still be there and nothing may lie outside the target.
 * Tests that change the limits or the environment of the process restore them before they compare.
 */
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderWalk.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/ZipArchive.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <atomic>
#include <csignal>
#include <QFile>
#include <QProcess>
#include <QRandomGenerator>
#include <QTest>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

class ArchiveTest : public QObject {
    Q_OBJECT

    static void tar(const QStringList& arguments)
    {
        // The arguments are passed as a list without a shell, so spaces and asterisks in them need
        // no quoting.
        QCOMPARE(QProcess::execute("tar", arguments), 0);
    }

private Q_SLOTS:
    void thereAndBack_data()
    {
        QTest::addColumn<QString>("name");
        QTest::addColumn<QString>("password");
        // The folder that the names in the archive begin with. It is empty where the contents of
        // the packed folder stand at the top.
        QTest::addColumn<QString>("top");

        // The suffix is recognised in capital letters, too.
        QTest::newRow("zip") << "a.ZIP"
                             << ""
                             << "";
        // The quote and the Chinese characters have to reach the encryption unchanged, or the same
        // password wouldn't open the archive again.
        QTest::newRow("zip with password") << "a.zip"
                                           << "it's 密码"
                                           << "-the [folder]/";
        QTest::newRow("unknown suffix") << "a.package"
                                        << ""
                                        << "";
        QTest::newRow("tar") << "a.tar"
                             << ""
                             << "-the [folder]/";
        QTest::newRow("gzip") << "a.tar.gz"
                              << ""
                              << "-the [folder]/";
        QTest::newRow("bzip2") << "a.tbz2"
                               << ""
                               << "-the [folder]/";
        QTest::newRow("7z") << "a.7z"
                            << ""
                            << "-the [folder]/";
    }
    void thereAndBack()
    {
        QFETCH(QString, name);
        QFETCH(QString, password);
        QFETCH(QString, top);
        const TestContainer container;
        // The dash could pass for an option and the brackets for a pattern, as could the asterisk
        // in the file's name below.
        const auto source = container.path("-the [folder]");
        const QString file = "it's a * 中文.txt";
        Files::makeFolder(source + "/empty");
        Files::makeFolder(source + "/inner");
        Files::replaceContents(source + "/inner/" + file, QByteArray(300000, 'x'), 0755);
        QFile::link("inner/" + file, source + "/link");
        // Taken from the disk before packing, as this is the time that has to come back.
        const auto modified = Files::attributes(source + "/inner/" + file)->modified;

        // Inside the folder that it packs, and over an older archive.
        const auto archive = source + '/' + name;
        Files::replaceContents(archive, "old");
        Archive::create(archive, source + '/', password);

        auto names = Archive::list(archive, password);
        // The top folder may have an entry of its own, which the comparison below leaves out.
        names.removeOne(top);
        names.sort();
        // The archive lies in the folder that it packs, but must not list itself.
        QCOMPARE(names,
            QStringList({ top + "empty/", top + "inner/", top + "inner/" + file, top + "link" }));

        const auto target = container.path("new/target");
        Archive::extract(archive, target, password);
        // The second time, files and links of the first are in the way and have to be replaced
        // without a failure.
        Archive::extract(archive, target, password);
        const auto unpacked = target + '/' + top;
        QCOMPARE(Files::list(unpacked), QStringList({ "empty", "inner", "link" }));
        QCOMPARE(Files::contents(unpacked + "/link"), QByteArray(300000, 'x'));
        const auto attributes = Files::attributes(unpacked + "/inner/" + file);
        QCOMPARE(attributes->permissions, 0755);
        // Zip stores times in steps of two seconds, so they can't be compared exactly.
        QVERIFY(qAbs(attributes->modified.secsTo(modified)) <= 2);
        QCOMPARE(Files::attributes(unpacked + "/link")->type, FileAttributes::Type::Link);
    }

    void replacesTheArchiveBehindALink()
    {
        const TestContainer container;
        Files::makeFolder(container.path("from"));
        Files::createFile(container.path("from/letter"), "Dear");
        // At first the link leads nowhere, and the first round creates the file behind it. The
        // second round replaces that file.
        Files::makeLink(container.path("a.tar"), "from/old.tar");
        for (int count = 0; count < 2; ++count)
            Archive::create(container.path("a.tar"), container.path("from"));
        QVERIFY(Files::isLink(container.path("a.tar")));
        // The older archive lies in the packed folder and isn't taken into the new one.
        QCOMPARE(
            Archive::list(container.path("from/old.tar")), QStringList({ "from/", "from/letter" }));
    }

    /// One word, as Macs write it and as others do, and another in small and capital letters.
    void filesWithNamesThatLookTheSameAreKept()
    {
        for (const auto* name : { "a.zip", "a.tar", "a.7z" }) {
            const TestContainer container;
            Files::makeFolder(container.path("from"));
            // The two names look alike but differ in their characters: one letter with its dots
            // here, and an o followed by combining dots in the next line.
            Files::replaceContents(container.path("from/\u00f6l"), "others");
            Files::replaceContents(container.path("from/o\u0308l"), "Mac");
            Files::replaceContents(container.path("from/readme"), "small");
            Files::replaceContents(container.path("from/README"), "large");
            Archive::create(container.path(name), container.path("from"));
            Archive::extract(container.path(name), container.path("to"));
            // The zip holds the contents of the folder directly, the other formats put them under
            // "from". The QByteArray makes this compare the text and not the pointers.
            const auto folder = container.path(name == QByteArray("a.zip") ? "to" : "to/from");
            // As a set, because it is left open which spelling gets which contents. Both just have
            // to survive.
            const QSet contents { Files::contents(folder + "/\u00f6l"),
                Files::contents(folder + "/o\u0308l") };
            QCOMPARE(contents, QSet<QByteArray>({ "others", "Mac" }));
            QCOMPARE(Files::contents(folder + "/readme"), "small");
            QCOMPARE(Files::contents(folder + "/README"), "large");
        }
    }

    /// People add newer versions of their files to it.
    void theLastVersionInATarCounts()
    {
        const TestContainer container;
        Files::replaceContents(container.path("o\u0308l"), "Mac");
        // The first step creates the archive and the second appends to it. The option also serves
        // as the contents, which shows the version that was unpacked.
        for (const auto* step : { "-cf", "-rf" }) {
            Files::replaceContents(container.path("\u00f6l"), step);
            tar({ "-C", container.path(), step, container.path("a.tar"), "\u00f6l", "o\u0308l" });
        }
        Archive::extract(container.path("a.tar"), container.path("to"));
        QCOMPARE(Files::contents(container.path("to/\u00f6l")), "-rf");
        // The name that looks the same is another file and not a later version of the first one.
        QCOMPARE(Files::contents(container.path("to/o\u0308l")), "Mac");
    }

    void aTarMayHaveAnotherCompressionThanItsName()
    {
        const TestContainer container;
        const auto misnamed = container.path("misnamed.tar.bz2");
        for (const auto* name : { "a.tar", "a.tgz" }) {
            Archive::create(container.path(name), "/proc/version");
            // The bytes of a plain tar, and then of one with gzip, get a name that promises bzip2.
            // The contents have to decide, not the name.
            Files::replaceContents(misnamed, Files::contents(container.path(name)));
            QCOMPARE(Archive::list(misnamed), QStringList("version"));
        }
    }

    /// As mounted cloud drives tell it of some documents.
    void packsFilesThatPassForEmpty()
    {
        const TestContainer container;
        const auto original = QStringLiteral("/proc/version");
        // Makes sure that the file still claims to have no bytes. Whoever packs it must read to
        // its end and not rely on that size.
        QCOMPARE(QFileInfo(original).size(), 0);
        for (const auto* name : { "a.zip", "a.tar" }) {
            Archive::create(container.path(name), original);
            Archive::extract(container.path(name), container.path("unpacked"));
            QCOMPARE(
                Files::contents(container.path("unpacked/version")), Files::contents(original));
        }
    }

    void zipOfAFolderInUse()
    {
        const TestContainer container;
        const auto logs = container.path("Logs");
        Files::makeFolder(logs + "/Plugins");
        Files::replaceContents(logs + "/Plugins/日志.log", QByteArray(300000, 'x'));
        Files::replaceContents(logs + "/empty.log", "");
        Files::makeLink(logs + "/link", "/etc/passwd");
        // Opening a pipe for reading waits until somebody writes to it, so packing would hang here
        // if it didn't leave the pipe out.
        mkfifo(QFile::encodeName(logs + "/pipe").constData(), 0600);

        // Into the folder that it packs, over an older one.
        const auto archive = logs + "/a.zip";
        // In the second round the first archive lies in the folder and must not be packed into its
        // successor.
        for (int count = 0; count < 2; ++count)
            ZipArchive::packFolderInUse(archive, logs);
        // The link and the pipe are missing on purpose, while the empty file is kept. The names
        // start with the packed folder itself.
        QCOMPARE(Archive::list(archive),
            QStringList({ "Logs/", "Logs/Plugins/", "Logs/Plugins/日志.log", "Logs/empty.log" }));
        Archive::extract(archive, container.path("target"));
        QCOMPARE(Files::contents(container.path("target/Logs/Plugins/日志.log")),
            QByteArray(300000, 'x'));
    }

    /// Else it would be missing without a word.
    void whoQuitsIsAskedAboutAZip()
    {
        const TestContainer container;
        Files::makeFolder(container.path("plugin"));
        // Large enough that packing takes a while and the loop below can catch it at work.
        Files::createFile(container.path("plugin/film"), QByteArray(50'000'000, 'x'));
        // Written by one thread and read by the other, which needs an atomic value.
        std::atomic<bool> hasEnded = false;
        std::thread packing([&] {
            ZipArchive::packContents(container.path("a.vkx"), container.path("plugin"));
            hasEnded = true;
        });
        bool wasCounted = false;
        while (!hasEnded)
            wasCounted |= RunningCopies::exist();
        // Joined before the checks: a failed one returns from the function, and destroying a
        // thread that hasn't been joined ends the program.
        packing.join();
        QVERIFY(wasCounted);
        // The count has to go down again, or the program would ask about a copy that ended long
        // ago.
        QVERIFY(!RunningCopies::exist());
    }

    void zipOfContentsIsExact()
    {
        const TestContainer container;
        const auto source = container.path("plugin");
        Files::makeFolder(source + "/empty");
        Files::replaceContents(source + "/程序", "#!/bin/sh", 0755);
        Files::makeLink(source + "/link", "程序");
        const auto archive = container.path("a.vkx");
        ZipArchive::packContents(archive, source);
        Archive::extract(archive, container.path("target"));
        // Without following links, diff compares where they lead. It also reports the empty folder
        // if it is missing, and returns 0 when there is no difference.
        QCOMPARE(QProcess::execute(
                     "diff", { "-r", "--no-dereference", source, container.path("target") }),
            0);
        // Checked on its own, since diff doesn't look at permissions.
        QCOMPARE(Files::attributes(container.path("target/程序"))->permissions, 0755);
    }

    /// It writes them in the encoding of its own language.
    void zipsFromWindowsKeepTheirNames()
    {
        const TestContainer container;
        const auto archive = container.path("a.zip");
        // The name is a placeholder of eight bytes, the length of the four characters that replace
        // it, at two bytes each.
        Files::createFile(container.path("12345678.txt"), "text");
        Archive::create(archive, container.path("12345678.txt"));
        // A zip holds the name twice, before the file and in the directory at the end, and both
        // are replaced. As the length stays the same, the stored lengths and positions remain
        // right.
        Files::replaceContents(archive,
            Files::contents(archive).replace("12345678", "\xd6\xd0\xce\xc4\xce\xc4\xbc\xfe"));
        QCOMPARE(Archive::list(archive), QStringList("中文文件.txt"));
        Archive::extract(archive, container.path("target"));
        QCOMPARE(Files::contents(container.path("target/中文文件.txt")), "text");
    }

    void zipGivesNoMoreThanAskedFor()
    {
        const TestContainer container;
        Files::makeFolder(container.path("texts"));
        for (const auto* name : { "a", "b", "c" })
            Files::replaceContents(container.path("texts/") + name, QByteArray(100, 'x'));
        const auto archive = container.path("a.zip");
        ZipArchive::packContents(archive, container.path("texts"));
        const auto isWanted = [](const QString& name) { return name != "a"; };
        // The two wanted files have 100 bytes each, so they fit exactly into 200. The file that
        // isn't wanted doesn't count.
        QCOMPARE(ZipArchive::contents(archive, isWanted, 200).keys(), QStringList({ "b", "c" }));
        // One byte less, and the second file no longer fits. The first is still returned.
        QCOMPARE(ZipArchive::contents(archive, isWanted, 199).size(), 1);
    }

    void zipOnADiskThatStopsAnswering()
    {
        const TestContainer container;
        const auto archive = container.path("a.zip");
        Files::makeFolder(container.path("Logs"));
        // No disk is as fast as that.
        const auto usual = std::exchange(ZipArchive::longestStandstill, std::chrono::seconds(0));
        const auto reason
            = failureOf([&] { ZipArchive::packFolderInUse(archive, container.path("Logs")); });
        // The limit is shared by the whole program, so it is restored before a check can leave the
        // function.
        ZipArchive::longestStandstill = usual;
        QVERIFY2(reason.contains("磁盘没有响应"), qPrintable(reason));
        // The failure ends the waiting, not the packing, which goes on and still delivers the
        // archive. The test waits for it before the container goes away.
        QTRY_VERIFY(Files::exists(archive));
    }

    void aFullDiskLeavesTheOldZip()
    {
        const TestContainer container;
        Files::makeFolder(container.path("Logs"));
        // Ten bytes fit into the limit of 100, but together with the names and the directory of
        // the zip they don't.
        Files::replaceContents(container.path("Logs/a"), QByteArray(10, 'x'));
        Files::replaceContents(container.path("a.zip"), "old");
        // The end of the archive, written when it is closed, is what doesn't fit.
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        // Otherwise the signal for a file that grows too large would end the test program.
        signal(SIGXFSZ, SIG_IGN);
        const rlimit small { 100, limit.rlim_max };
        setrlimit(RLIMIT_FSIZE, &small);
        const auto failure = failureOf(
            [&] { ZipArchive::packFolderInUse(container.path("a.zip"), container.path("Logs")); });
        const auto reason = failureOf(
            [&] { Archive::create(container.path("new.tar"), container.path("Logs")); });
        // Raised again before the checks, which may have to write a report of their own.
        setrlimit(RLIMIT_FSIZE, &limit);
        QVERIFY(!failure.isEmpty());
        // What the system says, not only that it failed.
        QVERIFY2(reason.contains("new.tar"), qPrintable(reason));
        QCOMPARE(Files::contents(container.path("a.zip")), "old");
        // Neither the new archive nor a temporary file may be left.
        QCOMPARE(Files::list(container.path()), QStringList({ "Logs", "a.zip" }));
    }

    void onlyZipHasPasswords()
    {
        const TestContainer container;
        Files::replaceContents(container.path("file"), "text");
        for (const auto* name : { "a.7z", "a.tar", "a.ipa" }) {
            QCOMPARE(failureOf([&] {
                Archive::create(container.path(name), container.path("file"), "secret");
            }),
                "Password protection is not supported for this archive format");
        }
        // The refusal has to come before anything is created, so that no archive without
        // protection is mistaken for one with it.
        QCOMPARE(Files::list(container.path()), QStringList("file"));
    }

    void aFullPlaceForTemporaryFilesIsNamed()
    {
        const TestContainer container;
        Files::replaceContents(container.path("file"), "text");
        const auto usual = qgetenv("TMPDIR");
        // A folder that doesn't exist stands for a place where no temporary file can be written.
        qputenv("TMPDIR", container.path("missing").toLocal8Bit());
        const auto reason
            = failureOf([&] { Archive::create(container.path("a.7z"), container.path("file")); });
        // A null value means that the variable wasn't set, and it is removed again. An empty one
        // is put back as empty.
        usual.isNull() ? qunsetenv("TMPDIR") : qputenv("TMPDIR", usual);
        QCOMPARE(reason, "「missing」不存在。");
    }

    void aFailingDiskIsNoDamage()
    {
        // Its beginning can't be read.
        const QString file = "/proc/self/mem";
        try {
            // The format is given because the name has no suffix to tell it.
            Archive::list(file, {}, Archive::Format::Tar);
            QFAIL("It was read");
        } catch (const FileError& error) {
            // The error of the system has to arrive as it is, and not as a message that the
            // archive is damaged.
            QCOMPARE(error.systemError, EIO);
        }
    }

    void aFailureLeavesTheOldFile()
    {
        const TestContainer container;
        const auto source = container.path("file");
        const auto archive = container.path("a.zip");
        const auto target = container.path("target");
        QByteArray contents;
        // Changing numbers keep the archive from shrinking to almost nothing. The largest product,
        // 99999 * 7919 = 791892081, still fits into an int.
        for (int number = 0; number < 100000; ++number)
            contents += QByteArray::number(number * 7919);
        Files::replaceContents(source, contents);
        Files::makeFolder(target);
        Files::replaceContents(target + "/file", "old");
        // Tries to unpack over the old file. There must be a reason, in the expected words if some
        // are given, and the target must hold just the old file with its old contents.
        const auto check = [&](const QString& archive, const QString& password,
                               const QString& expected = {}) {
            const auto reason = failureOf([&] { Archive::extract(archive, target, password); });
            QVERIFY(!reason.isEmpty());
            if (!expected.isEmpty())
                QCOMPARE(reason, expected);
            QCOMPARE(Files::contents(target + "/file"), "old");
            QCOMPARE(Files::list(target), QStringList("file"));
        };

        Archive::create(archive, source, "secret");
        check(archive, "wrong", "压缩包的密码不正确。");
        // One of 256 passes the quick check of the format.
        QString reason;
        // Tries passwords until one gets past the quick check and fails at the data. With a chance
        // of 1 in 256, 5000 tries are practically sure to find one.
        for (int number = 0; number < 5000 && !reason.contains("损坏"); ++number)
            reason = failureOf([&] { Archive::extract(archive, target, QString::number(number)); });
        QCOMPARE(reason, "压缩包的密码不正确，或者压缩包已损坏。");
        check(archive, {}, "这个压缩包需要密码。");
        for (const auto* name : { "a.zip", "a.tar.gz", "a.tar.bz2", "a.tar", "a.7z" }) {
            const auto whole = container.path(name);
            Archive::create(whole, source);
            const auto bytes = Files::contents(whole);
            // Half of the bytes are missing, as after a download that broke off. In a zip this
            // takes away the directory at the end.
            Files::replaceContents(whole, bytes.left(bytes.size() / 2));
            check(whole, {}, "这个文件不是可以读取的压缩包，或者已损坏。");
        }
        // Packing makes nothing of such a photo smaller, so a change of one byte only shows there.
        std::vector<quint32> photo(25'000);
        // The fixed seed gives the same photo in each run. 25000 numbers of four bytes make the
        // 100000 bytes used below.
        QRandomGenerator(1).fillRange(photo.data(), qsizetype(photo.size()));
        Files::replaceContents(source, QByteArray(reinterpret_cast<char*>(photo.data()), 100'000));
        const auto damaged = container.path("a.tar.gz");
        Archive::create(damaged, source);
        auto bytes = Files::contents(damaged);
        // Turns over all bits of the byte in the middle, so that it is certain to differ.
        bytes[bytes.size() / 2] = char(~bytes[bytes.size() / 2]);
        Files::replaceContents(damaged, bytes);
        check(damaged, {}, "这个文件不是可以读取的压缩包，或者已损坏。");
        Files::replaceContents(archive, "no archive");
        check(archive, {}, "这个文件不是可以读取的压缩包，或者已损坏。");
        const auto locked = container.path("locked.7z");
        // Written out here because Archive::create() refuses to protect a 7z with a password.
        Files::replaceContents(locked,
            QByteArray::fromBase64(
                "N3q8ryccAAT2k9JjEAAAAAAAAABaAAAAAAAAAA2HFnAT3BhL6UdJj3KBW0BwMYouAQQG"
                "AAEJEAAHCwEAAiQG8QcBElMPo8aWGA1ZWfOJSp4Rrc8BOwEAAQAMAQEACAoBgxbcjAAA"
                "BQEZAwAAABEFAHgAAAAUCgEAfyspLSaY3QEVBgEAIICkgQAA"));
        check(locked, "k", "这种压缩包有密码时无法读取。");
        QVERIFY(!failureOf([&] { Archive::list(archive); }).isEmpty());
    }

    void nothingIsWrittenOutside()
    {
        const TestContainer container;
        Files::makeFolder(container.path("one/inner"));
        Files::makeFolder(container.path("two/way"));
        Files::replaceContents(container.path("one/escaped"), "bad");
        Files::replaceContents(container.path("two/way/escaped"), "bad");
        // In "one" the way is a link that leads outside, in "two" it is a real folder with a file.
        // Together they make the archives below.
        QFile::link(container.path("outside"), container.path("one/way"));
        Files::makeFolder(container.path("outside"));
        Files::makeFolder(container.path("target/inner"));

        const auto climbing = container.path("climbing.tar");
        // With -P, tar keeps the leading "../", which it would otherwise strip from the name.
        tar({ "-C", container.path("one/inner"), "-cPf", climbing, "../escaped" });
        QCOMPARE(Archive::list(climbing), QStringList("../escaped"));
        QVERIFY(failureOf([&] {
            Archive::extract(climbing, container.path("target/inner"));
        }).endsWith("leads out: ../escaped"));

        const auto linked = container.path("linked.tar");
        tar({ "-C", container.path("one"), "-cf", linked, "way" });
        // Appended behind the link of the same name. Unpacked one after the other, the link would
        // come first and the file would be written through it.
        tar({ "-C", container.path("two"), "-rf", linked, "way/escaped" });
        QVERIFY(failureOf([&] {
            Archive::extract(linked, container.path("target/inner"));
        }).endsWith("no folder: way/escaped"));
        // Nor through the link that an earlier archive has left.
        const auto folder = container.path("folder.tar");
        tar({ "-C", container.path("two"), "-cf", folder, "way" });
        QVERIFY(failureOf([&] {
            Archive::extract(folder, container.path("target/inner"));
        }).endsWith("no folder: way/"));

        // An absolute name counts from the folder.
        const auto absolute = container.path("absolute.tar");
        // Here -P keeps the slash at the beginning.
        tar({ "-cPf", absolute, container.path("one/escaped") });
        Archive::extract(absolute, container.path("target/inner"));
        // The whole path of the file is built again below the target.
        QVERIFY(Files::exists(container.path("target/inner") + container.path("one/escaped")));

        // The last word on all the attempts above: the folder outside is still empty, and nothing
        // lies beside "inner".
        QCOMPARE(Files::list(container.path("outside")), QStringList());
        QCOMPARE(Files::list(container.path("target")), QStringList("inner"));
    }

    void unpacksNoEndlessTree()
    {
        const TestContainer container;
        Files::createFile(container.path("file"), "");
        const auto archive = container.path("deep.tar");
        // The transformation puts 2100 times "d/" before the name, which makes 4200 characters,
        // more than the 4096 that Linux allows for a path. Commas separate its parts because the
        // text itself contains slashes.
        tar({ "-C", container.path(), "--transform", "s,^," + QString("d/").repeated(2100) + ",",
            "-cf", archive, "file" });
        QVERIFY(failureOf([&] {
            Archive::extract(archive, container.path("target"));
        }).endsWith("too long"));
    }

    void packsTheDeepestTree()
    {
        const TestContainer container;
        auto folder = container.path("top");
        // 2000 levels make 4000 characters and leave a little room for the path of the container
        // below the limit of 4096.
        Files::makeFolder(folder + QString("/d").repeated(2000));
        Archive::create(container.path("a.zip"), folder);
        // The deepest folder comes last, and its name doesn't include the top folder.
        QCOMPARE(Archive::list(container.path("a.zip")).last(), QString("d/").repeated(2000));
    }

    void packsOnlyWhatWasNamed()
    {
        const TestContainer container;
        Files::makeFolder(container.path("top/inner"));
        Files::makeFolder(container.path("other"));
        QFile::link(container.path("other"), container.path("top/way"));

        FolderWalk walk(container.path("top"));
        // The way is a link to another folder, and following it would pack what nobody has named.
        QVERIFY(!failureOf([&] { walk.enter("way"); }).isEmpty());
        walk.enter("inner");
        // The folder is moved while the walk stands in it. Its parent is now "other", so going up
        // must fail instead of carrying on there.
        Files::move(container.path("top/inner"), container.path("other/inner"));
        QVERIFY(!failureOf([&] { walk.leave(); }).isEmpty());

        // For the system a path ends at the null character, so this one would name the folder
        // "other". It has to be refused, not shortened.
        const auto behindNull = container.path("other") + QChar() + "/x";
        QVERIFY(
            !failureOf([&] { Archive::create(container.path("a.zip"), behindNull); }).isEmpty());
        QCOMPARE(Files::list(container.path()), QStringList({ "other", "top" }));
    }

    void restoresHardLinksAndReadOnlyFolders()
    {
        const TestContainer container;
        Files::makeFolder(container.path("source/closed"));
        Files::replaceContents(container.path("source/closed/file"), "text");
        // A second name for the same file, not a copy.
        QCOMPARE(link(qPrintable(container.path("source/closed/file")),
                     qPrintable(container.path("source/same"))),
            0);
        // The unpacked folder must get its file before it is closed, and the second round has to
        // write into it once more.
        chmod(qPrintable(container.path("source/closed")), 0500);
        const auto archive = container.path("a.tar");
        tar({ "-C", container.path("source"), "-cf", archive, "." });
        for (int time = 0; time < 2; ++time) {
            Archive::extract(archive, container.path("target"));
            QCOMPARE(Files::list(container.path("target")), QStringList({ "closed", "same" }));
            QCOMPARE(Files::list(container.path("target/closed")), QStringList("file"));
            // The same inode means that both names still share one file.
            QCOMPARE(Files::attributes(container.path("target/same"))->inode,
                Files::attributes(container.path("target/closed/file"))->inode);
        }
        // So that its owner can delete it again.
        QCOMPARE(Files::attributes(container.path("target/closed"))->permissions, 0700);
        // Opened again so that the container can be deleted.
        chmod(qPrintable(container.path("source/closed")), 0700);
    }

    void unpackedItemsAreOnlyAsOpenAsOthers()
    {
        const TestContainer container;
        Files::makeFolder(container.path("source/open"));
        Files::replaceContents(container.path("source/open/file"), "text");
        // Open to everybody, which an archive from elsewhere may ask for but must not get.
        Files::setPermissions(container.path("source/open"), 0777);
        Files::setPermissions(container.path("source/open/file"), 0666);
        const auto archive = container.path("a.tar");
        tar({ "-C", container.path("source"), "-cf", archive, "." });
        const auto target = container.path("target");
        Files::makeFolder(target);
        // The 2 at the front makes new items take over the group of this folder.
        Files::setPermissions(target, 02775);
        Archive::extract(archive, target);
        // The folder's group is handed on.
        QCOMPARE(Files::attributes(target + "/open")->permissions, 02755);
        // Group and others lose the right to write: 0666 becomes 0644, as 0777 becomes 0755 for
        // the folder.
        QCOMPARE(Files::attributes(target + "/open/file")->permissions, 0644);
        // Colleagues may have been let in since.
        Files::setPermissions(target + "/open", 02775);
        Archive::extract(archive, target);
        // A folder that was there before keeps the permissions it has, and those in the archive
        // don't count.
        QCOMPARE(Files::attributes(target + "/open")->permissions, 02775);
    }

    void privateFoldersStayPrivate()
    {
        const TestContainer container;
        Files::makeFolder(container.path("source/private"));
        Files::replaceContents(container.path("source/private/file"), "text");
        Files::setPermissions(container.path("source/private"), 0700);
        // Here the folder stands behind what it holds.
        const auto archive = container.path("a.7z");
        // The file is unpacked first and its folder has to be made for it, so the 0700 can only be
        // applied when the entry of the folder follows.
        Archive::create(archive, container.path("source/private"));
        Archive::extract(archive, container.path("target"));
        QCOMPARE(Files::attributes(container.path("target/private"))->permissions, 0700);
    }

private:
    // Set while the test object is constructed, so before the first test. The expected messages
    // are Chinese and depend on it.
    const bool m_isChinese = qputenv("LANGUAGE", "zh");
};

QTEST_GUILESS_MAIN(ArchiveTest)
#include "ArchiveTest.moc"
