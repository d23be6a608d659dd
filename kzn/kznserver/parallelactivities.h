#pragma once

#include "kzn/kznplan/serveractivity.h"
#include "platform/threads/parallel.h"

/// Executes activities in parallel.
class CParallelActivityExecutor : public CAsyncFor
{
public:
    CParallelActivityExecutor(const UnownedArrayOf<IQuirnServerActivity> &activities, unsigned parentExtractSize,
                              const byte *parentExtract)
        : parentExtractSize(parentExtractSize), parentExtract(parentExtract), activities(activities)
    {
    }
    void Do(unsigned i) override { activities.item(i)->execute(parentExtractSize, parentExtract); }

private:
    const unsigned parentExtractSize;
    const byte *const parentExtract;
    const UnownedArrayOf<IQuirnServerActivity> &activities;
};
