#pragma once

// Helpers of sorts, groups, aggregates and joins.
//
// RtlFieldOrder serves as compare and hash. Hash dedup: the hash gets input rows, the key compare two key rows, or two
// whole rows with `keepBest`: let queryKeyMeta be the output format with createKey copying the row, or keep the key
// fields in front. For aggregates over `in` giving `out` by the key k: RtlFieldOrder(in, k, out, k) is the hash of rows
// and their compare with groups, RtlFieldOrder(out, k) both of groups. RtlTotals has the two, and adds.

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
    virtual size32_t transform(ARowBuilder &, const void *row, uint64_t quantile) RTL_NEEDED;
    virtual size32_t createDefault(ARowBuilder &out) { return rtlDefaultRow(out, queryOutputMeta()); }
    virtual void getRange(VundNumberList &) {} // u64 quantile numbers
};

struct IHVundTopNArg : IHVundArg // topn
{
    virtual ICompare *queryRowCompare() RTL_NEEDED;
    virtual int64_t getLimit() RTL_NEEDED; // read at each start
    virtual bool hasBest() { return false; }
    virtual int compareBest(const void *row) { return 1; } // row against the best value: negative = before it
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

struct IHVundNWaySelectArg : IHVundArg // nwayselect; from 1, 0 = none
{
    virtual unsigned getInputNumber() RTL_NEEDED;
};

// nwayjoin, nwaymergejoin; read by the helper library's processors
struct IHVundNWayMergeJoinArg : IHVundArg
{
    virtual unsigned getJoinFlags() { return MJFinner; }
    virtual IOutputMetaData *queryInputMeta() { return queryOutputMeta(); }
    virtual ICompare *queryRowCompare() RTL_NEEDED;    // full order of the inputs
    virtual ISteppingMeta *queryStepping() RTL_NEEDED; // the join's equal fields, leading in that order
    virtual unsigned getMinMatches() { return 1; }
    virtual unsigned getMaxMatches() { return 0; } // M of N; 0 = no most
    // MJFhasrange: low <= position(row of input i) - position(row of input i-1) <= high, i from 1
    virtual int64_t getPosition(const void *row) { return 0; }
    virtual void getRange(unsigned input, int64_t &low, int64_t &high) { low = high = 0; }
    // MJFtransform; else the first matching row is returned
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
    // 0 = the left row stays
    virtual size32_t transform(ARowBuilder &, const void *left, const void *right) RTL_NEEDED;
};

struct IHVundRollupGroupArg : IHVundArg // rollupgroup
{
    virtual size32_t transform(ARowBuilder &, unsigned count, const void **rows) RTL_NEEDED;
};

struct IHVundRowAggregator // each answers the size of the builder's row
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

struct IHVundHashAggregateExtra // keys for the helper library's RowAggregator
{
    virtual IHash *queryHash() RTL_NEEDED;               // of an input row
    virtual IHash *queryGroupHash() RTL_NEEDED;          // of a group's row: the same value for the same key
    virtual ICompare *queryRowGroupCompare() RTL_NEEDED; // input row, group row
    virtual ICompare *queryGroupCompare() RTL_NEEDED;    // two group rows: merging
};

// aggregate, existsaggregate, countaggregate (called from several threads)
struct IHVundAggregateArg : IHVundArg, IHVundRowAggregator
{
    virtual unsigned getAggregateFlags() { return 0; }
};

struct IHVundHashAggregateArg : IHVundArg, IHVundRowAggregator, IHVundHashAggregateExtra // hashaggregate
{
};

struct IHVundGroupAggregateCallback // the row stays the caller's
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

struct IHVundJoinCommon : IHVundArg // what every local join has
{
    virtual unsigned getJoinFlags() { return 0; }
    virtual unsigned getKeepLimit() { return 0; }
    virtual bool match(const void *left, const void *right) { return true; }
    // join and denormalize
    virtual size32_t transform(ARowBuilder &, const void *left, const void *right, unsigned counter,
                               unsigned flags) RTL_NEEDED;
    // denormalizegroup
    virtual size32_t transformGroup(ARowBuilder &, const void *left, const void *firstRight, unsigned count,
                                    const void **rows, unsigned flags) RTL_NEEDED;
    virtual size32_t createDefaultLeft(ARowBuilder &) RTL_NEEDED;
    // outer joins, ONFAIL: rtlDefaultRow of that side's format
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
    // each by the fields of the join alone: rows that are the same to them belong together
    virtual ICompare *queryLeftCompare() RTL_NEEDED;
    virtual ICompare *queryRightCompare() RTL_NEEDED;
    virtual ICompare *queryLeftRightCompare() RTL_NEEDED;
    virtual ICompare *queryLowerCompare() { return queryLeftRightCompare(); }
    virtual ICompare *queryUpperCompare() { return queryLeftRightCompare(); } // JFslidingmatch
    virtual ICompare *queryPrefixCompare() { return nullptr; }                // JFlimitedprefixjoin
    virtual bool isLeftAlreadySorted() { return false; }
    virtual bool isRightAlreadySorted() { return false; }
    virtual size32_t transformOnFail(ARowBuilder &, const void *left, const void *right, IException *,
                                     unsigned flags) RTL_NEEDED;
    virtual void onMatchLimitExceeded() {} // before 1408 is raised; may throw its own error
};

// lookupjoin, smartjoin, lookupdenormalize(group), smartdenormalize(group)
struct IHVundHashJoinArg : IHVundJoinArg
{
    virtual IHash *queryLeftHash() RTL_NEEDED;
    virtual IHash *queryRightHash() RTL_NEEDED;
};
