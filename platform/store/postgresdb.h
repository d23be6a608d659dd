#pragma once
#include "platform/store/sqldb.h"
#include <atomic>
#include <string>
#include <vector>

struct pg_conn;
struct pg_result;
class PostgresStatement;

/// Numbers travel as BIGINT, texts and bytes as BYTEA. A call that gets no answer for a while loses the connection, and
/// with it whatever the server kept for it; a lost one stays lost.
///
/// The server may be far away, so what counts is how often somebody waits for it: statements go out together with the
/// next one that is waited for, each then has its own rows, and none is prepared, which would be a way of its own.
class PostgresDb final : public SqlDb
{
public:
    /// Settings as in "host=db1 dbname=quirn user=quirn" or "postgresql://db1/quirn"; the host and the password given
    /// apart hold where the settings name none.
    explicit PostgresDb(const char *settings, const char *host = "", const char *password = "");
    ~PostgresDb() override;
    void execute(const char *sql) override;
    /// One statement that makes the connection what it has to be. Nobody waits for it; if it fails, the connection is
    /// lost with the first that is waited for.
    void prepareFor(const char *sql);
    bool isLost() const override { return lost.load(std::memory_order_acquire); }

    int querySocket() const;
    void takeNotices(); // that have arrived, after a LISTEN; drops them

private:
    friend class PostgresStatement;
    std::unique_ptr<SqlStatement> prepare(const char *literal) override;
    void send(PostgresStatement *asking, const char *literal, int count, const char *const *starts, const int *lengths,
              const int *formats);
    void mark();
    void finish();
    pg_result *takeResult();
    void flush();
    void waitForServer(short events);
    [[noreturn]] void fail();
    void checkLive() const;

    pg_conn *connection = nullptr;
    std::vector<PostgresStatement *> sent; // without an answer yet; null: nobody wants it any more
    unsigned marks = 0; // sent without an answer: what stands between two is done whole or not at all
    std::atomic<bool> lost{false};
};
