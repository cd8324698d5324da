/*
 * Brings a database up to the tables, factory templates and scripts of this program. migrate()
 * runs, in the order of the list, the migrations that schema_migrations doesn't name yet, each in
 * a transaction that also notes its identifier; then it adds factory templates that are still
 * missing. update() wraps each of these changes and keeps the note about the last backup valid.
 * hasAllColumns() runs the same list on an empty database in memory to learn which columns there
 * should be, so every migration must work without user data, too.
 */
#include "Core/Data/AppDatabase.h"

#include "Core/Data/DatabaseDigest.h"
#include "Core/Data/FactoryTemplates.h"
#include "Core/Data/Sql.h"
#include "Core/Data/StoredTexts.h"
#include "Platform/Base/Log.h"

#include <QSet>

// A finished migration is never edited: a later change of the tables, or of factory templates that
// people have already, is a new one.

namespace {

// IF NOT EXISTS lets this pass over a database that has the tables already but no note of the
// migration. Later columns are added by the migrations below, in a new database as well.
constexpr auto firstTables = R"(
CREATE TABLE IF NOT EXISTS menu_items (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    menu_location TEXT NOT NULL DEFAULT 'context',
    title TEXT NOT NULL,
    enabled INTEGER NOT NULL DEFAULT 1,
    builtin INTEGER NOT NULL DEFAULT 0,
    icon_type TEXT,
    icon_path TEXT,
    target_path TEXT,
    script_type TEXT,
    script_content TEXT,
    open_type TEXT,
    plugin_menu_id TEXT,
    action_target TEXT,
    primary_menu INTEGER NOT NULL DEFAULT 0,
    show_icon INTEGER NOT NULL DEFAULT 1,
    sound_name TEXT,
    shortcut_key TEXT,
    sort_order INTEGER NOT NULL DEFAULT 0,
    parent_menu_id INTEGER,
    show_on_files INTEGER NOT NULL DEFAULT 1,
    file_match_type TEXT NOT NULL DEFAULT 'none',
    file_match_patterns TEXT,
    min_files INTEGER NOT NULL DEFAULT 0,
    max_files INTEGER NOT NULL DEFAULT 0,
    show_on_folders INTEGER NOT NULL DEFAULT 1,
    folder_match_type TEXT NOT NULL DEFAULT 'none',
    folder_match_patterns TEXT,
    min_folders INTEGER NOT NULL DEFAULT 0,
    max_folders INTEGER NOT NULL DEFAULT 0,
    show_in_context_menu INTEGER NOT NULL DEFAULT 1,
    show_in_status_bar INTEGER NOT NULL DEFAULT 0,
    require_confirm INTEGER NOT NULL DEFAULT 0,
    notify_type TEXT NOT NULL DEFAULT 'notification',
    play_sound INTEGER NOT NULL DEFAULT 0,
    open_after_create INTEGER NOT NULL DEFAULT 0,
    file_extension TEXT,
    action_type TEXT NOT NULL,
    description TEXT,
    plugin_id TEXT,
    template_id INTEGER,
    created_at REAL NOT NULL,
    updated_at REAL NOT NULL
);
CREATE TABLE IF NOT EXISTS menu_templates (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    category TEXT,
    title TEXT NOT NULL,
    builtin INTEGER NOT NULL DEFAULT 0,
    icon_type TEXT,
    icon_path TEXT,
    target_path TEXT,
    script_type TEXT,
    script_content TEXT,
    open_type TEXT,
    plugin_menu_id TEXT,
    action_target TEXT,
    primary_menu INTEGER NOT NULL DEFAULT 0,
    show_icon INTEGER NOT NULL DEFAULT 1,
    sound_name TEXT,
    shortcut_key TEXT,
    sort_order INTEGER NOT NULL DEFAULT 0,
    parent_menu_id INTEGER,
    show_on_files INTEGER NOT NULL DEFAULT 1,
    file_match_type TEXT NOT NULL DEFAULT 'none',
    file_match_patterns TEXT,
    min_files INTEGER NOT NULL DEFAULT 0,
    max_files INTEGER NOT NULL DEFAULT 0,
    show_on_folders INTEGER NOT NULL DEFAULT 1,
    folder_match_type TEXT NOT NULL DEFAULT 'none',
    folder_match_patterns TEXT,
    min_folders INTEGER NOT NULL DEFAULT 0,
    max_folders INTEGER NOT NULL DEFAULT 0,
    show_in_context_menu INTEGER NOT NULL DEFAULT 1,
    show_in_status_bar INTEGER NOT NULL DEFAULT 0,
    require_confirm INTEGER NOT NULL DEFAULT 0,
    notify_type TEXT NOT NULL DEFAULT 'notification',
    play_sound INTEGER NOT NULL DEFAULT 0,
    open_after_create INTEGER NOT NULL DEFAULT 0,
    file_extension TEXT,
    action_type TEXT NOT NULL,
    description TEXT,
    plugin_id TEXT,
    created_at REAL NOT NULL,
    updated_at REAL NOT NULL
);
CREATE TABLE IF NOT EXISTS preferences (
    key TEXT NOT NULL PRIMARY KEY,
    value TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS plugins (
    id TEXT NOT NULL PRIMARY KEY,
    version TEXT NOT NULL,
    install_path TEXT NOT NULL,
    enabled INTEGER NOT NULL,
    installed_at REAL NOT NULL,
    updated_at REAL
);
)";

// A new answer for the same plugin and permission replaces the old row instead of failing on the
// primary key.
constexpr auto consentTable = R"(
CREATE TABLE IF NOT EXISTS plugin_consent (
    pluginId TEXT NOT NULL,
    permission TEXT NOT NULL,
    allowed BOOLEAN NOT NULL,
    askedAt DOUBLE NOT NULL,
    PRIMARY KEY (pluginId, permission) ON CONFLICT REPLACE
);
)";

// Adds the column only where it is missing, as SQLite's ADD COLUMN fails on a name that exists.
// Table, column and type become part of the SQL text, since ALTER TABLE takes no bound values for
// them: pass only constants of this program. A NOT NULL column needs a default, or SQLite refuses
// to add it.
void addColumn(SQLite::Database& database, const std::string& table, const std::string& column,
    const std::string& type)
{
    SQLite::Statement existing(
        database, "SELECT 1 FROM pragma_table_info('" + table + "') WHERE name = ?");
    existing.bind(1, column);
    if (!existing.executeStep())
        database.exec("ALTER TABLE " + table + " ADD COLUMN " + column + " " + type);
}

void addColumnToBoth(SQLite::Database& database, const std::string& column, const std::string& type)
{
    addColumn(database, "menu_templates", column, type);
    addColumn(database, "menu_items", column, type);
}

/// Those that the library lacks: all of them at first, later what came with a new version.
QList<MenuTemplate> newFactoryTemplates(SQLite::Database& database)
{
    // Compared by identifier alone, so a factory template that the user has edited still counts as
    // known. If the table has A and B and the factory has A, B and C, only C remains. One whose
    // row is gone counts as new again.
    QSet<QString> known;
    SQLite::Statement rows(
        database, "SELECT identifier FROM menu_templates WHERE identifier IS NOT NULL");
    while (rows.executeStep())
        known.insert(Sql::value<QString>(rows, 0));
    auto templates = factoryTemplates();
    templates.removeIf([&](const MenuTemplate& factoryTemplate) {
        // Each factory template must have an identifier: it is read here without a check.
        return known.contains(*factoryTemplate.identifier);
    });
    return templates;
}

void insertFactoryTemplates(SQLite::Database& database)
{
    for (auto& factoryTemplate : newFactoryTemplates(database))
        factoryTemplate.insert(database);
}

/// Some versions stored script templates without their script, and items made from them.
void fixBrokenScriptTemplates(SQLite::Database& database)
{
    for (const auto& factoryTemplate : factoryTemplates()) {
        if (factoryTemplate.actionType != ActionType::script)
            continue;
        // Items come before templates: an item is repaired only while its template's script is
        // still blank, and the next statement fills that. In the other order the inner SELECT
        // would find nothing and the items would stay broken. A script of nothing but spaces, tabs
        // and line breaks (9, 10 and 13) counts as blank, as does NULL.
        Sql::execute(database,
            "UPDATE menu_items SET script_type = ?, script_content = ? "
            "WHERE action_type = 'script' "
            "AND trim(ifnull(script_content, ''), ' ' || char(9, 10, 13)) = '' "
            "AND template_id IN (SELECT id FROM menu_templates WHERE builtin = 1 AND identifier = "
            "? "
            "AND trim(ifnull(script_content, ''), ' ' || char(9, 10, 13)) = '')",
            factoryTemplate.scriptType, factoryTemplate.scriptContent, factoryTemplate.identifier);
        Sql::execute(database,
            "UPDATE menu_templates SET script_type = ?, script_content = ? "
            "WHERE builtin = 1 AND identifier = ? "
            "AND trim(ifnull(script_content, ''), ' ' || char(9, 10, 13)) = ''",
            factoryTemplate.scriptType, factoryTemplate.scriptContent, factoryTemplate.identifier);
    }
}

/// These editors can't open any. An item that opens something else by now stays as it is.
void keepFoldersFromTextEditors(SQLite::Database& database)
{
    // An item for folders alone keeps them, or it would show up nowhere. Type and target must
    // equal those of the template; where one is NULL, the comparison isn't true and the item stays
    // as it is.
    database.exec("UPDATE menu_items AS item SET show_on_folders = 0 "
                  "FROM menu_templates AS template "
                  "WHERE template.id = item.template_id AND template.builtin = 1 "
                  "AND template.identifier IN ('open_with.text_editor', 'open_with.mousepad') "
                  "AND item.show_on_files = 1 AND item.open_type = template.open_type "
                  "AND item.action_target = template.action_target");
    database.exec("UPDATE menu_templates SET show_on_folders = 0 WHERE builtin = 1 "
                  "AND identifier IN ('open_with.text_editor', 'open_with.mousepad')");
}

/// By the identifiers of their templates. What the user has changed stays.
void renewFactoryScripts(SQLite::Database& database, const QHash<QString, QString>& formerScripts)
{
    // Puts the present factory script in place of a former one, where the stored text equals the
    // former to the last character. The new text is the one factoryTemplates() gives today, not
    // the one from the time of the migration. So an old database gets the present script at the
    // first match, and the migrations after that find nothing more to do.
    for (const auto& factoryTemplate : factoryTemplates()) {
        const auto former = formerScripts.value(*factoryTemplate.identifier);
        // No entry in the map: this migration doesn't concern the template.
        if (former.isEmpty())
            continue;
        Sql::execute(database,
            "UPDATE menu_items SET script_content = ? "
            "WHERE action_type = 'script' AND script_content = ? AND template_id IN "
            "(SELECT id FROM menu_templates WHERE builtin = 1 AND identifier = ?)",
            factoryTemplate.scriptContent, former, factoryTemplate.identifier);
        Sql::execute(database,
            "UPDATE menu_templates SET script_content = ? "
            "WHERE builtin = 1 AND identifier = ? AND script_content = ?",
            factoryTemplate.scriptContent, factoryTemplate.identifier, former);
    }
}

/// They failed when there was a folder among the files.
void letScriptsPassOverFolders(SQLite::Database& database)
{
    // These must be the exact texts that were shipped; with any difference, even a space, the old
    // scripts would stay.
    renewFactoryScripts(database,
        { { "script.sha256", R"(sha256sum -- "$@")" },
            { "script.count_lines", R"(wc -l -- "$@")" } });
}

/// It left out the last line of a file when no break ended it.
void countLastLines(SQLite::Database& database)
{
    // This is the text that a database holds when it went through the migration before while that
    // was the newest. One that still had the plain wc call has jumped to the present script
    // already.
    renewFactoryScripts(database,
        { { "script.count_lines", R"(find -L "$@" -maxdepth 0 ! -type d -exec wc -l {} +)" } });
}

/// They waited for ever when there was a named pipe among the files.
void letScriptsPassOverPipes(SQLite::Database& database)
{
    // The two scripts have different pasts: the one for sha256 is still that of two migrations
    // ago, while the one for lines was replaced in between.
    renewFactoryScripts(database,
        { { "script.sha256", R"(find -L "$@" -maxdepth 0 ! -type d -exec sha256sum {} +)" },
            { "script.count_lines", R"(grep -ac -d skip "" -- "$@" || [ $? = 1 ])" } });
}

// The identifier is what schema_migrations stores. Under a new name, a finished migration would
// run again.
struct Migration {
    QString identifier;
    std::function<void(SQLite::Database&)> run;
};

const std::vector<Migration>& migrations()
{
    using Database = SQLite::Database;
    // The order is the order of execution, and later entries rely on earlier ones: v10 reads the
    // identifier column that v9 adds, and v11 looks for templates by it. New entries belong at the
    // end.
    static const std::vector<Migration> migrations {
        { "v1_init", [](Database& database) { database.exec(firstTables); } },
        { "v2_plugin_consent", [](Database& database) { database.exec(consentTable); } },
        { "v3_executable_only",
            [](Database& database) {
                addColumnToBoth(database, "file_executable_only", "INTEGER NOT NULL DEFAULT 0");
            } },
        { "v4_script_search_path",
            [](Database& database) { addColumnToBoth(database, "script_env_path", "TEXT"); } },
        { "v5_exec_privilege",
            [](Database& database) {
                addColumnToBoth(database, "exec_privilege", "TEXT NOT NULL DEFAULT 'user'");
            } },
        { "v6_dynamic_titles",
            [](Database& database) {
                addColumnToBoth(database, "dynamic", "INTEGER NOT NULL DEFAULT 0");
            } },
        { "v7_open_each_separately",
            [](Database& database) {
                // Only items get this column and the next; the templates have no such setting.
                addColumn(
                    database, "menu_items", "open_each_separately", "INTEGER NOT NULL DEFAULT 0");
            } },
        { "v8_reveal_after_action",
            [](Database& database) {
                addColumn(
                    database, "menu_items", "reveal_after_action", "INTEGER NOT NULL DEFAULT 0");
            } },
        { "v9_template_identifiers",
            [](Database& database) {
                addColumn(database, "menu_templates", "identifier", "TEXT");
            } },
        { "v10_factory_templates", insertFactoryTemplates },
        { "v11_fix_broken_script_templates", fixBrokenScriptTemplates },
        { "v12_last_backup",
            [](Database& database) {
                // New ones were marked as never backed up.
                database.exec("UPDATE preferences SET key = 'backup.last', value = '{}' "
                              "WHERE key = 'backup.none' AND value = '1'");
                // The rows with '1' have just got their new key, so this removes a marker with any
                // other value.
                database.exec("DELETE FROM preferences WHERE key = 'backup.none'");
            } },
        { "v13_text_editors_without_folders", keepFoldersFromTextEditors },
        { "v14_scripts_pass_over_folders", letScriptsPassOverFolders },
        { "v15_last_lines_count", countLastLines },
        { "v16_scripts_pass_over_pipes", letScriptsPassOverPipes },
    };
    return migrations;
}

QSet<QString> finishedMigrations(SQLite::Database& database)
{
    // Not a migration itself, because it has to be there before the first one can be looked up.
    database.exec(
        "CREATE TABLE IF NOT EXISTS schema_migrations (identifier TEXT NOT NULL PRIMARY KEY)");
    QSet<QString> identifiers;
    SQLite::Statement rows(database, "SELECT identifier FROM schema_migrations");
    while (rows.executeStep())
        identifiers.insert(Sql::value<QString>(rows, 0));
    return identifiers;
}

/// Those of all tables, as "menu_items.title".
QSet<QString> columns(SQLite::Database& database)
{
    QSet<QString> names;
    // Joins each table with the list of its own columns, so one query covers them all.
    SQLite::Statement rows(database,
        "SELECT tables.name || '.' || columns.name FROM sqlite_master AS tables, "
        "pragma_table_info(tables.name) AS columns WHERE tables.type = 'table'");
    while (rows.executeStep())
        names.insert(Sql::value<QString>(rows, 0));
    return names;
}

/// All of it or nothing. What a new version changes is no change of the user's: where everything
/// was backed up before, it still counts as that, and needs no new backup.
void update(SQLite::Database& database, const std::function<void(SQLite::Database&)>& change)
{
    // IMMEDIATE takes the write lock at the start, so no other connection can write between the
    // first digest and the commit. When the change throws, the transaction is rolled back on the
    // way out.
    SQLite::Transaction transaction(database, SQLite::TransactionBehavior::IMMEDIATE);
    const auto before = databaseDigest(database);
    change(database);
    // If the note contains the digest from before the change, the new digest takes its place. If
    // it holds another one, the user had changes without a backup: replace() finds nothing, and
    // they still count as such. In a new database the table exists by now, because v1_init has
    // made it within this very change.
    Sql::execute(database, "UPDATE preferences SET value = replace(value, ?, ?) WHERE key = ?",
        before, databaseDigest(database), BackupNote::key);
    transaction.commit();
}

}

void AppDatabase::migrate(SQLite::Database& database)
{
    // Starts as all finished migrations. Each one in the list is taken out as it is met, so what
    // remains at the end are those this program doesn't know.
    auto unknown = finishedMigrations(database);
    for (const auto& migration : migrations()) {
        if (unknown.remove(migration.identifier))
            continue;
        // The work and its note are committed together. If v9 fails, v1 to v8 stay finished and
        // the next attempt begins with v9; no migration is left half done or done without a note.
        update(database, [&](SQLite::Database&) {
            migration.run(database);
            Sql::execute(database, "INSERT INTO schema_migrations (identifier) VALUES (?)",
                migration.identifier);
        });
    }
    // v10 runs only once in a database, so templates that join the factory later come in here,
    // without a migration of their own. The check in advance spares the transaction when there are
    // none.
    if (!newFactoryTemplates(database).isEmpty())
        update(database, insertFactoryTemplates);
    // Just a warning: nothing is undone, and the database is used as it is.
    if (!unknown.isEmpty())
        Log::warning("[AppDatabase] The database comes from a newer version: ",
            QStringList(unknown.values()));
}

bool AppDatabase::hasAllColumns(SQLite::Database& database)
{
    // Built from the same migrations, so there is no second list of columns to keep up to date. It
    // vanishes when the function returns, along with the templates that the migrations put into
    // it.
    SQLite::Database complete(":memory:", SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
    for (const auto& migration : migrations())
        migration.run(complete);
    // Looks in one direction only: tables and columns that just the real database has, such as
    // schema_migrations or those of a newer version, don't matter.
    const auto missing = columns(complete) - columns(database);
    if (!missing.isEmpty())
        Log::warning("[AppDatabase] Missing columns: ", QStringList(missing.values()));
    return missing.isEmpty();
}
