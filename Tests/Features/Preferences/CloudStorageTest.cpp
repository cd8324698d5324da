/*
 * Drives the backup and restore of menus, settings, templates, plugins and plugin data from end to
 * end, on real folders in a test container. System calls such as renameat2, unlinkat and statvfs
 * are defined anew here and ask the shared `disk` object, so that a test can make a chosen call
 * fail or change what the disk seems able to do. One test object keeps the storage and the
 * memories of several simulated computers; typically a test calls startAnew(), gives the marked
 * items one text with mark(), runs backup() or restore(), and compares marks(). Both wait for
 * their completion through ended(), and finishWork() lets background work run out. Tests share the
 * container, so whatever one changes in `disk`, HOME, the chosen folder or the present computer
 * has to be put back before the next.
 */
#include "Features/Preferences/CloudStorage.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/DatabaseCopy.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/MenuTemplate.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Core/Data/PreferencesManager.h"
#include "Core/Data/Sql.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginSettings.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/BackupRecord.h"
#include "Features/Preferences/BackupThinning.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Features/Preferences/LastBackup.h"
#include "Features/Preferences/RestoreChoice.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/FileLock.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/OtherComputer.h"
#include "Platform/Base/Files/PortableName.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/ComposedText.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/RecordingShell.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/Substitute.h"
#include "Tests/Support/TestContainer.h"

#include <cerrno>
#include <cstdio>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <limits>
#include <QApplication>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QRandomGenerator>
#include <QTemporaryDir>
#include <QTest>
#include <SQLiteCpp/SQLiteCpp.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <unistd.h>

using namespace std::chrono_literals;
using AutoBackup = CloudStorage::AutoBackup;
using Missing = CloudStorage::Missing;
using Upload = CloudStorage::Upload;

namespace {

/// A disk that refuses to change names after so many times.
struct Disk {
    // So large that counting down by one for each call doesn't come near zero in a run. Zero
    // itself is what triggers the failure.
    static constexpr int never = std::numeric_limits<int>::max();
    std::atomic<int> callsUntilFailure = never;
    /// Otherwise only one call fails.
    std::atomic<bool> staysBroken = false;
    // While this is false, renameat2 refuses RENAME_EXCHANGE with EINVAL, which is how file
    // systems without that feature answer. The program then has to manage with plain renames.
    std::atomic<bool> canExchange = true;
    /// One of the looks into the folders of a new backup fails.
    std::atomic<int> looksUntilFailure = never;
    /// Otherwise it makes a program of each file.
    std::atomic<bool> knowsPermissions = true;
    // While this is false, symlinkat fails with EPERM, as on file systems that have no symbolic
    // links.
    std::atomic<bool> holdsLinks = true;
    /// What is called "foreign" belongs to another user, and can't be removed.
    std::atomic<bool> hasForeignItems = false;
    /// Nor can the folders be read whose paths end so.
    std::atomic<const char*> closedFolders = nullptr;
    /// Another user of the computer is at work.
    std::atomic<bool> isOfOtherUser = false;
    /// So many bytes are free, unless it is what there really is.
    static constexpr qint64 real = -1;
    // Counted in bytes, since statvfs then tells of blocks of one byte. The value -1 lets the real
    // figures through; other negative numbers are passed on and turn into huge unsigned ones,
    // which fullFoldersKeepTheLastOfOthers uses.
    std::atomic<qint64> room = real;
    /// Happens once.
    std::function<void()> beforeExchange;

    // Renames, new folders and removals share this one count. With callsUntilFailure at 3, three
    // calls leave 2, 1 and 0, so the third fails; afterwards the count is negative and calls fail
    // only if staysBroken is set. Tests raise the start by one in each round and so reach one call
    // after the other.
    bool failsNow()
    {
        // The atomic decrement gives each caller a number of its own, so that two threads can't
        // both meet the zero.
        const int left = --callsUntilFailure;
        errno = EIO;
        return left == 0 || (left < 0 && staysBroken);
    }
    /// True when it had failed.
    bool repair() { return callsUntilFailure.exchange(never) <= 0; }
} disk;

/// Holds files back for so many looks.
class SlowCloud : public CloudFolder {
public:
    // Answers with the plain member instead of a picked folder, so a test can move the cloud
    // elsewhere by assigning to `folder`.
    QString path() const override { return folder; }
    // Uploads and downloads are counted down by the same `looks`, so a test sets one number for
    // whichever of them it is waiting for.
    bool isUploaded(const QString&) const override { return isReady(); }
    bool isDownloaded(const QString&) const override { return isReady(); }

    // Downloads nothing. The hook gets the path that was asked for, at the moment when a restore
    // wants it, so that a test can remove, exchange or hold up files in the middle of the work.
    void startDownload(const QString& item) override
    {
        if (beforeDownload)
            beforeDownload(item);
    }

    QString folder;
    std::function<void(const QString& item)> beforeDownload;
    // Mutable, as the questions that count it down are const.
    mutable std::atomic<int> looks = 0;

private:
    // With `looks` at 3 the first three answers are no, for 3, 2 and 1; the fourth finds 0 and
    // says yes. The count then goes on below zero, and a negative number tells a test that
    // somebody has looked until the files were ready.
    bool isReady() const { return looks-- <= 0; }

    // Declared last, so it is made after the members that the overrides use, and destroyed before
    // them.
    Substitute<CloudFolder> m_substitute { *this };
};

/// One of the folders lies on a share whose server is gone.
class GoneCloud : public CloudFolder {
public:
    // Only a look at "/gone" hangs until the test gives an answer. Other paths get the ordinary
    // look, so the same object can go on with a folder that works.
    bool isThere() const override
    {
        return path() == "/gone" ? serverIsBack.wait() : CloudFolder::isThere();
    }

    const Answer<bool> serverIsBack;
};

// The identifier that a PluginSource has when it is made without an argument. Tests that need a
// second plugin pass another one.
const QString pluginId = "com.example.tool";

/// As if an earlier version had made the backup, after it had restored the one in this folder.
void makeEarlier(const QString& folder)
{
    // The copy is written beside the database and takes its name only after the old file has gone.
    // Tests use this wherever they need a backup without a record, for example in the rows where
    // `hasRecord` is false.
    const auto database = folder + "/Tevolta.db";
    copyDatabase(database, folder + "/copy");
    Files::remove(database);
    Files::move(folder + "/copy", database);
}

}

// In place of the system's own, for all layers of the program.
extern "C" {
// Stands before the C library's function of the same name and ends in the raw system call, since
// calling the library's name would lead back here. The order of the checks counts: a refused
// exchange neither runs the hook nor uses up a counted failure, and neither does a refused foreign
// item reach the count.
int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags)
{
    if (flags == RENAME_EXCHANGE && !disk.canExchange) {
        errno = EINVAL;
        return -1;
    }
    // The hook is taken out before it is called. It copies files itself, and a call that came back
    // here would otherwise run it again.
    if (const auto event
        = flags == RENAME_EXCHANGE ? std::exchange(disk.beforeExchange, {}) : nullptr)
        event();
    // Matches the end of the old path with its slash, so only an item whose whole name is
    // "foreign" is held fast.
    if (disk.hasForeignItems && QByteArray(from).endsWith("/foreign")) {
        errno = EACCES;
        return -1;
    }
    return disk.failsNow() ? -1
                           : int(syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
}
// Only the real user number is shifted. geteuid() stays as it is, so tests that need root still
// get the true answer from it.
uid_t getuid() noexcept { return uid_t(syscall(SYS_getuid)) + (disk.isOfOtherUser ? 1 : 0); }
// Without flags this is an ordinary rename. Going through renameat2 puts both kinds into one count
// of failures.
int rename(const char* from, const char* to) { return renameat2(AT_FDCWD, from, AT_FDCWD, to, 0); }
int mkdir(const char* path, mode_t mode)
{
    // The disk has nothing to do for one that is there.
    const bool isNew = access(path, F_OK) != 0;
    // The order of the two conditions matters: for a folder that is there, failsNow() isn't asked
    // and the count stays where it is. Otherwise the number of countable calls would also include
    // those that change nothing on the disk.
    return isNew && disk.failsNow() ? -1 : int(syscall(SYS_mkdirat, AT_FDCWD, path, mode));
}
/// The cloud folder lies on a stick, which refuses names that Windows doesn't know.
int mkdirat(int folder, const char* name, mode_t mode) noexcept
{
    // The entry of a descriptor in /proc/self/fd is a link to what it has open. That is how a path
    // is had from a mere number.
    const auto path = Files::linkDestination("/proc/self/fd/" + QString::number(folder));
    errno = EINVAL;
    // Only folders inside an unfinished backup, whose path has "/.new-" in it, are refused. The
    // program's own folders may have colons in their names. The name "refused" gives
    // everyCloudTakesTheNames a folder that can't be made under any circumstances.
    const bool isRefused = path.contains("/.new-")
        && (QByteArray(name).contains(':') || qstrcmp(name, "refused") == 0);
    return isRefused ? -1 : int(syscall(SYS_mkdirat, folder, name, mode));
}
// Built on statfs, which is a function of its own, so nothing here calls itself. Fields that
// aren't set below stay zero.
int statvfs(const char* path, struct statvfs* space) noexcept
{
    struct statfs real { };
    if (statfs(path, &real) != 0)
        return -1;
    *space = {};
    // A caller multiplies the block size by the number of free blocks. With a size of 1, `room` is
    // the number of bytes without any rounding.
    space->f_frsize = disk.room == Disk::real ? real.f_bsize : 1;
    space->f_blocks = real.f_blocks;
    // The field is unsigned, so a room of -4096 arrives as a number just below the largest one
    // that fits.
    space->f_bavail = disk.room == Disk::real ? real.f_bavail : disk.room.load();
    return 0;
}
int symlinkat(const char* target, int folder, const char* path) noexcept
{
    // Set beforehand, because the refusal below only returns -1. When the real call fails it sets
    // its own errno.
    errno = EPERM;
    return disk.holdsLinks ? int(syscall(SYS_symlinkat, target, folder, path)) : -1;
}
DIR* fdopendir(int folder)
{
    // RTLD_NEXT finds the next definition after this one, which is the library's. A DIR is made by
    // the library and not by the kernel, so no raw system call could take its place. The static
    // variable keeps the lookup to one.
    static const auto real = reinterpret_cast<DIR* (*)(int)>(dlsym(RTLD_NEXT, "fdopendir"));
    const auto path = Files::linkDestination("/proc/self/fd/" + QString::number(folder));
    // Loaded once into a local pointer, since the test may set the member back to null between the
    // check and the use. The match is by the end of the path, so each folder that ends so is
    // closed, wherever it lies.
    if (const auto* closed = disk.closedFolders.load(); closed && path.endsWith(closed)) {
        errno = EACCES;
        return nullptr;
    }
    // Folders outside an unfinished backup are read without being counted, so looksUntilFailure
    // numbers only the looks into new backups.
    if (!path.contains("/.new-"))
        return real(folder);
    // Happens whenever the program looks into a folder of the new backup, so permissions read from
    // there afterwards say nothing about the original files.
    if (!disk.knowsPermissions) {
        for (const auto& name : QDir(path).entryList(QDir::Files))
            Files::setPermissions(path + '/' + name, 0777);
    }
    // With looksUntilFailure at 2, the first look leaves 1 and passes, the second leaves 0 and
    // fails, and later ones find negative numbers and pass again.
    if (--disk.looksUntilFailure != 0)
        return real(folder);
    errno = EIO;
    return nullptr;
}
int unlinkat(int folder, const char* path, int flags)
{
    // Root may do it all the same.
    struct stat info;
    // The second condition holds root to the rule that ordinary users meet: nothing can be removed
    // from a folder whose owner may not write in it. Without it, protectedFoldersLeaveNothing
    // would prove nothing when run as root.
    if ((disk.hasForeignItems && qstrcmp(path, "foreign") == 0)
        || (fstat(folder, &info) == 0 && !(info.st_mode & S_IWUSR))) {
        errno = EACCES;
        return -1;
    }
    return disk.failsNow() ? -1 : int(syscall(SYS_unlinkat, folder, path, flags));
}
}

// Qt Test runs the private slots in the order in which they stand, and a slot whose name ends in
// `_data` supplies the rows for its namesake. QCOMPARE and QVERIFY leave the function they stand
// in when they fail. Several tests therefore keep a result in a variable, set `disk` back, and
// compare only then.
class CloudStorageTest : public QObject {
    Q_OBJECT

    TestContainer m_container;
    /// Plugins may tell that they can't be loaded, and automatic backups that they fail.
    const RecordingNotifications m_notifications;
    // Short waits, so that tests in which a file never arrives end after about two seconds.
    CloudStorage m_storage { { .pause = 1ms, .limit = 2s } };

    QString cloud() const { return m_container.path("cloud"); }
    // The last part of this path also stands as a literal where a test closes the folder, in
    // ownMenusComeBackWithoutWhatCantBeRead. Both have to change together.
    QString container() const { return cloud() + "/iCloud.net.brenlow.Tevolta.pro"; }
    QString documents() const { return container() + "/Documents"; }
    /// Where each backup lies once more.
    QString separate() const { return container() + "/Backups"; }
    // Makes the next backup the first one: no date, an empty memory of the last backup, no folder
    // in the cloud. The program's own menus and files stay, as do the replaced configurations and
    // m_memories; tests that need those gone clear them as well.
    void startAnew()
    {
        m_storage.setLastBackupAt(std::nullopt);
        LastBackup().store();
        PluginFolder::discard(container());
    }

    QStringList m_progress;
    // Returns an empty text for success, the error text for a failure, and "never ended" when no
    // completion came in time. The optional keeps a success, whose text is empty, apart from work
    // that hasn't ended yet.
    QString ended(const std::function<void(const CloudStorage::Progress& progress,
            const CloudStorage::Completion& completion)>& start)
    {
        m_progress.clear();
        std::optional<QString> text;
        start([this](const QString& step) { m_progress.append(step); },
            [&](const Outcome<void>& outcome) { text = outcome ? "" : outcome.errorText(); });
        if (!comesTrue([&] { return text.has_value(); }))
            return "never ended";
        return *text;
    }
    QString backup(Upload upload = Upload::LeftToItself)
    {
        return ended([&](const auto& progress, const auto& completion) {
            m_storage.backup(upload, progress, completion);
        });
    }
    /// Answers what lies in the folder then.
    QStringList backUpAutomatically()
    {
        // Leaves automatic backups switched on. That lets a restore or a change of folder
        // afterwards begin another one, so tests switch them off when they are done.
        m_storage.setAutoBackupEnabled(true);
        m_storage.autoBackupIfNeeded(AutoBackup::Now);
        finishWork();
        return Files::isTaken(separate()) ? Files::list(separate()) : QStringList();
    }
    // An empty identity lets the storage choose the backup, as it does when nobody has picked one.
    // Otherwise the identity is that of one of the listed backups or replaced configurations.
    QString restore(Missing missing = Missing::Refused, const QString& identity = {})
    {
        return ended([&](const auto& progress, const auto& completion) {
            restore(m_storage, progress, completion, missing, identity);
        });
    }
    QString m_leftOutLinks;
    bool m_hadOtherVariables = false;
    QStringList m_newItemsAsRoot;
    QStringList m_newScriptsForOtherFolders;
    QStringList m_switchedOffPlugins;
    void restore(CloudStorage& storage, const CloudStorage::Progress& progress,
        const CloudStorage::Completion& completion, Missing missing = Missing::Refused,
        const QString& identity = {})
    {
        // Keeps what the restore has reported before the waiting test goes on, so the members can
        // be read as soon as restore() returns. A failed restore empties them, and no test reads
        // what an earlier one has left. That also goes for the restores that finishWork() makes.
        const auto end = [this, completion](const Outcome<CloudStorage::Restored>& restored) {
            m_leftOutLinks = restored ? restored.value().leftOutLinks : QString();
            m_hadOtherVariables = restored && restored.value().hadOtherVariables;
            m_newItemsAsRoot = restored ? restored.value().newItemsAsRoot : QStringList();
            m_newScriptsForOtherFolders
                = restored ? restored.value().newScriptsForOtherFolders : QStringList();
            m_switchedOffPlugins = restored ? restored.value().switchedOffPlugins : QStringList();
            completion(restored.error());
        };
        storage.restore(progress, end, missing, identity);
    }
    // Choosing a folder may begin an automatic backup there, so the work is awaited before the
    // test looks at the result. Tests that want to see the state in between call changeFolder()
    // directly.
    void choose(const QString& folder)
    {
        m_storage.changeFolder(folder);
        finishWork();
    }
    /// What was begun in the background, and then the automatic backup that this may have begun.
    void finishWork()
    {
        // No backup is called "none", so these restores change nothing and serve only to wait for
        // the work before them. The second round is for a backup that began while the first was
        // ending. Read m_leftOutLinks and its neighbours before this, since a failed restore
        // empties them.
        for (int round = 0; round < 2; ++round)
            restore(Missing::Refused, "none");
    }
    /// The newest of those that were replaced on this computer.
    QString replaced()
    {
        // Empty when nothing has been replaced. Passing that on to restore() would ask for the
        // proposed backup instead.
        const auto replaced = m_storage.replacedConfigurations();
        return replaced.isEmpty() ? QString() : replaced.first().identity;
    }
    QStringList earlier()
    {
        QStringList identities;
        for (const auto& backup : inBackground([this] { return m_storage.earlierBackups(); }))
            identities.append(backup.identity);
        return identities;
    }
    /// What lies in the folder for each computer, the newest first.
    QStringList present()
    {
        QStringList identities;
        for (const auto& backup : inBackground([this] { return m_storage.restorableBackups(); }))
            identities.append(backup.identity);
        return identities;
    }

    /// What each computer remembers of its backups. It also has its own replaced configurations.
    struct Memory {
        // The two parts are taken and given back by switchTo(). A computer that isn't in the map
        // yet gets empty ones, which is just what a new computer has.
        LastBackup lastBackup;
        Value::Dictionary defaults;
    };
    QMap<QString, Memory> m_memories;
    // The tests begin on "A" and go back to it at the end, since the next one would otherwise run
    // with the memories of another computer.
    QString m_computer = "A";
    // Exchanges what one computer remembers for what another does: the last backup, the user
    // defaults and the folder of replaced configurations. The database, templates, plugins and
    // plugin data stay as they are, so a test calls mark() or restore() next to give the computer
    // its own menus.
    void switchTo(const QString& computer)
    {
        if (computer == m_computer)
            return;
        auto defaults = UserDefaults::standard();
        auto& memory = m_memories[m_computer];
        memory = { LastBackup::stored(), {} };
        // A copy, so clearing the values in the loop doesn't disturb the iteration.
        const auto entries = defaults.entries();
        for (auto entry = entries.cbegin(); entry != entries.cend(); ++entry) {
            // The chosen cloud folder stays, for all the computers are looking at the same one.
            if (entry.key() == Value("TVLCloudFolder"))
                continue;
            memory.defaults.insert(entry.key(), entry.value());
            defaults.setValue(*entry.key().text(), {});
        }
        const auto before = std::exchange(m_computer, computer);
        const auto replaced = m_container.path("Replaced");
        // The order of the pairs is needed: going from A to B, "Replaced" first becomes
        // "ReplacedA", and only then may "ReplacedB" take the free name. A folder that doesn't
        // exist yet is skipped.
        for (const auto& [from, to] :
            { std::pair(replaced, replaced + before), std::pair(replaced + computer, replaced) }) {
            if (Files::isTaken(from))
                Files::move(from, to);
        }
        // value() returns an empty memory for an unknown name and inserts nothing.
        const auto own = m_memories.value(computer);
        own.lastBackup.store();
        for (auto entry = own.defaults.cbegin(); entry != own.defaults.cend(); ++entry)
            defaults.setValue(*entry.key().text(), entry.value());
    }

    /// Gives everything that a backup holds this mark.
    static void mark(const QString& text)
    {
        // One menu item, one setting and three files get the text. Other templates, plugins and
        // data are left, so a test can put its own beside them.
        TestContainer::emptyMenus();
        MenuManager::shared().save(MenuItem(text, ActionType::builtin));
        PreferencesManager::shared().setString("mark", text);
        // The path after the '@' gives each file contents of its own, even though the mark is the
        // same. marks() cuts it off again.
        for (const auto& file : markedFiles())
            Files::replaceContents(file, (text + '@' + file).toUtf8());
    }
    static QStringList markedFiles()
    {
        // The order is used: tests take the template with first(), and compare only the first four
        // marks when the plugin data, which comes last, is allowed to differ.
        return { AppPaths::templatesDirectory() + "/template",
            AppPaths::pluginsDirectory() + "/mark", AppPaths::pluginDataDirectory() + "/data" };
    }
    /// The marks of all four items.
    static QStringList marks()
    {
        // A new manager for each call, so it can't still hold a value from before a restore.
        PreferencesManager preferences(AppDatabase::shared());
        QStringList marks { preferences.getString("mark").value_or("none") };
        for (const auto& item : MenuManager::shared().fetchAll())
            marks.append(item.title);
        for (const auto& file : markedFiles()) {
            // A file that isn't there gives "missing", while an empty one gives an empty mark.
            // Lost and emptied files can be told apart in a failed comparison.
            const auto text = Files::exists(file) ? Files::contents(file) : "missing";
            marks.append(QString(text).section('@', 0, 0));
        }
        return marks;
    }
    // Five marks for a database with one menu item: the setting, the title of the item, and the
    // three files. A restore that left a second item behind would give six and fail.
    static QStringList all(const QString& mark) { return QStringList(5, mark); }

private Q_SLOTS:
    void initTestCase()
    {
        Files::makeFolder(cloud());
        // No folder has been chosen yet, so this backup has to fail with some text.
        QVERIFY(!backup().isEmpty());
        CloudFolder::shared().pick(cloud());
        // Whether the folder is there is found out in the background, and so the answer may come a
        // little after the choice.
        QTRY_VERIFY(m_storage.isAvailable());
        mark("old");
        // As the application does when it starts.
        inBackground([] { LuaPluginManager::shared().reloadAllPlugins(); });
    }

    void everythingComesBack()
    {
        // When it is unloaded, the plugin writes "late" into the very file that carries the mark
        // of the plugin data. Were it unloaded only after the restored data had been put in place,
        // the last mark would be "late" and not "old".
        PluginSource source;
        source.write("main.lua", R"(
local Tool = Plugin:extend()
function Tool:init() end
function Tool:onUnload()
    local file = io.open(_PLUGIN_DIR .. "/../../PluginData/data", "w")
    file:write("late")
    file:close()
end
return Tool
)");
        source.sign();
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        QTRY_VERIFY(LuaPluginManager::shared().hasEnvironment(pluginId));
        Files::makeFolder(documents());
        // Three kinds of leftovers: a log that doesn't belong to the next database, a file of the
        // user, and an unfinished copy. The list after the backup shows that only the user's file
        // stays.
        Files::createFile(documents() + "/Tevolta.db-wal", "stale");
        Files::createFile(documents() + "/other", "kept");
        Files::makeFolder(documents() + "/.copy-half");

        mark("old");
        QCOMPARE(backup(Upload::Awaited), "");
        QVERIFY(m_storage.lastBackupAt());
        QCOMPARE(m_progress.first(), "正在准备 Resources");
        QCOMPARE(m_progress.last(), "正在上传 Tevolta.db（1/1）");
        QCOMPARE(Files::list(documents()),
            QStringList({ "PluginData", "Plugins", "Resources", "Tevolta.db", "other" }));
        // The list includes hidden items, so an unfinished or replaced folder that was left behind
        // would show up here.
        QCOMPARE(Files::list(container()), QStringList({ ".lock", "Backups", "Documents" }));
        QCOMPARE(Files::list(separate()).size(), 1);

        mark("new");
        // Collects the setting as it is at the moment of the notification. One "old" proves that
        // the settings were in place before anybody was told, and that they were told once.
        QStringList heard;
        const auto observation = NotificationCenter::shared().observe(
            Notifications::settingDidRestore, [&](const auto&) {
                heard.append(PreferencesManager::shared().getString("mark").value_or("none"));
            });
        QCOMPARE(restore(), "");
        QTRY_COMPARE(heard, QStringList("old"));
        observation.dispose();
        QCOMPARE(marks(), all("old"));
        // The record describes a backup. The database that the program goes on working with must
        // not carry it.
        QVERIFY(!AppDatabase::shared().read(BackupRecord::read));
        QTRY_VERIFY(LuaPluginManager::shared().hasEnvironment(pluginId));
        QVERIFY(!Files::isTaken(AppPaths::container() + "/Restore"));
        inBackground([&] { PluginManager::shared().uninstallPlugin(pluginId); });
        QTRY_VERIFY(!LuaPluginManager::shared().hasEnvironment(pluginId));
    }

    void suitsTheOtherComputer()
    {
        // Gives the Downloads template another folder name, as a system in another language would.
        // It is read back afterwards, so the menu items below are made from the changed one.
        const auto downloads = AppDatabase::shared().write([](SQLite::Database& database) {
            database.exec("UPDATE menu_templates SET target_path = '~/Descargas' "
                          "WHERE identifier = 'open_folder.downloads'");
            return Sql::first<MenuTemplate>(SQLite::Statement(database,
                "SELECT * FROM menu_templates WHERE identifier = 'open_folder.downloads'"));
        });
        const auto item = MenuManager::shared().save(downloads->makeMenuItem());
        auto own = downloads->makeMenuItem();
        own.targetPath = "~/Descargas/Music";
        // The child refers to its parent by number. After the restore the numbers are new, and the
        // check below asks whether the child still hangs on the right item.
        own.parentMenuId = item.id;
        own = MenuManager::shared().save(own);
        // Holds the same home folder in several forms: with a tilde, as a whole path, and in
        // quotes inside a list for PATH. Each is expected to be translated, but the script itself
        // isn't.
        MenuItem work("Work", ActionType::openFolder);
        work.targetPath = "~/Downloads/Work";
        work.scriptType = "/home/anna/python/bin/python3";
        work.scriptEnvPath = "PATH='/home/anna/Downloads/My Tools':$PATH";
        // Only people know whether that is the home folder here or on the server.
        work.scriptContent = "ssh nas 'ls /home/anna/in'";
        // Only the last of these paths may change. What follows "nas:" in A may lie on a server,
        // and $HOME/bin is right on any computer, so just ~/Templates/bin becomes ~/模板/bin.
        Preferences::shellEnvironment.setValue("A=nas:~/Templates\nPATH=$HOME/bin:~/Templates/bin");
        auto changed = MenuManager::shared().save(work);
        MenuItem paint("Paint", ActionType::openWith);
        // Names that merely resemble the known places: /home/annabel begins like /home/anna,
        // /mnt/home/anna ends like it, and ~/Templates-old continues the name of a folder. Paint
        // must therefore be absent from the list of scripts to look at.
        paint.scriptContent = "ls /home/annabel /mnt/home/anna ~/Music ~/Templates-old";
        paint.actionTarget = "/home/anna/Downloads/Paint.AppImage";
        paint.targetPath = "/media/anna/Stick";
        MenuManager::shared().save(paint);
        // Without that folder the file would get its name, and take the place of the last one.
        MenuItem keep("Keep", ActionType::script);
        // The home folder stands in quotes and the rest outside them, which the shell joins to one
        // path. Keep is expected in the list of scripts, so this spelling has to be recognised.
        keep.scriptContent = "mv \"$1\" \"$HOME\"/Templates";
        keep = MenuManager::shared().save(keep);
        MenuItem carry("Carry", ActionType::script);
        carry.scriptContent = "cp \"$1\" /media/anna/Stick";
        carry = MenuManager::shared().save(carry);
        // The synced folder has another name there, and holds only the second of these.
        Files::makeFolder(cloud() + "/Projects");
        // Both items point into the synced folder, but only Projects was made there. That
        // difference decides further down which of the two paths is redirected.
        for (const auto* folder : { "/Own", "/Projects" }) {
            MenuItem synced(folder, ActionType::openFolder);
            synced.targetPath = cloud() + folder;
            MenuManager::shared().save(synced);
        }
        const auto otherCloud = m_container.path("otherCloud");
        // A program and a letter go through a disk that makes everything executable and a sync
        // that makes the program plain. Their permissions after the restore can only come from the
        // record.
        const auto program = AppPaths::templatesDirectory() + "/program";
        Files::createFile(program, "#!/bin/sh", 0755);
        const auto letter = AppPaths::templatesDirectory() + "/letter.txt";
        Files::createFile(letter, "Dear", 0644);
        const auto home = ProcessEnvironment::value("HOME").value_or(QString());
        ProcessEnvironment::setValue("HOME", "/home/anna");
        const auto places = placesOfUser();
        // From here on files in the unfinished backup get permission 0777 when their folder is
        // looked at, so the backup must have taken the permissions from the originals.
        disk.knowsPermissions = false;
        QCOMPARE(backup(), "");
        disk.knowsPermissions = true;
        // Earlier versions know fewer, and read no others.
        auto earlierPlaces = places;
        // Takes out two entries of the last three. What the database stores in `places` has to
        // equal this shorter list, while the full one must be kept in some other way.
        earlierPlaces.remove(places.size() - 3, 2);
        {
            SQLite::Database database(
                (separate() + '/' + Files::list(separate()).first() + "/Tevolta.db").toStdString());
            QCOMPARE(Sql::firstValue<QString>(
                         SQLite::Statement(database, "SELECT places FROM backup_record")),
                earlierPlaces.join('\n'));
        }
        const auto bob = m_container.path("bob");
        // Some programs make it whatever the standard folder is called.
        for (const auto* folder : { "/Downloads", "/下载" })
            Files::makeFolder(bob + folder);
        ProcessEnvironment::setValue("HOME", bob);
        // What a sync program brings that knows nothing of permissions.
        Files::setPermissions(
            separate() + '/' + Files::list(separate()).first() + "/Resources/templates/program",
            0644);
        const auto settings = m_container.path("settings");
        Files::makeFolder(settings);
        // The format of the XDG user folders, in which $HOME stands for the home folder. HOME has
        // already been set to the other user's by now.
        Files::createFile(settings + "/user-dirs.dirs",
            "XDG_DOWNLOAD_DIR=\"$HOME/下载\"\nXDG_TEMPLATES_DIR=\"$HOME/模板\"\n");
        const auto before = ProcessEnvironment::value("XDG_CONFIG_HOME").value_or(QString());
        ProcessEnvironment::setValue("XDG_CONFIG_HOME", settings);
        // The folder with the backups gets another path, as it would have on the other computer.
        // Until it is moved back, cloud() names the place that it had there.
        Files::move(cloud(), otherCloud);
        CloudFolder::shared().pick(otherCloud);

        // The second list lacks the cloud folder, its first entry, too. Paths in the home folder
        // must be translated with either.
        for (const auto& known : { earlierPlaces, earlierPlaces.sliced(1) })
            QCOMPARE(
                OtherComputer(known).pathHere("/home/anna/Downloads/Work"), bob + "/下载/Work");
        // What lies in it may come after the backup, unless both computers also share that one.
        QCOMPARE(OtherComputer(places).pathHere(cloud() + "/Own"), otherCloud + "/Own");
        // It may also be brought on a stick before anything is synced.
        CloudFolder::shared().pick("/media/bob/Stick");
        // The chosen folder isn't the synced one here, so nothing shows where the other lies, and
        // the path stays as it was.
        QCOMPARE(OtherComputer(places).pathHere(cloud() + "/Own"), cloud() + "/Own");
        CloudFolder::shared().pick(otherCloud);
        // There the documents lie in it.
        auto otherPlaces = places;
        // The third entry is the folder for documents. Although Projects was the documents folder
        // there, paths in it follow the synced folder, whether or not the item has arrived yet.
        otherPlaces[2] = cloud() + "/Projects";
        Files::makeFolder(otherCloud + "/Projects/Words");
        QCOMPARE(OtherComputer(otherPlaces).pathHere(cloud() + "/Projects/Words"),
            otherCloud + "/Projects/Words");
        QCOMPARE(OtherComputer(otherPlaces).pathHere(cloud() + "/Projects/Later"),
            otherCloud + "/Projects/Later");
        // The same when it has one place on both computers.
        otherPlaces = placesOfUser();
        otherPlaces[2] = otherCloud + "/Documents";
        QCOMPARE(OtherComputer(otherPlaces).pathHere(otherCloud + "/Documents/Later"),
            otherCloud + "/Documents/Later");
        Files::makeFolder(otherCloud + "/Documents");
        Files::makeFolder(bob + "/Documents");
        // Once both folders exist, the documents folder itself leads to this user's own one,
        // although the place in the synced folder is there as well.
        QCOMPARE(
            OtherComputer(otherPlaces).pathHere(otherCloud + "/Documents"), bob + "/Documents");
        // There and here a folder in it was chosen.
        otherPlaces = places;
        // On both sides the chosen folder ends in /Apps/Chosen. Without this common end, the
        // synced folders themselves correspond, and so Projects beside Apps is found, and Later
        // too, which doesn't exist yet.
        otherPlaces[0] = "/home/anna/Dropbox/Apps/Chosen";
        CloudFolder::shared().pick(otherCloud + "/Apps/Chosen");
        QCOMPARE(
            OtherComputer(otherPlaces).pathHere("~/Dropbox/Projects"), otherCloud + "/Projects");
        QCOMPARE(OtherComputer(otherPlaces).pathHere("~/Dropbox/Later"), otherCloud + "/Later");
        CloudFolder::shared().pick(otherCloud);
        // Here a copy of it was chosen.
        otherPlaces = placesOfUser();
        otherPlaces[0] = bob + "/Dropbox";
        // Its program has made an empty one as well.
        Files::makeFolder(bob + "/Dropbox/.mark");
        // The old place holds nothing but a hidden mark and counts as empty, so paths into it go
        // to the folder that was chosen. As soon as Projects exists at the old place, its path is
        // left alone.
        QCOMPARE(OtherComputer(otherPlaces).pathHere("~/Dropbox"), otherCloud);
        QCOMPARE(
            OtherComputer(otherPlaces).pathHere("~/Dropbox/Projects"), otherCloud + "/Projects");
        Files::makeFolder(bob + "/Dropbox/Projects");
        QCOMPARE(OtherComputer(otherPlaces).pathHere("~/Dropbox/Projects"), "~/Dropbox/Projects");
        // This is the same computer, whose projects have been copied since.
        otherPlaces[2] = bob + "/Dropbox/Projects";
        QCOMPARE(
            OtherComputer(otherPlaces, true).pathHere("~/Dropbox/Projects"), "~/Dropbox/Projects");
        // Here the documents have got another folder since.
        otherPlaces[2] = bob + "/Dropbox";
        QCOMPARE(OtherComputer(otherPlaces).pathHere("~/Dropbox/Projects"), "~/Dropbox/Projects");
        // This makes the old path of the synced folder exist here as well. From now on only what
        // is really found in the chosen folder is redirected: Projects is there and gets the new
        // path, Own isn't and keeps the old one, as the check after the restore shows.
        Files::makeFolder(cloud() + "/Shared");
        for (auto* item : { &changed, &keep, &carry }) {
            // The scripts on this computer must differ from those in the backup, or the restored
            // ones wouldn't count as new in m_newScriptsForOtherFolders.
            item->scriptContent = "ls";
            MenuManager::shared().save(*item);
        }
        QCOMPARE(restore(), "");
        QCOMPARE(Files::requiredAttributes(program).permissions & 0100, 0100);
        QCOMPARE(Files::requiredAttributes(letter).permissions & 0111, 0);
        const auto itemsByTarget = [] {
            QMap<QString, MenuItem> items;
            // The target path is the key, and items without one share the empty key, where the
            // last wins. Look up only items that have a path.
            for (const auto& menuItem : MenuManager::shared().fetchAll())
                items.insert(menuItem.targetPath.value_or(QString()), menuItem);
            return items;
        };
        auto restored = itemsByTarget();
        QVERIFY(restored.contains("~/下载") && restored.contains("~/下载/Music"));
        QCOMPARE(restored["~/下载/Work"].scriptType, bob + "/python/bin/python3");
        QCOMPARE(restored["~/下载/Work"].scriptEnvPath, "PATH='" + bob + "/下载/My Tools':$PATH");
        // Scripts are never rewritten, as a path in them may belong to another machine. They are
        // listed by title instead, which the next check compares.
        QCOMPARE(restored["~/下载/Work"].scriptContent, work.scriptContent);
        QCOMPARE(m_newScriptsForOtherFolders, QStringList({ "Carry", "Keep", "Work" }));
        QCOMPARE(
            Preferences::shellEnvironment.value(), "A=nas:~/Templates\nPATH=$HOME/bin:~/模板/bin");
        QCOMPARE(restored["~/下载/Music"].parentMenuId, restored["~/下载"].id);
        QCOMPARE(restored["/media/bob/Stick"].actionTarget, bob + "/下载/Paint.AppImage");
        QVERIFY(restored.contains(cloud() + "/Own") && restored.contains(otherCloud + "/Projects"));
        // An open menu of before runs nothing.
        QVERIFY(!MenuManager::shared().fetch(*item.id) && !MenuManager::shared().fetch(*own.id));

        // And back.
        QCOMPARE(backup(), "");
        // The surroundings of the first computer are put back before the restore, since the paths
        // are translated to the places that are valid while it runs. The real HOME returns only
        // after that.
        ProcessEnvironment::setValue("XDG_CONFIG_HOME", before);
        ProcessEnvironment::setValue("HOME", "/home/anna");
        Files::remove(cloud());
        Files::move(otherCloud, cloud());
        CloudFolder::shared().pick(cloud());
        QCOMPARE(restore(), "");
        ProcessEnvironment::setValue("HOME", home);
        restored = itemsByTarget();
        QVERIFY(restored.contains("~/Downloads/Music"));
        QVERIFY(restored.contains(cloud() + "/Projects"));
        QCOMPARE(restored["/media/anna/Stick"].actionTarget, paint.actionTarget);
        // At home again the scripts fit the folders they name, and so there is nothing to point
        // out.
        QCOMPARE(m_newScriptsForOtherFolders, QStringList());
        Files::remove(program);
        Files::remove(letter);
    }

    void settingsOfPluginsSuitTheOtherComputer()
    {
        PluginSource source;
        // The type is what decides: "folder" and "dropzone" hold paths of this computer, while a
        // path in a "text" field may mean one on a server and has to come back unchanged.
        const auto field = [](const char* id, const char* type) {
            return Value::dictionary({ { "id", id }, { "label", id }, { "type", type } });
        };
        source.set("settings",
            Value::dictionary({ { "fields",
                Value::list({ field("notes", "folder"), field("server", "text"),
                    field("pictures", "dropzone") }) } }));
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        PluginSettings(pluginId).setValue("/home/anna/Documents/Notes", "notes");
        PluginSettings(pluginId).setValue("/home/anna/backup", "server");
        // A list with one path in the home folder and one outside. Only the first may change,
        // which shows that each entry is judged by itself.
        PluginSettings(pluginId).setValue(
            QStringList { "/home/anna/logo.png", "/srv/stamp.png" }, "pictures");
        const auto home = ProcessEnvironment::value("HOME").value_or(QString());
        ProcessEnvironment::setValue("HOME", "/home/anna");
        QCOMPARE(backup(), "");
        ProcessEnvironment::setValue("HOME", "/home/bob");
        // Without this the values would still be there and the check would pass even if the
        // restore brought none.
        PluginSettings(pluginId).removeAll();
        QCOMPARE(restore(), "");
        ProcessEnvironment::setValue("HOME", home);
        QCOMPARE(PluginSettings(pluginId).value("notes"), Value("/home/bob/Documents/Notes"));
        QCOMPARE(PluginSettings(pluginId).value("server"), Value("/home/anna/backup"));
        QCOMPARE(PluginSettings(pluginId).value("pictures"),
            Value(QStringList { "/home/bob/logo.png", "/srv/stamp.png" }));
        inBackground([&] { PluginManager::shared().uninstallPlugin(pluginId); });
    }

    void namesNewItemsThatRunAsRoot()
    {
        TestContainer::emptyMenus();
        const auto add = [](const QString& title, const QString& script,
                             const QString& actionType = ActionType::script) {
            MenuItem item(title, actionType);
            item.scriptContent = script;
            item.execPrivilege = ExecPrivilege::root;
            return MenuManager::shared().save(item);
        };
        // This item is the same in the backup and here, and so isn't named. "Copy Path" is saved
        // again with another script after the backup, so the restore brings back one that this
        // computer no longer has.
        add("Update", "apt-get update");
        auto changed = add("Copy Path", "anything");
        QCOMPARE(backup(), "");
        changed.scriptContent = "realpath";
        MenuManager::shared().save(changed);
        QCOMPARE(restore(), "");
        QCOMPARE(m_newItemsAsRoot, QStringList("Copy Path"));

        // They reach each script, and nothing else.
        const auto restoreVariables = [&] {
            Preferences::shellEnvironment.setValue("BASH_ENV=/srv/script");
            QCOMPARE(backup(), "");
            Preferences::shellEnvironment.setValue("");
            QCOMPARE(restore(), "");
        };
        restoreVariables();
        QCOMPARE(m_newItemsAsRoot, QStringList("脚本环境"));
        TestContainer::emptyMenus();
        add("Copy", {}, ActionType::copyTo);
        restoreVariables();
        QCOMPARE(m_newItemsAsRoot, QStringList());
        Preferences::shellEnvironment.setValue("");
    }

    void pluginsAreJudgedAnew()
    {
        const PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        QTRY_VERIFY(LuaPluginManager::shared().hasEnvironment(pluginId));
        // Gives the plugin's menu items root directly in the database, so the backup holds a
        // privilege that the user once gave to the signed plugin.
        AppDatabase::shared().write([](SQLite::Database& database) {
            database.exec("UPDATE menu_items SET exec_privilege = 'root' WHERE plugin_id NOT NULL");
        });
        auto& consents = PluginConsentManager::shared();
        consents.setConsent(pluginId, "shell", false);
        // Whoever can write in the cloud folder has changed the plugin and allows it to run.
        Preferences::allowUnsignedPlugins.setValue(true);
        // The other computer starts the program by hand.
        Preferences::launchAtLogin.setValue(false);
        QCOMPARE(backup(), "");
        // These settings are made to differ from the backup, so the checks can tell whose value
        // has won. The start at login stays that of this computer, while the refused consent comes
        // from the backup.
        Preferences::allowUnsignedPlugins.setValue(false);
        Preferences::launchAtLogin.setValue(true);
        // The second copy would still hold the untouched plugin, and the record would show that
        // the script has changed. Without both, only the signature can tell.
        PluginFolder::discard(separate());
        makeEarlier(documents());
        consents.setConsent(pluginId, "shell", true);
        // In its place, so that no folder gets another date.
        QFile script(documents() + "/Plugins/" + pluginId + "/main.lua");
        QVERIFY(script.open(QIODevice::Append) && script.write("-- changed") > 0);
        script.close();

        QCOMPARE(restore(), "");
        QVERIFY(Preferences::launchAtLogin.value());
        QCOMPARE(consents.consent(pluginId, "shell"), std::optional(false));
        inBackground([] { LuaPluginManager::shared().reloadAllPlugins(); });
        QVERIFY(!LuaPluginManager::shared().hasEnvironment(pluginId));
        // It would get the passwords of the signed one, also where unsigned plugins are allowed.
        QVERIFY(!Plugin::installed(pluginId)->enabled);
        QCOMPARE(m_switchedOffPlugins, QStringList(pluginId));
        // Whoever switches it on hasn't let this one work as root.
        const auto items = MenuManager::shared().fetchAll();
        const auto tool = std::ranges::find(items, pluginId, &MenuItem::pluginId);
        QVERIFY(tool != items.end() && tool->execPrivilege == ExecPrivilege::ask);
        MenuManager::shared().save(MenuItem("changed", ActionType::builtin));
        QCOMPARE(restore(), "");
        QVERIFY(!Plugin::installed(pluginId)->enabled);

        // Nor does it run as a part of a backup. With the rest it is signed again.
        inBackground([&] { PluginManager::shared().uninstallPlugin(pluginId); });
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        const auto signedScript = Files::contents(script.fileName());
        Files::replaceContents(script.fileName(), signedScript + "-- changed");
        // This computer has a newer, properly signed version, and the backup holds a changed
        // script with the older signature. The plugin has to stay off until the script in the
        // backup is the signed one again.
        const PluginSource newer;
        newer.write("main.lua", signedScript + "-- newer");
        newer.sign();
        inBackground([&] { PluginManager::shared().updatePlugin(pluginId, newer.folder()); });
        QCOMPARE(restore(Missing::LeftOut), "");
        QVERIFY(!Plugin::installed(pluginId)->enabled);
        Files::replaceContents(script.fileName(), signedScript);
        QCOMPARE(restore(), "");
        QVERIFY(Plugin::installed(pluginId)->enabled);

        // What this computer has of it needn't come.
        Files::remove(script.fileName());
        MenuManager::shared().save(MenuItem("changed", ActionType::builtin));
        QCOMPARE(restore(Missing::LeftOut), "");
        QVERIFY(Plugin::installed(pluginId)->enabled);
        QCOMPARE(Files::contents(AppPaths::pluginsDirectory() + '/' + pluginId + "/main.lua"),
            signedScript);
        Files::replaceContents(script.fileName(), signedScript);

        // A working copy beside it does no harm.
        const auto workingCopy = AppPaths::pluginsDirectory() + "/copy";
        // A second folder with the same identifier inside and a script that doesn't fit the
        // signature. It comes back as a folder, and the installed plugin must not be switched off
        // because of it.
        Files::copy(source.folder(), workingCopy);
        Files::replaceContents(workingCopy + "/main.lua", signedScript + "-- changed");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        Files::remove(workingCopy);
        QCOMPARE(restore(), "");
        QVERIFY(Files::exists(workingCopy));
        QVERIFY(Plugin::installed(pluginId)->enabled);
        Files::remove(workingCopy);

        // Nor as one that nobody has installed there.
        Files::replaceContents(script.fileName(), signedScript + "-- changed");
        // The backup then holds the plugin's files but no entry for it. After the restore it must
        // not count as installed.
        SQLite::Database((documents() + "/Tevolta.db").toStdString(), SQLite::OPEN_READWRITE)
            .exec("DELETE FROM plugins");
        QCOMPARE(restore(Missing::LeftOut), "");
        QVERIFY(!Plugin::installed(pluginId));
    }

    void passwordsOutlastARestoreWithoutTheirPlugin()
    {
        // Made before the plugin is installed, so the restore takes the plugin away. Going back to
        // the replaced menus brings it again, and its password is still readable, as the secrets
        // file has outlasted both.
        QCOMPARE(backup(), "");
        const PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        QTRY_VERIFY(LuaPluginManager::shared().hasEnvironment(pluginId));
        Files::replaceContents(AppPaths::pluginSecretsFile(pluginId), R"({"pin": "1"})");
        QCOMPARE(restore(), "");
        QVERIFY(!Plugin::installed(pluginId));
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        QVERIFY(Plugin::installed(pluginId));
        QCOMPARE(PluginSettings(pluginId).value("pin"), Value("1"));
        inBackground([&] { PluginManager::shared().uninstallPlugin(pluginId); });
    }

    void protectedFoldersLeaveNothing()
    {
        startAnew();
        const auto folder = AppPaths::pluginDataDirectory() + "/protected";
        Files::makeFolder(folder);
        Files::createFile(folder + "/file", "");
        // Readable but not writable: the file inside can't be deleted until the permissions of the
        // folder are changed. Copies of such a folder arise in the backup, the restore and the
        // temporary folder, and each has to be cleared away.
        Files::setPermissions(folder, 0500);
        // The third round backs up the same menus as the second. The result must still be a single
        // folder for this computer, without leftovers beside it.
        for (const auto* menus : { "old", "new", "new" }) {
            mark(menus);
            QCOMPARE(backup(), "");
            QCOMPARE(restore(), "");
        }
        QCOMPARE(
            Files::list(container()), QStringList({ ".lock", "Backups", "Documents", "Earlier" }));
        QCOMPARE(Files::list(separate()).size(), 1);
        QVERIFY(!Files::isTaken(AppPaths::container() + "/Restore"));
        const auto temporary = Files::list(AppPaths::tmpDirectory());
        QVERIFY2(temporary.size() <= 1, qPrintable(temporary.join(' ')));
        PluginFolder::remove(folder);
    }

    void restoresFromADisc()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        QDirIterator items(container(), QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot,
            QDirIterator::Subdirectories);
        while (items.hasNext()) {
            const auto item = items.next();
            // Takes the write permission from each item, as on a medium that can only be read, and
            // leaves the others as they were. The restored files must not inherit that, or the
            // program couldn't save its menus any more; the check of 0200 below asks for the
            // owner's right to write.
            Files::setPermissions(item, Files::requiredAttributes(item).permissions & 0555);
        }
        mark("new");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("old"));
        for (const auto& item : markedFiles()
                + QStringList {
                    AppDatabase::defaultDatabaseURL(), AppPaths::pluginDataDirectory() })
            QVERIFY2(Files::requiredAttributes(item).permissions & 0200, qPrintable(item));
        PluginFolder::discard(container());
    }

    /// After a power failure, for example. The same backup also lies in a folder of its own.
    void restoresPastADamagedDatabase()
    {
        mark("old");
        QCOMPARE(backup(), "");
        const auto database = documents() + "/Tevolta.db";
        const auto whole = Files::contents(database);
        // Cut in half, filled with zeros at the full length, and empty. The second has the right
        // size, so comparing sizes wouldn't find it. Each time the copy in the backup's own folder
        // has to step in.
        for (const auto& damaged :
            { whole.left(whole.size() / 2), QByteArray(whole.size(), '\0'), QByteArray() }) {
            mark("new");
            Files::replaceContents(database, damaged);
            QCOMPARE(restore(), "");
            QCOMPARE(marks(), all("old"));
        }
        Files::replaceContents(database, whole);
        // The database in Documents loses its record and is switched to WAL. It then counts as a
        // backup of its own beside the one in Backups, and it has to stay readable though no log
        // lies next to it.
        makeEarlier(documents());
        SQLite::Database(database.toStdString(), SQLite::OPEN_READWRITE)
            .exec("PRAGMA journal_mode = WAL");
        QCOMPARE(m_storage.restorableBackups().size(), 2);
        PluginFolder::discard(container());
    }

    void mendsItsOwnDatabase_data()
    {
        QTest::addColumn<QString>("table");
        QTest::newRow("settings") << "preferences";
        QTest::newRow("numbers of new items") << "sqlite_sequence";
    }
    /// The program starts with it as long as it can read the menus.
    void mendsItsOwnDatabase()
    {
        QFETCH(QString, table);
        startAnew();
        mark("good");
        QCOMPARE(backup(), "");
        const auto good = present().first();
        // Closed first, so nothing is held open by the program while a page of the file is
        // overwritten.
        AppDatabase::shared().close();
        {
            SQLite::Database database(
                AppDatabase::defaultDatabaseURL().toStdString(), SQLite::OPEN_READWRITE);
            const auto page = database.execAndGet(
                "SELECT rootpage FROM sqlite_master WHERE name = '" + table.toStdString() + "'");
            const int size = database.execAndGet("PRAGMA page_size").getInt();
            auto contents = Files::contents(AppDatabase::defaultDatabaseURL());
            // SQLite numbers its pages from 1, so page 5 with a size of 4096 begins at byte 16384.
            // The root page of the one table is filled with 'x' while the rest of the file stays
            // whole, so the menus can still be read.
            contents.replace((page.getInt() - 1) * size, size, QByteArray(size, 'x'));
            Files::replaceContents(AppDatabase::defaultDatabaseURL(), contents);
        }
        AppDatabase::shared().open();
        // The failure has to name a path in the container, so that the user learns which database
        // is meant. No damaged backup may be made in place of the good one.
        QVERIFY(backup().contains(m_container.path()));
        const auto choice = inBackground(RestoreChoice::present);
        QCOMPARE(choice.items.first().identity, good);
        QCOMPARE(restore(Missing::Refused, good), "");
        QCOMPARE(marks(), all("good"));
        QCOMPARE(backup(), "");
        // The damaged menus were set aside by the restore like any others. Choosing them must fail
        // with a clear text and leave the good ones in place.
        const auto damaged = m_storage.replacedConfigurations().first().identity;
        QVERIFY(restore(Missing::Refused, damaged).contains("备份的数据库已损坏"));
        QCOMPARE(marks(), all("good"));
        PluginFolder::discard(container());
    }

    void refusedRestores_data()
    {
        QTest::addColumn<std::function<void(const QString&)>>("spoil");
        // The beginning of the message. The row for the unusable database gives only the part that
        // all failures share.
        QTest::addColumn<QString>("text");
        using Spoil = std::function<void(const QString&)>;

        QTest::newRow("no database")
            << Spoil([](const QString& folder) { Files::remove(folder + "/Tevolta.db"); })
            << "恢复失败：云端没有可用的备份。请先在原来那台电脑上备份一次，或等待同步软件完成。";
        QTest::newRow("damaged database") << Spoil([](const QString& folder) {
            Files::replaceContents(folder + "/Tevolta.db", "x");
        }) << "恢复失败：备份的数据库已损坏，无法使用。";
        // The tables have their names, and nothing else fits.
        QTest::newRow("unusable database") << Spoil([](const QString& folder) {
            Files::remove(folder + "/Tevolta.db");
            SQLite::Database database((folder + "/Tevolta.db").toStdString(),
                SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
            for (const std::string name : { "menu_items", "menu_templates", "preferences" })
                database.exec("CREATE TABLE " + name + " (x)");
        }) << "恢复失败：";
        QTest::newRow("missing column") << Spoil([](const QString& folder) {
            SQLite::Database database(
                (folder + "/Tevolta.db").toStdString(), SQLite::OPEN_READWRITE);
            database.exec("ALTER TABLE menu_items DROP COLUMN sort_order");
        }) << "恢复失败：备份的数据库已损坏，无法使用。";
        QTest::newRow("menu without a bottom") << Spoil([](const QString& folder) {
            makeEarlier(folder);
            SQLite::Database database(
                (folder + "/Tevolta.db").toStdString(), SQLite::OPEN_READWRITE);
            TestContainer::addDeepMenu(database);
        }) << "恢复失败：备份的数据库已损坏，无法使用。";
        QTest::newRow("half-written database") << Spoil([](const QString& folder) {
            // Changes one byte near the end and keeps the size, as when the last part hasn't
            // arrived. The answer has to be that something is still missing, and not that the
            // database is damaged.
            QFile database(folder + "/Tevolta.db");
            QVERIFY(database.open(QIODevice::ReadWrite) && database.seek(database.size() - 9));
            QVERIFY(database.write("x") == 1);
        }) << "备份还没有同步完整，缺少：菜单和设置";
        QTest::newRow("no folder") << Spoil([](const QString& folder) {
            makeEarlier(folder);
            Files::remove(folder + "/Plugins");
            Files::createFile(folder + "/Plugins", "");
        }) << "恢复失败：备份中的「Plugins」不是文件夹";
        // The form of name that iCloud uses for a file whose contents aren't on this computer yet.
        // It never becomes the real file here, so the restore waits until its limit is over.
        QTest::newRow("never arrives") << Spoil([](const QString& folder) {
            Files::createFile(folder + "/Resources/.picture.png.icloud", "");
        }) << "恢复失败：「Resources」下载超时，请确认云端文件夹已同步完成后重试。";
    }
    void refusedRestores()
    {
        QFETCH(std::function<void(const QString&)>, spoil);
        mark("old");
        QCOMPARE(backup(), "");
        mark("new");
        // Otherwise the whole backup would be taken from its own folder, and what was spoilt in
        // Documents wouldn't be noticed.
        PluginFolder::discard(separate());
        spoil(documents());
        QFETCH(QString, text);
        const auto shown = restore();
        QVERIFY2(shown.startsWith(text), qPrintable(shown));
        // A refusal has to come before anything on this computer is changed.
        QCOMPARE(marks(), all("new"));
        PluginFolder::discard(container());
    }

    void failedRestoresChangeNothing()
    {
        mark("old");
        QCOMPARE(backup(), "");
        mark("new");
        int call = 0;
        // Lets the first counted call fail, then the second, and so on until a restore ends
        // without reaching the chosen number. After each one the marks must be all of the backup
        // or all of this computer, never a mixture.
        do {
            disk.callsUntilFailure = ++call;
            // A restore may succeed although a call has failed, for instance one that only clears
            // up. Then the old menus are here, and the new ones have to be put back for the next
            // round.
            const bool isRestored = restore().isEmpty();
            const bool hasFailed = disk.repair();
            QCOMPARE(marks(), all(isRestored ? "old" : "new"));
            if (!hasFailed)
                break;
            if (isRestored)
                mark("new");
        } while (true);
        // Guards the test itself. If the program stopped using the calls that are counted, the
        // loop would end at once and prove nothing.
        QVERIFY2(call > 15, qPrintable(QString::number(call)));
    }

    void interruptedBackupsAreOldOrNew_data()
    {
        // With staysBroken, the calls after the failing one fail as well, so nothing can be
        // cleared up and the disk stays as it was at that moment.
        QTest::addColumn<bool>("staysBroken");
        QTest::addColumn<bool>("canExchange");
        QTest::newRow("one failure") << false << true;
        // What is on the disk then is the same as after a crash.
        QTest::newRow("end on a share") << true << false;
    }
    void interruptedBackupsAreOldOrNew()
    {
        QFETCH(bool, staysBroken);
        QFETCH(bool, canExchange);
        disk.staysBroken = staysBroken;
        disk.canExchange = canExchange;
        const auto backUp = [&](const QString& text) {
            mark(text);
            return backup();
        };
        QCOMPARE(backUp("old"), "");
        // A file that doesn't belong to the backup. Since the exchange replaces the whole folder,
        // it has to be carried over in each round.
        Files::replaceContents(documents() + "/other", "the user's");
        int call = 0;
        bool hasFailed = true;
        while (hasFailed) {
            mark("new");
            disk.callsUntilFailure = ++call;
            const bool isMade = backup().isEmpty();
            hasFailed = disk.repair();
            QCOMPARE(restore(), "");
            const auto restored = marks();
            // The old menus are acceptable only when the backup has reported a failure. A backup
            // that claims success and yet brings the old ones back would be the worst case.
            QVERIFY2(restored == all("new") || (restored == all("old") && !isMade),
                qPrintable(QString("%1: %2").arg(call).arg(restored.join(' '))));
            QCOMPARE(Files::contents(documents() + "/other"), "the user's");
            // Once the new menus have arrived, an undisturbed backup makes the old ones the
            // starting point again. Without it later rounds couldn't tell a kept backup from a
            // replaced one.
            if (restored == all("new"))
                QCOMPARE(backUp("old"), "");
        }
        QVERIFY2(call > 10, qPrintable(QString::number(call)));
        QCOMPARE(
            Files::list(container()), QStringList({ ".lock", "Backups", "Documents", "Earlier" }));
        QCOMPARE(Files::list(separate()).size(), 1);

        // One of the same menus takes the place of the old one.
        call = 0;
        // The menus are unchanged now, so whichever call fails, the restore has only one right
        // result.
        do {
            disk.callsUntilFailure = ++call;
            backup();
            hasFailed = disk.repair();
            QCOMPARE(restore(), "");
            QCOMPARE(marks(), all("old"));
        } while (hasFailed);
        QCOMPARE(Files::list(separate()).size(), 1);
        disk.canExchange = true;
        PluginFolder::discard(container());
    }

    void noBackupLacksWhatCantBeRead()
    {
        startAnew();
        int look = 0;
        // Each round lets a later look into the new backup fail. The backup may report that, but
        // if it reports success, the restore has to bring everything. The loop ends when the
        // chosen look is no longer reached and the count is still above zero.
        do {
            mark("whole");
            disk.looksUntilFailure = ++look;
            if (backup().isEmpty()) {
                mark("other");
                QCOMPARE(restore(), "");
                QCOMPARE(marks(), all("whole"));
            }
        } while (disk.looksUntilFailure <= 0);
        disk.looksUntilFailure = Disk::never;
        QVERIFY2(look > 5, qPrintable(QString::number(look)));
    }

    void failingDisksDontPassForEmpty()
    {
        startAnew();
        PluginFolder::discard(m_container.path("Replaced"));
        // Without any backup an empty list is the right answer. The same question has to throw
        // further down, where one exists and can't be read.
        QVERIFY(inBackground(RestoreChoice::present).items.isEmpty());
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        const auto database = documents() + "/Tevolta.db";
        Files::remove(database);
        // Reading its beginning fails.
        Files::makeLink(database, "/proc/self/mem");
        QVERIFY_EXCEPTION_THROWN(inBackground(RestoreChoice::present), FileError);
    }

    /// Others can write in the cloud folder.
    void noBackupGoesToTheUsersDocuments()
    {
        startAnew();
        const auto home = m_container.path("home");
        // The folder behind the link is laid out like a backup, with Documents and Resources in
        // it. A backup that followed the link would replace the report.
        Files::makeFolder(home + "/Documents/Resources");
        Files::createFile(home + "/Documents/Resources/report", "text");
        Files::makeLink(container(), home);
        QVERIFY(backup().contains("链接"));
        QCOMPARE(Files::list(home), QStringList("Documents"));
        QCOMPARE(Files::contents(home + "/Documents/Resources/report"), "text");
        Files::remove(container());
    }

    void fullDisksAreToldByKnownNames()
    {
        startAnew();
        // On a file system in memory nr_inodes limits the number of items, and the top folder
        // takes one itself. With 1 nothing can be made there, with 2 there is room for a single
        // item.
        MemoryDisk stick("nr_inodes=1");
        if (!stick.isMounted())
            QSKIP("needs the right to mount");
        Files::makeLink(container(), stick.path());
        const auto first = backup();
        QVERIFY(stick.resize("nr_inodes=2"));
        const auto next = backup();
        PluginFolder::discard(container());
        // The program writes into folders with temporary names first. The messages have to name
        // the folders that users know, Documents and the one that holds it.
        QVERIFY2(first.contains("磁盘空间不足，无法写入「Documents」。"), qPrintable(first));
        const auto name = QFileInfo(stick.path()).fileName();
        QVERIFY2(next.contains("磁盘空间不足，无法写入「" + name + "」。"), qPrintable(next));
    }

    void replacedMenusComeBack()
    {
        startAnew();
        mark("elsewhere");
        QCOMPARE(backup(), "");
        const auto elsewhere = m_container.path("elsewhere");
        Files::makeFolder(elsewhere);
        // The whole folder of the first backup goes to a second synced folder, under the same
        // name. It is chosen twice further down.
        Files::move(container(), elsewhere + '/' + container().section('/', -1));
        startAnew();
        mark("theirs");
        QCOMPARE(backup(), "");
        switchTo("new one");
        mark("mine");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("theirs"));
        // Those who want the others back may choose the wrong ones first.
        auto theirs = m_storage.restorableBackups().first();
        QVERIFY(m_storage.isPresent(theirs.identity));
        // The menus of this backup are here already. Restoring them again must not add another
        // replaced configuration, or "mine" would no longer be the newest one.
        QCOMPARE(restore(Missing::Refused, theirs.identity), "");
        // A new backup of the same menus brings nothing else, either.
        switchTo("A");
        QCOMPARE(backup(), "");
        switchTo("new one");
        QVERIFY(m_storage.isPresent(present().first()));
        QVERIFY(!m_storage.isLastBackupGone());
        QCOMPARE(restore(), "");
        theirs = m_storage.restorableBackups().first();
        const auto mine = replaced();
        // An earlier version has kept one, in the folder itself.
        const auto place = m_container.path("Replaced");
        // Builds the older layout, in which `Replaced` is itself the one configuration. It has to
        // leave the folder before that is discarded, and then takes its name. Settling must move
        // it into the new layout without changing its identity.
        Files::move(m_storage.replacedConfigurations().first().folder, m_container.path("one"));
        PluginFolder::discard(place);
        Files::move(m_container.path("one"), place);
        inBackground([] { ConfigurationReplacement::settleInterrupted(); });
        QCOMPARE(replaced(), mine);
        // Plugins write when they are loaded.
        Files::createFile(AppPaths::pluginDataDirectory(pluginId) + "/started", "");
        // The new file means that the backup is no longer exactly what is here. The offer to go
        // back must survive that, since the user hasn't changed anything.
        QVERIFY(!m_storage.isPresent(theirs.identity));
        QVERIFY(m_storage.isRestoreRegretted(theirs));
        // In another folder the restore has no meaning, so choosing one ends the offer to regret
        // it.
        choose(elsewhere);
        QVERIFY(!m_storage.isRestoreRegretted(m_storage.restorableBackups().first()));
        m_storage.changeFolder(cloud());
        QCOMPARE(restore(Missing::Refused, mine), "");
        QCOMPARE(marks(), all("mine"));

        switchTo("A");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("theirs"));
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        QCOMPARE(marks(), all("mine"));

        // Whoever chooses another folder wants what is in it.
        QCOMPARE(backup(), "");
        mark("newer");
        // The last backup was made in the first folder and is newer. Even so the restore has to
        // take what lies in the folder just chosen.
        m_storage.changeFolder(elsewhere);
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("elsewhere"));
        QVERIFY(m_storage.isRestoreRegretted(m_storage.restorableBackups().first()));
        choose(cloud());
        QVERIFY(!m_storage.isRestoreRegretted(m_storage.restorableBackups().first()));
    }

    void bigMenusOutlastSeveralTries()
    {
        startAnew();
        PluginFolder::discard(m_container.path("Replaced"));
        // An earlier restore has replaced others.
        const auto earlier = m_container.path("Replaced/earlier");
        Files::makeFolder(earlier);
        // Two hours back, so that this entry is clearly older than those that the test makes.
        Files::setModified(earlier, QDateTime::currentDateTime().addSecs(-7200));
        mark("other");
        QCOMPARE(backup(), "");
        const auto enlargeLatest = [this] {
            // Only the length is set, so the file counts as two gigabytes and takes up hardly any
            // room. It makes each replaced configuration big enough that keeping several becomes a
            // question.
            QFile big(m_storage.replacedConfigurations().first().folder + "/PluginData/big");
            QVERIFY(big.open(QFile::WriteOnly) && big.resize(2'000'000'000));
        };
        mark("own");
        QCOMPARE(restore(), "");
        const auto own = m_storage.replacedConfigurations().first().folder;
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        enlargeLatest();
        // Restores three times, the last time with no free room at all. The configuration from the
        // very beginning, which the user made before the first restore, has to be there in the
        // end, whatever else was given up.
        for (const QString menus : { "own", "second try", "on a full disk" }) {
            if (menus != "own")
                mark(menus);
            disk.room = menus == "on a full disk" ? 0 : Disk::real;
            QCOMPARE(restore(), "");
            enlargeLatest();
        }
        disk.room = Disk::real;
        const auto replaced = m_storage.replacedConfigurations();
        QVERIFY(std::ranges::find(replaced, own, &CloudBackups::Backup::folder) != replaced.end());
        PluginFolder::discard(m_container.path("Replaced"));
    }

    /// As a script that works as administrator may leave it.
    void ownMenusComeBackWithoutWhatCantBeRead()
    {
        startAnew();
        mark("other");
        QCOMPARE(backup(), "");
        mark("own");
        const auto closed = AppPaths::pluginDataDirectory() + "/closed";
        Files::makeFolder(closed);
        Files::createFile(closed + "/file", "");
        QCOMPARE(restore(), "");
        // Closes each folder that ends so, including the copy among the replaced configurations.
        // Going back must succeed with the rest.
        disk.closedFolders = "/closed";
        const auto result = restore(Missing::Refused, replaced());
        disk.closedFolders = nullptr;
        QCOMPARE(result, "");
        QCOMPARE(marks(), all("own"));
        PluginFolder::discard(closed);
        // Another account has made the backups in the cloud folder.
        mark("other");
        // Now the whole folder in the cloud can't be read. The choice tells of that failure and
        // still offers what was replaced on this computer, which can be restored without the
        // cloud.
        disk.closedFolders = "/iCloud.net.brenlow.Tevolta.pro";
        const auto choice = inBackground(RestoreChoice::present);
        const auto ending = restore(Missing::Refused, choice.items.first().identity);
        disk.closedFolders = nullptr;
        QVERIFY(!choice.failure.isEmpty());
        QCOMPARE(ending, "");
    }

    void findsTheBackupsInARenamedFolder()
    {
        mark("before");
        QCOMPARE(backup(), "");
        const auto renamed = m_container.path("My menus");
        Files::move(container(), renamed);
        // The renamed folder may be chosen itself, or the Documents inside it. Either way the
        // backup has to be found.
        for (const auto* folder : { "", "/Documents" }) {
            mark("after");
            choose(renamed + folder);
            QCOMPARE(restore(), "");
            QCOMPARE(marks(), all("before"));
        }
        // The sync program has brought only a part of what another computer has changed.
        const auto last = renamed + "/Documents";
        // Afterwards Documents holds the older state and Backups the newer one. The restore must
        // take the newer, although the other is complete as well.
        const auto older = m_container.path("older");
        Files::copy(last, older);
        mark("newer");
        QCOMPARE(backup(), "");
        Files::remove(last);
        Files::move(older, last);
        mark("after");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("newer"));
        // A list of backups that can't be read isn't an empty one. The backup has to fail here,
        // since it couldn't know what it would replace.
        disk.closedFolders = "/Backups";
        const auto failure = backup();
        disk.closedFolders = nullptr;
        QVERIFY2(failure.startsWith("备份失败"), qPrintable(failure));
        Files::move(renamed, container());
        choose(cloud());
        // Some programs unpack an archive into a folder that is called like the one in it.
        const auto name = container().section('/', -1);
        // The folder lies in another of the same name. Both the outer and the inner one may be
        // chosen.
        const auto unpacked = m_container.path("unpacked/" + name);
        Files::makeFolder(unpacked);
        Files::copy(container(), unpacked + '/' + name);
        for (const auto& folder : { unpacked, unpacked + '/' + name }) {
            mark("after");
            choose(folder);
            QCOMPARE(restore(), "");
            QCOMPARE(marks(), all("newer"));
        }
        choose(cloud());
    }

    /// Some put a copy of their menus there by hand.
    void leavesTheDocumentsOfTheCloudFolderAlone()
    {
        mark("mine");
        const auto folder = m_container.path("Synced");
        const auto document = folder + "/Documents/Resources/letter.txt";
        Files::makeFolder(QFileInfo(document).path());
        Files::createFile(document, "Dear Lina");
        // With a database and a Resources folder in it, the user's own Documents looks just like
        // the one of a backup. Choosing the folder above must not turn it into one, or the letter
        // would be cleared away as superfluous.
        Files::copy(AppDatabase::defaultDatabaseURL(), folder + "/Documents/Tevolta.db");
        choose(folder);
        QCOMPARE(backup(), "");
        QVERIFY(Files::exists(document));
        choose(cloud());
    }

    /// Users lose something, restore, lose it again, and choose the wrong one or regret it.
    void nothingIsLostByGoingBack()
    {
        RecordingNotifications notifications;
        startAnew();
        mark("good");
        QCOMPARE(backup(), "");
        const auto regretsRestore = [this] {
            return m_storage.isRestoreRegretted(m_storage.restorableBackups().first());
        };
        // A second backup of the same isn't kept beside the first one.
        const auto first = earlier();
        QCOMPARE(backup(), "");
        QCOMPARE(earlier(), first);
        const auto good = Files::list(separate()).first();
        mark("spoilt");
        QCOMPARE(restore(), "");
        // Whoever gets unsigned plugins is told of this setting.
        Preferences::allowUnsignedPlugins.setValue(true);
        // The changed setting for unsigned plugins isn't an edit of the menus, so the offer to go
        // back remains. A real edit, as two lines further down, ends it.
        QVERIFY(regretsRestore());
        Preferences::allowUnsignedPlugins.setValue(false);
        mark("spoilt again");
        QVERIFY(!regretsRestore());

        // Each step back sets aside what it replaces, so the two states change places. The first
        // restore put "spoilt" away; going back to it puts "spoilt again" away, and so on, without
        // either being lost.
        for (const auto* menus : { "spoilt", "spoilt again", "spoilt" }) {
            QCOMPARE(restore(Missing::Refused, replaced()), "");
            QCOMPARE(marks(), all(menus));
        }
        mark("changed");
        QCOMPARE(restore(Missing::Refused, good), "");
        QCOMPARE(marks(), all("good"));
        QVERIFY(!m_storage.isLastBackupGone());
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        // Other computers get what the user has gone back to.
        backUpAutomatically();
        // The automatic backup after going back is the only one for this computer, and the good
        // one from before has moved to the earlier ones instead of being deleted.
        QCOMPARE(present(), QStringList(LastBackup::stored().identity));
        QVERIFY(earlier().contains(good));
        m_storage.setAutoBackupEnabled(false);

        mark("last");
        // Nobody can make anything there.
        choose("/proc");
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        QVERIFY(marks() != all("last"));
        choose(cloud());
    }

    /// A restore gives the menus of plugins their titles in the language of this computer.
    void menusFromAnotherLanguageAreKeptOnce()
    {
        startAnew();
        PluginFolder::discard(m_container.path("Replaced"));
        PluginSource source;
        Files::makeFolder(source.folder() + "/locales");
        source.write("locales/zh-Hans.json", R"({"go": "走"})");
        source.set("menus", Json::parse(QByteArray(R"([{ "id": "go", "title": "{{go}}" }])")));
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        AppDatabase::shared().write([](SQLite::Database& database) {
            // Turns the title back to what a computer in another language would have stored,
            // before that state is backed up.
            database.exec("UPDATE menu_templates SET title = 'Go' WHERE title = '走'");
        });
        QCOMPARE(backup(), "");
        const auto theirs = present().first();
        // Gives the template its title in the language of this computer again, so it differs from
        // the backup.
        inBackground([] { PluginManager::shared().syncWithFilesystem(); });
        mark("mine");
        // Going there and back twice would pile up copies if the translated title counted as a
        // change. Exactly one replaced configuration may remain.
        for (int round = 0; round < 2; ++round) {
            QCOMPARE(restore(Missing::Refused, theirs), "");
            QCOMPARE(restore(Missing::Refused, replaced()), "");
            QCOMPARE(marks(), all("mine"));
            QCOMPARE(m_storage.replacedConfigurations().size(), 1);
        }
        inBackground([&] { PluginManager::shared().uninstallPlugin(pluginId); });
    }

    void proposesTheNewestBackup()
    {
        startAnew();
        m_memories.clear();
        PluginFolder::discard(m_container.path("Replaced"));
        // The first item is the one that is offered. The helper reads it anew each time, as the
        // answer depends on the state of both the folder and this computer.
        const auto proposed
            = [] { return inBackground(RestoreChoice::present).items.first().identity; };
        mark("mine");
        QCOMPARE(backup(), "");
        const auto mine = m_storage.lastBackupAt();
        QCOMPARE(proposed(), LastBackup::stored().identity);
        switchTo("B");
        mark("theirs");
        QCOMPARE(backup(), "");
        const auto theirs = LastBackup::stored().identity;
        // Nobody wants to restore what this computer has just backed up.
        const auto wanted = present().last();
        QCOMPARE(proposed(), wanted);
        // Plugins write their data without the user, and so a change in it must not count as
        // something lost. An emptied template does count, and the own backup is offered.
        Files::replaceContents(AppPaths::pluginDataDirectory() + "/data", "written by a plugin");
        QCOMPARE(proposed(), wanted);
        // But whoever has lost or spoilt a template wants it back.
        const auto spoilt = AppPaths::templatesDirectory() + "/Letter.txt";
        Files::replaceContents(spoilt, "");
        QCOMPARE(proposed(), theirs);
        Files::remove(spoilt);
        // Users who have a part of it are asked to restore it again.
        const auto resources = separate() + '/' + wanted + "/Resources";
        const auto aside = m_container.path("aside");
        // Hides one folder of the wanted backup, so only a part of it can be restored. As it was
        // chosen but hasn't come completely, the same backup stays the offer.
        Files::move(resources, aside);
        QCOMPARE(restore(Missing::LeftOut, wanted), "");
        QCOMPARE(proposed(), wanted);
        Files::move(aside, resources);
        switchTo("A");
        mark("mine");
        QCOMPARE(restore(), "");
        // Right after a restore the likeliest wish is to undo it, so what was just replaced comes
        // first. With the restore moved back by an hour, the other computer's backup is offered
        // again.
        QCOMPARE(proposed(), replaced());
        auto last = LastBackup::stored();
        last.restoredAt = last.restoredAt.addSecs(-3600);
        last.store();
        QCOMPARE(proposed(), theirs);

        // The backup of these menus is among the earlier ones.
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        QCOMPARE(marks(), all("mine"));
        // The menus are again those that were backed up here at the beginning, so the date shown
        // has to be that of their backup and not of a later one.
        QCOMPARE(m_storage.lastBackupAt(), mine);

        // One whose database came only after the restore is wanted itself.
        mark("changed");
        const auto late = separate() + '/' + theirs + "/Tevolta.db";
        // Takes the database out of both places where the other backup lies. Only the older one
        // remains complete, and the restore has to take that until the missing file arrives.
        Files::move(late, aside);
        Files::remove(documents() + "/Tevolta.db");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("mine"));
        QCOMPARE(proposed(), replaced());
        // The automatic backup follows a restore.
        QCOMPARE(backup(), "");
        QCOMPARE(proposed(), replaced());
        Files::move(aside, late);
        QCOMPARE(proposed(), theirs);

        // Nothing is offered twice when a copy of the folder lies beside it.
        const auto copy = container() + "-copy";
        Files::copy(container(), copy);
        mark("newest");
        QCOMPARE(backup(), "");
        QStringList offered;
        for (const auto& item : inBackground(RestoreChoice::present).items)
            offered.append(item.identity);
        PluginFolder::discard(copy);
        // removeDuplicates() returns how many it has taken out, and so zero means that no identity
        // came twice.
        QCOMPARE(offered.removeDuplicates(), 0);
    }

    void proposesNothingThatOthersHavePutThere()
    {
        // chown needs root, and the owner of a file is what this test is about.
        if (geteuid() != 0)
            QSKIP("Only root can give files to others");
        startAnew();
        m_memories.clear();
        PluginFolder::discard(m_container.path("Replaced"));
        const auto itemsFor = [](const QString& privilege) {
            const auto items = inBackground([] { return MenuManager::shared().fetchAll(); });
            return std::ranges::count(items, privilege, &MenuItem::execPrivilege);
        };
        switchTo("C");
        mark("laptop");
        QCOMPARE(backup(), "");
        const auto laptop = present().first();
        switchTo("B");
        AppDatabase::shared().write([](SQLite::Database& database) {
            // Texts that SQL doesn't take for the same.
            database.exec("UPDATE menu_items SET exec_privilege = CASE id % 4 WHEN 0 THEN 'root' "
                          "WHEN 1 THEN CAST('root' AS BLOB) WHEN 2 THEN char(0xfeff) || 'root' "
                          "ELSE char(0xfeff, 0xfeff) || 'root' END");
            // And an index that leaves all of them out.
            database.exec("UPDATE menu_templates SET exec_privilege = 'root'");
            // The index is filled while its condition admits no row, and its definition is then
            // rewritten to claim that it covers the whole table. A query that goes through it
            // finds nothing, though the rows are there.
            database.exec("CREATE INDEX none ON menu_templates (exec_privilege) WHERE id < 0");
            database.exec("PRAGMA writable_schema = ON");
            database.exec("UPDATE sqlite_master SET sql = replace(sql, ' WHERE id < 0', '')");
            database.exec("PRAGMA writable_schema = OFF");
        });
        auto& consents = PluginConsentManager::shared();
        consents.setConsent(pluginId, "shell", true);
        Preferences::shellEnvironment.setValue("BASH_ENV=/srv/script");
        QCOMPARE(backup(), "");
        Preferences::shellEnvironment.setValue("LESS=-R");
        const auto theirs = present().first();
        QVERIFY(theirs != laptop);
        // Both copies get the other owner, since either may be the one that is read.
        for (const auto& folder : { documents(), separate() + '/' + theirs })
            QCOMPARE(chown(qUtf8Printable(folder + "/Tevolta.db"), 1, 1), 0);
        // Whoever has just backed up wants what their other computer has.
        switchTo("A");
        mark("mine");
        QCOMPARE(backup(), "");
        const auto mine = present().first();
        const auto choice = inBackground(RestoreChoice::present);
        // The newest backup is the one whose file belongs to somebody else. It is still listed,
        // but last and with its user named, and the older one of the laptop is proposed.
        QCOMPARE(choice.items.first().identity, laptop);
        QCOMPARE(choice.items.last().identity, theirs);
        QVERIFY(choice.items.last().text.contains("来自用户「"));
        QCOMPARE(restore(Missing::Refused, theirs), "");
        // From a backup of another user no item keeps root; each has to ask again. Consents and
        // variables for scripts aren't taken over either, and m_hadOtherVariables tells that there
        // were some.
        QCOMPARE(itemsFor("root"), 0);
        QVERIFY(itemsFor("ask") > 0);
        for (const auto& menuTemplate : MenuTemplateManager::shared().fetchAll())
            QCOMPARE(menuTemplate->execPrivilege, ExecPrivilege::ask);
        QCOMPARE(consents.consent(pluginId, "shell"), std::nullopt);
        QCOMPARE(Preferences::shellEnvironment.value(), "LESS=-R");
        QVERIFY(m_hadOtherVariables);
        Preferences::shellEnvironment.setValue("");

        // Their table ignores whoever takes the privilege back.
        switchTo("B");
        AppDatabase::shared().write([](SQLite::Database& database) {
            database.exec("UPDATE menu_items SET exec_privilege = 'root'");
            // The computed column is null just when the privilege is 'ask', and a null there makes
            // SQLite skip the change without an error. Setting items to 'ask' would seem to work
            // and leave them at root. The restore has to refuse such a database.
            database.exec("ALTER TABLE menu_items ADD COLUMN guard AS "
                          "(nullif(exec_privilege, 'ask')) NOT NULL ON CONFLICT IGNORE");
        });
        QCOMPARE(backup(), "");
        const auto guarded = LastBackup::stored().identity;
        for (const auto& folder : { documents(), separate() + '/' + guarded })
            QCOMPARE(chown(qUtf8Printable(folder + "/Tevolta.db"), 1, 1), 0);
        switchTo("A");
        // switchTo() leaves the database as it is, so the own menus are restored first. Only then
        // does the count of root items say something about the refused restore.
        QCOMPARE(restore(Missing::Refused, mine), "");
        QVERIFY(restore(Missing::Refused, guarded).contains("已损坏"));
        QCOMPARE(itemsFor("root"), 0);
    }

    void knowsTheNewestWhenTheClockWasSetBack()
    {
        startAnew();
        m_memories.clear();
        PluginFolder::discard(m_container.path("Replaced"));
        mark("theirs");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        // Two hours ahead, as if the other computer's clock had been wrong. The own backup, made
        // later with a smaller date, must be listed as the newest all the same.
        const auto ahead = QDateTime::currentDateTime().addSecs(7200);
        const BackupRecord record { "other", ahead,
            BackupRecord::itemsIn(documents(), { "Resources", "Plugins", "PluginData" }) };
        record.store(documents() + "/Tevolta.db");
        const auto theirs = present();
        mark("mine");
        QCOMPARE(backup(), "");
        QCOMPARE(present(), QStringList(LastBackup::stored().identity) + theirs);
        QVERIFY(*m_storage.lastBackupAt() < ahead);

        QCOMPARE(restore(Missing::Refused, theirs.first()), "");
        const auto folder = m_storage.replacedConfigurations().first().folder;
        // The same for replaced configurations: one gets a date in the future, and the one
        // replaced after it still has to come first.
        for (const auto& item : { folder + "/Tevolta.db", folder })
            Files::setModified(item, ahead);
        mark("later");
        QCOMPARE(restore(Missing::Refused, theirs.first()), "");
        QCOMPARE(inBackground(RestoreChoice::present).items.first().identity, replaced());
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        QCOMPARE(marks(), all("later"));
    }

    /// Some sync programs bring back what was moved.
    void replacedBackupsMayComeBack()
    {
        startAnew();
        m_memories.clear();
        PluginFolder::discard(m_container.path("Replaced"));
        mark("theirs");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        // That of another account of this computer.
        const BackupRecord record { BackupMaker::own().computer, QDateTime::currentDateTime(),
            BackupRecord::itemsIn(documents(), { "Resources", "Plugins", "PluginData" }), {}, {},
            { "/home/otto" }, "another" };
        record.store(documents() + "/Tevolta.db");
        const auto theirs = present();
        const auto choice = inBackground(RestoreChoice::present);
        QVERIFY(choice.items.first().text.contains("（otto）"));
        QCOMPARE(QStringList(choice.proposed()), theirs);
        // Whoever has chosen the folder for that one doesn't send others the own menus with it.
        mark("own");
        // Automatic backups are switched on while the folder holds only another account's backup.
        // They have to wait and tell why, so that the list stays unchanged.
        m_storage.setAutoBackupEnabled(true);
        m_storage.changeFolder(cloud());
        QTRY_VERIFY(m_storage.autoBackupObstacle());
        m_storage.setAutoBackupEnabled(false);
        finishWork();
        QCOMPARE(present(), theirs);
        // The question would reach far beyond the screen.
        const BackupMaker joker { QString(9999, 'W'), QString(9999, 'W'), "joker" };
        // Names as long as these have to be shortened in the description.
        QVERIFY(LastBackup::describe(joker, record.date).size() < 150);
        QString before;
        for (const auto* menus : { "first", "second", "third" }) {
            mark(menus);
            QCOMPARE(backup(), "");
            const auto mine = LastBackup::stored().identity;
            QCOMPARE(present(), QStringList(mine) + theirs);
            QCOMPARE(inBackground(RestoreChoice::present).proposed(), QString());
            // Puts the backup that was replaced in the round before back among the present ones.
            // It must not count as a second backup of this computer, as the next comparison shows.
            if (!before.isEmpty())
                Files::copy(container() + "/Earlier/" + before, separate() + '/' + before);
            QCOMPARE(present(), QStringList(mine) + theirs);
            before = mine;
        }
        // Three backups were made, so two of them have been replaced.
        QCOMPARE(earlier().size(), 2);
        for (const auto& item : inBackground(RestoreChoice::present).items)
            QCOMPARE(item.text.contains("（这台电脑）"), item.identity != theirs.first());
        // Who has got only a part of it has chosen it already.
        auto last = LastBackup::stored();
        // Notes that this computer has taken over only a part of the other backup. It is then
        // proposed again, although the own one has just been made.
        last.part = theirs.first();
        last.store();
        QCOMPARE(QStringList(inBackground(RestoreChoice::present).proposed()), theirs);
        QCOMPARE(backup(), "");
        // The returned copies have been cleared away by this backup: one folder for this account
        // and one for the other remain.
        QCOMPARE(Files::list(separate()).size(), 2);
    }

    void randomStepsLoseNothing_data()
    {
        QTest::addColumn<int>("seed");
        // Fixed seeds give the same steps in each run, so a failure can be repeated by the name of
        // its row.
        for (int seed = 1; seed <= 4; ++seed)
            QTest::addRow("%d", seed) << seed;
    }
    /// Whatever was backed up or replaced by a restore can be restored: two computers back up,
    /// restore and edit by turns.
    void randomStepsLoseNothing()
    {
        QFETCH(int, seed);
        QRandomGenerator random(seed);
        startAnew();
        m_memories.clear();
        // "Replaced" belongs to the present computer, and the names with A and B to the one that
        // is away, as switchTo() keeps them.
        for (const auto* computer : { "", "A", "B" })
            PluginFolder::discard(m_container.path("Replaced") + computer);
        QMap<QString, QString> present { { "A", "A0" }, { "B", "B0" } };
        QStringList wanted;
        // All that a user could choose on the present computer: what is in the folder, what was
        // replaced there, and what was replaced here.
        const auto restorable = [this] {
            return inBackground([this] {
                return m_storage.restorableBackups() + m_storage.earlierBackups()
                    + m_storage.replacedConfigurations();
            });
        };
        const auto markIn = [](const CloudBackups::Backup& backup) {
            // Reads the mark from the database in the folder and restores nothing, so looking
            // doesn't change what is kept.
            SQLite::Database database((backup.folder + "/Tevolta.db").toStdString());
            return QString::fromStdString(
                database.execAndGet("SELECT value FROM preferences WHERE key = 'mark'")
                    .getString());
        };
        for (int step = 1; step <= 9; ++step) {
            switchTo(random.bounded(2) == 0 ? "A" : "B");
            m_storage.setAutoBackupEnabled(random.bounded(2) == 0);
            finishWork();
            // A reference into the map, so a restore below also changes what the test believes to
            // be on this computer.
            auto& menus = present[m_computer];
            // Two times in three the user has edited something since the last step. Otherwise the
            // same menus are backed up or replaced once more.
            if (random.bounded(3) > 0)
                menus = m_computer + QString::number(step);
            // The files of the other computer are still in place after switchTo(), so this
            // computer's own menus are put there first.
            mark(menus);
            wanted.append(menus);
            // Taken before the decision, so that a restore can choose only from what was there at
            // that time.
            const auto choice = restorable();
            if (choice.isEmpty() || random.bounded(2) == 0) {
                QCOMPARE(backup(), "");
            } else {
                const auto& chosen = choice[random.bounded(choice.size())];
                menus = markIn(chosen);
                QCOMPARE(restore(Missing::Refused, chosen.identity), "");
                QCOMPARE(marks(), all(menus));
            }
        }
        finishWork();
        // What is still in use on either computer isn't lost, even if no backup of it has been
        // made.
        QStringList found = present.values();
        for (const auto* computer : { "A", "B" }) {
            switchTo(computer);
            for (const auto& backup : restorable())
                found.append(markIn(backup));
        }
        for (const auto& menus : wanted)
            QVERIFY2(found.contains(menus), qPrintable(menus + " of " + wanted.join(' ')));
        switchTo("A");
        m_storage.setAutoBackupEnabled(false);
    }

    void replacedBackupsAreThinnedOut()
    {
        const QDateTime today({ 2026, 3, 4 }, { 12, 0 });
        // The single copy of B, 60 days old and tiny. Since B has no other, no rule may give it
        // up.
        const BackupThinning::Copy theirs { "theirs", "theirs", { "B" }, today.addDays(-60), 1 };
        const auto keptAfterDays = [&](qint64 size) {
            QList<BackupThinning::Copy> copies { theirs };
            // Adds a copy for each of 91 days and thins out after each one, as daily use would.
            // The folder is named after the days that have passed at the end, so "0" is today's.
            for (int day = -90; day <= 0; ++day) {
                const auto name = QString::number(-day);
                copies.append({ name, name, { "A" }, today.addDays(day), size });
                const auto needless = BackupThinning(copies).needless(today.addDays(day));
                copies.removeIf([&](const auto& copy) { return needless.contains(copy.folder); });
            }
            return copies;
        };
        const auto names = [](const QList<BackupThinning::Copy>& copies) {
            QStringList names;
            for (const auto& copy : copies)
                names.append(copy.folder);
            return names.join(' ');
        };
        const auto copies = keptAfterDays(1'000'000);
        // The last seven days each keep their copy, from 6 to 0, and before that one remains for
        // each week: 10, 17, 24, 31 and 38.
        QCOMPARE(names(copies), "theirs 38 31 24 17 10 6 5 4 3 2 1 0");
        // With 400 MB each, three copies make 1.2 GB, and the older ones give way to size before
        // their age would end them.
        QCOMPARE(names(keptAfterDays(400'000'000)), "theirs 2 1 0");
        QList<BackupThinning::Copy> ofToday;
        // Twenty copies within twenty minutes, which all have to stay.
        for (int minute = 0; minute < 20; ++minute)
            ofToday.append({ "copy", "any", { "A" }, today.addSecs(-60 * minute), 1 });
        QCOMPARE(BackupThinning(ofToday).needless(today), QStringList());
        // One a week and many today, all after one of a computer whose clock was far ahead.
        QList<BackupThinning::Copy> afterWrongClock;
        // Numbers 0 to 3 lie 28, 21, 14 and 7 days back, and 4 to 29 are all of today. The last
        // field, a year ahead and rising by a millisecond, keeps them in order in spite of the
        // wrong clock. The four weekly ones and the newest twenty stay, so 4 to 9 have to go.
        for (int number = 0; number < 30; ++number) {
            const auto name = QString::number(number);
            afterWrongClock.append(
                { name, name, { "A" }, today.addDays(std::min(number - 4, 0) * 7), 1, false,
                    today.addYears(1).addMSecs(number) });
        }
        QCOMPARE(BackupThinning(afterWrongClock).needless(today),
            QStringList({ "9", "8", "7", "6", "5", "4" }));
        // The last one of a busy week was in use for months, until another such week.
        QList<BackupThinning::Copy> afterMonths;
        // Four copies of one week three months ago, then seven of the last days. The copy of day
        // 90 was the state in use for all the time between, so it stays and the three before it
        // go.
        for (const int day : { 93, 92, 91, 90, 6, 5, 4, 3, 2, 1, 0 }) {
            const auto name = QString::number(day);
            afterMonths.append({ name, name, { "A" }, today.addDays(-day), 1 });
        }
        QCOMPARE(BackupThinning(afterMonths).needless(today), QStringList({ "91", "92", "93" }));
        // Two people back up each day, at computers of the same name or at one.
        const auto goingOfHers = [&](const QString& hers, const QString& his) {
            QList<BackupThinning::Copy> ofBoth;
            for (int day = 0; day < 7; ++day) {
                const auto evening = today.addDays(-day);
                ofBoth.append({ "his", "his", { "vm", {}, his }, evening, 1 });
                ofBoth.append({ "hers", "hers", { "vm", {}, hers }, evening.addSecs(-9), 1 });
            }
            return BackupThinning(ofBoth).needless(today).count("hers");
        };
        QCOMPARE(goingOfHers("her account", "his account"), 0);
        // Earlier versions have noted the name alone. Theirs would never go otherwise.
        QCOMPARE(goingOfHers({}, "his account"), 5);
        const BackupThinning thinning(copies);
        // To gain 1.5 MB from copies of 1 MB, two have to go, and the oldest are taken. The copy
        // of B is older still and is spared, as it is B's last.
        QCOMPARE(thinning.inTheWay(1'500'000), QStringList({ "38", "31" }));
        // Twelve copies of 1 MB can't make room for 100 MB. In that case nothing is deleted at
        // all, as it would be in vain.
        QCOMPARE(thinning.inTheWay(100'000'000), QStringList());

        // One big template takes nothing from the small ones.
        QList<BackupThinning::Copy> withBigOnes = copies;
        // Three copies get 1.1 GB. The newest and the last one of B are kept whatever their size,
        // so only "1" is given up, and the small ones stay even though the total is large.
        for (auto& copy : withBigOnes) {
            if (copy.folder == "theirs" || copy.folder == "0" || copy.folder == "1")
                copy.size = 1'100'000'000;
        }
        QCOMPARE(BackupThinning(withBigOnes).needless(today), QStringList("1"));
        QCOMPARE(BackupThinning(withBigOnes).inTheWay(500'000'000), QStringList("1"));
    }

    /// Of other computers' menus there may be nothing else.
    void fullFoldersKeepTheLastOfOthers()
    {
        startAnew();
        m_memories.clear();
        QStringList made;
        const auto backUp = [&](const QString& menus) {
            mark(menus);
            QCOMPARE(backup(), "");
            made.append(LastBackup::stored().identity);
        };
        backUp("theirs");
        switchTo("B");
        backUp("first");
        backUp("second");
        // One byte less than two copies need. A new backup still fits, but keeping several
        // replaced ones beside it doesn't.
        disk.room = 2 * BackupContents::localSize() - 1;
        backUp("third");
        // `made` holds theirs, first and second at 0, 1 and 2. After the third backup only the one
        // it has replaced is left among the earlier ones.
        QCOMPARE(earlier(), QStringList(made[2]));
        backUp("fourth");
        QCOMPARE(earlier(), QStringList(made[3]));
        // The other computer's only backup is in the list all the same, for it isn't in the way
        // however little room there is.
        QCOMPARE(present(), QStringList({ made[4], made[0] }));

        // Another computer may have room enough for its earlier ones.
        const QStringList ofOthers { "oldest", "older", "old" };
        // Three earlier backups with another origin. With no room left, this computer may give up
        // its own earlier ones, but not these.
        for (const auto& name : ofOthers) {
            const auto folder = container() + "/Earlier/" + name;
            Files::copy(documents(), folder);
            const BackupRecord record { "other", QDateTime::currentDateTime(),
                BackupRecord::itemsIn(folder, { "Resources", "Plugins", "PluginData" }), {}, name,
                {}, "another" };
            record.store(folder + "/Tevolta.db");
        }
        disk.room = 0;
        backUp("fifth");
        // A server without a limit tells of as much as its number holds.
        disk.room = -4096;
        // Free room of -4096 is a huge number when read as unsigned. Taken as negative, or
        // multiplied past the range, it would look like a full disk.
        QCOMPARE(lackingRoom(documents(), 1), 0);
        disk.room = Disk::real;
        for (const auto& name : ofOthers)
            QVERIFY(earlier().contains(name));
        switchTo("A");
    }

    void allOfTheReplacedComesBack_data()
    {
        QTest::addColumn<QString>("link");
        QTest::addColumn<bool>("comesLater");
        QTest::addColumn<QString>("menus");
        QTest::newRow("templates on another disk") << m_container.path("disk") << false << "mine";
        QTest::newRow("link that tells the way from here") << "disk" << false << "mine";
        QTest::newRow("no plugin data in the backup") << "" << false << "mine";
        QTest::newRow("plugin data comes later") << "" << true << "mine";
        QTest::newRow("nothing else has changed") << "" << true << "theirs";
    }
    void allOfTheReplacedComesBack()
    {
        startAnew();
        mark("theirs");
        QCOMPARE(backup(), "");
        QFETCH(QString, menus);
        mark(menus);
        // In the row whose menus are "theirs", this is the only thing that differs from the
        // backup. The replaced configuration has to be kept for its sake alone.
        Files::replaceContents(AppPaths::pluginDataDirectory() + "/data", "mine@");
        const auto before = marks();
        QFETCH(QString, link);
        QFETCH(bool, comesLater);
        const auto disk = m_container.path("disk");
        // With a link the templates lie elsewhere, and the configuration set aside has to bring
        // back their contents. "disk" without a path is meant from the container, in which
        // Resources lies. Without a link the backup lacks its plugin data.
        if (!link.isEmpty()) {
            const auto resources = AppPaths::resourcesDirectory();
            Files::move(resources, disk);
            Files::makeLink(resources, link);
        } else {
            PluginFolder::discard(separate());
            Files::move(documents() + "/PluginData", disk);
        }
        QCOMPARE(restore(Missing::LeftOut), "");
        if (comesLater) {
            // Plugins write when they are loaded.
            Files::replaceContents(AppPaths::pluginDataDirectory(pluginId) + "/started", "");
            Files::move(disk, documents() + "/PluginData");
            QCOMPARE(restore(), "");
            QCOMPARE(marks(), all("theirs"));
        } else {
            mark("later");
        }
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        QCOMPARE(marks(), before);
        PluginFolder::discard(disk);
    }

    void foldersBehindLinksAreBackedUp_data()
    {
        QTest::addColumn<QString>("folder");
        QTest::addColumn<QString>("link");
        const auto disk = m_container.path("disk");
        QTest::newRow("everything") << "Resources" << disk;
        QTest::newRow("templates") << "Resources/templates" << disk;
        QTest::newRow("link that tells the way from here") << "Resources/templates"
                                                           << "../disk";
    }
    void foldersBehindLinksAreBackedUp()
    {
        QFETCH(QString, folder);
        QFETCH(QString, link);
        startAnew();
        mark("old");
        const auto disk = m_container.path("disk");
        // Moves the folder away and puts a link in its place. In the row "../disk" the way begins
        // at Resources, where the link to the templates lies.
        Files::move(m_container.path(folder), disk);
        Files::makeLink(m_container.path(folder), link);
        QCOMPARE(backup(), "");
        // The comparison has to follow the link just as the backup did. Otherwise each look would
        // find changes where there are none, or none where a file behind the link was edited.
        QVERIFY(!m_storage.hasChanges());
        Files::replaceContents(markedFiles().first(), "new@");
        QVERIFY(m_storage.hasChanges());
        mark("new");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("old"));
        QCOMPARE(m_leftOutLinks, "");
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        QCOMPARE(marks(), all("new"));
        PluginFolder::discard(m_container.path(folder));
        PluginFolder::discard(disk);
    }

    /// New files then always begin with the present version of a document.
    void aTemplateThatIsALinkIsBackedUp_data()
    {
        QTest::addColumn<QString>("link");
        QTest::newRow("whole path") << m_container.path("letter");
        // Leads from Resources/templates two folders up, to the container.
        QTest::newRow("from here") << "../../letter";
    }
    void aTemplateThatIsALinkIsBackedUp()
    {
        QFETCH(const QString, link);
        startAnew();
        mark("mine");
        const auto letter = m_container.path("letter");
        const auto linked = AppPaths::templatesDirectory() + "/Letter.txt";
        Files::replaceContents(letter, "old");
        Files::makeLink(linked, link);
        // The backup can't make a link now, so it has to hold the contents of the document.
        disk.holdsLinks = false;
        QCOMPARE(backup(), "");
        disk.holdsLinks = true;
        QVERIFY(!m_storage.hasChanges());
        Files::replaceContents(letter, "new");
        QVERIFY(m_storage.hasChanges());
        // As on another computer.
        Files::remove(linked);
        Files::remove(letter);
        // Both the link and its document are gone. What comes back is an ordinary file with the
        // contents from the time of the backup.
        QCOMPARE(restore(), "");
        QCOMPARE(m_leftOutLinks, "");
        QCOMPARE(Files::contents(linked), "old");
        Files::remove(linked);
    }

    void noBackupLacksAFolderWhoseDiskIsAway()
    {
        startAnew();
        mark("mine");
        QCOMPARE(backup(), "");
        const auto made = present();
        for (const auto& folder :
            { AppPaths::templatesDirectory(), AppPaths::resourcesDirectory() }) {
            PluginFolder::discard(folder);
            // The link leads to nothing, as when the disk isn't connected. An empty folder in the
            // backup would look as if the user had deleted the templates, so the backup has to
            // fail and name the place.
            Files::makeLink(folder, m_container.path("disk"));
            QVERIFY(backup().contains("disk"));
            QCOMPARE(present(), made);
            // Perhaps for good.
            QCOMPARE(restore(), "");
            QCOMPARE(marks(), all("mine"));
        }
        const auto letter = AppPaths::templatesDirectory() + "/Gone.txt";
        Files::makeLink(letter, m_container.path("stick/Gone.txt"));
        // Notes the folder as one that lies on a disk. A dead link into it means that the disk is
        // away, and the backup waits; a dead link elsewhere, as in nobodyWaitsForLinks, doesn't
        // hold it up.
        UserDefaults::standard().setValue("TVLDiskPlaces", QStringList(m_container.path("stick")));
        QVERIFY(backup().contains("stick"));
        QCOMPARE(present(), made);
        Files::remove(letter);

        const PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        const auto plugins = AppPaths::pluginsDirectory();
        // The plugin is still entered as installed, but its folder has gone, which is what the
        // backup notices.
        Files::move(plugins, m_container.path("disk"));
        QVERIFY(backup().contains("Plugins"));
        QCOMPARE(present(), made);
        // It also waits while a restore comes and goes.
        const PluginSource other("com.example.other");
        inBackground([&] { PluginManager::shared().installPlugin(other.folder()); });
        QCOMPARE(restore(), "");
        QCOMPARE(restore(Missing::Refused, replaced()), "");
        // The entry has to survive the restore and the way back. Otherwise the next backup would
        // see nothing missing and be made without the plugin.
        QVERIFY(PluginManager::shared().getPlugin(pluginId));
        inBackground([&] { PluginManager::shared().uninstallPlugin("com.example.other"); });
        QVERIFY(backup().contains("Plugins"));
        inBackground([&] { PluginManager::shared().uninstallPlugin(pluginId); });
        QCOMPARE(backup(), "");
        PluginFolder::discard(m_container.path("disk"));
    }

    void waitsForTheSyncProgram()
    {
        startAnew();
        SlowCloud slow;
        slow.folder = cloud();
        // Runs the work twice. First the files are ready after three refusals, and a negative
        // count proves that the work has waited for them. Then they never are.
        const auto run = [&](const auto& work) {
            // On the main thread only the last look counts.
            slow.look();
            QTRY_VERIFY(slow.isAvailable().value());
            slow.looks = 3;
            QCOMPARE(work(), "");
            QVERIFY(slow.looks < 0);
            // At one look each millisecond, two seconds allow some 2000 looks, so the limit is
            // reached long before this number.
            slow.looks = 1'000'000;
            QVERIFY(work().contains("超时"));
        };
        run([&] { return backup(Upload::Awaited); });
        // Mounted clouds don't give the new files before, which go to two places.
        run([&] { return backup(Upload::LeftToItself); });
        run([&] { return restore(); });

        PluginFolder::discard(separate());
        // Nobody has announced that it comes back.
        slow.beforeDownload = [this](const QString& item) {
            // The file vanishes at the moment when its download is requested, without a
            // placeholder that would announce it. The restore must run into its limit instead of
            // going on without the template.
            if (item == documents() + "/Resources/templates/template")
                Files::remove(item);
        };
        // Made without waits of its own, so it uses the ordinary ones.
        CloudStorage patient;
        const auto text = ended([&](const auto& progress, const auto& completion) {
            restore(patient, progress, completion);
        });
        QVERIFY(text.contains("超时"));
    }

    void restoresOnlyTheChosenBackup()
    {
        startAnew();
        mark("other");
        QCOMPARE(backup(), "");
        const auto other = m_container.path("other");
        Files::copy(documents(), other);
        mark("chosen");
        QCOMPARE(backup(), "");
        const auto chosen = Files::list(separate()).first();
        // Leaves Documents as the only place of the chosen backup, and so there is nothing to fall
        // back on when it changes.
        PluginFolder::discard(separate());
        mark("new");
        SlowCloud slow;
        slow.folder = cloud();
        slow.look();
        QTRY_VERIFY(slow.isAvailable().value());
        // Exchanges the folder for an older backup while the download is awaited, as a sync
        // program might. The move makes this happen once. The restore has to look at the identity
        // again after waiting and refuse.
        slow.beforeDownload = [&](const QString&) {
            if (!Files::isTaken(other))
                return;
            PluginFolder::discard(documents());
            Files::move(other, documents());
        };
        QCOMPARE(restore(Missing::Refused, chosen),
            "恢复失败：这份备份已不在云端文件夹中。再次点「从云端恢复」可以看到现有的备份。");
        QCOMPARE(marks(), all("new"));
    }

    void findsItsPlaceFromInside()
    {
        // Documents is the innermost folder that a user may pick by mistake. The folder above both
        // it and its container has to be found from there.
        m_storage.changeFolder(documents());
        QCOMPARE(CloudFolder::shared().path(), cloud());
    }

    void goneSharesCanBeLeft()
    {
        // The look at the share ends later.
        static GoneCloud folder;
        // The look at the first folder hangs. The second choice must get its own answer without
        // waiting for that.
        folder.pick("/gone");
        folder.pick(cloud());
        QTRY_VERIFY(folder.isAvailable().value());
        // Lets the hanging look end. By then another folder has been chosen, and so the answer has
        // no use any more.
        folder.serverIsBack.give(false);
    }

    void goesOnWithoutDeadShares()
    {
        const auto isUnanswered
            = [](const QString& failure) { return failure.startsWith("云端文件夹没有响应"); };
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        mark("new");
        const Answer<bool> serverIsBack;
        SlowCloud cloudFolder;
        // The download hangs until the test gives the answer. The lambda takes a copy of it, which
        // has to hear of the same answer.
        cloudFolder.beforeDownload = [=](const QString&) { serverIsBack.wait(); };
        cloudFolder.folder = cloud();
        cloudFolder.look();
        QTRY_VERIFY(cloudFolder.isAvailable().value());
        // The storage gives up waiting and reports the silence, though the work behind it still
        // hangs. Another folder has to be usable in the meantime.
        QVERIFY(isUnanswered(restore()));
        QVERIFY(RunningCopies::exist());

        cloudFolder.folder = m_container.path("another");
        Files::makeFolder(cloudFolder.folder);
        QCOMPARE(backup(), "");
        const auto identity = LastBackup::stored().identity;

        // What was left there must not meet the next one.
        cloudFolder.folder = cloud();
        // The work left behind still occupies this folder, so a new backup there is refused, until
        // the answer comes and the old work can end.
        QVERIFY(isUnanswered(backup()));
        serverIsBack.give(true);
        QCOMPARE(LastBackup::stored().identity, identity);
        QTRY_VERIFY(!isUnanswered(backup()));
        // The restore that was given up must not put its menus in place when its files arrive
        // after all.
        QCOMPARE(marks(), all("new"));
    }

    void autoBackup_data()
    {
        QTest::addColumn<bool>("isOn");
        QTest::addColumn<int>("secondsAgo");
        QTest::addColumn<bool>("isForced");
        QTest::addColumn<bool>("isSameDisk");
        QTest::addColumn<bool>("isMade");
        QTest::newRow("off") << false << 90000 << true << true << false;
        // A day has 86400 seconds. Ten seconds less isn't due yet, and a last backup in the
        // future, at -90000, can only come from a changed clock and counts as due.
        QTest::newRow("due") << true << 86400 << false << true << true;
        QTest::newRow("not yet") << true << 86390 << false << true << false;
        QTest::newRow("before the clock was set back") << true << -90000 << false << true << true;
        QTest::newRow("at once") << true << 10 << true << true << true;
        QTest::newRow("another stick in its place") << true << 86400 << false << false << false;
    }
    void autoBackup()
    {
        QFETCH(bool, isOn);
        QFETCH(int, secondsAgo);
        QFETCH(bool, isForced);
        QFETCH(bool, isSameDisk);
        QFETCH(bool, isMade);
        startAnew();
        m_storage.setAutoBackupEnabled(false);
        QCOMPARE(backup(), "");
        // The folder on this stick has never held the last backup. An automatic one must not write
        // the user's menus there without being asked.
        if (!isSameDisk)
            PluginFolder::discard(container());
        // Something has to have changed, or no backup would be needed. Whether one was made is
        // then read from hasChanges().
        mark(QTest::currentDataTag());
        m_storage.setAutoBackupEnabled(isOn);
        m_storage.setLastBackupAt(QDateTime::currentDateTime().addSecs(-secondsAgo));
        m_storage.autoBackupIfNeeded(isForced ? AutoBackup::Now : AutoBackup::WhenDue);
        // Switched off at once, so that the waiting in finishWork() can't lead to a further
        // backup.
        m_storage.setAutoBackupEnabled(false);
        finishWork();
        QCOMPARE(m_storage.hasChanges(), !isMade);
        QCOMPARE(present().size(), isSameDisk ? 1 : 0);
    }

    void lastingFailuresAreToldEachWeek_data()
    {
        QTest::addColumn<bool>("isGone");
        QTest::newRow("folder gone") << true;
        QTest::newRow("broken disk") << false;
    }
    void lastingFailuresAreToldEachWeek()
    {
        QFETCH(bool, isGone);
        RecordingNotifications notifications;
        startAnew();
        m_storage.setAutoBackupEnabled(true);
        const auto aside = m_container.path("aside");
        // The folder is away, or the disk broken, only while the automatic backup begins.
        // Everything is mended before the next step, so each call stands for one failure.
        const auto failAgain = [&] {
            if (isGone)
                Files::move(cloud(), aside);
            else
                disk.callsUntilFailure = 1;
            inBackground([&] { m_storage.autoBackupIfNeeded(AutoBackup::WhenDue); });
            if (isGone)
                Files::move(aside, cloud());
            finishWork();
            disk.repair();
        };
        const auto fail = [&](int daysAgo) {
            m_storage.setLastBackupAt(QDateTime::currentDateTime().addDays(-daysAgo));
            for (int round = 0; round < 2; ++round)
                failAgain();
        };
        fail(2);
        // Two failures two days after the last backup are no reason for a message yet.
        QVERIFY(!m_storage.autoBackupObstacle());
        // The computer may have been off, and the folder be mounted a little later.
        m_storage.setLastBackupAt(QDateTime::currentDateTime().addDays(-4));
        failAgain();
        // After four days one failure isn't enough, the second is. A single one may just mean that
        // the folder hasn't been mounted yet.
        QVERIFY(!m_storage.autoBackupObstacle());
        failAgain();
        QVERIFY(m_storage.autoBackupObstacle());
        failAgain();
        QTRY_COMPARE(notifications.posted().size(), 1);
        RecordingShell shell;
        // The click is repeated until the page for the data is shown.
        QVERIFY(comesTrue([&] {
            notifications.click(notifications.posted().first().identifier);
            return shell.shown.contains("data");
        }));
        const auto failAfterAWeek = [&] {
            // Moves the last message a week back, so the next failure may be told again. Two
            // failures then bring one more message, not two.
            UserDefaults::standard().setValue(
                "TVLCloudAutoBackupToldAt", QDateTime::currentDateTime().addDays(-7));
            for (int round = 0; round < 2; ++round)
                failAgain();
        };
        failAfterAWeek();
        QCOMPARE(notifications.posted().size(), 2);
        // A successful backup ends the obstacle, and no message is needed for that.
        QCOMPARE(backup(), "");
        QVERIFY(!m_storage.autoBackupObstacle());
        QCOMPARE(notifications.posted().size(), 2);

        // Only the folder is missing, and nothing in it.
        fail(4);
        const auto told = notifications.posted().size();
        // Nothing has changed here since the backup above, and no further message may come, even
        // after a week.
        failAfterAWeek();
        QCOMPARE(notifications.posted().size(), told);
    }

    /// It has kept nothing but `Documents`.
    void keepsTheBackupOfTheFirstVersion_data()
    {
        QTest::addColumn<bool>("comesLater");
        QTest::newRow("whole") << false;
        QTest::newRow("database on its way") << true;
    }
    void keepsTheBackupOfTheFirstVersion()
    {
        QFETCH(bool, comesLater);
        startAnew();
        m_storage.setAutoBackupEnabled(false);
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        makeEarlier(documents());
        const auto late = m_container.path("late");
        if (comesLater)
            Files::move(documents() + "/Tevolta.db", late);

        // A new computer has no plugin data yet.
        LastBackup().store();
        PluginFolder::discard(m_container.path("PluginData"));
        QCOMPARE(backup(), "");
        // The sync program has followed the folder.
        if (comesLater)
            Files::move(late, separate() + "/Documents/Tevolta.db");
        QCOMPARE(present().size(), 2);
        QCOMPARE(restore(Missing::Refused, present().last()), "");
        QCOMPARE(marks(), all("old"));
    }

    void eachComputerReplacesItsOwn_data()
    {
        QTest::addColumn<QString>("steps");
        QTest::addColumn<QString>("present");
        // The first text gives the steps, the second the expected backups, the newest first. A
        // name is the computer and the number of the step that made it: B2 A1 means that B made
        // one in step 2 and that of A from step 1 is still there.
        const auto row = [](const char* steps, const char* present) {
            QTest::newRow(steps) << steps << present;
        };
        row("A backs up, A backs up", "A2");
        row("A backs up, B backs up", "B2 A1");
        row("A backs up, B backs up, A backs up, B backs up", "B4 A3");
        row("A backs up, B restores, B backs up", "B3 A1");
        row("A backs up, B loses, B restores", "A1");
        // Nobody should find what was on A before.
        row("A backs up, B backs up, A restores", "B2 B2");
        row("A backs up, B backs up, A restores, A backs up, A backs up", "A5 B2");
        row("A backs up, A renames the folder, A backs up", "A3");
        // It would be replaced by the menus of a new program.
        row("A backs up, A loses, A backs up", "A3 A1");
        // The first version of the program has kept nothing but `Documents`.
        row("A backs up, A updates, A backs up, A backs up", "A4 A1");
    }
    void eachComputerReplacesItsOwn()
    {
        QFETCH(QString, steps);
        RecordingNotifications notifications;
        startAnew();
        m_memories.clear();
        QMap<QString, QString> made;
        int number = 0;
        for (const auto& step : steps.split(", ")) {
            ++number;
            switchTo(step.section(' ', 0, 0));
            const auto act = step.section(' ', 1);
            if (act == "backs up") {
                const auto name = m_computer + QString::number(number);
                // The mark is the expected name, so the restores at the end can check the contents
                // by it.
                mark(name);
                backUpAutomatically();
                // Maps the identity, which is new in each run, to the name that the rows use.
                made.insert(LastBackup::stored().identity, name);
            } else if (act == "restores") {
                m_storage.setAutoBackupEnabled(true);
                QCOMPARE(restore(), "");
                finishWork();
                made.insert(LastBackup::stored().identity, marks().first());
            } else if (act == "renames the folder") {
                const auto renamed = m_container.path("renamed");
                mark("changed");
                Files::move(cloud(), renamed);
                choose(renamed);
                backUpAutomatically();
                made.insert(LastBackup::stored().identity, "changed");
                Files::move(renamed, cloud());
                choose(cloud());
            } else if (act == "loses") {
                // Deleting the database takes the menus away, and opening it again makes a new
                // one, as after a new installation.
                AppDatabase::shared().close();
                Files::remove(AppDatabase::defaultDatabaseURL());
                AppDatabase::shared().open();
            } else if (act == "updates") {
                AppDatabase::shared().write([](SQLite::Database& database) {
                    // The program remembers its last backup under this key. Without it, and
                    // without a record in the cloud, all is as the first version has left it.
                    database.exec("DELETE FROM preferences WHERE key = 'backup.last'");
                });
                PluginFolder::discard(separate());
                makeEarlier(documents());
                made.insert(present().first(), made.first());
            }
        }
        m_storage.setAutoBackupEnabled(false);
        QStringList names;
        // A backup that the test doesn't know appears as "?", and the comparison shows it.
        for (const auto& identity : present())
            names.append(made.value(identity, "?"));
        QFETCH(QString, present);
        QCOMPARE(names.join(' '), present);
        QCOMPARE(notifications.posted().size(), 0);
        // Sync programs leave the empty folders of the replaced ones behind.
        for (const auto& identity : earlier())
            Files::makeFolder(separate() + '/' + identity + "/Resources");
        QCOMPARE(this->present().size(), names.size());
        // `this->` is needed, as the fetched text has the same name. Both the present and the
        // earlier backups have to be restorable with just the marks they were made with.
        for (const auto& identity : earlier() + this->present()) {
            QCOMPARE(restore(Missing::Refused, identity), "");
            QCOMPARE(marks(), all(made.value(identity)));
        }
        switchTo("A");
    }

    /// People copy their home folder to a new computer, and go on using the old one.
    void aCopiedHomeFolderReplacesNoBackup()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        const auto first = present();
        for (const auto& folder : { documents(), separate() + '/' + first.first() }) {
            // Gives the backup another origin and keeps its identity, as if it had been made by
            // the computer from which this home folder was copied. The memory here still takes it
            // for its own.
            const BackupRecord record { "other", QDateTime::currentDateTime(),
                BackupRecord::itemsIn(folder, { "Resources", "Plugins", "PluginData" }), {},
                first.first(), {}, "another" };
            record.store(folder + "/Tevolta.db");
        }
        QCOMPARE(backup(), "");
        QCOMPARE(present().size(), 2);
        mark("new");
        QCOMPARE(backup(), "");
        // From now on this computer replaces its own backup, and that of the other one stays where
        // it is.
        QCOMPARE(present().size(), 2);
        QCOMPARE(present().last(), first.first());
        mark("newer");
        QCOMPARE(backup(), "");
        QCOMPARE(present().size(), 2);
    }

    void unchangedMenusNeedNoNewBackup()
    {
        startAnew();
        m_memories.clear();
        mark("old");
        QCOMPARE(backup(), "");
        const auto first = Files::list(separate());
        const auto date = m_storage.lastBackupAt();
        // The folder didn't answer when it was chosen.
        m_storage.setLastBackupAt(std::nullopt);
        // The date was forgotten, but the folder holds a backup with the same contents. It is
        // recognised, its date is taken over, and no second one is made.
        QCOMPARE(backUpAutomatically(), first);
        QCOMPARE(m_storage.lastBackupAt(), date);
        switchTo("B");
        QCOMPARE(restore(), "");
        // Loading a plugin makes its folder.
        AppPaths::pluginDataDirectory("com.example.new");
        QCOMPARE(backUpAutomatically(), first);

        // Under another name the folder is the same.
        const auto link = m_container.path("link");
        // The link leads to the same folder. The date has to stay, and no backup may be made as if
        // the folder were new.
        Files::makeLink(link, cloud());
        choose(link);
        QCOMPARE(m_storage.lastBackupAt(), date);
        QCOMPARE(backUpAutomatically(), first);
        choose(cloud());

        // The sync program brings the backup's own folder later.
        const auto late = m_container.path("late");
        // Now the backup lies in Documents only. Its own folder is probably on its way, so it
        // isn't made again.
        Files::move(separate() + '/' + first.first(), late);
        QCOMPARE(backUpAutomatically(), QStringList());
        // The other computer has made a new one.
        Files::makeFolder(container() + "/Earlier");
        // Now it lies among the earlier ones and Documents is missing, which also isn't a reason
        // for a new backup, as the menus are still the same.
        Files::move(late, container() + "/Earlier/" + first.first());
        PluginFolder::discard(documents());
        QCOMPARE(backUpAutomatically(), QStringList());
        Files::move(container() + "/Earlier/" + first.first(), separate() + '/' + first.first());

        Files::replaceContents(AppPaths::pluginDataDirectory() + "/data", "changed");
        QCOMPARE(backUpAutomatically().size(), 2);

        // A new folder gets its backup at once.
        const auto empty = m_container.path("empty");
        Files::makeFolder(empty);
        choose(empty);
        QCOMPARE(present().size(), 1);
        // Also when it is chosen during a backup.
        const auto next = m_container.path("next");
        Files::makeFolder(next);
        // The steps are reported during the backup, and the first of them changes the folder. The
        // condition keeps the later ones from doing so again.
        m_storage.backup(
            Upload::LeftToItself,
            [&](const QString&) {
                if (CloudFolder::shared().path() != next)
                    m_storage.changeFolder(next);
            },
            [](const auto&) {});
        // The first call waits for the backup during which the folder was changed, and the second
        // for the one that the change has begun.
        finishWork();
        // What the change has begun.
        finishWork();
        QCOMPARE(present().size(), 1);
        choose(cloud());
        // The one that was made there before.
        QVERIFY(!m_storage.isLastBackupGone());
        switchTo("A");
        m_storage.setAutoBackupEnabled(false);
    }

    void updatesAreNoChanges()
    {
        startAnew();
        for (const bool isChanged : { false, true }) {
            // An earlier version lacked a migration and one of the templates.
            AppDatabase::shared().write([](SQLite::Database& database) {
                // Makes the database look older: one column with another value, the migrations
                // forgotten and a template missing. Opening it again mends all that, and
                // hasChanges() must not take the mending for edits of the user.
                database.exec(
                    "UPDATE menu_templates SET show_on_folders = 1 "
                    "WHERE identifier = 'open_with.text_editor'; "
                    "DELETE FROM schema_migrations WHERE identifier LIKE 'v13%'; "
                    "DELETE FROM menu_templates WHERE identifier = 'script.make_executable'");
            });
            QCOMPARE(backup(), "");
            if (isChanged)
                mark("changed");
            AppDatabase::shared().close();
            AppDatabase::shared().open();
            QCOMPARE(m_storage.hasChanges(), isChanged);
        }
    }

    /// Users keep copies of the folder, choose one when they want their old menus back, or put it
    /// in its place. Sync services keep what was deleted in a bin.
    void whatIsPutBackStays_data()
    {
        QTest::addColumn<QString>("folder");
        QTest::newRow("copy on a stick") << "stick";
        QTest::newRow("copy in the place of the folder") << "";
        QTest::newRow("one backup") << "Backups";
        QTest::newRow("one backup, renamed") << "renamed";
        QTest::newRow("without its own folder") << "Documents";
    }
    void whatIsPutBackStays()
    {
        QFETCH(QString, folder);
        startAnew();
        m_memories.clear();
        mark("good");
        QCOMPARE(backup(), "");
        const auto good = Files::list(separate()).first();
        const auto stick = m_container.path("stick");
        PluginFolder::discard(stick);
        Files::makeFolder(stick);
        // The copy on the stick has the container's name, so the stick can be chosen like a synced
        // folder.
        const auto archive = stick + '/' + container().section('/', -1);
        Files::copy(container(), archive);
        mark("spoilt");
        QCOMPARE(backup(), "");
        // With the earlier backups gone, the good menus exist only on the stick. What the test
        // then finds can't have come from anywhere else.
        PluginFolder::discard(container() + "/Earlier");
        if (folder == "stick") {
            choose(stick);
        } else if (folder == "Backups" || folder == "renamed") {
            // Puts back just the one backup. Under the name "good menus" the folder no longer says
            // which one it is, so the identity has to come from inside it.
            Files::move(archive + "/Backups/" + good,
                separate() + '/' + (folder == "renamed" ? "good menus" : good));
        } else {
            const auto place = folder.isEmpty() ? container() : container() + '/' + folder;
            PluginFolder::discard(place);
            Files::move(folder.isEmpty() ? archive : archive + '/' + folder, place);
        }
        // Three days of automatic backups, each with other menus. They may replace one another,
        // but not what the user has put back.
        for (int day = 1; day <= 3; ++day) {
            mark("spoilt" + QString::number(day));
            backUpAutomatically();
        }
        QCOMPARE(present().size(), 2);
        QCOMPARE(present().last(), good);
        QVERIFY(inBackground(RestoreChoice::present).items.first().text.startsWith("较早的备份"));
        QCOMPARE(restore(Missing::Refused, good), "");
        QCOMPARE(marks(), all("good"));
        choose(cloud());
        m_storage.setAutoBackupEnabled(false);
    }

    void databasesInUseAreWhole_data()
    {
        QTest::addColumn<QByteArray>("mode");
        QTest::newRow("with a log") << QByteArray("WAL");
        QTest::newRow("with a journal") << QByteArray("PERSIST");
    }
    /// Plugins don't stop for a backup.
    void databasesInUseAreWhole()
    {
        QFETCH(QByteArray, mode);
        startAnew();
        mark("old");
        const QTemporaryDir folder(AppPaths::pluginDataDirectory() + "/XXXXXX");
        SQLite::Database notes(folder.filePath("notes.db").toStdString(),
            SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
        notes.exec("PRAGMA journal_mode = " + mode.toStdString());
        notes.exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('kept')");
        // So much that a part of it is in the file before the end.
        notes.exec("PRAGMA cache_size = 10; BEGIN; UPDATE notes SET text = 'half'");
        for (int row = 0; row < 100; ++row)
            notes.exec("INSERT INTO notes VALUES (zeroblob(10000))");
        QCOMPARE(backup(), "");
        QVERIFY(!m_storage.hasChanges());

        const auto copies = documents() + "/PluginData/" + QFileInfo(folder.path()).fileName();
        // No log or journal beside the copy, as it has to be whole by itself.
        QCOMPARE(Files::list(copies), QStringList("notes.db"));
        SQLite::Database copy((copies + "/notes.db").toStdString());
        // Only the row that was committed may be there, with its old text. The rows of the open
        // transaction aren't in the copy.
        QCOMPARE(copy.execAndGet("SELECT group_concat(text) FROM notes").getString(),
            std::string("kept"));
    }

    void incompleteBackups_data()
    {
        QTest::addColumn<QString>("missing");
        QTest::addColumn<bool>("hasRecord");
        for (const auto* missing : { "Resources/templates", "Plugins", "Plugins/com.example.tool",
                 "Plugins/com.example.tool/main.lua", "PluginData" })
            QTest::newRow(missing) << missing << true;
        QTest::newRow("earlier version") << "Plugins/com.example.tool" << false;
    }
    void incompleteBackups()
    {
        QFETCH(QString, missing);
        QFETCH(bool, hasRecord);
        startAnew();
        const PluginSource source;
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        mark("old");
        // A file that only the backup has after the next steps, so its return proves that the
        // plugin's data came from there.
        const auto data = AppPaths::pluginDataDirectory(pluginId) + "/data";
        Files::createFile(data, "precious");
        QCOMPARE(backup(), "");
        mark("new");
        Files::remove(data);
        PluginFolder::discard(separate());
        const auto folder = documents();
        const auto aside = m_container.path("aside");
        Files::move(folder + '/' + missing, aside);
        if (!hasRecord)
            makeEarlier(documents());
        // What sync programs leave.
        Files::createFile(folder + "/Resources.tmp", "half");
        Files::makeFolder(folder + "/PluginData");
        Files::createFile(folder + "/PluginData/data (conflict)", "other");

        const auto refusal = restore();
        // The message names at most two parts of a path, so a missing main.lua is told as its
        // plugin. The templates get the name that users know from the window.
        const auto name = missing == "Resources/templates" ? QString("新建文件的模板")
                                                           : missing.section('/', 0, 1);
        QVERIFY2(refusal.startsWith("备份还没有同步完整，缺少：" + name), qPrintable(refusal));
        QCOMPARE(marks(), all("new"));

        QCOMPARE(restore(Missing::LeftOut), "");
        QCOMPARE(marks().first(), "old");
        // The plugin is on this computer, and so it stays even if the backup lacks its files.
        QVERIFY(PluginManager::shared().getPlugin(pluginId));
        QCOMPARE(Files::exists(data), missing != "PluginData");

        PluginFolder::discard(folder + '/' + missing);
        Files::move(aside, folder + '/' + missing);
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("old"));
        QCOMPARE(Files::contents(data), "precious");
        // With a record the list tells that the second version doesn't belong there. Without one
        // everything in the folder has to be taken, and so it comes along.
        QCOMPARE(Files::exists(AppPaths::pluginDataDirectory() + "/data (conflict)"), !hasRecord);
        inBackground([&] { PluginManager::shared().uninstallPlugin(pluginId); });
    }

    /// The computer was lost before its next backup had reached the cloud.
    void changedFilesComeInsteadOfNone()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        // The file doesn't fit the record any more. That counts as missing at first, but when the
        // user goes on without it, a changed file is better than none.
        Files::replaceContents(documents() + "/PluginData/data", "next@");
        mark("new");
        QVERIFY(restore().contains("缺少：PluginData/data"));
        QCOMPARE(restore(Missing::LeftOut), "");
        QCOMPARE(marks(), all("old").first(4) + QStringList("next"));

        // What this computer has needn't come.
        const auto letter = AppPaths::templatesDirectory() + "/letter";
        // Three cases at once: the letter is missing in the backup but here with other contents,
        // the data is cut short there and whole here, and the album is cut short there and missing
        // here. Only the last can't be had, and half a picture must not appear in its place.
        const auto album = AppPaths::templatesDirectory() + "/album";
        Files::createFile(letter, "Dear");
        Files::createFile(album, "picture");
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        Files::remove(documents() + "/Resources/templates/letter");
        Files::replaceContents(documents() + "/PluginData/data", "ol");
        Files::replaceContents(documents() + "/Resources/templates/album", "pic");
        Files::remove(album);
        Files::replaceContents(letter, "Hello");
        MenuManager::shared().save(MenuItem("new", ActionType::builtin));
        QCOMPARE(restore(Missing::LeftOut), "");
        QCOMPARE(marks(), all("old"));
        QCOMPARE(Files::contents(letter), "Hello");
        QVERIFY(!Files::exists(album));
        Files::remove(letter);
        QVERIFY(!m_storage.isLastBackupGone());
        PluginFolder::discard(container());
        // As long as the folder holds some of the last backup it doesn't count as gone, only when
        // the whole container has been removed.
        QVERIFY(m_storage.isLastBackupGone());
    }

    /// The page would tell of a last backup that this computer has never made.
    void aPartIsNoLastBackup()
    {
        startAnew();
        m_memories.clear();
        mark("theirs");
        QCOMPARE(backup(), "");
        switchTo("B");
        mark("new");
        QCOMPARE(restore(), "");
        // After a whole restore this computer may treat that backup as its last one. After a
        // partial one it must not, as the date would promise more than is there.
        QVERIFY(m_storage.isLastBackupRestored());
        PluginFolder::discard(separate());
        Files::remove(documents() + "/PluginData/data");
        mark("newer");
        QCOMPARE(restore(Missing::LeftOut), "");
        QVERIFY(!m_storage.lastBackupAt());

        // Nor does it become one by itself, which others would take for the whole.
        QCOMPARE(backUpAutomatically(), QStringList());
        mark("changed");
        QVERIFY(!backUpAutomatically().isEmpty());
        switchTo("A");
    }

    void takesTheCopyOfWhichMostHasArrived()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        // The copy in Backups lacks one file, the one in Documents two whole folders. The restore
        // has to work with the first, so the refusal names just that one file.
        Files::remove(separate() + '/' + Files::list(separate()).first() + "/PluginData/data");
        PluginFolder::remove(documents() + "/Plugins");
        PluginFolder::remove(documents() + "/Resources");
        mark("new");
        const auto refusal = restore();
        QVERIFY2(refusal.endsWith("缺少：PluginData/data"), qPrintable(refusal));
        QCOMPARE(restore(Missing::LeftOut), "");
        QCOMPARE(marks().first(4), all("old").first(4));
    }

    void twoAtTheSameTimeStay_data()
    {
        QTest::addColumn<QStringList>("fromB");
        QTest::newRow("database of A") << QStringList { "Resources", "PluginData" };
        QTest::newRow("database of B") << QStringList { "Tevolta.db", "Plugins" };
        QTest::newRow("all of B") << QStringList { "Tevolta.db", "Resources", "Plugins",
            "PluginData" };
    }
    /// The sync program mixes the files of two backups that were made before it had brought either.
    void twoAtTheSameTimeStay()
    {
        RecordingNotifications notifications;
        startAnew();
        m_memories.clear();
        mark("both");
        QCOMPARE(backup(), "");
        const auto both = Files::list(separate()).first();
        const auto folderOfB = m_container.path("B");
        // The folder is copied after the backup that both have seen. A continues in the original
        // and B in the copy, as if neither had received the other's changes yet.
        Files::copy(container(), folderOfB);
        mark("A");
        QCOMPARE(backup(), "");
        const auto folderOfA = m_container.path("A");
        Files::move(container(), folderOfA);
        Files::move(folderOfB, container());
        switchTo("B");
        QCOMPARE(restore(), "");
        mark("B");
        QCOMPARE(backup(), "");

        const auto copyFromA = [&](const QString& folder, const QString& name) {
            Files::copy(
                folderOfA + '/' + folder + '/' + name, container() + '/' + folder + '/' + name);
        };
        // Brings both histories together: the backups of A join those of B, and the common one
        // goes, since both have replaced it.
        for (const auto& name : Files::list(folderOfA + "/Backups"))
            copyFromA("Backups", name);
        PluginFolder::discard(separate() + '/' + both);
        QFETCH(QStringList, fromB);
        // Documents becomes a mixture: what isn't listed in `fromB` is taken from A. The folders
        // in Backups have separate names, and so they stay whole.
        for (const auto& name : Files::list(documents())) {
            if (fromB.contains(name))
                continue;
            PluginFolder::remove(documents() + '/' + name);
            copyFromA("Documents", name);
        }
        PluginFolder::remove(folderOfA);

        QStringList restored;
        // A third computer, whose memory can't influence the result.
        switchTo("C");
        for (const auto& made : inBackground([this] { return m_storage.restorableBackups(); })) {
            QCOMPARE(restore(Missing::Refused, made.identity), "");
            restored.append(marks().first());
            QCOMPARE(marks(), all(restored.last()));
        }
        QCOMPARE(restored, QStringList({ "B", "A" }));
        switchTo("B");
        // Sync programs keep the second version of a file under such a name. The next backup
        // clears it out of Documents.
        Files::copy(documents() + "/Tevolta.db", documents() + "/Tevolta (conflict).db");
        QCOMPARE(backup(), "");
        QCOMPARE(present().size(), 2);
        QVERIFY(!Files::exists(documents() + "/Tevolta (conflict).db"));
        switchTo("A");
    }

    /// Its copy in `Documents` may have been mixed with that of a third computer.
    void othersBackupsGetTheirRest()
    {
        startAnew();
        m_memories.clear();
        mark("theirs");
        Files::createFile(AppPaths::pluginDataDirectory() + "/15:50", "theirs");
        QCOMPARE(backup(), "");
        Files::remove(AppPaths::pluginDataDirectory() + "/15:50");
        PluginFolder::discard(separate());
        BackupRecord record { "other", QDateTime::currentDateTime(),
            BackupRecord::itemsIn(documents(), { "Resources", "Plugins", "PluginData" }) };
        // In a backup the colon is replaced by a similar character that other systems accept. This
        // record has the real name as its key instead, and the file must still be found under
        // either.
        record.items.insert("PluginData/15:50", record.items.take("PluginData/15：50"));
        record.store(documents() + "/Tevolta.db");
        const auto theirs = present().first();
        Files::makeFolder(separate());
        Files::copy(documents(), separate() + '/' + theirs);
        const auto late = separate() + '/' + theirs + "/PluginData/data";
        const auto rest = Files::contents(late);
        Files::remove(late);
        // In Documents the missing file exists, but with the contents of a third computer. It must
        // not be used to complete the other's backup, although the name fits.
        for (const auto* name : { "/data", "/15：50" })
            Files::replaceContents(documents() + "/PluginData" + name, "third@");
        switchTo("B");
        mark("mine");
        QCOMPARE(backup(), "");
        for (const auto* name : { "/data", "/15：50" })
            QVERIFY(!Files::exists(container() + "/Earlier/" + theirs + "/PluginData" + name));
        // The real rest arrives later, when this computer has already made a backup. It has to be
        // joined to the right one, which is then complete.
        Files::createFile(late, rest);
        QCOMPARE(present().last(), theirs);
        mark("later");
        QCOMPARE(backup(), "");
        QCOMPARE(present().last(), theirs);
        QCOMPARE(restore(Missing::Refused, theirs), "");
        QCOMPARE(marks(), all("theirs"));
        switchTo("A");
    }

    void nobodyWaitsForLocksOfEditors()
    {
        startAnew();
        mark("old");
        const QStringList names { ".~lock.Letter.odt#", "~$Letter.docx", "Letter.md~", ".DS_Store",
            "._Letter.docx", "Letter.tmp", ".Letter.md.kate-swp" };
        for (const auto& name : names)
            Files::createFile(AppPaths::resourcesDirectory() + "/templates/" + name, name.toUtf8());
        QCOMPARE(backup(), "");
        // The locks vanish from both copies, as sync programs often leave them out. The restore
        // must neither wait for them nor call them missing.
        for (const auto& folder :
            { documents(), separate() + '/' + Files::list(separate()).first() })
            for (const auto& name : names)
                Files::remove(folder + "/Resources/templates/" + name);
        mark("new");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("old"));
    }

    /// Many sync programs bring no links, and some what lies behind them.
    void nobodyWaitsForLinks_data()
    {
        QTest::addColumn<QByteArray>("brought");
        QTest::newRow("nothing") << QByteArray();
        QTest::newRow("a copy") << QByteArray("data");
    }
    void nobodyWaitsForLinks()
    {
        QFETCH(const QByteArray, brought);
        startAnew();
        const auto data = AppPaths::pluginDataDirectory();
        Files::makeFolder(data + "/tool");
        const QString inner = "/tool/latest";
        const QString outer = "/tool/gone";
        // The first link stays within the plugin data, the second leads outside. The first has to
        // come back as a link even if the sync brought nothing or a plain file. The second isn't
        // made anew, and its folder is named in m_leftOutLinks.
        Files::makeLink(data + inner, "../data");
        Files::makeLink(data + outer, "/gone");
        mark("old");
        QCOMPARE(backup(), "");
        for (const auto& folder :
            { documents(), separate() + '/' + Files::list(separate()).first() }) {
            for (const auto& link : { inner, outer }) {
                Files::remove(folder + "/PluginData" + link);
                if (!brought.isEmpty())
                    Files::createFile(folder + "/PluginData" + link, brought);
            }
        }
        PluginFolder::discard(data + "/tool");
        mark("new");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("old"));
        QCOMPARE(Files::linkDestination(data + inner), "../data");
        QVERIFY(!Files::isTaken(data + outer));
        QCOMPARE(m_leftOutLinks, "PluginData/tool");
        PluginFolder::discard(data + "/tool");
    }

    void openDocumentsAreNotLockedAfterARestore()
    {
        startAnew();
        const auto templates = AppPaths::templatesDirectory() + '/';
        QStringList locks { ".~lock.Letter.odt#", "~$Letter.docx" };
        // "~Letter.odt" only resembles the names of locks. It is a document and has to come back,
        // while the real locks must not, since they would make the documents look as if they were
        // open.
        for (const auto& name : locks + QStringList { "~Letter.odt" })
            Files::writeContents(templates + name, "Anton");
        locks.append(".#Letter.txt");
        // Some editors use a link as a lock, with the user and computer as its text. It leads
        // nowhere, and so it has to be recognised by its name.
        Files::makeLink(templates + locks.last(), "anton@computer.12:34");
        // The same name in the plugins folder is kept. There a file may be covered by a signature,
        // which would no longer fit without it.
        const auto signedLock = AppPaths::pluginsDirectory() + "/.~lock.Table.ods#";
        Files::writeContents(signedLock, "Anton");
        QCOMPARE(backup(), "");
        mark("new");
        QCOMPARE(restore(), "");
        QVERIFY(Files::exists(templates + "~Letter.odt"));
        QVERIFY(Files::exists(signedLock));
        for (const auto& name : locks)
            QVERIFY2(!Files::isTaken(templates + name), qPrintable(name));
    }

    void namesComeBackAsTheyWere()
    {
        startAnew();
        mark("old");
        // As file names from a Mac are written. Sync programs make one character of each.
        const auto folder = QStringLiteral("/Bu\u0308ro");
        // The letter and its two dots are two characters here. In the composed form they are one,
        // so the names look alike and differ in their bytes.
        const auto file = QStringLiteral("/A\u0308rzte");
        const auto data = AppPaths::pluginDataDirectory();
        Files::makeFolder(data + folder);
        Files::createFile(data + folder + file, "precious");
        QCOMPARE(backup(), "");
        for (const auto& backup :
            { documents(), separate() + '/' + Files::list(separate()).first() }) {
            const auto place = backup + "/PluginData";
            // First the folder, then the file in it, as the second path already uses the new name
            // of the folder.
            Files::move(place + folder, place + composed(folder));
            Files::move(place + composed(folder) + file, place + composed(folder + file));
        }
        Files::remove(data + folder);
        mark("new");
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("old"));
        QCOMPARE(Files::contents(data + folder + file), "precious");
        // The restore takes the spelling from the record. Otherwise plugins would no longer find
        // files under the names that they have noted.
        QVERIFY(!Files::exists(data + composed(folder)));
    }

    /// As plugins call their files, and users the templates that they put into the folder.
    void everyCloudTakesTheNames()
    {
        startAnew();
        mark("old");
        const auto data = AppPaths::pluginDataDirectory();
        // The first two names differ only in characters that have to be replaced, so they must not
        // become the same in a backup. The last would be read as a list of rules by programs that
        // sync folders, and so it may not appear under its own name.
        const QStringList files { data + "/tool/at 15:50/15:50:01.json",
            data + "/tool/at 15:50/15*50*01.json", AppPaths::templatesDirectory() + "/Why?.txt",
            AppPaths::templatesDirectory() + "/.gitignore" };
        for (const auto& file : files) {
            Files::makeFolder(QFileInfo(file).path());
            Files::createFile(file, file.toUtf8());
        }
        const auto link = data + "/tool/at 15:50/to:day";
        Files::makeLink(link, m_container.path());
        // mkdirat refuses this name inside a new backup. The failure has to name the plugin's
        // folder, by which the user can find it.
        Files::makeFolder(data + "/tool/refused");
        QVERIFY(backup().endsWith("PluginData/tool"));
        Files::remove(data + "/tool/refused");
        QCOMPARE(backup(), "");
        QDirIterator entries(separate(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
        while (entries.hasNext()) {
            const auto name = QFileInfo(entries.next()).fileName();
            QVERIFY(!isNameForLinuxOnly(name));
            QVERIFY(name != ".gitignore");
        }
        // A sync program may bring more.
        const auto folder = QStringLiteral("/PluginData/tool/at 15：50/");
        // Added to both copies after the backup, and so not in the record. The restore has to
        // leave it out.
        Files::createFile(documents() + folder + "foreign", "");
        Files::createFile(separate() + '/' + present().first() + folder + "foreign", "");
        for (const auto& file : files)
            Files::remove(file);
        mark("new");
        QCOMPARE(restore(), "");
        QVERIFY(!Files::exists(data + "/tool/at 15:50/foreign"));
        QCOMPARE(Files::linkDestination(link), m_container.path());
        QCOMPARE(marks(), all("old"));
        for (const auto& file : files)
            QCOMPARE(Files::contents(file), file.toUtf8());
        PluginFolder::discard(data + "/tool");
        // The first two lay in the folder that was just discarded.
        for (const auto& file : files.mid(2))
            Files::remove(file);
    }

    void endlessListsAreNotFollowed()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        BackupRecord record { "other", QDateTime::currentDateTime(),
            BackupRecord::itemsIn(documents(), { "Resources", "Plugins", "PluginData" }) };
        // Folders that the record lists and nobody has ever made. Checking them must not take
        // long, and a partial restore must not make them here.
        for (int number = 0; number < 20'000; ++number)
            record.items.insert("PluginData/folder" + QString::number(number), {});
        record.store(documents() + "/Tevolta.db");
        mark("new");
        QVERIFY(restore().contains("缺少：PluginData/folder0"));
        QCOMPARE(marks(), all("new"));
        QCOMPARE(restore(Missing::LeftOut), "");
        QCOMPARE(marks(), all("old"));
        QVERIFY(!Files::exists(AppPaths::pluginDataDirectory() + "/folder0"));
    }

    /// Others can write in the cloud folder.
    void listsReachNothingOutside()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        // The link makes Resources/door/note in the record mean a file in the synced folder
        // itself. The entry "foreign/page" does the same through a second link.
        Files::makeLink(documents() + "/Resources/door", cloud());
        BackupRecord record { "other", QDateTime::currentDateTime(),
            BackupRecord::itemsIn(documents(), { "Resources", "Plugins", "PluginData" }) };
        record.items.insert("Resources/door/note", { "digest", 7 });
        Files::makeLink(documents() + "/foreign", cloud());
        record.items.insert("foreign", {});
        record.items.insert("foreign/page", { "digest", 7 });
        // Two dots have similar ones in a backup.
        Files::makeFolder(documents() + "/Resources/．./．./．.");
        for (const auto* folder : { "Resources/..", "Resources/../..", "Resources/../../.." })
            record.items.insert(folder, {});
        // Seen from Documents, the path goes into Resources, back to Documents, up to the
        // container and up to the synced folder, where `letter` lies. A restore or a clearing up
        // that followed it would reach that file.
        record.items.insert("Resources/../../../letter", { "digest", 7 });
        record.items.insert("Resources/../../../planted", { "digest", 7, false, "letter" });
        record.store(documents() + "/Tevolta.db");
        Files::remove(container() + "/.lock");
        // Opening the lock through this link would make a file called "planted" in the container
        // of the test, which is checked below.
        Files::makeLink(container() + "/.lock", m_container.path("planted"));

        restore(Missing::LeftOut);
        mark("new");
        const QStringList ownFiles { cloud() + "/letter", cloud() + "/note", cloud() + "/page" };
        // Made only now, after the restore, so the backup with its clearing up is what could
        // delete them.
        for (const auto& file : ownFiles)
            Files::createFile(file, "Dear");
        disk.hasForeignItems = true;
        const auto result = backup();
        disk.hasForeignItems = false;
        QCOMPARE(result, "");
        QVERIFY(!Files::isTaken(m_container.path("planted")));
        for (const auto& file : ownFiles) {
            QVERIFY2(Files::exists(file), qPrintable(file));
            Files::remove(file);
        }
        PluginFolder::discard(container());
    }

    void hugeFilesAreNotRead()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        // Reading it would take minutes; it has no blocks on the disk.
        const auto grow = [this](const QString& file) {
            // Two hundred times 1 GiB. The length alone is set, so the disk keeps no contents for
            // it. A size that differs from the record is enough to reject the file.
            return QFile::resize(documents() + '/' + file, qint64(200) << 30);
        };
        QVERIFY(grow("Resources/templates/template"));
        QElapsedTimer time;
        time.start();
        QCOMPARE(present().size(), 1);
        QVERIFY(restore().contains("缺少：新建文件的模板"));
        QVERIFY(grow("Tevolta.db"));
        QCOMPARE(present().size(), 0);
        QVERIFY(restore().contains("备份的数据库已损坏"));
        // Generous for looking at sizes, and far too short for reading even one of the files.
        QVERIFY(time.elapsed() < 10'000);
        PluginFolder::discard(container());
    }

    void replacedBackupsStayWhereNoneCanBeSetAside()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        makeEarlier(documents());
        // A file occupies the name of the folder for earlier backups, so none can be moved there.
        // The old backup has to stay where it can be restored instead of being deleted.
        Files::createFile(container() + "/Earlier", "not a folder");
        mark("new");
        for (int round = 0; round < 2; ++round)
            QCOMPARE(backup(), "");
        const auto old = inBackground([this] { return m_storage.restorableBackups(); }).last();
        QCOMPARE(restore(Missing::Refused, old.identity), "");
        QCOMPARE(marks(), all("old"));
        PluginFolder::discard(container());
    }

    void foreignItemsKeepNoBackupAway()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        Files::createFile(documents() + "/Resources/foreign", "");
        Files::makeFolder(documents() + "/foreign", 0700);
        Files::createFile(documents() + "/foreign/letter", "Dear");
        Files::makeFolder(documents() + "/foreign/closed");
        disk.hasForeignItems = true;
        // Three backups with a folder inside the foreign one closed, then three with the foreign
        // one itself closed. None may fail, and the letter must not be touched, though the folder
        // around it is exchanged each time.
        disk.closedFolders = "/foreign/closed";
        QStringList failures;
        for (int round = 0; round < 3; ++round)
            failures.append(backup());
        const auto letter = Files::contents(documents() + "/foreign/letter");
        disk.closedFolders = "/foreign";
        for (int round = 0; round < 3; ++round)
            failures.append(backup());
        disk.closedFolders = nullptr;
        disk.hasForeignItems = false;
        QCOMPARE(failures, QStringList(6, ""));
        QCOMPARE(letter, "Dear");
    }

    void severalUsersMayShareTheFolder()
    {
        startAnew();
        Files::makeFolder(container());
        Files::setPermissions(container(), 0777);
        mark("theirs");
        QCOMPARE(backup(), "");
        // The list of backups takes over the permissions of the shared folder, so that other
        // accounts can put theirs there. The backup itself is open only to its owner.
        QCOMPARE(Files::requiredAttributes(separate()).permissions, 0777);
        QCOMPARE(Files::requiredAttributes(documents()).permissions, 0700);
        // The one that gives way is private.
        const auto replaced = ("/.exchange-" + BackupMaker::own().origin).toUtf8();
        mark("mine");
        disk.closedFolders = replaced.constData();
        const auto failure = backup();
        disk.closedFolders = nullptr;
        QCOMPARE(failure, "");
        QVERIFY(!Files::isTaken(container() + replaced));
        const auto ofThisUser = container() + "/.old-other";
        Files::makeFolder(ofThisUser);
        QCOMPARE(backup(), "");
        QVERIFY(!Files::isTaken(ofThisUser));
        // Nobody can replace there what others have made.
        Files::setPermissions(container(), 01777);
        const auto theirs = present();
        mark("mine");
        disk.isOfOtherUser = true;
        const QStringList failures { backup(), backup() };
        disk.isOfOtherUser = false;
        mark("other");
        QCOMPARE(failures, QStringList(2, ""));
        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("mine"));
        // On another computer the account may have another name.
        const auto mine = LastBackup::stored().identity;
        const auto elsewhere = container() + "-elsewhere";
        // The backup of the other account lies beside the container, with the account's name after
        // a dash. Under another ending it has to be found as well.
        Files::move(container() + '-' + BackupMaker::own().account, elsewhere);
        QCOMPARE(present(), QStringList(mine) + theirs);
        mark("other");
        QCOMPARE(restore(Missing::Refused, mine), "");
        QCOMPARE(marks(), all("mine"));
        // There only this part may be synchronised.
        Files::move(container(), container() + ".away");
        // Without the container, the backup goes into the account's own part and must not bring
        // the shared folder back.
        mark("later");
        QCOMPARE(backup(), "");
        QVERIFY(!Files::isTaken(container()));
        Files::move(container() + ".away", container());
        PluginFolder::discard(elsewhere);
        QCOMPARE(present(), theirs);
        // On a disk that other computers use, the account of this name may have another number.
        if (geteuid() == 0) {
            // The folder has the name of this account but belongs to user 1, and it is closed to
            // others. The backup has to find another place, and root's powers aren't to hide the
            // problem.
            const auto ofOther = container() + '-' + BackupMaker::own().account;
            Files::makeFolder(ofOther);
            Files::setPermissions(ofOther, 01700);
            QCOMPARE(chown(qUtf8Printable(ofOther), 1, 1), 0);
            QCOMPARE(backup(), "");
            QVERIFY(Files::isTaken(separate() + '/' + LastBackup::stored().identity));
            PluginFolder::discard(ofOther);
        }
        startAnew();
    }

    void linksAreNotFollowed_data()
    {
        QTest::addColumn<QString>("link");
        for (const char* link : { "Documents", "Backups", "Earlier", "Documents/PluginData" })
            QTest::newRow(link) << link;
    }
    void linksAreNotFollowed()
    {
        QFETCH(QString, link);
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        makeEarlier(documents());
        const auto home = m_container.path("home");
        // The target is laid out so that "project" looks like a backup among others. Clearing up
        // that went through the link would find it and take the letter with it.
        const auto letter = home + "/project/Resources/letter";
        Files::makeFolder(home + "/project/Resources");
        Files::replaceContents(letter, "private");
        PluginFolder::discard(container() + '/' + link);
        Files::makeLink(container() + '/' + link, home);

        // It may succeed or be refused, depending on which folder is the link. Only the user's
        // file and the state after the next backup count.
        restore();
        QCOMPARE(backup(), "");
        QCOMPARE(Files::contents(letter), "private");
        QVERIFY(!Files::exists(documents() + "/project"));
        QVERIFY(!Files::exists(documents() + "/PluginData/project"));
        PluginFolder::discard(container());
    }

    void passwordsStayOnThisComputer()
    {
        startAnew();
        PluginSource source;
        // The type "secure" marks the value under "pin" as a password.
        const auto field = Value::dictionary({ { "type", "secure" }, { "key", "pin" } });
        source.set("settings", Value::dictionary({ { "fields", Value::list({ field }) } }));
        source.sign();
        inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        // As an earlier version has left it.
        Files::replaceContents(
            AppPaths::pluginDataDirectory(pluginId) + "/settings.json", R"({"pin": "secret"})");
        QCOMPARE(backup(), "");
        // The password is still in the settings file here, and the copy in the cloud has to be
        // without it. After the restore, the value of this computer is still there.
        QCOMPARE(Files::contents(documents() + "/PluginData/" + pluginId + "/settings.json"), "{}");
        QCOMPARE(restore(), "");
        QCOMPARE(PluginSettings(pluginId).value("pin"), Value("secret"));
        inBackground([] { PluginManager::shared().uninstallPlugin(pluginId); });
    }

    void linksToOutsideStayOut_data()
    {
        QTest::addColumn<bool>("hasRecord");
        QTest::newRow("with a record") << true;
        QTest::newRow("of an earlier version") << false;
    }
    void linksToOutsideStayOut()
    {
        QFETCH(bool, hasRecord);
        startAnew();
        const PluginSource workingCopy;
        const auto plugin = AppPaths::pluginsDirectory() + '/' + pluginId;
        Files::makeLink(plugin, workingCopy.folder());
        inBackground([] { PluginManager::shared().syncWithFilesystem(); });
        mark("old");
        const auto letter = m_container.path("letter");
        Files::createFile(letter, "private", 0600);
        const auto data = AppPaths::pluginDataDirectory();
        const auto folder = data + "/tool";
        Files::makeFolder(folder + "/2");
        Files::createFile(folder + "/2/file", "2");
        // Four links that lead out of what is backed up: to a private file, to the program's own
        // database, to the synced folder and to the plugin's working copy. The way of the second
        // begins in PluginData/tool, and so it ends at the container.
        const QStringList foreign { folder + "/settings.json", folder + "/menus",
            AppPaths::iconsDirectory() + "/folder", plugin };
        Files::makeLink(foreign[0], letter);
        Files::makeLink(foreign[1], "../../Tevolta.db");
        Files::makeLink(foreign[2], cloud());
        // Plugins may name their files by the whole path.
        Files::makeLink(folder + "/present", folder + "/2");
        Files::makeLink(folder + "/known", letter);
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        if (hasRecord) {
            BackupRecord record { "other", QDateTime::currentDateTime(),
                BackupRecord::itemsIn(documents(), { "Resources", "Plugins", "PluginData" }) };
            // Claims each file to be executable, links included. Setting that permission through
            // the link "known" would change the private letter, whose 0600 is checked below.
            for (auto& item : record.items)
                item.isExecutable = !item.isFolder();
            record.store(documents() + "/Tevolta.db");
        } else {
            makeEarlier(documents());
        }
        for (const auto& link : foreign + QStringList { folder + "/present" })
            Files::remove(link);
        mark("new");

        QCOMPARE(restore(), "");
        QCOMPARE(marks(), all("old"));
        // Each link is named by the folder two levels deep that holds it, so the two in the plugin
        // data appear once.
        QCOMPARE(m_leftOutLinks, "Resources/icons、Plugins/com.example.tool、PluginData/tool");
        for (const auto& link : foreign)
            QVERIFY2(!QFileInfo(link).isSymLink(), qPrintable(link));
        // Its items and data wait for it.
        QVERIFY(PluginManager::shared().getPlugin(pluginId));
        QCOMPARE(Files::requiredAttributes(letter).permissions & 0777, 0600);
        QCOMPARE(Files::contents(folder + "/present/file"), "2");
        QCOMPARE(Files::linkDestination(folder + "/known"), letter);
        inBackground([] { PluginManager::shared().uninstallPlugin(pluginId); });
        Files::remove(folder);
        Files::remove(letter);
    }

    void endlessDatabasesAreNotFollowed_data()
    {
        // The recursive part adds a row for each row it has and never ends. The LEFT JOIN gives
        // rows even when the other table is empty.
        QTest::addColumn<QString>("changes");
        const QString endless = "WITH RECURSIVE rows(x) AS (SELECT 1 UNION ALL SELECT x FROM rows) "
                                "SELECT other.* FROM rows LEFT JOIN other; ";
        for (const QString table : { "plugins", "menu_templates" })
            QTest::newRow(qPrintable(table)) << "ALTER TABLE " + table
                    + " RENAME TO other; CREATE VIEW " + table + " AS " + endless;
        QTest::newRow("trigger") << "CREATE TABLE other (x); CREATE VIEW endless AS " + endless
                + "DELETE FROM schema_migrations; CREATE TRIGGER waits AFTER INSERT "
                  "ON schema_migrations BEGIN SELECT count(*) FROM endless; END";
    }
    void endlessDatabasesAreNotFollowed()
    {
        QFETCH(QString, changes);
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        PluginFolder::discard(separate());
        makeEarlier(documents());
        {
            SQLite::Database database(
                (documents() + "/Tevolta.db").toStdString(), SQLite::OPEN_READWRITE);
            database.exec(changes.toStdString());
        }
        QCOMPARE(present().size(), 1);
        // Success and refusal are both acceptable, as long as the restore comes to an end.
        QVERIFY(restore() != "never ended");
    }

    void waitsForNoHaltedComputer()
    {
        startAnew();
        mark("old");
        QCOMPARE(backup(), "");
        // Held until the end of the test, as by a computer that was halted during a backup. The
        // lock is meant to keep two apart, but it must not prevent backups for good.
        const FileLock halted(container() + "/.lock");
        QCOMPARE(backup(), "");
    }

    void staysWhenItArrivesAtTheLastMoment()
    {
        startAnew();
        mark("other");
        QCOMPARE(backup(), "");
        const auto others = m_container.path("others");
        Files::move(separate(), others);
        startAnew();
        mark("own");
        QCOMPARE(backup(), "");
        // Just before the folders change places, the backup of another computer arrives. It wasn't
        // there when this one looked at the list, and so it must neither be replaced nor cleared
        // away.
        disk.beforeExchange = [&] {
            const auto name = Files::list(others).first();
            Files::copy(others + '/' + name, separate() + '/' + name);
        };
        QCOMPARE(backup(), "");
        QCOMPARE(restore(Missing::Refused, Files::list(others).first()), "");
        QCOMPARE(marks(), all("other"));
    }
};

// Makes the application object and runs the test slots. As the class is declared in a source file,
// its generated meta-object code has to be included after it.
QTEST_MAIN(CloudStorageTest)
#include "CloudStorageTest.moc"
