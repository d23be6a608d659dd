#pragma once

// Helpers that read files.
//
// canMatch, transform, first, processRow and numValid get rows in the disk form of queryProjectedDiskRecordSize. A
// spill read gets the in-memory rows that were written.
//
// What happens when a limit is exceeded depends on the flags. With a `...skips` flag the read returns no rows. With a
// `...creates` flag it returns one row, which the limit's transform makes. Without either, the failure operation is
// called, which throws. Counts apply their limits to the total.
//
// For grouped output, the formats of queryOutputMeta and queryDiskRecordSize have to be made with `grouped` set.
//
// The "Extra" structures do not inherit from IHVundArg, so that a helper has a single reference count and a single
// IHVundArg.

#include "platform/runtime/activities/relational.h"
#include "platform/runtime/filter.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/transform.h"

struct IHVundCompoundExtra // the limits that every read has
{
    virtual uint64_t getRowLimit() { return NoLimit64; }
    virtual uint64_t getKeyedLimit() { return NoLimit64; }
    virtual uint64_t getChooseNLimit() { return NoChooseLimit; }
    virtual void onLimitExceeded() { rtlFailLimit(); }
    virtual void onKeyedLimitExceeded() { rtlFailLimit(); }
};

struct IHVundSourceLimitTransformExtra // called with the `...creates` flags
{
    virtual size32_t transformOnLimitExceeded(ARowBuilder &) { return 0; }
    virtual size32_t transformOnKeyedLimitExceeded(ARowBuilder &) { return 0; }
};

// These iterate over the children of a source row. `first` returns false if there are none.
struct IHVundCompoundNormalizeExtra : IHVundCompoundExtra
{
    virtual bool first(const void *row) RTL_NEEDED;
    virtual bool next() RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &) RTL_NEEDED;
};

struct IHVundCompoundAggregateExtra
{
    virtual size32_t clearAggregate(ARowBuilder &) RTL_NEEDED;
    virtual void processRow(ARowBuilder &, const void *row) RTL_NEEDED;
    virtual size32_t mergeAggregate(ARowBuilder &, const void *partial) RTL_NEEDED;
    // Returns whether there is a row to send. A helper with MIN or MAX keeps a flag for this, which clearAggregate
    // resets.
    virtual bool processedAny() { return true; }
};

struct IHVundCompoundGroupAggregateExtra : IHVundHashAggregateExtra, IHVundRowAggregator
{
    virtual void processRow(const void *row, IHVundGroupAggregateCallback *callback) { callback->processRow(row); }
    // indexgroupexists, indexgroupcount: returns how many leading filter fields make up the key of the groups.
    virtual unsigned getNumGroupFields() { return 0; }
    virtual void addToGroupCount(ARowBuilder &group, uint64_t more) RTL_NEEDED; // for indexgroupcount
};

struct IHVundDiskReadBaseArg : IHVundArg
{
    virtual unsigned getFlags() { return 0; }
    virtual char *getFileName() RTL_NEEDED;
    // Returns the format that the file should have. With MDFgrouped, the file is grouped.
    virtual IOutputMetaData *queryDiskRecordSize() { return rtlDiskForm(queryOutputMeta()); }
    // Returns the format of the rows that transforms get. It may add virtual fields.
    virtual IOutputMetaData *queryProjectedDiskRecordSize() { return queryDiskRecordSize(); }
    virtual unsigned getDiskFormatCrc() { return rtlFormatCrc(queryDiskRecordSize()); }
    // Text files return 0, as their rows are not translated.
    virtual unsigned getProjectedFormatCrc() { return rtlFormatCrc(queryProjectedDiskRecordSize()); }
    virtual bool canMatchAny() { return true; }
    virtual void createSegmentMonitors(IIndexReadContext *) {} // sets conditions on fields of the projected record
    virtual void setCallback(IVundDiskCallback *) {}           // called with null at the end
    virtual IHVundCompoundExtra *queryCompoundExtra() { return nullptr; }
    virtual IHVundSourceLimitTransformExtra *queryLimitTransformExtra() { return nullptr; }
};

#define VUND_LIMITS                                                                                                    \
    IHVundCompoundExtra *queryCompoundExtra() override { return this; }
#define VUND_LIMIT_ROWS                                                                                                \
    IHVundSourceLimitTransformExtra *queryLimitTransformExtra() override { return this; }

// diskread, spillread, memoryspillread
struct IHVundDiskReadArg : IHVundDiskReadBaseArg, IHVundCompoundExtra, IHVundSourceLimitTransformExtra
{
    virtual bool canMatch(const void *row) { return true; }
    virtual bool needTransform() { return false; } // false: rows are passed on unchanged where possible
    virtual size32_t transform(ARowBuilder &out, const void *row)
    {
        return rtlConvertRow(out, queryOutputMeta(), queryProjectedDiskRecordSize(), row);
    }
    VUND_LIMITS
    VUND_LIMIT_ROWS
};

struct IHVundCsvReadArg : IHVundDiskReadBaseArg, IHVundCompoundExtra // csvread
{
    virtual ICsvParameters *queryCsvParameters() { return &defaultCsvParameters; }
    virtual unsigned getMaxColumns() { return rtlNeedCsvTransformer(queryOutputMeta()).getMaxColumns(); }
    virtual size32_t transform(ARowBuilder &out, const unsigned *lengths, const char *const *data)
    {
        return rtlNeedCsvTransformer(queryOutputMeta()).transform(out, lengths, data);
    }
    unsigned getProjectedFormatCrc() override { return 0; }
    VUND_LIMITS
};

struct IHVundXmlReadArg : IHVundDiskReadBaseArg, IHVundCompoundExtra // xmlread, jsonread
{
    virtual char *getIteratorPath() RTL_NEEDED; // "/Dataset/Row"; for JSON "/Row"
    // The engine takes a reference to it.
    virtual IXmlToRowTransformer *queryTransformer() { return queryXmlTransformer(queryOutputMeta()); }
    unsigned getProjectedFormatCrc() override { return 0; }
    VUND_LIMITS
};

// disknormalize
struct IHVundDiskNormalizeArg : IHVundDiskReadBaseArg, IHVundCompoundNormalizeExtra, IHVundSourceLimitTransformExtra
{
    VUND_LIMITS
    VUND_LIMIT_ROWS
};

struct IHVundDiskCountArg : IHVundDiskReadBaseArg, IHVundCompoundExtra // diskcount
{
    virtual uint64_t numValid(const void *row) { return 1; }
};

struct IHVundDiskAggregateArg : IHVundDiskReadBaseArg, IHVundCompoundAggregateExtra // diskaggregate
{
};

// diskgroupaggregate
struct IHVundDiskGroupAggregateArg : IHVundDiskReadBaseArg, IHVundCompoundGroupAggregateExtra
{
};
