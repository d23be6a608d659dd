#pragma once
#include "platform/store/sqldb.h"
#include <atomic>
#include <string>
#include <vector>

struct pg_conn;
struct pg_result;
class PostgresStatement;

/// Numbers are sent as BIGINT, texts and bytes as BYTEA. If a call gets no answer for some time, the connection is
/// closed, and the server drops all that belongs to it. A lost connection is not opened again.
///
/// The server may be far away, so the number of round trips matters. Statements are sent together with the next one
/// whose answer is needed, and each one still gets its own rows. Statements are not prepared, because that would take
/// another round trip.
class PostgresDb final : public SqlDb
{
public:
    /// The settings have a form such as "host=db1 dbname=quirn user=quirn" or "postgresql://db1/quirn". `host` and
    /// `password` are used if the settings do not have their own. If the settings name several servers, `other` chooses
    /// the one to which it is connected.
    explicit PostgresDb(const char *settings, const char *host = "", const char *password = "",
                        const PostgresDb *other = nullptr);
    ~PostgresDb() override;
    void execute(const char *sql) override;
    /// Sends a statement that sets up the connection, without waiting for the answer. If it fails, the connection is
    /// lost when the next answer is waited for.
    void prepareFor(const char *sql);
    bool isLost() const override { return lost.load(std::memory_order_acquire); }
    bool mayAnswer() const; // false if the connection has failed; true if it is only lost because nobody waits any more

    int querySocket() const;
    void takeNotices(); // reads the notifications that arrived after a LISTEN, and drops them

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
    // Statements whose answers are missing; null: the answer is not needed any more.
    std::vector<PostgresStatement *> sent;
    // Markers without an answer; the statements between two markers are executed as a whole or not at all.
    unsigned marks = 0;
    std::atomic<bool> lost{false};
};
