#pragma once

#include <memory>
#include <QString>
#include <QTemporaryDir>

class AppDatabase;

namespace SQLite {
class Database;
}

/// A fresh container folder for one test; every service and child process uses it.
class TestContainer {
public:
    TestContainer();
    ~TestContainer();

    QString path() const { return m_folder.path(); }
    /// The path of something in it.
    QString path(const QString& name) const { return m_folder.filePath(name); }
    /// The database of this container with the factory menus, made on first use. No application
    /// counts as installed.
    AppDatabase& database();
    /// Takes all items out of the menus that the whole process shares.
    static void emptyMenus();
    /// Adds submenus named "Deep", each in the one before: so many that a function which calls
    /// itself for each of them overflows the stack.
    static void addDeepMenu(SQLite::Database& database);

private:
    QTemporaryDir m_folder;
    QByteArray m_previous;
    std::unique_ptr<AppDatabase> m_database;
};
