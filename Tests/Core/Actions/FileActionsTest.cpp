/*
 * Runs menu actions on real files and checks what they leave on the disk, on the clipboard, in
 * alerts, notifications and the log. Most tests build a MenuItem with transfer or builtin, pass it
 * to an ActionRunner with the selected paths, and then compare the outcome and the names in the
 * folder. Answers to questions and messages are queued on the runner's alerts before the action
 * starts. The umask, the environment and the file size limit belong to the whole process, so scope
 * guards put them back for the tests that follow.
 */
#include "Core/Actions/AllocatedSize.h"
#include "Core/Actions/FileTemplateManager.h"
#include "Core/Actions/ItemsInTransfer.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/RemovalProgress.h"
#include "Core/Actions/TransferProgress.h"
#include "Core/Data/AppPaths.h"
#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/DiskPlaces.h"
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/PathClaim.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/TreeRemoval.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Desktop/Devices/SleepBlocker.h"
#include "Tests/Support/ActionRunner.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/GnomeSession.h"
#include "Tests/Support/GoneShare.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedHelper.h"
#include "Tests/Support/ScriptedVolumes.h"
#include "Tests/Support/Substitute.h"

#include <array>
#include <cerrno>
#include <csignal>
#include <QClipboard>
#include <QDir>
#include <QGuiApplication>
#include <QImage>
#include <QMimeData>
#include <QScopeGuard>
#include <QTest>
#include <sys/inotify.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace std::chrono_literals;
using Reason = MenuActionError::Reason;

namespace {

/// Has this file manager for as long as the answer lives.
[[nodiscard]] auto desktopWith(const QByteArray& program, ActionRunner& actions)
{
    actions.folder("config/xfce4");
    // Xfce reads the preferred file manager from this file. The desktop entry below makes the same
    // program known as one that opens folders.
    actions.file("config/xfce4/helpers.rc", "FileManager=" + program);
    actions.folder("data/applications");
    actions.file("data/applications/files.desktop",
        "[Desktop Entry]\nType=Application\nName=Files\nExec=" + program
            + "\nMimeType=inode/directory;\nCategories=FileManager;\n");
    const QMap<const char*, QByteArray> variables { { "XDG_CURRENT_DESKTOP", "XFCE" },
        { "XDG_CONFIG_HOME", actions.path("config").toUtf8() },
        { "XDG_DATA_HOME", actions.path("data").toUtf8() } };
    // A variable that wasn't set gives a null value. The guard then unsets it again instead of
    // leaving it behind empty.
    QMap<const char*, QByteArray> previous;
    for (const auto& [name, value] : variables.asKeyValueRange()) {
        previous[name] = qgetenv(name);
        qputenv(name, value);
    }
    // Captured by copy, because the map ends with this function while the guard lives on in the
    // caller. A caller that drops the guard loses the desktop at once.
    return qScopeGuard([previous] {
        for (const auto& [name, value] : previous.asKeyValueRange())
            value.isNull() ? qunsetenv(name) : qputenv(name, value);
    });
}

}

/// What the file actions leave on the disk.
class FileActionsTest : public QObject {
    Q_OBJECT

    static MenuItem transfer(const QString& actionType, const QString& target)
    {
        MenuItem item("Transfer", actionType);
        item.targetPath = target;
        return item;
    }

    // The operation goes into actionTarget, the same field that holds the name of the template for
    // ActionType::newFile.
    static MenuItem builtin(const QString& operation)
    {
        MenuItem item("Operation", ActionType::builtin);
        item.actionTarget = operation;
        return item;
    }

    /// Does something once while an item is copied.
    class DuringCopy : public SleepBlocker {
    public:
        // The work runs inside block, so in the middle of the transfer that asks for it, and not
        // when this object is made.
        explicit DuringCopy(std::function<void()> work)
            : m_work(std::move(work))
        {
        }
        ~DuringCopy() override { TransferProgress::beforeSleep = m_before; }

        std::shared_ptr<void> block(Target, const QString&) override
        {
            // Emptied before the call, so a second block finds nothing to do and the work happens
            // once.
            if (const auto work = std::exchange(m_work, {}))
                work();
            return nullptr;
        }

    private:
        std::function<void()> m_work;
        // With a wait of zero, TransferProgress asks for the block without the copy having to last
        // long. The destructor puts the former wait back.
        const std::chrono::seconds m_before = std::exchange(TransferProgress::beforeSleep, 0s);
        // Comes last, so that the work and the former wait are set up before the substitute and
        // outlive it.
        const Substitute<SleepBlocker> m_substitute { *this };
    };

    // Gives no value for an error of another type, so a comparison with a Reason then fails
    // instead of reading through a null pointer.
    static std::optional<Reason> reason(const Outcome<void>& outcome)
    {
        const auto error = errorAs<MenuActionError>(outcome.error());
        return error ? std::optional(error->reason) : std::nullopt;
    }

private Q_SLOTS:
    void newFilesGetFreeNames()
    {
        ActionRunner actions;
        MenuItem item("Text", ActionType::newFile);
        item.actionTarget = "Text.txt";
        item.fileExtension = "txt";
        QVERIFY(actions.run(item));
        // "*.txt" means the same as "txt": the second file becomes 未命名 2.txt, without a star in
        // its name.
        item.fileExtension = "*.txt";
        QVERIFY(actions.run(item));
        // The window of the click doesn't show the folder, only what was found in it.
        QTRY_COMPARE(actions.workspace.lastCall(), "reveal " + actions.path("未命名 2.txt"));
        actions.workspace.takeCalls();
        // A link that leads nowhere still takes its name, so the third file gets number 4 instead
        // of 3.
        QVERIFY(symlink("missing", qPrintable(actions.path("未命名 3.txt"))) == 0);
        item.openAfterCreate = true;
        actions.isFolderShown = true;
        QVERIFY(actions.run(item));
        QCoreApplication::processEvents();
        QCOMPARE(actions.names(), "未命名 2.txt 未命名 3.txt 未命名 4.txt 未命名.txt");
        QCOMPARE(
            actions.workspace.takeCalls(), QStringList("open " + actions.path("未命名 4.txt")));
        QCOMPARE(actions.actionLog().first(), "Text → " + actions.path("未命名.txt"));

        item.actionTarget = "Shell.sh";
        // Without an extension of its own the item takes that of the template, so Shell.sh gives
        // 未命名.sh.
        item.fileExtension.reset();
        // As where people work in shared folders.
        const auto mask = umask(0002);
        const auto maskAgain = qScopeGuard([&] { umask(mask); });
        QVERIFY(actions.run(item));
        // 0777 without 0002 is 0775: the script can be run and the group may write. A fixed 0755
        // would ignore the umask of the user.
        QCOMPARE(Files::attributes(actions.path("未命名.sh"))->permissions, 0775);

        actions.alerts.answerAll("好");
        // The template doesn't exist, so there is nothing to copy from.
        item.actionTarget = "missing.txt";
        QCOMPARE(reason(actions.run(item)), Reason::OperationFailed);
        item.actionTarget = "Text.txt";
        // A slash in the extension would turn the name into a path that leads to another folder,
        // so it is refused.
        item.fileExtension = "a/b";
        QCOMPARE(reason(actions.run(item)), Reason::OperationFailed);

        // openAfterCreate is still set. The file is made first and opened then, so the action
        // fails when nothing can be started, but the file stays.
        actions.workspace.startsApplications = false;
        item.fileExtension = "strange";
        QCOMPARE(reason(actions.run(item)), Reason::OperationFailed);
        QVERIFY(Files::exists(actions.path("未命名.strange")));
    }

    void hiddenTemplatesGiveTheirName()
    {
        ActionRunner actions;
        MenuItem item("Git", ActionType::newFile);
        // The item asks for no notification, yet the last check expects one, because the new file
        // is hidden.
        item.notifyType = NotifyType::none;
        for (const QString name : { ".gitignore", ".gitlab-ci.yml" }) {
            const auto path = FileTemplateManager::shared().addTemplate(actions.file("a/" + name));
            item.actionTarget = QFileInfo(path).fileName();
            QVERIFY(actions.run(item));
            QVERIFY(actions.run(item));
        }
        // A leading dot starts no extension. So the number goes to the end of .gitignore, but
        // before the .yml of .gitlab-ci.yml. The folder a holds the files the templates were made
        // from.
        QCOMPARE(actions.names(), ".gitignore .gitignore 2 .gitlab-ci 2.yml .gitlab-ci.yml a");
        // Nobody sees them in the folder.
        QVERIFY(actions.notifications.posted().last().body.contains(".gitlab-ci 2.yml"));
    }

    /// So backups take them along as they are, also where "Sermon" and "sermon" are one name.
    void templatesHaveNamesForEveryCloud()
    {
        ActionRunner actions;
        const auto nameOf = [&](const QString& file, const QByteArray& text) {
            const auto path = FileTemplateManager::shared().addTemplate(actions.file(file, text));
            return QFileInfo(path).fileName();
        };
        // The colon and the question mark, which Windows forbids in names, give way to their
        // full-width forms. The percent sign and the ampersand are allowed and stay.
        QCOMPARE(nameOf("Why: 100% & more?.txt", "why"), "Why： 100% & more？.txt");
        // The same file with the same contents finds the template that is there already, instead
        // of adding a second one.
        QCOMPARE(nameOf("Why: 100% & more?.txt", "why"), "Why： 100% & more？.txt");
        // A dot at the end is replaced too, as Windows drops it from names.
        QCOMPARE(nameOf("Letter to Dr.", "letter"), "Letter to Dr．");
        // Windows reserves "aux" with any extension for a device, so the first letter becomes a
        // full-width one.
        QCOMPARE(nameOf("aux.txt", "aux"), "ａux.txt");
        QCOMPARE(nameOf("Sermon.txt", "long"), "Sermon.txt");
        // Sermon.txt has other contents and differs only in letter case, so the new one is
        // numbered. The second round finds "sermon 2.txt" with the same contents and gives that
        // name again, not a number 3.
        for (int count = 0; count < 2; ++count)
            QCOMPARE(nameOf("sermon.txt", "short"), "sermon 2.txt");
        // One that was put there under its own name.
        Files::createFile(AppPaths::templatesDirectory() + "/Who?.txt", "old");
        // With the same contents the template keeps the name it was put there with, although a new
        // one wouldn't get it.
        QCOMPARE(nameOf("Who?.txt", "old"), "Who?.txt");
        // With other contents it gets a number, although no "Who？.txt" exists: the old name with
        // the plain question mark counts as the same.
        QCOMPARE(nameOf("Who?.txt", "new"), "Who？ 2.txt");
    }

    void onlyFilesBecomeTemplates()
    {
        ActionRunner actions;
        const auto pipe = actions.path("pipe");
        // Opening a pipe for reading waits until somebody writes to it, so it has to be refused by
        // its type before that.
        QCOMPARE(mkfifo(pathBytes(pipe).constData(), 0600), 0);
        QVERIFY_THROWS_EXCEPTION(AppError, FileTemplateManager::shared().addTemplate(pipe));
        QVERIFY(!Files::isTaken(AppPaths::templatesDirectory() + "/pipe"));
        // The list of templates wouldn't show it.
        QVERIFY_THROWS_EXCEPTION(
            AppError, FileTemplateManager::shared().addTemplate(actions.file("Letter.odt~")));
        // An office would open each new file as another, nameless one.
        QVERIFY_THROWS_EXCEPTION(
            AppError, FileTemplateManager::shared().addTemplate(actions.file("Letter.OTT")));
        // Two files with the same ending: this one is refused and the graph below is taken. The
        // contents decide, not the ending alone.
        const auto letter = actions.file("Letter.dot", "\xd0\xcf\x11\xe0");
        QVERIFY_THROWS_EXCEPTION(AppError, FileTemplateManager::shared().addTemplate(letter));
        FileTemplateManager::shared().addTemplate(actions.file("Graph.dot", "digraph {}"));
        // What somebody else's link leads to may be a secret.
        const auto link = actions.path("Letter.odt");
        Files::makeLink(link, actions.file("secret"));
        // Giving a file away takes root's rights. Without them the link stays the user's own, and
        // the check is left out.
        if (changeOwner(link, 4242, 4242) == 0)
            QVERIFY_THROWS_EXCEPTION(AppError, FileTemplateManager::shared().addTemplate(link));
    }

    void templatesCanBeChanged()
    {
        ActionRunner actions;
        const auto fromDisc = actions.file("From a Disc.txt");
        Files::setPermissions(fromDisc, 0444);
        const auto path = FileTemplateManager::shared().addTemplate(fromDisc);
        // The owner gets the right to write, 0444 with 0200 being 0644. A template that kept the
        // mode of the disc couldn't be edited. The mask leaves special bits out of the comparison.
        QCOMPARE(Files::attributes(path)->permissions & 0777, 0644);
    }

    void templatesTellThatTheirDiskIsFull()
    {
        ActionRunner actions;
        // The root folder of the disk uses up the only inode, so the first thing created on it
        // fails for want of space.
        const MemoryDisk disk("nr_inodes=1");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        // The resources folder becomes a link to the full disk, so that addTemplate meets it at
        // its usual path.
        const auto resources = AppPaths::resourcesDirectory();
        Files::move(resources, resources + " before");
        Files::makeLink(resources, disk.path());
        const auto file = actions.file("letter");
        // Only kept here and compared at the end. A failed QCOMPARE leaves the function at once,
        // and the resources folder would then stay replaced for the later tests.
        const auto answer = failureOf([&] { FileTemplateManager::shared().addTemplate(file); });
        Files::remove(resources);
        Files::move(resources + " before", resources);
        QCOMPARE(answer, "磁盘空间不足，无法写入「templates」。");
    }

    void noneGetsTheNameOfAnother()
    {
        ActionRunner actions;
        const auto target = actions.folder("target");
        Files::createFile(target + "/a.txt", "there");
        QVERIFY(actions.run(transfer(ActionType::copyTo, target),
            { actions.file("a.txt", "first"), actions.file("a 2.txt", "second") }));
        // a.txt is taken in the target. The next free name would be "a 2.txt", but that belongs to
        // the second item, so the first one goes on to number 3. If only the disk were asked, the
        // second item would lose its name to the first.
        QCOMPARE(Files::contents(target + "/a 2.txt"), "second");
        QCOMPARE(Files::contents(target + "/a 3.txt"), "first");
    }

    void copiesKeepWhatIsThere()
    {
        ActionRunner actions;
        const auto target = actions.folder("target");
        const auto first = actions.file("one/a.txt", "first");
        const auto second = actions.file("two/a.txt", "second");
        auto item = transfer(ActionType::copyTo, target);
        item.revealAfterAction = true;
        // Both files are called a.txt but come from different folders, so the second has to get a
        // number within one and the same action.
        QVERIFY(actions.run(item, { first, second, actions.file(".bashrc") }));
        QVERIFY(actions.run(item, { actions.path(".bashrc") }));
        // .bashrc counts as a name without extension, so the number follows it.
        QCOMPARE(actions.names(target), ".bashrc .bashrc 2 a 2.txt a.txt");
        QCOMPARE(Files::contents(target + "/a 2.txt"), "second");
        QTRY_COMPARE(actions.workspace.lastCall(), "reveal " + target + "/.bashrc 2");
        QCOMPARE(actions.actionLog().last(),
            "Transfer → " + target + " [" + actions.path(".bashrc") + "]");
        // Among thousands of files nobody would find the new ones.
        item.revealAfterAction = false;
        QVERIFY(actions.run(item, { first }));
        QTRY_COMPARE(actions.notifications.posted().size(), 3);
        // Without revealAfterAction the notification leads to the copy instead: a click on it
        // reveals the file.
        actions.notifications.click(actions.notifications.posted().last().identifier);
        QTRY_COMPARE(actions.workspace.lastCall(), "reveal " + target + "/a 3.txt");
        // Some click when the disk has been taken off.
        QVERIFY(actions.run(item, { first }));
        QTRY_COMPARE(actions.notifications.posted().size(), 4);
        // The notification still names a path in the target when that has gone. The click then has
        // to bring a message.
        Files::move(target, actions.path("away"));
        actions.alerts.answerNext("确定");
        actions.notifications.click(actions.notifications.posted().last().identifier);
        QTRY_COMPARE(actions.alerts.asked().size(), 1);
        Files::move(actions.path("away"), target);

        const auto version = actions.folder("v1.2");
        const auto title = actions.file("Dr. Meier");
        // The target is the folder the items lie in, so both need a number. It goes to the end: a
        // folder has no extension, and neither has a file with a blank after its dot.
        QVERIFY(actions.run(
            transfer(ActionType::copyTo, QFileInfo(version).path()), { version, title }));
        QVERIFY(Files::isFolder(version + " 2"));
        QVERIFY(Files::isTaken(title + " 2"));

        // A folder has its name.
        const auto picture = actions.file("test.jpg");
        Files::makeFolder(target + "/test.jpg");
        QVERIFY(actions.run(transfer(ActionType::copyTo, target), { picture }));
        QVERIFY(Files::isTaken(target + "/test 2.jpg"));
    }

    /// The results of a search may hold both, in any order.
    void whatLiesInAFolderGoesWithIt()
    {
        ActionRunner actions;
        const auto target = actions.folder("target");
        // The list creates the files from left to right and mentions folders by path that exist
        // through them. "box 2" only begins like "box" and doesn't lie in it, so comparing the
        // beginnings of paths without the slash would lose it.
        const QStringList found { actions.file("box/inner/a"), actions.path("box"),
            actions.file("box/b"), actions.path("box/inner"), actions.file("box 2") };
        for (const auto& [isList, copies] :
            { std::pair(true, "box box 2"), std::pair(false, "a b box box 2 inner") }) {
            // When the window shows the folder, nested items go along with the folder that holds
            // them. Otherwise each one found is also copied by itself, so b and inner appear
            // twice: beside box and within it.
            actions.isFolderShown = isList;
            const auto folder = actions.folder(isList ? "of a list" : "of a search");
            QVERIFY(actions.run(transfer(ActionType::copyTo, folder), found));
            QCOMPARE(actions.names(folder), copies);
        }
        // isFolderShown is still false from the last round, and even so only box and "box 2"
        // remain. What is cut or moved leaves its place with its folder and can't be taken a
        // second time.
        QVERIFY(actions.run(builtin(BuiltinOperation::cutFile), found));
        QCOMPARE(QGuiApplication::clipboard()->mimeData()->urls().size(), 2);
        QVERIFY(actions.run(transfer(ActionType::moveTo, target), found));
        QCOMPARE(actions.names(target), "box box 2");
        QCOMPARE(actions.names(target + "/box"), "b inner");
        QCOMPARE(actions.names(target + "/box/inner"), "a");
    }

    void failuresAreNamedAndLeaveTheOthersDone()
    {
        ActionRunner actions;
        const auto target = actions.folder("target");
        actions.alerts.answerNext("好");
        // The missing items stand before and between the real ones, so b shows that the work goes
        // on after a failure.
        const auto outcome = actions.run(transfer(ActionType::moveTo, target),
            { actions.path("gone"), actions.file("a"), actions.path("missing"),
                actions.file("b") });
        QVERIFY(!outcome);
        QCOMPARE(actions.names(target), "a b");
        QTRY_COMPARE(actions.alerts.lastMessage(), "「Transfer」执行失败");
        // The names of the failed items stand one to a line, in the order of the selection.
        QVERIFY(actions.alerts.asked().last().detail.contains("gone\nmissing\n"));
    }

    void nothingIsBegunThatCantFit()
    {
        ActionRunner actions;
        // The disk has 1,048,576 bytes and each film 2,000,000, so neither can ever fit.
        const MemoryDisk disk("size=1M");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        // Reports whatever is created on the disk, even if it is deleted again at once. It doesn't
        // block, so reading without news fails instead of waiting.
        const FileDescriptor news(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
        inotify_add_watch(news.number(), qPrintable(disk.path()), IN_CREATE);
        const QByteArray film(2'000'000, 'x');
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(transfer(ActionType::copyTo, disk.path()),
            { actions.file("film", film), actions.file("next film", film), actions.file("a") }));
        QCOMPARE(actions.names(disk.path()), "a");
        std::array<char, 4096> events;
        const auto length = read(news.number(), events.data(), events.size());
        const auto* first = reinterpret_cast<const inotify_event*>(events.data());
        // The length is that of exactly one event, the struct and the padded name after it. Since
        // "a" is there, no film was even begun.
        QCOMPARE(length, ssize_t(sizeof(inotify_event) + first->len));

        const auto folder = disk.path("folder");
        const auto half = disk.path("half");
        Files::makeFolder(folder);
        // The file takes 600,000 bytes and leaves about 448,000, too few for a second copy.
        Files::createFile(half, QByteArray(600'000, 'x'));
        const FileDescriptor newsInside(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
        inotify_add_watch(newsInside.number(), qPrintable(folder), IN_CREATE);
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(transfer(ActionType::copyTo, folder), { half }));
        // Nothing was created in the folder, so there is no event to read.
        QCOMPARE(read(newsInside.number(), events.data(), events.size()), -1);
        // A move on the same disk only renames and needs no space, so the check for free space
        // mustn't stop it.
        QVERIFY(actions.run(transfer(ActionType::moveTo, folder), { half }));
    }

    void whatComesFromADiscCanBeChanged()
    {
        ActionRunner actions;
        MemoryDisk disc;
        if (!disc.isMounted())
            QSKIP("needs the right to mount");
        const auto folder = disc.path("folder");
        Files::makeFolder(folder);
        Files::createFile(folder + "/letter", "text", 0400);
        // The folder loses its write bit only after the letter lies in it, and the disk is
        // protected last. In another order the preparation itself would fail.
        Files::setPermissions(folder, 0500);
        QVERIFY(disc.protect());
        const auto target = actions.folder("target");
        QVERIFY(actions.run(transfer(ActionType::copyTo, target), { folder }));
        // The owner gets the right to write and nobody else gets anything: 0500 becomes 0700, and
        // 0400 becomes 0600.
        QCOMPARE(Files::attributes(target + "/folder")->permissions, 0700);
        QCOMPARE(Files::attributes(target + "/folder/letter")->permissions, 0600);
    }

    void foldersAreCopiedWithoutWhatTheDiskDoesntHold()
    {
        ActionRunner actions;
        const auto target = actions.folder("target");
        const auto folder = actions.folder("folder");
        Files::writeContents(folder + "/letter", "text");
        Files::writeContents(folder + "/film", QByteArray(20'000'000, 'x'));
        // A write beyond the limit sends this signal, which ends the process by default. When it
        // is ignored, the write fails with an error, as on a disk that can't hold large files.
        std::signal(SIGXFSZ, SIG_IGN);
        rlimit limits;
        getrlimit(RLIMIT_FSIZE, &limits);
        // Only the soft limit goes down to 10,000,000 bytes. The hard one stays, as without
        // special rights it couldn't be raised again. The film was written before, since its
        // 20,000,000 bytes would no longer pass.
        const rlimit onSuchDisks { 10'000'000, limits.rlim_max };
        setrlimit(RLIMIT_FSIZE, &onSuchDisks);
        const auto lift = qScopeGuard([&] { setrlimit(RLIMIT_FSIZE, &limits); });
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(transfer(ActionType::copyTo, target), { folder }));
        // The letter is kept and no half film stays behind. The message names the film by its path
        // within the folder.
        QCOMPARE(Files::list(target + "/folder"), QStringList("letter"));
        QVERIFY(actions.alerts.asked().last().detail.contains("1 个项目没有完成：\nfilm\n"));
    }

    void copiesAtTheSameTimeKeepOutOfEachOthersWay()
    {
        ActionRunner actions;
        const auto target = actions.folder("target");
        const auto file = actions.file("a");
        // The claim holds the name although no such file is on the disk, so the copy has to take
        // number 2.
        const PathClaim name(target + "/a");
        QVERIFY(actions.run(transfer(ActionType::copyTo, target), { file }));
        QCOMPARE(actions.names(target), "a 2");

        actions.alerts.answerNext("好");
        {
            // While somebody else has a claim on the source, the move is refused with EALREADY.
            // The inner block ends this claim before the next attempt.
            const PathClaim original(file);
            const auto second = actions.run(transfer(ActionType::moveTo, target), { file });
            QCOMPARE(errorAs<FileError>(second.error())->systemError, EALREADY);
        }
        QVERIFY(actions.run(transfer(ActionType::moveTo, target), { file }));
        // The claim on "a" still holds and "a 2" is on the disk, so the moved file becomes "a 3".
        QCOMPARE(actions.names(target), "a 2 a 3");
    }

    void onlyWhatTheUserWasAskedAboutIsDeleted()
    {
        ActionRunner actions;
        const auto file = actions.file("folder/a.txt");
        actions.file("other/a.txt", "other");
        // Runs while the question is open. The folder gives way to a link, so the path that was
        // confirmed now leads to another file of the same name.
        actions.alerts.meanwhile = [&] {
            Files::move(actions.path("folder"), actions.path("old"));
            Files::makeLink(actions.path("folder"), "other");
            // Cleared, so that the message about the failure doesn't run it again.
            actions.alerts.meanwhile = [] {};
        };
        auto remove = builtin(BuiltinOperation::deletePermanently);
        remove.requireConfirm = true;
        // The first answer confirms the deletion, the second closes the message about its failure.
        actions.alerts.answerNext("执行");
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(remove, { file }));
        QCOMPARE(Files::contents(file), "other");

        const auto report = actions.file("report", "old");
        actions.alerts.meanwhile = [&] {
            // The new one often gets the inode of the old one.
            Files::remove(report);
            Files::createFile(report, "new");
            actions.alerts.meanwhile = [] {};
        };
        actions.alerts.answerNext("执行");
        actions.alerts.answerNext("好");
        const auto draft = actions.file("draft");
        QVERIFY(!actions.run(remove, { draft, report }));
        QCOMPARE(Files::contents(report), "new");
        // The draft is unchanged and could have gone, but it stays and is named as well. One
        // exchanged item calls off the whole confirmed deletion, even if it comes last.
        QVERIFY(Files::exists(draft));
        QVERIFY(
            actions.alerts.asked().last().detail.contains("2 个项目没有完成：\ndraft\nreport\n"));
    }

    void whatIsBeingCopiedIsNotDeleted()
    {
        ActionRunner actions;
        const auto file = actions.file("folder/inner/a.txt");
        actions.file("folder/b.txt");
        QVERIFY(symlink("folder", qPrintable(actions.path("link"))) == 0);
        const auto remove = builtin(BuiltinOperation::deletePermanently);
        {
            // Named through the link, so it meets folder/inner only when the real places are
            // compared and not the texts of the paths.
            const ItemsInTransfer copied({ actions.path("link/inner") });
            // Refused are the item being copied, the folder above it and the file within it,
            // because deleting any of them would take something from the copy.
            for (const auto* path : { "folder/inner", "folder", "folder/inner/a.txt" }) {
                actions.alerts.answerNext("好");
                QCOMPARE(
                    reason(actions.run(remove, { actions.path(path) })), Reason::OperationFailed);
            }
            QVERIFY(Files::exists(file));
            // Removing the link itself leaves what it leads to, and b.txt lies beside the copied
            // folder. Neither disturbs the copy.
            QVERIFY(actions.run(remove, { actions.path("link"), actions.path("folder/b.txt") }));
        }
        // The transfer ended with the block above, so the same folder can go now.
        QVERIFY(actions.run(remove, { actions.path("folder") }));
        QCOMPARE(actions.names(), "");
    }

    void aLongDeletionCanBeCalledOff()
    {
        ActionRunner actions;
        const auto file = actions.file("folder/inner/a");
        RemovalProgress progress("Delete");
        QVERIFY(RemovalProgress::exists());
        // The panel appears through the event loop, so it has to be waited for before it can be
        // cancelled.
        QTRY_COMPARE(actions.panels.openPanels(), 1);
        actions.panels.cancel();
        // TreeRemoval asks the function whether to go on. The answer is no from the start, so it
        // stops with ECANCELED before anything is removed.
        const auto removal = Outcome<void>::of(
            [&] { TreeRemoval::run(actions.path("folder"), [&] { return progress.goesOn(); }); });
        QCOMPARE(errorAs<FileError>(removal.error())->systemError, ECANCELED);
        QVERIFY(Files::exists(file));
    }

    void aLongCopyCanBeCalledOff()
    {
        ActionRunner actions;
        TransferProgress progress("Copy", {});
        const QStringList items { actions.file("a") };
        // add answers whether the work may go on: true here, and false once the panel has been
        // cancelled.
        QVERIFY(progress.add(1, items));
        QTRY_COMPARE(actions.panels.openPanels(), 1);
        actions.panels.cancel();
        QVERIFY(!progress.add(1, items));
    }

    /// Other computers don't know which name a copy will have.
    void aCopyGetsANumberWhenItsNameIsTakenMeanwhile()
    {
        ActionRunner actions;
        const auto share = actions.folder("share");
        // Another file takes the name after the copy has chosen it. The finished copy then has to
        // look for a new name and mustn't replace what came in between.
        const DuringCopy others([&] { Files::createFile(share + "/film.mp4", "of others"); });
        QVERIFY(actions.run(transfer(ActionType::copyTo, share), { actions.file("film.mp4") }));
        QCOMPARE(actions.names(share), "film 2.mp4 film.mp4");
        QCOMPARE(Files::contents(share + "/film.mp4"), "of others");
    }

    void aSecondMoveTakesNothingAwayFromTheFirst()
    {
        ActionRunner actions;
        // A move to another disk has to copy, which makes the time in which the second claim is
        // tried.
        const MemoryDisk disk;
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        const auto next = actions.file("b");
        // Starts as true, so the test also fails when the work in between never runs.
        bool isNextFree = true;
        // b is still waiting for its turn while a is copied. It has to be claimed already, or a
        // second move could take it away.
        const DuringCopy second([&] { isNextFree = PathClaim(next).isGranted(); });
        QVERIFY(
            actions.run(transfer(ActionType::moveTo, disk.path()), { actions.file("a"), next }));
        QVERIFY(!isNextFree);
    }

    void theMachineStaysAwakeDuringALongCopy()
    {
        struct : SleepBlocker {
            std::shared_ptr<void> block(Target, const QString&) override { return blocks; }
            // Its use count tells who holds the block: 1 is this member alone, 2 means that the
            // progress holds it too.
            const std::shared_ptr<int> blocks = std::make_shared<int>();
        } sleep;
        const Substitute<SleepBlocker> substitute(sleep);
        const ActionRunner actions;
        std::optional<TransferProgress> progress(std::in_place, "Copy", "");
        // With the usual wait a copy that has just begun doesn't block anything.
        progress->add(1, {});
        QCOMPARE(sleep.blocks.use_count(), 1);
        // The wait is looked up when an item is added, so changing it now works for a progress
        // that exists already.
        const auto before = std::exchange(TransferProgress::beforeSleep, 0s);
        progress->add(1, {});
        TransferProgress::beforeSleep = before;
        QCOMPARE(sleep.blocks.use_count(), 2);
        // The block ends with the progress and needs no call of its own.
        progress.reset();
        QCOMPARE(sleep.blocks.use_count(), 1);
    }

    void nobodyLogsOutUnaskedDuringACopy()
    {
        const GnomeSession session;
        const ActionRunner actions;
        std::optional<TransferProgress> progress(std::in_place, "Copy", "");
        // Unlike the block against sleep, this one comes with the first item and without any wait.
        progress->add(1, {});
        constexpr uint logout = 1;
        QCOMPARE(session.prevented, logout);
        progress.reset();
        // The session learns of the end a little later, hence the repeated comparison.
        QTRY_COMPARE(session.prevented, 0U);
    }

    void theProgramEndsBetweenCopiesAndNotBetweenTheirItems()
    {
        ActionRunner actions;
        const auto target = actions.folder("target");
        QStringList files;
        for (int number = 0; number < 100; ++number)
            files << actions.file(QString::number(number));
        actions.start(transfer(ActionType::copyTo, target), files);
        // Waits until the copy has begun. The second condition ends the loop if it is over before
        // anyone looked.
        while (!RunningCopies::exist() && !actions.outcome)
            QCoreApplication::processEvents();
        const Answer<int> copied;
        // The number of files is taken at the moment the program would be allowed to end. Fewer
        // than 100 would mean that it was told so between two items. The answer is captured by
        // copy and shares its value with the one waited for below.
        RunningCopies::whenDone(
            [=] { copied.give(int(QDir(target).entryList(QDir::Files).size())); });
        QVERIFY(actions.waitForOutcome());
        QCOMPARE(copied.wait(10s), 100);
    }

    void itemsNeverEndUpInsideThemselves()
    {
        ActionRunner actions;
        const auto outer = actions.folder("outer");
        const auto inner = actions.folder("outer/inner");
        // "out" is the beginning of "outer" but a folder of its own, so the copy into outer
        // further down must work.
        const auto neighbour = actions.folder("out");
        // The link leads into outer, so the target has to be judged by its real place and not by
        // its path.
        QVERIFY(symlink(qPrintable(inner), qPrintable(actions.path("link"))) == 0);
        actions.alerts.answerAll("好");
        for (const auto& type : { ActionType::copyTo, ActionType::moveTo }) {
            QCOMPARE(
                reason(actions.run(transfer(type, inner), { outer })), Reason::OperationFailed);
            QCOMPARE(reason(actions.run(transfer(type, actions.path("link")), { outer })),
                Reason::OperationFailed);
        }
        QVERIFY(actions.run(transfer(ActionType::copyTo, outer), { neighbour }));
        // A move within the folder changes nothing.
        QVERIFY(actions.run(transfer(ActionType::moveTo, outer), { outer + "/out" }));
        // If a move into its own folder were treated like a copy, "out" would now be called "out
        // 2".
        QCOMPARE(actions.names(outer), "inner out");
    }

    void theTargetFolderIsNeverCreated()
    {
        ActionRunner actions;
        const auto file = actions.file("a");
        actions.alerts.answerAll("好");
        const auto outcome
            = actions.run(transfer(ActionType::moveTo, actions.path("gone")), { file });
        QCOMPARE(reason(outcome), Reason::FolderNotFound);
        // The target exists but is a file, which counts the same as a missing folder.
        QCOMPARE(reason(actions.run(transfer(ActionType::copyTo, file), { file })),
            Reason::FolderNotFound);
        // No target was ever set, so the user is told to choose a folder, not that one is missing.
        QCOMPARE(reason(actions.run(transfer(ActionType::copyTo, {}), { file })),
            Reason::MissingParameter);
        QTRY_VERIFY(actions.alerts.asked().last().detail.contains("还没有指定文件夹"));
        // The target is fine here, but nothing is selected.
        QCOMPARE(reason(actions.run(transfer(ActionType::copyTo, actions.path({})))),
            Reason::MissingParameter);
    }

    void emptyPlacesOfDisksTakeNothing()
    {
        ActionRunner actions;
        const auto file = actions.file("a");
        const auto share = actions.path("share");
        Files::makeFolder(share);
        ScriptedVolumes volumes;
        // Marks the folder as the place of a disk that isn't connected. This comes before follow,
        // so the place is known from the beginning.
        volumes.put(share, {});
        DiskPlaces::follow();
        CloudFolder cloud;
        cloud.pick(share);

        actions.alerts.answerAll("好");
        // Files moved there would be covered by the disk as soon as it is connected again, so an
        // empty place is refused.
        QVERIFY(!actions.run(transfer(ActionType::moveTo, share), { file }));
        QTRY_VERIFY(actions.alerts.asked().last().detail.contains("平时在那里的磁盘没有连接"));
        QVERIFY(!cloud.isThere());
        // Somebody uses it as an ordinary folder now.
        Files::createFile(share + "/own", {});
        // The same folder counts again with one file in it. The emptiness decides, not the record
        // of the disk alone.
        QVERIFY(cloud.isThere());
        QVERIFY(actions.run(transfer(ActionType::moveTo, share), { file }));
    }

    /// The others have been moved, although the action has failed.
    void failuresNameTheirItemsAmongSeveral()
    {
        ActionRunner actions;
        const auto target = actions.folder("archive");
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(transfer(ActionType::moveTo, target),
            { actions.file("a"), target, actions.path("missing") }));
        // First come the reasons, then the number and the names of the items concerned. "a" isn't
        // among them because it was moved.
        QTRY_VERIFY(actions.alerts.asked().last().detail.startsWith(
            "不能把「archive」放进它自己里面。\n「missing」不存在。\n\n"
            "2 个项目没有完成：\narchive\nmissing\n"));
        QCOMPARE(actions.names(), "archive");

        // A message has no room for all.
        const LogRecorder log;
        QStringList missing;
        for (int number = 1; number <= 6; ++number)
            missing << actions.path("missing " + QString::number(number));
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(transfer(ActionType::copyTo, target), missing));
        // Six names are too many for the message, so it ends by pointing to the log, which has to
        // hold all of them.
        QTRY_VERIFY(
            actions.alerts.asked().last().detail.endsWith("「查看日志」可以看到全部名称。"));
        QVERIFY(log.contains(missing.join('\n')));
    }

    /// A search finds files of one name in many folders.
    void deletionsTellWhereEachItemLies()
    {
        ActionRunner actions;
        // Lies outside the runner's folder, so a selection of both has no folder in common worth
        // naming.
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        // The path of the folder "a" without its last two characters, "/a".
        const auto top = QFileInfo(actions.file("a/1")).path().chopped(2);
        for (const auto* name : { "a/2", "ab/1", "ab/c/1" })
            actions.file(name);
        auto remove = builtin(BuiltinOperation::deletePermanently);
        remove.requireConfirm = true;
        // Each text has the shortest names that still tell the items apart, and their common
        // folder once at the end. Without a common folder the full paths are shown. "a" and "ab"
        // share only their first letter, so their common folder is the one above. Line breaks
        // within a name disappear or become blanks. The character that turns the writing direction
        // is enclosed in U+2068 and U+2069, so it can't reorder the text after it. Of six items
        // five are named, followed by the total.
        const QList<std::pair<QStringList, QString>> selections {
            { { "a/1", "a/2" }, "1\n2\n位置：" + top + "/a" },
            { { "a/1", "ab/1", "ab/c/1" }, "a/1\nab/1\nab/c/1\n位置：" + top },
            { { "ab/c/1", "ab/c" }, "c/1\nc\n位置：" + top + "/ab" },
            { { "a/1", otherDisk.path() }, top + "/a/1\n" + otherDisk.path() },
            // The first is on every disk from a Mac whose folder has a picture of its own.
            { { "a/Icon\r", "a/1\u20282" }, "Icon\n1 2\n位置：" + top + "/a" },
            { { "a/1", "a/2", "a/3", "a/4", "a/\u202egnp.exe", "a/6" },
                "1\n2\n3\n4\n\u2068\u202egnp.exe\u2069 等 6 项\n位置：" + top + "/a" },
        };
        for (const auto& [names, text] : selections) {
            QStringList paths;
            for (const auto& name : names)
                paths.append(name.startsWith('/') ? name : actions.path(name));
            // Declined each time, so the files are still there for the next selection.
            actions.alerts.answerNext("取消");
            actions.run(remove, paths);
            // Leaves out the question itself, which ends at the first blank line.
            QCOMPARE(actions.alerts.asked().last().detail.section("\n\n", 1), text);
        }
    }

    void deletingALinkLeavesItsFolder()
    {
        ActionRunner actions;
        const auto file = actions.file("folder/a.txt");
        QVERIFY(symlink(qPrintable(actions.path("folder")), qPrintable(actions.path("link"))) == 0);
        // What is gone already counts as deleted and is no failure. The link goes without its
        // folder.
        QVERIFY(actions.run(builtin(BuiltinOperation::deletePermanently),
            { actions.path("link"), actions.path("gone") }));
        QVERIFY(Files::exists(file));
        auto confirmed = builtin(BuiltinOperation::deletePermanently);
        confirmed.requireConfirm = true;
        actions.alerts.answerNext("执行");
        QVERIFY(actions.run(confirmed, { actions.path("folder") }));
        QVERIFY(actions.alerts.asked().last().warnsOfLoss);
        QCOMPARE(actions.names(), "");

        const ScriptedHelper helper;
        auto asRoot = builtin(BuiltinOperation::deletePermanently);
        asRoot.execPrivilege = ExecPrivilege::root;
        // The way through the helper has to be as lenient with missing items as the one above.
        QVERIFY(actions.run(asRoot, { actions.path("gone"), actions.file("here") }));
        QCOMPARE(actions.names(), "");
    }

    void workAsRootCanBeCalledOff()
    {
        ActionRunner actions;
        ScriptedHelper helper;
        // Keeps the helper busy until the panel is open and then cancels on the main thread, where
        // panels live. So the cancellation arrives while the first item is being worked on.
        helper.prepare = [&] {
            while (actions.panels.openPanels() == 0)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            MainQueue::sync([&] { actions.panels.cancel(); });
        };
        auto remove = builtin(BuiltinOperation::deletePermanently);
        remove.execPrivilege = ExecPrivilege::root;
        actions.run(remove, { actions.file("a"), actions.file("b") });
        // The item that was begun is finished, and the next one isn't started.
        QCOMPARE(actions.names(), "b");
    }

    void rootTakesOverOnlyWhatEntersOwnFolders()
    {
        if (::geteuid() != 0)
            QSKIP("needs root");
        constexpr uint colleague = 4242;
        constexpr uint school = 4343;
        ActionRunner actions;
        const ScriptedHelper helper;
        const auto archive = actions.folder("archive");
        changeOwner(archive, school, school);
        // Puts a file of the colleague into the source folder, moves it as root and tells whom it
        // belongs to afterwards.
        const auto ownerAfterMove = [&](const QString& source, const QString& folder) {
            const auto file = source + "/a";
            Files::replaceContents(file, "a");
            changeOwner(file, colleague, colleague);
            auto item = transfer(ActionType::moveTo, folder);
            item.execPrivilege = ExecPrivilege::root;
            actions.run(item, { file });
            return Files::attributes(folder + "/a")->owner;
        };
        // Only the way from somebody else's folder into an own one changes the owner, as the user
        // couldn't work with the file otherwise.
        QCOMPARE(ownerAfterMove(archive, actions.folder("own")), ::getuid());
        // Between two own folders the file was within reach before, so it stays the colleague's.
        QCOMPARE(ownerAfterMove(actions.folder("own"), actions.folder("other")), colleague);
        // In a folder that isn't the user's nothing is taken over either.
        QCOMPARE(ownerAfterMove(actions.folder("own"), archive), colleague);
    }

    /// The user sees what is waited for, and no question comes an hour later.
    void workOnAGoneShareCanBeCalledOff()
    {
        ActionRunner actions;
        auto item = builtin(BuiltinOperation::deletePermanently);
        item.requireConfirm = true;
        // Started without waiting for the outcome, because the action can't finish while the share
        // is silent. The panel shows that it is waiting.
        actions.start(item, { fileOnShare });
        QTRY_COMPARE(actions.panels.openPanels(), 1);

        // Also when it goes while the question is open.
        isServerGone = false;
        actions.alerts.meanwhile = [] { isServerGone = true; };
        actions.alerts.answerNext("执行");
        actions.start(item, { fileOnShare });
        QTRY_COMPARE(actions.panels.openPanels(), 2);

        // Nor does a new file look for its name unseen.
        const auto newFile = actions.path("未命名.txt").toUtf8();
        placeOnShare = newFile.constData();
        MenuItem text("Text", ActionType::newFile);
        text.actionTarget = "Text.txt";
        actions.start(text);
        QTRY_COMPARE(actions.panels.openPanels(), 3);

        // What should have moved there may go elsewhere instead.
        const auto photo = actions.file("photo");
        const auto share = actions.folder("share");
        const auto shareOnDisk = share.toUtf8();
        placeOnShare = shareOnDisk.constData();
        actions.start(transfer(ActionType::moveTo, share), { photo });
        QTRY_COMPARE(actions.panels.openPanels(), 4);
        // The target folder itself is still waited for, so the photo isn't claimed yet and another
        // action may have it.
        QVERIFY(PathClaim(photo).isGranted());
        const auto film = actions.file("film");
        const auto next = actions.file("next");
        // Now only the place of the film is silent and the folder answers, so the move begins and
        // claims both files.
        const auto filmOnDisk = (share + "/film").toUtf8();
        placeOnShare = filmOnDisk.constData();
        actions.start(transfer(ActionType::moveTo, share), { film, next });
        QTRY_COMPARE(actions.panels.openPanels(), 5);
        QVERIFY(!PathClaim(next).isGranted());
        actions.panels.cancel();
        // After the cancellation the film stays claimed, since its move is under way and may still
        // succeed. The file that hadn't been begun is free at once.
        QVERIFY(PathClaim(next).isGranted());
        QVERIFY(!PathClaim(film).isGranted());
        serverIsBack.give(true);
        QTRY_COMPARE(actions.panels.openPanels(), 0);
        QVERIFY(actions.waitForOutcome());
        // The only question is the one that was answered before. The first deletion doesn't ask
        // belatedly now that the server is back.
        QCOMPARE(actions.alerts.asked().size(), 1);
        QVERIFY(actions.actionLog().isEmpty());
        // The film went to the share because its move had begun. The photo and the next file
        // stayed, and no new text file appeared.
        QCOMPARE(actions.names(), "next photo share");
        // The pointer would otherwise lead to bytes that end with this function.
        placeOnShare = fileOnShare;
    }

    void aPlaceAmongTheFilesKeepsAllOfThem()
    {
        ActionRunner actions;
        const ScriptedHelper helper;
        const auto previous = qgetenv("HOME");
        const auto restore = qScopeGuard([&] { qputenv("HOME", previous); });
        // Makes a folder of the test the home folder, one of the places that must not be deleted,
        // cut or moved.
        qputenv("HOME", actions.folder("home").toUtf8());
        QGuiApplication::clipboard()->setText("earlier");
        for (auto item : { builtin(BuiltinOperation::deletePermanently),
                 builtin(BuiltinOperation::cutFile), transfer(ActionType::moveTo, "/tmp") }) {
            for (const auto& privilege : { ExecPrivilege::user, ExecPrivilege::root }) {
                item.execPrivilege = privilege;
                actions.alerts.answerNext("好");
                // "a" alone could go, but the home folder beside it stops the action before
                // anything is done.
                QVERIFY(!actions.run(item, { actions.file("a"), actions.path("home") }));
            }
        }
        QCOMPARE(actions.names(), "a home");
        // The refusal comes before the helper is asked, so not even the operations on "a" reach
        // it.
        QCOMPARE(helper.operations(), QStringList());
        QCOMPARE(QGuiApplication::clipboard()->text(), "earlier");
    }

    void hidingTwiceRestoresTheList_data()
    {
        QTest::addColumn<QByteArray>("list");
        // Stands for a folder without a list, as the test creates the file only when there are
        // contents.
        QTest::newRow("none") << QByteArray();
        QTest::newRow("with a last line feed") << QByteArray("b\nc\n");
        QTest::newRow("without") << QByteArray("b\nc");
        QTest::newRow("with a blank line") << QByteArray("b\n\n");
    }

    void hidingTwiceRestoresTheList()
    {
        QFETCH(QByteArray, list);
        ActionRunner actions;
        const auto file = actions.file("a.txt");
        const auto other = actions.file("d.txt");
        if (!list.isEmpty())
            actions.file(".hidden", list);
        const auto toggle = builtin(BuiltinOperation::toggleHidden);
        actions.alerts.answerNext("好");
        // The missing item in the middle makes the action fail, but those before and after it are
        // hidden all the same.
        QVERIFY(!actions.run(toggle, { file, actions.path("gone"), other }));
        QVERIFY(isHiddenItem(file) && isHiddenItem(other));
        // Nothing that was seen goes when the others come back.
        const auto seen = actions.file("e.txt");
        // The selection is mixed. As soon as some of it is hidden, the action shows everything
        // instead of turning each item over, which would hide e.txt now.
        QVERIFY(actions.run(toggle, { actions.path(".hidden"), seen, file, other }));
        QVERIFY(!isHiddenItem(file) && !isHiddenItem(seen));
        // A list that the action created itself goes with its last name. One that was there before
        // returns byte for byte, including a missing last line feed or a blank line.
        QCOMPARE(Files::exists(actions.path(".hidden")), !list.isEmpty());
        if (!list.isEmpty())
            QCOMPARE(Files::contents(actions.path(".hidden")), list);
    }

    void namesThatHideNeedAnother()
    {
        ActionRunner actions;
        const ScriptedHelper helper;
        const auto dotted = actions.file(".dotted");
        const auto backup = actions.file("a.txt~");
        const auto folder = actions.folder("folder~");
        auto toggle = builtin(BuiltinOperation::toggleHidden);
        for (const auto& privilege : { ExecPrivilege::user, ExecPrivilege::root }) {
            toggle.execPrivilege = privilege;
            actions.alerts.answerNext("好");
            // Both are hidden by their names, the one by its dot and the other by the ~ at its
            // end. Taking a name off the list wouldn't show them, so they need another name.
            QVERIFY(!actions.run(toggle, { dotted, backup }));
        }
        // Root couldn't do more about it, so the helper isn't asked.
        QCOMPARE(helper.operations(), QStringList());
        QVERIFY(!Files::exists(actions.path(".hidden")));

        toggle.execPrivilege = ExecPrivilege::user;
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(toggle, { dotted, folder }));
        // The ~ hides files but not folders, so the folder is put on the list, while the dotted
        // file fails beside it.
        QCOMPARE(Files::contents(actions.path(".hidden")), "folder~\n");
    }

    /// Those that have gone leave their names in the list.
    void newItemsAreSeen()
    {
        ActionRunner actions;
        // The first three names belong to nothing that exists now. The new folder, the copy and
        // the move as root bring one of them back each, and its line has to go, or the new item
        // would be invisible.
        const auto list = actions.file(".hidden", "未命名文件夹\na.txt\nb.txt\nother\n");
        const auto folder = QFileInfo(list).path();
        QVERIFY(actions.run(builtin(BuiltinOperation::newFolder)));
        QVERIFY(actions.run(transfer(ActionType::copyTo, folder), { actions.file("from/a.txt") }));
        const ScriptedHelper helper;
        auto asRoot = transfer(ActionType::moveTo, folder);
        asRoot.execPrivilege = ExecPrivilege::root;
        QVERIFY(actions.run(asRoot, { actions.file("from/b.txt") }));
        // The line of an item that didn't come back stays.
        QCOMPARE(Files::contents(list), "other\n");

        // Copied before what it names, the list stays whole.
        const auto target = actions.folder("target");
        QVERIFY(actions.run(transfer(ActionType::copyTo, target),
            { actions.file("from/.hidden", "c.txt\n"), actions.file("from/c.txt") }));
        QCOMPARE(Files::contents(target + "/.hidden"), "c.txt\n");
    }

    void theHiddenListMayBeALink()
    {
        ActionRunner actions;
        const auto file = actions.file("a.txt");
        const auto list = actions.file("dot-hidden", "a.txt\n");
        Files::makeLink(actions.path(".hidden"), list);
        QVERIFY(actions.run(builtin(BuiltinOperation::toggleHidden), { file }));
        // The list is changed where the link leads. Replacing the file at the path would leave an
        // ordinary file there and the real list unchanged.
        QVERIFY(Files::isLink(actions.path(".hidden")));
        // The list is empty now but still exists, unlike one that the action created itself.
        QCOMPARE(Files::contents(list), QByteArray());
    }

    void theClipboardGetsNamesAndFiles()
    {
        ActionRunner actions;
        const QStringList files { actions.file("a b.txt"), actions.file("中文") };
        auto* clipboard = QGuiApplication::clipboard();

        QVERIFY(actions.run(builtin(BuiltinOperation::copyPath), files));
        QCOMPARE(clipboard->text(), files.join('\n'));
        // Without a selection it is the path of the folder that was clicked in.
        QVERIFY(actions.run(builtin(BuiltinOperation::copyPath)));
        QCOMPARE(clipboard->text(), QFileInfo(files.first()).path());
        // The byte E9 isn't UTF-8 here and would be lost in a text, so the path becomes an address
        // that keeps it as %E9.
        QVERIFY(actions.run(builtin(BuiltinOperation::copyPath), { pathText("/tmp/caf\xe9") }));
        QCOMPARE(clipboard->text(), "file:///tmp/caf%E9");
        // Pasted into a terminal, the line feed would run the rest as a command, so it is written
        // as %0A.
        QVERIFY(actions.run(builtin(BuiltinOperation::copyPath), { "/tmp/a\nreboot\n" }));
        QCOMPARE(clipboard->text(), "file:///tmp/a%0Areboot%0A");
        QVERIFY(actions.run(builtin(BuiltinOperation::copyFilename), files));
        QCOMPARE(clipboard->text(), "a b.txt\n中文");
        // A bare name has no such form, so the unreadable byte becomes the replacement character.
        QVERIFY(actions.run(builtin(BuiltinOperation::copyFilename), { pathText("/tmp/caf\xe9") }));
        QCOMPARE(clipboard->text(), "caf\ufffd");

        QVERIFY(actions.run(builtin(BuiltinOperation::cutFile), files));
        const auto* data = clipboard->mimeData();
        QCOMPARE(data->urls().size(), 2);
        // File managers read these formats to tell cutting from copying: the word in the first
        // line, then one address per line, without a line feed at the end.
        for (const auto* format : { "x-special/gnome-copied-files", "x-special/mate-copied-files" })
            QCOMPARE(data->data(format),
                "cut\n" + QUrl::fromLocalFile(files[0]).toEncoded() + '\n'
                    + QUrl::fromLocalFile(files[1]).toEncoded());
    }

    void namesThatNautilusCantPasteAreNotCut_data()
    {
        QTest::addColumn<bool>("isCut");
        // The name of the row is also the program that desktopWith sets up as the file manager.
        QTest::newRow("thunar") << true;
        QTest::newRow("nautilus") << false;
    }

    void namesThatNautilusCantPasteAreNotCut()
    {
        QFETCH(bool, isCut);
        ActionRunner actions;
        const auto desktop = desktopWith(QTest::currentDataTag(), actions);

        if (!isCut)
            actions.alerts.answerNext("好");
        // Only the path is made, not the file, since cutting puts no more than the name on the
        // clipboard.
        const auto file = actions.path(pathText("caf\xe9"));
        QCOMPARE(bool(actions.run(builtin(BuiltinOperation::cutFile), { file })), isCut);
    }

    void imagesArePastedAsFiles()
    {
        ActionRunner actions;
        QGuiApplication::clipboard()->setText("earlier");
        const auto paste = builtin(BuiltinOperation::pasteImageAsPng);
        // The clipboard holds text and no image, so the action has to fail and write no file.
        actions.alerts.answerNext("好");
        QCOMPARE(reason(actions.run(paste)), Reason::OperationFailed);
        QImage image(3, 2, QImage::Format_RGB32);
        image.fill(Qt::red);
        QGuiApplication::clipboard()->setImage(image);
        QVERIFY(actions.run(paste));
        QCOMPARE(QImage(actions.path("粘贴的图片.png")).size(), QSize(3, 2));
    }

    void whatIsNewIsSelectedInTheWindowOfTheClick()
    {
        ActionRunner actions;
        // The guard must live to the end of the test, because the environment returns to its
        // former state with it.
        const auto desktop = desktopWith("thunar", actions);
        actions.isFolderShown = true;
        MenuItem text("Text", ActionType::newFile);
        text.actionTarget = "Text.txt";
        // Copies "a" into the folder it lies in, so the new item is called "a 2".
        auto copy = transfer(ActionType::copyTo, QFileInfo(actions.file("a")).path());
        copy.revealAfterAction = true;
        const std::pair<MenuItem, QString> rows[] {
            { text, "未命名.txt" },
            { builtin(BuiltinOperation::newFolder), "未命名文件夹" },
            { copy, "a 2" },
        };
        for (const auto& [item, name] : rows) {
            QVERIFY(actions.run(item, { actions.path("a") }));
            // "select" is for the window that is already open. The other tests see "reveal" when
            // it can't be used.
            QTRY_COMPARE(actions.workspace.lastCall(), "select " + actions.path(name));
        }
    }

    void whatIsNewIsNamedWhereNothingCanSelectIt()
    {
        ActionRunner actions;
        const auto desktop = desktopWith("nemo", actions);
        actions.isFolderShown = true;
        for (int number = 0; number < 20; ++number)
            actions.file(QString::number(number));
        auto newFolder = builtin(BuiltinOperation::newFolder);
        // The notification comes although the item wants none. The folder is shown but nothing can
        // select the new item in it, and among twenty others it would be hard to find.
        newFolder.notifyType = NotifyType::none;
        QVERIFY(actions.run(newFolder));
        QTRY_COMPARE(actions.notifications.posted().size(), 1);
        actions.notifications.click(actions.notifications.posted().first().identifier);
        QTRY_COMPARE(actions.workspace.lastCall(), "reveal " + actions.path("未命名文件夹"));
    }

    void newFoldersAreSelected()
    {
        ActionRunner actions;
        QVERIFY(actions.run(builtin(BuiltinOperation::newFolder)));
        QVERIFY(actions.run(builtin(BuiltinOperation::newFolder)));
        QCOMPARE(actions.names(), "未命名文件夹 未命名文件夹 2");
        // Compared repeatedly, because the call reaches the workspace after the action has ended.
        QTRY_COMPARE(actions.workspace.lastCall(), "reveal " + actions.path("未命名文件夹 2"));
    }

    void theTotalSizeCanBeCancelled()
    {
        ActionRunner actions;
        actions.file("many/file");
        const auto totalSize = builtin(BuiltinOperation::totalSize);
        actions.alerts.answerNext("好");
        QVERIFY(actions.run(totalSize, { actions.path("many") }));
        QCOMPARE(actions.alerts.lastMessage(), "选中项总大小");
        // It took too short a time for a panel.
        QVERIFY(actions.panels.titles().isEmpty());

        // allocatedSize asks the panel whether it was cancelled, so it can be called here directly
        // without an action.
        const ProgressPanel panel("Counting", {});
        QStringList unreadable;
        const auto size = allocatedSize({ actions.path("many") }, panel, unreadable);
        QVERIFY(size > 0);
        // The file also lies in the selected folder and must be counted only once.
        QCOMPARE(
            allocatedSize({ actions.path("many/file"), actions.path("many") }, panel, unreadable),
            size);
        // A second name takes no space.
        QCOMPARE(
            ::link(qPrintable(actions.path("many/file")), qPrintable(actions.path("many/again"))),
            0);
        QCOMPARE(allocatedSize({ actions.path("many") }, panel, unreadable), size);
        QTRY_COMPARE(actions.panels.openPanels(), 1);
        actions.panels.cancel();
        // A cancelled count gives 0 and not the sum reached so far, which could be taken for the
        // whole.
        QCOMPARE(allocatedSize({ actions.path("many") }, panel, unreadable), 0);
    }
};

// The clipboard needs a QGuiApplication, which the variant without a GUI doesn't create.
QTEST_MAIN(FileActionsTest)
#include "FileActionsTest.moc"
