#include "bench/databases.h"
#include "bench/lookupdata.h"
#include "bench/lookupnode.h"
#include "platform/core/clock.h"

#include <functional>
#include <rapidjson/reader.h>

// Ten thousand keys in one request, looked up in ten million rows, for one client and for eight. A node gets the keys
// as rows in JSON over HTTP, and answers with the rows that it found in the same way. Its clients read that with a
// common parser. PostgreSQL has the same keys in one prepared statement, written as an array or as a join, whichever is
// faster, and Redis in one MGET. These are asked through local sockets in their binary forms, which are the fastest of
// their clients. All is in memory, and all share the machine with their clients.
//
// keyed [million rows] [parts of the index]

namespace {

unsigned numRows = 10000000, numParts = 1;
constexpr unsigned keysOfRequest = 10000, requests = 20, rounds = 5, mostClients = 8;

uint64_t keyAt(uint64_t i) { return i * 7 + mix(i) % 7; } // in order, with gaps

std::string bytesOf(uint64_t key) { return {reinterpret_cast<const char *>(&key), sizeof(key)}; }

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
    void take(uint64_t key, const char *name)
    {
        uint64_t first;
        memcpy(&first, name, sizeof(first));
        sum += key * first;
    }
};

// ---- The node ----------------------------------------------------------------------------------------------------

/// The fields of the rows, as a parser of JSON finds them.
struct RowHandler : rapidjson::BaseReaderHandler<rapidjson::UTF8<>, RowHandler>
{
    explicit RowHandler(Client &client) : client(client) {}
    bool Key(const char *name, rapidjson::SizeType length, bool)
    {
        isName = std::string_view(name, length) == "name";
        return true;
    }
    bool Uint(unsigned value)
    {
        id = value;
        return true;
    }
    bool String(const char *value, rapidjson::SizeType length, bool)
    {
        if (isName && length == sizeof(Payload))
            client.take(id, value);
        return true;
    }

    Client &client;
    unsigned id = 0;
    bool isName = false;
};

class FindingNode
{
public:
    explicit FindingNode(uint16_t port) : connection(port) {}
    void find(Client &client)
    {
        body = "{\"lookup\": {\"wanted\": {\"Row\": [";
        for (uint64_t key : client.keys)
            body.append("{\"id\": ").append(std::to_string(key)).append("},");
        body.back() = ']';
        body += "}}}";
        connection.post("/bench", "application/json", body);
        RowHandler rows(client);
        rapidjson::InsituStringStream stream(connection.receiveLong());
        if (!rapidjson::Reader().Parse<rapidjson::kParseInsituFlag>(stream, rows))
            throw std::runtime_error("The node's answer is no JSON");
    }

private:
    Connection connection;
    std::string body;
};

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
        for (int i = 0; i < PQntuples(result); ++i) {
            uint64_t key;
            memcpy(&key, PQgetvalue(result, i, 0), sizeof(key));
            client.take(__builtin_bswap64(key), PQgetvalue(result, i, 1));
        }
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
        for (uint64_t key : client.keys) {
            readLine();
            client.take(key, read(sizeof(Payload) + 2));
        }
    }
};

// ---- Measuring -----------------------------------------------------------------------------------------------------

using Finder = std::function<void(Client &)>;

template <class Connected, class... Arguments> std::function<Finder()> connectTo(Arguments... arguments)
{
    return [=]() -> Finder {
        auto connected = std::make_shared<Connected>(arguments...);
        return [connected](Client &client) { connected->find(client); };
    };
}

struct Session
{
    Client client;
    Finder find;
};

struct Contender
{
    const char *name;
    std::function<Finder()> connect;
    std::vector<std::unique_ptr<Session>> sessions = {}; // kept, as clients do
    double keysPerSecond[2] = {};                        // with one client, with all
};

uint64_t expectedSum = 0;

double keysPerSecond(Contender &contender, unsigned numClients)
{
    auto &sessions = contender.sessions;
    while (sessions.size() < numClients)
        sessions.emplace_back(std::make_unique<Session>())->find = contender.connect();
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
    if (!expectedSum || sessions[0]->client.sum != expectedSum)
        throw std::runtime_error(std::string(contender.name) + " found something else");
    return double(numClients) * requests * keysOfRequest / seconds;
}

void measure()
{
    Directory directory;
    PrivatePostgres postgres;
    keepInMemory(postgres);
    PrivateRedis redis(directory.place);
    {
        const MadeRows rows{numRows, keyAt, nameAt, bytesOf};
        std::jthread first([&] { Redis(redis.path).load(rows); });
        std::jthread second([&] { Database(postgres.settings()).load(rows, "text"); });
        writeLookupData(
            directory, numRows, numParts, [](unsigned i) { return std::string(viewOf(nameAt(i))); }, keyAt);
    }
    LookupNode node(directory, "benchkeyed", mostClients);
    askUntilServed(node.port, "/control/queries/json");

    Contender contenders[] = {
        {"node", connectTo<FindingNode>(node.port)},
        {"array", connectTo<FindingDatabase>(postgres.settings(), "SELECT k, p FROM r WHERE k = ANY($1::bigint[])")},
        {"join", connectTo<FindingDatabase>(postgres.settings(),
                                            "SELECT k, p FROM unnest($1::bigint[]) AS wanted(k) JOIN r USING (k)")},
        {"redis", connectTo<FindingRedis>(redis.path)},
    };
    for (unsigned round = 0; round < rounds; ++round)
        for (Contender &contender : contenders)
            for (unsigned way : {0, 1}) {
                double &best = contender.keysPerSecond[way];
                best = std::max(best, keysPerSecond(contender, way ? mostClients : 1));
            }
    for (const Contender &contender : contenders)
        printf("# %s: %.2f million keys a second with one client, %.2f with eight\n", contender.name,
               contender.keysPerSecond[0] / 1e6, contender.keysPerSecond[1] / 1e6);
    const char *const figures[][2] = {{"keyed_join_by_postgresql", "keyed_join_by_postgresql_8_clients"},
                                      {"keyed_join_by_redis", "keyed_join_by_redis_8_clients"}};
    for (unsigned way : {0, 1}) {
        const double ofNode = contenders[0].keysPerSecond[way];
        report(figures[0][way], ofNode / std::max(contenders[1].keysPerSecond[way], contenders[2].keysPerSecond[way]),
               atLeast, 3);
        report(figures[1][way], ofNode / contenders[3].keysPerSecond[way], atLeast, 0.5);
    }
}

} // namespace

int main(int argc, char **argv)
{
    if (argc > 1)
        numRows = unsigned(std::atof(argv[1]) * 1e6);
    if (argc > 2)
        numParts = unsigned(std::atoi(argv[2]));
    return runMeasure(measure);
}
