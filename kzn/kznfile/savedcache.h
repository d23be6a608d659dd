// Saves the contents of the caches in a file for each channel, to warm them at the next start.
#pragma once

#include "kzn/kznfile/cachethread.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/pagerecord.h"

/// Writes these files periodically.
class CacheReporter final : public CacheThread
{
public:
    explicit CacheReporter(const PageRecord &pages) : CacheThread("CQuirnFileCache-CacheInfoDumpThread"), pages(pages)
    {
    }
    ~CacheReporter() { stop(); }
    void startReporting(); ///< does nothing without a directory, a record or a period

private:
    void run() override;
    void writeAll() const;

    const PageRecord &pages;
};

/// Reads ahead the pages that the files list, and loads the index nodes among them.
void loadSavedCacheInfo(IQuirnFileCache &cache);
/// Loads the index nodes that the text lists, and records its other pages as read.
void replayCacheInfo(const char *text, IQuirnFileCache &cache);
