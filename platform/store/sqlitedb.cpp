#include "platform/store/sqlitedb.h"
#include "platform/store/backend.h"
#include <sqlite3.h>
#include <unistd.h>

// Writers of other processes lock the file for much less than a millisecond. So the first waits are much shorter than
// SQLite's own.
static int waitWhileBusy(void *, int tries)
{
    constexpr int patience = 5000000; // in microseconds, approximately
    constexpr int longest = 5000;
    int wait = tries < 8 ? 50 << tries : longest;
    if (tries > patience / longest)
        return 0;
    usleep(unsigned(wait));
    return 1;
}

SqliteDb::SqliteDb(const char *path)
{
    // SQLite's count of allocated bytes needs a lock for all threads. The call is refused if another library has
    // initialised SQLite before, which does no harm.
    static const int counted = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    (void)counted;
    int result = sqlite3_open_v2(
        path, &db, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_PRIVATECACHE,
        nullptr);
    if (result != SQLITE_OK) {
        StringBuffer reason(db ? sqlite3_errmsg(db) : sqlite3_errstr(result));
        sqlite3_close_v2(db);
        throwStoreError(reason.append(": ").append(path).text());
    }
    sqlite3_busy_handler(db, waitWhileBusy, nullptr);
}

// Statements may be finalized later. The last one closes the file.
SqliteDb::~SqliteDb() { sqlite3_close_v2(db); }

[[noreturn]] static void fail(sqlite3 *db)
{
    if ((sqlite3_errcode(db) & 0xFF) == SQLITE_BUSY)
        throwStoreBusy();
    throwStoreError(sqlite3_errmsg(db));
}

static void check(sqlite3 *db, int result)
{
    if (result != SQLITE_OK)
        fail(db);
}

void SqliteDb::execute(const char *sql) { check(db, sqlite3_exec(db, sql, nullptr, nullptr, nullptr)); }

namespace {

class SqliteStatement final : public SqlStatement
{
public:
    SqliteStatement(sqlite3 *db, const char *literal) : db(db)
    {
        check(db, sqlite3_prepare_v3(db, literal, -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr));
    }
    ~SqliteStatement() override { sqlite3_finalize(statement); }

    void bindText(int parameter, std::string_view text) override
    {
        check(db, sqlite3_bind_text64(statement, parameter, text.data() ? text.data() : "", text.size(), SQLITE_STATIC,
                                      SQLITE_UTF8));
    }
    void bindBytes(int parameter, std::string_view bytes) override
    {
        check(db, sqlite3_bind_blob64(statement, parameter, bytes.data(), bytes.size(), SQLITE_STATIC));
    }
    void bindNumber(int parameter, int64_t value) override
    {
        check(db, sqlite3_bind_int64(statement, parameter, value));
    }
    bool next() override
    {
        int result = sqlite3_step(statement);
        if (result != SQLITE_ROW && result != SQLITE_DONE)
            fail(db);
        return result == SQLITE_ROW;
    }
    void run() override
    {
        bool more = next();
        for (first = more ? number(0) : 0; more;)
            more = next();
    }
    bool holds() override
    {
        run();
        return first != 0;
    }
    int64_t answer() override { return first; }
    int64_t number(int column) const override { return sqlite3_column_int64(statement, column); }
    std::string_view bytes(int column) const override
    {
        const void *data = sqlite3_column_blob(statement, column);
        if (!data && sqlite3_errcode(db) == SQLITE_NOMEM) // otherwise the entry would seem to be empty
            fail(db);
        return {data ? static_cast<const char *>(data) : "", size_t(sqlite3_column_bytes(statement, column))};
    }
    void reset() override
    {
        sqlite3_reset(statement);
        sqlite3_clear_bindings(statement);
    }

private:
    sqlite3 *db;
    sqlite3_stmt *statement = nullptr;
    int64_t first = 0;
};

} // namespace

std::unique_ptr<SqlStatement> SqliteDb::prepare(const char *literal)
{
    return std::make_unique<SqliteStatement>(db, literal);
}
