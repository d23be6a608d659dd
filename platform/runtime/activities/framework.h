#pragma once

// Helpers of the graph's own activities: splits, conditions, loops, results of child graphs.

#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/helperbase.h"

struct IHVundSplitArg : IHVundArg // split
{
    virtual unsigned numBranches() { return 2; }
};

using CVundSplitArg = CVundArgOf<IHVundSplitArg>;
struct IHVundSpillArg : IHVundArg // spill, memoryspillsplit; the number of outputs is this count + 1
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

// case, childcase: branches count from 0, and a number that is too large means the last input.
struct IHVundCaseArg : IHVundArg
{
    virtual unsigned getBranchNumber() RTL_NEEDED;
};

struct VundNumberList // `length` is in BYTES; the numbers are u32 (u64 for quantiles); the caller frees them
{
    bool isAll = true;
    unsigned length = 0;
    void *numbers = nullptr;
};

struct IHVundNWayInputArg : IHVundArg // nwayinput; inputs count from 1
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
    // Called with LFfiltered. If it returns false, the row leaves the loop. Several threads call it, but only one at a
    // time.
    virtual bool entersLoop(unsigned counter, const void *row) { return true; }
    virtual int getIterationCount() { return 0; } // for loopcount; a negative count means 0
    // Called for loopdataset.
    virtual bool continueLoop(unsigned counter, unsigned count, const void **rows) { return count != 0; }
    virtual void buildParentExtract(rtlRowBuilder &) {}
    virtual unsigned getParallelIterations() { return 0; } // 0 means 1
    virtual bool runsFirstIteration() { return true; }
    virtual unsigned getContinueSequence() RTL_NEEDED; // called with LFnewloopagain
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

struct IHVundGraphLoopResultReadArg : IHVundArg // a negative number reads nothing
{
    virtual int querySequence() RTL_NEEDED;
};

struct IHVundGraphLoopResultWriteArg : IHVundArg
{
};

struct IHVundNWayGraphLoopResultReadArg : IHVundArg // reads the results of these numbers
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
