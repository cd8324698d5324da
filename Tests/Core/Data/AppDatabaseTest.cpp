#include "Core/Data/AppDatabase.h"

#include "Core/Data/MenuManager.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/FileManager.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <QProcess>
#include <QTest>

namespace {

QString seed() { return Bundle::main().resource("Tevolta.db").value(); }

bool nothingInstalled(const MenuTemplate&) { return false; }

/// The first column of the first row, as text.
QString answer(AppDatabase& database, const char* sql)
{
    return database.read([&](SQLite::Database& connection) {
        auto row = Sql::statement(connection, sql);
        return row.executeStep() ? Sql::value<QString>(row, 0) : QString("no row");
    });
}

QString codeAndText(const std::function<void()>& work)
{
    try {
        work();
        return "no failure";
    } catch (const AppError& error) {
        return error.domain() + ' ' + QString::number(error.code()) + ' ' + error.text();
    }
}

}

/// Started with an argument, the program plays another process of the application.
class AppDatabaseTest : public QObject {
    Q_OBJECT

    /// Waits until the other process says something.
    static QString nextLine(QProcess& process)
    {
        while (!process.canReadLine()) {
            if (!process.waitForReadyRead(60000))
                return "nothing";
        }
        return QString::fromUtf8(process.readLine()).trimmed();
    }

    static std::unique_ptr<QProcess> otherProcess(const QStringList& arguments)
    {
        auto process = std::make_unique<QProcess>();
        process->setProcessChannelMode(QProcess::ForwardedErrorChannel);
        process->start(QCoreApplication::applicationFilePath(), arguments);
        return process;
    }

private Q_SLOTS:
    void missingFile_data()
    {
        QTest::addColumn<QString>("seedFile");
        QTest::newRow("with the seed") << seed();
        QTest::newRow("without") << QString();
    }
    void missingFile()
    {
        QFETCH(QString, seedFile);
        TestContainer container;
        // Pages of an earlier database, which must not get into the new one.
        FileManager::replaceContents(container.path("Tevolta.db-wal"), QByteArray(50000, 'x'));

        AppDatabase database(container.path("Tevolta.db"), seedFile, nothingInstalled);
        QCOMPARE(answer(database, "PRAGMA integrity_check"), "ok");
        QCOMPARE(answer(database, "SELECT count(*) FROM pragma_table_info('menu_items')"), "48");
        QCOMPARE(
            answer(database, "SELECT count(*) FROM pragma_table_info('menu_templates')"), "45");
        QCOMPARE(answer(database, "SELECT count(DISTINCT identifier) FROM menu_templates"), "51");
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
        for (int opening = 0; opening < 2; ++opening) {
            AppDatabase database(file, seed(), nothingInstalled);
            QCOMPARE(
                answer(database, "SELECT count(*) FROM pragma_table_info('menu_items')"), "48");
            QCOMPARE(
                answer(database, "SELECT count(*) FROM pragma_table_info('menu_templates')"), "45");
            QCOMPARE(answer(database, "SELECT count(*) FROM menu_templates"), "51");
            QCOMPARE(answer(database, "SELECT group_concat(title) FROM menu_items"), "Mine");
            QCOMPARE(answer(database, "SELECT count(*) FROM plugins"), "1");
            QCOMPARE(answer(database, "SELECT count(*) FROM schema_migrations"), "11");
        }
    }

    void brokenScripts()
    {
        TestContainer container;
        const auto file = container.path("Tevolta.db");
        AppDatabase::createSeed(file);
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

    void emptiedMenuStaysEmpty()
    {
        TestContainer container;
        auto& database = container.database();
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
        QCOMPARE(duplicate, "SQLite 1555 UNIQUE constraint failed: preferences.key");

        // A call from inside a block fails instead of waiting for ever.
        const auto nested = codeAndText(
            [&] { database.read([&](SQLite::Database&) { database.write(emptyMenu); }); });
        QVERIFY2(nested.startsWith("AppDatabase -1"), qPrintable(nested));

        LogRecorder log;
        database.close();
        database.close();
        const QString closed = "AppDatabase -1 Database not open";
        QCOMPARE(codeAndText([&] { database.read(emptyMenu); }), closed);
        QCOMPARE(codeAndText([&] { database.write(emptyMenu); }), closed);
        QCOMPARE(codeAndText([&] { database.writeSnapshot(container.path("copy")); }), closed);
        const QStringList lines { "Database connection closed",
            "Database connection is already closed",
            "[AppDatabase] write called but database is not open",
            "[AppDatabase] writeSnapshot called but database is not open" };
        QCOMPARE(log.texts(), lines);
    }

    void unusableFile()
    {
        TestContainer container;
        FileManager::replaceContents(container.path("Tevolta.db"), "This is no database at all.");
        QString reason;
        AppDatabase::setOpenFailureHandler([&](const QString& text) { reason = text; });
        AppDatabase database(container.path("Tevolta.db"), seed(), nothingInstalled);
        QTRY_COMPARE(reason, "file is not a database");
        AppDatabase::setOpenFailureHandler({});
        QCOMPARE(
            FileManager::contents(container.path("Tevolta.db")), "This is no database at all.");
    }
};

QTEST_GUILESS_MAIN(AppDatabaseTest)
#include "AppDatabaseTest.moc"
