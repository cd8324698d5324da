#pragma once

#include "Core/Data/DatabaseFailure.h"
#include "Core/Data/MenuTemplate.h"
#include "Platform/Base/Log.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>
#include <type_traits>

/// The database that application and extension share: menus, templates, preferences, plugins.
///
/// One connection for each process; one block at a time uses it. A block works with the connection
/// it is given and never waits for the main thread, which may be waiting for the database.
class AppDatabase {
public:
    /// Whether the application of an open-with template is installed.
    using OpenWithAvailable = std::function<bool(const MenuTemplate&)>;

    /// The user's database, opened on first use.
    static AppDatabase& shared();
    static QString defaultDatabaseURL();

    /// Opens the file. When it is missing, a copy of the seed takes its place.
    AppDatabase(const QString& file, const QString& seedFile,
        OpenWithAvailable openWithAvailable = isApplicationInstalled);
    ~AppDatabase();
    AppDatabase(const AppDatabase&) = delete;
    AppDatabase& operator=(const AppDatabase&) = delete;

    /// Runs `block(SQLite::Database&)`, whose statements all see one state of the data. Answers
    /// what the block returns; failures of SQLite arrive as AppError of the domain "SQLite".
    template <class Block> auto read(Block&& block) { return run(Access::Read, block); }
    /// For readers that could do nothing about a failure: it is logged with this message, and the
    /// fallback is the answer.
    template <class Block, class Result = std::invoke_result_t<Block&, SQLite::Database&>>
    Result readOr(
        const std::type_identity_t<Result>& fallback, const QString& message, Block&& block)
    {
        try {
            return read(block);
        } catch (const std::exception& error) {
            Log::error(message, ": ", error);
            return fallback;
        }
    }
    /// Like `read`, for a block that writes: all of it or, when something is thrown, nothing.
    template <class Block> auto write(Block&& block) { return run(Access::Write, block); }

    /// Throws nothing: the failure handler hears why it has failed. The store then stays closed
    /// until the file can be opened.
    void open();
    /// The same for callers that know a way out: the failure is thrown, and nobody else hears of
    /// it.
    void openOrThrow();
    void close();
    /// Lets go of the file, and opens it again by itself at the next use. When no process has it
    /// open, it holds everything: people may copy it or put another one in its place.
    void closeUntilUsed();
    bool isOpen();
    /// Called when a database can't be opened.
    static void setOpenFailureHandler(DatabaseFailure::Handler handler);

    /// A complete copy in one new file.
    void writeSnapshot(const QString& path);
    /// Brings the copy of a database that another version may have made up to date. Throws unless
    /// it is then a sound one of this application.
    static void checkFile(const QString& path);
    /// Puts a copy of the new file in the place of the database; between `close()` and `open()`.
    /// When that fails, everything is as it was.
    void replaceFile(const QString& newFile);

    /// Makes the factory menus again. Menu items of the user's own stay.
    void initializeDefaultMenuItems(
        const OpenWithAvailable& openWithAvailable = isApplicationInstalled);
    static bool isApplicationInstalled(const MenuTemplate& openWithTemplate);

    /// Makes the file that new databases begin with: templates, and no menu items yet.
    static void createSeed(const QString& path);

private:
    enum class Access { Read, Write };
    class Turn;
    struct Connection;

    template <class Block>
    auto run(Access access, Block& block) -> std::invoke_result_t<Block&, SQLite::Database&>
    {
        using Result = std::invoke_result_t<Block&, SQLite::Database&>;
        if constexpr (std::is_void_v<Result>) {
            runBlock(access, [&](SQLite::Database& database) { block(database); });
        } else {
            std::optional<Result> result;
            runBlock(access, [&](SQLite::Database& database) { result.emplace(block(database)); });
            return std::move(*result);
        }
    }
    void runBlock(Access access, const std::function<void(SQLite::Database&)>& block);
    void throwUnlessOpen() const;

    QString lockFile() const;
    void putFileInPlace() const;
    std::unique_ptr<Connection> connect() const;
    static void migrate(SQLite::Database& database);
    /// Those that every statement of the program can count on.
    static bool hasAllColumns(SQLite::Database& database);
    void followReplacedFile();
    /// Notices when the disk fails.
    void useConnection(const std::function<void()>& work);

    const QString m_file;
    const QString m_seedFile;
    const OpenWithAvailable m_openWithAvailable;

    std::mutex m_mutex;
    /// The thread whose turn it is.
    std::atomic<std::thread::id> m_owner;
    std::unique_ptr<Connection> m_connection;
    /// The next use opens the file: `open()` has failed, or nobody needed it for a while.
    bool m_isAwaited = false;
    /// The next use opens the file anew, when it is there.
    bool m_hasDiskFailed = false;
};
