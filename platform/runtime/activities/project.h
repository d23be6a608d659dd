#pragma once

// Helpers of projects, filters and normalizes.

#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/rowwriter.h"

struct IHVundProjectArg : IHVundArg // project; called from several threads
{
    virtual size32_t transform(ARowBuilder &, const void *row) RTL_NEEDED;
    /// Tells where results of a child query become child rows unchanged: the id of this query, and the format of each
    /// result. Null ends the list. For NotFound, queryChildFormat returns the format of the row that the child query
    /// gets as its extract, or null if it gets other values.
    virtual unsigned queryChildQuery() { return 0; }
    virtual IOutputMetaData *queryChildFormat(unsigned) { return nullptr; }
};

struct IHVundCountProjectArg : IHVundArg // countproject
{
    virtual size32_t transform(ARowBuilder &, const void *row, uint64_t counter) RTL_NEEDED;
};

struct IHVundFilterProjectArg : IHVundArg // filterproject
{
    virtual bool canMatchAny() { return true; }
    virtual size32_t transform(ARowBuilder &, const void *row, uint64_t counter) RTL_NEEDED;
};

struct IHVundFilterArg : IHVundArg // filter
{
    virtual bool canMatchAny() { return true; }
    virtual bool accepts(const void *row) RTL_NEEDED;
};

struct IHVundFilterGroupArg : IHVundArg // filtergroup
{
    virtual bool canMatchAny() { return true; }
    virtual bool accepts(unsigned count, const void **rows) RTL_NEEDED;
};

struct IHVundFirstNArg : IHVundArg // firstn
{
    virtual uint64_t getLimit() RTL_NEEDED;
    virtual uint64_t getSkip() { return 0; }
};

struct IHVundSampleArg : IHVundArg // sample; returns one row in N
{
    virtual unsigned getProportion() RTL_NEEDED;
    virtual unsigned getSampleNumber() { return 1; }
};

struct IHVundEnthArg : IHVundArg // enth
{
    virtual uint64_t getNumerator() { return 1; }
    virtual uint64_t getDenominator() RTL_NEEDED;
    virtual unsigned getSampleNumber() { return 1; }
};

struct IHVundSelectNArg : IHVundArg // selectn
{
    virtual uint64_t getRowToSelect() { return 1; }
    virtual size32_t createDefault(ARowBuilder &out) { return rtlDefaultRow(out, queryOutputMeta()); }
};

struct IHVundIterateArg : IHVundArg // iterate
{
    virtual size32_t createDefault(ARowBuilder &out) { return rtlDefaultRow(out, queryOutputMeta()); }
    virtual size32_t transform(ARowBuilder &, const void *previous, const void *row, unsigned counter) RTL_NEEDED;
};

struct IHVundProcessArg : IHVundArg // process
{
    virtual IOutputMetaData *queryRightMeta() RTL_NEEDED;
    virtual size32_t createInitialRight(ARowBuilder &out) { return rtlDefaultRow(out, queryRightMeta()); }
    // Fills both rows. If it returns 0, the next row gets the same `right` again.
    virtual size32_t transform(ARowBuilder &, ARowBuilder &nextRight, const void *row, const void *right,
                               unsigned counter) RTL_NEEDED;
};

struct IHVundNormalizeArg : IHVundArg // normalize
{
    virtual unsigned getRowCount(const void *row) RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &, const void *row, unsigned counter) RTL_NEEDED;
};

struct INormalizeChildIterator // the iterator owns the rows
{
    virtual const byte *first(const void *parent) = 0;
    virtual const byte *next() = 0;
};

struct IHVundNormalizeChildArg : IHVundArg // normalizechild
{
    virtual INormalizeChildIterator *queryIterator() RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &, const void *row, const void *child, unsigned counter) RTL_NEEDED;
};

struct IHVundNormalizeLinkedChildArg : IHVundArg // normalizelinkedchild; the engine takes references to the rows
{
    virtual const byte *first(const void *row) RTL_NEEDED;
    virtual const byte *next() RTL_NEEDED;
};

struct IHVundChildThroughNormalizeArg : IHVundArg // childthroughnormalize
{
    virtual bool first(const void *row) RTL_NEEDED;
    virtual bool next() RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &) RTL_NEEDED;
};

struct IHVundChildNormalizeArg : IHVundArg // childnormalize
{
    virtual bool first() RTL_NEEDED;
    virtual bool next() RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &) RTL_NEEDED;
};

struct IHVundChildIteratorArg : IHVundArg // childiterator
{
    virtual bool first() RTL_NEEDED;
    virtual bool next() RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &) RTL_NEEDED;
};

struct IHVundPrefetchProjectArg : IHVundArg // prefetchproject
{
    virtual unsigned getFlags() { return 0; }
    virtual unsigned getLookahead() { return 0; } // 0: the query's option
    // Returns false to drop the row. It may run on another thread than transform.
    virtual bool preTransform(rtlRowBuilder &extract, const void *row, uint64_t counter) { return true; }
    virtual IVundChildGraph *queryChildQuery() { return nullptr; }
    virtual size32_t transform(ARowBuilder &, const void *row, IOxtGraphResults *, uint64_t counter) RTL_NEEDED;
};

struct IHVundChooseSetsArg : IHVundArg // choosesets; actions are 0: drop, 1: keep, 2: keep and stop
{
    virtual unsigned getNumSets() RTL_NEEDED;
    virtual void takeCounts(unsigned *counts) RTL_NEEDED;
    virtual unsigned getRowAction(const void *row) RTL_NEEDED;
};

struct IHVundChooseSetsExArg : IHVundArg // choosesetslast, choosesetsenth; category 0: the row is in no set
{
    virtual unsigned getNumSets() RTL_NEEDED;
    virtual void fillLimits(int64_t *limits) RTL_NEEDED;
    virtual unsigned getCategory(const void *row) RTL_NEEDED;
};
