/*
 * Runs one query inside a read of the shared database and makes one text of each row, so that a
 * test can compare a whole result with a list of strings.
 */
#include "Tests/Support/StoredRows.h"

#include "Core/Data/AppDatabase.h"

#include <SQLiteCpp/Column.h>
#include <SQLiteCpp/Statement.h>

QStringList storedRows(const QString& query)
{
    return AppDatabase::shared().read([&](SQLite::Database& database) {
        SQLite::Statement row(database, query.toStdString());
        QStringList rows;
        while (row.executeStep()) {
            QStringList values;
            // All values are read as text: the row (1, 'a') becomes "1 a".
            for (int column = 0; column < row.getColumnCount(); ++column)
                values.append(QString::fromStdString(row.getColumn(column).getString()));
            rows.append(values.join(' '));
        }
        return rows;
    });
}
