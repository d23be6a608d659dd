#include "bench/report.h"
#include "kzn/kzn/settings.h"
#include "platform/io/file.h"
#include "platform/runtime/activities/disk.h"
#include "tests/kit/fileagent.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

// A scan of a flat file of 10 million rows by an agent, with a condition that one row in a hundred meets, against a
// loop over the mapped file that calls the same condition for each row and the same transform for those.

static constexpr unsigned numRows = 10000000;
static constexpr char layout[] = "unsigned8 id; unsigned4 value; string12 name";
static constexpr char condition[] = "value=7";

struct Row
{
    uint64_t id;
    uint32_t value;
    char name[12];
};
static_assert(sizeof(Row) == 24);

struct Reader final : CVundArgOf<IHVundDiskReadArg>
{
    Reader() : CVundArgOf(Owned<IOutputMetaData>(createRecordMeta(layout))) {}
    char *getFileName() override { return strdup("a::file"); }
    void createSegmentMonitors(IIndexReadContext *target) override
    {
        target->append(FFnone, createFieldFilter(queryOutputMeta()->queryRecordAccessor(true), condition));
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        memcpy(out.row(), row, sizeof(Row));
        return sizeof(Row);
    }
};

static std::string writeFile()
{
    char path[] = "/tmp/scan.XXXXXX";
    FILE *file = fdopen(mkstemp(path), "w");
    for (unsigned i = 0; i < numRows; ++i) {
        const Row row{i, i * 7919u % 100, {}};
        fwrite(&row, sizeof(row), 1, file);
    }
    fclose(file);
    return path;
}

static size_t scanByHand(const Row *rows, const IFieldFilter &filter, IHVundDiskReadArg &helper, Row *out)
{
    RtlFixedRowBuilder builder(out, sizeof(Row));
    size_t found = 0;
    for (const Row *row = rows; row < rows + numRows; ++row)
        if (filter.matches(reinterpret_cast<const byte *>(&row->value)) && helper.canMatch(row))
            found += helper.transform(builder, row) / sizeof(Row);
    return found;
}

static size_t scanByAgent(FileAgent &agent, const IAgentActivityFactory &factory)
{
    Owned<IMessageResult> reply = agent.serve(factory);
    Owned<IMessageUnpackCursor> rows(reply->getCursor(nullptr));
    size_t found = 0;
    while (!rows->atEOF()) {
        quirnmem::releaseRow(rows->getNext(sizeof(Row)));
        ++found;
    }
    return found;
}

template <class Scan> double secondsOf(Scan scan)
{
    const clock_t start = clock();
    if (scan() != numRows / 100)
        std::abort();
    return double(clock() - start) / CLOCKS_PER_SEC;
}

int main()
{
    const std::string path = writeFile();
    FileAgent agent;
    indexReadChunkSize = ~0u; // one reply has it all
    agent.stored.layout.take(createRecordMeta(layout));
    agent.stored.parts = {[&] { return Owned<IFile>(createFileObject(path.c_str()))->open(IFOread); }};
    const auto *mapped = static_cast<const Row *>(
        mmap(nullptr, numRows * sizeof(Row), PROT_READ, MAP_SHARED | MAP_POPULATE, open(path.c_str(), O_RDONLY), 0));

    Owned<IOutputMetaData> meta(createRecordMeta(layout));
    Owned<IFieldFilter> filter(createFieldFilter(meta->queryRecordAccessor(true), condition));
    Owned<IHVundDiskReadArg> helper(new Reader);
    Owned<IAgentActivityFactory> factory =
        agent.createFactory(VAKdiskread, [] { return static_cast<IHVundArg *>(new Reader); });
    unlink(path.c_str());
    std::vector<Row> out(1);
    double byHand = 1e9, byAgent = 1e9;
    for (int attempt = 0; attempt < 5; ++attempt) {
        byHand = std::min(byHand, secondsOf([&] { return scanByHand(mapped, *filter, *helper, out.data()); }));
        byAgent = std::min(byAgent, secondsOf([&] { return scanByAgent(agent, *factory); }));
    }
    std::printf("# per row: agent %.1f ns, by hand %.1f ns\n", byAgent * 1e9 / numRows, byHand * 1e9 / numRows);
    report("scan_by_hand", byAgent / byHand, atMost, 4);
    return exitStatus();
}
