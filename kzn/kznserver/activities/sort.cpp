/*
 * Collects one group at a time in a sorter and returns its rows in order, then null, after which
 * the next call reads the next group. The factory works out the flags, and the algorithm too if
 * its name is constant; otherwise the activity asks for the name when it first needs a sorter. The
 * sorter outlives groups and runs, and is replaced only when the helper supplies another compare.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/batches.h"
#include "platform/runtime/activities/relational.h"
#include "platform/streams/sortalgorithm.h"

// SORT: returns each group, or the whole of an ungrouped input, in the order of the helper's compare.

namespace {

// Anything not marked unstable gets an algorithm that keeps the order of equal rows: without flags
// that is the heap sort, with TAFspill the stable spilling quick sort.
QuirnSortAlgorithm getDefaultAlgorithm(unsigned flags)
{
    if (flags & TAFspill)
        return flags & TAFunstable ? spillingQuickSortAlgorithm : stableSpillingQuickSortAlgorithm;
    return flags & TAFunstable ? quickSortAlgorithm : heapSortAlgorithm;
}

/// Returns the algorithm with this name, or the default one. The name may be null.
QuirnSortAlgorithm useAlgorithm(const char *name, unsigned flags)
{
    if (!name || !*name)
        return getDefaultAlgorithm(flags);

    // Where an algorithm lacks a variant, its row repeats another one. The parallel quick sorts
    // and the heap sort therefore ignore TAFspill, and the merge sorts serve stable and unstable
    // requests alike.
    static const struct
    {
        const char *name;
        QuirnSortAlgorithm plain, stable, spilling, stableSpilling;
    } algorithms[] = {
        {"quicksort", quickSortAlgorithm, stableQuickSortAlgorithm, spillingQuickSortAlgorithm,
         stableSpillingQuickSortAlgorithm},
        {"parquicksort", parallelQuickSortAlgorithm, parallelStableQuickSortAlgorithm, parallelQuickSortAlgorithm,
         parallelStableQuickSortAlgorithm},
        {"taskquicksort", parallelTaskQuickSortAlgorithm, parallelTaskStableQuickSortAlgorithm,
         parallelTaskQuickSortAlgorithm, parallelTaskStableQuickSortAlgorithm},
        {"heapsort", heapSortAlgorithm, heapSortAlgorithm, heapSortAlgorithm, heapSortAlgorithm},
        {"mergesort", mergeSortAlgorithm, mergeSortAlgorithm, spillingMergeSortAlgorithm, spillingMergeSortAlgorithm},
        {"parmergesort", parallelMergeSortAlgorithm, parallelMergeSortAlgorithm, spillingParallelMergeSortAlgorithm,
         spillingParallelMergeSortAlgorithm},
    };
    for (const auto &each : algorithms) {
        if (!equalNoCase(name, each.name))
            continue;
        // "mergesort" with TAFspill and TAFstable gives spillingMergeSortAlgorithm; "quicksort"
        // with TAFstable alone gives stableQuickSortAlgorithm.
        if (flags & TAFspill)
            return flags & TAFstable ? each.stableSpilling : each.spilling;
        return flags & TAFstable ? each.stable : each.plain;
    }
    logOperatorWarning(errorSortAlgorithm, "Ignoring unsupported sort order algorithm '%s', using default", name);
    return getDefaultAlgorithm(flags);
}

class CQuirnServerSortActivity : public ReturnsBatches<>
{
public:
    /// The algorithm is unknownSortAlgorithm if the query names it only at run time.
    CQuirnServerSortActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                             IProbeManager *probeManager, QuirnSortAlgorithm algorithm, unsigned sortFlags)
        : ReturnsBatches(ctx, factory, probeManager), sortAlgorithm(algorithm), sortFlags(sortFlags)
    {
    }

    // Holds for the current run only, since begin() sets it back. It has to come after begin() and
    // before the group is read, because readGroup() looks at it just once per group.
    void limitRows(uint64_t most) override { mostWanted = most; }
    void reset() override
    {
        ReturnsBatches::reset();
        endGroup();
    }

protected:
    // At the end of the input the group read is empty, so the sorter gives null at once and the
    // caller sees a second null in a row.
    const void *makeNext() override
    {
        if (!readInput)
            readGroup();
        if (const void *row = sorter->nextSorted()) {
            ++processed;
            return row;
        }
        endGroup();
        return nullptr;
    }
    void begin() override
    {
        // A run must not start while the sorter still holds rows of an earlier one; the end of a
        // group and reset() both clear this.
        REQUIRE(!readInput);
        mostWanted = allOfGroup;
    }

private:
    /// Creates the sorter, unless there is one for this order. The request may choose the order.
    void findSorter()
    {
        // Orders are compared by pointer. The same compare object keeps the sorter, and with it
        // the cost of creating one is paid once.
        ICompare *const wanted = helper.queryRowCompare();
        if (sorter && wanted == compare)
            return;
        // The query is asked only once, even if it would return another name in later runs.
        if (sortAlgorithm == unknownSortAlgorithm)
            sortAlgorithm = useAlgorithm(RtlText(helper.getAlgorithmName()).get(), sortFlags);
        compare = wanted;
        sorter.take(createSortAlgorithm(sortAlgorithm, compare, ctx->queryRowManager(), queryOutputMeta(),
                                        ctx->queryCodeContext(), spillDirectory.text(), activityId));
    }
    void readGroup()
    {
        findSorter();
        // With a row limit the sorter is told how many leading rows are wanted, so it need not
        // deliver the whole group.
        if (mostWanted == allOfGroup)
            sorter->takeGroup(inputStream);
        else
            sorter->takeFirst(inputStream, mostWanted);
        readInput = true;
        stats.add(StTimeSortElapsed, cyclesToNs(sorter->elapsedCycles(true)));
    }
    void endGroup()
    {
        // There is no sorter yet if reset() comes before the first read. Otherwise it is emptied
        // but kept for the next group.
        if (sorter)
            sorter->reset();
        readInput = false;
    }

    IHVundSortArg &helper = helperOf<IHVundSortArg>();
    static constexpr uint64_t allOfGroup = ~uint64_t(0);
    Owned<ISortAlgorithm> sorter;
    ICompare *compare = nullptr; // order of the sorter
    uint64_t mostWanted = allOfGroup;
    QuirnSortAlgorithm sortAlgorithm;
    const unsigned sortFlags;
    bool readInput = false; // the sorter holds the rest of a group
};

class CQuirnServerSortActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerSortActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node, sortStatistics)
    {
        // This helper lives only as long as the constructor, so whatever is needed from it is
        // copied into the members here.
        Owned<IHVundArg> basehelper(&getHelper());
        auto &helper = helperAs<IHVundSortArg>(*basehelper, id, kind);
        sortFlags = helper.getAlgorithmFlags();
        if (node.queryFactory.queryOptions().allSortsMaySpill || node.tree.readBool("hint[@name='spill']/@value"))
            sortFlags |= TAFspill;
        // useAlgorithm() tests TAFstable for named algorithms but TAFunstable for the default.
        // Setting one whenever the other is missing makes both agree, so this must come before the
        // name is looked up.
        if (!(sortFlags & TAFunstable))
            sortFlags |= TAFstable;
        // A name that may change with the request cannot be resolved here, so the algorithm stays
        // unknown and findSorter() resolves it.
        if (sortFlags & TAFconstant)
            sortAlgorithm = useAlgorithm(RtlText(helper.getAlgorithmName()).get(), sortFlags);
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerSortActivity(ctx, this, probeManager, sortAlgorithm, sortFlags);
    }

private:
    QuirnSortAlgorithm sortAlgorithm = unknownSortAlgorithm;
    unsigned sortFlags;
};

} // namespace

ServerActivityCreator *const createQuirnServerSortActivityFactory = createFactory<CQuirnServerSortActivityFactory>;
