/*
 * Computes rows from their number alone and loads the same ones into PostgreSQL or Redis. A
 * MadeRows hands the loaders functions instead of data, so the rows need not be in memory
 * together. PostgreSQL gets them as one binary COPY and is indexed afterwards; Redis gets them as
 * large MSET commands over a Unix socket. There a command is built with begin and put, then sent,
 * and its reply must be read to the end before the next one, because send drops what was received.
 */
#pragma once

// Other stores of keys and values, as servers of the benchmark's own with the same rows.

#include "bench/report.h"
#include "platform/core/error.h"
#include "tests/kit/postgres.h"

#include <cstdint>
#include <cstring>
#include <libpq-fe.h>
#include <memory>
#include <stdexcept>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>

/// Spreads numbers over all 64 bits.
inline uint64_t mix(uint64_t x)
{
    // Each step can be undone, so different numbers give different results.
    x += 0x9E3779B97F4A7C15;
    x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9;
    x = (x ^ x >> 27) * 0x94D049BB133111EB;
    return x ^ x >> 31;
}

// Filled in words of 8 bytes by payloadAt, so the size must stay a multiple of 8.
struct Payload
{
    char bytes[40];
};
inline Payload payloadAt(uint64_t i)
{
    Payload payload;
    for (unsigned at = 0; at < sizeof(payload); at += 8) {
        const uint64_t noise = mix(i * 8 + at);
        memcpy(payload.bytes + at, &noise, 8);
    }
    return payload;
}

/// Letters, so that each form of a reply has them as they are.
inline Payload nameAt(uint64_t i)
{
    Payload name = payloadAt(i);
    // Without the cast, a negative char would leave a negative remainder and give no letter. Byte
    // 200 gives 200 % 26 = 18, an 's'.
    for (char &c : name.bytes)
        c = char('a' + uint8_t(c) % 26);
    return name;
}
// Points into the argument, which must outlive the view. No zero byte follows the 40 bytes.
inline std::string_view viewOf(const Payload &name) { return {name.bytes, sizeof(name.bytes)}; }

template <class N> void putNumber(std::string &out, N number) // big-endian
{
    // Counts down from the highest byte: int16_t(2) is appended as 0, 2. Negative numbers are
    // sign-extended first, so -1 gives only 0xFF bytes.
    for (unsigned at = sizeof(N); at--;)
        out += char(uint64_t(number) >> (8 * at));
}

/// What is loaded: row i has this key and this value.
struct MadeRows
{
    uint64_t count;
    // Must not repeat a key: the unique index could not be created, and Redis would keep only the
    // last value.
    uint64_t (*keyAt)(uint64_t i);
    Payload (*payloadAt)(uint64_t i);
    std::string (*textOf)(uint64_t key); // for stores whose keys are text
};

/// A connection to PostgreSQL.
class Database
{
public:
    explicit Database(const std::string &settings) : connection(PQconnectdb(settings.c_str()))
    {
        if (PQstatus(connection) != CONNECTION_OK)
            fail();
    }
    ~Database() { PQfinish(connection); }
    Database(const Database &) = delete;
    Database &operator=(const Database &) = delete;

    // Anything but the expected status throws, so a statement that starts a COPY has to name
    // PGRES_COPY_IN.
    void run(const char *statement, ExecStatusType expected = PGRES_COMMAND_OK)
    {
        std::unique_ptr<PGresult, void (*)(PGresult *)> result(PQexec(connection, statement), PQclear);
        if (PQresultStatus(result.get()) != expected)
            fail();
    }
    /// The table r with the columns k and p; `type`: of p.
    void load(const MadeRows &rows, const std::string &type)
    {
        run("SET maintenance_work_mem = '1GB'");
        // FREEZE is only allowed if the table was created in the same transaction.
        run("BEGIN");
        run(("CREATE UNLOGGED TABLE r(k bigint, p " + type + ")").c_str());
        run("COPY r FROM STDIN (FORMAT binary, FREEZE)", PGRES_COPY_IN); // leaves nothing for VACUUM to do
        // The length is given because the header contains zero bytes, at which a plain C string
        // would end.
        std::string data("PGCOPY\n\377\r\n\0\0\0\0\0\0\0\0\0", 19);
        for (uint64_t i = 0; i < rows.count; ++i) {
            const Payload payload = rows.payloadAt(i);
            // A row is its number of columns, then each column's length and bytes: 2 + 4 + 8 + 4 +
            // 40 = 58 bytes. With the header, the first block is therefore sent after 17242 rows.
            putNumber(data, int16_t(2));
            putNumber(data, int32_t(8));
            putNumber(data, rows.keyAt(i));
            putNumber(data, int32_t(sizeof(payload)));
            data.append(payload.bytes, sizeof(payload));
            if (data.size() > 1000000) {
                PQputCopyData(connection, data.data(), int(data.size()));
                data.clear();
            }
        }
        // A column count of -1 marks the end of the data.
        putNumber(data, int16_t(-1));
        PQputCopyData(connection, data.data(), int(data.size()));
        PQputCopyEnd(connection, nullptr);
        // Errors in the rows are reported here. The results must be fetched until there are none,
        // or the connection accepts no further command.
        while (PGresult *result = PQgetResult(connection)) {
            if (PQresultStatus(result) != PGRES_COMMAND_OK)
                fail();
            PQclear(result);
        }
        run("COMMIT");
        // The index includes p, so a lookup by k can be answered from it without reading the
        // table.
        run("CREATE UNIQUE INDEX ON r(k) INCLUDE (p)");
        // VACUUM cannot run inside a transaction, hence after the COMMIT.
        run("VACUUM ANALYZE r");
    }

    pid_t queryProcess() const { return PQbackendPID(connection); } // its own, in the server

protected:
    [[noreturn]] void fail() { throw std::runtime_error(PQerrorMessage(connection)); }

    PGconn *const connection;
};

/// Its buffers hold the table and its index. All of its processes get as much time as one other program: see
/// preload/onesession.cpp. They keep the memory of a query for the next one, as mapping it anew takes long in some
/// virtual machines.
inline void keepInMemory(PrivatePostgres &server, uint16_t port = 0)
{
    const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    // Takes effect only when the server starts, which is why it is stopped and started below. Both
    // connections are temporaries and closed before that.
    Database(server.settings()).run("ALTER SYSTEM SET shared_buffers = '3GB'");
    Database(server.settings()).run("ALTER SYSTEM SET jit = off");
    server.stop();
    if (port)
        server.listenOn(port);
    const std::pair<const char *, std::string> environment[] = {{"LD_PRELOAD", build / "lib/libbenchonesession.so"},
                                                                {"MALLOC_TRIM_THRESHOLD_", "268435456"},
                                                                {"MALLOC_TOP_PAD_", "16777216"},
                                                                {"MALLOC_MMAP_THRESHOLD_", "268435456"}};
    // The server inherits these variables from this process. They are removed after the start, so
    // that programs started later do not get them.
    for (const auto &[name, value] : environment)
        setenv(name, value.c_str(), 1);
    server.start();
    for (const auto &each : environment)
        unsetenv(each.first);
}

/// A connection to Redis.
class Redis
{
public:
    explicit Redis(const std::string &path) : handle(socket(AF_UNIX, SOCK_STREAM, 0))
    {
        sockaddr_un address{AF_UNIX, {}};
        // The path and its terminating zero must fit into sun_path.
        memcpy(address.sun_path, path.c_str(), path.size() + 1);
        // The server may still be starting: tries again every 10 ms, 500 times, so gives up after
        // about 5 seconds.
        for (int attempt = 0; connect(handle, reinterpret_cast<sockaddr *>(&address), sizeof(address)); ++attempt)
            if (attempt == 500 || usleep(10000))
                throw std::runtime_error("Cannot connect to Redis");
    }
    ~Redis() { close(handle); }
    Redis(const Redis &) = delete;
    Redis &operator=(const Redis &) = delete;

    void load(const MadeRows &rows)
    {
        constexpr unsigned rowsOfCommand = 10000;
        for (uint64_t i = 0; i < rows.count;) {
            const uint64_t end = std::min<uint64_t>(rows.count, i + rowsOfCommand);
            // Two arguments a row, key and value. For 25000 rows there are three commands, the
            // last with 5000 rows and 10000 arguments.
            begin("MSET", 2 * (end - i));
            for (; i < end; ++i) {
                const std::string key = rows.textOf(rows.keyAt(i));
                const Payload payload = rows.payloadAt(i);
                put(key.data(), key.size());
                put(&payload, sizeof(payload));
            }
            send();
            readLine();
        }
    }

protected:
    void begin(const char *name, uint64_t arguments)
    {
        // The protocol counts the name too: MSET with one row has 2 arguments and begins with
        // "*3".
        command = "*" + std::to_string(arguments + 1) + "\r\n";
        put(name, strlen(name));
    }
    void put(const void *bytes, size_t length)
    {
        // As the length goes ahead, the bytes may be anything, line ends included.
        command.append("$").append(std::to_string(length)).append("\r\n");
        command.append(static_cast<const char *>(bytes), length).append("\r\n");
    }
    void send()
    {
        // A write may take only a part of the command.
        for (size_t sent = 0; sent < command.size();) {
            const ssize_t more = write(handle, command.data() + sent, command.size() - sent);
            if (more <= 0)
                throw std::runtime_error("Cannot write to Redis");
            sent += size_t(more);
        }
        received.clear();
        next = 0;
    }
    /// The next bytes of the reply.
    const char *read(size_t length)
    {
        while (received.size() < next + length)
            readMore();
        // The pointer holds until the next read, readLine or send, which may move or clear the
        // buffer.
        return received.data() + std::exchange(next, next + length);
    }
    void readLine()
    {
        size_t end;
        while ((end = received.find('\n', next)) == received.npos)
            readMore();
        // A reply that begins with '-' is an error, and its text becomes the exception's.
        if (received[next] == '-')
            throw std::runtime_error(received.substr(next, end - next));
        next = end + 1;
    }

private:
    void readMore()
    {
        const size_t had = received.size();
        // Makes room for 256 KiB, waits until something arrives, and then cuts the buffer to what
        // came. Callers repeat this until they have enough.
        received.resize(had + 0x40000);
        const ssize_t got = ::read(handle, received.data() + had, received.size() - had);
        if (got <= 0)
            throw std::runtime_error("Cannot read from Redis");
        received.resize(had + size_t(got));
    }

    const int handle;
    std::string command, received;
    // Where the unread part of `received` begins.
    size_t next = 0;
};

/// A Redis of one's own, with a socket in the directory and, unless it is 0, on that port of this machine.
class PrivateRedis
{
public:
    // Both processes go on from the fork: the parent returns, the child becomes the server. `path`
    // is declared before `server`, so the child has it already.
    explicit PrivateRedis(const std::string &directory, uint16_t port = 0) : path(directory + "/redis"), server(fork())
    {
        if (server)
            return;
        // The kernel kills the server when the thread that forked it ends, even if the destructor
        // does not run. So that thread has to live as long as the server is needed.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        execlp("redis-server", "redis-server", "--port", std::to_string(port).c_str(), "--bind", "127.0.0.1",
               "--unixsocket", path.c_str(), "--io-threads", "4", "--save", "", "--daemonize", "no", "--logfile",
               "/dev/null", nullptr);
        // Reached only if the program could not be started. _exit keeps the child from running the
        // exit handlers it copied from the parent. The parent notices only when connecting fails.
        _exit(127);
    }
    ~PrivateRedis()
    {
        kill(server, SIGKILL);
        // Collects the process, so that no zombie is left and the server has ended when the
        // destructor returns.
        waitpid(server, nullptr, 0);
    }
    PrivateRedis(const PrivateRedis &) = delete;
    PrivateRedis &operator=(const PrivateRedis &) = delete;
    const std::string path;

private:
    const pid_t server;
};
