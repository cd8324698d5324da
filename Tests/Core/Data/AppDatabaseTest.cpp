/*
 * Exercises AppDatabase on real SQLite files: creation, migrations, renewed scripts, damage,
 * failing and full disks, snapshots and replacement under other processes. Many tests turn a
 * current database into an older or broken one with raw SQL, open it through AppDatabase and ask
 * for the outcome with answer(). main() also plays an opener, a writer or a listener, which
 * OtherProcess starts from the same executable, so that locks, kills and the log are shared
 * between real processes. The flag for a failing disk and the handler for failed openings belong
 * to the whole process, so tests that set them reset them.
 */
#include "Core/Data/AppDatabase.h"

#include "Core/Data/FactoryTemplates.h"
#include "Core/Data/PreferencesManager.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/LostFiles.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <iostream>
#include <QProcess>
#include <QScopeGuard>
#include <QTest>
#include <sqlite3.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

std::atomic isDiskFailing = false;

}

// In place of the system's own. A failing disk gives the beginning of a file alone.
extern "C" ssize_t pread64(int file, void* bytes, size_t count, off64_t place)
{
    // Offset 0 is still read, so SQLite finds a valid header and takes the file for a database; a
    // read at 4096 or later fails. If the header failed as well, the test would not reach the
    // pages behind it.
    constexpr off64_t pageSize = 4096;
    if (!isDiskFailing || place < pageSize)
        return syscall(SYS_pread64, file, bytes, count, place);
    // With EIO SQLite reports an I/O error. A short read without an error would look like a file
    // that is cut off.
    errno = EIO;
    return -1;
}

namespace {

QString seed() { return Bundle::main().resource("Tevolta.db").value(); }

// Taken from the code's own list, so that the expected counts follow when a template is added.
QString templateCount() { return QString::number(factoryTemplates().size()); }

/// Btrfs and some shares have none.
constexpr auto noLog = "On this disk databases have no log";

// The same answer for each template, so that the outcome does not depend on the machine that runs
// the tests.
bool nothingInstalled(const MenuTemplate&) { return false; }

/// The first column of the first row, as text.
QString answer(AppDatabase& database, const char* sql)
{
    return database.read([&](SQLite::Database& connection) {
        auto row = Sql::statement(connection, sql);
        return row.executeStep() ? Sql::value<QString>(row, 0) : QString("no row");
    });
}

// Gives domain, code and text in one string, such as "Test 7 Stop", so that one comparison checks
// all three. Only AppError is caught; another exception goes on and fails the test.
QString codeAndText(const std::function<void()>& work)
{
    try {
        work();
        return "no failure";
    } catch (const AppError& error) {
        return error.domain() + ' ' + QString::number(error.code()) + ' ' + error.text();
    }
}

/// Another process of the application: this program, started with the name of a role.
class OtherProcess {
public:
    explicit OtherProcess(const QStringList& arguments)
    {
        // Messages of the other process go to the error output of the tests, and its standard
        // output carries nothing but the lines that nextLine() expects.
        m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        m_process.start(QCoreApplication::applicationFilePath(), arguments);
    }
    // The writer runs without end, so a test that returns early at a failed check must still stop
    // it.
    ~OtherProcess() { kill(); }

    /// The next line that it says, empty at its end.
    QString nextLine()
    {
        // Output can arrive in pieces, so it waits until a whole line is there. The wait also ends
        // when the process has gone or patience runs out; what is left is then read, and after
        // that the line is empty.
        while (!m_process.canReadLine() && m_process.waitForReadyRead(patience)) { }
        return QString::fromUtf8(m_process.readLine()).trimmed();
    }
    /// Makes it do something, and answers what it says.
    QString ask(const QString& request)
    {
        m_process.write(request.toUtf8() + '\n');
        return nextLine();
    }
    void kill()
    {
        m_process.kill();
        // Waits until the process has really gone, so that it holds no lock on the database
        // afterwards. Lines that it wrote before can still be read with nextLine().
        m_process.waitForFinished(patience);
    }

private:
    QProcess m_process;
};

int say(const QString& text)
{
    std::puts(qUtf8Printable(text));
    // Into a pipe, puts() is buffered. Without the flush the reader would wait for the line, and a
    // kill would lose it.
    std::fflush(stdout);
    return 0;
}

/// Opens the database and tells how many factory rows it finds.
int playOpener(const QString& file)
{
    // Says three numbers: templates, items at the top level, and different pairs of title and
    // location among these. If two processes had both filled a menu of 5 groups, the last two
    // would be 10 and 5 instead of 5 and 5.
    AppDatabase database(file, seed(), nothingInstalled);
    return say(answer(database,
        "SELECT (SELECT count(*) FROM menu_templates) || ' ' || count(*) || ' ' || "
        "count(DISTINCT title || menu_location) FROM menu_items WHERE parent_menu_id IS NULL"));
}

/// Tells each number once it is saved.
int playWriter(const QString& file)
{
    AppDatabase database(file, seed(), nothingInstalled);
    // Goes on behind the rows of earlier writers: with 12 rows numbered 1 to 12 it begins at 13,
    // so no key comes twice. The loop has no end; the test kills the process.
    for (int number = answer(database, "SELECT count(*) FROM preferences").toInt() + 1;; ++number) {
        database.write([&](SQLite::Database& connection) {
            Sql::execute(connection, "INSERT INTO preferences VALUES (?, ?)", number, number);
        });
        // Said only after write() has returned, so a number that the test has read stands for a
        // row that must survive a kill.
        say(QString::number(number));
    }
}

/// Keeps the database open and runs the queries that it is sent.
int playListener(const QString& file)
{
    AppDatabase database(file, seed(), nothingInstalled);
    say("ready");
    std::string query;
    // One query a line, and one line as the answer, until the input ends. The same AppDatabase
    // serves them all, so the tests can see how a program that is already running takes a change
    // of the file.
    while (std::getline(std::cin, query))
        say(database.write([&](SQLite::Database& connection) {
            SQLite::Statement statement(connection, query);
            return statement.executeStep() ? Sql::value<QString>(statement, 0) : QString("done");
        }));
    return 0;
}

}

class AppDatabaseTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void missingFile_data()
    {
        QTest::addColumn<QString>("seedFile");
        // With the seed and without it, the same columns, templates and version must come out.
        QTest::newRow("with the seed") << seed();
        QTest::newRow("without") << QString();
    }
    void missingFile()
    {
        QFETCH(QString, seedFile);
        TestContainer container;
        const auto file = container.path("Tevolta.db");
        // The log of an earlier database, whose pages must not get into the new one.
        {
            AppDatabase earlier(file, seedFile, nothingInstalled);
            PreferencesManager(earlier).setString("earlier", "yes");
            if (!Files::exists(file + "-wal"))
                QSKIP(noLog);
            // Copied while the database is open, since closing it empties the log.
            Files::copy(file + "-wal", container.path("log"));
        }
        Files::remove(file);
        Files::remove(file + "-wal");
        // SQLite plays a log that lies beside a database back into it. This one has valid pages of
        // the earlier database, with the preference that must not turn up below.
        Files::move(container.path("log"), file + "-wal");

        AppDatabase database(file, seedFile, nothingInstalled);
        QCOMPARE(answer(database, "SELECT count(*) FROM preferences WHERE key = 'earlier'"), "0");
        QCOMPARE(answer(database, "PRAGMA integrity_check"), "ok");
        // The numbers of columns are fixed here and in oldFile(), so a migration that adds a
        // column to one of these tables has to change them in both places.
        QCOMPARE(answer(database, "SELECT count(*) FROM pragma_table_info('menu_items')"), "48");
        QCOMPARE(
            answer(database, "SELECT count(*) FROM pragma_table_info('menu_templates')"), "45");
        QCOMPARE(answer(database, "SELECT count(DISTINCT identifier) FROM menu_templates"),
            templateCount());
        QCOMPARE(answer(database, "SELECT count(*) > 20 FROM menu_items"), "1");
        QCOMPARE(answer(database, "PRAGMA user_version"), "1");
    }

    void oldFile()
    {
        TestContainer container;
        const auto file = container.path("Tevolta.db");
        {
            // As it was after the first two migrations.
            AppDatabase::createSeed(file);
            SQLite::Database old(file.toStdString(), SQLite::OPEN_READWRITE);
            for (const char* table : { "menu_items", "menu_templates" }) {
                for (const char* column :
                    { "file_executable_only", "script_env_path", "exec_privilege", "dynamic" })
                    old.exec(std::string("ALTER TABLE ") + table + " DROP COLUMN " + column);
            }
            // Only two migrations stay marked as done, so opening has to run all the later ones,
            // which find a table without the columns dropped here. The item and the plugin stand
            // for a user's own data that must come through.
            old.exec("ALTER TABLE menu_items DROP COLUMN open_each_separately;"
                     "ALTER TABLE menu_items DROP COLUMN reveal_after_action;"
                     "DELETE FROM menu_templates;"
                     "ALTER TABLE menu_templates DROP COLUMN identifier;"
                     "DELETE FROM schema_migrations WHERE identifier NOT IN "
                     "('v1_init', 'v2_plugin_consent');"
                     "INSERT INTO menu_items (title, action_type, created_at, updated_at) "
                     "VALUES ('Mine', 'script', 1, 2);"
                     "INSERT INTO plugins VALUES ('some.plugin', '1', '/there', 1, 3, NULL)");
        }
        // Counted in the seed, so that a further migration needs no change here.
        const auto finishedMigrations = SQLite::Database(seed().toStdString())
                                            .execAndGet("SELECT count(*) FROM schema_migrations")
                                            .getString();
        // The first opening migrates. The second finds all migrations done but the built-in
        // templates deleted, and must fill them in again, so this cannot depend on a migration
        // that is still to run.
        for (int opening = 0; opening < 2; ++opening) {
            AppDatabase database(file, seed(), nothingInstalled);
            QCOMPARE(
                answer(database, "SELECT count(*) FROM pragma_table_info('menu_items')"), "48");
            QCOMPARE(
                answer(database, "SELECT count(*) FROM pragma_table_info('menu_templates')"), "45");
            QCOMPARE(answer(database, "SELECT count(*) FROM menu_templates"), templateCount());
            // The user's item stays the only one: a menu that has something in it does not get the
            // factory items.
            QCOMPARE(answer(database, "SELECT group_concat(title) FROM menu_items"), "Mine");
            QCOMPARE(answer(database, "SELECT count(*) FROM plugins"), "1");
            QCOMPARE(answer(database, "SELECT count(*) FROM schema_migrations"),
                QString::fromStdString(finishedMigrations));
            // Next time it is one that came with a new version.
            database.write([](SQLite::Database& connection) {
                connection.exec("DELETE FROM menu_templates WHERE identifier LIKE 'builtin.%'");
            });
        }
    }

    void brokenScripts()
    {
        TestContainer container;
        const auto file = container.path("Tevolta.db");
        AppDatabase::createSeed(file);
        // Without its mark, v11 runs again when the database opens. It finds a template whose
        // script is only a space and a line break, an item of that template without a script, and
        // another with a script of its own. The first two must get the factory script and the last
        // must keep "mine". The connection is a temporary, closed before AppDatabase opens the
        // file.
        SQLite::Database(file.toStdString(), SQLite::OPEN_READWRITE)
            .exec("UPDATE menu_templates SET script_type = NULL, script_content = ' \n' "
                  "WHERE identifier = 'script.make_executable';"
                  "INSERT INTO menu_items "
                  "(title, action_type, template_id, script_content, created_at, updated_at) "
                  "SELECT new.title, 'script', template.id, new.script, 0, 0 "
                  "FROM menu_templates template, "
                  "(SELECT 'blank' title, NULL script UNION SELECT 'changed', 'mine') new "
                  "WHERE identifier = 'script.make_executable';"
                  "DELETE FROM schema_migrations WHERE identifier LIKE 'v11%'");

        AppDatabase database(file, seed(), nothingInstalled);
        const QString script = R"(chmod +x -- "$@")";
        QCOMPARE(answer(database,
                     "SELECT script_type || ' ' || script_content FROM menu_templates "
                     "WHERE identifier = 'script.make_executable'"),
            "bash " + script);
        QCOMPARE(answer(database, "SELECT script_content FROM menu_items WHERE title = 'blank'"),
            script);
        QCOMPARE(answer(database, "SELECT script_content FROM menu_items WHERE title = 'changed'"),
            "mine");
    }

    void textEditorsGetNoFolders()
    {
        TestContainer container;
        const auto file = container.path("Tevolta.db");
        AppDatabase::createSeed(file);
        // Runs v13 again on three items of one template. "supplied" is as the factory made it and
        // loses its folders. "other program" has another target, so it is the user's and stays.
        // "folders alone" is not shown on files, and without folders it would be shown on neither.
        SQLite::Database(file.toStdString(), SQLite::OPEN_READWRITE)
            .exec("UPDATE menu_templates SET show_on_folders = 1;"
                  "INSERT INTO menu_items (title, action_type, template_id, open_type, "
                  "action_target, show_on_files, created_at, updated_at) "
                  "SELECT new.title, 'open_with', template.id, 'app_name', new.target, new.files, "
                  "0, 0 FROM menu_templates template, "
                  "(SELECT 'supplied' title, 'Mousepad' target, 1 files "
                  "UNION SELECT 'other program', 'Code', 1 "
                  "UNION SELECT 'folders alone', 'Mousepad', 0) new "
                  "WHERE identifier = 'open_with.mousepad';"
                  "DELETE FROM schema_migrations WHERE identifier LIKE 'v13%'");

        AppDatabase database(file, seed(), nothingInstalled);
        QCOMPARE(answer(database,
                     "SELECT group_concat(title) FROM (SELECT title FROM menu_items "
                     "WHERE show_on_folders = 1 ORDER BY title)"),
            "folders alone,other program");
        // Each template was set to show on folders above, so those with 0 were changed on opening.
        // Services are left out of the comparison.
        QCOMPARE(answer(database,
                     "SELECT group_concat(identifier) FROM (SELECT identifier FROM menu_templates "
                     "WHERE category = 'open_with' AND show_on_folders = 0 "
                     "AND open_type != 'service' ORDER BY identifier)"),
            "open_with.mousepad,open_with.text_editor");
    }

    void renewsFactoryScripts_data()
    {
        QTest::addColumn<QString>("identifier");
        QTest::addColumn<QString>("former");
        QTest::addColumn<QString>("result");
        // The first three characters of a row's name choose the migration that is run again, so
        // they must match the beginning of its identifier. The result is how the SHA-256 of "abc",
        // the contents of the test's file, begins.
        QTest::newRow("v14 passes over folders") << "script.sha256"
                                                 << R"(sha256sum -- "$@")"
                                                 << "ba7816bf";
        // The file "abc" has no line break at its end, so wc -l counts 0 lines in it, where 1 is
        // expected.
        QTest::newRow("v15 counts a last line without a break")
            << "script.count_lines"
            << R"(find -L "$@" -maxdepth 0 ! -type d -exec wc -l {} +)"
            << "a text:1\n";
        // This former script skips folders, but grep would open a named pipe and wait for a writer
        // that never comes.
        QTest::newRow("v16 passes over pipes") << "script.count_lines"
                                               << R"(grep -ac -d skip "" -- "$@" || [ $? = 1 ])"
                                               << "a text:1\n";
    }

    void renewsFactoryScripts()
    {
        QFETCH(QString, identifier);
        QFETCH(QString, former);
        QFETCH(QString, result);
        TestContainer container;
        const auto file = container.path("Tevolta.db");
        AppDatabase::createSeed(file);
        // Puts the former script into the template and two items, one of them changed by " |
        // sort", and removes the migration's mark. For the first row '%3%' becomes 'v14%'. The
        // scripts stand between single quotes in the SQL, so a new row must not have such a quote
        // in its former script.
        SQLite::Database(file.toStdString(), SQLite::OPEN_READWRITE)
            .exec(QStringLiteral("UPDATE menu_templates SET script_content = '%1' "
                                 "WHERE identifier = '%2';"
                                 "INSERT INTO menu_items (title, action_type, template_id, "
                                 "script_content, created_at, updated_at) "
                                 "SELECT new.title, 'script', template.id, new.script, 0, 0 "
                                 "FROM menu_templates template, "
                                 "(SELECT 'supplied' title, '%1' script "
                                 "UNION SELECT 'changed', '%1 | sort') new "
                                 "WHERE identifier = '%2';"
                                 "DELETE FROM schema_migrations WHERE identifier LIKE '%3%'")
                      .arg(former, identifier, QString(QTest::currentDataTag()).left(3))
                      .toStdString());

        AppDatabase database(file, seed(), nothingInstalled);
        const auto scriptOf = [&](const QString& title) {
            const auto sql = "SELECT script_content FROM menu_items WHERE title = '" + title + '\'';
            return answer(database, qPrintable(sql));
        };
        QCOMPARE(scriptOf("changed"), former + " | sort");
        const auto ofTemplate
            = "SELECT script_content FROM menu_templates WHERE identifier = '" + identifier + '\'';
        // The unchanged item must get exactly the script that its template now has.
        QCOMPARE(answer(database, qPrintable(ofTemplate)), scriptOf("supplied"));
        const auto text = container.path("a text");
        Files::createFile(text, "abc");
        const auto pipe = container.path("a pipe");
        // Nobody writes to this pipe, so a script that opens it hangs, and waitForFinished() below
        // gives up.
        QCOMPARE(mkfifo(qPrintable(pipe), 0600), 0);
        QProcess bash;
        // After -c and the script, the first argument becomes $0. The folder, the pipe and the
        // text file are then "$@", and the script must pass over the first two and still end with
        // 0.
        bash.start("bash", { "-c", scriptOf("supplied"), "bash", container.path(), pipe, text });
        QVERIFY(bash.waitForFinished());
        QCOMPARE(bash.exitCode(), 0);
        QVERIFY(bash.readAllStandardOutput().contains(result.toUtf8()));
    }

    void emptiedMenuStaysEmpty()
    {
        TestContainer container;
        auto& database = container.database();
        // A new database gets more than 20 items, but a menu that the user has emptied must not be
        // taken for a new one at the next opening.
        database.write(
            [](SQLite::Database& connection) { connection.exec("DELETE FROM menu_items"); });
        database.close();
        database.open();
        QCOMPARE(answer(database, "SELECT count(*) FROM menu_items"), "0");
    }

    void failures()
    {
        TestContainer container;
        auto& database = container.database();
        const auto rows = answer(database, "SELECT count(*) FROM menu_items");
        const auto emptyMenu
            = [](SQLite::Database& connection) { connection.exec("DELETE FROM menu_items"); };

        // A block that throws leaves no trace.
        QCOMPARE(codeAndText([&] {
            // The rows are already deleted when the block throws, so the same count afterwards
            // shows that write() has rolled them back.
            database.write([&](SQLite::Database& connection) {
                emptyMenu(connection);
                throw AppError("Test", 7, "Stop");
            });
        }),
            "Test 7 Stop");
        QCOMPARE(answer(database, "SELECT count(*) FROM menu_items"), rows);

        // What SQLite says reaches the caller, but not the values.
        const auto duplicate = codeAndText([&] {
            database.write([&](SQLite::Database& connection) {
                for (int time = 0; time < 2; ++time)
                    Sql::execute(connection, "INSERT INTO preferences VALUES ('key', ?)", "secret");
            });
        });
        // The second insert fails on the primary key. 1555 is SQLite's extended code for that, 19
        // + 6 * 256. The text names the column, but "secret" is not in it.
        QCOMPARE(duplicate, "SQLite 1555 UNIQUE constraint failed: preferences.key");

        // People read of their disk in their own language.
        const auto diskError = codeAndText([&] {
            database.write(
                [](SQLite::Database&) { throw SQLite::Exception("disk I/O error", SQLITE_IOERR); });
        });
        // The English text of SQLite is replaced by one that speaks of the disk, which is what
        // these characters mean.
        QVERIFY2(diskError.contains("磁盘"), qPrintable(diskError));

        // A call from inside a block fails instead of waiting for ever.
        const auto nested = codeAndText(
            [&] { database.read([&](SQLite::Database&) { database.write(emptyMenu); }); });
        QVERIFY2(nested.startsWith("AppDatabase -1"), qPrintable(nested));

        LogRecorder log;
        database.close();
        // Closing twice is allowed and only leaves another line in the log.
        database.close();
        const QString closed = "AppDatabase -1 Database not open";
        QCOMPARE(codeAndText([&] { database.read(emptyMenu); }), closed);
        QCOMPARE(codeAndText([&] { database.write(emptyMenu); }), closed);
        QCOMPARE(codeAndText([&] { database.writeSnapshot(container.path("copy")); }), closed);
        // Only write() and writeSnapshot() leave a line when the database is closed; read() throws
        // the same error without one. The comparison is of the whole list, so a further message
        // would fail it too.
        const QStringList lines { "Database connection closed",
            "Database connection is already closed",
            "[AppDatabase] write called but database is not open",
            "[AppDatabase] writeSnapshot called but database is not open" };
        QCOMPARE(log.texts(), lines);
    }

    void severalThreads()
    {
        TestContainer container;
        auto& database = container.database();
        PreferencesManager preferences(database);
        std::vector<std::thread> threads;
        for (int thread = 0; thread < 4; ++thread) {
            threads.emplace_back([&, thread] {
                for (int number = 0; number < 25; ++number) {
                    // Each thread has its own range of keys: 0 to 24, 100 to 124, 200 to 224 and
                    // 300 to 324. That makes 4 * 25 = 100 rows if no write is lost. All threads
                    // read the keys 0 to 24 while the first is still writing them.
                    const auto key = QString::number(100 * thread + number);
                    preferences.setString(key, "saved");
                    preferences.getString(QString::number(number));
                }
            });
        }
        for (auto& thread : threads)
            thread.join();
        QCOMPARE(answer(database, "SELECT count(*) FROM preferences WHERE value = 'saved'"), "100");
    }

    void unusableFile_data()
    {
        QTest::addColumn<QByteArray>("contents");
        QTest::newRow("foreign") << QByteArray("This is no database at all.");
        QTest::newRow("empty") << QByteArray();
    }

    void unusableFile()
    {
        QFETCH(QByteArray, contents);
        TestContainer container;
        Files::replaceContents(container.path("Tevolta.db"), contents);
        QString reason;
        // Keeps the text only if the file is called damaged, so that another kind of failure
        // cannot pass. The handler refers to a local variable and is removed before that goes out
        // of scope.
        AppDatabase::setOpenFailureHandler(
            [&](const QString& text, bool isDamaged) { reason = isDamaged ? text : QString(); });
        AppDatabase database(container.path("Tevolta.db"), seed(), nothingInstalled);
        // The handler may be called only after the constructor has returned, hence the waiting
        // comparison. The text says that the database file is damaged.
        QTRY_COMPARE(reason, "数据库文件已损坏。");
        AppDatabase::setOpenFailureHandler({});
        // Even an empty file is left as it was and is not filled with a new database.
        QCOMPARE(Files::contents(container.path("Tevolta.db")), contents);

        // The user moves it away, and the program that starts next makes a new one.
        Files::remove(container.path("Tevolta.db"));
        const AppDatabase ofOtherProgram(container.path("Tevolta.db"), seed(), nothingInstalled);
        // Asked through the object that failed to open, which has to find the new file by itself
        // when it is used.
        QCOMPARE(answer(database, "SELECT count(*) > 20 FROM menu_items"), "1");
    }

    /// Nobody should move its menus away.
    void failingDiskIsNoDamage()
    {
        const TestContainer container;
        const auto file = container.path("failing.db");
        // Made and closed while the disk still works, so that a complete file is there before
        // reading fails.
        AppDatabase(file, seed(), nothingInstalled).close();
        QString reason;
        AppDatabase::setOpenFailureHandler([&](const QString& text, bool isDamaged) {
            reason = isDamaged ? "It is damaged" : text;
        });
        isDiskFailing = true;
        // A failed check returns from the test at once. Without the guard the flag would stay set
        // and spoil the tests that follow.
        const auto repair = qScopeGuard([] { isDiskFailing = false; });
        AppDatabase database(file, seed(), nothingInstalled);
        QTRY_COMPARE(reason, "数据库所在的磁盘没有响应。它可能已断开或损坏。");
        // The text that the handler got, that the disk does not respond, must also reach whoever
        // writes later.
        QVERIFY(codeAndText([&] { database.write([](SQLite::Database&) {}); }).endsWith(reason));
        AppDatabase::setOpenFailureHandler({});
    }

    /// As a home folder on a server after its connection was lost.
    void diskThatComesBack()
    {
        const TestContainer container;
        const auto file = container.path("share.db");
        AppDatabase database(file, seed(), nothingInstalled);
        const auto makeTable = [](SQLite::Database& connection) {
            connection.exec("CREATE TABLE news AS SELECT 'saved' AS state");
        };
        // From here on the open files are of no use. The first write fails, and the second must
        // get through because the database has been opened anew. CREATE TABLE would fail if the
        // first attempt had left the table behind.
        loseOpenFiles({ file, file + "-wal" });
        QVERIFY_THROWS_EXCEPTION(AppError, database.write(makeTable));
        database.write(makeTable);
        QCOMPARE(answer(database, "SELECT state FROM news"), "saved");
    }

    void deletedFileTakesNothing()
    {
        const TestContainer container;
        const auto file = container.path("deleted.db");
        AppDatabase database(file, seed(), nothingInstalled);
        // On Linux an open file can still be written after it was deleted, but what is written
        // goes with the last handle. So write() must throw, even for a block that does nothing.
        Files::remove(file);
        QVERIFY_THROWS_EXCEPTION(AppError, database.write([](SQLite::Database&) {}));
    }

    void damagedTables_data()
    {
        QTest::addColumn<QString>("table");
        QTest::newRow("menus") << "menu_items";
        QTest::newRow("plugins") << "plugins";
    }

    void damagedTables()
    {
        QFETCH(QString, table);
        const TestContainer container;
        const auto file = container.path("damaged.db");
        int page = 0;
        int pageSize = 0;
        {
            AppDatabase database(file, seed(), nothingInstalled);
            // The root page is where SQLite begins to read a table, so destroying it makes that
            // table unreadable while the header of the file stays valid.
            const auto question = "SELECT rootpage FROM sqlite_master WHERE name = '" + table + "'";
            page = answer(database, qPrintable(question)).toInt();
            pageSize = answer(database, "PRAGMA page_size").toInt();
        }
        auto contents = Files::contents(file);
        // SQLite numbers pages from 1. With page 5 and a size of 4096, the bytes from 16384 up to
        // 20479 are overwritten.
        contents.replace((page - 1) * pageSize, pageSize, QByteArray(pageSize, 'x'));
        Files::replaceContents(file, contents);

        // Open, it would show an empty list.
        AppDatabase database(file, seed(), nothingInstalled);
        QVERIFY(!database.isOpen());
        // The file must stay as it is, with whatever could still be rescued from it.
        QCOMPARE(Files::contents(file), contents);
    }

    void missingColumn()
    {
        const TestContainer container;
        const auto file = container.path("old.db");
        // All migrations are marked as done, so none would bring the column back. Such a file has
        // to be refused when it is opened, before a query fails for want of the column.
        AppDatabase(file, seed(), nothingInstalled).write([](SQLite::Database& connection) {
            connection.exec("ALTER TABLE menu_items DROP COLUMN reveal_after_action");
        });
        QVERIFY(!AppDatabase(file, seed(), nothingInstalled).isOpen());
    }

    void linkToADiskThatIsMissingStays()
    {
        const TestContainer container;
        const auto file = container.path("linked.db");
        const auto disk = container.path("disk");
        // The folder "disk" is never made, so the link leads nowhere, as when a disk is not
        // connected. A new database in place of the link would hide the real one once the disk is
        // back.
        Files::makeLink(file, disk + "/Tevolta.db");
        AppDatabase database(file, seed(), nothingInstalled);
        QVERIFY(!database.isOpen());
        QCOMPARE(Files::linkDestination(file), disk + "/Tevolta.db");
    }

    /// People are told to make room, and not to move the file away.
    void aFullDiskIsToldFromADamagedFile()
    {
        MemoryDisk disk("size=64k");
        if (!disk.isMounted())
            QSKIP("needs the right to mount");
        // Empty until the handler is called, so that "not yet told" differs from "told that it is
        // not damaged".
        std::optional<bool> isFileDamaged;
        AppDatabase::setOpenFailureHandler(
            [&](const QString&, bool isDamaged) { isFileDamaged = isDamaged; });
        const AppDatabase database(disk.path("Tevolta.db"), seed(), nothingInstalled);
        QTRY_COMPARE(isFileDamaged, std::optional(false));
        AppDatabase::setOpenFailureHandler({});

        // Nor is a backup damaged that is brought up to date there.
        QVERIFY(disk.resize("size=400k"));
        const auto backup = disk.path("backup");
        AppDatabase::createSeed(backup);
        // With the templates gone, checkFile() has something to write into the backup, which the
        // full disk then prevents.
        SQLite::Database(backup.toStdString(), SQLite::OPEN_READWRITE)
            .exec("DELETE FROM menu_templates");
        QFile filler(disk.path("filler"));
        // Unbuffered, so that each write reaches the disk and the loop sees at once when there is
        // no more room.
        QVERIFY(filler.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
        while (filler.write(QByteArray(4096, ' ')) > 0) { }
        // The exception of SQLite has to come through as it is. Damaged backups give an AppError,
        // as replacedFile() shows.
        QVERIFY_THROWS_EXCEPTION(SQLite::Exception, AppDatabase::checkFile(backup));
    }

    void keepsItsRoomOnFullDisk()
    {
        TestContainer container;
        const auto file = container.path("Tevolta.db");
        container.database().close();
        if (!Files::exists(file + "-wal"))
            QSKIP(noLog);
        // Without this one no program opens the database, and a full disk has no room for it.
        QVERIFY(QFileInfo(file + "-shm").size() > 0);
        // SQLite by default deletes both files when the last connection closes. Here they stay,
        // the log cut to nothing and the other with its size kept.
        QCOMPARE(QFileInfo(file + "-wal").size(), 0);
    }

    void fileAloneCanBeSavedAndPutBack()
    {
        TestContainer container;
        auto& database = container.database();
        const auto file = container.path("Tevolta.db");
        PreferencesManager(database).setString("name", "old");
        // Moves what is in the log into the file, so that its contents alone are a whole copy. The
        // next use opens the database again without a call of open().
        database.closeUntilUsed();
        const auto saved = Files::contents(file);
        // 100000 characters are more than SQLite's largest page of 65536 bytes, so the value
        // spreads over several pages. None of them may get into the smaller file that is put back.
        PreferencesManager(database).setString("name", QString(100000, 'n'));
        database.closeUntilUsed();

        // As `cp` does it, which keeps the file and changes what is in it.
        QFile present(file);
        // WriteOnly cuts the file to nothing and keeps its inode, so whoever still has it open
        // would see the new contents under old pages in memory.
        QVERIFY(present.open(QIODevice::WriteOnly) && present.write(saved) == saved.size());
        present.close();
        QCOMPARE(answer(database, "SELECT value FROM preferences WHERE key = 'name'"), "old");
        QCOMPARE(answer(database, "PRAGMA integrity_check"), "ok");
    }

    void tenProcessesAtOnce()
    {
        const TestContainer container;
        std::vector<std::unique_ptr<OtherProcess>> processes;
        // All ten are started before the first answer is read, so that they compete to create the
        // same file.
        for (int number = 0; number < 10; ++number)
            processes.push_back(std::make_unique<OtherProcess>(
                QStringList { "opener", container.path("Tevolta.db") }));
        QSet<QString> answers;
        for (const auto& process : processes)
            answers.insert(process->nextLine());

        // The set has one element only if all ten said the same. The counts below then rule out
        // that this was an empty line.
        QCOMPARE(answers.size(), 1);
        const auto counts = answers.values().first().split(' ');
        QCOMPARE(counts.value(0), templateCount());
        // Each group once.
        QVERIFY(counts.value(1).toInt() > 3);
        QCOMPARE(counts.value(2), counts.value(1));
        AppDatabase database(container.path("Tevolta.db"), seed(), nothingInstalled);
        QCOMPARE(answer(database, "PRAGMA integrity_check"), "ok");
    }

    void killedWriterLosesNothing()
    {
        const TestContainer container;
        const auto file = container.path("Tevolta.db");
        for (int round = 0; round < 30; ++round) {
            OtherProcess writer({ "writer", file });
            // Another moment each time.
            QString lastSaved;
            // Round 0 kills the writer after its first line and round 29 after its thirtieth. The
            // file is kept between rounds, so each writer also starts on what a killed one left.
            for (int line = 0; line <= round; ++line)
                lastSaved = writer.nextLine();
            writer.kill();
            // Between the last line read and the kill the writer may have said more. Those numbers
            // were saved as well, so the last of them counts.
            for (auto line = writer.nextLine(); !line.isEmpty(); line = writer.nextLine())
                lastSaved = line;

            AppDatabase database(file, seed(), nothingInstalled);
            QVERIFY(lastSaved.toInt() > 0);
            // There may be one row more than was told, if the kill came between saving and saying.
            QVERIFY(
                answer(database, "SELECT count(*) FROM preferences").toInt() >= lastSaved.toInt());
            QCOMPARE(answer(database, "PRAGMA integrity_check"), "ok");
        }
    }

    void snapshotWhileAnotherProcessWrites()
    {
        TestContainer container;
        auto& database = container.database();
        OtherProcess writer({ "writer", container.path("Tevolta.db") });
        // Waits for the first saved row, so that the writer is at work and the snapshot has
        // something to hold.
        writer.nextLine();
        Files::makeFolder(container.path("backup"));
        const auto copy = container.path("backup/Tevolta.db");
        database.writeSnapshot(copy);
        writer.kill();

        // The snapshot must be one file without companions, so that it can be copied or moved
        // alone. The journal mode "delete" below means the same: it needs no log.
        QCOMPARE(Files::list(container.path("backup")), QStringList("Tevolta.db"));
        AppDatabase::checkFile(copy);
        SQLite::Database snapshot(copy.toStdString());
        QCOMPARE(snapshot.execAndGet("PRAGMA journal_mode").getString(), std::string("delete"));
        QVERIFY(snapshot.execAndGet("SELECT count(*) FROM preferences").getInt() > 0);
    }

    void replacedFile()
    {
        TestContainer container;
        auto& database = container.database();
        // Replaces the one row of that key, so its value tells which state of the database is
        // being read.
        const auto name = [&](const char* text) {
            database.write([&](SQLite::Database& connection) {
                Sql::execute(
                    connection, "INSERT OR REPLACE INTO preferences VALUES ('name', ?)", text);
            });
        };
        const QString query = "SELECT value FROM preferences WHERE key = 'name'";
        name("backup");
        database.writeSnapshot(container.path("backup"));
        name("present");

        // Keeps its connection through the whole replacement. It must notice by itself that
        // another file has taken the place of the one it opened.
        OtherProcess extension({ "listener", container.path("Tevolta.db") });
        QCOMPARE(extension.nextLine(), "ready");
        QCOMPARE(extension.ask(query), "present");

        // A damaged backup changes nothing.
        Files::replaceContents(container.path("damaged"), "no database");
        QVERIFY(codeAndText([&] {
            AppDatabase::checkFile(container.path("damaged"));
        }).endsWith("备份的数据库已损坏，无法使用。"));
        // New items would find no number.
        database.writeSnapshot(container.path("numbered"));
        // This is 2^63 - 1, the largest row number of SQLite. A table that counts up from it
        // cannot take another row, so checkFile() must refuse a file that is otherwise in order.
        SQLite::Database(container.path("numbered").toStdString(), SQLite::OPEN_READWRITE)
            .exec("UPDATE sqlite_sequence SET seq = 9223372036854775807");
        QVERIFY_THROWS_EXCEPTION(AppError, AppDatabase::checkFile(container.path("numbered")));
        database.close();
        // The database is closed before replaceFile() and opened after it, here and below. 26 is
        // SQLite's code for a file that is no database, and the present file must still be there
        // afterwards.
        QCOMPARE(codeAndText([&] { database.replaceFile(container.path("damaged")); }),
            "SQLite 26 数据库文件已损坏。");
        database.open();
        QCOMPARE(answer(database, qPrintable(query)), "present");

        database.close();
        database.replaceFile(container.path("backup"));
        database.open();
        QCOMPARE(answer(database, qPrintable(query)), "backup");
        QCOMPARE(extension.ask(query), "backup");

        // Both write on, and neither spoils the other's pages.
        extension.ask("INSERT INTO preferences VALUES ('extension', '1')");
        name("later");
        // The listener has just written itself, and must still see what this process wrote after
        // it.
        QCOMPARE(extension.ask(query), "later");
        // With the listener gone and the database opened anew, the values come from the files and
        // not from the memory of a connection. In the order of keys "extension" is before "name",
        // hence "1,later".
        extension.kill();
        database.close();
        database.open();
        QCOMPARE(answer(database,
                     "SELECT group_concat(value) FROM (SELECT value FROM preferences "
                     "WHERE key IN ('extension', 'name') ORDER BY key)"),
            "1,later");
        QCOMPARE(answer(database, "PRAGMA integrity_check"), "ok");
    }

    void interruptedReplacement_data()
    {
        QTest::addColumn<QStringList>("setAside");
        // Each row lists the files that had already been moved when the process ended; the empty
        // name is the database itself. In the last row the log is back in its place while the
        // other two are still set aside.
        QTest::newRow("after the database") << QStringList { "" };
        QTest::newRow("after its log") << QStringList { "", "-wal" };
        QTest::newRow("after all") << QStringList { "", "-wal", "-shm" };
        QTest::newRow("while they came back") << QStringList { "", "-shm" };
    }
    /// The process that replaces the file can end after each of its steps.
    void interruptedReplacement()
    {
        QFETCH(QStringList, setAside);
        const TestContainer container;
        const auto file = container.path("Tevolta.db");
        OtherProcess writer({ "writer", file });
        QString lastSaved;
        for (int line = 0; line < 5; ++line)
            lastSaved = writer.nextLine();
        // Killed, it leaves a log with pages that are nowhere else.
        writer.kill();
        if (!Files::exists(file + "-wal"))
            QSKIP(noLog);
        // Tevolta.db becomes Tevolta.db.replaced and its log Tevolta.db.replaced-wal, so the
        // ending stays last and the files still belong together.
        for (const auto& companion : setAside)
            Files::move(file + companion, file + ".replaced" + companion);

        // Opening has to bring the files back together. A new database in their place, or one
        // without its log, would lack rows that the writer had told as saved.
        AppDatabase database(file, seed(), nothingInstalled);
        QVERIFY(answer(database, "SELECT count(*) FROM preferences").toInt() >= lastSaved.toInt());
        QVERIFY(Files::list(container.path()).filter(".replaced").isEmpty());
    }
};

int main(int argumentCount, char** arguments)
{
    const QCoreApplication application(argumentCount, arguments);
    // value() gives an empty string where an argument is missing, so a start without a role falls
    // through to the tests. The words for the roles must differ from the names of test methods,
    // which can be the first argument too.
    const auto role = application.arguments().value(1);
    const auto file = application.arguments().value(2);
    if (role == "opener")
        return playOpener(file);
    if (role == "writer")
        return playWriter(file);
    if (role == "listener")
        return playListener(file);
    AppDatabaseTest test;
    return QTest::qExec(&test, argumentCount, arguments);
}
#include "AppDatabaseTest.moc"
