#include "bench/databases.h"
#include "bench/report.h"
#include "bench/solenode.h"
#include "kzn/kznserver/activity.h"
#include "platform/core/clock.h"
#include "platform/index/keycache.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/fetch.h"
#include "platform/runtime/activities/result.h"
#include "tests/kit/agents.h"
#include "tests/kit/graph.h"
#include "tests/kit/indexes.h"
#include "tests/kit/package.h"

#include <filesystem>
#include <functional>
#include <thread>

// Ten thousand keys in one request, looked up in an index by a keyed join. Against PostgreSQL with the same keys in one
// prepared statement, written as an array or as a join, whichever is faster, and Redis with one MGET. Both are asked
// through local sockets and answer in their binary forms; the query runs without a client around it. All is in memory:
// the index is mapped, and PostgreSQL's buffers hold its table and its index. An index of several parts is read by
// agents in the process, which pays where one part has not all cores busy.
//
// keyed [million rows] [parts of the index]

static unsigned numRows = 10000000, numParts = 1;
static constexpr unsigned keysOfRequest = 10000, requests = 20, rounds = 5;

[[noreturn]] static void fail(const std::string &what)
{
    std::fprintf(stderr, "Failed: %s\n", what.c_str());
    std::exit(2);
}

// ---- Rows --------------------------------------------------------------------------------------------------------

static uint64_t keyAt(uint64_t i) { return i * 7 + mix(i) % 7; } // in order, with gaps

static std::string bytesOf(uint64_t key) { return {reinterpret_cast<const char *>(&key), sizeof(key)}; }

/// The keys of a client's requests, one after another: all different, in no order. All of them are there.
struct Client
{
    uint64_t seed;
    uint64_t keys[keysOfRequest];
    uint64_t sum = 0; // of what was found, to compare

    void chooseKeys()
    {
        const uint64_t slice = numRows / keysOfRequest;
        for (uint64_t i = 0; i < keysOfRequest; ++i)
            keys[i * 7919 % keysOfRequest] = keyAt(i * slice + mix(seed++) % slice);
    }
    void take(const char *payload)
    {
        uint64_t first;
        memcpy(&first, payload, sizeof(first));
        sum += first;
    }
};

// ---- The query -----------------------------------------------------------------------------------------------------

static IOutputMetaData *metaOf(const char *layout)
{
    return createRecordMeta(layout); // never released: there are few
}
static IOutputMetaData *const keyMeta = metaOf("unsigned8 key"), *const payloadMeta = metaOf("data40 payload"),
                              *const indexMeta =
                                  metaOf("bigunsigned8 key; payload: data40 payload; bigunsigned8 p @fileposition");
static const RtlRecord &indexRecord = *indexMeta->queryTypeInfo();

template <class T> static size32_t copy(ARowBuilder &out, const void *from)
{
    memcpy(out.row(), from, sizeof(T));
    return sizeof(T);
}

struct Keys : CVundArgOf<IHVundInlineTableArg>
{
    explicit Keys(const Client &client) : CVundArgOf(keyMeta), client(client) {}
    uint64_t getRowCount() override { return keysOfRequest; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return copy<uint64_t>(out, &client.keys[i]); }
    const Client &client;
};

struct Join : CVundArgOf<IHVundKeyedJoinArg>
{
    Join() : CVundArgOf(payloadMeta) {}
    char *getIndexFileName() override { return rtlCopyText("index"); }
    IOutputMetaData *queryIndexRecordSize() override { return indexMeta; }
    IOutputMetaData *queryIndexReadInputMeta() override { return keyMeta; }
    size32_t extractIndexReadInput(ARowBuilder &out, const void *left) override { return copy<uint64_t>(out, left); }
    void createSegmentMonitors(IIndexReadContext *filters, const void *sent) override
    {
        uint64_t key;
        memcpy(&key, sent, sizeof(key));
        key = __builtin_bswap64(key);
        filters->append(FFnone, createValueFilter(indexRecord, 0, sizeof(key), &key));
    }
    IOutputMetaData *queryJoinFieldsMeta() override { return payloadMeta; }
    size32_t extractJoinFields(ARowBuilder &out, const void *row, IVundIndexCallback *) override
    {
        return copy<Payload>(out, static_cast<const char *>(row) + sizeof(uint64_t));
    }
    size32_t transform(ARowBuilder &out, const void *, const void *right, uint64_t, unsigned) override
    {
        return copy<Payload>(out, right);
    }
};

class Sink : public CQuirnServerActivity
{
public:
    Sink(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
         Client &client)
        : CQuirnServerActivity(ctx, factory, probeManager), client(client)
    {
    }
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        start(parentExtractSize, parentExtract, false);
        while (const void *row = inputStream->nextRow()) {
            client.take(static_cast<const char *>(row));
            quirnmem::releaseRow(row);
        }
        stop();
    }
    const void *nextRow() override { return nullptr; }

private:
    Client &client;
};

static TestPackage package;

static std::function<void(Client &)> connectToEngine(Client &client)
{
    auto graph = std::make_shared<TestGraph>("<Activity id='1' kind='inlinetable'/><Activity id='7' kind='keyedjoin' "
                                             "in='1'/><Activity id='3' kind='sideeffect' in='7'/>");
    graph->helper(1, [&client] { return new Keys(client); }).helper(7, [] { return new Join; }).files(package);
    graph->activity(
        3, [&client](auto... with) { return new Sink(with..., client); }, true);
    graph->options().timeActivities = false;
    return [graph](Client &) { graph->repeat(1); };
}

// ---- The others ----------------------------------------------------------------------------------------------------

class FindingDatabase : public Database
{
public:
    FindingDatabase(const std::string &settings, const char *statement) : Database(settings)
    {
        PQclear(PQprepare(connection, "find", statement, 1, nullptr));
        run("SET plan_cache_mode = force_generic_plan");
    }
    void find(Client &client)
    {
        std::string array;
        constexpr int32_t typeOfBigint = 20;
        for (int32_t word : {1, 0, typeOfBigint, int32_t(keysOfRequest), 1})
            putNumber(array, word);
        for (uint64_t key : client.keys) {
            putNumber(array, int32_t(8));
            putNumber(array, key);
        }
        const char *value = array.data();
        const int length = int(array.size()), isBinary = 1;
        PGresult *result = PQexecPrepared(connection, "find", 1, &value, &length, &isBinary, 1);
        if (PQresultStatus(result) != PGRES_TUPLES_OK)
            fail();
        for (int i = 0; i < PQntuples(result); ++i)
            client.take(PQgetvalue(result, i, 0));
        PQclear(result);
    }
};

class FindingRedis : public Redis
{
public:
    using Redis::Redis;
    void find(Client &client)
    {
        begin("MGET", keysOfRequest);
        for (uint64_t key : client.keys)
            put(&key, sizeof(key));
        send();
        readLine();
        for (unsigned i = 0; i < keysOfRequest; ++i) {
            readLine();
            client.take(read(sizeof(Payload) + 2));
        }
    }
};

// ---- Measuring -----------------------------------------------------------------------------------------------------

using Finder = std::function<void(Client &)>;
using Connect = std::function<Finder(Client &)>;

struct Session
{
    Client client;
    Finder find;
};

struct Contender
{
    const char *name;
    Connect connect;
    std::vector<std::unique_ptr<Session>> sessions = {}; // kept, as clients do
    double keysPerSecond[2] = {};                        // with one client, with eight
};

static uint64_t expectedSum = 0;

static double measure(Contender &contender, unsigned numClients)
{
    auto &sessions = contender.sessions;
    while (sessions.size() < numClients) {
        Session &session = *sessions.emplace_back(std::make_unique<Session>());
        session.find = contender.connect(session.client);
    }
    for (unsigned i = 0; i < numClients; ++i) {
        Client &client = sessions[i]->client;
        client.seed = i * 1000000007ull;
        client.chooseKeys();
        sessions[i]->find(client); // the first one also prepares
        client.sum = 0;
    }
    std::vector<std::thread> threads;
    const uint64_t start = nsTick();
    for (unsigned i = 0; i < numClients; ++i)
        threads.emplace_back([&, i] {
            for (unsigned request = 0; request < requests; ++request) {
                sessions[i]->client.chooseKeys();
                sessions[i]->find(sessions[i]->client);
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    const double seconds = double(nsTick() - start) / 1e9;
    if (!expectedSum)
        expectedSum = sessions[0]->client.sum;
    if (sessions[0]->client.sum != expectedSum)
        fail(std::string(contender.name) + " found something else");
    return double(numClients) * requests * keysOfRequest / seconds;
}

static TestIndex makeIndex()
{
    std::vector<std::string> rows;
    rows.reserve(numRows);
    for (uint64_t i = 0; i < numRows; ++i) {
        const Payload payload = payloadAt(i);
        std::string row;
        putNumber(row, keyAt(i));
        row.append(payload.bytes, sizeof(payload));
        putNumber(row, i);
        rows.push_back(std::move(row));
    }
    return {rtlLayoutText(indexMeta), std::move(rows)};
}

static void startEngine()
{
    becomeSoleNode();
    useMemoryMappedIndexes = true;
    quirnmem::setTotalMemoryLimit(false, true, true, false, memsize_t(4) << 30, 0, nullptr);
}

int main(int argc, char **argv)
{
    if (argc > 1)
        numRows = unsigned(std::atof(argv[1]) * 1e6);
    if (argc > 2)
        numParts = unsigned(std::atoi(argv[2]));
    std::string directory = std::filesystem::temp_directory_path() / "keyed-XXXXXX";
    directory = mkdtemp(directory.data());
    startEngine();
    package.files["index"].take(makeIndex().write(directory, numParts).detach());
    clearKeyStoreCache(true); // what wrote the index has it open as a plain file
    LocalAgents agents({{7, VAKkeyedjoin, []() -> IHVundArg * { return new Join; }}}, package, false, 1, 8);

    PrivatePostgres postgres;
    keepInMemory(postgres);
    const MadeRows rows{numRows, keyAt, payloadAt, bytesOf};
    Database(postgres.settings()).load(rows, "bytea");
    PrivateRedis redis(directory);
    Redis(redis.path).load(rows);
    auto ask = [&](const char *statement) {
        return [&postgres, statement](Client &) -> Finder {
            auto database = std::make_shared<FindingDatabase>(postgres.settings(), statement);
            return [database](Client &client) { database->find(client); };
        };
    };
    Contender contenders[] = {
        {"engine", connectToEngine},
        {"array", ask("SELECT p FROM r WHERE k = ANY($1::bigint[])")},
        {"join", ask("SELECT p FROM unnest($1::bigint[]) AS wanted(k) JOIN r USING (k)")},
        {"redis",
         [&](Client &) -> Finder {
             auto connection = std::make_shared<FindingRedis>(redis.path);
             return [connection](Client &client) { connection->find(client); };
         }},
    };
    for (unsigned round = 0; round < rounds; ++round)
        for (Contender &contender : contenders)
            for (unsigned way : {0, 1}) {
                double &best = contender.keysPerSecond[way];
                best = std::max(best, measure(contender, way ? 8 : 1));
            }
    for (const Contender &contender : contenders)
        std::printf("# %s: %.2f million keys a second with one client, %.2f with eight\n", contender.name,
                    contender.keysPerSecond[0] / 1e6, contender.keysPerSecond[1] / 1e6);
    const char *const figures[][2] = {{"keyed_join_by_postgresql", "keyed_join_by_postgresql_8_clients"},
                                      {"keyed_join_by_redis", "keyed_join_by_redis_8_clients"}};
    for (unsigned way : {0, 1}) {
        const double engine = contenders[0].keysPerSecond[way];
        report(figures[0][way], engine / std::max(contenders[1].keysPerSecond[way], contenders[2].keysPerSecond[way]),
               atLeast, 3);
        report(figures[1][way], engine / contenders[3].keysPerSecond[way], atLeast, 0.5);
    }
    std::filesystem::remove_all(directory);
    return exitStatus();
}
