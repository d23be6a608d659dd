#include "platform/store/sqlitedb.h"
#include "platform/store/backend.h"
#include <sqlite3.h>
#include <unistd.h>

// Writers of other processes hold the file for well under a millisecond, so the waits start far shorter than SQLite's
// own.
static int waitWhileBusy(void *, int tries)
{
    constexpr int patience = 5000000; // microseconds, about
    constexpr int longest = 5000;
    int wait = tries < 8 ? 50 << tries : longest;
    if (tries > patience / longest)
        return 0;
    usleep(unsigned(wait));
    return 1;
}

SqliteDb::SqliteDb(const char *path)
{
    // Its count of allocated bytes is one lock for all threads. Refused when another library was faster: no harm.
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

SqliteDb::~SqliteDb()
{
    for (const Prepared &entry : prepared)
        sqlite3_finalize(entry.statement);
    sqlite3_close_v2(db);
}

void SqliteDb::fail() const { throwStoreError(sqlite3_errmsg(db)); }

void SqliteDb::execute(const char *sql)
{
    if (sqlite3_exec(db, sql, nullptr, nullptr, nullptr) != SQLITE_OK)
        fail();
}

int64_t SqliteDb::lastRowId() const { return sqlite3_last_insert_rowid(db); }

sqlite3_stmt *SqliteDb::prepare(const char *sql)
{
    for (const Prepared &entry : prepared)
        if (entry.sql == sql)
            return entry.statement;
    sqlite3_stmt *statement = nullptr;
    if (sqlite3_prepare_v3(db, sql, -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr) != SQLITE_OK)
        fail();
    prepared.push_back({sql, statement});
    return statement;
}

SqliteQuery::~SqliteQuery()
{
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
}

SqliteQuery &SqliteQuery::bind(std::string_view text)
{
    if (sqlite3_bind_text64(statement, ++bound, text.data() ? text.data() : "", text.size(), SQLITE_STATIC,
                            SQLITE_UTF8) != SQLITE_OK)
        db.fail();
    return *this;
}

SqliteQuery &SqliteQuery::bind(int64_t value)
{
    if (sqlite3_bind_int64(statement, ++bound, value) != SQLITE_OK)
        db.fail();
    return *this;
}

SqliteQuery &SqliteQuery::bind(const MemoryBuffer &value)
{
    if (sqlite3_bind_blob64(statement, ++bound, value.length() ? static_cast<const void *>(value.toByteArray()) : "",
                            value.length(), SQLITE_STATIC) != SQLITE_OK)
        db.fail();
    return *this;
}

bool SqliteQuery::next()
{
    int result = sqlite3_step(statement);
    if (result == SQLITE_ROW)
        return true;
    if (result != SQLITE_DONE)
        db.fail();
    return false;
}

int64_t SqliteQuery::number(int column) const { return sqlite3_column_int64(statement, column); }

const char *SqliteQuery::text(int column) const
{
    const unsigned char *text = sqlite3_column_text(statement, column);
    return text ? reinterpret_cast<const char *>(text) : "";
}

std::string_view SqliteQuery::bytes(int column) const
{
    const void *data = sqlite3_column_blob(statement, column);
    return {data ? static_cast<const char *>(data) : "", size_t(sqlite3_column_bytes(statement, column))};
}
