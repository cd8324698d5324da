#include "Core/Data/AppDatabase.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Clock.h"
#include "Tests/Support/PluginSource.h"

#include <csignal>
#include <fcntl.h>
#include <QDirIterator>
#include <QTemporaryDir>
#include <QTest>
#include <SQLiteCpp/SQLiteCpp.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

const QString toolId = "com.example.tool";

using Work = std::function<void(PluginManager&)>;

/// Does something to plugins in a process of its own: a new start each time.
pid_t start(
    const Work& work, const std::function<void()>& ready = [] {})
{
    const auto process = fork();
    if (process != 0)
        return process;
    try {
        LuaPluginManager host;
        PluginManager plugins(AppDatabase::shared(), host, PluginSignatureVerifier::shared(),
            PluginStoreService::shared(), Clock::system());
        ready();
        work(plugins);
        _exit(0);
    } catch (const std::exception& error) {
        qCritical("%s", qPrintable(errorText(error)));
        _exit(1);
    }
}

using Counts = bool (*)(const __ptrace_syscall_info& call);

/// What a copy writes is in nobody's way before it gets its name.
bool changesNames(const __ptrace_syscall_info& call)
{
    switch (call.entry.nr) {
#ifdef SYS_open
    case SYS_rename:
    case SYS_unlink:
    case SYS_rmdir:
    case SYS_mkdir:
#endif
    case SYS_renameat2:
    case SYS_unlinkat:
    case SYS_mkdirat: return true;
    default: return false;
    }
}

bool changesFiles(const __ptrace_syscall_info& call)
{
    switch (call.entry.nr) {
    case SYS_openat: return call.entry.args[2] & O_CREAT;
#ifdef SYS_open
    case SYS_open: return call.entry.args[1] & O_CREAT;
    case SYS_rename:
    case SYS_unlink:
    case SYS_rmdir:
    case SYS_mkdir:
#endif
    case SYS_renameat2:
    case SYS_unlinkat:
    case SYS_mkdirat:
    case SYS_symlinkat:
    case SYS_pwrite64:
    case SYS_ftruncate:
    case SYS_fdatasync:
    case SYS_fchmod:
    case SYS_copy_file_range: return true;
    default: return false;
    }
}

/// Lets the work run as far as this one of the calls that count. False when it ends before.
bool runAndKill(const Work& work, Counts counts, int lastCall)
{
    const auto process = start(work, [] {
        ptrace(PTRACE_TRACEME, 0, 0, 0);
        raise(SIGSTOP);
    });
    int status = 0;
    waitpid(process, &status, 0);
    ptrace(PTRACE_SETOPTIONS, process, 0,
        PTRACE_O_TRACESYSGOOD | PTRACE_O_TRACECLONE | PTRACE_O_EXITKILL);
    ptrace(PTRACE_SYSCALL, process, 0, 0);
    int calls = 0;
    for (pid_t thread = 0; (thread = waitpid(-1, &status, __WALL)) > 0;) {
        if (!WIFSTOPPED(status)) {
            if (thread == process)
                return false;
            continue;
        }
        __ptrace_syscall_info call {};
        const bool isCall = WSTOPSIG(status) == (SIGTRAP | 0x80);
        if (isCall)
            ptrace(PTRACE_GET_SYSCALL_INFO, thread, sizeof(call), &call);
        if (call.op == PTRACE_SYSCALL_INFO_ENTRY && counts(call) && ++calls == lastCall) {
            kill(process, SIGKILL);
            while (waitpid(-1, &status, __WALL) > 0) { }
            return true;
        }
        const bool isOwnSignal
            = !isCall && WSTOPSIG(status) != SIGTRAP && WSTOPSIG(status) != SIGSTOP;
        ptrace(PTRACE_SYSCALL, thread, 0, isOwnSignal ? WSTOPSIG(status) : 0);
    }
    return false;
}

void run(const Work& work)
{
    int status = 0;
    waitpid(start(work), &status, 0);
    QCOMPARE(status, 0);
}

}

/// Plugins are whole or not there after a change that was killed, wherever that was.
class InterruptedChangesTest : public QObject {
    Q_OBJECT

    QTemporaryDir m_folder;
    PluginSource m_source;
    PluginSource m_newer;

    QString container() const { return m_folder.filePath("container"); }
    QString before() const { return m_folder.filePath("before"); }
    static void remove(const QString& folder)
    {
        if (Files::exists(folder))
            Files::remove(folder);
    }

    /// All that a person notices of plugins after the next start.
    QString stateAfterStart() const
    {
        const auto file = m_folder.filePath("state");
        run([&](PluginManager& plugins) {
            ConfigurationReplacement::settleInterrupted();
            plugins.syncWithFilesystem();
            QStringList state;
            AppDatabase::shared().read([&](SQLite::Database& database) {
                for (const auto* query : { "SELECT id, version, enabled FROM plugins",
                         "SELECT title FROM menu_templates WHERE plugin_id IS NOT NULL ORDER BY 1",
                         "SELECT title, enabled, parent_menu_id IS NULL, template_id IN"
                         " (SELECT id FROM menu_templates) FROM menu_items"
                         " WHERE plugin_id IS NOT NULL ORDER BY 1" }) {
                    SQLite::Statement row(database, query);
                    while (row.executeStep()) {
                        for (int column = 0; column < row.getColumnCount(); ++column)
                            state.append(QString::fromStdString(row.getColumn(column).getString()));
                    }
                    state.append("|");
                }
            });
            for (const QString folder : { "Plugins", "PluginData", "Resources" }) {
                QDirIterator files(container() + '/' + folder,
                    QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot,
                    QDirIterator::Subdirectories);
                QStringList names;
                while (files.hasNext())
                    names.append(files.next().mid(container().size()));
                names.sort();
                state += names;
            }
            if (plugins.getPlugin(toolId))
                state.append(Files::contents(container() + "/Plugins/" + toolId + "/plugin.json"));
            Files::replaceContents(file, state.join(' ').toUtf8());
        });
        return Files::contents(file);
    }

private Q_SLOTS:
    void initTestCase()
    {
        qputenv("TEVOLTA_CONTAINER", container().toLocal8Bit());
        // Nobody else is to hear of the changes.
        qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
        Files::makeFolder(m_newer.folder() + "/more");
        m_newer.write("more/data", "new");
        m_newer.set("version", "2.0.0");
    }

    void cleanup()
    {
        remove(container());
        remove(before());
    }

    void isWholeOrNotThere_data()
    {
        QTest::addColumn<bool>("isInstalled");
        QTest::addColumn<Work>("change");
        QTest::addColumn<Counts>("counts");

        QTest::newRow("installation")
            << false << Work([&](auto& plugins) { plugins.installPlugin(m_source.folder()); })
            << &changesFiles;
        QTest::newRow("update") << true << Work([&](auto& plugins) {
            plugins.updatePlugin(toolId, m_newer.folder());
        }) << &changesFiles;
        QTest::newRow("repair") << true << Work([](auto& plugins) {
            plugins.repairPluginMenuTemplates(toolId);
        }) << &changesFiles;
        QTest::newRow("removal") << true
                                 << Work([](auto& plugins) { plugins.uninstallPlugin(toolId); })
                                 << &changesFiles;
        // The backup holds an empty folder for each, and menus without the plugin.
        QTest::newRow("restored backup") << true << Work([](auto&) {
            ConfigurationReplacement replacement;
            const auto incoming = ConfigurationReplacement::incomingFolder();
            for (const auto* name : { "/Plugins", "/PluginData", "/Resources" })
                Files::makeFolder(incoming + name);
            Files::createFile(incoming + "/Resources/restored", "");
            AppDatabase::createSeed(incoming + "/Tevolta.db");
            replacement.check();
            replacement.run();
        }) << &changesNames;
    }

    void isWholeOrNotThere()
    {
        QFETCH(bool, isInstalled);
        QFETCH(Work, change);
        QFETCH(Counts, counts);
        run([&](PluginManager& plugins) {
            if (!isInstalled)
                return;
            plugins.installPlugin(m_source.folder());
            Files::makeFolder(container() + "/PluginData/" + toolId);
            Files::createFile(container() + "/PluginData/" + toolId + "/data", "kept");
        });
        Files::move(container(), before());
        const auto reset = [&] {
            remove(container());
            Files::copy(before(), container());
        };

        reset();
        const auto unchanged = stateAfterStart();
        reset();
        run(change);
        const auto changed = stateAfterStart();
        QVERIFY(changed != unchanged);

        int lastCall = 1;
        for (reset(); runAndKill(change, counts, lastCall); reset(), ++lastCall) {
            const auto state = stateAfterStart();
            if (state != changed && state != unchanged)
                QFAIL(qPrintable(QString("After call %1: %2").arg(lastCall).arg(state)));
        }
        QVERIFY(lastCall > 10);
    }
};

QTEST_GUILESS_MAIN(InterruptedChangesTest)
#include "InterruptedChangesTest.moc"
