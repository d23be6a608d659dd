// One connection to a SQLite file, with its statements prepared once.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/text.h"
#include <string_view>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

/// For one thread at a time. Failures are IPilkClient_Exceptions.
class SqliteDb
{
public:
    explicit SqliteDb(const char *path);
    ~SqliteDb();
    SqliteDb(const SqliteDb &) = delete;
    SqliteDb &operator=(const SqliteDb &) = delete;

    void execute(const char *sql);
    int64_t lastRowId() const;
    [[noreturn]] void fail() const;

private:
    friend class SqliteQuery;
    sqlite3_stmt *prepare(const char *sql);

    struct Prepared
    {
        const char *sql; // a literal: found by its address
        sqlite3_stmt *statement;
    };
    sqlite3 *db = nullptr;
    std::vector<Prepared> prepared;
};

/// One run of a statement. What it gives is valid until the next step; bound texts must outlive it.
class SqliteQuery
{
public:
    SqliteQuery(SqliteDb &db, const char *literal) : db(db), statement(db.prepare(literal)) {}
    ~SqliteQuery();
    SqliteQuery(const SqliteQuery &) = delete;
    SqliteQuery &operator=(const SqliteQuery &) = delete;

    SqliteQuery &bind(std::string_view text);
    SqliteQuery &bind(const char *text) { return bind(std::string_view(text)); }
    SqliteQuery &bind(int64_t value);
    SqliteQuery &bind(const MemoryBuffer &bytes);

    bool next(); // false: no further row
    void run()
    {
        while (next()) {
        }
    }
    int64_t number(int column) const;
    const char *text(int column) const;
    std::string_view bytes(int column) const;

private:
    SqliteDb &db;
    sqlite3_stmt *statement;
    int bound = 0;
};
