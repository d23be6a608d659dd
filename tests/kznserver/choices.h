/*
 * Generates random chains of activities together with helpers whose answers come from a Chosen.
 * Random supplies the numbers, from which ChoosingGraph draws steps out of the table, two Chosen
 * for each of them, and the input rows. Its run writes the chain as XML, attaches rows and helpers
 * by activity id and returns the outcome as text. Because a graph is fixed once it is constructed,
 * both kinds of run see the same chain and rows, and any difference in the text comes from the
 * moment at which the values were set.
 */
#pragma once

// What a request chooses takes effect everywhere: keys, orders, flags and limits.
//
// The same graphs run twice. In one of them the helpers have their values from the beginning, as if they were fixed.
// In the other one they know them from their onStart on, and have others before.

#include "platform/runtime/activities/control.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "tests/kznserver/ids.h"

#include <cstdlib>
#include <random>

namespace choices {

/// By what rows are compared.
struct Key : ICompare, IHash
{
    explicit Key(unsigned divisor, unsigned modulus, int sign = 1) : divisor(divisor), modulus(modulus), sign(sign) {}
    // For id 47, Key(10, 10) gives 4, Key(1, 10) gives 7 and Key(1, 1000000, -1) gives -47, which
    // reverses the order.
    int valueOf(const void *row) const { return int(idOf(row) / divisor % modulus) * sign; }
    // The difference can't overflow, as values stay below a million in size.
    int docompare(const void *left, const void *right) const override { return valueOf(left) - valueOf(right); }
    // Rows that compare as equal have the same value and so the same hash, which hashing
    // activities depend on.
    unsigned hash(const void *row) const override { return unsigned(valueOf(row)); }
    const unsigned divisor, modulus;
    const int sign;
};
inline Key keys[]{Key(1, 1000000), Key(10, 10), Key(1, 10), Key(1, 1000000, -1), Key(10, 10, -1)};

struct Chosen
{
    // Indexes into keys. Some helpers use other as a plain number instead, for instance as a skip
    // or keep limit.
    unsigned key = 0, other = 0; // by number
    unsigned flags = 0, limit = 1;
    bool isOn = false;
};

template <class I> struct Chooses : CVundArgOf<I>
{
    Chooses(Chosen before, Chosen chosen) : CVundArgOf<I>(idMeta()), now(before), chosen(chosen) {}
    // Whatever an activity asked before this call and kept is the old value, and that makes the
    // outcome of the late run differ.
    void onStart(const byte *, MemoryBuffer *) override { now = chosen; }
    // Evaluated at each call, so the pointer changes with onStart. It points into the global array
    // and stays valid after the helper is gone.
    Key *key() const { return keys + now.key; }
    Key *other() const { return keys + now.other; }
    Chosen now, chosen;
};

struct Sort : Chooses<IHVundSortArg>
{
    using Chooses::Chooses;
    ICompare *queryRowCompare() override { return key(); }
};
struct Sorted : Chooses<IHVundSortedArg>
{
    using Chooses::Chooses;
    ICompare *queryRowCompare() override { return key(); }
};
struct TopN : Chooses<IHVundTopNArg>
{
    using Chooses::Chooses;
    ICompare *queryRowCompare() override { return key(); }
    int64_t getLimit() override { return now.limit; }
};
struct Quantile : Chooses<IHVundQuantileArg>
{
    using Chooses::Chooses;
    ICompare *queryRowCompare() override { return key(); }
    unsigned getFlags() override { return now.flags; }
    // Adds one so that there is never a division into 0 parts; limits of 0 to 3 give 1 to 4.
    uint64_t getNumDivisions() override { return now.limit + 1; }
    size32_t transform(ARowBuilder &out, const void *row, uint64_t) override { return writeId(out, idOf(row)); }
};
struct Dedup : Chooses<IHVundDedupArg>
{
    using Chooses::Chooses;
    // Demands equality by both keys, while the primary compare below covers just the first, and is
    // null when isOn is false.
    bool matches(const void *left, const void *right) override
    {
        return !key()->docompare(left, right) && !other()->docompare(left, right);
    }
    ICompare *queryPrimaryCompare() override { return now.isOn ? key() : nullptr; }
    ICompare *queryBestCompare() override { return keys + 3; }
    unsigned getFlags() override { return now.flags; }
    unsigned numToKeep() override { return now.limit; }
};
struct HashDedup : Chooses<IHVundHashDedupArg>
{
    using Chooses::Chooses;
    IHash *queryHash() override { return key(); }
    IOutputMetaData *queryKeyMeta() override { return idMeta(); }
    size32_t createKey(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row)); }
    // Uses the same key as queryHash; otherwise equal rows could be sought in different places and
    // not be found as duplicates.
    ICompare *queryKeyCompare() override { return key(); }
    ICompare *queryBestCompare() override { return other(); }
    unsigned getFlags() override { return now.flags; }
};
struct Merge : Chooses<IHVundMergeArg>
{
    using Chooses::Chooses;
    ICompare *queryRowCompare() override { return key(); }
    bool dedup() override { return now.isOn; }
};
struct FirstN : Chooses<IHVundFirstNArg>
{
    using Chooses::Chooses;
    uint64_t getLimit() override { return now.limit; }
    uint64_t getSkip() override { return now.other; }
};
struct Filter : Chooses<IHVundFilterArg>
{
    using Chooses::Chooses;
    // Agrees with accepts: at limit 0 no remainder is below it, so no row could pass anyway.
    bool canMatchAny() override { return now.limit; }
    // abs is needed for the keys with a negative sign. With limit 2, a value of 47 has remainder 3
    // and is dropped, one of 45 has 1 and passes.
    bool accepts(const void *row) override { return unsigned(abs(key()->valueOf(row))) % 4 < now.limit; }
};
// A group is an id too, that of its first row, so one key can compare rows with rows, rows with
// groups and groups with groups.
struct Groups : Chooses<IHVundHashAggregateArg>
{
    using Chooses::Chooses;
    IHash *queryHash() override { return key(); }
    IHash *queryGroupHash() override { return key(); }
    ICompare *queryRowGroupCompare() override { return key(); }
    ICompare *queryGroupCompare() override { return key(); }
    size32_t clearAggregate(ARowBuilder &out) override { return writeId(out, 0); }
    size32_t processFirst(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row)); }
    // Leaves the group as it is and only returns its size, so the outcome shows which row came
    // first.
    size32_t processNext(ARowBuilder &, const void *) override { return sizeof(unsigned); }
    size32_t mergeAggregate(ARowBuilder &, const void *) override { return sizeof(unsigned); }
};
template <class I> struct Joins : Chooses<I>
{
    using Chooses<I>::Chooses;
    unsigned getJoinFlags() override { return this->now.flags; }
    unsigned getKeepLimit() override { return this->now.other; }
    bool match(const void *left, const void *right) override { return !this->key()->docompare(left, right); }
    size32_t transform(ARowBuilder &out, const void *left, const void *right, unsigned counter, unsigned flags) override
    {
        // Mixes everything the join passes in, so a wrong pair, counter or flag shows up in the
        // text. The result lies between 10 and 99: left 12, right 25, counter 1 and flags 0 give
        // 212, then 32, then 42.
        return writeId(out, (idOf(left) * 3 + idOf(right) * 7 + counter + flags) % 90 + 10);
    }
    size32_t createDefaultLeft(ARowBuilder &out) override { return writeId(out, 1); }
    size32_t createDefaultRight(ARowBuilder &out) override { return writeId(out, 2); }
};
// Left, right and mixed comparisons and both hashes use one key, so sorting, lookup and match
// agree on which rows belong together.
struct Join : Joins<IHVundHashJoinArg>
{
    using Joins::Joins;
    ICompare *queryLeftCompare() override { return key(); }
    ICompare *queryRightCompare() override { return key(); }
    ICompare *queryLeftRightCompare() override { return key(); }
    IHash *queryLeftHash() override { return key(); }
    IHash *queryRightHash() override { return key(); }
};

using Maker = IHVundArg *(*)(const Chosen &before, const Chosen &chosen);
// Gives every helper class a function of the same type, so that steps can keep them in one table.
template <class Helper> IHVundArg *makeChoosing(const Chosen &before, const Chosen &chosen)
{
    return new Helper(before, chosen);
}

struct Step
{
    const char *kind;
    Maker make;
    // An entry that is repeated is drawn more often. The values before and after onStart both come
    // from this list, so a step with a single entry never changes its flags.
    std::vector<unsigned> flags; // any one of these
    bool hasTwoInputs = false;
};
// Dedup with and without HDFcompareall are separate steps, so no draw switches that flag between
// the two values. The kind hashdedup also has a step of its own in which HDFkeepbest is fixed.
inline const std::vector<Step> steps{
    {"sort", makeChoosing<Sort>, {0}},
    {"sorted", makeChoosing<Sorted>, {0}},
    {"topn", makeChoosing<TopN>, {0}},
    {"quantile", makeChoosing<Quantile>, {0, TQFfirst, TQFfirst | TQFlast, TQFneedtransform | TQFlast, TQFdedup}},
    {"dedup", makeChoosing<Dedup>, {HDFkeepleft, HDFkeepleft, 0, HDFkeepbest}},
    {"dedup", makeChoosing<Dedup>, {HDFcompareall | HDFkeepleft, HDFcompareall | HDFkeepleft, HDFcompareall}},
    {"hashdedup", makeChoosing<HashDedup>, {0, 0, HDFkeepbest}},
    {"hashdedup", makeChoosing<HashDedup>, {HDFkeepbest}},
    {"merge", makeChoosing<Merge>, {0}, true},
    {"firstn", makeChoosing<FirstN>, {0}},
    {"filter", makeChoosing<Filter>, {0}},
    {"hashaggregate", makeChoosing<Groups>, {0}},
    {"join", makeChoosing<Join>, {0, JFleftouter, JFrightouter, JFleftonly, JFtransformmatchesleft}, true},
    {"lookupjoin", makeChoosing<Join>, {0, JFleftouter, JFleftonly, JFmanylookup, JFmanylookup | JFrightouter}, true},
    {"alljoin", makeChoosing<Joins<IHVundAllJoinArg>>, {0, JFleftouter, JFrightouter, JFleftonly}, true},
    {"selfjoin", makeChoosing<Join>, {0, JFleftouter, JFleftonly, JFtransformmatchesleft}},
};

class Random
{
public:
    // end must not be 0. Results run from 0 to end - 1.
    unsigned below(unsigned end) { return unsigned(generator() % end); }

private:
    // The fixed seed makes each run of the program draw the same graphs, so a failure can be
    // repeated.
    std::mt19937 generator{4711};
};

/// A chain of steps over made-up rows, with what a request chooses in each.
class ChoosingGraph
{
public:
    explicit ChoosingGraph(Random &random) : numbers{random.below(1000), random.below(1000)}
    {
        // The bound is drawn anew in each round. The first link is certain, a second follows in
        // two of three cases, and a fourth is impossible because below(3) is at most 2.
        for (unsigned i = 0; i <= random.below(3); ++i) {
            const Step &step = steps[random.below(unsigned(steps.size()))];
            links.push_back({&step, choose(random, step), choose(random, step)});
        }
    }
    std::string run(bool isChosenLate) const
    {
        std::string text = "<Activity id='1' kind='null'/>";
        unsigned last = 1;
        for (const Link &link : links) {
            // Link i gets the id 2 * i + 3 and its second input 2 * i + 2, whether or not there is
            // one. The helpers and rows below are attached by the same formula.
            const std::string id = std::to_string(last + 2), second = std::to_string(last + 1);
            if (link.step->hasTwoInputs)
                text += "<Activity id='" + second + "' kind='null'/>";
            text += "<Activity id='" + id + "' kind='" + link.step->kind + "' in='" + std::to_string(last) +
                    (link.step->hasTwoInputs ? "," + second : "") + "'/>";
            last += 2;
        }
        // Three links reach id 7 at most, so 99 is free.
        text += "<Activity id='99' kind='workunitwrite' in='" + std::to_string(last) + "'/>";
        TestGraph graph(text.c_str());
        graph.rows(1, idLayout, makeRows(0).c_str());
        for (unsigned i = 0; i < links.size(); ++i) {
            const Link &link = links[i];
            // Every second input in the chain gets the same rows, made from numbers[1].
            if (link.step->hasTwoInputs)
                graph.rows(2 * i + 2, idLayout, makeRows(1).c_str());
            // An early run passes the chosen values twice, so onStart changes nothing there.
            graph.helper(2 * i + 3,
                         [&] { return link.step->make(isChosenLate ? link.before : link.chosen, link.chosen); });
        }
        return graph.run();
    }
    std::string describe() const
    {
        std::string text;
        for (const Link &link : links)
            for (const Chosen &each : {link.before, link.chosen})
                text += std::string(&each == &link.chosen ? " -> " : "\n") + link.step->kind + " key " +
                        std::to_string(each.key) + " other " + std::to_string(each.other) + " flags " +
                        std::to_string(each.flags) + " limit " + std::to_string(each.limit) + (each.isOn ? " on" : "");
        return text;
    }

private:
    struct Link
    {
        const Step *step;
        Chosen before, chosen;
    };
    static Chosen choose(Random &random, const Step &step)
    {
        // Braces are evaluated from left to right, so the order of the draws is fixed and a seed
        // leads to the same graph everywhere.
        return {random.below(unsigned(std::size(keys))), random.below(4),
                step.flags[random.below(unsigned(step.flags.size()))], random.below(4), random.below(2) != 0};
    }
    std::string makeRows(unsigned input) const
    {
        std::string text;
        // Makes 0 to 22 rows with ids from 10 to 59, none of them twice within an input. The
        // number 25 gives two rows, "35; 22".
        for (unsigned i = 0; i < numbers[input] % 23; ++i)
            text += (i ? "; " : "") + std::to_string(10 + (numbers[input] + i * 37) % 50);
        return text;
    }

    unsigned numbers[2]; // that the rows of the inputs are made of
    std::vector<Link> links;
};

} // namespace choices
