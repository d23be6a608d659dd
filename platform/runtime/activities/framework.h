#pragma once

// Helpers of the graph's own activities: splits, conditions, loops, results of child graphs.

#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/helperbase.h"

struct IHVundSplitArg : IHVundArg // split
{
    virtual unsigned numBranches() { return 2; }
};

using CVundSplitArg = CVundArgOf<IHVundSplitArg>;
struct IHVundSpillArg : IHVundArg // spill, memoryspillsplit: outputs = this + 1
{
    virtual unsigned getTempUsageCount() { return 1; }
};

struct IHVundFunnelArg : IHVundArg // funnel
{
    virtual bool isOrdered() { return false; }
};

struct IHVundIfArg : IHVundArg // if, childif, ifaction
{
    virtual bool isTrue() RTL_NEEDED;
};

struct IHVundCaseArg : IHVundArg // case, childcase; from 0, beyond the inputs: the last
{
    virtual unsigned getBranchNumber() RTL_NEEDED;
};

struct VundNumberList // BYTES of u32 numbers (u64 for quantiles); caller frees
{
    bool isAll = true;
    unsigned length = 0;
    void *numbers = nullptr;
};

struct IHVundNWayInputArg : IHVundArg // nwayinput; from 1
{
    virtual void getSelection(VundNumberList &) {}
};

enum : unsigned
{
    LFparallel = 1,
    LFcounter = 2,
    LFfiltered = 4,
    LFnewloopagain = 8
};

struct IHVundLoopArg : IHVundArg // loopcount, looprow, loopdataset
{
    virtual unsigned getFlags() { return 0; }
    // LFfiltered; false = the row leaves (from several threads, one at a time)
    virtual bool entersLoop(unsigned counter, const void *row) { return true; }
    virtual int getIterationCount() { return 0; } // loopcount; negative = 0
    // loopdataset
    virtual bool continueLoop(unsigned counter, unsigned count, const void **rows) { return count != 0; }
    virtual void buildParentExtract(rtlRowBuilder &) {}
    virtual unsigned getParallelIterations() { return 0; } // 0 = 1
    virtual bool runsFirstIteration() { return true; }
    virtual unsigned getContinueSequence() RTL_NEEDED; // LFnewloopagain
};

enum : unsigned
{
    GLFparallel = 1,
    GLFcounter = 2
};

struct IHVundGraphLoopArg : IHVundArg // graphloop, parallelgraphloop
{
    virtual unsigned getFlags() { return 0; }
    virtual int getIterationCount() { return 0; }
    virtual void buildParentExtract(rtlRowBuilder &) {}
};

struct IHVundGraphLoopResultReadArg : IHVundArg // negative reads nothing
{
    virtual int querySequence() RTL_NEEDED;
};

struct IHVundGraphLoopResultWriteArg : IHVundArg
{
};

struct IHVundNWayGraphLoopResultReadArg : IHVundArg // result numbers
{
    virtual void getSelection(VundNumberList &) RTL_NEEDED;
    virtual bool isGrouped() { return false; }
};

struct IHVundLocalResultReadArg : IHVundArg // localresultread, localstreamread
{
    virtual unsigned querySequence() RTL_NEEDED;
};

struct IHVundLocalResultWriteArg : IHVundArg // localresultwrite
{
    virtual unsigned querySequence() RTL_NEEDED;
};

struct IHVundDictionaryResultWriteArg : IHVundArg
{
    virtual unsigned querySequence() RTL_NEEDED;
    virtual IHVundHashLookupInfo *queryHashLookupInfo() RTL_NEEDED;
};

struct IHVundLibraryCallArg : IHVundArg // librarycall
{
    virtual void buildParentExtract(rtlRowBuilder &) {}
    using IHVundArg::queryOutputMeta;
    virtual IOutputMetaData *queryOutputMeta(unsigned libraryOutput) RTL_NEEDED;
};
