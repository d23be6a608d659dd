#pragma once

// Helpers that read files.
//
// canMatch, transform, first, processRow and numValid get rows of queryProjectedDiskRecordSize, in disk form; a spill
// read gets the in-memory rows that its writer had. Exceeded limits: with the `...skips` flag no rows, with
// `...creates` the one row of the limit transform, with neither the failure operation, which throws. Counts apply their
// limits to the total. Grouped output: give queryOutputMeta and queryDiskRecordSize formats with `grouped` set.
//
// The "Extra" structures are no IHVundArg, so a helper has one reference count and one path up.

#include "platform/runtime/activities/relational.h"
#include "platform/runtime/filter.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/transform.h"

struct IHVundCompoundExtra // limits of every source
{
    virtual uint64_t getRowLimit() { return NoLimit64; }
    virtual uint64_t getKeyedLimit() { return NoLimit64; }
    virtual uint64_t getChooseNLimit() { return NoChooseLimit; }
    virtual void onLimitExceeded() { rtlFailLimit(); }
    virtual void onKeyedLimitExceeded() { rtlFailLimit(); }
};

struct IHVundSourceLimitTransformExtra // ...creates flags
{
    virtual size32_t transformOnLimitExceeded(ARowBuilder &) { return 0; }
    virtual size32_t transformOnKeyedLimitExceeded(ARowBuilder &) { return 0; }
};

// Children of one source row; first answers whether there is one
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
    // is a row to be sent? A helper with MIN or MAX keeps a flag, cleared in clearAggregate
    virtual bool processedAny() { return true; }
};

struct IHVundCompoundGroupAggregateExtra : IHVundHashAggregateExtra, IHVundRowAggregator
{
    virtual void processRow(const void *row, IHVundGroupAggregateCallback *callback) { callback->processRow(row); }
    // leading filter fields that ARE the grouping: indexgroupexists, indexgroupcount
    virtual unsigned getNumGroupFields() { return 0; }
    virtual void addToGroupCount(ARowBuilder &group, uint64_t more) RTL_NEEDED; // indexgroupcount
};

struct IHVundDiskReadBaseArg : IHVundArg
{
    virtual unsigned getFlags() { return 0; }
    virtual char *getFileName() RTL_NEEDED;
    // expected on disk; MDFgrouped = a grouped file
    virtual IOutputMetaData *queryDiskRecordSize() { return rtlDiskForm(queryOutputMeta()); }
    // what transforms receive; may add virtual fields
    virtual IOutputMetaData *queryProjectedDiskRecordSize() { return queryDiskRecordSize(); }
    virtual unsigned getDiskFormatCrc() { return rtlFormatCrc(queryDiskRecordSize()); }
    // text kinds: 0, no translation
    virtual unsigned getProjectedFormatCrc() { return rtlFormatCrc(queryProjectedDiskRecordSize()); }
    virtual bool canMatchAny() { return true; }
    virtual void createSegmentMonitors(IIndexReadContext *) {} // conditions in the projected record's fields
    virtual void setCallback(IVundDiskCallback *) {}           // null at the end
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
    virtual bool needTransform() { return false; } // false: read rows pass unchanged where they can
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
    virtual char *getIteratorPath() RTL_NEEDED; // "/Dataset/Row"; JSON "/Row"
    // the engine links it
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
