#include "platform/store/postgresdb.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/onfailure.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"
#include "platform/store/backend.h"
#include "platform/threads/thread.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <endian.h>
#include <libpq-fe.h>
#include <openssl/crypto.h>
#include <poll.h>
#include <unistd.h>
#include <utility>

namespace {

// Makes one line of messages such as "server closed the connection\n\tThis probably means ...".
std::string oneLine(const char *message)
{
    std::string line;
    for (; *message; ++message) {
        bool isSpace = *message == '\n' || *message == '\t' || *message == ' ';
        if (!isSpace)
            line += *message;
        else if (!line.empty() && line.back() != ' ')
            line += ' ';
    }
    while (!line.empty() && line.back() == ' ')
        line.pop_back();
    return line;
}

struct FreeResult
{
    void operator()(PGresult *result) const { PQclear(result); }
};
using Result = std::unique_ptr<PGresult, FreeResult>;

} // namespace

constexpr unsigned usualPatienceMs = 20000;
std::atomic<unsigned> storePatienceMs{usualPatienceMs};

namespace {

constexpr int lookEveryMs = 50;
[[maybe_unused]] const int keepsOpenSsl = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

/// Throws if the thread does not wait any longer.
void checkPatience(unsigned unansweredMs)
{
    constexpr unsigned unusualMs = 3000;
    StoreReadScope::check(unansweredMs);
    if (unansweredMs > unusualMs && isDueAgain("the database has not answered"))
        logOperatorWarning("The database of the cluster store has not answered for %u seconds. Perhaps another "
                           "transaction, such as that of an open psql, holds a lock on its tables",
                           unusualMs / 1000);
    if (unansweredMs <= storePatienceMs)
        return;
    if (storePatienceMs != usualPatienceMs) // the process is about to end, so the next question need not wait
        storePatienceMs = 0;
    throwStoreError("the database does not answer");
}

/// Opens a connection. libpq cannot be told to end an attempt, so whoever does not wait any longer leaves it to this
/// thread. It may even run when the process ends. Then the libraries must not release what it needs.
class Attempt final : public Thread
{
public:
    using Options = std::vector<std::pair<const char *, std::string>>;

    explicit Attempt(Options &&options) : Thread("store connection"), options(std::move(options))
    {
        [[maybe_unused]] static const int isRegistered = on_exit(endAtOnce, nullptr);
        ++numAttempts;
    }
    ~Attempt() override
    {
        PQfinish(connection);
        --numAttempts;
    }

    PGconn *connection = nullptr; // set when the thread has ended

private:
    static void endAtOnce(int status, void *)
    {
        if (!numAttempts)
            return;
        fflush(nullptr);
        _exit(status);
    }
    int run() override
    {
        std::vector<const char *> names, values;
        for (const auto &[name, value] : options) {
            names.push_back(name);
            values.push_back(value.c_str());
        }
        names.push_back(nullptr);
        values.push_back(nullptr);
        connection = PQconnectdbParams(names.data(), values.data(), 1);
        for (auto &[name, value] : options)
            OPENSSL_cleanse(value.data(), value.size()); // one is the password
        return 0;
    }

    static inline std::atomic<unsigned> numAttempts{0};
    Options options;
};

std::string orNothing(const char *text) { return text ? text : ""; }

} // namespace

PostgresDb::PostgresDb(const char *settings, const char *host, const char *password, const PostgresDb *other)
{
    const PGconn *same = other ? other->connection : nullptr;
    // Later settings override earlier ones. The settings text is expanded at the position of "dbname".
    const Owned<Attempt> attempt(new Attempt({{"host", orNothing(host)},
                                              {"password", orNothing(password)},
                                              {"connect_timeout", "5"},
                                              {"keepalives_idle", "5"},
                                              {"keepalives_interval", "5"},
                                              {"keepalives_count", "3"},
                                              {"tcp_user_timeout", std::to_string(usualPatienceMs)},
                                              {"target_session_attrs", "read-write"},
                                              {"application_name", "quirn"},
                                              {"dbname", orNothing(settings)},
                                              {"host", orNothing(PQhost(same))},
                                              {"hostaddr", orNothing(PQhostaddr(same))},
                                              {"port", orNothing(PQport(same))}}));
    attempt->start();
    for (const ElapsedTimer timer; !attempt->join(lookEveryMs);)
        checkPatience(timer.elapsedMs());
    if (PQstatus(attempt->connection) != CONNECTION_OK)
        throwStoreError(oneLine(PQerrorMessage(attempt->connection)).c_str());
    connection = std::exchange(attempt->connection, nullptr);
    PQsetNoticeProcessor(
        connection, [](void *, const char *) {}, nullptr);
    PQsetnonblocking(connection, 1);
}

PostgresDb::~PostgresDb() { PQfinish(connection); }

void PostgresDb::fail()
{
    std::string reason = oneLine(PQerrorMessage(connection));
    if (PQstatus(connection) != CONNECTION_OK)
        lost.store(true, std::memory_order_release);
    throwStoreError(reason.empty() ? "the connection is lost" : reason.c_str());
}

void PostgresDb::waitForServer(short events)
{
    // After a failure, the answer may still arrive, and could then not be told from the next one.
    const OnFailure giveUp([this] { lost.store(true, std::memory_order_release); });
    pollfd socket{PQsocket(connection), events, 0};
    for (const ElapsedTimer timer; poll(&socket, 1, lookEveryMs) == 0;)
        checkPatience(timer.elapsedMs());
}

void PostgresDb::checkLive() const
{
    if (isLost())
        throwStoreError("the connection is lost");
}

void PostgresDb::flush()
{
    for (int more; (more = PQflush(connection)) != 0;) {
        if (more < 0)
            fail();
        waitForServer(POLLIN | POLLOUT);
        if (!PQconsumeInput(connection))
            fail();
    }
}

PGresult *PostgresDb::takeResult()
{
    while (PQisBusy(connection)) {
        waitForServer(POLLIN);
        if (!PQconsumeInput(connection))
            fail();
    }
    PGresult *result = PQgetResult(connection);
    if (!result && PQstatus(connection) != CONNECTION_OK)
        fail();
    return result;
}

[[noreturn]] static void throwFailure(const PGresult &failure)
{
    const char *state = PQresultErrorField(&failure, PG_DIAG_SQLSTATE);
    // lock_timeout, or a deadlock with a backup that is being restored
    if (state && (strcmp(state, "55P03") == 0 || strcmp(state, "40P01") == 0))
        throwStoreBusy();
    if (state && strcmp(state, "22012") == 0) // division by zero
        throwStoreConflict();
    throwStoreError(oneLine(PQresultErrorMessage(&failure)).c_str());
}

void PostgresDb::execute(const char *sql)
{
    checkLive();
    // This is a ROLLBACK, so the results of earlier statements do not matter any more.
    if (PQpipelineStatus(connection) != PQ_PIPELINE_OFF) {
        try {
            finish();
        } catch (...) {
            dropCaught();
        }
        checkLive();
    }
    if (!PQsendQuery(connection, sql))
        fail();
    flush();
    Result failure;
    while (Result next{takeResult()})
        if (PQresultStatus(next.get()) == PGRES_FATAL_ERROR && !failure)
            failure = std::move(next);
    if (failure)
        throwFailure(*failure);
}

void PostgresDb::prepareFor(const char *sql)
{
    send(nullptr, sql, 0, nullptr, nullptr, nullptr);
    mark();
}

// Sends a statement without waiting for its answer.
void PostgresDb::send(PostgresStatement *asking, const char *literal, int count, const char *const *starts,
                      const int *lengths, const int *formats)
{
    checkLive();
    if (!PQenterPipelineMode(connection) ||
        !PQsendQueryParams(connection, literal, count, nullptr, starts, lengths, formats, 1))
        fail();
    sent.push_back(asking);
}

void PostgresDb::mark()
{
    if (!PQpipelineSync(connection))
        fail();
    ++marks;
}

bool PostgresDb::mayAnswer() const { return PQstatus(connection) == CONNECTION_OK; }

int PostgresDb::querySocket() const { return PQsocket(connection); }

void PostgresDb::takeNotices()
{
    if (!PQconsumeInput(connection))
        fail();
    while (PGnotify *notice = PQnotifies(connection))
        PQfreemem(notice);
}

class PostgresStatement final : public SqlStatement
{
public:
    PostgresStatement(PostgresDb &db, const char *literal) : db(db), literal(literal) {}

    void bindText(int parameter, std::string_view text) override { bindBytes(parameter, text); }
    void bindBytes(int parameter, std::string_view bytes) override
    {
        Value &value = at(parameter);
        value.start = bytes.data() ? bytes.data() : "";
        value.length = bytes.size();
    }
    void bindNumber(int parameter, int64_t number) override
    {
        Value &value = at(parameter);
        value.number = htobe64(uint64_t(number));
        value.start = nullptr; // a number is stored in the value itself, and the list may still move
        value.length = sizeof value.number;
    }
    bool next() override
    {
        await();
        return ++row < PQntuples(result.get());
    }
    void ask() override { run(); }
    void run() override
    {
        if (!isSent)
            send();
    }
    bool holds() override
    {
        run();
        return true; // otherwise the server reports a division by zero
    }
    int64_t answer() override
    {
        await();
        row = 0;
        return PQntuples(result.get()) ? number(0) : 0;
    }
    int64_t number(int column) const override
    {
        const char *value = PQgetvalue(result.get(), row, column);
        switch (PQgetlength(result.get(), row, column)) {
        case 8: {
            uint64_t wide;
            memcpy(&wide, value, sizeof wide);
            return int64_t(be64toh(wide));
        }
        case 4: {
            uint32_t narrow;
            memcpy(&narrow, value, sizeof narrow);
            return int32_t(be32toh(narrow));
        }
        }
        return 0;
    }
    std::string_view bytes(int column) const override
    {
        return {PQgetvalue(result.get(), row, column), size_t(PQgetlength(result.get(), row, column))};
    }
    void reset() override
    {
        if (isSent && !result)
            std::replace(db.sent.begin(), db.sent.end(), this, static_cast<PostgresStatement *>(nullptr));
        isSent = false;
        result.reset();
        row = -1;
        values.clear();
    }

    Result result; // received from the connection

private:
    struct Value
    {
        const char *start = nullptr;
        size_t length = 0;
        uint64_t number = 0;
    };
    Value &at(int parameter)
    {
        if (values.size() < size_t(parameter))
            values.resize(size_t(parameter));
        return values[size_t(parameter) - 1];
    }
    void send()
    {
        std::vector<const char *> starts;
        std::vector<int> lengths, formats(values.size(), 1);
        for (const Value &value : values) {
            if (value.length > size_t(INT32_MAX))
                throwStoreError("an entry is too large");
            starts.push_back(value.start ? value.start : reinterpret_cast<const char *>(&value.number));
            lengths.push_back(int(value.length));
        }
        db.send(this, literal, int(values.size()), starts.data(), lengths.data(), formats.data());
        isSent = true;
    }
    void await()
    {
        run();
        if (!result)
            db.finish();
        if (!result)
            throwStoreError("the transaction has failed already");
    }

    PostgresDb &db;
    const char *literal;
    std::vector<Value> values;
    bool isSent = false;
    int row = -1;
};

// Waits for the answers of all that was sent, and throws the first error. After an error, the server has skipped
// everything up to the next marker.
void PostgresDb::finish()
{
    mark();
    flush();
    Result failure;
    for (auto asking = sent.begin(); marks;) {
        Result next(takeResult());
        if (!next)
            continue; // the answer of the next statement follows
        if (PQresultStatus(next.get()) == PGRES_PIPELINE_SYNC) {
            --marks;
            continue;
        }
        PostgresStatement *asked = *asking++;
        switch (PQresultStatus(next.get())) {
        case PGRES_PIPELINE_ABORTED:
            break;
        case PGRES_FATAL_ERROR:
            if (marks > 1)
                lost.store(true, std::memory_order_release); // the connection was not set up as it has to be
            if (!failure)
                failure = std::move(next);
            break;
        default:
            if (asked)
                asked->result = std::move(next);
        }
    }
    sent.clear();
    if (!PQexitPipelineMode(connection))
        fail();
    if (failure)
        throwFailure(*failure);
}

std::unique_ptr<SqlStatement> PostgresDb::prepare(const char *literal)
{
    return std::make_unique<PostgresStatement>(*this, literal);
}
