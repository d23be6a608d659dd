#pragma once

// Helpers that read indexes.
//
// Counts of files and indexes give `unsigned1` (EXISTS; above 255 counts as 255) or `unsigned8`.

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
    virtual IOutputMetaData *queryDiskRecordSize() RTL_NEEDED; // the whole key row, file position at its end
    virtual IOutputMetaData *queryProjectedDiskRecordSize() { return queryDiskRecordSize(); }
    virtual unsigned getDiskFormatCrc() { return rtlFormatCrc(queryDiskRecordSize()); }
    virtual unsigned getProjectedFormatCrc() { return rtlFormatCrc(queryProjectedDiskRecordSize()); }
    virtual bool canMatchAny() { return true; }
    // in field order from the first; a field left out is wild
    virtual void createSegmentMonitors(IIndexReadContext *) {}
    virtual void setCallback(IVundIndexCallback *) {}
    // over the key row; the first field not at offset 0
    virtual ISteppingMeta *queryRawSteppingMeta() { return nullptr; }
    virtual IHVundSteppedSourceExtra *querySteppedExtra() { return nullptr; }
    virtual IHVundSourceLimitTransformExtra *queryLimitTransformExtra() { return nullptr; }
};

// indexread
struct IHVundIndexReadArg : IHVundIndexReadBaseArg, IHVundCompoundExtra, IHVundSourceLimitTransformExtra
{
    virtual bool canMatch(const void *row) { return true; }
    virtual size32_t transform(ARowBuilder &, const void *row) RTL_NEEDED;
    // VIRunfilteredtransform
    virtual size32_t unfilteredTransform(ARowBuilder &out, const void *row) { return transform(out, row); }
    virtual bool transformMayFilter() { return false; }
    // over the output row; null = the raw one serves both
    virtual ISteppingMeta *queryProjectedSteppingMeta() { return nullptr; }
    // with the above: writes the stepping fields where they stand in a raw key row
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
    virtual bool hasFilter() { return false; } // some condition is not in the field filters
    virtual uint64_t numValid(const void *row) { return 1; }
};

struct IHVundIndexAggregateArg : IHVundIndexReadBaseArg, IHVundCompoundAggregateExtra // indexaggregate
{
};

// indexgroupaggregate, indexgroupexists, indexgroupcount
struct IHVundIndexGroupAggregateArg : IHVundIndexReadBaseArg, IHVundCompoundGroupAggregateExtra
{
};
