/*
 * Runs SQL on one SQLite file, through a connection that it owns and closes when destroyed.
 */
#pragma once
#include "platform/store/sqldb.h"

struct sqlite3;

class SqliteDb final : public SqlDb
{
public:
    explicit SqliteDb(const char *path);
    ~SqliteDb() override;
    void execute(const char *sql) override;

private:
    std::unique_ptr<SqlStatement> prepare(const char *literal) override;

    sqlite3 *db = nullptr;
};
