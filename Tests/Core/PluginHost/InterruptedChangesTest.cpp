/*
 * Halts a change of plugins at many points and checks that a new start then finds them either as
 * before or as after the change. The work runs in forked processes, so that each opens the
 * database anew and ends without tidying up. isWholeOrNotThere() first records the two allowed
 * states, then lets HaltedProcess run the change and judge each halt by isWhole(). The data move
 * between three folders: before() holds the master, container() the one in use and halted() the
 * one set aside during a check.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Clock.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Tests/Support/HaltedProcess.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/StoredRows.h"

#include <QDirIterator>
#include <QTemporaryDir>
#include <QTest>
#include <SQLiteCpp/SQLiteCpp.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

const QString toolId = "com.example.tool";

using Work = std::function<void(PluginManager&)>;

/// What a new start of the program does to plugins. Ends the process as the program does, whose
/// queues may still be at work.
void endWith(
    const Work& work, const std::function<void()>& begin = [] {})
{
    LuaPluginManager host;
    PluginManager plugins(AppDatabase::shared(), host, PluginSignatureVerifier::shared(),
        PluginStoreService::shared(), Clock::system());
    // Comes after the managers are made, so a caller can tell their start from the work.
    begin();
    work(plugins);
    _exit(0);
}

/// In a process of its own.
void run(const Work& work)
{
    const auto process = fork();
    if (process == 0) {
        // endWith() leaves the process itself when the work succeeds, so the lines below are
        // reached only after an error.
        const auto outcome = Outcome<void>::of([&] { endWith(work); });
        qCritical("%s", qPrintable(outcome.errorText()));
        _exit(1);
    }
    int status = 0;
    waitpid(process, &status, 0);
    // The raw status is 0 only after an exit with 0; an exit with 1 and a death by signal both
    // differ.
    QCOMPARE(status, 0);
}

}

/// Plugins are whole or not there after a change that was killed, wherever that was.
class InterruptedChangesTest : public QObject {
    Q_OBJECT

    /// In memory: hundreds of databases would wait for the disk.
    QTemporaryDir m_folder { "/dev/shm/XXXXXX" };
    PluginSource m_source;
    PluginSource m_newer;

    QString container() const { return m_folder.filePath("container"); }
    QString before() const { return m_folder.filePath("before"); }
    QString halted() const { return m_folder.filePath("halted"); }
    static void remove(const QString& folder)
    {
        if (Files::exists(folder))
            Files::remove(folder);
    }

    /// All that a person notices of plugins after the next start.
    QString stateAfterStart() const
    {
        // A forked process can't hand a string back, so the state goes through a file, which lies
        // outside the container.
        const auto file = m_folder.filePath("state");
        run([&](PluginManager& plugins) {
            ConfigurationReplacement::settleInterrupted();
            plugins.syncWithFilesystem();
            QStringList state;
            // For menus the text holds titles and yes-or-no columns instead of ids, so it stays
            // the same if only ids differ, while an item whose template is gone still shows up as
            // 0.
            for (const auto* query : { "SELECT id, version, enabled FROM plugins",
                     "SELECT title FROM menu_templates WHERE plugin_id IS NOT NULL ORDER BY 1",
                     "SELECT title, enabled, parent_menu_id IS NULL, template_id IN"
                     " (SELECT id FROM menu_templates) FROM menu_items"
                     " WHERE plugin_id IS NOT NULL ORDER BY 1" })
                state += storedRows(query) + QStringList("|");
            for (const QString folder : { "Plugins", "PluginData", "Resources" }) {
                // Hidden files count too, so leftovers of a halted change are seen. The iterator
                // promises no order, hence the sort below.
                QDirIterator files(container() + '/' + folder,
                    QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot,
                    QDirIterator::Subdirectories);
                QStringList names;
                while (files.hasNext())
                    names.append(files.next().mid(container().size()));
                names.sort();
                state += names;
            }
            // Names alone wouldn't tell an old plugin.json from a new one.
            if (plugins.getPlugin(toolId))
                state.append(Files::contents(container() + "/Plugins/" + toolId + "/plugin.json"));
            Files::replaceContents(file, state.join(' ').toUtf8());
        });
        return Files::contents(file);
    }

private Q_SLOTS:
    void initTestCase()
    {
        // Set before the first fork, as the processes inherit it.
        qputenv("TEVOLTA_CONTAINER", container().toLocal8Bit());
        // Nobody else is to hear of the changes.
        qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
        Files::makeFolder(m_newer.folder() + "/more");
        // With a file of its own, the newer version shows in the list of names and not just by its
        // number.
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
        QTest::addColumn<HaltedProcess::Counts>("counts");

        QTest::newRow("installation")
            << false << Work([&](auto& plugins) { plugins.installPlugin(m_source.folder()); })
            << &HaltedProcess::changesFiles;
        QTest::newRow("update") << true << Work([&](auto& plugins) {
            plugins.updatePlugin(toolId, m_newer.folder());
        }) << &HaltedProcess::changesFiles;
        QTest::newRow("repair") << true << Work([](auto& plugins) {
            plugins.repairPluginMenuTemplates(toolId);
        }) << &HaltedProcess::changesFiles;
        QTest::newRow("removal") << true
                                 << Work([](auto& plugins) { plugins.uninstallPlugin(toolId); })
                                 << &HaltedProcess::changesFiles;
        // The backup holds an empty folder for each, and menus without the plugin.
        QTest::newRow("restored backup") << true << Work([](auto&) {
            ConfigurationReplacement replacement;
            const auto incoming = ConfigurationReplacement::incomingFolder();
            for (const auto* name : { "/Plugins", "/PluginData", "/Resources" })
                Files::makeFolder(incoming + name);
            // This name appears in the state and so tells whether the folders of the backup have
            // arrived.
            Files::createFile(incoming + "/Resources/restored", "");
            AppDatabase::createSeed(incoming + "/Tevolta.db");
            replacement.prepare(LastBackup());
            replacement.run();
        }) << &HaltedProcess::changesNames;
    }

    void isWholeOrNotThere()
    {
        QFETCH(bool, isInstalled);
        QFETCH(Work, change);
        QFETCH(HaltedProcess::Counts, counts);
        // Runs even when nothing is to be installed, since the start of the managers makes the
        // container that is moved next.
        run([&](PluginManager& plugins) {
            if (!isInstalled)
                return;
            plugins.installPlugin(m_source.folder());
            Files::makeFolder(container() + "/PluginData/" + toolId);
            Files::createFile(container() + "/PluginData/" + toolId + "/data", "kept");
        });
        Files::move(container(), before());
        // A start may change what it finds, so each measurement gets a fresh copy and before()
        // stays untouched.
        const auto reset = [&] {
            remove(container());
            Files::copy(before(), container());
        };

        reset();
        const auto unchanged = stateAfterStart();
        reset();
        run(change);
        const auto changed = stateAfterStart();
        // If both were alike, the comparison at the halts would prove nothing.
        QVERIFY(changed != unchanged);

        // Each time a copy shows the state, and the change itself goes on.
        int halts = 0;
        const auto isWhole = [&] {
            ++halts;
            // The halted process goes on in the original, so that one is set aside and moved back
            // afterwards, which keeps the files it has open. The new start gets a copy, which it
            // may repair or change.
            Files::move(container(), halted());
            Files::copy(halted(), container());
            const auto state = stateAfterStart();
            remove(container());
            Files::move(halted(), container());
            if (state != changed && state != unchanged)
                QTest::qFail(
                    qPrintable(QString("Halt %1: %2").arg(halts).arg(state)), __FILE__, __LINE__);
            // Also covers a failed comparison in run(), which returns from run() alone.
            return !QTest::currentTestFailed();
        };
        reset();
        QVERIFY(HaltedProcess::run(
            [&](const auto& begin) { endWith(change, begin); }, counts, isWhole));
        // Guards against a test that passes because the change was hardly ever halted.
        QVERIFY(halts > 10);
    }
};

QTEST_GUILESS_MAIN(InterruptedChangesTest)
#include "InterruptedChangesTest.moc"
