#pragma once

// Helpers of sorts, groups, aggregates and joins.
//
// An RtlFieldOrder can be used as compare and as hash.
//
// Hash dedup: the hash gets input rows, and the key compare gets two key rows. With `keepBest` it gets two whole rows.
// Then let queryKeyMeta return the output format and createKey copy the row, or put the key fields first.
//
// Aggregates of rows `in` to totals `out` by the key k: use RtlFieldOrder(in, k, out, k) to hash rows and to compare
// them with groups, and RtlFieldOrder(out, k) to hash and compare groups. RtlTotals has both of them, and computes the
// totals.

#include "platform/core/sort.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/order.h"
#include "platform/runtime/rowwriter.h"

struct IHVundSortArg : IHVundArg // sort
{
    virtual ICompare *queryRowCompare() RTL_NEEDED;
    virtual unsigned getAlgorithmFlags() { return TAFconstant; }
    virtual char *getAlgorithmName() { return nullptr; }
};

struct IHVundSortedArg : IHVundArg // sorted
{
    virtual ICompare *queryRowCompare() RTL_NEEDED;
};

struct IHVundQuantileArg : IHVundArg // quantile
{
    virtual unsigned getFlags() { return 0; }
    virtual uint64_t getNumDivisions() { return 2; }
    virtual ICompare *queryRowCompare() RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &, const void *row, uint64_t quantile) RTL_NEEDED; // with TQFneedtransform
    virtual size32_t createDefault(ARowBuilder &out) { return rtlDefaultRow(out, queryOutputMeta()); }
    virtual void getRange(VundNumberList &) {} // fills in u64 numbers of quantiles
};

struct IHVundTopNArg : IHVundArg // topn
{
    virtual ICompare *queryRowCompare() RTL_NEEDED;
    virtual int64_t getLimit() RTL_NEEDED; // called at each start
    virtual bool hasBest() { return false; }
    // Compares the row with the best value; negative: the row comes first.
    virtual int compareBest(const void *row) { return 1; }
};

struct IHVundMergeArg : IHVundArg // merge
{
    virtual ICompare *queryRowCompare() RTL_NEEDED;
    virtual bool dedup() { return false; }
};

struct IHVundNWayMergeArg : IHVundMergeArg // nwaymerge
{
    virtual ISteppingMeta *queryStepping() RTL_NEEDED;
};

struct IHVundNWaySelectArg : IHVundArg // nwayselect; inputs count from 1, and 0 selects none
{
    virtual unsigned getInputNumber() RTL_NEEDED;
};

// nwayjoin, nwaymergejoin. The processors of the helper library read these.
struct IHVundNWayMergeJoinArg : IHVundArg
{
    virtual unsigned getJoinFlags() { return MJFinner; }
    virtual IOutputMetaData *queryInputMeta() { return queryOutputMeta(); }
    virtual ICompare *queryRowCompare() RTL_NEEDED; // the full sort order of the inputs
    // The fields that have to be equal, which come first in that order.
    virtual ISteppingMeta *queryStepping() RTL_NEEDED;
    virtual unsigned getMinMatches() { return 1; }
    virtual unsigned getMaxMatches() { return 0; } // the most inputs that may match, for joins of M of N; 0: no limit
    // With MJFhasrange, the positions in neighbouring inputs have to fit: low <= position(row of input i) -
    // position(row of input i-1) <= high, for i from 1.
    virtual int64_t getPosition(const void *row) { return 0; }
    virtual void getRange(unsigned input, int64_t &low, int64_t &high) { low = high = 0; }
    // Called with MJFtransform. Without the flag, the first matching row is returned.
    virtual size32_t transform(ARowBuilder &, unsigned count, const void **rows) RTL_NEEDED;
};

struct IHVundCombineArg : IHVundArg // combine
{
    virtual size32_t transform(ARowBuilder &, unsigned count, const void **rows) RTL_NEEDED;
};

struct IHVundCombineGroupArg : IHVundArg // combinegroup
{
    virtual size32_t transform(ARowBuilder &, const void *left, unsigned count, const void **rows) RTL_NEEDED;
};

struct IHVundGroupArg : IHVundArg // group
{
    virtual bool sameGroup(const void *left, const void *right) RTL_NEEDED;
};

struct IHVundDedupArg : IHVundArg // dedup
{
    virtual bool matches(const void *left, const void *right) RTL_NEEDED;
    virtual unsigned numToKeep() { return 1; }
    virtual ICompare *queryPrimaryCompare() { return nullptr; }
    virtual unsigned getFlags() { return HDFkeepleft; }
    virtual ICompare *queryBestCompare() { return nullptr; }
    bool compareAll() { return getFlags() & HDFcompareall; }
    bool keepLeft() { return getFlags() & HDFkeepleft; }
    bool keepBest() { return getFlags() & HDFkeepbest; }
};

struct IHVundHashDedupArg : IHVundArg // hashdedup; the hash gets input rows
{
    virtual IHash *queryHash() RTL_NEEDED;
    virtual IOutputMetaData *queryKeyMeta() RTL_NEEDED;
    virtual size32_t createKey(ARowBuilder &, const void *row) RTL_NEEDED;
    virtual ICompare *queryKeyCompare() RTL_NEEDED;
    virtual unsigned getFlags() { return 0; }
    virtual ICompare *queryBestCompare() { return nullptr; }
    bool keepBest() { return getFlags() & HDFkeepbest; }
};

struct IHVundRollupArg : IHVundArg // rollup
{
    virtual unsigned getFlags() { return 0; }
    virtual bool matches(const void *previous, const void *next) RTL_NEEDED;
    // Returns 0 to keep the left row.
    virtual size32_t transform(ARowBuilder &, const void *left, const void *right) RTL_NEEDED;
};

struct IHVundRollupGroupArg : IHVundArg // rollupgroup
{
    virtual size32_t transform(ARowBuilder &, unsigned count, const void **rows) RTL_NEEDED;
};

struct IHVundRowAggregator // each operation returns the size of the builder's row
{
    virtual size32_t clearAggregate(ARowBuilder &) RTL_NEEDED;
    virtual size32_t processFirst(ARowBuilder &out, const void *row)
    {
        clearAggregate(out);
        return processNext(out, row);
    }
    virtual size32_t processNext(ARowBuilder &, const void *row) RTL_NEEDED;
    virtual size32_t mergeAggregate(ARowBuilder &, const void *partial) RTL_NEEDED;
};

struct IHVundHashAggregateExtra // the keys that RowAggregator of the helper library needs
{
    virtual IHash *queryHash() RTL_NEEDED; // hashes an input row
    // Hashes a group's row; equal keys must have the same hash as input rows.
    virtual IHash *queryGroupHash() RTL_NEEDED;
    virtual ICompare *queryRowGroupCompare() RTL_NEEDED; // compares an input row with a group row
    virtual ICompare *queryGroupCompare() RTL_NEEDED;    // compares two group rows, to merge them
};

// aggregate, existsaggregate, countaggregate. Several threads may call these.
struct IHVundAggregateArg : IHVundArg, IHVundRowAggregator
{
    virtual unsigned getAggregateFlags() { return 0; }
};

struct IHVundHashAggregateArg : IHVundArg, IHVundRowAggregator, IHVundHashAggregateExtra // hashaggregate
{
};

struct IHVundGroupAggregateCallback // the caller keeps the row
{
    virtual void processRow(const void *row) = 0;
};

struct IHVundChildAggregateArg : IHVundArg // childaggregate
{
    virtual void clear(ARowBuilder &) RTL_NEEDED;
    virtual void process(ARowBuilder &) RTL_NEEDED;
};

// childgroupaggregate
struct IHVundChildGroupAggregateArg : IHVundArg, IHVundRowAggregator, IHVundHashAggregateExtra
{
    virtual void processRows(IHVundGroupAggregateCallback *) RTL_NEEDED;
};

struct IHVundDistributionArg : IHVundArg // distribution
{
    virtual void clear(void *accumulator) RTL_NEEDED;
    virtual void destruct(void *accumulator) {}
    virtual void process(void *accumulator, const void *row) RTL_NEEDED;
    virtual IOutputMetaData *queryAccumulatorMeta() RTL_NEEDED;
    virtual void gather(void *accumulator, StringBuffer &xml) RTL_NEEDED;
    virtual void send(unsigned len, const char *text) RTL_NEEDED;
};

struct IHVundJoinCommon : IHVundArg // what all joins have that do not read an index
{
    virtual unsigned getJoinFlags() { return 0; }
    virtual unsigned getKeepLimit() { return 0; }
    virtual bool match(const void *left, const void *right) { return true; }
    // Called by join and denormalize.
    virtual size32_t transform(ARowBuilder &, const void *left, const void *right, unsigned counter,
                               unsigned flags) RTL_NEEDED;
    // Called by denormalizegroup.
    virtual size32_t transformGroup(ARowBuilder &, const void *left, const void *firstRight, unsigned count,
                                    const void **rows, unsigned flags) RTL_NEEDED;
    virtual size32_t createDefaultLeft(ARowBuilder &) RTL_NEEDED;
    // Called for outer joins and ONFAIL. Usually returns rtlDefaultRow of that side's format.
    virtual size32_t createDefaultRight(ARowBuilder &) RTL_NEEDED;
};

struct IHVundAllJoinArg : IHVundJoinCommon // alljoin, alldenormalize, alldenormalizegroup
{
};

// join, joinlight, selfjoin, selfjoinlight, denormalize, denormalizegroup
struct IHVundJoinArg : IHVundJoinCommon
{
    virtual unsigned getMatchLimit() { return 0; }
    virtual unsigned getAtMostLimit() { return 0; }
    // Each compares two rows of its side by the fields of the join only.
    virtual ICompare *queryLeftCompare() RTL_NEEDED;
    virtual ICompare *queryRightCompare() RTL_NEEDED;
    virtual ICompare *queryLeftRightCompare() RTL_NEEDED;
    virtual ICompare *queryLowerCompare() { return queryLeftRightCompare(); }
    virtual ICompare *queryUpperCompare() { return queryLeftRightCompare(); } // used with JFslidingmatch
    virtual ICompare *queryPrefixCompare() { return nullptr; }                // used with JFlimitedprefixjoin
    virtual bool isLeftAlreadySorted() { return false; }
    virtual bool isRightAlreadySorted() { return false; }
    virtual size32_t transformOnFail(ARowBuilder &, const void *left, const void *right, IException *,
                                     unsigned flags) RTL_NEEDED;
    virtual void onMatchLimitExceeded() {} // called before 1408 is raised; may throw another error
};

// lookupjoin, smartjoin, lookupdenormalize(group), smartdenormalize(group)
struct IHVundHashJoinArg : IHVundJoinArg
{
    virtual IHash *queryLeftHash() RTL_NEEDED;
    virtual IHash *queryRightHash() RTL_NEEDED;
};
