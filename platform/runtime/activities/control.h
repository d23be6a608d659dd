#pragma once

// Helpers of actions, limits and traces.

#include "platform/runtime/activities/flags.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/rowbuilder.h"

struct IHVundSequentialArg : IHVundArg // sequential
{
    virtual unsigned numBranches() RTL_NEEDED;
};

struct IHVundActionArg : IHVundArg // simpleaction
{
    virtual void action() RTL_NEEDED;
};

struct IHVundSideEffectArg : IHVundArg // sideeffect
{
    virtual void action() RTL_NEEDED;
};

struct IHVundApplyArg : IHVundArg // apply
{
    virtual void start() {}
    virtual void apply(const void *row) RTL_NEEDED;
    virtual void end() {}
};

struct IHVundLimitArg : IHVundArg // limit, skiplimit, createrowlimit
{
    virtual uint64_t getRowLimit() RTL_NEEDED;
    virtual void onLimitExceeded() { rtlFailLimit(); }
    virtual size32_t transformOnLimitExceeded(ARowBuilder &) { return 0; }
};

struct IHVundCatchArg : IHVundArg // catch, skipcatch, createrowcatch
{
    virtual void onException() { throwError(1413, "Exception caught"); }
    virtual size32_t transformException(ARowBuilder &, IException *) { return 0; }
};

struct IHVundTraceArg : IHVundArg // trace; a keep limit of -1 takes the query's option
{
    virtual bool canMatchAny() { return true; }
    virtual unsigned getKeepLimit() { return NotFound; }
    virtual unsigned getSkip() { return 0; }
    virtual unsigned getSample() { return 0; }
    virtual char *getName() { return nullptr; }
    virtual bool accepts(const void *row) { return true; }
};
