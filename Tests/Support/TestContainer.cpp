/*
 * Points TEVOLTA_CONTAINER at a temporary folder for the lifetime of the object, then puts the
 * earlier value back. Code that looks up the container before the constructor has run still gets
 * the earlier one.
 */
#include "Tests/Support/TestContainer.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuManager.h"
#include "Platform/Base/Bundle.h"

#include <SQLiteCpp/SQLiteCpp.h>

TestContainer::TestContainer()
    : m_previous(qgetenv("TEVOLTA_CONTAINER"))
{
    qputenv("TEVOLTA_CONTAINER", m_folder.path().toLocal8Bit());
}

TestContainer::~TestContainer()
{
    // qgetenv() answers the same for an unset and an empty variable, so both end up unset.
    if (m_previous.isEmpty())
        qunsetenv("TEVOLTA_CONTAINER");
    else
        qputenv("TEVOLTA_CONTAINER", m_previous);
}

AppDatabase& TestContainer::database()
{
    if (!m_database)
        m_database = std::make_unique<AppDatabase>(path("Tevolta.db"),
            Bundle::main().resource("Tevolta.db").value_or(QString()),
            [](const MenuTemplate&) { return false; });
    return *m_database;
}

void TestContainer::emptyMenus()
{
    QList<qint64> ids;
    for (const auto& item : MenuManager::shared().fetchAll())
        ids.append(*item.id);
    MenuManager::shared().remove(ids);
}

void TestContainer::addDeepMenu(SQLite::Database& database)
{
    // Makes the ids 1000 to 100000, each with the id before it as parent. For 1000 that would be
    // 999, which nullif() turns into NULL, so the chain starts at the top level.
    database.exec("WITH RECURSIVE levels(id) AS (SELECT 1000 UNION ALL "
                  "SELECT id + 1 FROM levels WHERE id < 100000) "
                  "INSERT INTO menu_items "
                  "(id, parent_menu_id, title, action_type, created_at, updated_at) "
                  "SELECT id, nullif(id - 1, 999), 'Deep', 'submenu', 0, 0 FROM levels");
}
