/*
 * Runs one small query over ten million rows twice, through a chain of Stage objects and through a
 * graph of the engine, and reports the ratio of their processor times. Both sides share build,
 * accept and transform, and both are driven from the end: the last stage asks its input for one
 * row at a time. A row belongs to whoever received it last, who frees it or passes it on. Each
 * side returns the sum of the ids that arrive, and main compares the sums in each attempt before
 * it trusts the times.
 */
#include "bench/report.h"
#include "kzn/kznserver/activity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/result.h"
#include "tests/kit/graph.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>

// What a row costs on its way through an inline table, a filter that keeps every other one, and a project, against a
// loop written by hand: the same three stages and the same operations of the query, all virtual, the same bytes copied,
// and a malloc and a free for each row.

static constexpr uint64_t numRows = 10000000;

// Has to match the record in rowMeta, 8 + 8 = 16 bytes, as the helpers cast the engine's rows to
// it.
struct Row
{
    uint64_t id;
    char text[8];
};

static void build(Row &out, uint64_t i)
{
    out.id = i;
    // Only the low byte of `i` fills the text: 257 gives eight bytes of 1.
    memset(out.text, int(i), sizeof(out.text));
}
// Keeps the odd ids, so 5000000 rows reach the project.
static bool accept(const Row &row) { return row.id % 2; }
static void transform(Row &out, const Row &row)
{
    out = row;
    out.id += 1;
}

// ---- By hand -----------------------------------------------------------------------------------------------------

struct Query
{
    virtual ~Query() = default;
    virtual size_t buildRow(Row *out, uint64_t i)
    {
        build(*out, i);
        return sizeof(Row);
    }
    virtual bool accepts(const Row *row) { return accept(*row); }
    virtual size_t transformRow(Row *out, const Row *row)
    {
        transform(*out, *row);
        return sizeof(Row);
    }
};

struct Stage
{
    explicit Stage(Query &query, Stage *input = nullptr) : query(query), input(input) {}
    virtual ~Stage() = default;
    virtual Row *nextRow() = 0;

protected:
    Query &query;
    // Null for the table, which has no input. Not owned: the stages belong to runByHand, which
    // keeps them all until the last row is read.
    Stage *const input;
};

struct TableStage : Stage
{
    using Stage::Stage;
    Row *nextRow() override
    {
        // `next` stays at numRows from here on, so asking again after the end gives null again.
        if (next == numRows)
            return nullptr;
        Row *row = static_cast<Row *>(malloc(sizeof(Row)));
        query.buildRow(row, next++);
        return row;
    }
    uint64_t next = 0;
};

struct FilterStage : Stage
{
    using Stage::Stage;
    Row *nextRow() override
    {
        // One call may read several rows. Those that are not accepted end here and have to be
        // freed, as nobody further on sees them.
        while (Row *row = input->nextRow()) {
            if (query.accepts(row))
                return row;
            free(row);
        }
        return nullptr;
    }
};

struct ProjectStage : Stage
{
    using Stage::Stage;
    Row *nextRow() override
    {
        Row *row = input->nextRow();
        if (!row)
            return nullptr;
        // The new row is made while the old one still exists, because transformRow copies from it.
        // Only then is the old one freed.
        Row *made = static_cast<Row *>(malloc(sizeof(Row)));
        query.transformRow(made, row);
        free(row);
        return made;
    }
};

static uint64_t runByHand()
{
    Query query;
    std::unique_ptr<Stage> table(new TableStage(query));
    std::unique_ptr<Stage> filter(new FilterStage(query, table.get()));
    std::unique_ptr<Stage> project(new ProjectStage(query, filter.get()));
    uint64_t sum = 0;
    while (Row *row = project->nextRow()) {
        sum += row->id;
        free(row);
    }
    return sum;
}

// ---- By the engine -----------------------------------------------------------------------------------------------

static IOutputMetaData *rowMeta()
{
    static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned8 id; string8 text"));
    return meta.get();
}

struct Table : CVundArgOf<IHVundInlineTableArg>
{
    Table() : CVundArgOf(rowMeta()) {}
    uint64_t getRowCount() override { return numRows; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        build(*reinterpret_cast<Row *>(out.row()), i);
        return sizeof(Row);
    }
};

struct Filter : CVundArgOf<IHVundFilterArg>
{
    Filter() : CVundArgOf(rowMeta()) {}
    bool accepts(const void *row) override { return accept(*static_cast<const Row *>(row)); }
};

struct Project : CVundArgOf<IHVundProjectArg>
{
    Project() : CVundArgOf(rowMeta()) {}
    // The global function of the same name needs its `::`, as the plain name would find this
    // method.
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        ::transform(*reinterpret_cast<Row *>(out.row()), *static_cast<const Row *>(row));
        return sizeof(Row);
    }
};

class Summer : public CQuirnServerActivity
{
public:
    Summer(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
           uint64_t &sum)
        : CQuirnServerActivity(ctx, factory, probeManager), sum(sum)
    {
    }
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        start(parentExtractSize, parentExtract, false);
        while (const void *row = inputStream->nextRow()) {
            sum += static_cast<const Row *>(row)->id;
            quirnmem::releaseRow(row);
        }
        stop();
    }
    const void *nextRow() override { return nullptr; }

private:
    // Refers to a variable of runByEngine, which is declared before the graph and so outlives it.
    uint64_t &sum;
};

static uint64_t runByEngine()
{
    uint64_t sum = 0;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='filter' in='1'/>"
                    "<Activity id='3' kind='project' in='2'/><Activity id='4' kind='sideeffect' in='3'/>");
    graph.options().timeActivities = false;
    graph.helper(1, [] { return new Table; }).helper(2, [] { return new Filter; }).helper(3, [] {
        return new Project;
    });
    graph.activity(
        4, [&](auto... with) { return new Summer(with..., sum); }, true);
    // The sum is set to 0 only once, above. A second run of the graph would add to it and no
    // longer match the other side.
    graph.repeat(1);
    return sum;
}

/// Of the process: both run on one thread.
template <class F> static double cpuSecondsFor(F work, uint64_t &sum)
{
    std::clock_t start = std::clock();
    sum = work();
    return double(std::clock() - start) / CLOCKS_PER_SEC;
}

/// Of several attempts, taken in turn, the best of each.
int main()
{
    double engine = 1e9, hand = 1e9;
    for (int attempt = 0; attempt < 5; attempt++) {
        uint64_t sumOfHand, sumOfEngine;
        hand = std::min(hand, cpuSecondsFor(runByHand, sumOfHand));
        engine = std::min(engine, cpuSecondsFor(runByEngine, sumOfEngine));
        // Both should be 25000005000000: the odd ids below ten million add up to 5000000 squared,
        // and the project adds 1 to each of the 5000000 rows.
        if (sumOfHand != sumOfEngine) {
            std::printf("The engine's rows differ\n");
            return 1;
        }
    }
    report("row_by_handwritten_loop", engine / hand, atMost, 4);
    return exitStatus();
}
