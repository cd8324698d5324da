// Prints how long plugins need for the digest of a large file and for many rows in a database,
// beside the system's tools.

#include "Platform/Base/Files/Files.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/Timing.h"

#include <QApplication>
#include <QFile>

int main(int argumentCount, char** arguments)
{
    const QApplication application(argumentCount, arguments);
    const TestContainer container;
    const PermissionAnswers permissions(true);
    PluginSandbox sandbox;

    QFile large(container.path("large"));
    // 1 << 30 bytes are 1 GiB. resize() sets the length without writing the contents, which read
    // as zeros.
    if (!large.open(QIODevice::WriteOnly) || !large.resize(1 << 30))
        return 1;
    measure("openssl dgst", [&] { runTool("openssl", { "dgst", "-sha256", large.fileName() }); });
    measure("app.crypto.sha256File",
        [&] { sandbox.run("assert(app.crypto.sha256File('" + large.fileName() + "'))"); });

    constexpr int count = 100'000;
    const auto statements = container.path("rows.sql");
    // BEGIN and COMMIT put all the rows into one transaction. Without them SQLite would commit
    // each row by itself, and the commits would outweigh the inserts. The plugin's script below
    // does the same with db:begin and db:commit.
    QByteArray sql("CREATE TABLE rows (id INTEGER, name TEXT); BEGIN;\n");
    for (int row = 1; row <= count; ++row)
        sql += "INSERT INTO rows VALUES (" + QByteArray::number(row) + ", 'a name');\n";
    Files::createFile(statements, sql + "COMMIT;");
    const auto database = container.path("tool.db");
    measure("sqlite3, new rows", [&] { runTool("sqlite3", { database, ".read " + statements }); });
    // `db` is a global of the sandbox, so the later scripts can use it. Opening the file and
    // creating the table stay outside the measurement.
    sandbox.run("db = app.database.open('" + container.path("own.db")
        + "')\n"
          "db:execute('CREATE TABLE rows (id INTEGER, name TEXT)')");
    measure("app.database, new rows", [&] {
        sandbox.run("db:begin()\n"
                    "for row = 1, "
            + QString::number(count)
            + " do db:execute('INSERT INTO rows VALUES (?, ?)', { row, 'a name' }) end\n"
              "assert(db:commit())");
    });
    measure("sqlite3, reading", [&] { runTool("sqlite3", { database, "SELECT * FROM rows" }); });
    // Reads what the measurement above has inserted, so the order matters. The assert also shows
    // that all 100,000 rows arrived, and arrived once.
    measure("app.database, reading", [&] {
        sandbox.run("assert(#db:query('SELECT * FROM rows') == " + QString::number(count) + ')');
    });
}
