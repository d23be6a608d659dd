#include <querylib.h>

#include <set>

static const RowFormat relation("string whole; string part");
static const RowFormat thing("string name; unsigned4 steps");

struct Start : CTakesValues<IHVundInlineTableArg>
{
    Start() : CTakesValues(thing) { fromRequest("of", name); }
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override { return thing.write(out).put(name).put(0).finish(); }
    std::string name;
};

/// Sends only the things that the last round has found through the body again.
struct IsLatest : CVundArgOf<IHVundLoopArg>
{
    IsLatest() : CVundArgOf(thing) {}
    unsigned getFlags() override { return LFfiltered; }
    bool entersLoop(unsigned round, const void *row) override { return thing.read(row).getUInt(1) + 1 == round; }
};

/// Finds the parts of the latest things. Leaves out those that were found before.
struct Parts : JoinRows
{
    Parts() : JoinRows("name = whole", thing) {}
    size32_t transform(ARowBuilder &out, const void *from, const void *found, unsigned, unsigned) override
    {
        const std::string part(relation.read(found).getText(1));
        seen.insert(std::string(thing.read(from).getText(0)));
        if (!seen.insert(part).second)
            return 0; // no row
        return thing.write(out).put(part).put(thing.read(from).getUInt(1) + 1).finish();
    }
    std::set<std::string> seen; // in all rounds
};

QUIRN_QUERY
{
    const auto loop = STEPS(Start, IsLatest).as(VAKlooprow);
    loop.runs([&] {
        const auto found = STEPS(GraphInput(thing, LoopInput));
        const auto relations = STEPS(RequestRows(relation, "relations"));
        const auto parts = inputs(STEPS(GraphInput(thing, LoopInput)), relations) >> STEPS(Parts);
        inputs(found, parts) >> STEPS(Concatenate, GraphOutput(LoopOutput));
    });
    loop >> STEPS(Sort("steps, name"), QueryResult("Parts"));
};
