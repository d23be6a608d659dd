#pragma once

// Helpers of fetches, keyed joins and remote graphs.

#include "platform/runtime/activities/disk.h"

struct IHVundFetchContext // describes the data file
{
    virtual unsigned getFetchFlags() { return 0; }
    virtual char *getFileName() { return nullptr; } // needed if records are fetched
    virtual IOutputMetaData *queryDiskRecordSize() { return nullptr; }
    virtual IOutputMetaData *queryProjectedDiskRecordSize() { return queryDiskRecordSize(); }
    virtual unsigned getDiskFormatCrc() { return rtlFormatCrc(queryDiskRecordSize()); }
    virtual unsigned getProjectedFormatCrc() { return rtlFormatCrc(queryProjectedDiskRecordSize()); }
};

struct IHVundFetchBaseArg : IHVundArg, IHVundFetchContext
{
    virtual uint64_t getRowLimit() { return NoLimit64; }
    virtual void onLimitExceeded() { rtlFailLimit(); }
    // Returns null if transforms do not need fields of the input.
    virtual IOutputMetaData *queryExtractedMeta() { return nullptr; }
    virtual size32_t extractFields(ARowBuilder &, const void *inputRow) RTL_NEEDED;
    virtual uint64_t getFilePosition(const void *inputRow) RTL_NEEDED;
};

struct IHVundFetchArg : IHVundFetchBaseArg // fetch
{
    virtual size32_t transform(ARowBuilder &, const void *record, const void *extracted,
                               uint64_t filePosition) RTL_NEEDED;
};

struct IHVundCsvFetchArg : IHVundFetchBaseArg // csvfetch
{
    virtual ICsvParameters *queryCsvParameters() { return &defaultCsvParameters; }
    virtual unsigned getMaxColumns() RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &, const unsigned *lengths, const char *const *data, const void *extracted,
                               uint64_t filePosition) RTL_NEEDED;
    IOutputMetaData *queryDiskRecordSize() override { return rtlDiskForm(queryOutputMeta()); } // unused for text files
    unsigned getProjectedFormatCrc() override { return 0; }
};

struct IHVundXmlFetchArg : IHVundFetchBaseArg // xmlfetch, jsonfetch
{
    virtual size32_t transform(ARowBuilder &, IColumnProvider *, const void *extracted,
                               uint64_t filePosition) RTL_NEEDED;
    IOutputMetaData *queryDiskRecordSize() override { return rtlDiskForm(queryOutputMeta()); } // unused for text files
    unsigned getProjectedFormatCrc() override { return 0; }
};

// keyedjoin, keyeddenormalize, keyeddenormalizegroup
struct IHVundKeyedJoinArg : IHVundArg, IHVundFetchContext
{
    virtual unsigned getJoinFlags() { return JFnewfilters; }
    virtual unsigned getAtMostLimit() { return 0; }
    virtual unsigned getKeepLimit() { return 0; }
    virtual unsigned getMatchAbortLimit() { return 0; }
    virtual uint64_t getRowLimit() { return NoLimit64; }
    virtual void onLimitExceeded() { rtlFailLimit(); }
    virtual void onMatchAbortLimitExceeded() {} // called before 1434 is raised; may throw another error
    // The following are about reading the index.
    virtual char *getIndexFileName() RTL_NEEDED; // null with JFindexfromactivity
    virtual IOutputMetaData *queryIndexRecordSize() RTL_NEEDED;
    virtual IOutputMetaData *queryProjectedIndexRecordSize() { return queryIndexRecordSize(); }
    virtual unsigned getIndexFormatCrc() { return rtlFormatCrc(queryIndexRecordSize()); }
    virtual unsigned getProjectedIndexFormatCrc() { return rtlFormatCrc(queryProjectedIndexRecordSize()); }
    virtual const void *queryIndexLayout(size32_t &size)
    {
        size = 0;
        return nullptr;
    }
    // The format of what is sent to agents for a left row.
    virtual IOutputMetaData *queryIndexReadInputMeta() RTL_NEEDED;
    virtual size32_t extractIndexReadInput(ARowBuilder &, const void *left) RTL_NEEDED;
    virtual bool leftRowCanMatch(const void *left) { return true; }
    virtual void createSegmentMonitors(IIndexReadContext *, const void *indexReadInput) RTL_NEEDED;
    virtual bool indexMatches(const void *indexReadInput, const void *keyRow, IVundIndexCallback *blobs)
    {
        return true;
    }
    virtual IOutputMetaData *queryJoinFieldsMeta() RTL_NEEDED; // the format of the right row that transforms get
    virtual size32_t extractJoinFields(ARowBuilder &, const void *keyRowOrRecord,
                                       IVundIndexCallback *blobs /* null after a fetch */) RTL_NEEDED;
    virtual size32_t createDefaultRight(ARowBuilder &out) { return rtlDefaultRow(out, queryJoinFieldsMeta()); }
    virtual size32_t transform(ARowBuilder &, const void *left, const void *right, uint64_t filePosition,
                               unsigned counter) RTL_NEEDED;
    virtual size32_t transformOnFail(ARowBuilder &, const void *left, const void *right, uint64_t filePosition,
                                     IException *) RTL_NEEDED;
    // If you keep anything of the rows, copy it. They have no reference count.
    virtual size32_t transformGroup(ARowBuilder &, const void *left, const void *firstRight, unsigned count,
                                    const void **rows) RTL_NEEDED;
    // The following are about fetching records from the file that IHVundFetchContext describes. Return false if the
    // join only needs the index. The node's "_diskAccessRequired" must say the same.
    virtual bool diskAccessRequired() { return false; }
    virtual IOutputMetaData *queryFetchInputMeta() RTL_NEEDED;
    virtual size32_t extractFetchInput(ARowBuilder &, const void *left) RTL_NEEDED;
    virtual bool fetchMatches(const void *fetchInput, const void *record) { return true; }
    virtual unsigned getCopies() { return 0; } // KJ... flags
};

struct IHVundRemoteArg : IHVundArg // remotegraph
{
    virtual void buildParentExtract(rtlRowBuilder &) {}
    virtual uint64_t getRowLimit() { return NoLimit64; }
    virtual void onLimitExceeded() { rtlFailLimit(); }
};

struct IHVundRemoteResultArg : IHVundArg // remoteresult; the row may be null, and is not kept
{
    virtual int getSequence() { return ResultSequenceInternal; }
    virtual void takeResult(const void *row) RTL_NEEDED;
};
