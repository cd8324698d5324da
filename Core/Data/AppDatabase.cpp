#include "Core/Data/AppDatabase.h"

#include "Core/Data/DatabaseCopy.h"
#include "Core/Data/DatabaseErrors.h"
#include "Core/Data/DatabaseFiles.h"
#include "Core/Data/DatabaseJournal.h"
#include "Core/Data/FactoryMenus.h"
#include "Core/Data/MenuTree.h"
#include "Core/Data/OpenWithAppLocator.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Files/FileLock.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/SharedMemory.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

#include <QFileInfo>
#include <sqlite3.h>
#include <utility>

namespace {

constexpr auto errorDomain = "AppDatabase";

std::string pathForSqlite(const QString& path) { return path.toStdString(); }

SQLite::Database openForWriting(const QString& path)
{
    return SQLite::Database(pathForSqlite(path), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE,
        DatabaseJournal::busyTimeout);
}

/// A full disk or a crash of the system can leave one. SQLite would take it for new and delete its
/// log, and the user's menus would be the default ones without a word.
void requireContents(const QString& file)
{
    const QFileInfo info(file);
    if (info.exists() && info.size() == 0)
        throw SQLite::Exception("The file is empty", SQLITE_NOTADB);
}

/// Menus that can't be read would pass for empty ones, and plugins for none.
void requireReadableTables(SQLite::Database& database)
{
    for (const auto* table : { "menu_items", "plugins" }) {
        const auto answer
            = database.execAndGet("PRAGMA quick_check(" + std::string(table) + ')').getString();
        if (answer != "ok")
            throw SQLite::Exception(answer, SQLITE_CORRUPT);
    }
}

QString quotedName(SQLite::Statement& row, int column)
{
    return '"' + Sql::value<QString>(row, column).replace('"', "\"\"") + '"';
}

/// The program has neither. Those that came with a copy could change what is written here, or keep
/// whoever reads a table waiting for ever.
void removeTriggersAndViews(SQLite::Database& database)
{
    QStringList commands;
    SQLite::Statement rows(
        database, "SELECT type, name FROM sqlite_master WHERE type IN ('trigger', 'view')");
    while (rows.executeStep())
        commands.append(
            "DROP " + Sql::value<QString>(rows, 0) + " IF EXISTS " + quotedName(rows, 1));
    rows.reset();
    for (const auto& command : commands)
        database.exec(command.toStdString());
}

/// In a copy that somebody has prepared, a text can be stored as bytes, or behind a mark that is
/// lost when it is read. SQL takes it for another one then, and what has to be changed by it would
/// stay.
void storeTextsAsRead(SQLite::Database& database)
{
    database.createFunction(
        "as_read", 1, true, nullptr, [](sqlite3_context* context, int, sqlite3_value** values) {
            const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(*values));
            auto read = QString::fromUtf8(text, sqlite3_value_bytes(*values));
            // The next reading would lose one more.
            while (read.startsWith(QChar::ByteOrderMark))
                read.remove(0, 1);
            const auto bytes = read.toUtf8();
            sqlite3_result_text(context, bytes.constData(), int(bytes.size()), SQLITE_TRANSIENT);
        });
    QStringList commands;
    SQLite::Statement rows(database,
        "SELECT tables.name, columns.name "
        "FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns "
        "WHERE tables.type = 'table' AND tables.name NOT LIKE 'sqlite_%'");
    while (rows.executeStep())
        commands.append(QString("UPDATE OR REPLACE %1 SET %2 = as_read(%2) WHERE typeof(%2) IN "
                                "('text', 'blob') AND %2 IS NOT as_read(%2)")
                            .arg(quotedName(rows, 0), quotedName(rows, 1)));
    rows.reset();
    for (const auto& command : commands)
        database.exec(command.toStdString());
}

/// A table that somebody has prepared may say "ON CONFLICT IGNORE": rights that are taken back, and
/// plugins that are switched off, would stay as they were. The program's own never do.
bool takesAllChanges(SQLite::Database& database)
{
    return !Sql::firstValue<int>(
        Sql::statement(database, "SELECT 1 FROM sqlite_master WHERE sql LIKE '%ignore%'"));
}

/// Each new row gets a higher number. After the highest one there, a copy would take no more.
bool hasNumbersLeft(SQLite::Database& database)
{
    constexpr auto half = std::numeric_limits<qint64>::max() / 2;
    return !Sql::firstValue<int>(Sql::statement(database,
        "SELECT 1 FROM (SELECT max(id) AS number FROM menu_items "
        "UNION SELECT max(id) FROM menu_templates UNION SELECT seq FROM sqlite_sequence) "
        "WHERE number > ?",
        half));
}

/// False for submenus that go on and on, which nobody has made by hand.
bool hasBottom(SQLite::Database& database)
{
    return !Sql::firstValue<int>(Sql::statement(database,
        "WITH RECURSIVE levels (id, level) AS ("
        "SELECT id, 1 FROM menu_items WHERE parent_menu_id IS NULL UNION ALL "
        "SELECT menu_items.id, level + 1 FROM levels JOIN menu_items "
        "ON parent_menu_id = levels.id WHERE level <= ?) "
        "SELECT 1 FROM levels WHERE level > ?",
        MenuTree::mostLevels, MenuTree::mostLevels));
}

}

struct AppDatabase::Connection {
    SQLite::Database database;
    quint64 device = 0;
    quint64 inode = 0;

    bool isTo(const FileAttributes& file) const
    {
        return file.device == device && file.inode == inode;
    }
};

/// The calling thread's turn with the connection.
class AppDatabase::Turn {
public:
    explicit Turn(AppDatabase& store)
        : m_store(store)
    {
        if (m_store.m_owner == std::this_thread::get_id())
            throw AppError(errorDomain, -1, "A block can't call the database it runs in");
        m_lock = std::unique_lock(m_store.m_mutex);
        m_store.m_owner = std::this_thread::get_id();
    }
    ~Turn() { m_store.m_owner = std::thread::id(); }

private:
    AppDatabase& m_store;
    std::unique_lock<std::mutex> m_lock;
};

AppDatabase& AppDatabase::shared()
{
    // Never destroyed: queues may still write while the process exits.
    static auto* database = [] {
        auto seed = Bundle::main().resource("Tevolta.db");
        // The extension lies inside the application, whose seed it shares.
        if (!seed)
            seed = Bundle(Bundle::main().path() + "/../../..").resource("Tevolta.db");
        return new AppDatabase(defaultDatabaseURL(), seed.value_or(QString()));
    }();
    return *database;
}

QString AppDatabase::defaultDatabaseURL() { return containerFolder() + "/Tevolta.db"; }

AppDatabase::AppDatabase(
    const QString& file, const QString& seedFile, OpenWithAvailable openWithAvailable)
    : m_file(file)
    , m_seedFile(seedFile)
    , m_openWithAvailable(std::move(openWithAvailable))
{
    DatabaseJournal::reportFullQuota();
    open();
}

AppDatabase::~AppDatabase() = default;

void AppDatabase::setOpenFailureHandler(DatabaseFailure::Handler handler)
{
    DatabaseFailure::setHandler(std::move(handler));
}

void AppDatabase::open()
{
    try {
        openOrThrow();
    } catch (const std::exception& error) {
        Log::error("Failed to open database: ", error);
        DatabaseFailure::report(error);
        Turn turn(*this);
        m_isAwaited = true;
    }
}

void AppDatabase::openOrThrow()
{
    Turn turn(*this);
    if (m_connection)
        return;
    Files::makeFolder(QFileInfo(m_file).path(), 0700);
    const FileLock lock(lockFile());
    putFileInPlace();
    m_connection = connect();
}

void AppDatabase::close()
{
    Turn turn(*this);
    m_isAwaited = false;
    if (!m_connection) {
        Log::warning("Database connection is already closed");
        return;
    }
    m_connection.reset();
    Log::info("Database connection closed");
}

void AppDatabase::closeUntilUsed()
{
    Turn turn(*this);
    if (!m_connection)
        return;
    m_connection.reset();
    m_isAwaited = true;
}

bool AppDatabase::isOpen()
{
    Turn turn(*this);
    return m_connection != nullptr;
}

QString AppDatabase::lockFile() const { return m_file + ".lock"; }

/// Sees to it that there is a file to open, unless SQLite has to make an empty one.
void AppDatabase::putFileInPlace() const
{
    DatabaseFiles::settleReplacement(m_file);
    if (!Files::isMissing(m_file))
        return;
    // SQLite would write the pages of a left-over log into the new file.
    DatabaseFiles::remove(m_file);
    if (m_seedFile.isEmpty() || !Files::exists(m_seedFile)) {
        Log::warning("[AppDatabase] Seed database missing, starting with an empty one");
        return;
    }
    const auto copy = m_file + ".new";
    DatabaseFiles::remove(copy);
    translatingErrors([&] { copyDatabase(m_seedFile, copy); });
    Files::move(copy, m_file);
}

std::unique_ptr<AppDatabase::Connection> AppDatabase::connect() const
{
    std::unique_ptr<Connection> connection;
    translatingErrors([&] {
        requireContents(m_file);
        connection.reset(new Connection { openForWriting(m_file) });
    });
    auto& database = connection->database;
    translatingErrors(database.getHandle(), [&] {
        DatabaseJournal::set(database, canShareMemory(lockFile()));
        migrate(database);
        requireReadableTables(database);
        if (!hasAllColumns(database))
            throw SQLite::Exception("A column is missing", SQLITE_CORRUPT);
        try {
            FactoryMenus::buildOnFirstUse(database, m_openWithAvailable);
            // Desktops rename them when their language changes.
            SQLite::Transaction transaction(database);
            FactoryMenus::updateStandardFolders(database);
            transaction.commit();
        } catch (const std::exception& error) {
            Log::error("[AppDatabase] Factory menus could not be made: ", error);
        }
    });
    if (const auto file = Files::attributes(m_file)) {
        connection->device = file->device;
        connection->inode = file->inode;
    }
    Log::info("[AppDatabase] Database opened: ", m_file);
    return connection;
}

/// A restore in another process puts a new file in the place of the one that is open here, and a
/// user one in that of a damaged one.
void AppDatabase::followReplacedFile()
{
    if (!m_connection && !m_isAwaited)
        return;
    const auto file = Files::attributes(m_file);
    if (!file || (m_connection && m_connection->isTo(*file) && !m_hasDiskFailed))
        return;
    // Closed first: two connections to one file would share what the old one can't use any more.
    if (std::exchange(m_hasDiskFailed, false)) {
        m_connection.reset();
        m_isAwaited = true;
    }
    try {
        const FileLock lock(lockFile());
        if (Files::exists(m_file))
            m_connection = connect();
    } catch (const std::exception& error) {
        // People read why nothing is saved.
        if (!m_connection)
            throw;
        Log::warning("[AppDatabase] The replaced database can't be opened yet: ", error);
    }
}

void AppDatabase::throwUnlessOpen() const
{
    if (!m_connection)
        throw AppError(errorDomain, -1, "Database not open");
}

void AppDatabase::useConnection(const std::function<void()>& work)
{
    try {
        translatingErrors(m_connection->database.getHandle(), work);
    } catch (const AppError& error) {
        // A share that comes back doesn't know the files any more that were open.
        constexpr int plainCode = 0xff;
        if (error.domain() == "SQLite" && (error.code() & plainCode) == SQLITE_IOERR)
            m_hasDiskFailed = true;
        throw;
    }
}

void AppDatabase::runBlock(Access access, const std::function<void(SQLite::Database&)>& block)
{
    Turn turn(*this);
    followReplacedFile();
    if (!m_connection && access == Access::Write)
        Log::error("[AppDatabase] write called but database is not open");
    throwUnlessOpen();
    // What is open still takes everything, and nobody would find it again. When the whole folder
    // has gone, so has the program.
    if (access == Access::Write && Files::isMissing(m_file)
        && Files::isFolder(QFileInfo(m_file).path()))
        throw AppError(
            errorDomain, -1, localized("数据库文件已被删除。请重新打开程序，它会从默认菜单开始。"));
    useConnection([&] {
        SQLite::Transaction transaction(m_connection->database,
            access == Access::Write ? SQLite::TransactionBehavior::IMMEDIATE
                                    : SQLite::TransactionBehavior::DEFERRED);
        block(m_connection->database);
        transaction.commit();
    });
}

void AppDatabase::writeSnapshot(const QString& path)
{
    Turn turn(*this);
    followReplacedFile();
    if (!m_connection)
        Log::error("[AppDatabase] writeSnapshot called but database is not open");
    throwUnlessOpen();
    useConnection([&] { copyDatabase(m_connection->database, path); });
}

void AppDatabase::checkFile(const QString& path)
{
    bool isSound = false;
    try {
        auto database = openCopy(path);
        if (database.execAndGet("PRAGMA quick_check").getString() == "ok"
            && database.tableExists("menu_items")) {
            // What somebody has left out of an index wouldn't be found, and never changed.
            database.exec("REINDEX");
            removeTriggersAndViews(database);
            storeTextsAsRead(database);
            migrate(database);
            isSound = takesAllChanges(database) && hasAllColumns(database)
                && hasNumbersLeft(database) && hasBottom(database);
        }
    } catch (const SQLite::Exception& error) {
        // The file may be sound.
        if (error.getErrorCode() == SQLITE_FULL)
            throw;
        Log::warning("[AppDatabase] Unusable database ", path, ": ", error);
    }
    if (!isSound)
        throw AppError(errorDomain, -1, localized("备份的数据库已损坏，无法使用。"));
}

void AppDatabase::replaceFile(const QString& newFile)
{
    Turn turn(*this);
    if (m_connection)
        throw AppError(errorDomain, -1, "The database is still open");

    const auto copy = m_file + ".new";
    const FileLock lock(lockFile());
    DatabaseFiles::remove(copy);
    translatingErrors([&] { copyDatabase(newFile, copy); });

    DatabaseFiles::replace(m_file, copy);
}

void AppDatabase::initializeDefaultMenuItems(const OpenWithAvailable& openWithAvailable)
{
    Log::info("[Database] Restoring default menus (preserving user-created menus only)...");
    write([&](SQLite::Database& database) { FactoryMenus::restore(database, openWithAvailable); });
}

bool AppDatabase::isApplicationInstalled(const MenuTemplate& openWithTemplate)
{
    // Most of those that the program knows aren't there, and each start looks for all.
    return OpenWithAppLocator::applicationURL(openWithTemplate.openType,
        openWithTemplate.actionTarget.value_or(QString()),
        OpenWithAppLocator::Names::HereAndInEnglish)
        .has_value();
}

void AppDatabase::createSeed(const QString& path)
{
    DatabaseFiles::remove(path);
    translatingErrors([&] {
        auto database = openForWriting(path);
        migrate(database);
    });
}
