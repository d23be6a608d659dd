// All subjects that stand above one, up to the most general, with their distances: a walk along relations.
#include "catalogue.h"
#include <set>

// Begins with a single row for the requested heading and, round by round, joins the headings found
// last with the index of relations. Each round adds what stands directly above them, one step
// further away. Above keeps one set of ids for all rounds, so a heading that several paths reach
// is added once, with its shortest distance.
static const RowFormat heading("unsigned4 id; unsigned1 steps; string name");

struct Start : CTakesValues<IHVundInlineTableArg>
{
    Start() : CTakesValues(heading) { fromRequest("id", id); }
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override
    {
        return heading.write(out).put(id).put(0).put("").finish();
    }
    int64_t id = 0;
};
/// Sends only the headings that the last round has found through the body again.
struct IsLatest : CVundArgOf<IHVundLoopArg>
{
    IsLatest() : CVundArgOf(heading) {}
    unsigned getFlags() override { return LFfiltered; }
    // The start row has 0 steps and enters in round 1, its parents have 1 step and enter in round
    // 2. Older rows stay out.
    bool entersLoop(unsigned round, const void *row) override { return heading.read(row).getUInt(1) + 1 == round; }
};
struct Above : KeyedJoin
{
    Above() : KeyedJoin(heading, "library::broader", broader, heading) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("id", heading.read(row).getUInt(0));
    }
    size32_t transform(ARowBuilder &out, const void *from, const void *found, uint64_t, unsigned) override
    {
        const RtlDynRow above = broader.read(found);
        // The start heading was not found by this join, so it is noted here. Otherwise a circle of
        // relations would bring it back as its own ancestor.
        seen.insert(heading.read(from).getUInt(0));
        if (!seen.insert(above.getUInt(1)).second)
            return 0;
        return heading.write(out)
            .put(above.getUInt(1))
            .put(heading.read(from).getUInt(1) + 1)
            .put(above.getText(2))
            .finish();
    }
    std::set<uint64_t> seen; // in all rounds
};

QUIRN_HELPER(2, Start)
QUIRN_HELPER(3, IsLatest)
QUIRN_HELPER(4, Sort(heading, "steps, id"))
QUIRN_RESULT(5, 0, "Headings", heading)
QUIRN_HELPER(21, GraphInput(heading, LoopInput))
QUIRN_HELPER(22, GraphInput(heading, LoopInput))
QUIRN_HELPER(23, Above)
QUIRN_HELPER(24, Concatenate(heading))
QUIRN_HELPER(25, GraphOutput(heading, LoopOutput))
QUIRN_PROCESS("graph1")
