#include "bench/report.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/index/keybuilder.h"
#include "platform/index/keycache.h"
#include "platform/index/keyindex.h"
#include "platform/io/file.h"
#include "platform/io/stream.h"
#include "platform/runtime/record.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <functional>
#include <memory>
#include <sqlite3.h>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>
#ifdef HAVE_LMDB
#include <lmdb.h>
#endif

// Reads a mapped index of 10 million rows through its key manager, beside the same rows in a sorted array, in LMDB and
// in SQLite, both mapped. All is in the page cache. Each figure is the best of several rounds, taken in turn.
//
// index [directory for 3 GB] [million rows]

static constexpr unsigned lookups = 100000; // of each thread in a round
static constexpr unsigned rounds = 7, numThreads = 8;

static void require(bool ok, const char *what)
{
    if (ok)
        return;
    std::fprintf(stderr, "Failed: %s\n", what);
    std::exit(1);
}

static uint64_t mix(uint64_t x)
{
    x += 0x9E3779B97F4A7C15;
    x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9;
    x = (x ^ x >> 27) * 0x94D049BB133111EB;
    return x ^ x >> 31;
}

// ---- Rows --------------------------------------------------------------------------------------------------------

struct Key // big-endian, like the file position
{
    byte bytes[8];
    uint64_t value() const
    {
        uint64_t stored;
        memcpy(&stored, bytes, 8);
        return __builtin_bswap64(stored);
    }
};
struct Row
{
    Key key;
    byte payload[60], position[8];
};
static_assert(sizeof(Row) == 76);
static const char layout[] = "bigunsigned8 key; payload: string30 text; data30 noise; bigunsigned8 p @fileposition";

static void put(byte *to, uint64_t value)
{
    value = __builtin_bswap64(value);
    memcpy(to, &value, 8);
}

// Keys with gaps; half of the payload is words, half is noise.
static std::vector<Row> makeRows(size_t count)
{
    std::vector<std::string> towns(2000);
    for (size_t i = 0; i < towns.size(); i++) {
        for (unsigned letter = 0; letter < 5 + mix(i) % 9; letter++)
            towns[i] += char('a' + mix(i * 16 + letter) % 26);
        towns[i].resize(20, ' ');
    }
    static const char *const states[] = {"ACTIVE    ", "CLOSED    ", "PENDING   ", "SUSPENDED ", "NEW       "};
    std::vector<Row> rows(count);
    uint64_t key = 1000;
    for (size_t i = 0; i < count; i++) {
        Row &row = rows[i];
        const uint64_t random = mix(i);
        put(row.key.bytes, key += 1 + (random >> 8) % 2000);
        memcpy(row.payload, towns[random % 2000].data(), 20);
        memcpy(row.payload + 20, states[(random >> 20) % 5], 10);
        for (unsigned at = 30; at < 60; at += 6) {
            const uint64_t noise = mix(random + at);
            memcpy(row.payload + at, &noise, 6);
        }
        put(row.position, i * 300 + random % 64);
    }
    return rows;
}

static void use(const Row &row) { asm volatile("" : : "r"(&row) : "memory"); }

// ---- Those that are compared ---------------------------------------------------------------------------------------

// One thread's way to the rows. All keys are there.
struct Reader
{
    virtual ~Reader() = default;
    virtual void find(const Key &wanted) = 0;
    virtual void scan(const Key &from, unsigned count) = 0;
};

class alignas(64) IndexReader : public Reader // each on cache lines of its own, as they work at once
{
public:
    IndexReader(const RtlRecord &record, IKeyIndex *key)
        : record(record), manager(createLocalKeyManager(record, key, nullptr, true, true))
    {
    }
    void find(const Key &wanted) override
    {
        isWild = false;
        manager->clearFilter();
        manager->append(FFnone, createValueFilter(record, 0, 8, wanted.bytes));
        manager->sealFilter();
        manager->rewind(false);
        require(manager->nextMatch(), "find a key");
        take();
    }
    void scan(const Key &from, unsigned count) override
    {
        if (!isWild) {
            manager->clearFilter();
            manager->sealFilter();
            isWild = true;
        }
        manager->rewind(false);
        bool found = manager->skipTo(0, 8, from.bytes);
        for (unsigned i = 0; i < count; i++, found = manager->nextMatch()) {
            require(found, "read on");
            take();
        }
    }

private:
    void take()
    {
        Row row;
        memcpy(&row, manager->queryRow(), sizeof(row));
        use(row);
    }

    const RtlRecord &record;
    Owned<IKeyManager> manager;
    bool isWild = false;
};

class ArrayReader : public Reader
{
public:
    explicit ArrayReader(const std::vector<Row> &rows) : rows(rows) {}
    void find(const Key &wanted) override { scan(wanted, 1); }
    void scan(const Key &from, unsigned count) override
    {
        auto found = std::lower_bound(rows.begin(), rows.end(), from.value(),
                                      [](const Row &row, uint64_t key) { return row.key.value() < key; });
        for (unsigned i = 0; i < count; i++) {
            Row row = found[i];
            use(row);
        }
    }

private:
    const std::vector<Row> &rows;
};

class SqliteReader : public Reader
{
public:
    explicit SqliteReader(const std::string &path, bool isNew = false)
    {
        const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
        require(sqlite3_open_v2(path.c_str(), &db, flags, nullptr) == SQLITE_OK, "open SQLite");
        run("PRAGMA mmap_size=4000000000");
        if (isNew) {
            run("PRAGMA journal_mode=OFF");
            run("PRAGMA synchronous=OFF");
            run("CREATE TABLE r(k INTEGER PRIMARY KEY, p BLOB, f INTEGER)");
        }
        query = prepare("SELECT k, p, f FROM r WHERE k >= ? LIMIT ?");
        if (!isNew)
            run("BEGIN");
    }
    ~SqliteReader() override
    {
        sqlite3_finalize(query);
        sqlite3_close(db);
    }
    void fill(const std::vector<Row> &rows)
    {
        sqlite3_stmt *insert = prepare("INSERT INTO r VALUES(?,?,?)");
        run("BEGIN");
        for (const Row &row : rows) {
            sqlite3_bind_int64(insert, 1, int64_t(row.key.value()));
            sqlite3_bind_blob(insert, 2, row.payload, sizeof(row.payload), SQLITE_STATIC);
            sqlite3_bind_int64(insert, 3, 0);
            sqlite3_step(insert);
            sqlite3_reset(insert);
        }
        sqlite3_finalize(insert);
        run("COMMIT");
    }
    void touchAll() { run("SELECT count(*) FROM r WHERE p > x'00'"); }
    void find(const Key &wanted) override { scan(wanted, 1); }
    void scan(const Key &from, unsigned count) override
    {
        sqlite3_reset(query);
        sqlite3_bind_int64(query, 1, int64_t(from.value()));
        sqlite3_bind_int(query, 2, int(count));
        while (sqlite3_step(query) == SQLITE_ROW) {
            Row row;
            put(row.key.bytes, uint64_t(sqlite3_column_int64(query, 0)));
            memcpy(row.payload, sqlite3_column_blob(query, 1), sizeof(row.payload));
            put(row.position, uint64_t(sqlite3_column_int64(query, 2)));
            use(row);
        }
    }

private:
    void run(const char *sql) { require(sqlite3_exec(db, sql, nullptr, nullptr, nullptr) == SQLITE_OK, sql); }
    sqlite3_stmt *prepare(const char *sql)
    {
        sqlite3_stmt *made;
        require(sqlite3_prepare_v2(db, sql, -1, &made, nullptr) == SQLITE_OK, sql);
        return made;
    }

    sqlite3 *db = nullptr;
    sqlite3_stmt *query;
};

#ifdef HAVE_LMDB
class Lmdb
{
public:
    explicit Lmdb(const std::string &path)
    {
        mdb_env_create(&env);
        mdb_env_set_mapsize(env, size_t(8) << 30);
        const unsigned flags = MDB_NOSUBDIR | MDB_NOSYNC | MDB_NOTLS | MDB_NORDAHEAD;
        require(mdb_env_open(env, path.c_str(), flags, 0600) == 0, "open LMDB");
    }
    ~Lmdb() { mdb_env_close(env); }
    void fill(const std::vector<Row> &rows)
    {
        MDB_txn *change;
        mdb_txn_begin(env, nullptr, 0, &change);
        mdb_dbi_open(change, nullptr, 0, &table);
        for (const Row &row : rows) {
            MDB_val key{8, const_cast<byte *>(row.key.bytes)}, value{68, const_cast<byte *>(row.payload)};
            require(mdb_put(change, table, &key, &value, MDB_APPEND) == 0, "append to LMDB");
        }
        require(mdb_txn_commit(change) == 0, "commit to LMDB");
    }
    double size() const
    {
        MDB_envinfo info;
        mdb_env_info(env, &info);
        return double(info.me_last_pgno + 1) * 4096;
    }

    MDB_env *env = nullptr;
    MDB_dbi table = 0;
};

class LmdbReader : public Reader
{
public:
    explicit LmdbReader(const Lmdb &from)
    {
        require(mdb_txn_begin(from.env, nullptr, MDB_RDONLY, &reading) == 0, "read LMDB");
        mdb_cursor_open(reading, from.table, &cursor);
    }
    ~LmdbReader() override
    {
        mdb_cursor_close(cursor);
        mdb_txn_abort(reading);
    }
    void find(const Key &wanted) override { scan(wanted, 1); }
    void scan(const Key &from, unsigned count) override
    {
        MDB_val key{8, const_cast<byte *>(from.bytes)}, value;
        int result = mdb_cursor_get(cursor, &key, &value, MDB_SET_RANGE);
        for (unsigned i = 0; i < count; i++) {
            require(result == 0, "read on in LMDB");
            Row row;
            memcpy(row.key.bytes, key.mv_data, 8);
            memcpy(row.payload, value.mv_data, 68);
            use(row);
            if (i + 1 < count)
                result = mdb_cursor_get(cursor, &key, &value, MDB_NEXT);
        }
    }

private:
    MDB_txn *reading;
    MDB_cursor *cursor;
};
#endif

// ---- Measuring -----------------------------------------------------------------------------------------------------

struct Case
{
    std::function<void(unsigned thread, unsigned round)> run;
    unsigned threads = 1;
    std::vector<uint64_t> times;

    void measure(unsigned round)
    {
        if (threads == 1) { // what it costs, whoever else is busy
            const std::clock_t start = std::clock();
            run(0, round);
            times.push_back(uint64_t(std::clock() - start) * (1000000000 / CLOCKS_PER_SEC));
            return;
        }
        ElapsedTimer timer;
        std::vector<std::thread> workers;
        for (unsigned i = 1; i < threads; i++)
            workers.emplace_back([this, i, round] { run(i, round); });
        run(0, round);
        for (std::thread &worker : workers)
            worker.join();
        times.push_back(timer.elapsedNs());
    }
    double best() const { return double(*std::min_element(times.begin(), times.end())); }
};

static void measure(std::initializer_list<Case *> cases)
{
    for (unsigned round = 0; round < rounds; round++)
        for (Case *test : cases)
            for (unsigned time = 0; time < (test->threads == 1 ? 1 : 2); time++) // at first, the other cores wake up
                test->measure(round);
}

template <class F> static double secondsFor(F work)
{
    ElapsedTimer timer;
    work();
    return double(timer.elapsedNs()) / 1e9;
}

// In pieces of the default size: on some virtual machines a file that was written in larger ones is slow to reach for
// minutes, though all of it is in the page cache.
static void buildIndex(const std::string &path, const std::vector<Row> &rows)
{
    Owned<IFile> file(createFileObject(path.c_str()));
    Owned<IFileIO> io(file->open(IFOcreate));
    Owned<IFileIOStream> out(createBufferedIOStream(io.get()));
    Owned<IKeyBuilder> builder(createKeyBuilder(out.get(), 0, 68, 8192, 8, 0, nullptr, nullptr, true, false));
    for (const Row &row : rows) {
        uint64_t position;
        memcpy(&position, row.position, 8);
        builder->addRow(&row, __builtin_bswap64(position), 68);
    }
    unsigned crc;
    builder->finish(nullptr, &crc, 68, 0);
}

struct LocalFile : CInterfaceOf<IDelayedFile>
{
    explicit LocalFile(const std::string &path) : file(createFileObject(path.c_str())) {}
    IMappedFile *getMappedFile() override { return file->openMapped(); }
    IFileIO *getFileIO() override { return file->open(IFOread); }
    Owned<IFile> file;
};

int main(int numArguments, char **arguments)
{
    const std::filesystem::path directory =
        (numArguments > 1 ? std::filesystem::path(arguments[1]) : std::filesystem::temp_directory_path()) /
        ("index-" + std::to_string(getpid()));
    const size_t total = size_t((numArguments > 2 ? atof(arguments[2]) : 10) * 1e6);
    std::filesystem::create_directories(directory);
    const std::string indexPath = directory / "index", sqlitePath = directory / "sqlite", lmdbPath = directory / "lmdb";
    sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0); // a lock that all threads share
    const std::vector<Row> rows = makeRows(total);

    // Building
    const double indexSeconds = secondsFor([&] { buildIndex(indexPath, rows); });
    std::fprintf(stderr, "index built in %.2f s, %.0f MB\n", indexSeconds,
                 double(std::filesystem::file_size(indexPath)) / 1e6);
    SqliteReader(sqlitePath, true).fill(rows);
#ifdef HAVE_LMDB
    Lmdb lmdb(lmdbPath);
    const double lmdbSeconds = secondsFor([&] { lmdb.fill(rows); });
    std::fprintf(stderr, "LMDB built in %.2f s, %.0f MB\n", lmdbSeconds, lmdb.size() / 1e6);
    report("index_build_by_lmdb", indexSeconds / lmdbSeconds, atMost, 1);
    report("index_size_by_lmdb", double(std::filesystem::file_size(indexPath)) / lmdb.size(), atMost, 0.75);
#endif

    // Reading
    useMemoryMappedIndexes = true;
    Owned<IDelayedFile> file(new LocalFile(indexPath));
    Owned<IKeyIndex> key(createKeyIndex(indexPath.c_str(), 0, file.get(), NotFound, false, 0));
    Owned<IOutputMetaData> meta(createRecordMeta(layout));
    std::vector<std::unique_ptr<IndexReader>> indexReaders;
    for (unsigned i = 0; i < numThreads; i++)
        indexReaders.push_back(std::make_unique<IndexReader>(*meta->queryTypeInfo(), key.get()));
    ArrayReader array(rows);
    SqliteReader sqlite(sqlitePath);
    sqlite.touchAll();
    std::vector<Key> keys(numThreads * lookups); // apart from the rows, so that no row is in the processor's cache yet
    for (size_t i = 0; i < keys.size(); i++)
        keys[i] = rows[mix(i) % (total - 1000)].key;
    auto each = [&](unsigned thread, unsigned round, unsigned count, auto visit) {
        const Key *from = &keys[(thread + round) % numThreads * size_t(lookups)];
        std::for_each(from, from + count, visit);
    };
    auto finds = [&](auto readerOf) {
        return [&, readerOf](unsigned thread, unsigned round) {
            Reader &reader = readerOf(thread);
            each(thread, round, lookups, [&](const Key &key) { reader.find(key); });
        };
    };
    auto scans = [&](Reader &reader) {
        return [&](unsigned thread, unsigned round) {
            each(thread, round, lookups / 10, [&](const Key &key) { reader.scan(key, 50); });
        };
    };
    indexReaders[0]->scan(rows[0].key, unsigned(total)); // maps all of it
    Case indexFinds{finds([&](unsigned i) -> Reader & { return *indexReaders[i]; }), 1, {}};
    Case sharedFinds{indexFinds.run, numThreads, {}};
    Case arrayFinds{finds([&](unsigned) -> Reader & { return array; }), 1, {}};
    Case sharedArrayFinds{arrayFinds.run, numThreads, {}};
    Case sqliteFinds{finds([&](unsigned) -> Reader & { return sqlite; }), 1, {}};
    Case indexScans{scans(*indexReaders[0]), 1, {}}, sqliteScans{scans(sqlite), 1, {}};
#ifdef HAVE_LMDB
    LmdbReader lmdbReader(lmdb);
    lmdbReader.scan(rows[0].key, unsigned(total));
    Case lmdbFinds{finds([&](unsigned) -> Reader & { return lmdbReader; }), 1, {}};
    measure({&indexFinds, &lmdbFinds, &arrayFinds, &sqliteFinds, &sharedFinds, &sharedArrayFinds, &indexScans,
             &sqliteScans});
#else
    measure({&indexFinds, &arrayFinds, &sqliteFinds, &sharedFinds, &sharedArrayFinds, &indexScans, &sqliteScans});
#endif
    const double found = indexFinds.best();
    std::fprintf(stderr,
                 "lookup: index %.0f ns, array %.0f, SQLite %.0f; on %u threads %.0f; 50 rows: %.0f, SQLite %.0f\n",
                 found / lookups, arrayFinds.best() / lookups, sqliteFinds.best() / lookups, numThreads,
                 sharedFinds.best() / lookups, indexScans.best() * 10 / lookups, sqliteScans.best() * 10 / lookups);
    report("index_lookup_by_sorted_array", found / arrayFinds.best(), atMost, 1.5);
#ifdef HAVE_LMDB
    std::fprintf(stderr, "lookup: LMDB %.0f ns\n", lmdbFinds.best() / lookups);
    report("lmdb_lookup_by_index", lmdbFinds.best() / found, atLeast, 1.6);
#endif
    report("sqlite_lookup_by_index", sqliteFinds.best() / found, atLeast, 1.3);
    std::fprintf(stderr, "%u threads look up in the array %.2f times as fast as one\n", numThreads,
                 numThreads * arrayFinds.best() / sharedArrayFinds.best());
    report("scaling_of_index_lookups_by_array",
           found / sharedFinds.best() * sharedArrayFinds.best() / arrayFinds.best(), atLeast, 0.85);
    report("sqlite_50_rows_by_index", sqliteScans.best() / indexScans.best(), atLeast, 1.8);
    std::filesystem::remove_all(directory);
    return exitStatus();
}
