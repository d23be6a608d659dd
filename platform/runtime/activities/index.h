#pragma once

// Helpers that read indexes.
//
// Counts of files and indexes return a row with one field: `unsigned8`, or `unsigned1` for EXISTS. The latter holds 255
// for all larger counts.

#include "platform/runtime/activities/disk.h"

struct IHVundSteppedSourceExtra
{
    virtual unsigned getSteppedFlags() { return 0; }
    virtual double getPriority() { return 0; }
};

struct IHVundIndexReadBaseArg : IHVundArg
{
    virtual unsigned getFlags() { return VIRnewfilters; }
    virtual char *getFileName() RTL_NEEDED;
    virtual IOutputMetaData *queryDiskRecordSize() RTL_NEEDED; // the whole index row, with the file position at its end
    virtual IOutputMetaData *queryProjectedDiskRecordSize() { return queryDiskRecordSize(); }
    virtual unsigned getDiskFormatCrc() { return rtlFormatCrc(queryDiskRecordSize()); }
    virtual unsigned getProjectedFormatCrc() { return rtlFormatCrc(queryProjectedDiskRecordSize()); }
    virtual bool canMatchAny() { return true; }
    // Sets conditions on fields, in the order of the fields. A field without a condition may have any value.
    virtual void createSegmentMonitors(IIndexReadContext *) {}
    virtual void setCallback(IVundIndexCallback *) {}
    // Describes the fields of the index row by which a reader can step, or returns null. The first of these fields must
    // not be at offset 0.
    virtual ISteppingMeta *queryRawSteppingMeta() { return nullptr; }
    virtual IHVundSteppedSourceExtra *querySteppedExtra() { return nullptr; }
    virtual IHVundSourceLimitTransformExtra *queryLimitTransformExtra() { return nullptr; }
};

// indexread
struct IHVundIndexReadArg : IHVundIndexReadBaseArg, IHVundCompoundExtra, IHVundSourceLimitTransformExtra
{
    virtual bool canMatch(const void *row) { return true; }
    virtual size32_t transform(ARowBuilder &, const void *row) RTL_NEEDED;
    // Called instead of `transform` with VIRunfilteredtransform.
    virtual size32_t unfilteredTransform(ARowBuilder &out, const void *row) { return transform(out, row); }
    virtual bool transformMayFilter() { return false; }
    // Describes the stepping fields in the output row. Null: they are where queryRawSteppingMeta has them.
    virtual ISteppingMeta *queryProjectedSteppingMeta() { return nullptr; }
    // Needed if queryProjectedSteppingMeta is not null. Writes the stepping fields to their places in an index row.
    virtual size32_t mapOutputToInput(ARowBuilder &, const void *projectedRow, unsigned numFields) RTL_NEEDED;
    VUND_LIMIT_ROWS
};

// indexnormalize
struct IHVundIndexNormalizeArg : IHVundIndexReadBaseArg, IHVundCompoundNormalizeExtra, IHVundSourceLimitTransformExtra
{
    VUND_LIMIT_ROWS
};

struct IHVundIndexCountArg : IHVundIndexReadBaseArg, IHVundCompoundExtra // indexcount
{
    virtual bool hasFilter() { return false; } // true if some condition is not among the field filters
    virtual uint64_t numValid(const void *row) { return 1; }
};

struct IHVundIndexAggregateArg : IHVundIndexReadBaseArg, IHVundCompoundAggregateExtra // indexaggregate
{
};

// indexgroupaggregate, indexgroupexists, indexgroupcount
struct IHVundIndexGroupAggregateArg : IHVundIndexReadBaseArg, IHVundCompoundGroupAggregateExtra
{
};
