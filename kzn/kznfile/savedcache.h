// What the caches held is kept in a file for each channel, and warms them at the next start.
#pragma once

#include "kzn/kznfile/cachethread.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/pagerecord.h"

/// Writes the files now and then.
class CacheReporter final : public CacheThread
{
public:
    explicit CacheReporter(const PageRecord &pages) : CacheThread("CQuirnFileCache-CacheInfoDumpThread"), pages(pages)
    {
    }
    ~CacheReporter() { stop(); }
    void startReporting(); ///< nothing when there is no directory, no record or no period for it

private:
    void run() override;
    void writeAll() const;

    const PageRecord &pages;
};

/// Reads the pages ahead that the files list, and loads the index nodes among them.
void loadSavedCacheInfo(IQuirnFileCache &cache);
/// Loads the index nodes that the text lists, and records its other pages as read.
void replayCacheInfo(const char *text, IQuirnFileCache &cache);
