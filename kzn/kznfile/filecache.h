// The process-wide cache of open file parts.
#pragma once

#include "platform/core/refcount.h"

class IQuirnFileCache : public IInterface
{
public:
    virtual void start() = 0; ///< background copies and the closing of idle handles
    virtual void loadSavedOsCacheInfo() = 0;
    virtual void startCacheReporter() = 0;
};
IQuirnFileCache *queryFileCache(); ///< borrowed; made on first use
void stopFileCache();              ///< ends its threads; repeatable

void releaseAgentDynamicFileCache();
