// The process-wide cache of open file parts.
#pragma once

#include "platform/core/refcount.h"

#include <functional>

class StringBuffer;

class IQuirnFileCache : public IInterface
{
public:
    virtual void start() = 0; ///< background copies and the closing of idle handles
    virtual void loadSavedOsCacheInfo() = 0;
    virtual void startCacheReporter() = 0;

    // For operators
    virtual void closeExpired(bool remote) = 0; // idle handles of that kind, soon
    virtual unsigned numFilesToCopy() const = 0;
    /// visit(name, "Key" or "File") for each file that could not be opened.
    virtual void forEachFileError(const std::function<void(const char *name, const char *type)> &visit) const = 0;
    /// What is known of the page cache, as the content of a "CacheInfo" element. Channel -1: all.
    virtual void reportOsCache(StringBuffer &out, unsigned channel) const = 0;
    virtual void clearOsCache() = 0; // forgets what is known
    virtual void warmOsCache(const char *cacheInfo) = 0;
};
IQuirnFileCache *queryFileCache(); ///< borrowed; made on first use
void stopFileCache();              ///< ends its threads; repeatable

void releaseAgentDynamicFileCache();
