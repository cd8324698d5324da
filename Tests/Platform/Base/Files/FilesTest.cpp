#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/AnsweringDisk.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/CopiedItems.h"
#include "Platform/Base/Files/DiskPlaces.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/ExtendedAttributes.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/FileWatcher.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/HiddenItem.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/PathClaim.h"
#include "Platform/Base/Files/TargetDisk.h"
#include "Platform/Base/Files/Trash.h"
#include "Platform/Base/Files/TreeRemoval.h"
#include "Platform/Base/Files/VisibleItems.h"
#include "Platform/Base/SystemError.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/HaltedProcess.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedVolumes.h"
#include "Tests/Support/TestContainer.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstddef>
#include <fcntl.h>
#include <functional>
#include <limits>
#include <linux/filter.h>
#include <linux/fs.h>
#include <linux/seccomp.h>
#include <QFile>
#include <QScopeGuard>
#include <QTest>
#include <sys/file.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>

using Work = std::function<void(const QString& folder)>;
Q_DECLARE_METATYPE(Work)
using Transfer = void (*)(const QString&, const QString&, const CopyStep&);
Q_DECLARE_METATYPE(Transfer)

/// As a server that the file manager has opened: a new link shows as the file behind it.
static bool s_showsFilesBehindLinks = false;

extern "C" int symlinkat(const char* target, int folder, const char* path) noexcept
{
    if (!s_showsFilesBehindLinks)
        return int(syscall(SYS_symlinkat, target, folder, path));
    close(openat(folder, path, O_WRONLY | O_CREAT | O_EXCL, 0600));
    errno = EIO;
    return -1;
}

/// There the folder "link" is this one, unless there is none.
static QByteArray s_folderBehindLink;

/// Its disk has a fault there.
static QByteArray s_stuckFile;

extern "C" int unlinkat(int folder, const char* path, int flags) noexcept
{
    if (!s_stuckFile.isEmpty() && s_stuckFile == path) {
        errno = EIO;
        return -1;
    }
    if (!s_folderBehindLink.isEmpty() && flags == AT_REMOVEDIR && QByteArrayView(path) == "link")
        return int(
            syscall(SYS_renameat2, folder, path, AT_FDCWD, s_folderBehindLink.constData(), 0));
    return int(syscall(SYS_unlinkat, folder, path, flags));
}

/// As on FAT, where that is 4 GB.
static std::atomic s_largestFile = std::numeric_limits<off_t>::max();

extern "C" off_t lseek(int file, off_t place, int whence) noexcept
{
    if (whence != SEEK_SET || place <= s_largestFile)
        return syscall(SYS_lseek, file, place, whence);
    errno = EINVAL;
    return -1;
}

/// Such servers also refuse to write into a file that is there.
static std::atomic s_takesWholeFiles = false;

extern "C" int open(const char* path, int flags, ...)
{
    va_list arguments;
    va_start(arguments, flags);
    const auto mode = (flags & O_CREAT) != 0 ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    const bool isNewOrRead = (flags & O_EXCL) != 0 || (flags & O_ACCMODE) == O_RDONLY;
    if (!s_takesWholeFiles || isNewOrRead)
        return int(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
    errno = EOPNOTSUPP;
    return -1;
}

/// Nothing is refused to root, so that a test for refusals gives its rights up meanwhile.
class OrdinaryRights {
public:
    OrdinaryRights() { change(nobody); }
    ~OrdinaryRights() { change(m_user); }

private:
    void change(uid_t user) const
    {
        if (m_user == 0 && seteuid(user) != 0)
            qFatal("Can't change the user");
    }

    static constexpr uid_t nobody = 65534;
    const uid_t m_user = geteuid();
};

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

/// Runs the work in a process of its own, to which the system refuses one kind of call with this
/// error. Answers the error that the work ends with, 0 without one.
static int errorWhenRefused(int call, int refusal, const std::function<void()>& work)
{
    const auto process = fork();
    if (process == 0) {
        std::array<sock_filter, 4> filter { {
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, uint(call), 0, 1),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | uint(refusal)),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        } };
        const sock_fprog program { filter.size(), filter.data() };
        prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program);
        try {
            work();
            _exit(0);
        } catch (const FileError& error) {
            _exit(error.systemError);
        }
    }
    int status = 0;
    waitpid(process, &status, 0);
    return WEXITSTATUS(status);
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
        row("copy from a missing folder", 260,
            [](const QString& at) { Files::copy(at + "missing/file", at + "folder/copy"); });
        row("read what is missing", 260,
            [](const QString& at) { Files::contents(at + "missing"); });
        row("remove what is missing", 4, [](const QString& at) { Files::remove(at + "missing"); });
        row("hide what is missing", 4,
            [](const QString& at) { setHiddenItem(at + "missing", true); });
        row("write into a missing folder", 4,
            [](const QString& at) { Files::replaceContents(at + "missing/file", "new"); });
        row("remove what stands before a null", 512,
            [](const QString& at) { Files::remove(at + "folder" + QChar() + "/inner"); });
        // Nobody may make links among terminals, and other rights wouldn't help.
        if (geteuid() == 0) {
            row("copy a link to where none can be", 512,
                [](const QString& at) { Files::copy(at + "dangling", "/dev/pts/link"); });
        }
        row("replace a folder", 512,
            [](const QString& at) { Files::replaceContents(at + "folder", "new"); });
        row("read a pipe that nobody writes to", 256,
            [](const QString& at) { Files::contents(at + "pipe"); });
        row("write to a pipe that nobody reads", 512,
            [](const QString& at) { Files::writeContents(at + "pipe", "new"); });
        row("make a folder below ~ that isn't expanded", 4,
            [](const QString& at) { Files::makeFolder(at + "~/Downloads"); });
        row("make a folder behind a dangling link", 4,
            [](const QString& at) { Files::makeFolder(at + "dangling/inner"); });
        row("make a folder where the system doesn't look", 512,
            [](const QString& at) { Files::makeFolder(at + "circle"); });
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
        QFile::link("circle", at + "circle");
        mkfifo(qPrintable(at + "pipe"), 0600);
        const auto before = Files::list(at);

        QTEST(codeOf([&] { work(at); }), "code");
        QCOMPARE(Files::list(at), before);
        QCOMPARE(Files::list(at + "folder/inner"), QStringList());
        QCOMPARE(Files::contents(at + "file"), "file");
        QCOMPARE(Files::contents(at + "other"), "other");
    }

    void namesNeedNotBeUtf8_data()
    {
        QTest::addColumn<QByteArray>("name");
        QTest::newRow("UTF-8") << QByteArray("文 \xf0\x9f\x98\x80");
        QTest::newRow("Latin 1") << QByteArray("M\xfcller.txt");
        QTest::newRow("cut inside a character") << QByteArray("文\xe6\x96");
        QTest::newRow("mark of a bad character") << QByteArray("\xef\xbf\xbd \xff");
        QTest::newRow("character that stands for a byte") << QByteArray("\xf4\x8f\xbb\xbf");
    }
    void namesNeedNotBeUtf8()
    {
        QFETCH(QByteArray, name);
        const TestContainer container;
        const auto folder = container.path("folder");
        Files::makeFolder(folder + '/' + pathText(name));
        QCOMPARE(pathBytes(Files::list(folder).value(0)), name);
        QCOMPARE(FileAddress::localPath(
                     QString::fromLatin1(FileAddress::ofPath(folder + '/' + pathText(name)))),
            folder + '/' + pathText(name));
        std::filesystem::remove((pathBytes(folder) + '/' + name).toStdString());
        QCOMPARE(Files::list(folder), QStringList());
    }

    void pathsInsideAFolder_data()
    {
        QTest::addColumn<QString>("path");
        QTest::addColumn<bool>("inside");
        // clang-format off
        QTest::newRow("file") << "folder/file" << true;
        QTest::newRow("the folder itself") << "folder/" << true;
        QTest::newRow("missing") << "folder/new/file" << true;
        QTest::newRow("back again") << "folder/../folder/file" << true;
        QTest::newRow("by a link from elsewhere") << "entrance/file" << true;
        QTest::newRow("parent") << "." << false;
        QTest::newRow("same beginning") << "folder 2/file" << false;
        QTest::newRow("dots") << "folder/../file" << false;
        QTest::newRow("link to outside") << "folder/exit/file" << false;
        QTest::newRow("dots behind a link") << "folder/home/../file" << false;
        QTest::newRow("link to something missing outside") << "folder/dangling" << false;
        QTest::newRow("circle") << "folder/circle/file" << false;
        // clang-format on
    }
    void pathsInsideAFolder()
    {
        QFETCH(QString, path);
        const TestContainer container;
        const auto folder = container.path("folder");
        Files::makeFolder(folder);
        QFile::link("folder", container.path("entrance"));
        QFile::link("..", folder + "/exit");
        QFile::link(".", folder + "/home");
        QFile::link("exit/nowhere", folder + "/dangling");
        QFile::link("circle", folder + "/circle");
        QTEST(isInside(container.path(path), folder), "inside");
        QVERIFY(!isInside(QString(), folder));
        QVERIFY(!isInside(folder, QString()));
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

        const auto check = [&](const QString& folder, int permissions) {
            const auto file = Files::attributes(folder + "/inner/run 中文");
            QCOMPARE(Files::contents(folder + "/link"), "#!");
            QCOMPARE(Files::attributes(folder + "/link")->type, FileAttributes::Type::Link);
            QCOMPARE(file->permissions & 0777, 0755);
            QCOMPARE(Files::attributes(folder + "/inner")->permissions, permissions);
        };
        const auto copy = elsewhere.filePath(QString(255, 'c'));
        Files::copy(source, copy);
        check(copy, 0500);
        // A copy belongs to whoever makes it and must not run with those rights.
        QCOMPARE(Files::attributes(copy + "/inner/run 中文")->permissions, 0755);

        // Only root can empty the other one.
        chmod(QFile::encodeName(source + "/inner").constData(), 0750);
        const auto moved = elsewhere.filePath("moved");
        Files::move(source, moved);
        check(moved, 0750);
        QVERIFY(!Files::isTaken(source));
        for (const auto& folder : { copy, moved }) {
            chmod(QFile::encodeName(folder + "/inner").constData(), 0700);
            Files::remove(folder);
        }
        QCOMPARE(Files::list(elsewhere.path()), QStringList());
    }

    /// Some programs keep tags and comments there.
    void aWriteProtectedCopyKeepsItsAttributes()
    {
        const OrdinaryRights ordinary;
        const QTemporaryDir folder;
        const auto original = folder.filePath("original");
        const auto copy = folder.filePath("copy");
        Files::createFile(original, "text", 0644);
        if (setxattr(pathBytes(original).constData(), "user.xdg.tags", "red", 3, 0) != 0)
            QSKIP("This disk keeps no attributes.");
        Files::setPermissions(original, 0444);
        Files::copy(original, copy);
        QCOMPARE(getxattr(pathBytes(copy).constData(), "user.xdg.tags", nullptr, 0), ssize_t(3));
        QCOMPARE(Files::attributes(copy)->permissions, 0444);
    }

    void copiesObeyTheRulesOfASharedFolder_data()
    {
        QTest::addColumn<bool>("hasRules");
        QTest::addColumn<int>("original");
        QTest::addColumn<int>("copy");
        QTest::newRow("only its group") << false << 0755 << 02755;
        QTest::newRow("its group may write") << true << 0755 << 02770;
        QTest::newRow("each may delete only their own") << true << 01755 << 03770;
        QTest::newRow("private") << true << 0700 << 02700;
        QTest::newRow("only to read") << true << 0555 << 02555;
    }
    void copiesObeyTheRulesOfASharedFolder()
    {
        QFETCH(bool, hasRules);
        QFETCH(int, original);
        TestContainer container;
        const auto shared = container.path("shared");
        Files::makeFolder(shared);
        chmod(QFile::encodeName(shared).constData(), 02775);
        // What "setfacl -d -m u::rwx,g::rwx,o::-" writes.
        const auto rules
            = QByteArray::fromHex("02000000 01000700ffffffff 04000700ffffffff 20000000ffffffff");
        if (hasRules
            && setxattr(QFile::encodeName(shared).constData(), "system.posix_acl_default",
                   rules.constData(), size_t(rules.size()), 0)
                != 0)
            QSKIP("This disk keeps no such rules.");

        const auto source = container.path("source");
        Files::makeFolder(source + "/inner");
        chmod(QFile::encodeName(source + "/inner").constData(), mode_t(original));
        Files::copy(source, shared + "/copy");
        struct stat copy;
        QCOMPARE(stat(QFile::encodeName(shared + "/copy/inner").constData(), &copy), 0);
        QTEST(int(copy.st_mode & 07777), "copy");
    }

    void copiesFromOthersAreClosedToThem_data()
    {
        QTest::addColumn<uint>("owner");
        QTest::addColumn<bool>("hasRules");
        QTest::addColumn<int>("folder");
        QTest::addColumn<int>("file");
        QTest::newRow("own") << 0U << false << 0777 << 0666;
        QTest::newRow("somebody else's") << 12345U << false << 0755 << 0644;
        QTest::newRow("own, with a list of users") << 0U << true << 0777 << 0666;
        QTest::newRow("somebody else's, with a list of users") << 12345U << true << 0755 << 0644;
    }
    void copiesFromOthersAreClosedToThem()
    {
        if (geteuid() != 0)
            QSKIP("Only root can give files away.");
        QFETCH(uint, owner);
        QFETCH(bool, hasRules);
        const TestContainer container;
        const auto source = container.path("source");
        Files::makeFolder(source);
        Files::createFile(source + "/file", "text");
        chmod(pathBytes(source).constData(), 0777);
        chmod(pathBytes(source + "/file").constData(), 0666);
        // What "setfacl -m u:12345:rwx,g::rwx,m::rwx,o::rwx" writes.
        const auto rules
            = QByteArray::fromHex("02000000 01000700ffffffff 0200070039300000"
                                  "04000700ffffffff 10000700ffffffff 20000700ffffffff");
        const auto hasList = [](const QString& path, const char* list) {
            return getxattr(pathBytes(path).constData(), list, nullptr, 0) > 0;
        };
        constexpr std::array lists { "system.posix_acl_access", "system.posix_acl_default" };
        for (const auto* list : lists) {
            if (hasRules
                && setxattr(pathBytes(source).constData(), list, rules.constData(),
                       size_t(rules.size()), 0)
                    != 0)
                QSKIP("This disk keeps no such rules.");
        }
        QCOMPARE(changeOwner(source, owner, owner), 0);

        const auto copy = container.path("copy");
        Files::copy(source, copy);
        for (const auto* list : lists)
            QCOMPARE(hasList(copy, list), hasRules && owner == 0);
        QTEST(Files::attributes(copy)->permissions, "folder");
        QTEST(Files::attributes(copy + "/file")->permissions, "file");
    }

    void theGroupGetsNoRightsThatOnlySomeHad()
    {
        if (geteuid() != 0)
            QSKIP("Only root can give files away.");
        const TestContainer container;
        const auto grades = container.path("grades");
        Files::createFile(grades, "text", 0600);
        // What "setfacl -m u:12345:rw" writes.
        const auto rules
            = QByteArray::fromHex("02000000 01000600ffffffff 0200060039300000"
                                  "04000000ffffffff 10000600ffffffff 20000000ffffffff");
        if (setxattr(pathBytes(grades).constData(), "system.posix_acl_access", rules.constData(),
                size_t(rules.size()), 0)
            != 0)
            QSKIP("This disk keeps no such rules.");
        for (const uint owner : { 0U, 12345U }) {
            QCOMPARE(changeOwner(grades, owner, owner), 0);
            const auto copy = container.path("copy" + QString::number(owner));
            Files::copy(grades, copy);
            QCOMPARE(Files::attributes(copy)->permissions, owner == 0 ? 0660 : 0600);
        }
        // Nor does it where a folder names those who share it: "setfacl -d -m u::rwx,g::rwx,o::-".
        const auto shared
            = QByteArray::fromHex("02000000 01000700ffffffff 04000700ffffffff 20000000ffffffff");
        Files::makeFolder(container.path("class"));
        QCOMPARE(setxattr(pathBytes(container.path("class")).constData(),
                     "system.posix_acl_default", shared.constData(), size_t(shared.size()), 0),
            0);
        Files::copy(grades, container.path("class/grades"));
        QCOMPARE(Files::attributes(container.path("class/grades"))->permissions, 0600);
    }

    void replacedFilesStayAsOpenAsTheyWere()
    {
        const TestContainer container;
        const auto marks = container.path("marks");
        Files::replaceContents(marks, "old");
        Files::setPermissions(marks, 0640);
        ExtendedAttributes(marks).setValue("xdg.tags", "school");
        // What "setfacl -d -m u::rwx,g::rwx,o::-" writes.
        const auto rules
            = QByteArray::fromHex("02000000 01000700ffffffff 04000700ffffffff 20000000ffffffff");
        if (setxattr(pathBytes(container.path("")).constData(), "system.posix_acl_default",
                rules.constData(), size_t(rules.size()), 0)
            != 0)
            QSKIP("This disk keeps no such rules.");
        Files::replaceContents(marks, "new");
        QCOMPARE(Files::attributes(marks)->permissions, 0640);
        QCOMPARE(ExtendedAttributes(marks).value("xdg.tags"), "school");
        // A new one is for those whom its folder names.
        Files::replaceContents(container.path("new"), "text");
        QCOMPARE(Files::attributes(container.path("new"))->permissions, 0660);
    }

    void theOldOwnerMayStillUseAReplacedFile()
    {
        if (geteuid() != 0)
            QSKIP("Only root can give files away.");
        const QTemporaryDir folder;
        Files::setPermissions(folder.path(), 0777);
        const auto marks = folder.filePath("marks");
        Files::createFile(marks, "old", 0600);
        QCOMPARE(changeOwner(marks, 12345, 12345), 0);
        // What "setfacl -m u:USER:rw,g::rw,o::r" writes.
        const auto rules = [](const char* user, const char* ownGroup) {
            return QByteArray::fromHex(QByteArray("02000000 01000600ffffffff 02000600") + user
                + " 0400" + ownGroup + "ffffffff 10000600ffffffff 20000400ffffffff");
        };
        constexpr auto* name = "system.posix_acl_access";
        const auto path = pathBytes(marks);
        auto list = rules("feff0000", "0600");
        if (setxattr(path.constData(), name, list.constData(), size_t(list.size()), 0) != 0)
            QSKIP("This disk keeps no such rules.");
        {
            const OrdinaryRights rights;
            Files::replaceContents(marks, "new");
        }
        QCOMPARE(getxattr(path.constData(), name, list.data(), size_t(list.size())), list.size());
        QCOMPARE(list.toHex(), rules("39300000", "0400").toHex());
    }

    void copiesDoWithoutLocksThatGoMeanwhile()
    {
        const TestContainer container;
        const auto source = container.path("source");
        Files::makeFolder(source);
        QStringList locks;
        for (int number = 0; number < 5; ++number) {
            locks.append(source + QStringLiteral("/.~lock.%1.odt#").arg(number));
            Files::createFile(locks.last(), "name");
        }
        Files::copy(source, container.path("copy"), [&](qint64) {
            while (!locks.isEmpty())
                QFile::remove(locks.takeFirst());
            return true;
        });
        QVERIFY(Files::list(container.path("copy")).size() <= 1);
    }

    /// The image of a disk is far larger than what it takes.
    void holesStayHoles_data() { copiesAndMovesAFolder_data(); }
    void holesStayHoles()
    {
        QFETCH(QString, destination);
        TestContainer container;
        const QTemporaryDir elsewhere(
            destination.isEmpty() ? container.path("XXXXXX") : destination + "/XXXXXX");
        constexpr qint64 gap = 64 << 20;
        QFile image(container.path("image"));
        QVERIFY(image.open(QIODevice::WriteOnly) && image.seek(gap) && image.write("data") == 4
            && image.resize(3 * gap));
        image.close();

        qint64 copied = 0;
        Files::copy(image.fileName(), elsewhere.filePath("copy"), [&](qint64 bytes) {
            copied += bytes;
            return true;
        });
        QCOMPARE(copied, 3 * gap);
        QFile copy(elsewhere.filePath("copy"));
        QCOMPARE(copy.size(), 3 * gap);
        QVERIFY(Files::attributes(copy.fileName())->allocatedSize < gap);
        QVERIFY(copy.open(QIODevice::ReadOnly) && copy.seek(gap));
        QCOMPARE(copy.read(4), "data");
    }

    void filesThatAreTooBigForTheDiskArentBegun()
    {
        const QTemporaryDir disk;
        const auto film = disk.filePath("film");
        Files::createFile(film, "text");
        const auto copy = disk.filePath("copy");
        bool isBegun = false;
        s_largestFile = 3;
        const auto refusal
            = failureOf([&] { Files::copy(film, copy, [&](qint64) { return isBegun = true; }); });
        s_largestFile = std::numeric_limits<off_t>::max();
        QCOMPARE(refusal, "「copy」太大，目标磁盘不能存放。");
        QVERIFY(!isBegun);
    }

    void aCancelledCopyLeavesNothing_data()
    {
        QTest::addColumn<Transfer>("transfer");
        QTest::newRow("copy") << Transfer(Files::copy);
        QTest::newRow("move to another disk") << Transfer(Files::move);
    }
    void aCancelledCopyLeavesNothing()
    {
        QFETCH(Transfer, transfer);
        const OrdinaryRights rights;
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto source = disk.filePath("folder");
        const auto destination = otherDisk.filePath("folder");
        const QByteArray large(5'000'000, 'x');
        for (const auto* folder : { "/a", "/b", "/c" }) {
            Files::makeFolder(source + folder);
            Files::replaceContents(source + folder + "/file", large);
        }
        const bool isCopy = QLatin1String(QTest::currentDataTag()) == "copy";
        const auto close = [&](int mode) {
            // Nothing can be taken out of such a folder, be it only half a copy.
            for (const auto* folder : { "/a", "/b", "/c" })
                chmod(QFile::encodeName(source + folder).constData(), isCopy ? mode : 0700);
        };
        close(0500);
        int stepsAllowed = 0;
        for (int code = -1; code != 0; ++stepsAllowed) {
            int steps = 0;
            const auto step = [&](qint64) { return steps++ < stepsAllowed; };
            code = codeOf([&] { transfer(source, destination, step); });
            if (code == 0)
                break;
            QCOMPARE(code, 512);
            QCOMPARE(Files::list(otherDisk.path()), QStringList());
            QCOMPARE(Files::contents(source + "/c/file"), large);
        }
        close(0700);
        QVERIFY(stepsAllowed > 15);
        QCOMPARE(Files::contents(destination + "/c/file"), large);
        QCOMPARE(Files::exists(source), isCopy);
        for (const auto* folder : { "/a", "/b", "/c" })
            chmod(QFile::encodeName(destination + folder).constData(), 0700);
    }

    /// An empty folder stays in its place, and would hide what is put there.
    void aDiskThatIsTakenOffIsMissed()
    {
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto folder = disk.filePath("backup");
        Files::makeLink(folder, otherDisk.path());
        const TargetDisk target(folder);
        QVERIFY(target.isStillThere());
        Files::remove(folder);
        Files::makeFolder(folder);
        QVERIFY(!target.isStillThere());
    }

    void aKilledTransferLeavesWholeItems_data() { aCancelledCopyLeavesNothing_data(); }
    void aKilledTransferLeavesWholeItems()
    {
        QFETCH(Transfer, transfer);
        const QTemporaryDir disk, notes;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const QStringList places { disk.filePath("folder"), otherDisk.filePath("folder") };
        const auto work = [&](const std::function<void()>& begin) {
            HiddenItem::keepNotesIn(notes.path());
            begin();
            transfer(places[0], places[1], {});
        };
        bool isDone = false;
        for (int lastChange = 1; !isDone; ++lastChange) {
            for (const auto* name : { "/a/file", "/b/file" }) {
                Files::makeFolder(places[0] + QString(name).left(2));
                Files::replaceContents(places[0] + name, "text");
            }
            int changes = 0;
            isDone = HaltedProcess::run(
                work, HaltedProcess::changesFiles, [&] { return ++changes < lastChange; });

            HiddenItem::keepNotesIn(notes.path());
            QTRY_COMPARE(Files::list(notes.path()), QStringList());
            int wholeItems = 0;
            for (const auto& place : places) {
                const auto items = Files::list(QFileInfo(place).path());
                if (items.isEmpty())
                    continue;
                QCOMPARE(items, QStringList("folder"));
                QCOMPARE(Files::contents(place + "/a/file"), "text");
                QCOMPARE(Files::contents(place + "/b/file"), "text");
                Files::remove(place);
                ++wholeItems;
            }
            QVERIFY(wholeItems > 0);
        }
    }

    /// Desktops mount sticks so that what strangers have prepared on them is harmless.
    void whatComesFromAStickGetsNoRights()
    {
        const QTemporaryDir disk, stick;
        const auto place = pathBytes(stick.path());
        if (mount("stick", place.constData(), "tmpfs", MS_NOSUID | MS_NODEV, nullptr) != 0)
            QSKIP("needs the right to mount");
        const auto unmount = qScopeGuard([&] { umount2(place.constData(), MNT_DETACH); });
        const auto program = stick.filePath("program");
        Files::createFile(program, "#!/bin/sh", 0755);
        QCOMPARE(chmod(pathBytes(program).constData(), 06755), 0);
        QCOMPARE(setxattr(pathBytes(program).constData(), "security.capability",
                     "\1\0\0\2\0\4\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 20, 0),
            0);
        Files::move(program, disk.filePath("program"));
        struct stat moved;
        QCOMPARE(stat(pathBytes(disk.filePath("program")).constData(), &moved), 0);
        QCOMPARE(moved.st_mode & 07777, 0755u);
        QVERIFY(getxattr(pathBytes(disk.filePath("program")).constData(), "security.capability",
                    nullptr, 0)
            < 0);

        const auto device = stick.filePath("device");
        constexpr dev_t null = 0x103;
        QCOMPARE(mknod(pathBytes(device).constData(), S_IFCHR | 0666, null), 0);
        for (const auto transfer : { Transfer(Files::copy), Transfer(Files::move) })
            QVERIFY_THROWS_EXCEPTION(
                FileError, transfer(device, disk.filePath("device"), CopyStep()));
        QVERIFY(!Files::exists(disk.filePath("device")));
        const auto deleted = stick.filePath("deleted in a container");
        QCOMPARE(mknod(pathBytes(deleted).constData(), S_IFCHR, 0), 0);
        Files::move(deleted, disk.filePath("deleted"));
        QVERIFY(Files::exists(disk.filePath("deleted")));
    }

    void aKilledMoveLosesNoChange_data()
    {
        QTest::addColumn<int>("mode");
        QTest::newRow("folder") << 0700;
        QTest::newRow("folder that can't go into another one") << 0500;
    }
    void aKilledMoveLosesNoChange()
    {
        QFETCH(int, mode);
        const OrdinaryRights rights;
        const QTemporaryDir disk, notes;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto source = disk.filePath("folder");
        const auto copy = otherDisk.filePath("folder");
        const auto work = [&](const std::function<void()>& begin) {
            HiddenItem::keepNotesIn(notes.path());
            begin();
            Files::move(source, copy);
        };
        bool isDone = false;
        for (int lastChange = 1; !isDone; ++lastChange) {
            Files::makeFolder(source + "/folder");
            Files::replaceContents(source + "/folder/file", "text");
            chmod(QFile::encodeName(source).constData(), mode);
            QByteArray saved = "text";
            int changes = 0;
            isDone = HaltedProcess::run(work, HaltedProcess::changesFiles, [&] {
                if (saved == "text" && Files::exists(copy)) {
                    saved = "changed";
                    Files::writeContents(source + "/folder/file", saved);
                }
                return ++changes < lastChange;
            });

            HiddenItem::keepNotesIn(notes.path());
            QTRY_COMPARE(Files::list(notes.path()), QStringList());
            QCOMPARE(Files::list(disk.path()), QStringList("folder"));
            QCOMPARE(Files::contents(source + "/folder/file"), saved);
            if (Files::exists(copy))
                QCOMPARE(Files::contents(copy + "/folder/file"), "text");
            QVERIFY(!isDone || !Files::exists(copy));
            for (const auto& left : { source, copy }) {
                chmod(QFile::encodeName(left).constData(), 0700);
                if (Files::exists(left))
                    Files::remove(left);
            }
        }
    }

    void lockedItems_data()
    {
        QTest::addColumn<QString>("locked");
        QTest::addColumn<int>("flag");
        QTest::newRow("a file") << "folder/4" << FS_IMMUTABLE_FL;
        QTest::newRow("the folder around") << "." << FS_APPEND_FL;
    }

    /// The rest of its folder would go, and the user be told of no permission.
    void lockedItems()
    {
        QFETCH(QString, locked);
        QFETCH(int, flag);
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto folder = disk.filePath("folder");
        Files::makeFolder(folder);
        for (int number = 0; number < 9; ++number)
            Files::replaceContents(folder + '/' + QString::number(number), "text");
        const FileDescriptor item(
            open(pathBytes(disk.filePath(locked)).constData(), O_RDONLY | O_CLOEXEC));
        int flags = 0;
        ioctl(item.number(), FS_IOC_GETFLAGS, &flags);
        const auto set = [&](int flags) { return ioctl(item.number(), FS_IOC_SETFLAGS, &flags); };
        if (set(flags | flag) != 0)
            QSKIP("needs root and a disk that knows locked files");
        const int removal = codeOf([&] { Files::remove(folder); });
        const int move = codeOf([&] { Files::move(folder, otherDisk.filePath("moved")); });
        set(flags);
        QCOMPARE(removal, 513);
        QCOMPARE(move, 513);
        QCOMPARE(Files::list(folder).size(), 9);
        QCOMPARE(Files::list(otherDisk.path()), QStringList());
    }

    /// As when root moves a program or a whole system.
    void aMoveToAnotherDiskKeepsRights()
    {
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto pipe = pathBytes(disk.filePath("pipe"));
        QCOMPARE(mkfifo(pipe.constData(), 0600), 0);
        QCOMPARE(chmod(pipe.constData(), 0666), 0);
        Files::move(disk.filePath("pipe"), otherDisk.filePath("pipe"));
        QCOMPARE(Files::attributes(otherDisk.filePath("pipe"))->permissions, 0666);

        constexpr auto capability = "security.capability";
        // One to open raw sockets.
        constexpr std::array<quint32, 5> rights { 0x02000001, 1 << 13, 0, 0, 0 };
        const auto program = disk.filePath("program");
        Files::replaceContents(program, "#!", 0755);
        if (setxattr(pathBytes(program).constData(), capability, rights.data(), sizeof rights, 0)
            != 0)
            QSKIP("needs root");
        Files::move(program, otherDisk.filePath("program"));
        std::array<quint32, 5> found {};
        QCOMPARE(getxattr(pathBytes(otherDisk.filePath("program")).constData(), capability,
                     found.data(), sizeof found),
            ssize_t(sizeof rights));
        QCOMPARE(found, rights);
    }

    /// Thunar would go on showing it.
    void aMovedItemGetsNoOtherNameInItsFolder()
    {
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        Files::replaceContents(disk.filePath("file"), "text");
        const FileDescriptor news(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
        inotify_add_watch(news.number(), pathBytes(disk.path()).constData(), IN_MOVED_TO);
        Files::move(disk.filePath("file"), otherDisk.filePath("file"));
        std::array<char, 4096> event;
        QCOMPARE(read(news.number(), event.data(), event.size()), -1);
        QCOMPARE(Files::list(disk.path()), QStringList());
    }

    /// A folder looks empty until the first copy is complete, and people tidy up.
    void nothingIsCopiedIntoTheTrash_data() { aCancelledCopyLeavesNothing_data(); }
    void nothingIsCopiedIntoTheTrash()
    {
        QFETCH(Transfer, transfer);
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto source = disk.filePath("file");
        Files::createFile(source, "text");
        Files::makeFolder(otherDisk.filePath("folder"));
        const auto step = [&](qint64 bytes) {
            // The file ends with such a step.
            if (bytes == 0)
                Files::move(otherDisk.filePath("folder"), otherDisk.filePath("trash"));
            return true;
        };
        const auto copy = otherDisk.filePath("folder/file");
        const HeldFolders held({ copy });
        QCOMPARE(
            failureOf([&] { transfer(source, held.wayTo(copy), step); }), "「folder」不存在。");
        QCOMPARE(Files::contents(source), "text");
        QCOMPARE(Files::list(otherDisk.filePath("trash")), QStringList());
    }

    void aFailureShowsThatTheHomeFolderIsNotMeant()
    {
        QCOMPARE(failureOf([] { Files::list("~/Music"); }), "「~/Music」不存在。");
    }

    void peopleReadTheNameOfAHeldFolder()
    {
        const QTemporaryDir folder;
        const auto itself = folder.path() + "/.";
        const HeldFolders held({ itself });
        QCOMPARE(held.pathOf(held.wayTo(itself)), folder.path());
        QCOMPARE(held.pathOf(held.wayTo(folder.filePath("a"))), folder.filePath("a"));
    }

    void whatIsIncompleteIsNotCopied()
    {
        const QTemporaryDir disk, notes;
        HiddenItem::keepNotesIn(notes.path());
        const auto folder = disk.filePath("folder");
        Files::makeFolder(folder);
        Files::createFile(folder + "/other", "text");
        Files::createFile(disk.filePath("file"), "text");
        Files::copy(disk.filePath("file"), folder + "/file", [&](qint64 bytes) {
            if (bytes > 0)
                Files::copy(folder, disk.filePath("copy"));
            return true;
        });
        QCOMPARE(Files::list(folder), QStringList({ "file", "other" }));
        QCOMPARE(Files::list(disk.filePath("copy")), QStringList("other"));
    }

    /// Root moves things out of folders in which others may exchange anything meanwhile.
    void aHiddenOriginalIsNoWayElsewhere()
    {
        const QTemporaryDir folder;
        const auto at = [&](const QString& name) { return folder.filePath(name); };
        Files::makeFolder(at("shared"));
        Files::createFile(at("shared/passwd"), "moved");
        Files::createFile(at("passwd"), "of the system");
        const FileDescriptor shared(open(pathBytes(at("shared")).constData(), O_PATH | O_CLOEXEC));
        HiddenItem original(shared.number(), "passwd");
        QVERIFY(original.take("passwd"));
        const auto hidden = at("shared/" + Files::list(at("shared")).first());
        Files::move(hidden, at("aside"));
        Files::makeLink(hidden, folder.path());
        QVERIFY(original.remove());
        QCOMPARE(Files::contents(at("passwd")), "of the system");
        QCOMPARE(Files::list(at("aside")), QStringList());
    }

    void namesWhatCouldNotBeDeleted()
    {
        const QTemporaryDir folder;
        const auto stuck = folder.filePath("a/inner/stuck");
        Files::makeFolder(QFileInfo(stuck).path());
        Files::createFile(stuck, "text");
        s_stuckFile = "stuck";
        const auto removal = Outcome<void>::of([&] { Files::remove(folder.filePath("a") + '/'); });
        s_stuckFile.clear();
        QCOMPARE(errorAs<FileError>(removal.error())->path, stuck);
    }

    /// Root deletes in folders of others, too.
    void aDeletionIsLedNowhereElse()
    {
        const QTemporaryDir folder;
        const auto at = [&](const QString& name) { return folder.filePath(name); };
        for (const auto* name : { "theirs/a/file", "system/a/file" }) {
            Files::makeFolder(QFileInfo(at(name)).path());
            Files::createFile(at(name), "text");
        }
        TreeRemoval::run(at("theirs/a"), [&] {
            if (!Files::isTaken(at("aside"))) {
                Files::move(at("theirs"), at("aside"));
                Files::makeLink(at("theirs"), at("system"));
            }
            return true;
        });
        QCOMPARE(Files::contents(at("system/a/file")), "text");
        QCOMPARE(Files::list(at("aside")), QStringList());
    }

    void aMoveToAnotherDiskIsLedNowhereElse()
    {
        const QTemporaryDir folder;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto at = [&](const QString& name) { return folder.filePath(name); };
        for (const auto* name : { "theirs/a/file", "own/a/file" }) {
            Files::makeFolder(QFileInfo(at(name)).path());
            Files::createFile(at(name), name);
        }
        Files::move(at("theirs/a"), otherDisk.filePath("a"), [&](qint64) {
            if (!Files::isTaken(at("aside"))) {
                Files::move(at("theirs"), at("aside"));
                Files::makeLink(at("theirs"), at("own"));
            }
            return true;
        });
        QCOMPARE(Files::contents(otherDisk.filePath("a/file")), "theirs/a/file");
        QCOMPARE(Files::contents(at("own/a/file")), "own/a/file");
        QCOMPARE(Files::list(at("aside")), QStringList());
    }

    /// People go on working in a folder while it is on its way to another disk.
    void aMoveLosesNoChange_data()
    {
        QTest::addColumn<QString>("moved");
        QTest::addColumn<QString>("changed");
        QTest::addColumn<bool>("isReplaced");
        QTest::newRow("file") << "folder/a/file"
                              << "folder/a/file" << false;
        QTest::newRow("file in a folder") << "folder"
                                          << "folder/a/file" << false;
        QTest::newRow("saved by an editor") << "folder"
                                            << "folder/a/file" << true;
        QTest::newRow("new file") << "folder"
                                  << "folder/a/new" << true;
    }
    void aMoveLosesNoChange()
    {
        QFETCH(QString, moved);
        QFETCH(QString, changed);
        QFETCH(bool, isReplaced);
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        Files::makeFolder(disk.filePath("folder/a"));
        Files::replaceContents(disk.filePath("folder/a/file"), "text");
        const auto step = [&](qint64 bytes) {
            // Each item ends with such a step.
            if (bytes == 0 && isReplaced)
                Files::replaceContents(disk.filePath(changed), "new text");
            else if (bytes == 0)
                Files::writeContents(disk.filePath(changed), "new text");
            return true;
        };
        const int code
            = codeOf([&] { Files::move(disk.filePath(moved), otherDisk.filePath("moved"), step); });
        QCOMPARE(code, 512);
        QCOMPARE(Files::contents(disk.filePath(changed)), "new text");
        QCOMPARE(Files::list(disk.path()), QStringList("folder"));
        QCOMPARE(Files::list(otherDisk.path()), QStringList());
    }

    void whatGoesDuringACopyIsLeftOut()
    {
        const QTemporaryDir disk;
        const auto folder = disk.filePath("folder");
        Files::makeFolder(folder);
        for (const auto* name : { "/a", "/b", "/c" })
            Files::createFile(folder + name, "text");
        const auto leftOut = Files::copyWhatIsPossible(folder, disk.filePath("copy"), [&](qint64) {
            for (const auto& name : Files::list(folder))
                Files::remove(folder + '/' + name);
            return true;
        });
        QCOMPARE(leftOut.size(), 2U);
        QCOMPARE(Files::list(disk.filePath("copy")).size(), 1);
    }

    void aMoveSaysThatItsFolderHasStayed_data()
    {
        QTest::addColumn<Work>("change");
        QTest::newRow("downloads end") << Work([](const QString& folder) {
            for (const auto& name : Files::list(folder).filter(".part"))
                Files::move(folder + '/' + name, folder + '/' + name.chopped(5));
        });
        QTest::newRow("a log is written") << Work([](const QString& folder) {
            Files::writeContents(folder + "/logs/server", "more text");
        });
    }
    void aMoveSaysThatItsFolderHasStayed()
    {
        QFETCH(Work, change);
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto folder = disk.filePath("folder");
        Files::makeFolder(folder + "/logs");
        for (const auto* name : { "/a.part", "/b.part", "/logs/server" })
            Files::createFile(folder + name, "text");
        try {
            Files::move(folder, otherDisk.filePath("folder"), [&](qint64) {
                change(folder);
                return true;
            });
            QFAIL("It was moved.");
        } catch (const FileError& error) {
            QCOMPARE(error.systemError, EINPROGRESS);
            QCOMPARE(error.path, folder);
        }
        QCOMPARE(Files::list(folder).size(), 3);
        QCOMPARE(Files::list(otherDisk.path()), QStringList());

        // It may go just after its folder was read.
        try {
            CopiedItems().requireUnchanged(AT_FDCWD, "gone", "gone");
            QFAIL("It is still there.");
        } catch (const FileError& error) {
            QCOMPARE(error.systemError, EINPROGRESS);
        }
    }

    void aCopyThatCantReadItsItemsCanBeCancelled()
    {
        const OrdinaryRights rights;
        const QTemporaryDir disk;
        const auto folder = disk.filePath("folder");
        Files::makeFolder(folder);
        for (const auto* name : { "/a", "/b", "/c" })
            Files::createFile(folder + name, "text", 0);
        int items = 0;
        const auto isWanted = [&](qint64) { return ++items < 3; };
        const auto copy
            = [&] { Files::copyWhatIsPossible(folder, disk.filePath("copy"), isWanted); };
        QCOMPARE(codeOf(copy), 512);
        QCOMPARE(Files::list(disk.path()), QStringList("folder"));
    }

    /// It still lies there while it is on its way, and people tidy up.
    void theCopyOfADeletedItemStays_data() { aCancelledCopyLeavesNothing_data(); }
    void theCopyOfADeletedItemStays()
    {
        QFETCH(Transfer, transfer);
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto deleteAfter = [&](const char* copied) {
            return [&, copied](qint64 bytes) {
                if (bytes == 0 && Files::exists(disk.filePath(copied)))
                    Files::remove(disk.filePath(copied));
                return true;
            };
        };
        Files::createFile(disk.filePath("file"), "text");
        transfer(disk.filePath("file"), otherDisk.filePath("file"), deleteAfter("file"));
        QCOMPARE(Files::contents(otherDisk.filePath("file")), "text");

        for (const auto* name : { "folder/a", "folder/b" }) {
            Files::makeFolder(disk.filePath("folder"));
            Files::createFile(disk.filePath(name), "text");
        }
        const auto copy = otherDisk.filePath("folder");
        QCOMPARE(
            codeOf([&] { transfer(disk.filePath("folder"), copy, deleteAfter("folder")); }), 260);
        QCOMPARE(Files::list(copy).size(), 1);
        QCOMPARE(Files::contents(copy + '/' + Files::list(copy).first()), "text");
    }

    /// Nobody shall take half of it for the whole.
    void noHalfCopyStaysOfARenamedItem_data() { aCancelledCopyLeavesNothing_data(); }
    void noHalfCopyStaysOfARenamedItem()
    {
        QFETCH(Transfer, transfer);
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        Files::makeFolder(disk.filePath("folder"));
        Files::createFile(disk.filePath("folder/a"), "text");
        const auto renameAndCancel = [&](qint64) {
            Files::move(disk.filePath("folder"), disk.filePath("renamed"));
            return false;
        };
        codeOf([&] {
            transfer(disk.filePath("folder"), otherDisk.filePath("folder"), renameAndCancel);
        });
        QCOMPARE(Files::list(otherDisk.path()), QStringList());
        QCOMPARE(Files::contents(disk.filePath("renamed/a")), "text");
    }

    /// Something in it may be in use, on a share for example.
    void theCopyStaysWhenItsOriginalCantGo()
    {
        const QTemporaryDir disk;
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        Files::makeFolder(disk.filePath("folder"));
        Files::createFile(disk.filePath("folder/file"), "text");
        const auto move
            = [&] { Files::move(disk.filePath("folder"), otherDisk.filePath("folder")); };
        QCOMPARE(errorWhenRefused(SYS_unlinkat, EBUSY, move), ENOTRECOVERABLE);
        QCOMPARE(Files::contents(otherDisk.filePath("folder/file")), "text");
        QCOMPARE(Files::list(disk.path()), QStringList("folder"));
    }

    /// On a Windows disk that everybody may change, all files belong to root.
    void disksThatKeepNoRightsTakeFiles()
    {
        const TestContainer container;
        const auto folder = container.path("folder");
        const auto work = [&] {
            Files::replaceContents(folder + "/file", "text");
            Archive::create(container.path("a.tar"), folder);
            Archive::extract(container.path("a.tar"), container.path());
            Files::copy(folder, container.path("copy"));
        };
        Files::makeFolder(folder);
        QCOMPARE(errorWhenRefused(SYS_fchmod, EPERM, work), 0);
        QCOMPARE(Files::contents(container.path("copy/file")), "text");
    }

    /// Those of Windows take names that differ only in case for the same.
    void disksTellWhichNameTheyTakeForAnother()
    {
        const TestContainer container;
        const auto folder = container.path("folder");
        Files::makeFolder(folder);
        Files::makeLink(folder + "/link", "elsewhere");
        const auto copy = [&] {
            try {
                Files::copy(folder, container.path("copy"));
            } catch (const FileError& error) {
                // People look for it there.
                if (error.path == folder + "/link")
                    throw;
            }
        };
        QCOMPARE(errorWhenRefused(SYS_symlinkat, EEXIST, copy), ENOTUNIQ);
        QCOMPARE(Files::list(container.path()), QStringList("folder"));
    }

    /// USB sticks do: there people would look for missing rights.
    void disksWithoutLinksSaySo()
    {
        const TestContainer container;
        Files::makeFolder(container.path("folder"));
        Files::makeLink(container.path("folder/link"), "elsewhere");
        Archive::create(container.path("a.tar"), container.path("folder"));
        const QList<std::function<void()>> attempts {
            [&] { Files::copy(container.path("folder"), container.path("copy")); },
            [&] { Archive::extract(container.path("a.tar"), container.path("unpacked")); },
        };
        for (const auto& attempt : attempts)
            QCOMPARE(errorWhenRefused(SYS_symlinkat, EPERM, attempt), EOPNOTSUPP);
    }

    void serversMayShowTheFileBehindALink()
    {
        const TestContainer container;
        Files::makeFolder(container.path("folder"));
        Files::makeLink(container.path("folder/link"), "elsewhere");
        s_showsFilesBehindLinks = true;
        Files::copy(container.path("folder"), container.path("copy"));
        Files::makeLink(container.path("other"), "elsewhere");
        s_showsFilesBehindLinks = false;
        QVERIFY(Files::exists(container.path("copy/link")));
        QVERIFY(Files::exists(container.path("other")));
    }

    /// What lies there isn't in the folder that is deleted, nor in a copy that was called off.
    void serversMayShowTheFolderBehindALink()
    {
        const QTemporaryDir disk;
        const auto elsewhere = disk.filePath("elsewhere");
        const auto folder = disk.filePath("folder");
        const auto copy = [&] {
            int steps = 0;
            Files::copy(folder, disk.filePath("copy"), [&](qint64) { return ++steps < 4; });
        };
        const QList<std::function<void()>> removals { copy, [&] { Files::remove(folder); } };
        for (const auto& remove : removals) {
            Files::makeFolder(folder + "/link");
            Files::replaceContents(folder + "/link/photo", "photo");
            s_folderBehindLink = pathBytes(elsewhere);
            codeOf(remove);
            s_folderBehindLink.clear();
            QCOMPARE(Files::contents(elsewhere + "/photo"), "photo");
            Files::remove(elsewhere);
        }
    }

    /// To such a disk a new name that differs only in case is the item's own.
    void namesChangeTheirCaseOnEveryDisk()
    {
        const TestContainer container;
        Files::createFile(container.path("Photo.JPG"), "text");
        const auto move = [&](const char* name) {
            return errorWhenRefused(SYS_renameat2, EEXIST,
                [&] { Files::move(container.path("Photo.JPG"), container.path(name)); });
        };
        QCOMPARE(move("other.jpg"), EEXIST);
        QCOMPARE(move("Photo.jpg"), 0);
        QCOMPARE(Files::list(container.path()), QStringList("Photo.jpg"));
        Files::createFile(container.path("Photo.JPG"), "other");
        QCOMPARE(move("Photo.jpg"), EEXIST);
        QCOMPARE(Files::contents(container.path("Photo.jpg")), "text");
    }

    /// Many of them can't refuse a taken name while they rename.
    void sharesMoveFilesWithoutReplacingOthers()
    {
        const TestContainer container;
        Files::createFile(container.path("a"), "text");
        Files::createFile(container.path("taken"), "of others");
        const auto move = [&](const char* name) {
            return errorWhenRefused(SYS_renameat2, EINVAL,
                [&] { Files::move(container.path("a"), container.path(name)); });
        };
        QCOMPARE(move("taken"), EEXIST);
        QCOMPARE(Files::contents(container.path("taken")), "of others");
        s_stuckFile = pathBytes(container.path("a"));
        // Whoever hears that the name is taken tries the next one.
        QCOMPARE(move("b"), EIO);
        s_stuckFile.clear();
        QCOMPARE(move("c"), 0);
        QCOMPARE(Files::list(container.path()), QStringList({ "b", "c", "taken" }));
    }

    void keepsWhatIsInAFolderThatCantGo()
    {
        const QTemporaryDir folder;
        const auto kept = folder.filePath("inner/kept.txt");
        Files::makeFolder(folder.filePath("inner"));
        Files::writeContents(kept, "text");
        for (const auto* path : { "inner/.", "inner/./", "inner/.." }) {
            QVERIFY_EXCEPTION_THROWN(Files::remove(folder.filePath(path)), FileError);
            QVERIFY2(Files::exists(kept), path);
        }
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

    void workOnADeadDiskChangesNothingLater()
    {
        const Answer<bool> isDiskBack;
        const Answer<bool> hasGoneOn;
        const auto work = [=](const auto& goOn) {
            isDiskBack.wait();
            hasGoneOn.give(bool(Outcome<void>::of(goOn)));
        };
        try {
            whileDiskAnswers(
                FileError::Access::Writing, "/share/a", work, std::chrono::milliseconds(100));
            QFAIL("It was waited for.");
        } catch (const FileError& error) {
            QCOMPARE(error.systemError, ETIMEDOUT);
        }
        isDiskBack.give(true);
        QCOMPARE(hasGoneOn.wait(), false);
    }

    void theDiskBehindALinkIsWaitedFor()
    {
        TestContainer container;
        Files::makeFolder(container.path("folder"));
        QFile::link("folder", container.path("link"));
        const auto wait = [&] { waitForDisk(container.path("link")); };
        QCOMPARE(errorWhenRefused(SYS_syncfs, EIO, wait), EIO);
    }

    void placesStay_data()
    {
        QTest::addColumn<QString>("home");
        QTest::addColumn<QString>("item");
        QTest::newRow("home folder") << "users/anna"
                                     << "users/anna";
        QTest::newRow("with a slash at its end") << "users/anna"
                                                 << "users/anna//";
        QTest::newRow("itself in it") << "users/anna"
                                      << "users/anna/.";
        QTest::newRow("from inside") << "users/anna"
                                     << "users/anna/folder/..";
        QTest::newRow("behind a link") << "users/anna"
                                       << "link/.";
        QTest::newRow("what holds it") << "users/anna"
                                       << "users";
        QTest::newRow("link that leads to it") << "link"
                                               << "link";
        QTest::newRow("what it leads to") << "link"
                                          << "users/anna";
        QTest::newRow("mounted a second time") << "users/anna"
                                               << "disk";
        QTest::newRow("mounted disk") << "elsewhere"
                                      << "disk";
        QTest::newRow("folder with a mounted disk") << "elsewhere"
                                                    << ".";
    }
    void placesStay()
    {
        QFETCH(QString, home);
        QFETCH(QString, item);
        const QTemporaryDir folder;
        const auto at = folder.path() + '/';
        Files::makeFolder(at + "users/anna/folder");
        Files::createFile(at + "users/anna/letter", "text");
        QFile::link("users/anna", at + "link");
        Files::makeFolder(at + "disk");
        const bool isMounted = mount(pathBytes(at + "users/anna").constData(),
                                   pathBytes(at + "disk").constData(), nullptr, MS_BIND, nullptr)
            == 0;
        const auto unmount
            = qScopeGuard([&] { umount2(pathBytes(at + "disk").constData(), MNT_DETACH); });
        if (!isMounted && (item == "disk" || item == "."))
            QSKIP("needs the right to mount");
        const auto previous = qgetenv("HOME");
        const auto restore = qScopeGuard([&] { qputenv("HOME", previous); });
        qputenv("HOME", pathBytes(at + home));

        // A folder with a disk in it may go elsewhere, the disk goes with it.
        using Work = std::function<void(const QString&)>;
        QList<Work> attempts { Files::remove };
        if (item != ".")
            attempts << [&](const QString& path) { Files::move(path, at + "moved"); }
                     << Trash::take;
        for (const auto& attempt : attempts)
            QCOMPARE(codeOf([&] { attempt(at + item); }), FileError::WriteUnknown);
        QCOMPARE(Files::contents(at + "link/letter"), "text");
    }

    /// The disk's names don't tell that the copy would go with the original.
    void foldersStayWhenTheirTargetIsAPartOfThem()
    {
        const QTemporaryDir folder;
        const auto original = folder.filePath("original");
        const auto disk = folder.filePath("disk");
        Files::makeFolder(original + "/part");
        Files::makeFolder(disk);
        Files::createFile(original + "/letter", "text");
        if (mount(pathBytes(original + "/part").constData(), pathBytes(disk).constData(), nullptr,
                MS_BIND, nullptr)
            != 0)
            QSKIP("needs the right to mount");
        const auto unmount = qScopeGuard([&] { umount2(pathBytes(disk).constData(), MNT_DETACH); });
        for (auto* transfer : { static_cast<void (*)(const QString&, const QString&)>(Files::move),
                 static_cast<void (*)(const QString&, const QString&)>(Files::copy) })
            QVERIFY_EXCEPTION_THROWN(transfer(original, disk + "/original"), FileError);
        QCOMPARE(Files::contents(original + "/letter"), "text");
        QVERIFY(isInside(disk, original));
        QVERIFY(!isInside(original, disk));
    }

    void hidesSeveralItemsAtTheSameTime()
    {
        const QTemporaryDir folder;
        std::vector<std::thread> clicks;
        for (const auto* name : { "a", "b", "c", "d", "e", "f" }) {
            Files::createFile(folder.filePath(name), {});
            clicks.emplace_back([path = folder.filePath(name)] { setHiddenItem(path, true); });
        }
        for (auto& click : clicks)
            click.join();
        QCOMPARE(Files::contents(folder.filePath(".hidden")).size(), 12);
    }

    void allWhoShareAFolderHideItemsThere()
    {
        const QTemporaryDir folder;
        Files::setPermissions(folder.path(), 0777);
        const auto item = folder.filePath("item");
        Files::createFile(item, {});
        Files::createFile(folder.filePath(".hidden"), "other\n", 0444);
        const OrdinaryRights rights;
        QVERIFY(setHiddenItems({ item }, true).isEmpty());
        QCOMPARE(Files::contents(folder.filePath(".hidden")), "other\nitem\n");
    }

    /// An unpacked archive could add commands to one.
    void hiddenNamesGoToNoOtherFile()
    {
        const QTemporaryDir folder;
        const auto item = folder.filePath("rm important");
        const auto list = folder.filePath(".hidden");
        Files::createFile(item, {});
        Files::createFile(folder.filePath("profile"), "rm important\n");
        Files::createFile(folder.filePath("dot-hidden"), "other\n");
        for (const auto* target : { "profile", "missing" }) {
            Files::makeLink(list, target);
            QCOMPARE(setHiddenItems({ item }, false).size(), 1);
            QCOMPARE(setHiddenItems({ item }, true).size(), 1);
            leaveHiddenList(item);
            Files::remove(list);
        }
        QCOMPARE(Files::contents(folder.filePath("profile")), "rm important\n");
        QVERIFY(!Files::exists(folder.filePath("missing")));
        Files::makeLink(list, "dot-hidden");
        QVERIFY(setHiddenItems({ item }, true).isEmpty());
        QCOMPARE(Files::contents(folder.filePath("dot-hidden")), "other\nrm important\n");
    }

    void aFolderThatOthersLockHoldsUpNobody()
    {
        const QTemporaryDir folder;
        const auto item = folder.filePath("item");
        Files::createFile(item, {});
        const FileDescriptor locked(
            open(QFile::encodeName(folder.path()).constData(), O_RDONLY | O_CLOEXEC));
        QCOMPARE(flock(locked.number(), LOCK_SH), 0);
        QVERIFY(setHiddenItems({ item }, true).isEmpty());
        QVERIFY(isHiddenItem(item));
    }

    void thousandsOfItemsAreShownAgain()
    {
        const QTemporaryDir folder;
        QByteArray names = "other\n";
        QStringList paths;
        for (int number = 0; number < 3000; ++number) {
            names += QByteArray::number(number) + '\n';
            paths.append(folder.filePath(QString::number(number)));
        }
        Files::createFile(folder.filePath(".hidden"), names);
        QVERIFY(setHiddenItems(paths, false).isEmpty());
        QCOMPARE(Files::contents(folder.filePath(".hidden")), "other\n");
    }

    void takesTheNextNameWhenSomebodyIsFaster()
    {
        const QTemporaryDir folder;
        const auto choose = [&] { return uniqueDestinationPath(folder.filePath("new")); };
        const auto made = makeAtFreePath(choose, [&](const QString& path) {
            if (Files::list(folder.path()).isEmpty())
                Files::createFile(path, "theirs");
            Files::createFile(path, "ours");
        });
        QCOMPARE(made, folder.filePath("new 2"));
        QCOMPARE(Files::contents(folder.filePath("new")), "theirs");
    }

    void choosesNamesOfTheirOwnAtTheSameMoment()
    {
        const QTemporaryDir folder;
        std::atomic<int> arrivals = 0;
        std::atomic<int> failures = 0;
        const auto copyAll = [&] {
            for (int number = 1; number <= 1000; ++number) {
                ++arrivals;
                while (arrivals < 2 * number)
                    std::this_thread::yield();
                try {
                    const auto wanted = folder.filePath(QString::number(number));
                    Files::createFile(PathClaim::ofFreeName(wanted)->path(), {});
                } catch (const FileError&) {
                    ++failures;
                }
            }
        };
        std::thread other(copyAll);
        copyAll();
        other.join();
        QCOMPARE(failures, 0);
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

    void replacesOnlyWhatTheUserMayWrite()
    {
        const QTemporaryDir folder;
        const auto folderPath = QFile::encodeName(folder.path());
        const auto closed = folder.filePath("closed");
        const auto shared = folder.filePath("shared");
        Files::replaceContents(closed, "old", 0444);
        Files::replaceContents(shared, "old");
        Files::setPermissions(shared, 0664);
        const auto group = Files::attributes(shared)->group;
        // Where new files belong to another group, as far as this user can have that.
        constexpr gid_t nogroup = 65534;
        const bool hasOtherGroup = chown(folderPath.constData(), uid_t(-1), nogroup) == 0;
        chmod(folderPath.constData(), hasOtherGroup ? 02777 : 0777);
        Files::replaceContents(shared, "mine");
        QCOMPARE(Files::attributes(shared)->group, group);
        std::array<int, 3> codes;
        QByteArray left;
        {
            const OrdinaryRights rights;
            codes[0] = codeOf([&] { Files::replaceContents(closed, "new"); });
            left = Files::contents(closed);
            codes[1] = codeOf([&] { replaceOwnFile(closed, "new"); });
            codes[2] = codeOf([&] { Files::replaceContents(shared, "new"); });
        }
        QCOMPARE(codes, (std::array { 513, 0, 0 }));
        QCOMPARE(left, "old");
        QCOMPARE(Files::contents(closed), "new");
        QCOMPARE(Files::contents(shared), "new");
        QCOMPARE(Files::attributes(shared)->group, group);
    }

    void namesThatSomeDisksRefuseAreExplained()
    {
        for (const auto* name : { "a?", "a.", "a\tb", "a\nb", "aux", "Con.txt" }) {
            const auto error = FileError::fromSystem(
                FileError::Access::Writing, EINVAL, QStringLiteral("/disk/") + name);
            QVERIFY2(!error.text().contains(strerror(EINVAL)), name);
        }
        // FAT and NTFS refuse such a name for different reasons.
        for (const int reason : { EINVAL, EILSEQ }) {
            const auto error = FileError::fromSystem(
                FileError::Access::Writing, reason, pathText("/disk/caf\xe9"));
            QVERIFY(error.text().contains("UTF-8"));
        }
    }

    void notesWaitForTheirDisk()
    {
        TestContainer container;
        const auto place = container.path("disk");
        const auto notes = container.path("notes");
        Files::makeFolder(place);
        Files::makeFolder(notes);
        ScriptedVolumes volumes;
        volumes.put(place, {});
        const auto following = DiskPlaces::follow();
        Files::makeLink(notes + "/a", place + "/.copy-a");
        // Looked at after the other one.
        Files::makeLink(notes + "/b", container.path(".copy-b"));
        // No note, but a link of the user's.
        Files::makeFolder(container.path("own"));
        Files::makeLink(notes + "/Own", container.path("own"));
        HiddenItem::keepNotesIn(notes);
        QTRY_COMPARE(Files::list(notes), QStringList({ "Own", "a" }));
        QVERIFY(Files::exists(container.path("own")));

        Files::writeContents(place + "/.copy-a", "half");
        HiddenItem::tidyLeft();
        QTRY_COMPARE(Files::list(notes), QStringList("Own"));
        QCOMPARE(Files::list(place), QStringList());
    }

    void aKilledReplacementLeavesOneFile()
    {
        const QTemporaryDir disk, notes;
        const auto file = disk.filePath("file");
        const auto work = [&](const std::function<void()>& begin) {
            HiddenItem::keepNotesIn(notes.path());
            begin();
            Files::replaceContents(file, "new");
        };
        bool isDone = false;
        for (int lastChange = 1; !isDone; ++lastChange) {
            Files::writeContents(file, "old");
            int changes = 0;
            isDone = HaltedProcess::run(
                work, HaltedProcess::changesFiles, [&] { return ++changes < lastChange; });

            HiddenItem::keepNotesIn(notes.path());
            QTRY_COMPARE(Files::list(notes.path()), QStringList());
            QCOMPARE(Files::list(disk.path()), QStringList("file"));
            QVERIFY(isDone || Files::contents(file) == "old" || Files::contents(file) == "new");
        }
        QCOMPARE(Files::contents(file), "new");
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
        const int writing = codeOf([&] { Files::writeContents(file, large); });
        const int appending = codeOf([&] { Files::appendContents(file, large); });
        const int copying = codeOf([&] { Files::copy(folder, container.path("copy")); });
        const int moving = codeOf([&] { Files::move(folder, otherDisk.filePath("moved")); });
        setrlimit(RLIMIT_FSIZE, &limit);
        QCOMPARE(replacing, 512);
        QCOMPARE(writing, 512);
        QCOMPARE(appending, 512);
        QCOMPARE(copying, 512);
        QCOMPARE(moving, 512);
        QCOMPARE(Files::contents(file), "old");
        QCOMPARE(Files::contents(folder + "/large"), large);
        QCOMPARE(Files::list(container.path()), QStringList({ "file", "folder" }));
        QCOMPARE(Files::list(otherDisk.path()), QStringList());
    }

    void aFullDiskKeepsTheOldContents()
    {
        const MemoryDisk disk("size=64k");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        const auto file = disk.path("file");
        const QByteArray large(100'000, 'x');
        Files::writeContents(file, "older");
        Files::writeContents(file, "old");
        for (auto* write : { Files::writeContents, Files::appendContents }) {
            QCOMPARE(codeOf([&] { write(file, large); }), FileError::WriteOutOfSpace);
            QCOMPARE(Files::contents(file), "old");
            QCOMPARE(codeOf([&] { write(disk.path("new"), large); }), FileError::WriteOutOfSpace);
            QCOMPARE(Files::list(disk.path()), QStringList("file"));
        }
        Files::appendContents(file, "er");
        QCOMPARE(Files::contents(file), "older");
    }

    /// Otherwise people look for a fault of their disk.
    void fullServersThatOnlyFailAreToldFromBrokenOnes()
    {
        const TestContainer container;
        const MemoryDisk disk("size=64k");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        const auto file = container.path("file");
        Files::createFile(file, "text");
        const std::array<std::function<void()>, 4> writers {
            [&] { Files::copy(file, disk.path("copy")); },
            [&] { Files::createFile(disk.path("new"), "text"); },
            [&] { Files::replaceContents(disk.path("changed"), "text"); },
            [&] { Files::writeContents(disk.path("written"), "text"); },
        };
        for (const auto& write : writers)
            QCOMPARE(errorWhenRefused(SYS_write, EIO, write), EIO);
        Files::createFile(disk.path("full"), QByteArray(65536, 'x'));
        for (const auto& write : writers)
            QCOMPARE(errorWhenRefused(SYS_write, EIO, write), ENOSPC);
    }

    void aDriveThatTellsItOnlyInTheEndKeepsTheOldContents()
    {
        const TestContainer container;
        const auto file = container.path("file");
        Files::createFile(file, "old");
        const auto replace = [&] { Files::replaceContents(file, "new"); };
        QCOMPARE(errorWhenRefused(SYS_close, ENOSPC, replace), ENOSPC);
        QCOMPARE(Files::contents(file), "old");
        const auto append = [&] { Files::appendContents(file, "er"); };
        QCOMPARE(errorWhenRefused(SYS_close, ENOSPC, append), ENOSPC);
        QCOMPARE(Files::contents(file), "old");
    }

    void disksThatTellNothingTakeLongerTexts()
    {
        const TestContainer container;
        const auto file = container.path("file");
        Files::createFile(file, "old");
        const auto write = [&] { Files::writeContents(file, "longer"); };
        const auto writeUntold = [&] { errorWhenRefused(SYS_fdatasync, EINVAL, write); };
        errorWhenRefused(SYS_fallocate, EOPNOTSUPP, writeUntold);
        QCOMPARE(Files::contents(file), "longer");
    }

    void serversThatTakeWholeFilesTakeNewTexts()
    {
        const OrdinaryRights rights;
        const QTemporaryDir folder;
        const auto file = folder.filePath("file");
        Files::createFile(file, "old");
        s_takesWholeFiles = true;
        const auto reset = qScopeGuard([] { s_takesWholeFiles = false; });
        for (const auto* text : { "longer", "", "new" }) {
            Files::writeContents(file, text);
            QCOMPARE(Files::contents(file), text);
        }
        Files::setPermissions(file, 0444);
        QCOMPARE(codeOf([&] { Files::writeContents(file, "newer"); }), 513);
        QCOMPARE(Files::contents(file), "new");
    }

    void aFullDiskHasNoRoomForATrash()
    {
        MemoryDisk disk("nr_inodes=2");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        Files::writeContents(disk.path("file"), "");
        QCOMPARE(codeOf([&] { Trash::take(disk.path("file")); }), FileError::WriteOutOfSpace);
        // Its folders fit in, but not the note of where the file lay.
        QVERIFY(disk.resize("nr_inodes=5"));
        QCOMPARE(failureOf([&] { Trash::take(disk.path("file")); }),
            "磁盘空间不足，无法写入「.Trash-" + QString::number(getuid()) + "」。");
    }

    /// Somebody else may have prepared the stick.
    void theTrashOfADiskLeadsNowhereElse()
    {
        const TestContainer container;
        const MemoryDisk disk;
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        const auto file = disk.path("holiday.desktop");
        const auto trash = disk.path(".Trash-" + QString::number(getuid()));
        Files::createFile(file, "");
        Files::makeFolder(trash);
        for (const auto* folder : { "/files", "/info" }) {
            Files::makeLink(trash + folder, container.path());
            QCOMPARE(failureOf([&] { Trash::take(file); }),
                "「holiday.desktop」所在的磁盘不允许创建回收站，所以无法移到回收站。");
            Files::remove(trash + folder);
        }
        QCOMPARE(Files::list(container.path()), QStringList());
        Trash::take(file);
        QVERIFY(Files::exists(trash + "/files/holiday.desktop"));
    }

    void refusedRightsHaveTheirCodes()
    {
        const TestContainer container;
        const auto file = container.path("file");
        Files::replaceContents(file, "text", 0);
        const auto folder = container.path("folder");
        Files::makeFolder(folder, 0);
        chmod(QFile::encodeName(container.path()).constData(), 0500);
        int reading;
        int writing;
        int removing;
        int searching;
        QString lacking;
        {
            const OrdinaryRights rights;
            reading = codeOf([&] { Files::contents(file); });
            writing = codeOf([&] { Files::replaceContents(file, "new"); });
            removing = codeOf([&] { Files::remove(file); });
            searching = codeOf([&] { visitVisibleItems(folder, {}); });
            try {
                Files::move(file, "/tmp/moved");
            } catch (const FileError& error) {
                lacking = error.path;
            }
        }
        chmod(QFile::encodeName(container.path()).constData(), 0700);
        QCOMPARE(reading, 257);
        QCOMPARE(writing, 513);
        QCOMPARE(removing, 513);
        QCOMPARE(searching, 257);
        QCOMPARE(lacking, file);
    }

    void whatNobodyMayReadIsNotWatched()
    {
        const OrdinaryRights rights;
        for (const auto* path : { "/root", "/root/file" })
            QVERIFY_THROWS_EXCEPTION(
                SystemError, FileWatcher::real().watch(path, [](const auto&, const auto&) {}));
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
